import type { JSHandle, Page } from 'playwright';
import type { Net } from '../../src/core/transport/net.ts';
import type { UserId } from '../../src/core/transport/protocol.ts';
import type { PeerManager } from '../../src/core/transport/rtc.ts';
import type { TransferManager } from '../../src/core/transport/transfer.ts';

/** One online person below the store: the server link, the direct links and the transfers. */
export interface Line {
  id: UserId;
  token: string;
  net: Net;
  _net(): Net;
  peers: PeerManager;
  transfers: TransferManager;
}

/** Signs a page up, or takes up the account that it had before a reload. */
export async function openLine(page: Page, account?: { id: UserId; token: string }): Promise<JSHandle<Line>> {
  return page.evaluateHandle(async account => {
    const { signUp } = await load<typeof import('./sign-up.ts')>('/tests/support/sign-up.ts');
    const { Net } = await load<typeof import('../../src/core/transport/net.ts')>('/src/core/transport/net.ts');
    const { PeerManager } = await load<typeof import('../../src/core/transport/rtc.ts')>('/src/core/transport/rtc.ts');
    const { TransferManager } = await load<typeof import('../../src/core/transport/transfer.ts')>(
      '/src/core/transport/transfer.ts',
    );
    const { id, token } = account ?? (await signUp());
    const net = new Net();
    const peers = new PeerManager({ selfId: id, net, iceServers: [] });
    const transfers = new TransferManager({ peers });
    const ready = new Promise(resolve => net.addEventListener('ready', resolve, { once: true }));
    await net.connect({ id, token });
    await ready;
    return { id, token, net, _net: () => net, peers, transfers };
  }, account);
}

/** Warms the link on both sides; resolves with the milliseconds until both can write. */
export async function joinLines(a: JSHandle<Line>, b: JSHandle<Line>): Promise<number> {
  const warm = async (from: JSHandle<Line>, to: JSHandle<Line>) =>
    from.evaluate(
      async ({ peers }, id) => {
        const begun = performance.now();
        peers.warmup(id);
        while (!peers.isConnected(id) || !peers.bulkConnected(id)) await new Promise(resolve => setTimeout(resolve, 5));
        return performance.now() - begun;
      },
      await to.evaluate(({ id }) => id),
    );
  return Math.max(...(await Promise.all([warm(a, b), warm(b, a)])));
}
