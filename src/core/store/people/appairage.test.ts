/*
 * Plays both sides of a pairing, the device that shows or scans a code and the one that receives
 * the archive, against a server whose answers are scripted. Time is moved by hand, so expiry can
 * be tested without waiting. The cases follow a transfer from joining through waiting to deposit
 * or refusal, and check which requests go out, in which order, and what the person is told when it
 * ends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newPairingSecret, sealWithPairingSecret } from '../../transport/crypto.ts';
import { newPairingKeys, newShownSecret } from '../../transport/pairing-keys.ts';
import { App } from '../store.ts';

/**
 * A secret of the plain kind. It is accepted where the receiving device shows it itself, but
 * refused as `version_ancienne` when scanned from another screen, unlike those from
 * newShownSecret.
 */
const SECRET = newPairingSecret();
const MINUTE = 60_000;
/** A server whose clock is hours behind. */
const SERVER_END = 1_000_000;

beforeEach(() => {
  // Just Date is replaced. Real timers go on running, which the test with the held request needs
  // for its pause of 50 ms.
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** A new device whose server gives these answers to its requests for the archive, the last one again and again, `pace` apart. */
function device(pace: number, ...answers: (object | Error)[]) {
  const app = new App();
  const api = vi.spyOn(app._net(), 'api').mockImplementation(async path => {
    // Joining takes no time and uses up none of the scripted answers, so these belong to the
    // requests that follow.
    if (path.endsWith('/join')) return { expireAt: SERVER_END };
    vi.setSystemTime(Date.now() + pace);
    // The last answer is never removed, so a device that keeps asking always gets one, and its own
    // clock has to end the loop.
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!;
    if (answer instanceof Error) throw answer;
    return answer;
  });
  return { app, api };
}

// The server's end lies in 1970 by this device's clock, so a direct comparison would end each
// pairing at once. In the last case the answers come a minute apart: one consent, five deposits
// that bring no archive, then the refusal on the seventh request. Without the seven minutes that
// the consent adds, the transfer could expire before that refusal is heard.
test.each<[string, number, (object | Error)[], string]>([
  ['never sent', MINUTE, [{ etat: 'attente', expireAt: SERVER_END }], 'appairage expiré sans transfert'],
  ['cut off', 2 * MINUTE, [new Error('serveur injoignable'), { etat: 'attente' }], 'appairage interrompu : serveur injoignable'],
  ['lost', 1, [{ etat: 'inconnu' }], 'appairage inconnu ou expiré'],
  // The consent gives it seven more minutes
  [
    'cancelled late',
    MINUTE,
    [{ etat: 'autorise', expireAt: SERVER_END + 7 * MINUTE }, ...Array(5).fill({ etat: 'depose' }), { etat: 'refuse' }],
    'appairage annulé sur l’autre appareil',
  ],
])('a transfer that is %s ends by this device’s own clock, and says why', async (_, pace, answers, text) => {
  await expect(device(pace, ...answers).app.joinPairing(SECRET)).rejects.toThrow(text);
});

test('a device whose line dies on the answer joins once more as the same one, and one whose code is known to others says so', async () => {
  const { app, api } = device(1, { etat: 'refuse', partage: true });
  // Takes precedence over the scripted implementation for one call, the first join, whose answer
  // is thereby lost. The server may have registered the device already, so the second attempt must
  // not look like a different one.
  api.mockRejectedValueOnce(Object.assign(new Error('serveur injoignable'), { offline: true }));
  await expect(app.joinPairing(SECRET)).rejects.toMatchObject({ code: 'code_partage' });
  expect(api.mock.calls.map(([path]) => path.split('/').at(-1))).toEqual(['join', 'join', 'wait']);
  // All three requests carry one and the same ticket, which is what lets the server recognise the
  // device. Its 43 characters are the length of 32 bytes in unpadded base64url.
  const tickets = api.mock.calls.map(([, request]) => (request!.body as { ticket: string }).ticket);
  expect(new Set(tickets)).toEqual(new Set([expect.stringMatching(/^[\w-]{43}$/)]));
});

test('who scans a code while the line dies on the answer goes on with the same key', async () => {
  const app = new App();
  const api = vi.spyOn(app._net(), 'api').mockResolvedValue({ expireAt: SERVER_END });
  api.mockRejectedValueOnce(Object.assign(new Error('serveur injoignable'), { offline: true }));
  await app.startPairingWithSecret(await newShownSecret(await newPairingKeys()));
  // The repeated request must equal the lost one in full, key included: with a new key, the device
  // that showed the code would be left with one that no longer fits.
  const [lost, heard] = api.mock.calls;
  expect(heard).toEqual(lost);
});

test('who has typed the digits while the line was dead for a minute is heard once it is back', async () => {
  const app = new App();
  const [keys, { publicKey }] = await Promise.all([newPairingKeys(), newPairingKeys()]);
  let joins = 0;
  // The first join fails a minute later, while the wait already brings the other device's key. The
  // refusal is sent only after a second join, so the expected error proves that joining was tried
  // again.
  vi.spyOn(app._net(), 'api').mockImplementation(async path => {
    if (path.endsWith('/join')) {
      joins += 1;
      if (joins > 1) return {};
      vi.setSystemTime(Date.now() + MINUTE);
      throw Object.assign(new Error('serveur injoignable'), { offline: true });
    }
    // A real pause, so that the join running alongside gets its turn, while the clock jumps a
    // whole second per request.
    await new Promise(resolve => setTimeout(resolve, 50));
    vi.setSystemTime(Date.now() + 1000);
    return joins > 1 ? { etat: 'refuse' } : { etat: 'attente', key: publicKey };
  });
  await expect(app.receivePairing(await newShownSecret(keys), { keys })).rejects.toThrow('annulé sur l’autre appareil');
});

test('whoever gives up while a request is held gets nothing that it brings', async () => {
  let hasGivenUp = false;
  const { app, api } = device(1, { etat: 'inconnu' });
  api.mockImplementation(async () => {
    // Set while the request is under way, so the deposit arrives after the person has given up. It
    // must be dropped, and the server is told with `lie: false` that no device was linked.
    hasGivenUp = true;
    return { etat: 'depose', blob: {} };
  });
  await expect(app.receivePairing(SECRET, { doitArreter: () => hasGivenUp })).rejects.toThrow('appairage annulé');
  expect(api.mock.calls.map(([path]) => path.split('/').at(-1))).toEqual(['wait', 'finish']);
  expect(api.mock.lastCall![1]!.body).toMatchObject({ lie: false });
  // A malformed secret is refused before any request, so the count stays at the two calls made
  // above.
  await expect(app.receivePairing('trop-court')).rejects.toThrow('secret d’appairage invalide');
  expect(api).toHaveBeenCalledTimes(2);
});

test('an archive above 64 MiB is refused before it is sent', async () => {
  const app = new App();
  Object.assign(app, { me: { id: 'kl-AAAA-2222' } });
  const { publicKey } = await newPairingKeys();
  vi.spyOn(app._net(), 'api').mockResolvedValue({ etat: 'rejoint', key: publicKey });
  const { secret, code } = await app.startPairing();
  expect(await app.pairState(code)).toMatchObject({ chiffres: expect.stringMatching(/^\d{6}$/) });
  // Sealing lengthens the data by a third, as base64 does: 47 MiB become about 62.7 and pass,
  // while 48 become 64, and what is added around them takes the archive over the limit.
  const archive = (mebibytes: number) => ({ data: 'x'.repeat(mebibytes * 1024 ** 2) }) as never;
  const exported = vi.spyOn(app, 'exportHistory');
  exported.mockResolvedValue(archive(47));
  expect((await app.sealPairingArchive(secret)).data.length).toBeGreaterThan(62 * 1024 ** 2);
  exported.mockResolvedValue(archive(48));
  await expect(app.sealPairingArchive(secret)).rejects.toThrow('archive d’appairage trop volumineuse (64 Mo)');
});

test('an archive, a pairing or a consent that a proxy’s page answers has not reached the server', async () => {
  const app = new App();
  vi.spyOn(app._net(), 'api').mockResolvedValue(null);
  vi.spyOn(app._net(), 'brut').mockResolvedValue(new Response('<html>'));
  const steps = [() => app.startPairing(), () => app.authorizePairing('code'), () => app.depositPairing('code', {} as never)];
  // A page instead of an answer must count as being offline; otherwise the person would wait for a
  // transfer that the server knows nothing of.
  for (const step of steps) await expect(step()).rejects.toMatchObject({ offline: true });
});

test('a device of an earlier version, which anybody could pass for, gets and brings nothing where a code is shown to it', async () => {
  const old = { code: 'version_ancienne' };
  // Neither answer contains a key, which is how a device of the earlier version shows. The keys
  // are what ties both sides to the code on the screen, so nothing is exchanged without them.
  const { app } = device(1, { etat: 'attente' }, { etat: 'autorise' });
  const keys = await newPairingKeys();
  await expect(app.receivePairing(await newShownSecret(keys), { keys })).rejects.toMatchObject(old);
  await expect(app.startPairingWithSecret(SECRET)).rejects.toMatchObject(old);
  const here = device(1, { etat: 'rejoint' }).app;
  const { code, secret } = await here.startPairing();
  // Asking for the state merely reports the old version; the refusal follows when the archive is
  // about to be sealed.
  expect(await here.pairState(code)).toMatchObject({ ancienne: true });
  Object.assign(here, { me: { id: 'kl-AAAA-2222' } });
  await expect(here.sealPairingArchive(secret)).rejects.toMatchObject(old);

  // What it shows itself is taken as before
  const blob = await sealWithPairingSecret(SECRET, { archive: {}, password: 'x' });
  const { app: fresh } = device(1, { etat: 'depose', blob });
  // Replaced because the sealed archive is empty. What is checked is that a deposit under the
  // plain secret is opened and handed on, and that the result of the import comes back.
  vi.spyOn(fresh, 'importHistory').mockResolvedValue({ messages: 3 } as never);
  expect(await fresh.joinPairing(SECRET)).toMatchObject({ messages: 3 });
});
