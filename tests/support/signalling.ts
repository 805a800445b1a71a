import type { Net } from '../../src/core/transport/net.ts';
import type { UserId } from '../../src/core/transport/protocol.ts';
import type { LinkSignal } from '../../src/core/transport/rtc.ts';

interface SentSignal {
  from: UserId;
  to: UserId;
  data: LinkSignal;
}

/** The server's signalling inside one page: real WebRTC links can be made between managers that stand side by side. */
export class Signalling {
  readonly sent: SentSignal[] = [];
  readonly settled: UserId[] = [];
  private readonly ends = new Map<EventTarget, UserId>();

  /** The server link of one device; an account may have several, and each hears everything. */
  net(id: UserId, status = 'online'): Net {
    const end = Object.assign(new EventTarget(), {
      status,
      signalTo: (to: UserId, data: LinkSignal) => {
        this.sent.push({ from: id, to, data });
        setTimeout(() => this.deliver(to, id, data));
        return true;
      },
      settleSignal: (peerId: UserId) => this.settled.push(peerId),
    });
    this.ends.set(end, id);
    return end as unknown as Net;
  }

  /** The page behind this server link is gone without a word. */
  forget(net: Net): void {
    this.ends.delete(net);
  }

  deliver(to: UserId, from: UserId, data: LinkSignal): void {
    for (const [end, id] of this.ends) {
      if (id === to) end.dispatchEvent(new CustomEvent('signal', { detail: { from, data: structuredClone(data) } }));
    }
  }

  kinds(from: UserId): string[] {
    return this.sent.filter(signal => signal.from === from).map(signal => signal.data.kind);
  }
}

/** Resolves with the detail of the next such event that passes the test. */
export function next<Detail = any>(
  target: EventTarget,
  type: string,
  test: (detail: Detail) => boolean = () => true,
): Promise<Detail> {
  return new Promise(resolve => {
    const listener = (event: Event) => {
      const { detail } = event as CustomEvent<Detail>;
      if (!test(detail)) return;
      target.removeEventListener(type, listener);
      resolve(detail);
    };
    target.addEventListener(type, listener);
  });
}
