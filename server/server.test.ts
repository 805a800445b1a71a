/*
 * Drives a running server from outside, over HTTP, over its sockets and through the operator's
 * command line, and checks what it answers, stores and forgets. One server starts before the first
 * test and is shared, so tests make their own people and count on nothing left by others; those
 * that kill the server, replace its database or need other settings start their own and stop it in
 * a finally. A Person sends requests with its token, and a Device holds a socket whose frames are
 * awaited by kind. States that take too long or cannot be reached over the API are written
 * straight into the database file beside the running server. Requests left unfinished on purpose
 * are destroyed in a finally, or they would go on occupying the shared server.
 */
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, randomBytes, sign as signBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { join } from 'node:path';
import Libsql from 'libsql';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { WebSocket } from 'ws';
import { encryptBackup, sign } from '../src/core/transport/crypto.ts';
import { type Envelope, type EnvelopeType, uuid } from '../src/core/transport/protocol.ts';
import { Device, Person } from '../tests/support/person.ts';
import { TestServer } from '../tests/support/server.ts';
import { Database } from './database.ts';
import { readSettings } from './settings.ts';

/**
 * Set only when beforeAll runs. The bodies of describe and the tables of test.each are evaluated
 * earlier, while the tests are being collected, so they must not read it; only code inside a test
 * or a function called from one may.
 */
let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

/**
 * A string is taken as UTF-8 text and not decoded. There is no padding, so 32 random bytes become
 * the 43 characters used as a pairing code.
 */
const b64 = (data: Buffer | string) => Buffer.from(data).toString('base64url');
/**
 * Puts status and error code into one string, so that a failed comparison shows both. An answer
 * without an error reads "200 undefined" and can never match a refusal by accident.
 */
const error = ({ status, body }: { status: number; body: any }) => `${status} ${body?.error}`;
/**
 * The tests put plain text where a client would put sealed text, so that a mailbox can be compared
 * directly with what was sent, order included.
 */
const texts = (envelopes: Envelope[]) => envelopes.map(envelope => envelope.body.ct);

/** All that waits for someone, in the batches in which the server gives it. */
async function mailboxOf(person: Person): Promise<Envelope[][]> {
  // The batches stay apart because one test checks their sizes; whoever wants only the envelopes
  // flattens them. An empty mailbox gives one empty batch.
  const batches: Envelope[][] = [];
  // Starting pending at 1 makes the loop ask at least once. After that the server's own count of
  // what is left decides whether another pull follows.
  for (let since = 0, pending = 1; pending; ) {
    const { body } = await person.request('POST', '/api/mailbox/pull', { since });
    batches.push(body.envelopes);
    // The position answered becomes the next one asked from; without it the same batch would come
    // back for ever. The parentheses are needed because a statement beginning with a brace would
    // be read as a block.
    ({ seq: since, pending } = body);
  }
  return batches;
}

describe('accounts', () => {
  test('keys earn an account and, later, a token; only the right ones', async () => {
    const ada = await Person.create(server, 'Ada');
    // The alphabet of an id leaves out 0, 1, I, L and O, which are easily taken for one another
    // when somebody copies an id by hand.
    expect(ada.id).toMatch(/^kl-[2-9A-HJKMNP-Z]{4}-[2-9A-HJKMNP-Z]{4}$/);
    expect((await ada.login()).body).toMatchObject({ token: expect.any(String), profile: { id: ada.id, name: 'Ada' } });
    // Signing up again with the same keys must lead back to the same account and not make a second
    // one.
    expect((await ada.signUp()).body.id).toBe(ada.id);

    // This person keeps their own keys and merely takes Ada's id, written in lower case. Neither
    // knowing the id nor spelling it differently may stand in for the signature.
    const thief = await Person.create(server);
    thief.id = ada.id.toLowerCase();
    expect(error(await thief.login())).toBe('403 invalid_signature');
    expect(error(await ada.request('GET', '/api/me', undefined, 'nonsense'))).toBe('401 auth_failed');

    // The two steps of signing in are spelled out here because the very same proof has to be sent
    // twice. The signature is right both times; what the second attempt lacks is a nonce that is
    // still unused.
    const { nonce } = (await ada.request('POST', '/api/auth/challenge', { id: ada.id })).body;
    const proof = { nonce, signature: await sign(ada.keys.sign.private, nonce) };
    expect((await ada.request('POST', '/api/auth/verify', proof)).status).toBe(200);
    expect(error(await ada.request('POST', '/api/auth/verify', proof))).toBe('401 invalid_nonce');
  });

  test('keys earn the same id on every server, and the next one where somebody has it', async () => {
    const ada = await Person.create(server);
    const file = new Libsql(join(server.data, 'kelva.db'));
    const ids = [ada.id];
    // Each round hands the account under the latest id to another thumbprint. Ada's keys then have
    // no account, and the id they would earn is taken, so signing up must yield the next one.
    // Three rounds turn the single id in the list into four, and the set shows that no two are
    // alike.
    for (const holder of ['bob', 'eve', 'leo']) {
      file.prepare('UPDATE accounts SET thumbprint = ? WHERE id = ?').run(holder, ids.at(-1));
      ids.push((await ada.signUp()).body.id);
    }
    expect(new Set(ids).size).toBe(4);
    // The rows are deleted directly, because an account deleted over the API is remembered and its
    // keys are refused with account_deleted. With the holders and Ada's fourth account gone, the
    // first id is free again and her keys must come back to exactly that one.
    file.exec("DELETE FROM accounts WHERE thumbprint IN ('bob', 'eve', 'leo')");
    file.prepare('DELETE FROM accounts WHERE id = ?').run(ids.at(-1));
    file.close();
    expect((await ada.signUp()).body.id).toBe(ada.id);
  });

  // Each row changes one field of a sign-up that would otherwise pass, so the refusal can only
  // come from that field. The avatar is one character above the limit: the test that follows signs
  // up with exactly 400,000. The name of the refusal is looked for within the message of the error
  // thrown.
  test.each([
    ['age_required', { age18: false }],
    ['terms_required', { termsVersion: undefined }],
    ['terms_version', { termsVersion: '0.9' }],
    ['invalid_signature', { proof: 'AAAA' }],
    ['avatar_too_large', { avatar: 'x'.repeat(400_001) }],
    ['bad_request', { name: true }],
  ])('sign-up is refused with "%s"', async (refusal, fields) => {
    await expect(Person.create(server, 'Ada', fields)).rejects.toThrow(refusal);
  });

  test('strangers who never finish what they send hold little of the memory, and keep nobody from signing up', async () => {
    // Counts connections as this client sees them: up when a request is begun, down when it
    // closes, whichever side ended it. The server's limit is thus observed without asking the
    // server for it.
    let open = 0;
    const begin = (path: string, type: string) => {
      // Announces 500,000 bytes and sends 400,000, so the server keeps waiting for the rest with
      // the first part in hand. With 300 such requests, a server that held them all would keep 120
      // MB for people who have not even signed in.
      const headers = { 'content-type': type, 'content-length': 500_000 };
      const held = request({ port: server.port, path, method: 'POST', headers, agent: false });
      held.on('error', () => {}).on('response', answer => answer.resume());
      held.on('close', () => open--);
      held.write('x'.repeat(400_000));
      open++;
      return held;
    };
    const paths = ['/api/accounts', '/api/accounts', '/api/nowhere', '/nowhere', '/api/pair/join'];
    // Five paths and two content types share no common factor, so all ten pairs occur, among them
    // paths that do not exist: an unknown address must not be a way to leave a body lying in
    // memory.
    const held = Array.from({ length: 300 }, (_, index) =>
      begin(paths[index % paths.length] as string, index % 2 ? 'application/json' : 'application/octet-stream'),
    );
    try {
      // The server has to shed at least 250 of the 300 by itself, since nothing is destroyed on
      // this side before the finally. Closing takes a moment, hence the poll.
      await expect.poll(() => open).toBeLessThanOrEqual(50);
      await Person.create(server, 'Ada', { avatar: 'x'.repeat(400_000) });
      // The counterpart of the upper bound: a stranger with a large avatar got in while more than
      // 40 unfinished requests were still open. Without this line, a server that simply dropped
      // everybody would pass too.
      expect(open).toBeGreaterThan(40);
    } finally {
      for (const one of held) one.destroy();
    }
  });

  test('a deleted account is gone for its other devices too, not merely unknown', async () => {
    const ada = await Person.create(server);
    const eve = await Person.create(server);
    // The confirmation has to be the account's own id. Somebody else's valid id is refused, and
    // the next line makes sure that the refusal left the account alone.
    expect(error(await ada.request('POST', '/api/account/delete', { confirm: eve.id }))).toBe('400 confirmation_required');
    expect((await ada.request('GET', '/api/me')).status).toBe(200);
    expect((await ada.request('POST', '/api/account/delete', { confirm: ada.id })).status).toBe(200);
    // A token of a deleted account looks like any other dead token, but signing in or up with its
    // keys answers 410. From that another device can tell that the account is gone and not merely
    // its session. To other people the directory shows a plain 404.
    expect(error(await ada.request('GET', '/api/me'))).toBe('401 auth_failed');
    expect(error(await ada.login())).toBe('410 account_deleted');
    expect(error(await ada.signUp())).toBe('410 account_deleted');
    expect((await eve.request('GET', `/api/directory/${ada.id}`)).status).toBe(404);
  });

  test('nothing that a deleted account kept here can be read in the files any more', async () => {
    // Every text contains fresh random bytes, so a piece found in the files can only come from
    // this test and not from another one that uses the same database.
    const secrets = Array.from({ length: 8 }, () => ({
      name: `Camille ${randomBytes(20).toString('hex')}`,
      avatar: `data:image/webp;base64,${randomBytes(30_000).toString('base64')}`,
      sealed: randomBytes(3000).toString('base64'),
    }));
    // A page of the database holds a piece of a long text
    const pieces = secrets.flatMap(({ name, avatar, sealed }) => [
      name,
      ...[avatar, sealed].flatMap(text => text.match(/.{60}/g)?.filter((_, index) => index % 20 === 0) ?? []),
    ]);
    // Long texts are cut into pieces of 60 characters, of which every twentieth is looked for. An
    // avatar has 40,023 characters, hence 667 pieces and 34 samples; a sealed text has 4,000 and
    // gives 4. With the name that makes 39 for a person and 312 for all eight.
    const legible = () => {
      // The write-ahead log is read as well, because recent rows may stand there and not yet in
      // the main file. Latin-1 maps every byte to one character, so plain text can be searched for
      // in binary files without any byte being lost.
      const kept = ['', '-wal'].map(end => readFileSync(join(server.data, `kelva.db${end}`), 'latin1')).join('');
      return pieces.filter(piece => kept.includes(piece)).length;
    };
    const people = [];
    for (const { name, avatar, sealed } of secrets) {
      const person = await Person.create(server, name, { avatar });
      await person.request('PUT', '/api/vault', { blob: { sealed }, recoveryHash: name });
      people.push(person);
    }
    // Proves that the search works before its silence is relied on: if nothing could be found even
    // now, the zero after the deletion would mean nothing. Half is enough, since a piece that lies
    // across two pages cannot be found in one stretch.
    expect(legible()).toBeGreaterThan(pieces.length / 2);
    for (const person of people) await person.request('POST', '/api/account/delete', { confirm: person.id });
    expect(legible()).toBe(0);
  });

  test('removing a device signs out all but the one that asked, and keeps the removed one out', async () => {
    const ada = await Person.create(server);
    const laptop = await ada.connect('laptop');
    const stolen = (await ada.login()).body.token;
    // Object.create gives a second view of the same person: id and keys are inherited from Ada,
    // and the token assigned to it hides hers without changing it. One account can so be used
    // under several tokens at once.
    const phone = await Object.assign(Object.create(ada) as Person, { token: stolen }).connect('phone');
    const { body } = await ada.request('POST', '/api/me/devices/remove', { deviceId: 'phone' });
    expect(body.devices).toMatchObject([{ id: 'laptop', plateforme: 'web' }]);
    expect(await phone.next('error')).toMatchObject({ code: 'auth_failed' });
    await phone.closed;
    await laptop.settled();
    // Both tokens from before the removal are dead, that of the asking device included. The one
    // that goes on working comes in the answer to the removal, so a client that ignored this
    // answer would sign itself out.
    for (const token of [ada.token, stolen]) expect((await ada.request('GET', '/api/me', undefined, token)).status).toBe(401);
    expect((await ada.request('GET', '/api/me', undefined, body.token)).status).toBe(200);
    // The name is barred, not merely the old token: signing in anew with the right keys fails as
    // long as the device calls itself phone, and so does signing up again.
    const phoneIs = { deviceId: 'phone' };
    for (const refused of [await ada.login(phoneIs), await ada.signUp(phoneIs)])
      expect(error(refused)).toBe('403 device_removed');
    // A page of an earlier version does not name its device before it has a token.
    const { token } = (await ada.login()).body;
    // The keys are good and no name was given, so a token was issued. The name comes with the
    // first frame on the socket, and there it must be checked again; the token is then worthless
    // over HTTP too, and not just on this connection.
    const back = new Device(server);
    back.send({ t: 'auth', token, deviceId: 'phone', deviceNom: 'phone', plateforme: 'web' });
    expect(await back.next('error')).toMatchObject({ code: 'device_removed' });
    expect((await ada.request('GET', '/api/me', undefined, token)).status).toBe(401);
  });

  test('whoever signs in stands among the devices, over HTTP alone and without a name too, and can be kept out', async () => {
    const ada = await Person.create(server);
    await ada.connect('laptop');
    // Sorting makes the comparison independent of the order in which the server lists devices. The
    // empty name, under which a device without a name stands, comes first.
    const listed = async () =>
      (await ada.request('GET', '/api/me/devices')).body.devices.map(({ id }: { id: string }) => id).sort();
    // Returns another view of Ada with a token of its own and leaves ada.token as it is, since
    // that one is still needed to ask for the list.
    const signIn = async (fields = {}) =>
      Object.assign(Object.create(ada) as Person, { token: (await ada.login(fields)).body.token });
    await signIn({ deviceId: 'invented' });
    const former = await signIn();
    expect(await listed()).toEqual(['', 'invented', 'laptop']);
    // A page of an earlier version names itself only here
    await (await former.connect('former')).settled();
    // The entry with the empty name has turned into "former": naming itself on the socket renames
    // the device that the token belongs to and does not add a second one. There are still three.
    expect(await listed()).toEqual(['former', 'invented', 'laptop']);

    // Another device's id is no secret
    const laptopIs = { deviceId: 'laptop', deviceKey: 'its own' };
    // Another tab of the same browser, still of an earlier version, shares the token
    await (await (await signIn(laptopIs)).connect('laptop')).settled();
    expect(await listed()).toHaveLength(3);
    // Naming the laptop without its key, or with a different one, must not let anybody hide behind
    // its entry. Each of the two attempts gets an entry of its own, so the three become five.
    for (const claimed of [{}, { deviceKey: 'invented' }]) await signIn({ deviceId: 'laptop', ...claimed });
    expect(await listed()).toHaveLength(5);
    // With the right key the laptop is recognised as the one already listed, and the count stays
    // at five.
    await signIn(laptopIs);
    expect(await listed()).toHaveLength(5);

    await signIn();
    // Removing the empty name bars whoever does not say who they are. The token has to be replaced
    // at once, because the removal revokes the one that asked for it.
    ada.token = (await ada.request('POST', '/api/me/devices/remove', { deviceId: '' })).body.token;
    // Signing in without a name still gives a token, but it opens neither the mailbox nor a
    // socket. If it did, a removed device would merely have to keep its name to itself.
    const thief = await signIn();
    expect(error(await thief.request('POST', '/api/mailbox/pull', {}))).toBe('403 device_removed');
    const nameless = new Device(server);
    nameless.send({ t: 'auth', token: thief.token });
    expect(await nameless.next('error')).toMatchObject({ code: 'device_removed' });
    // The same kind of token becomes good as soon as its holder gives a name that has not been
    // removed, and then it works over HTTP too. A page that names itself late is therefore not
    // locked out.
    const back = await signIn();
    await (await back.connect('former')).settled();
    expect((await back.request('GET', '/api/me')).status).toBe(200);
  });

  test.each([
    ['under its name', { deviceId: 'phone' }],
    ['without a name', {}],
    ['with a token from before tokens knew their device', null],
  ])('a device that takes itself off the list, connected %s, hears and reads nothing more unseen', async (_, name) => {
    const ada = await Person.create(server);
    const phone: Person = Object.assign(Object.create(ada), { token: (await ada.login({ deviceId: 'phone' })).body.token });
    // Only the third case has null here; the empty object of the second is truthy and leaves the
    // token alone. Setting the column to NULL imitates a token that does not know its device, and
    // spreading null into the frame later adds nothing.
    if (!name) {
      const database = new Libsql(join(server.data, 'kelva.db'));
      database.prepare('UPDATE tokens SET device = NULL WHERE account = ?').run(ada.id);
      database.close();
    }
    const socket = new Device(server);
    socket.send({ t: 'auth', token: phone.token, ...name });
    await socket.next('ready');
    // The device asks for its own removal and gets a fresh token in return, like any device that
    // asks. What matters is whether this token still lets it listen.
    phone.token = (await phone.request('POST', '/api/me/devices/remove', { deviceId: 'phone' })).body.token;
    // Where the server knows which device it is, the socket closes and the new token is refused.
    // Where it cannot know, the device may go on, but then it stands in the list under the empty
    // name, where the owner can see and remove it.
    if (name) {
      await socket.closed;
      expect(error(await phone.request('POST', '/api/mailbox/pull', {}))).toBe('403 device_removed');
    } else expect((await phone.request('GET', '/api/me/devices')).body.devices).toMatchObject([{ id: '' }]);
  });

  test.each([
    ['send', '/api/relay', '{', 400],
    ['read', '/api/mailbox/pull', '{}', 200],
  ])('what a removed device never ends to %s keeps the others from nothing', async (_, path, body, status) => {
    const ada = await Person.create(server);
    const { token } = (await ada.login({ deviceId: 'phone' })).body;
    // Four envelopes of nearly 2 MB to herself make an answer of the mailbox too large to
    // disappear into the buffers of a connection whose other end does not read.
    for (let n = 0; n < 4; n++)
      await ada.request('POST', '/api/relay', { envelope: ada.envelope(ada.id, 'x'.repeat(1_900_000)) });
    // Both cases announce two bytes. "{" leaves the request unfinished, so the server waits for
    // its end; "{}" completes it, and then it is the answer that gets stuck.
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json', 'content-length': 2 };
    const held = Array.from({ length: 20 }, () => {
      // The empty response listener matters: without one, Node would discard the answer and so
      // read it to its end. With one that never reads, the answer stays where it is.
      const one = request({ port: server.port, path, method: 'POST', headers, agent: false });
      one
        .on('error', () => {})
        .on('response', () => {})
        .write(body);
      return one;
    });
    try {
      const ask = () => ada.request('POST', path, {}).then(({ status }) => status);
      // Tells whether an ordinary request of the same account is answered within half a second. It
      // is asked until it has to wait, which proves that the twenty held requests have taken up
      // what the account may use at once.
      const soon = () => Promise.race([ask(), new Promise(resolve => setTimeout(resolve, 500, 'waits'))]);
      await expect.poll(soon).toBe('waits');
      // The removal itself gets through although other requests of the account are waiting, and it
      // has to end the held ones. The request after it is answered normally again: 400 for a relay
      // without an envelope, 200 for the mailbox.
      ada.token = (await ada.request('POST', '/api/me/devices/remove', { deviceId: 'phone' })).body.token;
      expect(await ask()).toBe(status);
    } finally {
      for (const one of held) one.destroy();
    }
  });

  test('a request begun before its token was revoked does nothing after', async () => {
    const ada = await Person.create(server);
    const authorization = `Bearer ${(await ada.login()).body.token}`;
    const headers = { authorization, 'content-type': 'application/json', 'content-length': 2 };
    // Revoking tokens is chosen as the held request because its effect would show. If it were
    // carried out after its own token had died, it would also revoke the token issued in the
    // meantime, and the last line of the test would get a 401.
    const held = request({ port: server.port, path: '/api/me/revoke-tokens', method: 'POST', headers });
    const answer = new Promise<IncomingMessage>(resolve => held.once('response', resolve));
    await new Promise(resolve => held.write('{', resolve));
    await ada.request('GET', '/api/config'); // by now the server has read the first half
    const { token } = (await ada.request('POST', '/api/me/revoke-tokens', {})).body;
    held.end('}');
    expect((await answer).statusCode).toBe(401);
    expect((await ada.request('GET', '/api/me', undefined, token)).status).toBe(200);
  });
});

test('the operator suspends, limits and deletes accounts while the server runs, and finds the owner of a backup', async () => {
  // Runs the operator's program as a process of its own on the same data folder, as it would be
  // used beside a live server. The call blocks until it ends and throws on a non-zero exit code;
  // what it writes to stderr is dropped. A password is passed through stdin.
  const operator = (words: string[], input = '') =>
    execFileSync(process.execPath, ['--import', 'tsx', 'server/operator.ts', ...words], {
      env: { ...process.env, KELVA_DATA: server.data },
      input,
      stdio: ['pipe', 'pipe', 'ignore'],
    }).toString();
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  const device = await ada.connect();
  const post = () => ada.request('POST', '/api/relay', { envelope: ada.envelope(bob.id, 'x') });

  // The words after the number are joined to the reason that the sender is told. A limited account
  // may still sign in but not send; a suspended one is refused both.
  operator(['limit', ada.id, '2', 'too', 'loud']);
  expect((await post()).body).toMatchObject({ error: 'account_limited', reason: 'too loud', until: expect.any(Number) });
  expect((await ada.login()).status).toBe(200);

  operator(['suspend', ada.id, 'spam']);
  // The socket was opened before the suspension, which another process wrote to the database. The
  // next frame must already be refused, so the server cannot rely on what it knew when the device
  // connected.
  device.send({ t: 'relay', env: ada.envelope(bob.id, 'x') });
  expect(await device.next('error')).toMatchObject({ code: 'account_suspended', reason: 'spam', since: expect.any(Number) });
  await device.closed;
  expect(error(await ada.login())).toBe('403 account_suspended');
  operator(['lift', ada.id]);
  expect((await post()).status).toBe(200);

  const backup = join(server.data, 'backup.json');
  // The backup is sealed under the password that the operator then types. The id in the output
  // shows that the file was really opened, since nothing else given to the command names Bob.
  writeFileSync(backup, JSON.stringify(await encryptBackup({ id: bob.id, identity: bob.keys }, 'correct horse')));
  expect(operator(['check-backup', backup], 'correct horse\n')).toContain(bob.id);

  const open = await ada.connect();
  // An id typed in capitals is found, and the answer gives it in its usual spelling. A second
  // deletion finds nobody and says so, but has to end with exit code 0, or the helper would throw.
  expect(operator(['delete', ada.id.toUpperCase()])).toBe(`${ada.id}: deleted\n`);
  open.send({ t: 'relay', env: ada.envelope(bob.id, 'x') });
  expect(await open.next('error')).toMatchObject({ code: 'auth_failed' });
  await open.closed;
  expect(error(await ada.login())).toBe('410 account_deleted');
  expect(operator(['delete', ada.id])).toBe('No account has this id.\n');
});

describe('relay and mailbox', () => {
  test('every device gets every envelope, in order, from its own position', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    const sender = await ada.connect();
    const pull = async (since: number) => (await bob.request('POST', '/api/mailbox/pull', { since })).body;
    // Waits for the acknowledgement of exactly this envelope; other frames may arrive in between.
    // The status in it tells whether a device of the recipient was there or the mailbox alone took
    // it.
    const post = (text: string) => {
      const env = ada.envelope(bob.id, text);
      sender.send({ t: 'relay', env });
      return sender.next('relay:ack', frame => frame.id === env.id);
    };
    expect(await post('1')).toMatchObject({ status: 'mailbox' });
    const first = await pull(0);
    expect(first).toMatchObject({ count: 1, pending: 0 });

    const phone = await bob.connect('phone');
    const tablet = await bob.connect('tablet');
    expect(await post('2')).toMatchObject({ status: 'delivered' });
    const [live, other] = await Promise.all([phone.next('envelope'), tablet.next('envelope')]);
    // The whole frames are equal, position included: both devices count along the same sequence,
    // and each merely remembers how far it has come.
    expect(live).toEqual(other);
    expect(live.seq).toBeGreaterThan(first.seq);

    // Again by HTTP, as a client does that missed the acknowledgement.
    expect((await ada.request('POST', '/api/relay', { envelope: live.env })).status).toBe(200);
    // The envelope sent twice is there once, since its id is already known. The first one is there
    // too although it was pulled before: reading takes nothing away, so a device that comes later
    // still finds everything.
    expect(texts((await pull(0)).envelopes)).toEqual(['1', '2']);
    expect(texts((await pull(first.seq)).envelopes)).toEqual(['2']);
    // Asking from the newest position gives back that same position with nothing in it, and a
    // client can store the answer without a special case for an empty one.
    expect(await pull(live.seq)).toEqual({ envelopes: [], seq: live.seq, count: 0, pending: 0 });

    sender.send({ t: 'relay', env: ada.envelope(ada.id, 'copy') });
    expect((await sender.next('envelope')).env.body.ct).toBe('copy');
  });

  test('a long absence is answered in batches that lose nothing', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    const sender = await ada.connect();
    const sent = Array.from({ length: 450 }, (_, index) => String(index));
    for (const text of sent) sender.send({ t: 'relay', env: ada.envelope(bob.id, text) });
    // The condition looks at how many frames have come in and not at the frame itself. It waits
    // for 450, after which the mailbox can be read without missing what is still on its way. The
    // mailbox then comes as 200, 200 and 50.
    await sender.next('relay:ack', () => sender.frames.length === sent.length);
    const batches = await mailboxOf(bob);
    expect(texts(batches.flat())).toEqual(sent);
    expect(batches.map(({ length }) => length)).toEqual([200, 200, 50]);
  });

  test('refuses what is forged, malformed or addressed to nobody, and the sender learns which', async () => {
    const [ada, bob, gone] = [await Person.create(server), await Person.create(server), await Person.create(server)];
    await gone.request('POST', '/api/account/delete', { confirm: gone.id });
    const device = await ada.connect();
    // Each envelope is right but for one thing: a foreign sender, a version given as text, too
    // much content, an id that nobody has, and one whose account is deleted. The last two get
    // different codes, so a sender can tell a mistyped address from somebody who has left.
    const cases: [object, string][] = [
      [{ ...ada.envelope(bob.id, 'x'), from: bob.id }, 'invalid_sender'],
      [{ ...ada.envelope(bob.id, 'x'), v: '1' }, 'bad_envelope'],
      [ada.envelope(bob.id, 'x'.repeat(2_100_000)), 'bad_envelope'],
      [ada.envelope('kl-2222-2222', 'x'), 'unknown_recipient'],
      [ada.envelope(gone.id, 'x'), 'recipient_deleted'],
    ];
    // Every case goes over the socket and over HTTP, and both ways must refuse alike. On the
    // socket the error carries the id of the envelope, because answers there are not tied to a
    // request and the sender could not tell which one failed.
    for (const [env, code] of cases) {
      device.send({ t: 'relay', env });
      expect(await device.next('error')).toMatchObject({ code, envId: (env as Envelope).id });
      expect((await ada.request('POST', '/api/relay', { envelope: env })).body.error).toBe(code);
    }
  });

  test('holds back the thirty-first contact request of an hour, never a message', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    const post = (type: 'contact-request' | 'message') =>
      ada.request('POST', '/api/relay', { envelope: ada.envelope(bob.id, type, type) });
    // Requests 1 to 30 pass and number 31 is refused with the time to wait. The message right
    // after it passes, which shows that the count belongs to the type of envelope and not to the
    // sender as a whole.
    for (let sent = 0; sent < 30; sent++) expect((await post('contact-request')).status).toBe(200);
    expect((await post('contact-request')).body).toMatchObject({ error: 'quota_contact', retryAfter: expect.any(Number) });
    expect((await post('message')).status).toBe(200);
    expect((await post('constructor' as 'message')).status).toBe(200); // no quota of that name, whatever objects inherit
  });

  test('a blocked person notices nothing and reaches nobody, until the other one writes again', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    const [phone, laptop] = [await ada.connect(), await bob.connect()];
    laptop.send({ t: 'presence:sub', ids: [ada.id] });
    expect((await laptop.next('presence:list')).items).toMatchObject([{ id: ada.id, online: true }]);
    const post = async (text: string) => (await bob.request('POST', '/api/relay', { envelope: bob.envelope(ada.id, text) })).body;

    await ada.request('POST', '/api/block', { id: bob.id, blocked: true });
    // Ada's phone is still connected, yet Bob sees her go offline. What he posts is answered with
    // "mailbox", just as for somebody who really is away, so none of the answers gives the block
    // away.
    expect(await laptop.next('presence')).toMatchObject({ id: ada.id, online: false });
    expect(await post('unwanted')).toEqual({ status: 'mailbox' });
    laptop.send({ t: 'signal', to: ada.id, data: { kind: 'offer' } });
    await laptop.next('signal:undeliverable');

    // An acceptance marked with again does not lift the block, whereas the request that Ada sends
    // afterwards does. The difference lies between what a device repeats by itself and what the
    // user does.
    const byItself = { ...ada.envelope(bob.id, 'yes', 'contact-accept'), again: true };
    await ada.request('POST', '/api/relay', { envelope: byItself });
    expect((await ada.request('GET', '/api/keys')).body).toMatchObject({ contacts: [], blocked: [bob.id] });

    await ada.request('POST', '/api/relay', { envelope: ada.envelope(bob.id, 'sorry', 'contact-request') });
    expect(await laptop.next('presence')).toMatchObject({ id: ada.id, online: true });
    expect(await post('welcome')).toEqual({ status: 'delivered' });
    expect((await phone.next('envelope')).env.body.ct).toBe('welcome');
    // Pulled from the beginning, the mailbox contains "welcome" alone. The blocked message was
    // dropped and not kept for later, although its sender was told that it was in the mailbox.
    expect(texts((await ada.request('POST', '/api/mailbox/pull', {})).body.envelopes)).toEqual(['welcome']);
  });

  test('a block that is held up on its way does not hold somebody back whom the user has freed since', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    const now = Date.now();
    const set = async (blocked: boolean, at: number) =>
      (await ada.request('POST', '/api/block', { id: bob.id, blocked, at })).body.blocked;
    // The three calls run one after the other. Freed as of now - 1; a block dated now - 2 is older
    // than that and changes nothing; one dated now is newer and holds. What counts is when the
    // user decided, not when the server heard of it.
    expect([await set(false, now - 1), await set(true, now - 2), await set(true, now)]).toEqual([false, false, true]);
  });

  test('what waited on another device since before a block does not end it', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    await bob.request('POST', '/api/relay', { envelope: bob.envelope(ada.id, 'please', 'contact-request') });
    // One minute before the block. Neither an envelope nor an unblocking that bears this time may
    // undo a block set later, and the answer to the latter gives the state that really holds, so
    // that the device can correct itself.
    const earlier = Date.now() - 60_000;
    await ada.request('POST', '/api/block', { id: bob.id, blocked: true, at: Date.now() });
    for (const type of ['contact-accept', 'contact-request'] as const)
      await ada.request('POST', '/api/relay', { envelope: { ...ada.envelope(bob.id, 'yes', type), ts: earlier } });
    const free = async (at: number) => (await ada.request('POST', '/api/block', { id: bob.id, blocked: false, at })).body;
    expect(await free(earlier)).toEqual({ blocked: true });
    expect((await ada.request('GET', '/api/keys')).body).toMatchObject({ contacts: [], blocked: [bob.id] });
    expect(await free(Date.now())).toEqual({ blocked: false });
  });

  test('a removal that waited on another device does not part who have met anew since', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    const say = (from: Person, to: Person, type: EnvelopeType, ts = Date.now()) =>
      from.request('POST', '/api/relay', { envelope: { ...from.envelope(to.id, 'x', type), ts } });
    const lists = async () => {
      const { contacts, parted } = (await ada.request('GET', '/api/keys')).body;
      // Lengths of the two lists, contacts first. They change from [0, 1] to [1, 0] when Ada
      // accepts, stay so when a removal dated an hour earlier arrives, and go back to [0, 1] with
      // a removal dated now.
      return [contacts.length, parted.length];
    };
    const earlier = Date.now() - 3_600_000;
    await say(bob, ada, 'contact-request');
    await say(ada, bob, 'contact-reject', earlier);
    expect(await lists()).toEqual([0, 1]); // he has asked again since, and is refused until that is answered
    await say(ada, bob, 'contact-accept');
    await say(ada, bob, 'contact-remove', earlier);
    expect(await lists()).toEqual([1, 0]);
    await say(ada, bob, 'contact-remove');
    expect(await lists()).toEqual([0, 1]);
  });

  test('who withdraws his request and whom he had asked are strangers on the devices of both', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    // A request followed by a rejection from the same person is how a request is withdrawn. Both
    // sides then list the other as parted, so every device of either can drop the request.
    for (const type of ['contact-request', 'contact-reject'] as const)
      await bob.request('POST', '/api/relay', { envelope: bob.envelope(ada.id, 'x', type) });
    for (const [one, other] of [[ada, bob] as const, [bob, ada] as const])
      expect((await one.request('GET', '/api/keys')).body.parted).toEqual([other.id]);
  });

  test('whoever has blocked somebody does not remain his contact when he is removed', async () => {
    const [ada, bob] = [await Person.create(server), await Person.create(server)];
    const say = (from: Person, to: Person, type: EnvelopeType) =>
      from.request('POST', '/api/relay', { envelope: from.envelope(to.id, 'x', type) });
    await say(bob, ada, 'contact-request');
    await say(ada, bob, 'contact-accept');
    await bob.request('POST', '/api/block', { id: ada.id, blocked: true });
    // Bob has blocked Ada, and the answer again says no more than "mailbox". The removal must take
    // effect on her side all the same, or she would keep a contact whom she can no longer get rid
    // of.
    expect((await say(ada, bob, 'contact-remove')).body).toEqual({ status: 'mailbox' });
    // A precision of -4 allows half of 10,000, so the time noted may lie up to five seconds from
    // now.
    const partedAt = { [bob.id]: expect.closeTo(Date.now(), -4) };
    expect((await ada.request('GET', '/api/keys')).body).toMatchObject({ contacts: [], parted: [bob.id], partedAt });
  });

  test('nothing acknowledged is lost when the server is killed in the middle of a burst', async () => {
    // A server of its own, because it is about to be killed and the shared one is needed by the
    // other tests.
    const own = await TestServer.start();
    try {
      const [ada, bob] = [await Person.create(own), await Person.create(own)];
      const device = await ada.connect();
      // Nothing is awaited between the sends, so at the moment of the kill envelopes are at every
      // stage: not yet read, stored but not acknowledged, and acknowledged. The kill comes once
      // more than 300 frames are back, well before the end of the 3,000.
      for (let sent = 0; sent < 3000; sent++) device.send({ t: 'relay', env: ada.envelope(bob.id, 'x'.repeat(2000)) });
      await device.next('relay:ack', () => device.frames.length > 300);
      await own.kill();
      // Acknowledgements may still be under way when the server dies. They are counted only after
      // the socket has closed, since those too are promises that must have been kept.
      await device.closed;
      const acknowledged = device.frames.filter(frame => frame.t === 'relay:ack').map(frame => frame.id);
      await own.start();

      const kept = new Set((await mailboxOf(bob)).flat().map(({ id }) => id));
      expect(acknowledged.length).toBeGreaterThanOrEqual(300);
      // Checked in one direction only: what was acknowledged must be there. An envelope that was
      // stored without its acknowledgement getting out may be there as well; its sender will send
      // it again under the same id.
      expect(acknowledged.filter(id => !kept.has(id))).toEqual([]);
    } finally {
      await own.stop();
    }
  });
});

test('no frame ends the server, and neither does a device that leaves while another program writes to the database', async () => {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  let device = await ada.connect();
  const other = await bob.connect();
  // The nesting is put into the finished text, where it replaces the quoted word with 5,000 arrays
  // inside one another. Only the first occurrence is replaced, so the marker must stand in a frame
  // once. The function reads the variable device anew each time, which matters because it is
  // reassigned further down.
  const nested = (frame: object) => device.send(JSON.stringify(frame).replace('"deep"', '['.repeat(5000) + ']'.repeat(5000)));
  nested({ t: 'relay', env: { id: 'deep' } });
  // Compared exactly: the answer has no envId here, since the id is itself the nested value and
  // cannot be repeated.
  expect(await device.next('error')).toEqual({ t: 'error', code: 'bad_envelope' });
  nested({ t: 'relay', env: { ...ada.envelope(bob.id, 'x'), more: 'deep' } });
  expect(await device.next('error')).toMatchObject({ code: 'bad_envelope' });
  nested({ t: 'signal', to: bob.id, data: 'deep' });
  expect(await device.next('error')).toMatchObject({ code: 'bad_request' });

  other.send({ t: 'presence:sub', ids: [ada.id] });
  await other.next('presence:list');
  const program = new Libsql(join(server.data, 'kelva.db'));
  // Takes the write lock of the database at once and keeps it without writing anything, as a
  // long-running program beside the server might do.
  program.exec('BEGIN IMMEDIATE');
  try {
    // One departure and return, measured from the side of somebody who watches. The other account
    // must see Ada leave and she must get in again while nobody but the foreign program may write,
    // so neither step may depend on a write getting through.
    const comeAndGo = async () => {
      const begin = performance.now();
      await device.close();
      expect(await other.next('presence', ({ online }) => !online)).toMatchObject({ id: ada.id });
      device = await ada.connect();
      return performance.now() - begin;
    };
    // The database would wait for 5 s each time, a busy machine does now and then
    await expect.poll(comeAndGo).toBeLessThan(4000);
  } finally {
    // Closing rolls the open transaction back and releases the lock. The sign-up afterwards shows
    // that the server survived and can write again.
    program.close();
  }
  await Person.create(server);
});

test('signals of two accounts run between one device of each until one of them leaves', async () => {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  const [phone, laptop] = [await ada.connect('phone'), await ada.connect('laptop')];
  const other = await bob.connect();
  const signal = (kind: string) => ({ t: 'signal', to: bob.id, data: { kind } });
  phone.send(signal('offer'));
  expect(await other.next('signal')).toEqual({ t: 'signal', from: ada.id, data: { kind: 'offer' } });
  // The phone made the offer, so the exchange is between it and Bob's device. The laptop's signal
  // must go nowhere, which shows only later: the next signal Bob gets is "now" and not "late".
  laptop.send(signal('late'));
  await laptop.settled();
  other.send({ t: 'signal', to: ada.id, data: { kind: 'answer' } });
  await phone.next('signal');
  await phone.close();
  // Gives the server time to notice that the phone has left before the laptop tries its luck; a
  // signal sent too early would be refused like the one before.
  await laptop.settled();
  laptop.send(signal('now'));
  expect((await other.next('signal')).data.kind).toBe('now');

  // The laptop changes its network: the old connection never ends, it only falls silent.
  (laptop as unknown as { socket: WebSocket }).socket.pause();
  const back = await ada.connect('laptop');
  await expect
    .poll(
      async () => {
        // The signal is sent anew in every round, because one that is refused while the old
        // connection still counts as alive is not delivered later. The 25 seconds leave time for
        // the server to find out that the silent connection is dead.
        back.send(signal('back'));
        await back.settled();
        return other.frames.some(({ data }) => data?.kind === 'back');
      },
      { timeout: 25_000, interval: 500 },
    )
    .toBe(true);
});

test('a connection that reads nothing is cut off before what waits for it fills the memory', async () => {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  // The second device is made deaf by pausing its socket, so whatever the server sends to it piles
  // up. Fourteen signals of 7 MiB make 98 MiB, and the server has to give the connection up
  // instead of keeping them. Whoever watches Bob then sees him offline.
  const [device, deaf] = [await ada.connect(), await bob.connect()];
  device.send({ t: 'presence:sub', ids: [bob.id] });
  await device.next('presence:list');
  (deaf as unknown as { socket: WebSocket }).socket.pause();
  const data = 'x'.repeat(7 * 1024 * 1024);
  for (let sent = 0; sent < 14; sent++) device.send({ t: 'signal', to: bob.id, data });
  await device.settled();
  expect(await device.next('presence')).toMatchObject({ id: bob.id, online: false });
});

test('contacts see a changed profile and handle, but for those who have blocked the person; nobody becomes a contact unasked', async () => {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  const contacts = async (person: Person) => (await person.request('GET', '/api/keys')).body.contacts;
  // Accepting where nobody has asked makes no contact. Otherwise anybody could put themselves on
  // the list of those who hear of another's profile.
  await ada.request('POST', '/api/contacts', { id: bob.id, action: 'accept' });
  expect(await contacts(ada)).toEqual([]);
  await ada.request('POST', '/api/relay', { envelope: ada.envelope(bob.id, 'hello', 'contact-request') });
  await bob.request('POST', '/api/contacts', { id: ada.id, action: 'accept' });
  expect(await contacts(ada)).toMatchObject([{ id: bob.id, ecdhPub: bob.keys.ecdh.public, ecdhProof: expect.any(String) }]);

  const [device, own] = [await ada.connect(), await bob.connect()];
  await bob.request('PATCH', '/api/me', { name: 'Robert' });
  // The change reaches Ada as a contact and also Bob's own device, so that his other devices stay
  // in step with the one that made it.
  for (const told of [device, own]) {
    expect((await told.next('profile')).profile).toMatchObject({ id: bob.id, name: 'Robert', bio: '' });
  }
  // Spaces, the leading @ and capitals are dropped before the handle is stored, and the answer
  // gives the form that counts. Lookups and the check for a taken handle use this form.
  expect((await bob.request('POST', '/api/handles', { handle: ' @Bob.99 ' })).body).toEqual({ handle: 'bob.99' });
  expect((await device.next('profile')).profile.handle).toBe('bob.99');
  expect((await ada.request('GET', '/api/handles/bob.99')).body.id).toBe(bob.id);
  expect(error(await ada.request('POST', '/api/handles', { handle: 'bob.99' }))).toBe('409 handle_pris');
  expect(error(await ada.request('POST', '/api/handles', { handle: 'admin' }))).toBe('400 handle_invalide');

  await ada.request('POST', '/api/block', { id: bob.id, blocked: true });
  // Changed twice while the block stands. After it is lifted, the next profile that Ada's device
  // receives must have the second name; the first was never sent and never kept for her.
  await bob.request('PATCH', '/api/me', { name: 'You will be sorry' });
  await bob.request('PATCH', '/api/me', { name: 'Bob' });
  await ada.request('POST', '/api/block', { id: bob.id, blocked: false });
  expect((await device.next('profile')).profile.name).toBe('Bob');

  // Ada has removed Bob and asked him again, and only now the server hears for the second time of the removal
  const remove = () => ada.request('POST', '/api/contacts', { id: bob.id, action: 'remove' });
  await remove();
  // Bob still has Ada, although a removal has just arrived. This call bears no time of its own,
  // and one that comes so soon after the two became contacts is taken for the repetition of an
  // older one.
  expect(await contacts(bob)).toMatchObject([{ id: ada.id }]);
  const database = new Libsql(join(server.data, 'kelva.db'));
  // Makes the contact two minutes older in both directions, since either person may stand in
  // either column. The same call then parts them: nothing but the age has changed.
  database.prepare('UPDATE contacts SET at = at - 120000 WHERE ? IN (account, contact)').run(bob.id);
  database.close();
  await remove();
  expect(await contacts(bob)).toEqual([]);
});

test('a deposit goes on where it stopped, whoever was too early is told, and only its owner may change it', async () => {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  const other = await bob.connect();
  const id = randomBytes(16).toString('hex');
  // One byte more than a full block of 8 MiB, so that there are two. Every block is 16 bytes
  // longer than its share of the content, which gives 8 MiB + 16 for the first and 1 + 16 = 17 for
  // the last.
  const size = 8 * 1024 * 1024 + 1;
  const blocks = [randomBytes(8 * 1024 * 1024 + 16), randomBytes(17)];
  const open = () => ada.request('POST', '/api/blobs', { id, taille: size, nbBlocs: 2 });
  const held = async () => (await ada.request('HEAD', `/api/blobs/${id}`)).headers.get('x-kelvo-blocs');
  expect((await open()).status).toBe(200);
  expect(await held()).toBe('');
  // The last block goes first: blocks may come in any order, and what is held is a list and not a
  // count. As long as one is missing, others get a 404, and Bob's attempt is what earns him the
  // notice later.
  expect((await ada.request('PUT', `/api/blobs/${id}/1`, blocks[1])).status).toBe(200);
  expect((await bob.request('GET', `/api/blobs/${id}/0`)).status).toBe(404);
  // Opening the same deposit again is how a client resumes after an interruption. It must keep the
  // blocks that have arrived, and the list then tells which ones are still to be sent.
  expect((await open()).status).toBe(200);
  expect(await held()).toBe('1');
  // A block of the wrong length is refused: 17 bytes are right for the last one but not for the
  // first. Had they been accepted, the deposit would have looked complete.
  expect(error(await ada.request('PUT', `/api/blobs/${id}/0`, blocks[1]))).toBe('400 bad_block');
  expect((await ada.request('PUT', `/api/blobs/${id}/0`, blocks[0])).status).toBe(200);
  expect(await held()).toBe('0,1');
  expect(await other.next('blob')).toEqual({ t: 'blob', id });
  const read = await bob.request('GET', `/api/blobs/${id}/0`);
  expect(Buffer.compare(Buffer.from(read.body), blocks[0] as Buffer)).toBe(0);

  expect(error(await bob.request('PUT', `/api/blobs/${id}/1`, blocks[1]))).toBe('403 not_owner');
  expect((await bob.request('DELETE', `/api/blobs/${id}`)).status).toBe(403);
  // An id becomes part of a path in the data folder, where the database lies too. Neither an id
  // with dots and slashes nor a block number with encoded ones may lead there.
  expect((await ada.request('POST', '/api/blobs', { id: '../kelva.db', taille: 1, nbBlocs: 1 })).status).toBe(400);
  expect((await ada.request('GET', `/api/blobs/${id}/..%2f..%2fkelva.db`)).status).toBe(400);
  expect((await ada.request('DELETE', `/api/blobs/${id}`)).status).toBe(200);
  expect((await bob.request('GET', `/api/blobs/${id}/0`)).status).toBe(404);
});

test('photos and files whose line has died on the way keep their account from no message', async () => {
  const ada = await Person.create(server);
  const id = randomBytes(16).toString('hex');
  await ada.request('POST', '/api/blobs', { id, taille: 1000, nbBlocs: 1 });
  const begin = (method: string, path: string, type: string) => {
    const authorization = `Bearer ${ada.token}`;
    // With this expectation the client sends the headers and waits for the server's consent before
    // the body. The length is right for the deposit opened above: 1,000 bytes and 16 more.
    const headers = { authorization, 'content-type': type, 'content-length': 1016, expect: '100-continue' };
    return request({ port: server.port, path, method, headers, agent: false }).on('error', () => {});
  };
  const begun = Array.from({ length: 20 }, (_, index) =>
    index % 2 ? begin('PUT', `/api/blobs/${id}/0`, 'application/octet-stream') : begin('POST', '/api/relay', 'application/json'),
  );
  try {
    // Once all twenty have had their go-ahead, the server is waiting for twenty bodies that never
    // come, half of them blocks and half envelopes. The listener is attached before the headers
    // leave, so no answer can be missed. An ordinary request must still be served.
    await Promise.all(begun.map(one => new Promise(resolve => one.once('continue', resolve).flushHeaders())));
    expect((await ada.request('POST', '/api/mailbox/pull', {})).status).toBe(200);
  } finally {
    for (const one of begun) one.destroy();
  }
});

test('a deposit counts in the class that it was opened in last', async () => {
  const ada = await Person.create(server);
  const ids = Array.from({ length: 3 }, () => randomBytes(16).toString('hex'));
  const open = async (classe: string) => {
    const taille = 512 * 1024 * 1024;
    const answers = [];
    // Opened one after the other, so that it is certain which one exceeds the limit. Each is 512
    // MiB in 64 blocks of 8 MiB, and the three ids are the same in every call.
    for (const id of ids) answers.push(await ada.request('POST', '/api/blobs', { id, taille, nbBlocs: 64, classe }));
    return answers.map(({ status }) => status);
  };
  expect(await open('depot')).toEqual([200, 200, 200]);
  // The deposits move to the other class and are measured there: two, together 1 GiB, fit, and the
  // third does not. An unknown class is refused, even one that happens to be the name of something
  // every object inherits.
  expect(await open('bibliotheque')).toEqual([200, 200, 413]);
  expect(await open('constructor')).toEqual([400, 400, 400]);
});

describe('pairing', () => {
  // The empty token makes a request without an account, as a new device has none yet. The person
  // given lends nothing but the way to the server.
  const visitor = (person: Person) => (path: string, code: string) => person.request('POST', `/api/pair/${path}`, { code }, '');
  // Held means that no answer has come when the time is up. The request goes on all the same, so
  // the caller can await the same promise later and get the answer that was held back.
  const isHeld = async (answer: Promise<unknown>, time = 150) =>
    (await Promise.race([answer.then(() => 'answered'), new Promise(resolve => setTimeout(resolve, time, 'held'))])) === 'held';

  test('the new device scans: joined, held until consent, held until the archive', async () => {
    const ada = await Person.create(server);
    const device = await ada.connect();
    const code = b64(randomBytes(32));
    const [old, fresh] = [
      (path: string, extra = {}) => ada.request('POST', `/api/pair/${path}`, { code, ...extra }),
      visitor(ada),
    ];
    expect(error(await fresh('join', code))).toBe('404 pairing_unknown');
    const { expireAt } = (await old('start')).body;
    await new Promise(resolve => setTimeout(resolve, 5)); // both may be quicker than the clock
    // The expiry moves on as the parties take their steps. A pairing in which something happens
    // does not run out halfway, while an abandoned one does.
    expect((await fresh('join', code)).body.expireAt).toBeGreaterThan(expireAt);
    await device.next('pair:join');
    expect((await fresh('join', code)).status).toBe(200); // the first answer may have got lost
    expect((await old('state')).body.etat).toBe('rejoint');
    // The archive is refused before the old device has consented. That somebody has joined is not
    // enough, since it might be the wrong one.
    expect(error(await old('deposit', { blob: { data: 'early' } }))).toBe('403 pairing_not_authorized');

    const consent = fresh('wait', code);
    expect(await isHeld(consent)).toBe(true);
    await old('authorize');
    expect((await consent).body.etat).toBe('autorise');
    expect((await consent).body.expireAt).toBeGreaterThan(expireAt);
    const archive = fresh('wait', code);
    expect(await isHeld(archive)).toBe(true);
    // Written as JSON this blob is 28 bytes short of 64 MiB: 67,108,800 characters of data and 36
    // for everything around them. An archive of this size has to pass in one request.
    const blob = { format: 'kelvo-pair-v1', data: 'x'.repeat(67_108_800) };
    expect((await old('deposit', { blob })).status).toBe(200);
    expect((await archive).body).toMatchObject({ etat: 'depose', blob });
    // The archive can be fetched again, as the answer that carried it may have been cut off. This
    // device never said that it would report by itself, so fetching alone counts as received.
    expect((await fresh('wait', code)).body.blob.format).toBe('kelvo-pair-v1');
    expect((await old('state')).body).toMatchObject({ etat: 'depose', recu: true });

    // The server's memory holds one archive for an account.
    const next = { code: b64(randomBytes(32)), blob: { data: 'x' } };
    for (const path of ['start', 'authorize', 'deposit']) await ada.request('POST', `/api/pair/${path}`, next);
    expect((await fresh('wait', code)).body).toEqual({ etat: 'inconnu' });
    expect((await fresh('wait', next.code)).body).toMatchObject({ etat: 'depose', blob: next.blob });
  });

  test('the old device scans: unknown until it has, and a cancellation is told as one', async () => {
    const [ada, eve] = [await Person.create(server), await Person.create(server)];
    const code = b64(randomBytes(32));
    const fresh = visitor(ada);
    expect((await fresh('wait', code)).body).toEqual({ etat: 'inconnu' });
    await ada.request('POST', '/api/pair/start', { code });
    const waiting = fresh('wait', code);
    // Somebody else's account learns no more about a pairing than about a code that never existed,
    // and a cancellation from there has no effect: the waiting device is still held. Only the
    // account that started it can end it.
    expect((await eve.request('POST', '/api/pair/state', { code })).body).toEqual({ etat: 'inconnu' });
    await eve.request('POST', '/api/pair/cancel', { code });
    expect(await isHeld(waiting)).toBe(true);
    await ada.request('POST', '/api/pair/cancel', { code });
    expect((await waiting).body.etat).toBe('refuse');
    expect((await fresh('wait', code)).body.etat).toBe('refuse');
    expect(error(await fresh('join', code))).toBe('410 pairing_cancelled');
  });

  /** A pairing as its parties see it: the old device, the new one, and somebody who has photographed the code. */
  async function parties() {
    const ada = await Person.create(server);
    const code = b64(randomBytes(32));
    // Later fields win, so a step can replace the blob or add to what the party always sends. The
    // new device and the stranger differ in one thing: the former always shows its ticket, and by
    // that the server can tell them apart although neither has a token.
    const ask = (fields: object, token?: string) => (step: string, extra?: object) =>
      ada.request('POST', `/api/pair/${step}`, { code, ...fields, ...extra }, token);
    return { code, old: ask({ blob: { data: 'x' } }), fresh: ask({ ticket: 'its own' }, ''), thief: ask({}, '') };
  }

  test.each([
    ['asks before the new device', ['old start', 'thief wait', 'fresh join']],
    ['joins before it', ['old start', 'thief join', 'fresh join']],
    ['is authorised in its place', ['old start', 'thief join', 'old authorize', 'fresh join']],
    ['joins before it and says that he has given up', ['old start', 'thief join', 'thief finish', 'fresh join']],
    ['joins after it', ['old start', 'fresh join', 'thief join']],
    ['asks after the consent', ['old start', 'fresh join', 'old authorize', 'thief wait']],
    ['asks once the archive is there', ['old start', 'fresh join', 'old authorize', 'old deposit', 'thief wait']],
  ])('who has photographed the code and %s ends the pairing, and nobody gets anything', async (_, steps) => {
    const people = await parties();
    const answers = [];
    for (const step of steps) {
      // The cast is there for the type checker only; the first word picks one of the three parties
      // and the second the step of the pairing.
      const [who, what] = step.split(' ') as ['old', string];
      const answer = people[who](what);
      answers.push(answer);
      // A wait may be held for a long time, so it gets 150 ms to reach the server and is left
      // open. Other steps are awaited, which keeps them in the order of the table.
      await (what === 'wait' ? isHeld(answer) : answer);
    }
    // By now even the waits that were held have been answered, because the pairing is over. None
    // of the answers may carry the archive, including those given before the second device
    // appeared.
    for (const { body } of await Promise.all(answers)) expect(body.blob).toBeUndefined();
    const { old, fresh, thief } = people;
    for (const answer of [fresh('wait'), thief('wait'), old('state')])
      expect((await answer).body).toMatchObject({ etat: 'refuse', partage: true });
    expect(error(await old('deposit'))).toBe('410 pairing_shared');
  });

  test('who comes after somebody else was refused reads that two devices know the code', async () => {
    const { old, fresh, thief } = await parties();
    for (const step of ['start', 'cancel']) await old(step);
    // The stranger is the first to ask after the cancellation and learns just that. When the new
    // device then asks as well, two have shown that they know the code, and the reason changes
    // from cancelled to shared.
    expect(error(await thief('join'))).toBe('410 pairing_cancelled');
    expect(error(await fresh('join'))).toBe('410 pairing_shared');
  });

  test('who comes when the new device has the archive neither gets it nor keeps the device from asking again', async () => {
    const { old, fresh, thief } = await parties();
    for (const step of ['start', 'authorize', 'deposit']) await old(step);
    expect((await fresh('wait')).body.blob).toBeTruthy();
    // Once the archive is with the device it was meant for, a latecomer cannot spoil the pairing
    // any more. The ticket lets the right device back in, even to fetch the archive a second time.
    expect((await thief('wait')).body).toEqual({ etat: 'inconnu' });
    expect(error(await thief('join'))).toBe('409 pairing_used');
    expect((await fresh('join')).status).toBe(200); // its page was loaded anew
    expect((await fresh('wait')).body.blob).toBeTruthy();
  });

  test('the new device alone says whether it is linked, once it has the archive', async () => {
    const { old, fresh, thief } = await parties();
    const state = async () => (await old('state')).body;
    for (const step of ['start', 'authorize']) await old(step);
    // With conclut the device undertakes to say itself when it is linked. Its word counts only
    // once it has the archive, so the finish sent before the deposit is ignored, and both recu and
    // arrive are still false afterwards.
    await fresh('wait', { conclut: true });
    await fresh('finish', { lie: true });
    await old('deposit');
    expect(await state()).toMatchObject({ recu: false, arrive: false });
    // Now the archive arrives, which sets arrive but not yet recu. Nothing that the stranger or a
    // late cancellation does changes that; the device's own finish does, and a further finish
    // without lie does not take it back.
    await fresh('wait', { conclut: true });
    await thief('finish', { lie: true });
    await thief('finish');
    await old('cancel'); // too late
    expect(await state()).toMatchObject({ etat: 'depose', recu: false, arrive: true });
    await fresh('finish', { lie: true });
    await fresh('finish');
    expect(await state()).toMatchObject({ etat: 'depose', recu: true });
  });

  test('a new device that is loaded anew when the archive has gone is not linked, and the old one hears it', async () => {
    const { old, fresh } = await parties();
    for (const step of ['start', 'authorize', 'deposit']) await old(step);
    await fresh('wait', { conclut: true });
    await old('cancel');
    // The reloaded page joins again and finds nothing, as the archive was cancelled. The old
    // device must not go on believing that it had arrived: arrive falls back to false, and abandon
    // says that the other side has given up.
    await fresh('join');
    expect((await fresh('wait')).body).toEqual({ etat: 'inconnu' });
    expect((await old('state')).body).toMatchObject({ recu: false, arrive: false, abandon: true });
  });

  test('a signed-in device that reads another’s code is told so, and the code still links a new one', async () => {
    const { code, old, fresh } = await parties();
    await old('start');
    // Made up, and thus not derived from the new device's ticket. A signed-in device that offers
    // these for a code already in use, from the same account or another, is refused without harm
    // to the pairing: the right device can still join.
    const [guest, key] = ['m'.repeat(21), 'k'.repeat(87)];
    expect(error(await old('start', { guest, key }))).toBe('409 pairing_shown');
    const eve = await Person.create(server);
    expect(error(await eve.request('POST', '/api/pair/start', { code, guest, key }))).toBe('409 pairing_shown');
    expect((await fresh('join')).status).toBe(200);
  });

  test.each(['before', 'after'])(
    'who claims to show a new device’s code himself is found out by the device that reads it, %s the new one asks',
    async time => {
      const ticket = 'its own';
      // The new device's ticket stays secret, and what it shows is the start of a digest of it.
      // The server can check that the two belong together, but whoever reads the guest cannot work
      // out the ticket.
      const guest = createHash('sha256').update(ticket).digest('base64url').slice(0, 21);
      const { code, old, fresh } = await parties();
      const eve = await Person.create(server);
      await eve.request('POST', '/api/pair/start', { code, key: 'e'.repeat(87) });
      if (time === 'after') await fresh('wait');
      const answer = error(await old('start', { guest, key: 'k'.repeat(87) }));
      // Eve has taken the code first in both cases. If the new device has already asked, the
      // server knows that two are involved and says shared at once; if not, the old device hears
      // that the code is shown elsewhere. Either way the new device ends up with a refusal and
      // never with Eve's account.
      expect(answer).toBe(time === 'after' ? '410 pairing_shared' : '409 pairing_shown');
      expect((await fresh('wait')).body).toMatchObject({ etat: 'refuse', partage: true });
    },
  );

  test('who claims a new device’s code again and again cannot keep from it that two have read it', async () => {
    const guest = createHash('sha256').update('its own').digest('base64url').slice(0, 21);
    const { code, old, fresh } = await parties();
    const eve = await Person.create(server);
    const start = (name: string) => eve.request('POST', '/api/pair/start', { code: name });
    const startOthers = async () => {
      // Eight further pairings of the same account are enough to push out the first. The held wait
      // therefore ends early, which the new device must not mistake for a harmless end.
      for (let count = 0; count < 8; count++) await start(b64(randomBytes(32)));
    };
    await start(code);
    const held = fresh('wait');
    expect(await isHeld(held)).toBe(true);
    await startOthers();
    expect(await isHeld(held)).toBe(false); // it would be for 25 s
    await start(code);
    expect(error(await old('start', { guest }))).toBe('409 pairing_shown');
    await startOthers();
    // Eve's claim has been pushed out a second time, but the meeting of the two claims is still
    // remembered. Otherwise the code would look unknown again and the new device would go on
    // waiting for her.
    expect((await fresh('wait')).body).toMatchObject({ etat: 'refuse', partage: true });
  });

  test('an archive on its way to the wrong device is cut off when the right one comes', async () => {
    const { code, old, fresh } = await parties();
    for (const step of ['start', 'authorize']) await old(step);
    await old('deposit', { blob: { data: 'x'.repeat(40_000_000) } });
    const headers = { 'content-type': 'application/json' };
    // Sent without the helper, because the answer is needed as soon as its headers are there and
    // its body must remain unread. With 40 MB a large part is then still on the server's side when
    // the right device joins, and can be withheld.
    const thief = request({ port: server.port, path: '/api/pair/wait', method: 'POST', headers }).end(JSON.stringify({ code }));
    const archive = await new Promise<IncomingMessage>(resolve => thief.once('response', resolve));
    expect(error(await fresh('join'))).toBe('410 pairing_shared');
    await expect(archive.toArray()).rejects.toThrow('aborted');
  });

  test('an archive on its way is cut off when its sender cancels', async () => {
    const { code, old } = await parties();
    for (const step of ['start', 'authorize']) await old(step);
    await old('deposit', { blob: { data: 'x'.repeat(40_000_000) } });
    const headers = { 'content-type': 'application/json' };
    const fresh = request({ port: server.port, path: '/api/pair/wait', method: 'POST', headers }).end(JSON.stringify({ code }));
    const archive = await new Promise<IncomingMessage>(resolve => fresh.once('response', resolve));
    // A cancellation has no effect once the archive has arrived, but here it is still on its way
    // and the body breaks off. What the receiver has by then is incomplete.
    await old('cancel');
    await expect(archive.toArray()).rejects.toThrow('aborted');
  });

  test('a new device that shows the code is the only one to whom it opens, and for one account', async () => {
    const ticket = 'its own';
    const guest = createHash('sha256').update(ticket).digest('base64url').slice(0, 21);
    const { old, fresh, thief } = await parties();
    // Starting twice with the same guest is harmless, as a client does it when an answer was lost.
    // The pairing is bound to the ticket from which the guest was derived, so anybody who waits
    // without that ticket ends it before any archive is handed out.
    for (const step of ['start', 'start', 'authorize', 'deposit']) expect((await old(step, { guest })).status).toBe(200);
    expect((await thief('wait')).body).toMatchObject({ etat: 'refuse', partage: true });
    expect((await fresh('wait')).body).toMatchObject({ etat: 'refuse', partage: true });

    const [other, eve] = [await parties(), await Person.create(server)];
    await other.old('start', { guest });
    // A second account that starts the same code for the same guest is not put in the first one's
    // place. Both are refused, since the new device could not tell whose account it would receive.
    expect(error(await eve.request('POST', '/api/pair/start', { code: other.code, guest }))).toBe('410 pairing_shared');
    expect((await other.fresh('wait')).body).toMatchObject({ etat: 'refuse', partage: true });

    // Eve was quicker, and the new device has her account
    const late = await parties();
    for (const step of ['start', 'authorize', 'deposit'])
      await eve.request('POST', `/api/pair/${step}`, { code: late.code, guest, blob: { data: 'x' } });
    expect((await late.fresh('wait')).body.blob).toBeTruthy();
    // Too late to prevent anything, but the old device learns that somebody else used the code,
    // instead of merely finding it unknown.
    expect(error(await late.old('start', { guest }))).toBe('410 pairing_shared');
  });

  test('two devices that agree on keys hear of a lost one at once, and have time for as long as both are there', async () => {
    const [host, guest, other] = ['h', 'g', 'o'].map(letter => letter.repeat(87));
    const { old, fresh } = await parties();
    // The key binds the pairing to the device that started it. The same key again is a repeated
    // request and passes; a different one is another device, even of the same account, and is
    // refused.
    await old('start', { key: host });
    // A second device of the account has scanned the same code
    expect(error(await old('start', { key: other }))).toBe('409 pairing_used');
    expect((await old('start', { key: host })).status).toBe(200);
    // The first round stands for an answer that never arrived. The new device asks again without a
    // key of its own, which tells the server that it has not got the host's key yet, so it has to
    // be given again and soon.
    for (const _ of ['lost', 'heard']) {
      const answer = fresh('wait');
      expect(await isHeld(answer, 20_000)).toBe(false); // it would be for 25 s
      expect((await answer).body.key).toBe(host);
    }
    const held = [fresh('wait', { key: guest })];
    // Sending its own key shows that the new device has received the host's. There is nothing more
    // to tell it, so from now on it is held until something happens.
    expect(await isHeld(held[0]!)).toBe(true);
    const end = async () => (await old('state')).body.expireAt;
    const first = await end();
    held.push(fresh('wait', { key: guest }));
    // Every new wait of the device extends the time, so the pairing lasts while both are present.
    // Asking for the state is not enough: two such questions in a row give the same end.
    await expect.poll(end).toBeGreaterThan(first);
    const second = await end();
    expect(await end()).toBe(second); // only one of them has been heard of since
    await old('cancel');
    await Promise.all(held); // or they would fail with the server's end
  });
});

test('the vault opens with its recovery code alone, and keeps it until a new one comes', async () => {
  const ada = await Person.create(server);
  expect(error(await ada.request('PUT', '/api/vault', { blob: { data: '1' } }))).toBe('400 recovery_hash_required');
  // The first deposit must bring a recovery hash; the next one may leave it out and keeps the one
  // that is set. Opening needs no token, because whoever uses the code has lost their devices.
  expect((await ada.request('PUT', '/api/vault', { blob: { data: '1' }, recoveryHash: ada.id })).body.size).toBeGreaterThan(0);
  await ada.request('PUT', '/api/vault', { blob: { data: '2' } });
  const open = (recoveryHash: string) => ada.request('POST', '/api/vault/open', { recoveryHash }, '');
  expect((await open(ada.id)).body).toEqual({ blob: { data: '2' } });
  expect(error(await open('other'))).toBe('404 vault_unknown');
  const eve = await Person.create(server); // has seen the code
  // A hash leads to exactly one vault, so a second account may not take it. If it could, the
  // owner's code would open a stranger's contents.
  expect(error(await eve.request('PUT', '/api/vault', { blob: { data: '3' }, recoveryHash: ada.id }))).toBe('409 recovery_taken');
  // Twelve bytes is the length of {"data":"2"}, so this still describes Ada's own deposit and not
  // the one refused to Eve.
  expect((await ada.request('GET', '/api/me')).body.vault).toEqual({ updatedAt: expect.any(Number), size: 12 });
});

test('a recovery code that a device has set which was removed since does not open what is deposited later', async () => {
  const ada = await Person.create(server);
  const [phone, laptop] = [await ada.login({ deviceId: 'phone' }), await ada.login({ deviceId: 'laptop' })];
  const save = (token: string, fields: object) => ada.request('PUT', '/api/vault', { blob: { data: '1' }, ...fields }, token);
  await save(phone.body.token, { recoveryHash: `${ada.id} found` });
  // While the phone belongs to the account, the code that it set serves for the laptop's deposits
  // as well. Its removal is what makes that code unacceptable: the next deposit has to set a new
  // one, and later ones may leave it out again.
  expect((await save(laptop.body.token, {})).status).toBe(200);
  const removal = await ada.request('POST', '/api/me/devices/remove', { deviceId: 'phone' }, laptop.body.token);
  expect(error(await save(removal.body.token, {}))).toBe('400 recovery_hash_required');
  expect((await save(removal.body.token, { recoveryHash: `${ada.id} new` })).status).toBe(200);
  expect((await save(removal.body.token, {})).status).toBe(200);
});

test('whoever reads a vault without end, by a code that he has set, keeps its owner from nothing', async () => {
  const ada = await Person.create(server);
  const save = (code: string, data: string) =>
    ada.request('PUT', '/api/vault', { blob: { data }, recoveryHash: `${ada.id} ${code}` }).then(({ status }) => status);
  await save('found', 'x'.repeat(20_000_000));
  const body = JSON.stringify({ recoveryHash: `${ada.id} found` });
  const headers = { 'content-type': 'application/json', 'content-length': body.length };
  const readers = Array.from({ length: 3 }, () =>
    request({ port: server.port, path: '/api/vault/open', method: 'POST', headers, agent: false }),
  );
  try {
    for (const reader of readers) reader.on('error', () => {}).end(body);
    // Resolves at the headers, after which nobody reads on. Three answers of 20 MB are now stuck
    // halfway, and the owner must still be able to replace the vault, set another code and open
    // it.
    await Promise.all(readers.map(reader => new Promise(resolve => reader.once('response', resolve))));
    expect(await save('new', '1')).toBe(200);
    const opened = await ada.request('POST', '/api/vault/open', { recoveryHash: `${ada.id} new` }, '');
    expect(opened.body).toEqual({ blob: { data: '1' } });
  } finally {
    for (const reader of readers) reader.destroy();
  }
});

test('a vault whose contents or code come from a device that was removed since says so until another one leaves its own', async () => {
  const ada = await Person.create(server);
  const [phone, laptop] = [await ada.login({ deviceId: 'phone' }), await ada.login({ deviceId: 'laptop' })];
  let { token } = laptop.body;
  const save = (token: string, fields: object) => ada.request('PUT', '/api/vault', { blob: { data: '1' }, ...fields }, token);
  const shown = async () => (await ada.request('GET', '/api/me', undefined, token)).body.vault;
  await save(token, { recoveryHash: `${ada.id} sealed` });
  // Only the contents now come from the phone; the code is still the one set by the laptop. That
  // is why the laptop can deposit later without a new code, unlike in the test where the removed
  // device had set the code too.
  await save(phone.body.token, {}); // under a password that nobody else knows
  const sound = { updatedAt: expect.any(Number), size: 12 };
  expect(await shown()).toEqual(sound);
  ({ token } = (await ada.request('POST', '/api/me/devices/remove', { deviceId: 'phone' }, token)).body);
  // The mark appears with the removal although the vault itself has not changed, neither in size
  // nor in any other field. It goes as soon as a device that is still listed deposits its own
  // contents.
  expect(await shown()).toEqual({ ...sound, isFromRemoved: true });
  await save(token, {}); // under the code that the owner has on paper
  expect(await shown()).toEqual(sound);
});

test('a report counts only as signed by its reporter', async () => {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  const message = { id: 'm_1', senderId: bob.id, ts: 1, kind: 'text', text: 'hey' };
  const chat = { id: 'dm_x', type: 'direct', groupId: null };
  const report = {
    v: 1,
    reportId: uuid(),
    createdAt: 1,
    reporter: ada.id,
    reason: 'spam',
    comment: '',
    chat,
    message,
    context: [],
  };
  const payload = JSON.stringify(report);
  const signature = await sign(ada.keys.sign.private, payload);
  const post = (fields: object) => ada.request('POST', '/api/report', { payload, signature, ...fields });
  expect((await post({})).status).toBe(200);
  // The signature covers the text as it was sent and not its meaning: one space at the end leaves
  // the JSON the same and still breaks it. The payload must therefore never be parsed and written
  // anew before the check.
  expect(error(await post({ payload: `${payload} ` }))).toBe('403 invalid_signature');
  // The signature does not fit this payload either, yet the refusal names the report. The shape is
  // thus checked first, and an id with a path in it goes no further.
  expect(error(await post({ payload: JSON.stringify({ ...report, reportId: '../1' }) }))).toBe('400 invalid_report');
});

describe('passkeys', () => {
  const hash = (data: Buffer | string) => createHash('sha256').update(data).digest();
  const uint16 = (value: number) => Buffer.from([value >> 8, value & 255]);
  // The length is written into a single byte, so this works for up to 255 bytes. The two
  // coordinates passed in have 32 each.
  const byteText = (data: Buffer) => Buffer.concat([Buffer.from([0x58, data.length]), data]);

  /** What an authenticator answers, made by hand. */
  function authenticator(rp: string) {
    // Each call makes a new key pair and a new id, so two authenticators for the same host are
    // strangers to one another. The tests use that to present a foreign passkey.
    const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    const { x = '', y = '' } = publicKey.export({ format: 'jwk' });
    const id = randomBytes(32);
    const client = (type: string, challenge: string) =>
      Buffer.from(JSON.stringify({ type, challenge, origin: `http://${rp}:5173` }));
    return {
      id: b64(id),
      create(challenge: string) {
        const [kx, ky] = [x, y].map(part => byteText(Buffer.from(part, 'base64url')));
        const key = Buffer.concat([Buffer.from('a5010203262001', 'hex'), Buffer.from([0x21]), kx!, Buffer.from([0x22]), ky!]);
        const head = [hash(rp), Buffer.from([0x45, 0, 0, 0, 0]), Buffer.alloc(16), uint16(id.length), id, key];
        // Comes to 164 bytes: 32 + 5 + 16 + 2 + 32 for the parts before the key and 77 for the
        // key. The length is written below as one byte, so a much longer id would need another
        // form there.
        const authData = Buffer.concat(head);
        const attestation = [
          Buffer.from('a363666d74646e6f6e656761747453746d74a068617574684461746158', 'hex'),
          Buffer.from([authData.length]),
        ];
        return {
          challenge,
          clientDataJSON: b64(client('webauthn.create', challenge)),
          attestationObject: b64(Buffer.concat([...attestation, authData])),
        };
      },
      get(challenge: string, flags = 5) {
        const authData = Buffer.concat([hash(rp), Buffer.from([flags, 0, 0, 0, 0])]);
        const clientData = client('webauthn.get', challenge);
        // Signed are the authenticator's data and the digest of the client's data, as WebAuthn
        // prescribes. Flags, host and challenge are covered, so none of them can be changed
        // afterwards without the signature failing.
        const signature = signBytes('sha256', Buffer.concat([authData, hash(clientData)]), privateKey);
        return {
          challenge,
          credentialId: b64(id),
          clientDataJSON: b64(clientData),
          authenticatorData: b64(authData),
          signature: b64(signature),
        };
      },
    };
  }

  test('sign an account in, with its keys, when everything about the signature is right', async () => {
    const ada = await Person.create(server);
    const post = (path: string, body: object) => ada.request('POST', `/api/passkey${path}`, body);
    const key = authenticator('localhost');
    const { challenge, rpId, user } = (await post('/register/challenge', {})).body;
    expect([rpId, user.displayName]).toEqual(['localhost', 'Camille']);
    const enrolled = await post('/register', { ...key.create(challenge), label: 'Phone', wrap: { data: 'sealed' } });
    // The list only says that there is a wrap. The wrap itself is handed out after a successful
    // signature, together with the token.
    expect(enrolled.body.passkeys).toMatchObject([{ id: key.id, label: 'Phone', wrap: true }]);

    const ask = async () => (await post('/assert/challenge', {})).body.challenge;
    const signedIn = await post('/assert', key.get(await ask()));
    expect(signedIn.body).toMatchObject({ id: ada.id, passkey: { wrap: { data: 'sealed' } } });
    expect((await ada.request('GET', '/api/me', undefined, signedIn.body.token)).status).toBe(200);

    // Kept so that the identical answer can be sent twice. The signature stays right; it is the
    // challenge that is used up by the first time.
    const used = key.get(await ask());
    await post('/assert', used);
    expect(error(await post('/assert', used))).toBe('400 passkey_invalid_challenge');
    // Three ways to fail, each different. Flags of 1 instead of 5 are refused although the
    // signature over them is right; an authenticator that was never registered is unknown; and a
    // signature by a foreign key under a registered id is forbidden.
    expect(error(await post('/assert', key.get(await ask(), 1)))).toBe('400 passkey_invalid');
    expect(error(await post('/assert', authenticator('localhost').get(await ask())))).toBe('404 passkey_unknown');
    expect(error(await post('/assert', { ...authenticator('localhost').get(await ask()), credentialId: key.id }))).toBe(
      '403 passkey_invalid',
    );
  });
});

test('files: compressed, revalidated, protected; a missing one is a 404 and no path leads out', async () => {
  // `fetch` would tidy the path and ask past every cache.
  const get = (path: string, headers = {}) =>
    new Promise<IncomingMessage>(resolve => request({ port: server.port, path, headers }, resolve).end());
  const page = await get('/', { 'accept-encoding': 'gzip' });
  expect(page.headers['content-security-policy']).toMatch(/default-src 'self'.*frame-ancestors 'none'/);
  expect(page.headers['permissions-policy']).toContain('microphone=(self)');
  // Starts with the tag of the gzip form. The loop adds those of br, gzip and identity, of which
  // gzip is there already, so exactly three remain if every form has a tag of its own.
  const copies = new Set([page.headers.etag]);
  for (const [accepted, encoding] of [
    ['gzip, deflate, br', 'br'],
    ['gzip', 'gzip'],
    ['identity', undefined],
  ]) {
    const { headers } = await get('/', { 'accept-encoding': accepted });
    expect(headers).toMatchObject({ 'content-type': 'text/html; charset=utf-8', vary: 'accept-encoding' });
    expect(headers['content-encoding']).toBe(encoding);
    copies.add(headers.etag);
    const again = await get('/', { 'accept-encoding': accepted, 'if-none-match': headers.etag });
    expect(again.statusCode).toBe(304);
  }
  expect(copies.size, 'no cache takes one form for another').toBe(3);
  for (const path of ['/nowhere', '/api/nowhere']) expect((await get(path)).statusCode).toBe(404);
  expect((await get('/../package.json')).statusCode).toBeGreaterThanOrEqual(400);
  expect((await get('/..%2fpackage.json')).statusCode).toBeGreaterThanOrEqual(400);
});

test('half a certificate is no reason to speak in clear, and the data is for its owner alone, in an older folder too', () => {
  // The error has to name the setting that is missing and not the one that was given, as that is
  // what the operator must add.
  expect(() => readSettings({ KELVO_TLS_KEY: 'key.pem' })).toThrow('KELVO_TLS_CERT');
  const [made, found] = [join(server.data, 'new'), join(server.data, 'old')];
  mkdirSync(found);
  writeFileSync(join(found, 'kelva.db'), '', { mode: 0o644 });
  for (const folder of [made, found]) new Database(folder).close();
  // The mask takes the permissions of the group and of everybody else, and none may be left. The
  // older file was created with 0644, of which 044 would remain, so opening the database must
  // tighten what is already there. The umask may narrow rights but never widens them.
  expect(statSync(made).mode & 0o077).toBe(0);
  expect(statSync(join(found, 'kelva.db')).mode & 0o077).toBe(0);
});

test('a server by invitation asks for the code, and finds everything again after a restart', async () => {
  const own = await TestServer.start({ KELVA_INVITES: 'alpha, beta' });
  try {
    await expect(Person.create(own)).rejects.toThrow('invite_required');
    const ada = await Person.create(own, 'Ada', { inviteCode: 'beta' });
    expect((await ada.request('GET', '/api/config', undefined, '')).body).toMatchObject({ registration: 'invite' });
    // Killed and not stopped, so what is found again must have been written before and cannot be
    // owed to an orderly shutdown.
    await own.kill();
    await own.start();
    expect((await ada.request('GET', '/api/me')).body.name).toBe('Ada');
    expect((await ada.signUp()).body.id).toBe(ada.id);
  } finally {
    await own.stop();
  }
});

test.each(['before', 'after'])(
  'a file of the version %s this one works, and a deleted account leaves no row in any of its tables',
  async side => {
    const own = await TestServer.start();
    // The file is open here while the server writes to it, so a statement that meets a lock waits
    // for up to five seconds instead of failing at once.
    const open = () => new Libsql(join(own.data, 'kelva.db'), { timeout: 5000 });
    const tables = (file: Libsql.Database) =>
      file.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'").all() as {
        name: string;
      }[];
    const columns = (file: Libsql.Database, table: string) =>
      file.prepare(`PRAGMA table_info(${table})`).all() as { name: string; type: string }[];
    try {
      await own.kill();
      // The two companions of the database have to go with it: a log left over from the old file
      // must not be applied to the new one. The server is killed first because it has all three
      // open.
      for (const end of ['', '-wal', '-shm']) rmSync(join(own.data, `kelva.db${end}`), { force: true });
      new Database(own.data, side === 'before' ? [] : undefined).close();
      const file = open();
      if (side === 'after') {
        // Imitates a database from the future: an extra column in every table, a table that this
        // version does not know, and a version number far ahead. The server has to start with it
        // and write to it, so its statements cannot rely on the number of columns.
        for (const { name } of tables(file)) file.exec(`ALTER TABLE ${name} ADD COLUMN later TEXT`);
        file.exec('CREATE TABLE pets (account TEXT NOT NULL, name TEXT NOT NULL); PRAGMA user_version = 1000');
      }
      await own.start();

      const [ada, bob] = [await Person.create(own), await Person.create(own)];
      const device = await ada.connect();
      await bob.request('POST', '/api/relay', { envelope: bob.envelope(ada.id, 'hello', 'contact-request') });
      const id = randomBytes(16).toString('hex');
      const asked: [string, string, object][] = [
        ['POST', '/api/contacts', { id: bob.id, action: 'accept' }],
        ['POST', '/api/block', { id: bob.id, blocked: true }],
        ['PUT', '/api/vault', { blob: { data: 'sealed' }, recoveryHash: ada.id }],
        ['POST', '/api/blobs', { id, taille: 1, nbBlocs: 1 }],
      ];
      // The path is passed as the message, so that a failure tells which of the four requests it
      // was.
      for (const [method, path, body] of asked) expect((await ada.request(method, path, body)).status, path).toBe(200);
      expect((await ada.request('GET', '/api/me/devices')).body.devices).toHaveLength(1);
      await device.close();

      // Asked of the database itself after the start, so tables that the server has added are
      // included, and in the second case the unknown one too. A new table with an account column
      // is covered without anybody having to enter it here.
      const owned = tables(file).filter(({ name }) => columns(file, name).some(column => column.name === 'account'));
      for (const { name: table } of owned) {
        // Gives Ada at least one row in every such table, even where the requests above left none;
        // an empty table would prove nothing about the deletion. Her id goes into the account
        // column, 1 into whole numbers and a unique text into the rest, and an existing row that
        // collides is replaced.
        const row = columns(file, table).map(({ name, type }) =>
          name === 'account' ? ada.id : type === 'INTEGER' ? 1 : `${id} ${name}`,
        );
        file.prepare(`INSERT OR REPLACE INTO ${table} VALUES (${row.map(() => '?')})`).run(...row);
      }
      expect((await ada.request('POST', '/api/account/delete', { confirm: ada.id })).status).toBe(200);
      const left = owned.filter(({ name }) => file.prepare(`SELECT 1 FROM ${name} WHERE account = ?`).get(ada.id));
      expect(left).toEqual([]);
      // The files of the deposits may vanish a little later than the rows, so the folder is asked
      // until it is empty.
      await expect.poll(() => readdirSync(join(own.data, 'blobs'))).toEqual([]);
      file.close();
    } finally {
      await own.stop();
    }
  },
);
