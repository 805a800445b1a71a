/**
 * Becoming contacts and ceasing to be: requests, their answers, blocking. The two people tell each other; the server is told too, as
 * it decides who may ring and whose presence is shown, and so are the account's other devices.
 */
import { DUREE_LIVE_MAX } from '../../media/position.ts';
import { db, STORES } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered } from '../../transport/net-traffic.ts';
import { dmChatId, type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import { AHEAD_MAX, SKEW_MAX } from '../clocks.ts';
import { insist } from '../insist.ts';
import type { App } from '../store.ts';
import type {
  Chat,
  Contact,
  ContactAcceptBody,
  ContactEndBody,
  ContactRequestBody,
  OwnContactBody,
  Parting,
  Received,
} from '../types.ts';
import { NO_RELATION, nomDe } from './contacts.ts';
import { contactWithKeys, readProfile } from './directory.ts';
import { bindingProof } from './keys.ts';
import { bearable, presentation } from './profiles.ts';
import { leaveList, serverContacts } from './server-contacts.ts';

/** More than anyone writes into a request: longer texts stop the screen. */
const MESSAGE_MAX = 10_000;
const ANSWER_AWAITED = 20_000;
/** The kv value with the last people whom the account has parted with or refused: the address book no longer names them. */
export const PARTED = 'contactsQuittes';
export const PARTED_MAX = 100;

/**
 * Tells the server what became of a contact, and resolves with its answer; null when it has not heard it. What this device holds counts
 * all the same, and the server also goes by the answers that people send each other.
 */
const tellServer = (app: App, path: '/api/contacts' | '/api/block', body: object) => askServer(app, path, body).catch(() => null);

const askServer = (app: App, path: string, body: object): Promise<{ blocked?: boolean } | null> =>
  app._net().api(path, { method: 'POST', body, answerWithin: ANSWER_AWAITED });

/** Has the account's other devices follow what was done here about a relation. */
export function tellOwnDevices(app: App, done: Omit<OwnContactBody, 'kind'>): Promise<unknown> {
  const body: OwnContactBody = { kind: 'contact-remove', ...done };
  return app._emit(app.me!.id, T.CONTACT_REMOVE, body);
}

export async function signedCard(app: App): Promise<Omit<ContactAcceptBody, 'kind'>> {
  const { name, avatar, bio, identity } = app.me!;
  return {
    name,
    avatar,
    bio,
    signPub: identity.sign.public,
    ecdhPub: identity.ecdh.public,
    ecdhProof: await bindingProof(identity),
  };
}

/** Someone has become a contact: know when they are there, be linked to them, and have a conversation with them. */
export function pair(app: App, id: UserId): void {
  app._net().subscribePresence([...app.contacts.keys()]);
  app.peers?.warmup(id);
  app._ensureDmChat(id);
  void bringPhoto(app, app.contacts.get(id));
  app.reprendreDepots().catch(() => {}); // his files have waited for this; the next connection does it too
}

/** A request may have been kept without its photo. Where the directory does not answer, the next connection asks again. */
async function bringPhoto(app: App, contact?: Contact): Promise<void> {
  if (!contact?.added || !contact.lacksPhoto) return;
  const profile = await readProfile(app, contact.id).catch(() => null);
  if (!profile || app.contacts.get(contact.id) !== contact) return;
  delete contact.lacksPhoto;
  await app._receiveProfile(contact.id, { kind: 'profile', avatar: contact.avatar ?? profile.avatar });
}

export async function _bringPhotos(app: App): Promise<void> {
  for (const contact of [...app.contacts.values()]) await bringPhoto(app, contact);
}

export async function acceptContact(app: App, id: UserId): Promise<Contact> {
  const contact = app.contacts.get(id);
  if (!contact) throw new Error('contact inconnu');
  const { added, blocked } = contact;
  const addedAt = Date.now();
  // Accepting the request of someone whose key has changed is the consent to the new key.
  if (contact.keyChange && contact.incomingRequest) await app.acceptKeyChange(id);
  Object.assign(contact, { added: true, keyPinned: true, incomingRequest: false, outgoingRequest: false, addedAt });
  delete contact.ended;
  const body: ContactAcceptBody = { kind: 'contact-accept', ...(await signedCard(app)) };
  app._announce('contacts');
  // Until it is on its way the request stays on the disk: whoever closes the page too early finds it there again.
  const result = await app._emit(id, T.CONTACT_ACCEPT, body);
  if (app.contacts.get(id) !== contact || !contact.added) return contact; // removed meanwhile, or renewed by the other's answer
  if (result === 'recipient_deleted' && !added) {
    app._toast('error', 'recipient-deleted', { name: nomDe(app, id) });
    await app.rejectContact(id); // the request goes, also from the account’s other devices
    return contact;
  }
  await app._putContact(contact);
  if (blocked) void app.blockContact(id, false); // as the server takes it
  await tellServer(app, '/api/contacts', { id, action: 'accept' });
  pair(app, id);
  app._announce('contacts');
  app._announce('chats');
  if (!added) {
    app._toast('success', 'contact-accepted');
    void tellOwnDevices(app, { hasAccepted: true, who: id, blocked: false, sentAt: addedAt }); // he may be blocked since
  }
  return contact;
}

export function rejectContact(app: App, id: UserId): Promise<void> {
  return part(app, id, T.CONTACT_REJECT, { kind: 'contact-reject' });
}

export async function cancelContactRequest(app: App, id: UserId): Promise<void> {
  const contact = app.contacts.get(id);
  if (contact?.outgoingRequest && !contact.added) await app.rejectContact(id);
}

export function removeContact(app: App, id: UserId): Promise<void> {
  return part(app, id, T.CONTACT_REMOVE, { kind: 'contact-remove' });
}

export const readPartings = (): Promise<Parting[]> => db.kvGet(PARTED, []);

/** Keeps in mind for the account's absent devices that somebody is no contact any more. */
async function noteParting(app: App, parting: Parting): Promise<void> {
  const { serverList } = app._mail;
  if (parting.who) {
    leaveList(app, parting.who);
    serverList.parted = new Set([...(serverList.parted ?? []), parting.who]); // as its next answer will say
    serverList.metAt?.delete(parting.who);
  }
  const add = (parted: Parting[]) => [...parted.filter(({ who }) => who !== parting.who), parting].slice(-PARTED_MAX);
  await db.kvChange(PARTED, [], add).catch(error => console.warn('[kelvo] séparation non notée', error));
}

/**
 * Whether somebody is blocked, or was a contact or asked to be one and is none any more: nothing that was written to him before leaves,
 * and he is heard as a stranger is. One who asks again is heard, but gets nothing that waits: a device that has not heard of the
 * parting may have written it long after.
 */
export async function hasParted(app: App, id: UserId, isWaiting = false): Promise<boolean> {
  const { added, blocked, incomingRequest, outgoingRequest } = app.findContact(id) ?? {};
  if (blocked || added || outgoingRequest || (incomingRequest && !isWaiting)) return !!blocked;
  return (await readPartings()).some(({ who, sentAt = Date.now() }) => who === id && !haveMetSince(app, id, sentAt));
}

/** Whether the rest of what was begun in a conversation stays here: its person is blocked or removed, though perhaps not told yet. */
export async function isOverWith(app: App, { type, peerId }: Chat, isWaiting = true): Promise<boolean> {
  if (type !== 'dm' || !peerId) return false;
  const { ended, added } = app.findContact(peerId) ?? {};
  return (!!ended && !added) || hasParted(app, peerId, isWaiting);
}

/** Whether nothing reaches the person of a conversation any more. A contact who is blocked still hears the user. */
export const isFormer = async (app: App, chat: Chat): Promise<boolean> =>
  !app.findContact(chat.peerId ?? '')?.added && (await isOverWith(app, chat, false));

/** Whether the server says that somebody became a contact again after a parting: another device was there, and this one was not. */
const haveMetSince = ({ _mail: { serverList } }: App, id: UserId, partedAt: number): boolean =>
  (serverList.metAt?.get(id) ?? 0) > partedAt + SKEW_MAX;

/** Whether a parting ended the relation that a record tells of, and not an earlier one. */
export const isMeant = (contact: Contact, { requestedAt, sentAt }: Parting): boolean =>
  // The very request that made them contacts says more than two clocks
  contact.requestedAt === (requestedAt ?? 0) || !isOutdated(contact, sentAt);

/**
 * Judges by the server's lists whoever asks again although he is a contact here, whom an old file has brought, and with whom another
 * device may have parted without telling this one. They may have lost people: nobody goes because the server names no contacts, and
 * nobody is freed whom it may have forgotten.
 */
export async function settleDoubts(app: App, since: number): Promise<void> {
  const { partedAt = {} } = app._mail.serverList;
  for (const contact of app.contacts.values()) {
    const { id, added, addedAt } = contact;
    const isRecent = (addedAt ?? 0) > since - SKEW_MAX; // the server may not have heard of it yet
    // Whom the user has met anew since, a server that was restored from a copy may have forgotten
    const isOver = Object.hasOwn(partedAt, id) && partedAt[id]! > (addedAt ?? 0) - SKEW_MAX;
    if (added && !isRecent && isOver) contact.doubt ??= 'file';
  }
  const doubtful = [...app.contacts.values()].filter(({ doubt }) => doubt);
  if (!doubtful.length) return;
  // Both may leave while the server is asked
  const accepted = doubtful.filter(({ id }) => isWaiting(app, id, T.CONTACT_ACCEPT));
  const refused = doubtful.filter(({ id }) => isWaiting(app, id, T.CONTACT_REMOVE, T.CONTACT_REJECT));
  const listed = await serverContacts(app, since);
  const { blocked, parted, partedAt: endedAt = {}, since: knownSince = Number.POSITIVE_INFINITY } = app._mail.serverList;
  const wasTold = (at?: number | null) => (at ?? 0) > knownSince + SKEW_MAX;
  for (const contact of doubtful) {
    const { id, doubt, added, addedAt, ended } = contact;
    if (app.contacts.get(id) !== contact || !doubt) continue; // settled or removed meanwhile
    delete contact.doubt;
    const isRefused = refused.includes(contact) || isWaiting(app, id, T.CONTACT_REMOVE, T.CONTACT_REJECT);
    if (ended && (isRefused || (parted?.has(id) && !listed.has(id)))) {
      Object.assign(contact, NO_RELATION);
      if (contact.requestedAt !== ended.requestedAt) await askUser(app, contact);
      await conclude(app, id, ended);
      continue;
    }
    delete contact.ended;
    const isBlocked = !!blocked?.has(id);
    const isFreed = wasTold(contact.blockedAt) && contact.blockedAt! < since; // and not blocked while the server was asked
    if (doubt === 'file' && !contact.blockUnsent && (isBlocked || isFreed)) contact.blocked = isBlocked;
    const isRefusedSince = !added && contact.incomingRequest && Object.hasOwn(endedAt, id) && endedAt[id]! > contact.requestedAt!;
    if (doubt === 'file' && isRefusedSince && !contact.blocked) {
      await noteParting(app, { who: id, requestedAt: contact.requestedAt, sentAt: endedAt[id]! });
      await app._deleteContact(id);
    } else if (!added || isBlocked || listed.has(id)) {
      await app._putContact(contact);
      if (doubt === 'asks' && added && !isBlocked && !contact.blocked) await answerAgain(app, contact);
    } else if (accepted.includes(contact) || isWaiting(app, id, T.CONTACT_ACCEPT)) await app._putContact(contact);
    else if (doubt === 'asks') await askUser(app, contact);
    else if (parted?.has(id) || (listed.size && wasTold(addedAt))) {
      await noteParting(app, { who: id, requestedAt: contact.requestedAt, sentAt: Date.now() });
      await app._deleteContact(id);
    } else await app._putContact(contact);
  }
  app._announce('contacts');
}

/** Whether the user has accepted somebody here, or parted with him, and the server has not heard of it yet. */
const isWaiting = (app: App, id: UserId, ...types: EnvelopeType[]): boolean =>
  [...app._mail.waiting.values()].some(({ peerId, type }) => peerId === id && types.includes(type));

/** A contact that asks again has lost its data; the user has already said yes. */
async function answerAgain(app: App, { id }: Contact): Promise<void> {
  if (!app._mail.relationAnswers.take(id)) return;
  const body: ContactAcceptBody = { kind: 'contact-accept', ...(await signedCard(app)), again: true };
  void app._emit(id, T.CONTACT_ACCEPT, body);
  pair(app, id);
}

/** He was a contact here and is none any more: his new request waits for an answer like any other. */
async function askUser(app: App, contact: Contact, sentAt = Date.now()): Promise<void> {
  delete contact.doubt;
  Object.assign(contact, { added: false, incomingRequest: true }); // at once, or another check takes him off with his request
  await noteParting(app, { who: contact.id, sentAt });
  app.peers?.close(contact.id);
  await app._putContact(contact);
  app._announce('contacts');
  app._announce('contact-request', { contact });
}

/** Whether a parting is known here already: it comes again from a device that was away, and the two may have met anew since. */
const isPartedWith = async (id: UserId, sentAt: number): Promise<boolean> =>
  (await readPartings()).some(parting => parting.who === id && parting.sentAt === sentAt);

/**
 * Ends a relation. The person leaves the lists at once, however long the server is silent; the record goes last, as it has the keys
 * for the farewell, and whoever closes the page before that is on its way finds the person there again. If it has left by then, the
 * next page goes on from there.
 */
async function part(app: App, id: UserId, type: EnvelopeType, body: object): Promise<void> {
  const contact = app.contacts.get(id);
  const parted = { who: id, requestedAt: contact?.requestedAt, sentAt: Date.now() };
  const isNoted = contact?.added || contact?.incomingRequest;
  const begun = contact && isNoted ? { ...contact, ended: parted } : null;
  if (contact) Object.assign(contact, NO_RELATION, { ended: parted }); // whatever else is written of him meanwhile
  if (isNoted) leaveList(app, id, Number.POSITIVE_INFINITY); // until that is done
  app._announce('contacts');
  await stopSharingWith(app, id); // heard from a contact alone
  if (begun) await db.put(STORES.CONTACTS, begun).catch(error => console.warn('[kelvo] séparation non notée', error));
  await app._emit(id, type, body);
  // The server forgets an own request too, or the other could still accept it and stand in the account's list.
  await tellServer(app, '/api/contacts', { id, action: 'remove' });
  await conclude(app, id, parted, isNoted);
}

async function conclude(app: App, id: UserId, parting: Parting, isNoted = true): Promise<void> {
  if (isNoted && !app.accessEnded) await noteParting(app, parting); // else nobody hears of it
  await tellOwnDevices(app, parting); // last: they take up whomever the server lists
  const contact = app.contacts.get(id);
  const hasAskedAnew = contact?.requestedAt !== parting.requestedAt; // one of the two, meanwhile
  // A block outlives the relation: in a group that both are in, he is still to be freed. So does a change that the server has not heard
  if (!contact || !(hasAskedAnew || contact.blocked || contact.blockUnsent)) return app._deleteContact(id);
  delete contact.ended;
  await app._putContact(contact);
}

/** Whoever is blocked or no longer a contact sees no more of where the user is. A parting waits for no file where nothing is shared. */
async function stopSharingWith(app: App, id: UserId): Promise<void> {
  const chatId = dmChatId(app.me!.id, id);
  try {
    // None runs for longer than a day, give or take what clocks differ by
    const range = IDBKeyRange.bound([chatId, Date.now() - 2 * DUREE_LIVE_MAX], [chatId, Number.POSITIVE_INFINITY]);
    const shares = (await db.range(STORES.MESSAGES, 'chatTs', range)).filter(({ live }) => live?.actif);
    if (shares.length) await app._stopSharing(chatId, shares);
  } catch (error) {
    console.error('[kelvo] partage de position non arrêté', error);
  }
}

export async function blockContact(app: App, id: UserId, blocked = true): Promise<void> {
  const contact = app.contacts.get(id);
  if (blocked) {
    app.peers?.close(id);
    void stopSharingWith(app, id); // the block does not wait for that
  }
  if (contact) {
    // Later than the last change, even when the clock of the device that made it is ahead
    const blockedAt = Math.max(Date.now(), (contact.blockedAt ?? 0) + 1);
    Object.assign(contact, { blocked, blockedAt, blockUnsent: true });
    await app._putContact(contact);
    app._announce('contacts'); // however long the server is silent
    await tellBlock(app, contact);
  } else await tellServer(app, '/api/block', { id, blocked });
}

async function tellBlock(app: App, contact: Contact): Promise<void> {
  const { id, blocked = false, blockedAt } = contact;
  const net = app._net();
  const { ws } = net;
  const tell = async () => {
    const heard = answered(await askServer(app, '/api/block', { id, blocked, at: blockedAt }));
    await hearBlock(app, contact, blocked, heard);
  };
  // Until it hears that somebody is blocked no more, the server drops what he writes, and this connection may last for days
  const isNeeded = () => net.isOnline && net.ws === ws && !!contact.blockUnsent && contact.blockedAt === blockedAt;
  const repeat = ({ offline }: ApiError) => void (offline && insist(tell, isNeeded));
  await Promise.all([tell().catch(repeat), tellOwnDevices(app, { who: id, blocked, sentAt: blockedAt })]);
}

async function hearBlock(app: App, contact: Contact, blocked: boolean, heard: { blocked?: boolean }): Promise<void> {
  const { id } = contact;
  if (app.contacts.get(id) !== contact || contact.blocked !== blocked) return;
  delete contact.blockUnsent;
  if (heard.blocked && !blocked) {
    contact.blocked = true; // later, on another device that has not told this one yet
    app.peers?.close(id);
    app._announce('contacts');
  }
  const mayHaveLeft = !contact.blocked && contact.added;
  if (mayHaveLeft) contact.doubt ??= 'file';
  await app._putContact(contact);
  if (mayHaveLeft) void endWhereLeft(app, contact);
}

/** Whoever is blocked is not heard when he leaves: once he is freed, the server says whether he is a contact still. */
async function endWhereLeft(app: App, contact: Contact): Promise<void> {
  const { id, requestedAt } = contact;
  await app._recogniseAccepted().catch(() => {}); // the next connection does
  if (!app.me || app.contacts.has(id) || !contact.added) return; // the last: the user has removed him meanwhile
  app._toast('info', 'contact-removed');
  await tellOwnDevices(app, { who: id, requestedAt, sentAt: Date.now() });
}

/** Until the server hears that someone is no longer blocked, it drops what that person writes. */
export async function _repeatBlocks(app: App): Promise<void> {
  for (const contact of [...app.contacts.values()]) if (contact.blockUnsent) await tellBlock(app, contact);
}

/**
 * Tells the account's other devices with whom it has parted, and who was blocked or freed here; each goes by the latest change that it
 * knows.
 */
async function tellAllEnds(app: App): Promise<void> {
  for (const parting of await readPartings()) {
    if (!app.contacts.get(parting.who!)?.added) await tellOwnDevices(app, parting);
  }
  for (const { id, blocked = false, blockedAt, doubt } of [...app.contacts.values()])
    if (blockedAt && !doubt) await tellOwnDevices(app, { who: id, blocked, sentAt: blockedAt });
}

/**
 * Ends the relations that the server says are over: no other device of the account may be awake to tell it. With a date, only where one
 * of them was over by then.
 */
export async function endParted(app: App, before?: number): Promise<void> {
  const since = Date.now();
  await serverContacts(app, since);
  const { parted, partedAt = {} } = app._mail.serverList;
  const isOver = ({ id, added }: Contact) => added && parted?.has(id) && (!before || (partedAt[id] ?? 0) < before);
  const former = [...app.contacts.values()].filter(isOver);
  if (before && !former.length) return;
  for (const contact of former) contact.doubt ??= 'file';
  await app._recogniseAccepted(since);
}

/** After an absence in which the server has forgotten what the account's devices told each other, they tell it again. */
export async function catchUpEnds(app: App): Promise<void> {
  await tellOwnDevices(app, { wasAway: true });
  // Whom another device has freed by meeting him anew, none tells: the server knows whom it still holds back
  for (const contact of app.contacts.values()) if (contact.blocked) contact.doubt ??= 'file';
  await app._recogniseAccepted().catch(() => {}); // the next connection does
  await tellAllEnds(app); // another one may have been away as long
}

/**
 * Whether something was said before the request that made the two contacts, before the user's own request, or before he compared
 * the keys of someone who is neither. It comes again when a new device reads the mailbox or the server sends it twice, and must
 * neither part them nor bring former keys back.
 */
function isOutdated(contact: Contact | null | undefined, sentAt = Date.now()): boolean {
  const { added, addedAt, outgoingRequest, requestedAt, verifiedByUser } = contact ?? {};
  if (added) return Boolean(addedAt) && sentAt < Math.min(addedAt!, requestedAt ?? addedAt!) - SKEW_MAX;
  // These are times of this device, and the other's clock may be hours behind: its answer must count.
  const since = outgoingRequest ? requestedAt : verifiedByUser;
  return Boolean(since) && sentAt < since! - AHEAD_MAX;
}

export async function _receiveContactRequest(app: App, fromId: UserId, body: Received<ContactRequestBody>): Promise<void> {
  const held = app.findContact(fromId);
  if (isOutdated(held, body.sentAt)) return;
  const wasContact = held?.added; // the user may accept this very request while its keys are judged
  const { contact, enAttente } = await app._adopterClesDuMessage(held, fromId, body);
  const accepted = contact.added === true;
  if (!held && !accepted && !contact.incomingRequest) return; // refused already, while the keys were judged
  Object.assign(contact, presentation(enAttente ? {} : bearable(app, contact, body), contact), {
    added: accepted,
    incomingRequest: !accepted,
    outgoingRequest: contact.outgoingRequest ?? false,
    // Under a key that nobody vouches for, the date may be anybody's: it would let in what `isOutdated` keeps out.
    requestedAt: accepted && enAttente ? contact.requestedAt : (body.sentAt ?? Date.now()),
    requestMessage: typeof body.message === 'string' ? body.message.slice(0, MESSAGE_MAX) : '',
    online: true,
  });
  // Unless he was removed on another device, and this one has not heard of it
  const asksAgain = wasContact && accepted && !enAttente;
  if (asksAgain) contact.doubt = 'asks';
  await app._putContact(contact);
  app._announce('contacts');
  if (asksAgain) app._recogniseAccepted().catch(error => console.warn('[kelvo] demande non vérifiée', error)); // the next connection does
  if (!app._mail.relationAnswers.take(fromId)) return;
  if (!accepted) app._announce('contact-request', { contact });
  // On a dead connection the answer takes seconds, and what the same person sent next would wait for it.
  void app._emit(fromId, T.RECEIPT, { kind: 'receipt', state: 'delivered', ids: [], ack: 'contact-request' }, { queue: false });
}

export async function _receiveContactAccept(app: App, fromId: UserId, body: Received<ContactAcceptBody>): Promise<void> {
  const known = app.findContact(fromId);
  if (isOutdated(known, body.sentAt)) return;
  if (known?.outgoingRequest || known?.added) return applyAcceptance(app, known, body);
  // Nobody accepts himself: the account must have asked, here or on another device, which only the server's list can tell.
  // What arrives next does not wait for it.
  serverContacts(app)
    .then(async contacts => {
      const contact = app.contacts.get(fromId);
      if (!contact || !contacts.has(fromId)) return;
      if (!contact.added) contact.outgoingRequest = true;
      await applyAcceptance(app, contact, body);
    })
    .catch(error => console.warn('[kelvo] acceptation non vérifiée', error));
}

async function applyAcceptance(app: App, known: Contact, body: Received<ContactAcceptBody>): Promise<void> {
  const { id, added } = known;
  const { contact, enAttente } = await app._adopterClesDuMessage(known, id, body);
  Object.assign(contact, presentation(enAttente ? {} : body, contact), { incomingRequest: false, online: app.isOnline(id) });
  contact.addedAt ??= enAttente ? null : Math.min(body.sentAt ?? Infinity, Date.now()); // no later, or no removal would follow it
  // With a new key in quarantine the relationship stays where it was until the user accepts the key.
  if (enAttente) contact.added = Boolean(contact.added);
  else Object.assign(contact, { added: true, outgoingRequest: false });
  await app._putContact(contact);
  if (added && !app._mail.relationAnswers.take(id)) return app._announce('contacts');
  void app._verifyKeys(id);
  if (!enAttente) {
    // The server has heard it. Told by this device, which may not know of a removal yet, it would take the other's new request for accepted
    pair(app, id);
    if (!added) app._toast('success', 'contact-accepted-you'); // a new device reads old acceptances again
  }
  app._announce('contacts');
  app._announce('chats');
}

/** Someone refuses the user or removes him, or another device of the account has done something of the kind. */
export async function receiveEnd(app: App, fromId: UserId, body: Received<ContactEndBody | OwnContactBody>): Promise<void> {
  const { kind, sentAt } = body;
  if (fromId === app.me!.id) return followOwnDevice(app, body);
  const contact = app.contacts.get(fromId);
  if (isOutdated(contact, sentAt)) return;
  if (kind === 'contact-remove' && !contact) return;
  if (contact?.added || contact?.outgoingRequest)
    await noteParting(app, { who: fromId, requestedAt: contact.requestedAt, sentAt: sentAt ?? Date.now() });
  const isRemoval = kind === 'contact-remove' && contact?.added; // else only a request is over
  await app._deleteContact(fromId);
  if (app._mail.relationAnswers.take(fromId)) app._toast('info', isRemoval ? 'contact-removed' : 'contact-rejected');
}

/** Does here what another device of the account has done: the person and the server have heard of it. */
async function followOwnDevice(app: App, body: Received<OwnContactBody>): Promise<void> {
  const { who, blocked, requestedAt, wasAway, hasAccepted, sentAt = Date.now() } = body;
  // What follows in the mailbox does not wait for it
  if (wasAway === true && app._mail.relationAnswers.take(app.me!.id))
    void tellAllEnds(app).catch(error => console.warn('[kelvo] fins de relation non transmises', error));
  const blockedHere = hasAccepted === true && typeof who === 'string' ? app.contacts.get(who) : undefined;
  if (blockedHere?.blocked && !blockedHere.added) blockedHere.incomingRequest = true; // which was not heard
  if (hasAccepted === true)
    app
      ._recogniseAccepted()
      .catch(() => app._recogniseAccepted()) // nothing else would ask before the next connection
      .catch(error => console.warn('[kelvo] demande non vérifiée', error));
  if (typeof who !== 'string') return;
  const isKnown = typeof blocked !== 'boolean' && (await isPartedWith(who, sentAt));
  const held = app.contacts.get(who);
  if (typeof blocked !== 'boolean') {
    const asked = Number(requestedAt) || 0;
    if (!held) return;
    if ((held.requestedAt ?? 0) > asked) {
      if (held.added && held.doubt === 'asks') return askUser(app, held, sentAt);
      if (held.incomingRequest && !held.added) return;
    }
    if (isKnown && held.requestedAt !== asked) return;
    if (haveMetSince(app, who, sentAt) || (!isKnown && !isMeant(held, { requestedAt: asked, sentAt }))) {
      // When he became a contact may be his own word: the server knows whether they have met anew since
      if (!held.added) return;
      held.doubt ??= 'file';
      await app._putContact(held);
      app._recogniseAccepted().catch(error => console.warn('[kelvo] contact non vérifié', error)); // the next connection does
      return;
    }
    if (held.added || held.incomingRequest) await noteParting(app, { who, requestedAt: held.requestedAt, sentAt });
    if (!held.blocked && (held.blockedAt ?? 0) <= sentAt && !held.blockUnsent) return app._deleteContact(who);
    // He is blocked, was freed since, or the server has not heard of it: the record keeps that alone
    Object.assign(held, NO_RELATION);
    delete held.ended; // by another page of this browser
    await app._putContact(held);
    app._announce('contacts');
    return;
  }
  if (!held?.blocked && !blocked) return;
  const contact = held ?? (await contactWithKeys(app, who));
  if (sentAt <= (contact.blockedAt ?? 0)) return;
  Object.assign(contact, { blocked, blockedAt: sentAt });
  delete contact.blockUnsent;
  await app._putContact(contact);
  if (blocked) app.peers?.close(who);
  app._announce('contacts');
}
