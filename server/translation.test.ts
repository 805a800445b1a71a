import { afterAll, beforeAll, expect, test } from 'vitest';
import { Person } from '../tests/support/person.ts';
import { TestServer } from '../tests/support/server.ts';
import { TranslationService } from '../tests/support/translation-service.ts';
import { readSettings } from './settings.ts';

let service: TranslationService;
let server: TestServer;
let ada: Person;
beforeAll(async () => {
  service = await TranslationService.start();
  server = await TestServer.start({ KELVA_TRANSLATE_URL: `${service.url}/`, KELVA_TRANSLATE_KEY: 'clé' });
  ada = await Person.create(server, 'Ada');
});
afterAll(async () => {
  await server?.stop();
  service?.close();
});

const wish = { texte: ' See you tomorrow\n', de: 'en', vers: 'fr' };
const ask = (fields: object = {}, person = ada) => person.request('POST', '/api/traduire', { ...wish, ...fields });

test('the service learns the text, the languages and its key, and nothing about who asks', async () => {
  expect((await ada.request('GET', '/api/traduire')).body).toEqual({ disponible: true, langues: ['fr', 'en'] });
  expect((await ada.request('GET', '/api/traduire', undefined, '')).status).toBe(401);
  expect(service.asked).toEqual([]);
  expect((await ask()).body).toEqual({ texte: 'See you tomorrow [fr]' });
  expect(service.asked.splice(0)).toEqual([
    { path: '/translate', q: 'See you tomorrow', source: 'en', target: 'fr', format: 'text', api_key: 'clé' },
  ]);
  expect(JSON.stringify(service.headers)).not.toMatch(/authorization|cookie|forwarded/i);
});

test('what is no text of one language for the other never leaves the server', async () => {
  for (const fields of [{ texte: ' ' }, { texte: 'x'.repeat(501) }, { texte: ['x'] }, { de: 'fr' }, { vers: 'de' }]) {
    expect(await ask(fields)).toMatchObject({ status: 400, body: { error: 'bad_request' } });
  }
  expect(service.asked).toEqual([]);
});

test('what the service does wrong is one refusal, and a text goes nowhere but to it', async () => {
  const elsewhere = await TranslationService.start();
  const moods = [
    { status: 500, body: { error: 'See you tomorrow' } },
    { status: 200, body: { translatedText: ' ' } },
    { status: 200, body: { translatedText: 'x'.repeat(20_000) } },
    { status: 307, location: `${elsewhere.url}/translate` },
    'silent',
  ] as const;
  const answers: Awaited<ReturnType<typeof ask>>[] = [];
  for (const mood of moods) {
    service.mood = mood;
    answers.push(await ask());
  }
  expect(service.asked.splice(0)).toHaveLength(moods.length);
  expect(answers.map(({ status, body }) => `${status} ${body.error}`)).toEqual(moods.map(() => '502 translation_failed'));
  expect(elsewhere.asked).toEqual([]);
  elsewhere.close();
  service.mood = 'willing';
});

test('an account has thirty translations a minute', async () => {
  const eve = await Person.create(server, 'Eve');
  const answers = await Promise.all(Array.from({ length: 31 }, () => ask({}, eve)));
  expect(answers.filter(({ status }) => status === 200)).toHaveLength(30);
  expect(answers.find(({ status }) => status !== 200)).toMatchObject({ status: 429, body: { error: 'rate_limited' } });
});

test('without a service nothing is offered; an address that is none stops the start, and is not repeated', async () => {
  const own = await TestServer.start();
  try {
    const bo = await Person.create(own, 'Bo');
    expect((await bo.request('GET', '/api/traduire')).body).toEqual({ disponible: false, langues: [] });
    expect(await ask({}, bo)).toMatchObject({ status: 501, body: { error: 'translation_absent' } });
  } finally {
    await own.stop();
  }
  for (const address of ['ftp://secret', 'secret', 'http://ada:secret@example.org']) {
    expect(() => readSettings({ KELVA_TRANSLATE_URL: address })).toThrow(/^KELVA_TRANSLATE_URL (?!.*secret)/);
  }
});
