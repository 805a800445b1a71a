import type { App } from '../../core/store/store.ts';
import type { Chat } from '../../core/store/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';

/** Whether somebody is there as far as one can know: without the server, only who is linked directly. */
export const isThere = (app: App, id: UserId): boolean =>
  app.isOnline(id) && (app.status === 'online' || !!app.peers?.isConnected(id));

/** Whether the user is no longer in a group: what he wrote there would reach nobody. */
export const hasLeft = ({ me }: App, { state, members }: Chat): boolean => !!state && !members.includes(me!.id);
