import { createPublicKey, verify } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { eventually } from '../tests/support/eventually.ts';
import { Person } from '../tests/support/person.ts';
import { PushService } from '../tests/support/push-service.ts';
import { TestServer } from '../tests/support/server.ts';

let service: PushService;
let server: TestServer;
beforeAll(async () => {
  service = await PushService.start();
  server = await TestServer.start({ KELVA_PUSH_LOCAL: '1' });
});
afterAll(async () => {
  service.close();
  await server.stop();
});
afterEach(() => expect(service.pushes.splice(0)).toEqual([]));

const error = ({ status, body }: { status: number; body: any }) => `${status} ${body?.error}`;
const subscribe = (person: Person, device: string, name = device) =>
  person.request('POST', '/api/push/subscribe', { subscription: service.subscription(name), deviceId: device });
const tryOut = async (person: Person) => (await person.request('POST', '/api/push/test', {})).body;
const pushed = async (count: number) => (await service.next(count)).map(({ to }) => to).sort();

async function friends(): Promise<[Person, Person]> {
  const [ada, bob] = [await Person.create(server, 'Ada'), await Person.create(server, 'Bob')];
  await ada.request('POST', '/api/relay', { envelope: ada.envelope(bob.id, 'x', 'contact-request') });
  await bob.request('POST', '/api/relay', { envelope: bob.envelope(ada.id, 'x', 'contact-accept') });
  return [ada, bob];
}

test('a closed application is woken by a sealed push that names nobody, an awake one is not', async () => {
  const [ada, bob] = await friends();
  await subscribe(bob, 'phone');
  await subscribe(bob, 'laptop');
  const laptop = await bob.connect('laptop');
  const say = (type: 'message' | 'call', fields: object = {}) =>
    ada.request('POST', '/api/relay', { envelope: { ...ada.envelope(bob.id, 'x', type), ...fields } });

  await say('message');
  const [message, ...others] = await service.next();
  expect(others).toEqual([]);
  expect(message).toMatchObject({
    to: 'phone',
    headers: { 'content-encoding': 'aes128gcm', urgency: 'normal', topic: 'messages' },
    notice: { title: 'Kelva', body: 'Nouveau message chiffré', tag: 'kelvo' },
  });
  const { authorization, ...headers } = message!.headers;
  const said = Buffer.from(authorization!.split('.')[1]!, 'base64url').toString(); // a signature may hold any letters
  expect(JSON.stringify([headers, said, message!.notice])).not.toMatch(new RegExp(`${ada.id}|${bob.id}|Ada|Bob`, 'i'));

  await say('call', { callId: 'c1', video: true });
  const [call] = await service.next();
  expect(call).toMatchObject({ to: 'phone', headers: { urgency: 'high', ttl: '60' } });
  expect(call!.notice).toEqual({ title: 'Kelva', body: 'Appel vidéo entrant', tag: 'kelvo-appel', call: true, callId: 'c1' });

  // The browser's push service believes this server by the key that the browser was given
  const [, jwt, key] = /^vapid t=(.+), k=(.+)$/.exec(call!.headers.authorization!)!;
  expect((await bob.request('GET', '/api/push/key')).body).toEqual({ key });
  const point = Buffer.from(key!, 'base64url');
  const [x, y] = [point.subarray(1, 33), point.subarray(33)].map(part => part.toString('base64url')) as [string, string];
  const [head, claims, signature] = jwt!.split('.') as [string, string, string];
  const publicKey = createPublicKey({ format: 'jwk', key: { kty: 'EC', crv: 'P-256', x, y } });
  const proof = Buffer.from(signature, 'base64url');
  expect(verify('sha256', Buffer.from(`${head}.${claims}`), { key: publicKey, dsaEncoding: 'ieee-p1363' }, proof)).toBe(true);
  expect(JSON.parse(Buffer.from(claims, 'base64url').toString())).toMatchObject({ aud: service.url });

  // The laptop closes without a word after the call: it rings there too
  await laptop.next('envelope', ({ env }) => env.callId === 'c1');
  await laptop.close();
  expect(await pushed(2)).toEqual(['laptop', 'laptop']);
});

test('a refusal in the shell reaches the caller’s page and the person’s own', async () => {
  const [ada, bob] = await friends();
  const pages = [await ada.connect(), await bob.connect()];
  await ada.request('POST', '/api/relay', { envelope: { ...ada.envelope(bob.id, 'x', 'call'), callId: 'c1' } });
  await eventually(async () => {
    await bob.request('POST', '/api/call/decline', { callId: 'c1' }); // no phone refuses before it has rung
    expect(pages[0]!.frames).toContainEqual(expect.objectContaining({ t: 'call-declined' }));
  });
  for (const page of pages) expect(await page.next('call-declined')).toMatchObject({ callId: 'c1', from: bob.id });
  await Promise.all(pages.map(page => page.close()));
});

test('the standby request is held until someone calls, and ends with the token or the device', async () => {
  const [ada, bob] = await friends();
  const held = bob.request('GET', '/api/veille?appareil=phone');
  let isAnswered = false;
  void held.then(() => {
    isAnswered = true;
  });
  // The first calls may overtake the request
  for (let n = 0; !isAnswered; n++) {
    await ada.request('POST', '/api/relay', { envelope: { ...ada.envelope(bob.id, 'x', 'call'), callId: `c${n}` } });
  }
  expect((await held).body).toEqual({ type: 'call', callId: expect.stringMatching(/^c\d/), heldMs: expect.any(Number) });

  await bob.request('GET', '/api/me'); // by now the last call has rung
  for (const name of ['phone', 'a name that it gave itself']) await subscribe(bob, name);
  const next = bob.request('GET', '/api/veille?appareil=tablet');
  const { body } = await bob.request('POST', '/api/me/devices/remove', { deviceId: 'phone' });
  expect(['none', undefined]).toContain((await next).body.type);
  bob.token = body.token;
  expect(error(await bob.request('GET', '/api/veille?appareil=phone'))).toBe('403 device_removed');
  expect(error(await subscribe(bob, 'phone'))).toBe('403 device_removed');
  expect(await tryOut(bob)).toMatchObject({ reason: 'not_subscribed' });
});

test('a removed phone is woken no more, though it has registered under the name of the laptop', async () => {
  const ada = await Person.create(server);
  const on = async (deviceId: string): Promise<Person> =>
    Object.assign(Object.create(ada), { token: (await ada.login({ deviceId, deviceKey: `key of ${deviceId}` })).body.token });
  const [laptop, phone, nameless] = [await on('laptop'), await on('phone'), await on('')];
  await subscribe(laptop, 'laptop');
  for (const one of [phone, nameless]) await subscribe(one, 'laptop', one === phone ? 'phone' : 'nameless');
  laptop.token = (await laptop.request('POST', '/api/me/devices/remove', { deviceId: 'phone' })).body.token;
  await tryOut(laptop);
  expect(await pushed(1)).toEqual(['laptop']);
});

test('each device has its own registration, until it ends it or its push service no longer knows it', async () => {
  const ada = await Person.create(server);
  expect(await tryOut(ada)).toEqual({ sent: false, reason: 'not_subscribed' });
  for (const device of ['a', 'b', 'c']) await subscribe(ada, device);
  expect(await tryOut(ada)).toEqual({ sent: true });
  expect(await pushed(3)).toEqual(['a', 'b', 'c']);

  await ada.request('POST', '/api/push/unsubscribe', { deviceId: 'a' });
  service.answers.set('b', 410).set('c', 500);
  expect(await tryOut(ada)).toMatchObject({ sent: false });
  expect(await pushed(2)).toEqual(['b', 'c']);
  service.answers.clear();
  await tryOut(ada);
  expect(await pushed(1)).toEqual(['c']);

  // A borrowed browser: its address belongs to whoever signed in last
  const eve = await Person.create(server);
  const page = await eve.connect('x');
  await subscribe(eve, 'x', 'c');
  expect((await eve.request('GET', '/api/me/devices')).body.devices).toMatchObject([{ id: 'x', push: true, fcm: false }]);
  expect(await tryOut(ada)).toMatchObject({ reason: 'not_subscribed' });
  await page.close();

  await Promise.all(Array.from({ length: 22 }, (_, n) => subscribe(ada, `many${n}`)));
  await tryOut(ada);
  expect(await pushed(20)).toHaveLength(20);
  for (let n = 0; n < 5; n++) await tryOut(eve);
  await pushed(5);
});

test.each([
  ['plain http elsewhere', { KELVA_PUSH_LOCAL: '' }, {}],
  ['a file', {}, { endpoint: 'file:///etc/passwd' }],
  ['a key that is no key', {}, { keys: { p256dh: 'B'.repeat(87), auth: 'A'.repeat(22) } }],
  ['no keys', {}, { keys: {} }],
  ['nothing', {}, null],
])('a subscription is refused that names %s', async (_what, settings, fields) => {
  const own = Object.keys(settings).length ? await TestServer.start(settings) : server;
  const ada = await Person.create(own);
  const subscription = fields && { ...service.subscription('x'), ...fields };
  expect(error(await ada.request('POST', '/api/push/subscribe', { subscription }))).toBe('400 bad_subscription');
  if (own !== server) await own.stop();
});

test('with push off there is no key, and the newest Android package is offered under its own name', async () => {
  const own = await TestServer.start({ KELVO_PUSH: '0' });
  const ada = await Person.create(own);
  expect((await ada.request('GET', '/api/push/key')).body).toEqual({ key: '' });
  expect(error(await ada.request('POST', '/api/push/fcm', { token: 'x' }))).toBe('501 fcm_absent');
  expect((await ada.request('GET', '/api/config')).body).toMatchObject({ push: false, android: { disponible: false } });
  expect((await fetch(`${own.url}/telecharger`, { redirect: 'manual' })).headers.get('location')).toBe('/');
  expect((await fetch(`${own.url}/download/kelva.apk`)).status).toBe(404);

  mkdirSync(join(own.data, 'apk'));
  for (const version of ['1.9.0', '1.10.0', '1.2']) writeFileSync(join(own.data, 'apk', `kelva-${version}.apk`), version);
  const android = { disponible: true, version: '1.10.0', taille: 6, lien: '/download/kelva.apk' };
  expect((await ada.request('GET', '/api/apk', undefined, '')).body).toEqual(android);
  expect((await ada.request('GET', '/api/config')).body).toMatchObject({ android });
  expect((await fetch(`${own.url}/telecharger`, { redirect: 'manual' })).headers.get('location')).toBe(android.lien);
  const answer = await fetch(`${own.url}/download/kelvo.apk`);
  expect(await answer.text()).toBe('1.10.0');
  expect(answer.headers.get('content-disposition')).toBe('attachment; filename="kelva-1.10.0.apk"');
  expect(answer.headers.get('content-type')).toBe('application/vnd.android.package-archive');
  await own.stop();
});
