import type { DepositManifest } from '../transport/depot.ts';
import type { ChatId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Chat, Message } from './types.ts';

/** Fetches an attachment that data saving held back. */
export function demanderTelechargement(app: App, message: Message): Promise<boolean> {
  throw new Error('demanderTelechargement: under construction');
}

/** Goes on with interrupted uploads and downloads. */
export function reprendreDepots(app: App): Promise<number> {
  throw new Error('reprendreDepots: under construction');
}

/** Sends a file through the server's sealed blocks. */
export function _deposerPieceJointe(app: App, chat: Chat, message: Message, blob: Blob): Promise<Message> {
  throw new Error('_deposerPieceJointe: under construction');
}

/** Plans the download of a received deposit. */
export function _preparerReception(app: App, chatId: ChatId, message: Message, depot: DepositManifest): Promise<void> {
  throw new Error('_preparerReception: under construction');
}

/** Ends the file work of a deleted message. */
export function _oublierTravauxDeMessage(app: App, msgId: string): Promise<void> {
  throw new Error('_oublierTravauxDeMessage: under construction');
}
