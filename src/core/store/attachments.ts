import type { ChatId, UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { AttachmentMeta, Chat, Message } from './types.ts';

/** Sends a file by the road that fits its size. */
export function sendAttachment(app: App, chatId: ChatId, blob: Blob, meta: AttachmentMeta = {}): Promise<Message> {
  throw new Error('sendAttachment: under construction');
}

/** A message's file, when it is on this device. */
export function getAttachmentBlob(app: App, message: Pick<Message, 'attachment'>): Promise<Blob | null> {
  throw new Error('getAttachmentBlob: under construction');
}

/** The newest photos of all conversations. */
export function recentPhotos(app: App, limit = 4, scan = 4000): Promise<{ total: number; photos: Message[] }> {
  throw new Error('recentPhotos: under construction');
}

/** Whether every recipient can take a file directly. */
export function _transfertDirectPossible(app: App, chat: Chat): boolean {
  throw new Error('_transfertDirectPossible: under construction');
}

/** Completes the message whose file has arrived. */
export function _attachBlobToMessage(app: App, peerId: UserId, attachmentId: string): Promise<void> {
  throw new Error('_attachBlobToMessage: under construction');
}
