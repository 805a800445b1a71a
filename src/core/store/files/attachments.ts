/**
 * Sending a file in a message: it is kept here first, then leaves inside the message, over direct links or through the server.
 */
import { db, STORES } from '../../transport/db.ts';
import {
  bytesToB64,
  type ChatId,
  INLINE_ATTACHMENT_MAX,
  type Kind,
  MAX_FILE_SIZE,
  randomId,
  type UserId,
} from '../../transport/protocol.ts';
import { targetChat } from '../chats.ts';
import { changeMessage, ownMessage } from '../messages.ts';
import { isOverWith } from '../people/contact-requests.ts';
import type { App } from '../store.ts';
import type { Attachment, AttachmentMeta, Chat, Message } from '../types.ts';

const GROUP_MAX = 64;

/** The key-value list of the messages whose files direct links carry: what a closed page leaves in it the next one sends. */
const DIRECT = 'envoisDirects';

export const directSendings = (): Promise<string[]> => db.kvGet<string[]>(DIRECT, []);

/** The lock that a page holds while it sends the file of a message: the browser's other pages leave that to it until it is gone. */
const lockOf = (msgId: string) => `kelvo-envoi-${msgId}`;

const whileSending = (msgId: string, work: () => Promise<unknown>) =>
  navigator.locks.request(lockOf(msgId), { mode: 'shared' }, work);

export async function isBeingSent(msgId: string): Promise<boolean> {
  const { held = [] } = await navigator.locks.query();
  return held.some(({ name }) => name === lockOf(msgId));
}

/** The file has arrived, has taken another road, or can't be sent. */
export async function forgetDirect(msgId: string): Promise<void> {
  try {
    if (!(await directSendings()).includes(msgId)) return;
    await db.kvChange<string[]>(DIRECT, [], ids => ids.filter(id => id !== msgId));
  } catch (error) {
    console.warn('[kelvo] suivi d’envoi non effacé', error); // it is sent once more
  }
}

export async function sendAttachment(app: App, chatId: ChatId, blob: Blob, meta: AttachmentMeta = {}): Promise<Message> {
  const chat = targetChat(app, chatId);
  if (blob.size > MAX_FILE_SIZE) throw new Error('fichier trop volumineux');
  const attachment = attachmentOf(blob, meta);
  app._verifierModeLent(chat, attachment.groupe);
  const message: Message = {
    ...ownMessage(app, chatId),
    ...(meta.ts && { ts: meta.ts }),
    kind: meta.kind ?? kindOf(blob),
    text: meta.caption || '',
    attachment,
    devoirId: meta.devoirId || null,
  };
  const { id, name, mime, size } = attachment;
  await db.putFile(id, blob, { name, mime, size });
  let stored: Message;
  try {
    stored = await app._appendMessage(message);
  } catch (error) {
    await db.deleteFile(id).catch(() => {}); // the storage maintenance meets it again
    throw error;
  }
  app._octetsFichiers += size;
  meta.onStored?.();
  await sendStoredFile(app, chat, stored, meta.forcerDepot);
  return stored;
}

const kindOf = (blob: Blob): Kind => (blob.type.startsWith('image/') ? 'image' : 'file');

function attachmentOf(blob: Blob, { name, mime, duration, width, height, peaks, groupe }: AttachmentMeta): Attachment {
  return {
    id: randomId('att'),
    name: name || 'fichier',
    mime: mime || blob.type || 'application/octet-stream',
    size: blob.size,
    duration: duration ?? null,
    width: width ?? null,
    height: height ?? null,
    peaks: Array.isArray(peaks) ? peaks.map(peak => Math.round(peak * 100) / 100) : null,
    groupe: typeof groupe === 'string' && groupe ? groupe.slice(0, GROUP_MAX) : null,
  };
}

/**
 * Sends a stored message with its file, for the first time or again. The bytes are those that this device keeps: the person may
 * have moved or changed the file meanwhile. What cannot be sent is marked as failed.
 */
export async function sendStoredFile(app: App, chat: Chat, message: Message, forcerDepot = false): Promise<void> {
  await whileSending(message.id, async () => {
    let isDirect = false;
    try {
      const blob = await getAttachmentBlob(message);
      if (!blob) throw new Error('fichier local introuvable');
      isDirect = await dispatch(app, chat, message, blob, forcerDepot);
    } catch (error) {
      console.error('[kelvo] pièce jointe non envoyée', message.id, error);
      await app._patchMessage(chat.id, message.id, { state: 'failed' });
    }
    if (!isDirect) await forgetDirect(message.id);
  });
}

/**
 * Inside the message, over the direct links, or through the server's deposit. What was deposited once stays so. Resolves with whether
 * direct links carry the file now.
 */
async function dispatch(app: App, chat: Chat, message: Message, blob: Blob, forcerDepot: boolean): Promise<boolean> {
  const attachment = message.attachment!;
  if (blob.size <= INLINE_ATTACHMENT_MAX) {
    const data = bytesToB64(await blob.arrayBuffer());
    await announceFile(app, chat, message, { ...attachment, inline: true, data });
    return false;
  }
  if (forcerDepot || attachment.depot || !app._transfertDirectPossible(chat)) {
    await app._deposerPieceJointe(chat, message, blob);
    return false;
  }
  await db.kvChange<string[]>(DIRECT, [], ids => [...new Set([...ids, message.id])]);
  await announceFile(app, chat, message, { ...attachment, inline: false, pending: true });
  // Whoever was refused the message, for a key that the user has not accepted, gets no file either.
  const recipients = app._recipients(chat).filter(peerId => !app.findContact(peerId)?.keyChange);
  const isSaving = app.economieActif(); // as the sends see it, which begin now
  const sends = recipients.map(peerId => app._sendBlobToPeer(peerId, attachment, blob, message.kind));
  void whileSending(message.id, async () => {
    const outcomes = await Promise.all(sends);
    await completeByDeposit(app, chat, message, isSaving && outcomes.every(Boolean));
  }).catch(error => console.warn('[kelvo] suite de l’envoi direct impossible', message.id, error)); // the next page takes it up
  return true;
}

/**
 * A direct link reaches one device of each person, if it holds. The others, and whoever it failed, fetch the file from the server;
 * who has it keeps it. While data is saved that is left out once everyone has said that the file is stored. The link may have ended because
 * the user has removed or blocked whom the file was for: he does not get it this way either.
 */
async function completeByDeposit(app: App, chat: Chat, message: Message, isStored: boolean): Promise<void> {
  const { id: msgId, attachment, deleted } = message;
  const isWanted = !deleted && app.chats.has(chat.id);
  const isDone = (isStored && app.economieActif()) || (await isOverWith(app, chat));
  if (isWanted && !isDone) return sendStoredFile(app, chat, message, true);
  if (isWanted) await changeAttachment(app, { chatId: chat.id, msgId, attachmentId: attachment!.id }, () => ({ pending: false }));
  await forgetDirect(msgId);
}

/** Sends the message; `attachment` is its record as the others see it. */
export function announceFile(app: App, chat: Chat, message: Message, attachment: Attachment): Promise<void> {
  const { id: msgId, kind, text, devoirId = null } = message;
  return app._dispatchMessage(chat, message, { kind, text, attachment, devoirId, msgId });
}

export async function getAttachmentBlob({ attachment }: Pick<Message, 'attachment'>): Promise<Blob | null> {
  return (attachment?.id && (await db.getFile(attachment.id))?.blob) || null;
}

export async function recentPhotos(limit = 4, scan = 4000): Promise<{ total: number; photos: Message[] }> {
  const photos: Message[] = [];
  let total = 0;
  await db.openCursorReverse(STORES.MESSAGES, 'ts', null, scan, message => {
    const { kind, deleted, attachment } = message;
    if (kind !== 'image' || deleted || !attachment?.id || attachment.pending) return;
    total += 1;
    if (photos.length < limit) photos.push(message);
  });
  return { total, photos };
}

/** Over a direct link a file has no seal of its own: none goes where someone else could hold the other end. */
export function acceptsFile({ peers }: App, peerId: UserId): boolean {
  return !!peers?.bulkConnected(peerId) && peers.isProven(peerId);
}

export function _transfertDirectPossible(app: App, chat: Chat): boolean {
  if (chat.type === 'group' && app.net?.isOnline && !app._mail.knowsMembers) return false; // somebody may have been removed
  const recipients = app._recipients(chat);
  return recipients.length > 0 && recipients.every(peerId => acceptsFile(app, peerId));
}

/** The loaded messages of this person that wait for this file. */
export function awaitsFile(app: App, peerId: UserId, attachmentId: string): Message[] {
  return messagesWith(app, peerId, attachmentId, true);
}

/** Whether this person's message has its file already. */
export const hasFile = (app: App, peerId: UserId, attachmentId: string): boolean =>
  messagesWith(app, peerId, attachmentId, false).length > 0;

function messagesWith(app: App, peerId: UserId, attachmentId: string, pending: boolean): Message[] {
  const isMeant = ({ senderId, attachment }: Message) =>
    senderId === peerId && attachment?.id === attachmentId && attachment.pending === pending;
  return [...app.messages.values()].flatMap(messages => messages.filter(isMeant));
}

/** `fichier` says where the file stands when that is not where its message looks for it. */
export async function _attachBlobToMessage(
  app: App,
  peerId: UserId,
  attachmentId: string,
  place: Partial<Pick<Attachment, 'id' | 'size'>>,
): Promise<void> {
  for (const { chatId, id: msgId } of awaitsFile(app, peerId, attachmentId)) {
    await changeAttachment(app, { chatId, msgId, attachmentId }, () => ({ ...place, pending: false }));
  }
}

/** Changes the attachment of a message, loaded or not, unless it has gone from there. */
export async function changeAttachment(
  app: App,
  { chatId, msgId, attachmentId }: { chatId: ChatId; msgId: string | null; attachmentId: string },
  change: (attachment: Attachment) => Partial<Attachment>,
): Promise<void> {
  if (!msgId) return;
  let unloaded: Message | null = null;
  await changeMessage(app, chatId, msgId, message => {
    if (message.attachment?.id !== attachmentId) return null;
    const attachment = { ...message.attachment, ...change(message.attachment) };
    if (!app.messagesOf(message.chatId).includes(message)) unloaded = { ...message, attachment };
    return { attachment };
  });
  if (unloaded) app._announce('message-update', { chatId, message: unloaded });
}
