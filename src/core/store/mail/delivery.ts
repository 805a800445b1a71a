/**
 * Sending: a body becomes one sealed envelope for each person. `handover.ts` gives it to a direct link or to the server,
 * `waiting.ts` keeps what cannot leave yet, and `outbox.ts` tries that again.
 */
import { nameOf } from '../../groups/precedence.ts';
import type { Value } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import { type ChatId, chatIdForGroup, type EnvelopeType, randomId, T, type UserId } from '../../transport/protocol.ts';
import { isMet } from '../chats.ts';
import { findMessage, showChange } from '../messages.ts';
import { isFormer } from '../people/contact-requests.ts';
import { nomDe } from '../people/contacts.ts';
import { type ContactWithKeys, contactWithKeys } from '../people/directory.ts';
import type { App } from '../store.ts';
import type { Chat, EmitOptions, EmitResult, Message, MessageBody, OutboxEntry, Parcel } from '../types.ts';
import {
  type Handover,
  handOverDirectly,
  isHandedOver,
  isQuota,
  letEarlierPass,
  outboxEntryOf,
  relayOrKeep,
  sendTwice,
} from './handover.ts';
import { isUnread, readCutOff } from './mail-room.ts';
import { textMaxOf } from './payloads.ts';
import { seal } from './sealing.ts';
import {
  absenceOf,
  adoptHeritage,
  forgetWhenKept,
  hasRoomForAbsent,
  inLane,
  instant,
  keepWaiting,
  noteDelivery,
  notesOf,
  stateOfMany,
  waitsBefore,
} from './waiting.ts';

/** What the account's other devices get a copy of. */
export const TYPES_SYNCHRONISES: ReadonlySet<EnvelopeType> = new Set([
  T.MESSAGE,
  T.EDIT,
  T.DELETE,
  T.REACTION,
  T.EPHEMERAL,
  T.GROUP_SYNC,
  T.GROUP_UPDATE,
]);
/** What a contact gets no more of until the user has accepted the contact's new key. */
export const TYPES_BLOQUES_SUR_CHANGEMENT: ReadonlySet<EnvelopeType> = new Set([
  T.MESSAGE,
  T.EDIT,
  T.DELETE,
  T.REACTION,
  T.CALL,
  T.PROFILE,
  T.GROUP_UPDATE,
  T.GROUP_SYNC,
  T.EPHEMERAL,
]);

/**
 * Whether something is for nobody but the people in its conversation: what is said there, and a group's documents (`optionsFor`). Whatever else
 * rules a group, and a deletion, is also for who was in it.
 */
export const isForMembers = (type: EnvelopeType, chatId: ChatId | null): boolean =>
  type === T.MESSAGE || type === T.EDIT || type === T.REACTION || (type === T.GROUP_SYNC && !!chatId);

interface Sending {
  peerId: UserId;
  type: EnvelopeType;
  corps: object;
  refId: string | null;
  options: Required<EmitOptions>;
}

/** People whom a group's news is sent to at the same time. */
const AT_ONCE = 8;
/** How long the directory is not asked again about somebody whom it does not know, for what waits for him. */
export const ABSENCE = 3_600_000;

const ORDINARY: Required<EmitOptions> = { chatId: null, msgId: null, queue: true, mirror: false, fallback: false };

/** A group's documents, with the keys of their files, are for its members alone: what waits of them names the conversation. */
function optionsFor(corps: { action?: unknown; groupId?: unknown }): Required<EmitOptions> {
  return corps.action === 'library-update' ? { ...ORDINARY, chatId: chatIdForGroup(String(corps.groupId)) } : ORDINARY;
}

const RELATION = 'contact';

/** What an envelope is about: a message, a group, the relation itself. What one person gets about it leaves in order. */
function subjectOf(type: EnvelopeType, body: { [field in 'msgId' | 'sondageId' | 'targetId' | 'groupId']?: unknown }) {
  const { msgId, sondageId, targetId, groupId } = body;
  const idOf = (id: unknown) => (typeof id === 'string' ? id : null);
  switch (type) {
    case T.MESSAGE:
      return idOf(msgId ?? sondageId); // a private ballot has no id of its own, and the last one holds
    case T.EDIT:
    case T.DELETE:
    case T.REACTION:
      return idOf(targetId);
    case T.GROUP_UPDATE:
    case T.GROUP_SYNC:
      return idOf(groupId);
    case T.EPHEMERAL:
      return idOf(groupId) ?? 'ephemere';
    case T.PROFILE:
      return 'profil';
    case T.CONTACT_REQUEST:
    case T.CONTACT_ACCEPT:
    case T.CONTACT_REJECT:
    case T.CONTACT_REMOVE:
      return RELATION;
    default:
      return null;
  }
}

export function _emit(
  app: App,
  peerId: UserId,
  type: EnvelopeType,
  body: object,
  options: EmitOptions = {},
): Promise<EmitResult> {
  if (peerId === app.me?.id) return _diffuserVersMesAppareils(app, type, body);
  return send(app, peerId, type, body, options);
}

/** Its place is taken at once; it leaves after `previous`. */
function send(
  app: App,
  peerId: UserId,
  type: EnvelopeType,
  corps: object,
  options: EmitOptions,
  previous?: Promise<unknown>,
): Promise<EmitResult> {
  const sending: Sending = {
    peerId: app.findContact(peerId)?.id ?? peerId,
    type,
    corps,
    refId: subjectOf(type, corps),
    options: { ...optionsFor(corps), ...options },
  };
  return inLane(app, sending.peerId, sending.refId, async () => {
    await previous;
    return emitSealed(app, sending);
  });
}

async function emitSealed(app: App, sending: Sending): Promise<EmitResult> {
  const { chatId, msgId } = sending.options;
  let result: EmitResult;
  try {
    result = await route(app, sending);
  } catch (error) {
    // An unusable key or a full disk concerns this recipient; the caller has others to serve.
    console.error('[kelvo] envoi impossible', sending.type, sending.peerId, error);
    result = 'failed';
  }
  if (chatId && msgId) {
    const after = stateAfter(result);
    if (result === 'recipient_deleted') app._toast('error', 'recipient-deleted', { name: nomDe(app, sending.peerId) });
    // Not before: on the account's other devices it counts as sent
    if (app.me && after.state !== 'failed') copyToOwnDevices(app, sending.type, sending.corps, chatId);
    await note(app, chatId, msgId, after);
  }
  return result;
}

/** The message is stored and on its way: a state that cannot be written is no reason to fail. */
async function note(app: App, chatId: ChatId, msgId: string, patch: Partial<Message>): Promise<void> {
  await app._patchMessage(chatId, msgId, patch).catch(error => {
    console.error('[kelvo] état non enregistré', error);
    showChange(app, chatId, msgId, patch);
  });
}

function stateAfter(result: EmitResult): Partial<Message> {
  if (result === 'p2p') return { state: 'sent', via: 'p2p' };
  if (result === 'queued') return { state: 'queued' };
  if (!isHandedOver(result)) return { state: 'failed' };
  return { state: 'sent', via: result === 'delivered' ? 'relay' : 'mailbox' };
}

/** What is kept of a body that is not sealed yet. */
function toSeal(app: App, { peerId, type, corps, refId, options: { chatId, msgId } }: Sending): OutboxEntry {
  return { id: randomId('env'), corps, peerId, chatId, msgId, refId, createdAt: instant(app), attempts: 0, type };
}

/** Whether a person who can't be written to now gets it later: a copy of what several people get, and what was done to that since. */
async function isForLater(app: App, { peerId, type, corps, refId, options }: Sending): Promise<boolean> {
  const { chatId, msgId, queue } = options;
  const isCopy = type === T.MESSAGE && 'msgId' in corps && !!chatId && !msgId;
  return queue && (isCopy || waitsBefore(app, { peerId, refId, createdAt: instant(app) }));
}

/** Keeps what can't be sealed yet. */
async function keepUnsealed(app: App, sending: Sending, later: Partial<OutboxEntry> = {}): Promise<void> {
  copyToOwnDevices(app, sending.type, sending.corps, sending.options.chatId);
  await keepWaiting(app, { ...toSeal(app, sending), ...later });
}

/** Keeps what is for somebody whom the directory does not know; it is asked again at `nextAttemptAt`. */
async function keepForAbsent(app: App, sending: Sending, nextAttemptAt: number): Promise<EmitResult> {
  if (!hasRoomForAbsent(app) || !(await isForLater(app, sending))) return 'failed';
  await keepUnsealed(app, sending, { isForAbsent: true, nextAttemptAt });
  return 'queued';
}

/** The group for whose members alone this is. */
function groupOf(app: App, { type, corps, options }: Sending): Chat | null {
  const chat = isForMembers(type, options.chatId) && app.chats.get(options.chatId ?? (corps as { chatId?: ChatId }).chatId!);
  return chat && chat.type !== 'dm' ? chat : null;
}

async function route(app: App, sending: Sending): Promise<EmitResult> {
  const { peerId, type, corps, refId, options } = sending;
  const { chatId, msgId, queue } = options;
  const createdAt = app._mail.notedAt.get(corps) ?? instant(app);
  const chat = msgId && app.chats.get(chatId!);
  if (chat && (await isFormer(app, chat))) {
    app._toast('error', 'no-contact', { name: chat.name }); // his record is gone
    return 'failed';
  }
  const absentUntil = app.findContact(peerId)?.ecdhPub ? 0 : absenceOf(app, peerId);
  if (absentUntil > Date.now()) return keepForAbsent(app, sending, absentUntil);
  let contact: ContactWithKeys;
  try {
    contact = await contactWithKeys(app, peerId, type === T.GROUP_SYNC && !isMet(app, peerId) ? { passing: true } : undefined);
  } catch (error) {
    const { message, status, data } = error as ApiError;
    console.warn('[kelvo] clés du pair introuvables', peerId, message);
    if (data?.deleted) return 'recipient_deleted';
    if (status === 404) return keepForAbsent(app, sending, Date.now() + ABSENCE);
    if (!queue) return 'failed';
    await keepUnsealed(app, sending);
    return 'queued';
  }
  if (contact.keyChange && TYPES_BLOQUES_SUR_CHANGEMENT.has(type)) {
    app._signalerChangementCle(contact);
    if (await isForLater(app, sending)) await keepUnsealed(app, sending, { nextAttemptAt: Date.now() });
    return 'blocked';
  }
  const envelope = await seal(app, contact, type, corps);
  if (!msgId) copyToOwnDevices(app, type, corps, chatId);

  const handover: Handover = { peerId: contact.id, envelope, chatId, msgId, refId, createdAt, queue };
  const group = groupOf(app, sending);
  // He is in it no more, or may not be: the outbox asks that again when the mailbox is read
  const isDoubted = !!group && (isUnread(app, peerId) || !isRecipient(app, group, peerId));
  if (queue && (isDoubted || !(await letEarlierPass(app, handover)))) {
    await keepWaiting(app, outboxEntryOf(handover), corps);
    const mayLeave = isDoubted ? !isUnread(app, contact.id) : app.peers?.isConnected(contact.id);
    if (mayLeave) app._flushOutbox(contact.id).catch(() => {}); // it stays where it is
    return 'queued';
  }
  const reachable = !app.presence.has(contact.id) || app.isOnline(contact.id);
  if (reachable && (await handOverDirectly(app, handover))) {
    // The server goes by what it hears of a relation, and so do the account's other devices: not seconds later
    if (options.mirror || refId === RELATION || (options.fallback && !app.peers?.isConnected(contact.id)))
      void sendTwice(app, handover);
    return 'p2p';
  }
  const status = await relayOrKeep(app, handover, !!group);
  if (isQuota(status)) {
    app._signalerQuota(status);
    return status;
  }
  if (isHandedOver(status) || status === 'recipient_deleted') return status as EmitResult;
  if (!queue) return 'failed';
  await keepWaiting(app, outboxEntryOf(handover), corps);
  if (status === 'unanswered' && !isUnread(app, peerId)) app._flushOutbox(contact.id).catch(() => {}); // the line is back
  return 'queued';
}

/** One copy of each body for the account's other devices, however many people get it. */
function copyToOwnDevices(app: App, type: EnvelopeType, corps: object, chatId: ChatId | null): void {
  const { copies, notedAt } = app._mail;
  if (!TYPES_SYNCHRONISES.has(type) || copies.has(corps) || (corps as { action?: string }).action === 'join-request') return;
  const copy = { ...corps, chatId: (corps as { chatId?: ChatId }).chatId ?? chatId };
  if (notedAt.has(corps)) notedAt.set(copy, notedAt.get(corps)!);
  const sending = app
    ._diffuserVersMesAppareils(type, copy)
    .catch(error => console.warn('[kelvo] copie vers mes autres appareils impossible', error));
  copies.set(corps, sending);
}

export function _diffuserVersMesAppareils(
  app: App,
  type: EnvelopeType,
  body: object,
): Promise<'delivered' | 'mailbox' | 'queued'> {
  const { id } = app.me!;
  const refId = subjectOf(type, body);
  return inLane(app, id, refId, async () => {
    const createdAt = app._mail.notedAt.get(body) ?? instant(app);
    const envelope = await seal(app, await contactWithKeys(app, id), type, body);
    app._envelopeSeen.add(envelope.id); // the server hands it to this device too
    // A message that waits goes with its conversation; what was done to one must still be done there.
    const { chatId = null } = type === T.MESSAGE ? (body as { chatId?: ChatId | null }) : {};
    const handover: Handover = { peerId: id, envelope, chatId, msgId: null, refId, createdAt, queue: true };
    if (await letEarlierPass(app, handover)) {
      const isNoted = app._mail.notedAt.has(body);
      const status = await relayOrKeep(app, { ...handover, queue: !isNoted });
      if (status === 'delivered' || status === 'mailbox') return status;
    }
    await keepWaiting(app, outboxEntryOf(handover));
    return 'queued';
  });
}

export function notifyMyDevices(app: App, body: object): Promise<'delivered' | 'mailbox' | 'queued'> {
  return _diffuserVersMesAppareils(app, T.CALL, body);
}

export function sendCall(app: App, peerId: UserId, payload: object, options: EmitOptions = {}): Promise<EmitResult> {
  return _emit(app, peerId, T.CALL, { ...payload, kind: 'call' }, { queue: false, ...options });
}

export async function prepareCall(app: App, peerId: UserId, payload: object): Promise<() => void> {
  const contact = await contactWithKeys(app, peerId);
  if (contact.keyChange) return () => {};
  const envelope = await seal(app, contact, T.CALL, { ...payload, kind: 'call' });
  return () => app._net().relayAtLast(envelope);
}

export async function _dispatchMessage(app: App, chat: Chat, message: Message, body: MessageBody): Promise<void> {
  // Deleted for everyone while its file was being read. One deleted here alone is still on its way.
  if (message.deleted && message.state !== 'sending') return;
  if (app.accessEnded) return note(app, chat.id, message.id, { state: 'failed' }); // to wait would be for nothing
  const recipients = _recipients(app, chat);
  const corps: Partial<MessageBody> = {
    ..._bodyForChat(app, chat, body),
    ...lifetimeOf(chat),
    ...versionOf(chat),
    sentAt: message.ts,
    ahead: app._mail.clock.ahead,
  };
  if (!textMaxOf(message.kind)) delete corps.text;
  const msgId = recipients.length === 1 ? message.id : null;
  const copy = noteCopy(app, chat.id, corps);

  // Every recipient's place is taken now, so that no deletion reaches someone before the message; the sends go one by one.
  const sendings: Promise<EmitResult>[] = [];
  for (const peerId of recipients) {
    sendings.push(send(app, peerId, T.MESSAGE, corps, { chatId: chat.id, msgId }, sendings.at(-1) ?? copy));
  }
  if (!recipients.length) copyToOwnDevices(app, T.MESSAGE, corps, chat.id);
  const results = await Promise.all(sendings);
  readCutOff(app);
  void Promise.all([copy, app._mail.copies.get(corps)]).then(([noted]) => app.me && forgetWhenKept(app, noted));
  if (msgId) return;
  // What was queued a moment ago may have left by now.
  const held = await findMessage(app, chat.id, message.id).catch(() => undefined);
  const isOut = results.some(result => result === 'p2p' || isHandedOver(result));
  const hasLeft = !results.length || isOut || !!held?.hasLeft;
  await note(app, chat.id, message.id, { hasLeft, state: stateOfMany(app, message.id, hasLeft) });
}

/**
 * The lifetime of messages, where one is or was set: whoever has deleted the conversation since, or has joined later, learns of it
 * by the next message.
 */
function lifetimeOf({ ephemere, setAt }: Chat): Pick<MessageBody, 'duree' | 'depuis' | 'setAt'> {
  if (!ephemere && !setAt?.ephemere) return {};
  return { duree: ephemere?.duree ?? 0, depuis: ephemere?.depuis ?? null, setAt: setAt?.ephemere };
}

/** The version of the group: who lacks it, or holds a later one, learns of it by the next message. */
const versionOf = ({ state }: Chat): Pick<MessageBody, 'etat'> => (state ? { etat: nameOf(state) } : {});

/**
 * Notes on the disk what the account's other devices are to get of a message. Once a recipient has the message it counts as sent, and
 * the next page would not send it again, though this one was closed before the copy had left: one that can't be noted leaves first.
 */
async function noteCopy(app: App, chatId: ChatId, corps: Partial<MessageBody>): Promise<OutboxEntry> {
  const options = { ...ORDINARY, chatId };
  const refId = subjectOf(T.MESSAGE, corps);
  const copy = toSeal(app, { peerId: app.me!.id, type: T.MESSAGE, corps: { ...corps, chatId }, refId, options });
  await adoptHeritage(app).catch(() => {}); // whoever sends next tries it again
  if (await noteDelivery(copy)) {
    app._mail.notedAt.set(corps, copy.createdAt);
    return copy;
  }
  copyToOwnDevices(app, T.MESSAGE, corps, chatId);
  await app._mail.copies.get(corps);
  return copy;
}

/**
 * Sends a body to everyone in a conversation, one after the other, and a copy to the account's other devices. What is sent later
 * about the same message stays behind it, and whoever is not served yet when the page is closed is served by the next one.
 * `applyHere` does on this device what the body says, and writes the notes with it, so that nobody is left out whenever the page is
 * closed; if it fails nobody is told. Without it that is done already, and whatever the disk refuses to note is sent all the same.
 */
export async function tellEveryone(
  app: App,
  chat: Chat,
  type: EnvelopeType,
  body: object,
  applyHere?: (notes: readonly Value[]) => Promise<unknown>,
): Promise<void> {
  await adoptHeritage(app);
  const sending = { type, corps: body, refId: subjectOf(type, body), options: ORDINARY };
  app._mail.notedAt.set(body, instant(app));
  const entries = app._recipients(chat).map(peerId => toSeal(app, { ...sending, peerId }));
  const copy = toSeal(app, { ...sending, peerId: app.me!.id });
  if (applyHere) await applyHere(notesOf([...entries, copy]));
  else await noteDelivery(...entries, copy);
  await deliverNoted(
    app,
    entries.map(entry => [entry]),
  );
  copyToOwnDevices(app, type, body, null); // where nobody else is there, or none of them could be written to
  void Promise.resolve(app._mail.copies.get(body)).then(() => forgetWhenKept(app, copy));
}

/** What the account's other devices get no copy of, whoever else is sent it. */
export function keepFromOwnDevices(app: App, body: object): void {
  app._mail.copies.set(body, Promise.resolve());
}

/** Notes on the disk what each of several people is to get, so that the next page sends it if this one is closed. */
export async function noteForEach(
  app: App,
  recipients: readonly UserId[],
  prepare: (id: UserId) => Parcel[],
): Promise<OutboxEntry[][]> {
  await adoptHeritage(app);
  const deliveries = recipients.map(peerId =>
    prepare(peerId).map(({ type, body }) =>
      toSeal(app, { peerId, type, corps: body, refId: subjectOf(type, body), options: optionsFor(body) }),
    ),
  );
  await noteDelivery(...deliveries.flat());
  return deliveries;
}

/** Sends what was noted: to `AT_ONCE` people at a time, and to each of them one thing after the other. */
export async function deliverNoted(app: App, deliveries: readonly OutboxEntry[][]): Promise<void> {
  const waiting = deliveries.values();
  const serve = async () => {
    for (const entries of waiting) {
      for (const entry of entries) {
        const { peerId, type, corps } = entry;
        await app._emit(peerId, type, corps!).catch(error => {
          console.warn('[kelvo] diffusion de groupe impossible', peerId, (error as Error).message);
        });
        void forgetWhenKept(app, entry);
      }
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, serve));
  readCutOff(app);
}

/** Whom an admin has removed gets nothing, though others' changes of the same time have him back for a moment. */
const isRemoved = (app: App, chat: Chat, id: UserId): boolean => app._groups.sentenceOn(chat, id)?.role === null;

/**
 * The directory answers few questions a minute: people whom somebody has invented and let into a group keep nobody waiting who was there from
 * the beginning, or whose keys are here.
 */
export function _recipients(app: App, chat: Chat): UserId[] {
  if (chat.type === 'dm') return chat.peerId ? [chat.peerId] : [];
  const others = chat.members.filter(id => id !== app.me?.id && !isRemoved(app, chat, id));
  const first = new Set(chat.state?.genesis.members);
  const isKnown = (id: UserId) => first.has(id) || app.contacts.get(id)?.ecdhPub !== undefined;
  return [...others.filter(isKnown), ...others.filter(id => !isKnown(id))];
}

/** Whether somebody else is in a group. */
export function isRecipient(app: App, chat: Chat, peerId: UserId): boolean {
  const sought = peerId.toLowerCase();
  const member = chat.members.find(id => id.toLowerCase() === sought);
  return member !== undefined && !isRemoved(app, chat, member);
}

export function _membresNommes(app: App, chat: Chat): { id: UserId; nom: string }[] {
  return chat.members.map(id => ({ id, nom: nomDe(app, id) }));
}

export function _bodyForChat<B extends object>(app: App, chat: Chat, body: B): B {
  if (chat.type !== 'group') return body;
  const { groupBodies } = app._mail;
  const known = groupBodies.get(body);
  if (known?.groupId === chat.groupId && known?.chatName === chat.name) return known as unknown as B;
  const corps = { ...body, groupId: chat.groupId, chatName: chat.name };
  groupBodies.set(body, corps);
  return corps;
}
