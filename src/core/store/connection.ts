import type { Net } from '../transport/net.ts';
import type { App } from './store.ts';
import type { IceServerEntry } from './types.ts';

/** The server link, created and wired on first use. */
export function _net(app: App): Net {
  throw new Error('_net: under construction');
}

/** Signs in when needed and opens the socket. */
export function connect(app: App): Promise<App> {
  throw new Error('connect: under construction');
}

/** ICE servers no older than `maxAge`; never fails. */
export function refreshIceServers(app: App, options: { maxAge?: number } = {}): Promise<IceServerEntry[]> {
  throw new Error('refreshIceServers: under construction');
}
