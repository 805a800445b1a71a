import type { App } from '../../core/store/store.ts';
import type { UserId } from '../../core/transport/protocol.ts';

/** Whether somebody is there as far as one can know: without the server, only who is linked directly. */
export const isThere = (app: App, id: UserId): boolean =>
  app.isOnline(id) && (app.status === 'online' || !!app.peers?.isConnected(id));
