/** Tries again what could not leave, later each time, and gives it up in the end. */
import { db, STORES } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import { type Envelope, T, type UserId } from '../../transport/protocol.ts';
import { isMet } from '../chats.ts';
import { MAILBOX_KEPT } from '../clocks.ts';
import { enterUpload, unbegunUploads } from '../files/deposits.ts';
import { changeMessage, findMessage } from '../messages.ts';
import { hasParted } from '../people/contact-requests.ts';
import { type ContactWithKeys, contactWithKeys } from '../people/directory.ts';
import type { App } from '../store.ts';
import type { Chat, Message, OutboxEntry } from '../types.ts';
import { ABSENCE, isForMembers, isRecipient, TYPES_BLOQUES_SUR_CHANGEMENT } from './delivery.ts';
import { handOverDirectly, isHandedOver, letEarlierPass } from './handover.ts';
import { readCutOff } from './mail-room.ts';
import { seal } from './sealing.ts';
import {
  adoptHeritage,
  allWaiting,
  countWaiting,
  endForgotten,
  hasRoomForAbsent,
  know,
  laneOf,
  planFlush,
  readWaiting,
  removeWaiting,
  stateOfMany,
  waitsForAll,
} from './waiting.ts';

const ATTEMPTS_MAX = 200;

const DOUBLINGS = 7;

/** The wait after the n-th failed attempt. */
const backoff = (attempts: number): number => 2000 * 2 ** Math.min(attempts, DOUBLINGS);

/** What waits for a person rather than for the line waits as long as the server would keep it. */
const isTooOld = ({ createdAt }: Pick<OutboxEntry, 'createdAt'>): boolean => Date.now() - createdAt > MAILBOX_KEPT;

interface Flush {
  force: boolean;
  /** False once the server has proved to be out of reach: the rest of this run tries direct links only. */
  server: boolean;
}

/** One run at a time; a call during a run asks for one more. */
export function _flushOutbox(
  app: App,
  onlyPeer: UserId | null = null,
  { force = false }: { force?: boolean } = {},
): Promise<void> {
  const mail = app._mail;
  const { flushAsked } = mail;
  mail.flushAsked = flushAsked
    ? { peerId: flushAsked.peerId === onlyPeer ? onlyPeer : null, force: flushAsked.force || force }
    : { peerId: onlyPeer, force };
  mail.flushing ??= flushAll(app).finally(() => {
    mail.flushing = null;
  });
  return mail.flushing;
}

async function flushAll(app: App): Promise<void> {
  const mail = app._mail;
  try {
    while (mail.flushAsked) {
      const { peerId, force } = mail.flushAsked;
      mail.flushAsked = null;
      await flushOnce(app, peerId, { force, server: true });
    }
  } finally {
    mail.flushAsked = null;
  }
}

async function flushOnce(app: App, onlyPeer: UserId | null, flushing: Flush): Promise<void> {
  const account = app.me?.id;
  const { lanes, waiting } = app._mail;
  await adoptHeritage(app);
  // The mailbox may tell that somebody was removed whom it is for
  if (!onlyPeer && !app._mail.knowsMembers) planFlush(app);
  else if (!onlyPeer && !app._mail.interruptedResumed) {
    const later = () => planFlush(app); // the file is out of reach
    await import('./retry.ts').then(({ resumeInterrupted }) => resumeInterrupted(app), later);
  }

  const known = [...waiting.keys()];
  const entries = await allWaiting(app);
  // Another page of the browser may have sent some of them, or have more
  const held = new Set(entries.map(({ id }) => id));
  for (const entry of entries) know(app, entry);
  for (const id of known) if (!held.has(id)) await leaveToOtherPage(app, id).catch(remains);
  if (!entries.length && !app.outboxCount) return;
  if (!onlyPeer) readCutOff(app);

  const uploads = await unbegunUploads();
  const heldBack = new Set<string>();
  for (const { id, peerId, refId, nextAttemptAt = 0, isForAbsent } of entries) {
    if (onlyPeer && peerId !== onlyPeer) continue;
    const lane = refId ? laneOf({ peerId, refId }) : id;
    if (heldBack.has(lane) || heldBack.has(peerId)) continue;
    const isBack = isForAbsent && !!app.findContact(peerId)?.ecdhPub;
    const isDue = flushing.force || isBack || nextAttemptAt <= Date.now();
    if (isDue && refId && uploads.has(refId)) {
      await enterUpload(app, uploads.get(refId));
      uploads.delete(refId);
    }
    const gone = isDue && (await lanes.inOrder(lane, () => attempt(app, id, flushing)).catch(remains));
    if (!gone) heldBack.add(isForAbsent ? peerId : lane); // one question to the directory is enough
    if (!app.me || app.me.id !== account) return;
  }

  await countWaiting(app);
}

/** A disk that refuses something holds up neither the others nor the next run. */
function remains(error: unknown): false {
  console.warn('[kelvo] envoi remis à plus tard', error);
  return false;
}

/** Tries one entry; true when it has left the outbox. */
async function attempt(app: App, id: string, flushing: Flush): Promise<boolean> {
  const entry = await readWaiting(app, id);
  if (!entry) {
    await leaveToOtherPage(app, id);
    return true;
  }
  if (app._mail.left.has(id)) return settleSent(app, entry);
  const chat = await chatOf(app, entry);
  const group = chat?.type === 'group' ? chat : null;
  const isAcceptance = entry.type === T.CONTACT_ACCEPT;
  // Another device may have removed or blocked who gets it. What nobody gets then must not count as sent on the other devices
  const isOwnCopy = entry.type === T.MESSAGE && entry.peerId === app.me?.id;
  if ((chat || isAcceptance || isOwnCopy) && !app._mail.knowsMembers) return false;
  // Who has left meanwhile gets no more of it. Where nobody else is there, nobody lacks it
  if (group && !isRecipient(app, group, entry.peerId)) {
    return app._recipients(group).length ? giveUp(app, entry) : settleSent(app, entry);
  }
  if (group && app._groups.awaitsNews(group)) return false;
  if (chat?.type === 'dm' || isAcceptance) {
    const { added, blocked } = app.findContact(entry.peerId) ?? {};
    const isOver = isAcceptance ? !added || blocked : await hasParted(app, entry.peerId, true);
    if (isOver) return giveUp(app, entry);
  }
  const { chatId, msgId, refId = null, createdAt } = entry;
  if (!(await letEarlierPass(app, entry)) || !app.me) return false; // signed out meanwhile

  let envelope = entry.envelope;
  if (!envelope) {
    const sealed = await sealBody(app, entry, flushing);
    if (typeof sealed === 'boolean') return sealed;
    envelope = sealed;
  } else if (envelope.from !== app.me.id) {
    return giveUp(app, entry); // sealed by the account's former id, which the server no longer lets speak
  }

  const handover = { peerId: entry.peerId, envelope, chatId, msgId, refId, createdAt, queue: true };
  const direct = await handOverDirectly(app, handover);
  const status = direct || !flushing.server ? 'failed' : await app._net().relay(envelope);
  if (direct || isHandedOver(status)) return settleSent(app, entry);
  if (status === 'recipient_deleted') return giveUp(app, entry);
  if (!app.net?.isOnline) {
    flushing.server = false; // nobody refused anything: the next connection tries again at once
    return false;
  }
  return postpone(app, { ...entry, envelope, isForAbsent: false });
}

/** Another page has taken an entry out. Each of them may have taken out one copy of a message, and have taken the other's for waiting. */
async function leaveToOtherPage(app: App, id: string): Promise<void> {
  const { waiting } = app._mail;
  const { refId, type } = waiting.get(id) ?? {};
  waiting.delete(id);
  if (refId && type === 'message') await endForgotten(app, refId);
}

async function postpone(app: App, { corps, ...entry }: OutboxEntry): Promise<boolean> {
  const { isForAbsent } = entry;
  const attempts = entry.attempts + 1;
  if (isForAbsent ? isTooOld(entry) : attempts > ATTEMPTS_MAX) return giveUp(app, entry);
  // Its conversation may have been deleted during the attempt.
  if (!(await readWaiting(app, entry.id))) return true;
  const rest = { ...entry, attempts, nextAttemptAt: Date.now() + (isForAbsent ? ABSENCE : backoff(attempts)) };
  const later = entry.envelope ? rest : { ...rest, corps };
  const unkept = app._mail.unkept.get(entry.id);
  if (unkept) unkept.entry = later;
  else await db.put(STORES.OUTBOX, later);
  know(app, rest);
  if (isForAbsent) await tellMessage(app, rest);
  return false;
}

/** Seals what was written before the recipient's keys were known; else says whether the entry is gone. */
async function sealBody(app: App, entry: OutboxEntry, { force }: Flush): Promise<Envelope | boolean> {
  const { id, peerId, chatId, msgId, type, corps = {} } = entry;
  let contact: ContactWithKeys;
  try {
    contact = await contactWithKeys(app, peerId, type === T.GROUP_SYNC && !isMet(app, peerId) ? { passing: true } : undefined);
  } catch (error) {
    const { status, data } = error as ApiError;
    if (status === 404) {
      const mayComeBack = !data?.deleted && isOneOfMany(app, entry) && (entry.isForAbsent || hasRoomForAbsent(app));
      return mayComeBack ? postpone(app, { ...entry, isForAbsent: true }) : giveUp(app, entry);
    }
    return status && status !== 429 ? postpone(app, entry) : false;
  }
  if (contact.keyChange && TYPES_BLOQUES_SUR_CHANGEMENT.has(type)) {
    const mayBeAccepted = isOneOfMany(app, entry);
    if (force || !mayBeAccepted) app._signalerChangementCle(contact);
    // The user may take days to decide, and that is no refusal
    const patient = { ...entry, attempts: Math.min(entry.attempts, DOUBLINGS) };
    if (mayBeAccepted) return isTooOld(entry) ? giveUp(app, entry) : postpone(app, patient);
    if (chatId && msgId) await app._patchMessage(chatId, msgId, { state: 'failed' });
    await removeWaiting(app, id);
    return true;
  }
  try {
    return await seal(app, contact, type, corps, id);
  } catch (error) {
    console.error('[kelvo] clé inutilisable', peerId, error);
    return giveUp(app, entry);
  }
}

/** Empties the outbox of a device that has been let in no more: whoever held it may have written what waits, and nobody else. */
export async function _giveUpWaiting(app: App): Promise<void> {
  await adoptHeritage(app);
  for (const { id, chatId, refId } of await allWaiting(app)) {
    if (chatId && refId) await changeMessage(app, chatId, refId, endOfWaiting);
    await removeWaiting(app, id);
  }
  await countWaiting(app);
}

/** Where the disk refuses it, the next run does this again, and sends nothing twice. */
async function settleSent(app: App, entry: OutboxEntry): Promise<true> {
  const { id, chatId, msgId } = entry;
  app._mail.left.add(id);
  if (chatId && msgId) await app._patchMessage(chatId, msgId, { state: 'sent' });
  await settle(app, entry, true);
  app._mail.left.delete(id);
  return true;
}

/** Nothing more is tried, and the user is no longer told to wait. */
async function giveUp(app: App, entry: OutboxEntry): Promise<true> {
  const { chatId, msgId } = entry;
  if (chatId && msgId) {
    await changeMessage(app, chatId, msgId, endOfWaiting);
    // On the account's other devices it would count as sent
    if ((await findMessage(app, chatId, msgId))?.state === 'failed') await forgetOwnCopies(app, msgId);
  }
  return settle(app, entry);
}

async function forgetOwnCopies(app: App, msgId: string): Promise<void> {
  for (const [id, { peerId, refId, type }] of [...app._mail.waiting]) {
    if (refId === msgId && type === 'message' && peerId === app.me?.id) await removeWaiting(app, id);
  }
}

/** Takes an entry out, after its message says what has become of it: whatever can't be written now is done again. */
async function settle(app: App, entry: OutboxEntry, hasLeft = false): Promise<true> {
  await tellMessage(app, entry, { hasLeft, isOver: true });
  await removeWaiting(app, entry.id);
  return true;
}

/** Whether an entry is one person's copy of a message to several. */
const isOneOfMany = (app: App, { peerId, chatId, msgId, refId, type }: OutboxEntry): boolean =>
  type === 'message' && !!chatId && !msgId && !!refId && peerId !== app.me?.id;

/** The conversation whose people alone may get an entry. */
async function chatOf(app: App, { peerId, chatId, refId, type }: OutboxEntry): Promise<Chat | null> {
  if (!refId || peerId === app.me?.id || !isForMembers(type, chatId)) return null;
  return app.chats.get(chatId ?? (await db.get(STORES.MESSAGES, refId))?.chatId ?? '') ?? null;
}

/** Tells a message to several people what has become of one of its copies. */
async function tellMessage(app: App, entry: OutboxEntry, { hasLeft = false, isOver = false } = {}): Promise<void> {
  if (!isOneOfMany(app, entry)) return;
  const { id, chatId, refId } = entry;
  await changeMessage(app, chatId, refId!, message => {
    const { state } = message;
    if (state !== 'sending' && state !== 'queued') return null;
    // Where former versions have noted nothing, somebody has it unless it waits for everyone
    const isOut = hasLeft || (message.hasLeft ?? (state === 'queued' && !waitsForAll(app, message)));
    if (isOver) app._mail.waiting.delete(id); // now: whoever is sending the other copies asks what waits
    const next = state === 'queued' ? stateOfMany(app, refId!, isOut) : state;
    return next === state && isOut === message.hasLeft ? null : { state: next, hasLeft: isOut };
  });
}

const endOfWaiting = ({ state, hasLeft }: Message): Partial<Message> | null =>
  state === 'queued' ? { state: hasLeft ? 'sent' : 'failed' } : null;
