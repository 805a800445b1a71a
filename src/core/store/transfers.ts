import type { UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Attachment } from './types.ts';

/** Connects direct links and transfers to the store, once. */
export function _wireTransfers(app: App): void {
  throw new Error('_wireTransfers: under construction');
}

/** Sends a file over a direct link. */
export function _sendBlobToPeer(app: App, peerId: UserId, attachment: Attachment, blob: Blob, kind: string): Promise<boolean> {
  throw new Error('_sendBlobToPeer: under construction');
}
