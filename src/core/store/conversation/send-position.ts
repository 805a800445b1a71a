/** Positions, sent once or live. A live share is one message whose place moves; only its sender moves and stops it. */
import { DUREE_LIVE_MAX, DUREES_LIVE, positionValide, restantLive } from '../../media/position.ts';
import type { Live, Position } from '../../media/types.ts';
import { type ChatId, KIND, randomId, T } from '../../transport/protocol.ts';
import { targetChat } from '../chats.ts';
import { tellEveryone } from '../mail/delivery.ts';
import { changeMessage } from '../messages.ts';
import type { App } from '../store.ts';
import type { Chat, EditBody, Message } from '../types.ts';
import { postMessage, storeMessage } from './send-text.ts';

const SHORTEST = 60_000;

/** A position as a screen gives it. */
export type Place = Pick<Position, 'lat' | 'lon'> & Partial<Position>;

function requirePosition(position: Place): Position {
  const clean = positionValide(position);
  if (!clean) throw new Error('position invalide');
  return clean;
}

export async function _envoyerPosition(app: App, chatId: ChatId, position: Place): Promise<Message> {
  const clean = requirePosition(position);
  return postMessage(app, targetChat(app, chatId), { kind: KIND.POSITION, text: '', position: clean });
}

/** Resolves as soon as the message stands in the conversation: from then on it can be stopped, and has to be followed. */
export async function startLivePosition(
  app: App,
  chatId: ChatId,
  position: Place,
  dureeMs: number = DUREES_LIVE[0],
): Promise<Message> {
  const clean = requirePosition(position);
  const chat = targetChat(app, chatId);
  for (const message of app.messagesOf(chatId).filter(message => isOwnShare(app, message))) {
    await app.stopLivePosition(chatId, message.id);
  }
  const duration = Math.min(DUREE_LIVE_MAX, Math.max(SHORTEST, Number(dureeMs) || DUREES_LIVE[0]));
  const now = Date.now();
  const live: Live = { id: randomId('l'), until: now + duration, actif: true, maj: now };
  return storeMessage(app, chat, { kind: KIND.POSITION, text: '', position: clean, live });
}

const isOwnShare = (app: App, { senderId, kind, live }: Message) =>
  senderId === app.me?.id && kind === KIND.POSITION && live?.actif === true;

export async function updateLivePosition(app: App, chatId: ChatId, msgId: string, position: Place): Promise<Message | null> {
  const clean = positionValide(position);
  const chat = app.chats.get(chatId);
  const message = app.messagesOf(chatId).find(({ id }) => id === msgId);
  if (!clean || !chat || !message || !mayMove(app, chat, message)) return null;
  return change(app, chat, message, { position: clean, live: { ...message.live!, maj: Date.now() } });
}

const mayMove = (app: App, chat: Chat, message: Message) =>
  isOwnShare(app, message) && !message.deleted && restantLive(message.live) > 0 && !isParted(app, chat);

/**
 * Whoever is blocked or no contact any more, and a group that has removed the user, is told no more of where he is, even before the
 * share was stopped.
 */
function isParted(app: App, { peerId, state }: Chat): boolean {
  if (!peerId) return state ? !state.members.includes(app.me!.id) : false;
  const { added, blocked } = app.contacts.get(peerId) ?? {};
  return !added || !!blocked;
}

export async function stopLivePosition(app: App, chatId: ChatId, msgId: string): Promise<Message | null> {
  const chat = app.chats.get(chatId);
  const message = app.messagesOf(chatId).find(({ id }) => id === msgId);
  return chat && message && isOwnShare(app, message) ? stop(app, chat, message) : null;
}

const stop = (app: App, chat: Chat, message: Message) =>
  change(app, chat, message, { live: { ...message.live!, actif: false, maj: Date.now() } });

/** Stops the user's own of these shares, whether they are loaded or not, and whichever device of the account follows them. */
export async function stopSharing(app: App, chatId: ChatId, shares: readonly Message[]): Promise<void> {
  const chat = app.chats.get(chatId);
  if (!chat) return;
  for (const stored of shares.filter(message => isOwnShare(app, message))) {
    await stop(app, chat, app.messagesOf(chatId).find(({ id }) => id === stored.id) ?? stored);
  }
}

/** Leaves as an edit does. A stop holds here from its first moment on: no refresh gets past it while others are being told. */
async function change(
  app: App,
  chat: Chat,
  message: Message,
  change: Partial<Pick<Message, 'position' | 'live'>>,
): Promise<Message> {
  const { id } = message;
  // Later than the last change, even when the clock of the device that made it is ahead
  const editedAt = Math.max(Date.now(), (message.editedAt ?? 0) + 1);
  const { position, live } = change;
  const body: EditBody = {
    kind: 'edit',
    targetId: id,
    chatId: chat.id,
    ...(chat.groupId && { groupId: chat.groupId }),
    ...(position && { position }),
    live: live!,
    sentAt: editedAt,
  };
  const isStop = !live!.actif;
  const former = message.live;
  if (isStop) message.live = live!;
  try {
    const move = (held: Message) => (isStop || (held.live?.actif && !held.deleted) ? { ...change, editedAt } : null);
    await tellEveryone(app, chat, T.EDIT, body, notes => changeMessage(app, chat.id, id, move, notes));
  } catch (error) {
    if (message.live === live) message.live = former; // nobody has heard of it
    throw error;
  }
  return message;
}
