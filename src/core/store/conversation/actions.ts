/** What people do to a message that is there: react, edit, delete and forward, here and as it comes from others. */
import { isReaction } from '../../media/emoji-texte.ts';
import { liveValide } from '../../media/position.ts';
import type { Value } from '../../transport/db.ts';
import { oublierDepot } from '../../transport/depot.ts';
import { type ChatId, type EnvelopeType, KIND, T, type UserId } from '../../transport/protocol.ts';
import { targetChat } from '../chats.ts';
import { TEXT_MAX } from '../limits.ts';
import { tellEveryone } from '../mail/delivery.ts';
import { deletedContent, receivedPayloads } from '../mail/payloads.ts';
import { mayWrite } from '../mail/receive-message.ts';
import { sharedChat } from '../mail/reception.ts';
import { instant } from '../mail/waiting.ts';
import { changeMessage } from '../messages.ts';
import { withdrawQuotes } from '../quotes.ts';
import type { App } from '../store.ts';
import type { Chat, DeleteBody, EditBody, Message, ReactionBody, Received } from '../types.ts';
import { requireLength } from './send-text.ts';

/** More than any emoji takes. */
const EMOJI_MAX = 64;
/** Reactions of one person to one message, and different ones of all people. */
const REACTIONS_MAX = 20;
const KINDS_OF_REACTION_MAX = 100;
const PRESSES_REMEMBERED = 1000;
/** Two presses that were sent in turn may arrive the other way round for so long. Later it is a wrong clock that tells them apart. */
const CROSSING = 120_000;

/** How a body names the message that it is about. */
const about = ({ id, groupId }: Chat, targetId: string) => ({ targetId, chatId: id, ...(groupId && { groupId }) });

/**
 * Does something to a message and has the others follow. It is done once it stands on the disk, however slow the line. What can be done to a
 * whole album is told of one message after the other, and keeps no text waiting.
 */
function changeForAll(
  app: App,
  chat: Chat,
  type: EnvelopeType,
  body: object,
  applyHere: (notes: readonly Value[]) => Promise<unknown>,
): Promise<void> {
  const { lastChanges } = app._mail;
  const key = `${type} ${chat.id}`;
  const before = type === T.EDIT ? null : lastChanges.get(key);
  return new Promise((resolve, reject) => {
    const apply = async (notes: readonly Value[]) => {
      await applyHere(notes);
      resolve();
      await before;
    };
    const told = tellEveryone(app, chat, type, body, apply).catch(error => {
      console.warn('[kelvo] changement non transmis', error);
      reject(error);
    });
    lastChanges.set(key, told);
  });
}

export async function react(app: App, chatId: ChatId, msgId: string, emoji: string): Promise<void> {
  const chat = app.chats.get(chatId);
  const self = app.me!.id;
  if (!chat || !app.messagesOf(chatId).some(({ id }) => id === msgId)) return;
  const body: ReactionBody = { kind: 'reaction', emoji, op: 'add', ...about(chat, msgId) };
  // What a press does is known when the one before it is written
  const press = (message: Message) => {
    if (reactionsOf(message).get(emoji)?.includes(self)) body.op = 'remove';
    const former = app._mail.reactedAt.get(pressKey(self, msgId, emoji))?.sentAt ?? 0;
    body.sentAt = Math.max(instant(app), former + 1);
    isLast(app, self, body);
    return withReaction(message, self, emoji, body.op);
  };
  await changeForAll(app, chat, T.REACTION, body, notes => changeMessage(app, chatId, msgId, press, notes));
}

const pressKey = (userId: UserId, msgId: string, emoji: string) => JSON.stringify([userId, msgId, emoji]);

/** Whether no later press of this reaction is known: one that was sent twice, or crossed the next one, undoes nothing. */
function isLast(app: App, fromId: UserId, press: Pick<ReactionBody, 'targetId' | 'emoji' | 'sentAt'>): boolean {
  const { targetId, emoji, sentAt } = press;
  if (sentAt === undefined) return true;
  const { reactedAt } = app._mail;
  const key = pressKey(fromId, targetId, emoji);
  const last = reactedAt.get(key);
  const now = performance.now();
  if (last && sentAt < last.sentAt && now - last.heardAt < CROSSING) return false;
  reactedAt.delete(key);
  reactedAt.set(key, { sentAt, heardAt: now });
  if (reactedAt.size > PRESSES_REMEMBERED) reactedAt.delete(reactedAt.keys().next().value!);
  return true;
}

export async function _receiveReaction(app: App, fromId: UserId, body: Received<ReactionBody>): Promise<void> {
  const { targetId, emoji, op, sentAt } = body;
  const chat = sharedChat(app, fromId, body);
  if (!chat || typeof emoji !== 'string' || !emoji || emoji.length > EMOJI_MAX || (op !== 'add' && op !== 'remove')) return;
  if (op === 'add' && !isReaction(emoji)) return; // words under another one's message
  if (!isLast(app, fromId, { targetId, emoji, sentAt })) return;
  await changeMessage(app, chat.id, targetId, message =>
    message.chatId === chat.id ? withReaction(message, fromId, emoji, op) : null,
  );
}

/** Its keys come from peers: as a map, no key finds what every object has. */
const reactionsOf = ({ reactions }: Message) => new Map(Object.entries(reactions ?? {}));

function withReaction(message: Message, userId: UserId, emoji: string, op: ReactionBody['op']): Partial<Message> | null {
  const reactions = reactionsOf(message);
  const users = reactions.get(emoji) ?? [];
  if (users.includes(userId) === (op === 'add')) return null;
  if (op === 'add' && !hasRoomFor(reactions, emoji, userId)) return null;
  const changed = op === 'add' ? [...users, userId] : users.filter(id => id !== userId);
  if (changed.length) reactions.set(emoji, changed);
  else reactions.delete(emoji);
  return { reactions: Object.fromEntries(reactions) };
}

function hasRoomFor(reactions: Map<string, UserId[]>, emoji: string, userId: UserId): boolean {
  if (!reactions.has(emoji) && reactions.size >= KINDS_OF_REACTION_MAX) return false;
  return [...reactions.values()].filter(users => users.includes(userId)).length < REACTIONS_MAX;
}

export async function editMessage(app: App, chatId: ChatId, msgId: string, text: string): Promise<Message | null> {
  const chat = app.chats.get(chatId);
  const message = app.messagesOf(chatId).find(({ id }) => id === msgId);
  if (!chat || message?.senderId !== app.me?.id || message?.deleted || message?.kind !== KIND.TEXT) return null;
  const clean = text.trimEnd();
  if (!clean || clean === message.text) return message;
  requireLength(clean);
  // Later than the last edit, even when the clock of the device that made it is ahead.
  const editedAt = Math.max(Date.now(), (message.editedAt ?? 0) + 1);
  const body: EditBody = { kind: 'edit', text: clean, sentAt: editedAt, ...about(chat, msgId) };
  const reword = ({ deleted }: Message) => (deleted ? null : { text: clean, editedAt });
  await changeForAll(app, chat, T.EDIT, body, notes => changeMessage(app, chatId, msgId, reword, notes));
  return message;
}

/** An earlier edit that comes again does not undo the last. */
export async function _receiveEdit(app: App, fromId: UserId, body: Received<EditBody>): Promise<void> {
  const { targetId, text, position, live, sentAt } = body;
  const editedAt = sentAt || Date.now(); // a 0 would pass for no edit
  await changeMessage(app, null, targetId, message => {
    const { senderId, deleted, chatId, kind } = message;
    if (senderId !== fromId || deleted) return null;
    const moves = position !== undefined || live !== undefined;
    const isReworded = typeof text === 'string' && kind === KIND.TEXT; // a card shows its own words, whatever its text says
    if (!moves && !isReworded) return null;
    if (moves && kind === KIND.POSITION && !message.live?.actif) return null; // only a share moves, and one that was stopped stays so
    const stopped = message.live && liveValide(live)?.actif === false;
    // A stop counts whatever its date: the clock of the device that shares may be ahead of the one that says stop.
    if (stopped) {
      return { live: { ...message.live!, actif: false, maj: Date.now() }, editedAt: Math.max(editedAt, message.editedAt ?? 0) };
    }
    if (editedAt < (message.editedAt ?? 0)) return null;
    const chat = app.chats.get(chatId);
    if (chat && fromId !== app.me?.id && !mayWrite(chat, fromId)) return null; // new words of someone removed
    const change: Partial<Message> = { editedAt };
    if (isReworded) change.text = text.slice(0, TEXT_MAX);
    const checked = receivedPayloads(message, { body: { kind, position, live, sentAt }, messages: app.messagesOf(chatId) });
    if (position !== undefined) change.position = checked.position;
    if (live !== undefined) change.live = checked.live;
    return change;
  });
}

export async function deleteMessage(app: App, chatId: ChatId, msgId: string, forEveryone = false): Promise<void> {
  const depot = app.messagesOf(chatId).find(({ id }) => id === msgId)?.attachment?.depot;
  const chat = app.chats.get(chatId);
  const deleteHere = async (notes?: readonly Value[]) => {
    // One that waited to be sent waits no more
    const patch = { ...deletedContent(), ...(forEveryone && { state: 'sent' as const }) };
    const message = await app._patchMessage(chatId, msgId, patch, notes);
    await app._oublierTravauxDeMessage(msgId);
    if (message) await withdrawQuotes(app, chatId, message);
  };
  if (!forEveryone || !chat) return deleteHere();
  const body: DeleteBody = { kind: 'delete', ...about(chat, msgId) };
  await changeForAll(app, chat, T.DELETE, body, async notes => {
    await deleteHere(notes);
    if (depot) void oublierDepot(app, depot.id);
    // Whoever has not got it yet need not; where it can't be taken back, its deletion follows it
    await app._forgetSending({ msgId }).catch(error => console.warn('[kelvo] envoi non retiré', error));
  });
}

export async function _receiveDelete(app: App, fromId: UserId, { targetId }: Received<DeleteBody>): Promise<void> {
  let own: Message | undefined;
  await changeMessage(app, null, targetId, message => {
    if (message.senderId === fromId) own = message;
    return own && !message.deleted ? deletedContent() : null;
  });
  if (!own) return;
  await withdrawQuotes(app, own.chatId, own);
  // Deleted on another device of the account: who has not got it from this one yet must not get it.
  if (fromId === app.me?.id) await app._forgetSending({ msgId: targetId });
  await app._oublierTravauxDeMessage(targetId);
}

export async function forwardMessage(
  app: App,
  targetChatId: ChatId,
  message: Message,
  { groupe = null }: { groupe?: string | null } = {},
): Promise<Message | null> {
  targetChat(app, targetChatId);
  const { kind, text, contact, position, attachment, deleted } = message;
  if (deleted) throw new Error('message supprimé');
  if (kind === KIND.CONTACT && contact) return app._envoyerFiche(targetChatId, contact);
  // Where somebody else is, or was: its label must not say that it is the user who is there
  if (kind === KIND.POSITION && position) return app._envoyerPosition(targetChatId, { ...position, label: 'Position' });
  if (kind === KIND.TEXT || (!attachment && text)) return app.sendText(targetChatId, text);
  const blob = await app.getAttachmentBlob(message);
  if (!attachment || !blob) throw new Error('pièce jointe indisponible sur cet appareil');
  const { name, mime, duration, width, height, peaks } = attachment;
  const shape = { name, mime, duration, width, height, peaks };
  return app.sendAttachment(targetChatId, blob, { ...shape, kind, caption: text, groupe });
}
