/*
 * Checks translation from the guess of a language to the choice between the device, its cache and
 * the server. The pure helpers are tested first, then whole requests through `ask`, with a mocked
 * server and a stubbed `Translator`. The cache and the consent are real entries of the local
 * database, so they are deleted before each test. Tests steer the server by changing `answers`,
 * which is read anew at each call.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { db } from '../transport/db.ts';
import type { Net } from '../transport/net.ts';
import {
  ajouterAuCache,
  CAPACITE_TTL,
  CLE_CACHE,
  CLE_CONSENTEMENT,
  cacheLire,
  devinerLangue,
  enregistrerConsentement,
  langueTraduction,
  oublierConsentement,
  traduire,
} from './traduction.ts';

test.each([
  ['Bonjour', 'fr'],
  ['the exam is today', 'en'],
  ['ok', ''],
  ['lol', ''],
  ['on y va', 'en'],
  ['Il a un cours', 'fr'],
  ["c'est", ''],
  ['c’est', 'fr'],
  ['Hello, ça va ?', 'fr'],
  ['oui yes', ''],
])('"%s" is guessed "%s"', (texte, langue) => expect(devinerLangue(texte)).toBe(langue));

test('what could be either is taken for the other language than the reader’s', () => {
  expect([langueTraduction('lol'), langueTraduction('lol', 'en'), langueTraduction('Bonjour', 'de')]).toEqual([
    { de: 'en', vers: 'fr' },
    { de: 'fr', vers: 'en' },
    null,
  ]);
});

test('the cache keeps the 500 written last, and drops what is none', () => {
  // One entry without a text and one with a worthless date. The 499 writes that follow make 500
  // with 'old', so it still fits, while 'broken' takes no room.
  let cache: unknown = { 'fr\0broken': { t: 5 }, 'fr\0old': { t: 'vieux', p: 'x', ts: 'x' } };
  for (let n = 1; n < 500; n++) cache = ajouterAuCache(cache, `text  ${n} `, 'fr', `texte ${n}`, 'locale', n);
  expect([cacheLire(cache, 'old', 'fr'), cacheLire(cache, 'broken', 'fr'), cacheLire(cache, 'text 1', 'en')]).toEqual([
    { texte: 'vieux', provenance: 'serveur' },
    null,
    null,
  ]);
  // One more than the cache holds: 'old' has to go, not 'text 1', whose date is a number.
  cache = ajouterAuCache(cache, 'text 500', 'fr', 'texte 500', 'locale', 500);
  expect(Object.keys(cache as object)).toHaveLength(500);
  expect([cacheLire(cache, 'old', 'fr'), cacheLire(cache, ' text\n1', 'fr')?.texte]).toEqual([null, 'texte 1']);
  expect(cacheLire([], 'text 1', 'fr')).toBeNull();
});

/** By each test the server's last answer has grown old. */
let clock = Date.now();
let server: ReturnType<typeof vi.fn<(path: string, request?: { body?: object }) => Promise<unknown>>>;
/**
 * Null makes the server unreachable: its call is rejected.
 */
let answers: { disponible: boolean; texte?: unknown } | null;

beforeEach(async () => {
  await db.kvDel(CLE_CACHE);
  await db.kvDel(CLE_CONSENTEMENT);
  vi.stubGlobal('Translator', undefined);
  clock += CAPACITE_TTL;
  // Only these three are faked, so that promises and other scheduling, on which the database may
  // depend, run on.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: clock });
  answers = { disponible: true, texte: ' À  demain ' };
  server = vi.fn(async () => answers ?? Promise.reject(new Error('serveur injoignable')));
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const ask = (texte = 'See you tomorrow', options = {}) =>
  traduire(texte, { application: { net: { api: server } as unknown as Net, token: 't' }, ...options });
/**
 * Asking whether the server can translate carries no body, so only requests that send a text are
 * counted.
 */
const posts = () => server.mock.calls.filter(([, request]) => request?.body);

test('no text leaves the device without a yes', async () => {
  expect(await ask()).toEqual({ ok: false, raison: 'consentement', de: 'en', vers: 'fr' });
  // The length and the language are judged before the consent, which is still lacking here.
  expect(await ask('x'.repeat(501))).toEqual({ ok: false, raison: 'limite' });
  expect(await ask('Bonjour')).toEqual({ ok: false, raison: 'memeLangue' });
  // The text 'true' is not the boolean, and must not pass for a yes.
  await db.kvSet(CLE_CONSENTEMENT, { accepte: 'true' });
  expect(await ask()).toMatchObject({ raison: 'consentement' });
  expect(server).not.toHaveBeenCalled();

  await enregistrerConsentement();
  const given = { ok: true, texte: 'À demain', de: 'en', vers: 'fr', provenance: 'serveur' };
  expect(await ask(' See you\ntomorrow')).toEqual(given);
  expect(posts().map(([, request]) => request!.body)).toEqual([{ texte: 'See you tomorrow', de: 'en', vers: 'fr' }]);
  // With the server out of reach and the consent withdrawn, only the cache can answer. It still
  // names the server as the source.
  answers = null;
  await oublierConsentement();
  expect(await ask()).toEqual(given); // kept on the device
});

test('a server that cannot translate is asked for no translation, one that was out of reach is asked again', async () => {
  await enregistrerConsentement();
  answers = null;
  expect(await ask()).toMatchObject({ raison: 'echec' });
  answers = { disponible: false };
  expect([await ask(), await ask()]).toMatchObject([{ raison: 'nonConfigure' }, { raison: 'nonConfigure' }]);
  // The failure is not remembered but the refusal is: one call for the first, one for the next two
  // requests together.
  expect([server.mock.calls.length, posts()]).toEqual([2, []]);
});

test('an empty translation is a failure; one of words that are to disappear is not kept', async () => {
  await enregistrerConsentement();
  answers = { disponible: true, texte: ' ' };
  expect(await ask()).toMatchObject({ raison: 'echec' });
  answers.texte = 'À demain';
  expect(await ask('See you tomorrow', { garder: false })).toMatchObject({ ok: true });
  expect(await db.kvGet(CLE_CACHE)).toBeNull();
  // Both write to the same cache entry; if each read it before the other had written, one
  // translation would be lost.
  await Promise.all([ask('one more'), ask('the other')]); // neither undoes what the other has kept
  expect(Object.keys((await db.kvGet(CLE_CACHE)) ?? {})).toHaveLength(2);
});

test('the device translates by itself where it can', async () => {
  const translate = vi.fn(async (text: string) => ` ${text}\n!`);
  vi.stubGlobal('Translator', { availability: async () => 'available', create: async () => ({ translate }) });
  // No consent was given in this test, and none is needed as the text stays on the device. Line
  // breaks in the result become spaces.
  expect(await ask()).toMatchObject({ ok: true, texte: 'See you tomorrow !', provenance: 'locale' });
  expect(server).not.toHaveBeenCalled();
});

test('a language model that does not come is not waited for; once there, it serves', async () => {
  // A placeholder until the promise below hands over its resolver, which lets the test decide when
  // the model arrives.
  let arrive = (_translator: object) => {};
  const model = new Promise<object>(resolve => {
    arrive = resolve;
  });
  const monitor = new EventTarget();
  const create = vi.fn((options: { monitor: (monitor: EventTarget) => void }) => {
    options.monitor(monitor);
    return model;
  });
  vi.stubGlobal('Translator', { availability: async () => 'downloadable', create });
  const first = ask();
  await eventually(() => expect(create).toHaveBeenCalledOnce());
  vi.advanceTimersByTime(4000);
  // Progress starts the wait afresh: 8 seconds have gone by after the next step, yet the request
  // is still open. It gives up once 5 seconds pass without news.
  monitor.dispatchEvent(new Event('downloadprogress'));
  vi.advanceTimersByTime(4000);
  // The database read yields null, so null wins the race only while the request is unsettled.
  expect(await Promise.race([first, db.kvGet('none')])).toBeNull(); // it goes on
  vi.advanceTimersByTime(1000);
  // The second request must not wait at all: the faked clock stands still, so a new timeout would
  // never fire. Both go on to the server's way and stop at the missing consent.
  expect([await first, await ask('the exam')]).toMatchObject([{ raison: 'consentement' }, { raison: 'consentement' }]);
  arrive({ translate: async () => 'local' });
  await model;
  expect([await ask(), await ask('the exam')]).toMatchObject([{ provenance: 'locale' }, { provenance: 'locale' }]);
  // All four requests share the one model, even those made after the first had given up on it.
  expect(create).toHaveBeenCalledOnce();
});
