import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';

/** The network in front of a server. It can go as a real one does: without a word to either side. */
export class Wire {
  private readonly server: Server;
  private readonly ends = new Set<Socket>();
  private silent = false;
  private isClosed = false;

  private constructor(port: number) {
    this.server = createServer(near => {
      if (this.isClosed) return answerAll(near);
      const far = connect(port, '127.0.0.1');
      for (const [from, to] of [
        [near, far],
        [far, near],
      ] as const) {
        this.ends.add(from);
        from.on('error', () => {});
        from.on('close', () => {
          this.ends.delete(from);
          to.destroy();
        });
        if (!this.silent) from.pipe(to);
      }
    });
  }

  static async before(port: number): Promise<Wire> {
    const wire = new Wire(port);
    await new Promise<void>(resolve => wire.server.listen(0, '127.0.0.1', resolve));
    return wire;
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port;
  }

  get url(): string {
    return `http://localhost:${this.port}`;
  }

  /** A proxy stands in the way and answers everything with its notice, until it is gone again. */
  interpose(isThere: boolean): void {
    this.isClosed = isThere;
    for (const end of this.ends) end.destroy();
  }

  /** From now on nothing passes; no connection ends. */
  fallSilent(): void {
    this.silent = true;
    for (const end of this.ends) end.unpipe().pause();
  }

  /** New connections pass again. Those from before stay as they are: open, and dead. */
  comeBack(): void {
    this.silent = false;
  }

  async close(): Promise<void> {
    for (const end of this.ends) end.destroy();
    await new Promise(resolve => this.server.close(resolve));
  }
}

const NOTICE = '<h1>Maintenance</h1>';

/** All 200, whatever is asked for. */
function answerAll(socket: Socket): void {
  socket.on('error', () => {});
  socket.on('data', () => {
    const head = `HTTP/1.1 200 OK\r\ncontent-type: text/html\r\ncontent-length: ${NOTICE.length}\r\nconnection: close`;
    socket.end(`${head}\r\n\r\n${NOTICE}`);
  });
}
