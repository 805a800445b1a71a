/** The devices that are signed into the account. */
import { manifesteVide } from '../../groups/bibliotheque.ts';
import type { Devices } from '../../transport/answers.ts';
import { db } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered, isUnanswered } from '../../transport/net-traffic.ts';
import { type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import { DELETED_GROUPS } from '../chats.ts';
import { ARCHIVE_READ } from '../clocks.ts';
import type { App } from '../store.ts';
import type { LinkedDevice, Parting } from '../types.ts';
import { PARTED } from './contact-requests.ts';

/** The kv value with the devices that were removed here. */
const REMOVED = 'appareilsRetires';

export async function listDevices(app: App): Promise<LinkedDevice[]> {
  const answer = await app._net().api<Devices | null>('/api/me/devices', { token: app.token });
  return answer?.devices ?? [];
}

/** The server has refused all tokens so far and gives this device the next one. */
async function adoptToken(app: App, token: string): Promise<void> {
  app.token = token;
  if (app.net) app.net.token = token;
  await db.kvSet('token', token);
  // Its "ready" gives the token to the Android shell's standby service, which would be refused with the old one
  if (app.net?._manualClose === false) app.net._open({ force: true });
}

/** Where only the answer got lost, the device is gone all the same, and with it the token that this one had. */
async function unlessGone(app: App, deviceId: string, error: ApiError): Promise<Devices> {
  const devices = isUnanswered(error) ? await app.listDevices().catch(() => []) : [];
  if (!devices.length || devices.some(({ id }) => id === deviceId)) throw error;
  return { devices };
}

export async function removeDevice(app: App, deviceId: string): Promise<Devices> {
  const body = { deviceId };
  const request = app._net().api<Devices>('/api/me/devices/remove', { method: 'POST', body, token: app.token });
  const answer = await request.then(answered).catch(error => unlessGone(app, deviceId, error));
  if (answer.token) await adoptToken(app, answer.token);
  // Without an id it may be another one the next time.
  if (deviceId) await db.kvSet(REMOVED, [...new Set([...(await db.kvGet<string[]>(REMOVED, [])), deviceId])]);
  return answer;
}

export async function _repeatRemovals(app: App): Promise<void> {
  const removed = await db.kvGet<string[]>(REMOVED);
  const back = removed && (await app.listDevices()).find(({ id }) => removed.includes(id));
  if (back) await app.removeDevice(back.id); // the connection that follows looks for the next one
}

export async function revokeOtherDevices(app: App): Promise<Devices> {
  const answer = answered(await app._net().api<Devices>('/api/me/revoke-tokens', { method: 'POST', body: {} }));
  if (answer.token) await adoptToken(app, answer.token);
  app._toast('success', 'tokens-revoked');
  return answer;
}

/**
 * Takes back what was done here about people, the lifetime of messages and documents, and whether groups were left, of which nobody has heard
 * nor will, as this device has lost its access: it would count once somebody signs in here anew. The server and the others tell then what holds.
 */
export async function takeBackUnheard(app: App): Promise<void> {
  const unsent = (await app._readUnsent()).filter(({ peerId, isForAbsent }) => peerId !== app.me?.id && !isForAbsent);
  const isUnheard = (id: UserId | undefined, ...types: EnvelopeType[]) =>
    unsent.some(({ peerId, type }) => peerId === id && types.includes(type));
  const isHeard = ({ who }: Parting) => !isUnheard(who, T.CONTACT_REMOVE, T.CONTACT_REJECT);
  await db.kvChange<Parting[]>(PARTED, [], parted => parted.filter(isHeard));
  for (const contact of [...app.contacts.values()]) {
    const isAccepted = isUnheard(contact.id, T.CONTACT_ACCEPT);
    const { blockUnsent } = contact;
    if (isAccepted) Object.assign(contact, { added: false, incomingRequest: true });
    if (blockUnsent) Object.assign(contact, { blocked: false, blockedAt: undefined, blockUnsent: undefined, doubt: 'file' });
    if (isAccepted || blockUnsent) await app._putContact(contact);
  }
  const lifetimes = unsent.filter(({ type }) => type === T.EPHEMERAL);
  const rules = unsent.filter(({ type }) => type === T.GROUP_SYNC);
  const libraries = rules.map(({ chatId }) => chatId); // what else rules a group names none
  const untold = rules.flatMap(({ chatId, peerId }) => (chatId ? [] : peerId));
  const left = [...app._deletedGroups].filter(
    ([, { departures, members }]) => departures && members.some(id => untold.includes(id)),
  );
  for (const [id] of left) app._deletedGroups.delete(id); // with its next message it is back
  if (left.length) await db.kvSet(DELETED_GROUPS, app._deletedGroups);
  for (const chat of app.chats.values()) {
    const { id, groupId = 'ephemere', peerId, setAt } = chat;
    const isLifetime = lifetimes.some(told => told.refId === groupId && (!peerId || told.peerId === peerId));
    const isLibrary = libraries.includes(id);
    if (isLifetime) Object.assign(chat, { ephemere: undefined, setAt: { ...setAt, ephemere: undefined } });
    if (isLibrary) Object.assign(chat, { library: manifesteVide(chat.groupId), listedAt: 0, listedOffline: 0 });
    if (isLibrary) await db.kvSet(ARCHIVE_READ, true); // the others are asked then
    if (isLifetime || isLibrary) await app._persistChat(chat);
  }
}
