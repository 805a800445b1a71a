import { createSocket, type Socket } from 'node:dgram';
import type { Page } from 'playwright';

/**
 * The network between the calls of several pages: each port of one stands for itself at the others through a socket of this road, which
 * can lose what passes. (A browser's own network emulation leaves calls alone.)
 */
export class Road {
  private readonly sockets = new Map<number, Promise<Socket>>();
  /** Ports whose packets get lost, both ways. */
  private lost = new Set<number>();
  isCut = false;

  /** Has the page reach others by this road; before it loads. */
  async lead(page: Page): Promise<void> {
    await page.exposeFunction('standIn', async (port: number) => (await this.standIn(port)).address().port);
    await page.addInitScript(() => {
      const { standIn } = globalThis as unknown as { standIn(port: number): Promise<number> };
      const own = RTCPeerConnection.prototype;
      const addIceCandidate: (candidate?: RTCIceCandidateInit | null) => Promise<void> = own.addIceCandidate;
      const setRemoteDescription: (description: RTCSessionDescriptionInit) => Promise<void> = own.setRemoteDescription;
      const reroute = async (line: string) => {
        const [head, port, tail] = /^(.*candidate:\S+ \d+ udp \d+ \S+ )(\d+)( typ .*)$/i.exec(line)?.slice(1) ?? [];
        return head ? head + (await standIn(Number(port))) + tail : line;
      };
      own.addIceCandidate = async function (this: RTCPeerConnection, given?: RTCIceCandidateInit | null) {
        const candidate = given?.candidate && { ...given, candidate: await reroute(given.candidate) };
        return addIceCandidate.call(this, candidate || given!);
      };
      own.setRemoteDescription = async function (this: RTCPeerConnection, { type, sdp = '' }: RTCSessionDescriptionInit) {
        const lines = await Promise.all(sdp.split('\r\n').map(reroute));
        return setRemoteDescription.call(this, { type, sdp: lines.join('\r\n') });
      };
    });
    await page.reload();
  }

  private standIn(port: number): Promise<Socket> {
    const known = this.sockets.get(port);
    if (known) return known;
    const opening = new Promise<Socket>(resolve => {
      const socket = createSocket('udp4');
      socket.on('message', async (packet, { address, port: from }) => {
        if (this.isCut || this.lost.has(port) || this.lost.has(from)) return;
        (await this.standIn(from)).send(packet, port, address);
      });
      socket.bind(0, () => resolve(socket));
    });
    this.sockets.set(port, opening);
    return opening;
  }

  /** The way that calls take now is gone for good; another one may be found. */
  loseOldPorts(): void {
    this.lost = new Set(this.sockets.keys());
  }

  async close(): Promise<void> {
    for (const socket of await Promise.all(this.sockets.values())) socket.close();
  }
}
