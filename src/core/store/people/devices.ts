/** The devices that are signed into the account. */
import type { Devices } from '../../transport/answers.ts';
import { db } from '../../transport/db.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered, isUnanswered } from '../../transport/net-traffic.ts';
import { T } from '../../transport/protocol.ts';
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

/** Forgets the partings that nobody has heard of and nobody will, as this device has lost its access: the others know better. */
export async function takeBackFarewells(app: App): Promise<void> {
  const farewells = (await app._readUnsent()).filter(({ type }) => type === T.CONTACT_REMOVE || type === T.CONTACT_REJECT);
  const isHeard = ({ who }: Parting) => !farewells.some(({ peerId }) => peerId === who);
  if (farewells.length) await db.kvChange<Parting[]>(PARTED, [], parted => parted.filter(isHeard));
}
