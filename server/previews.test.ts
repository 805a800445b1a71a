import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Person } from '../tests/support/person.ts';
import { TestServer } from '../tests/support/server.ts';
import { Previews } from './previews.ts';

const PAGES: Record<string, (answer: ServerResponse) => void> = {
  '/': answer =>
    answer.setHeader('content-type', 'text/html; charset=iso-8859-1').end(
      Buffer.from(
        `<title>Caf\xe9 &amp;\n bar</title><meta property="og:site_name" content="Your Bank">
         <meta name=description content="${'long '.repeat(100)}"></head><title>late</title>`,
        'latin1',
      ),
    ),
  '/turned': answer => answer.setHeader('content-type', 'text/html').end('<title>\u202ecod.exe\u0007 \u2066x</title>'),
  '/moved': answer => answer.writeHead(302, { location: '/' }).end(),
  '/inside': answer => answer.writeHead(302, { location: 'http://inside.test/' }).end(),
  '/round': answer => answer.writeHead(302, { location: '/round' }).end(),
  '/file': answer => answer.setHeader('content-type', 'application/pdf').end('<title>x</title>'),
  '/missing': answer => answer.writeHead(404, { 'content-type': 'text/html' }).end('<title>Not found</title>'),
  '/unnamed': answer => answer.setHeader('content-type', 'text/html').end('<p>x'),
  '/endless': answer => void answer.setHeader('content-type', 'text/html').write('<title>x</title>'),
};

const visits: IncomingMessage[] = [];
const site = createServer((request, answer) => {
  visits.push(request);
  PAGES[request.url ?? '']?.(answer);
});
beforeAll(() => new Promise<void>(resolve => site.listen(0, resolve)));
afterAll(() => {
  site.closeAllConnections();
  site.close();
});

/** `site.test` is the one place that may be visited; every other name leads elsewhere on this machine, where the site answers too. */
const previews = (addressOf = (host: string) => (host.endsWith('site.test') ? '127.0.0.1' : '127.0.0.2')) =>
  new Previews({
    address: '127.0.0.1',
    port: (site.address() as AddressInfo).port,
    lookup: (host, { all }, answer) => {
      const address = addressOf(host);
      if (all) answer(null, [{ address, family: 4 }]);
      else answer(null, address, 4);
    },
  });

test('says what a page calls itself, under the name that was asked for', async () => {
  const own = previews();
  const home = { titre: 'Café & bar', description: 'long '.repeat(60).trim(), domaine: 'site.test' };
  expect(await own.of('http://www.site.test/#secret', 'a')).toEqual(home);
  expect(visits.at(-1)?.url).toBe('/');
  expect(await own.of('http://site.test/moved', 'a')).toEqual(home);
  expect(await own.of('http://site.test/turned', 'a')).toEqual({ titre: 'cod.exe x', domaine: 'site.test' });
  for (const path of ['round', 'file', 'missing', 'nowhere:']) expect(await own.of(`http://site.test/${path}`, 'a')).toEqual({});
});

test('a link in a large group is one visit; a page that never ends is given up', async () => {
  const own = previews();
  const before = visits.length;
  const answers = await Promise.all(Array.from({ length: 500 }, (_, index) => own.of('http://site.test/', `member ${index}`)));
  expect(new Set(answers.map(({ titre }) => titre))).toEqual(new Set(['Café & bar']));
  expect(visits.length).toBe(before + 1);

  const tooLate = new Promise(resolve => setTimeout(resolve, 20_000, 'too late'));
  expect(await Promise.race([own.of('http://site.test/endless', 'a'), tooLate])).toEqual({});
});

test.each([
  { path: '', visitsMade: 1 },
  { path: 'unnamed', visitsMade: 2 },
])('what "/$path" says is asked again after minutes only where it said nothing', async ({ path, visitsMade }) => {
  const own = previews();
  const before = visits.length;
  await own.of(`http://site.test/${path}`, 'a');
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 120_000);
  await own.of(`http://site.test/${path}`, 'a');
  vi.restoreAllMocks();
  expect(visits.length - before).toBe(visitsMade);
});

test('reaches no machine of its own network, by number, name, redirect or a name that changes its answer', async () => {
  let asked = 0;
  const changing = previews(host => (host === 'inside.test' || asked++ ? '127.0.0.2' : '127.0.0.1'));
  expect(await changing.of('http://first.test/inside', 'a')).toEqual({});
  expect(await changing.of('http://first.test/', 'a')).toEqual({});
  expect(visits.at(-1)?.url).toBe('/inside');

  const before = visits.length;
  const hosts = [
    '127.0.0.2',
    '2130706434',
    '0x7f.2',
    '0177.0.0.2',
    '0',
    '[::1]',
    '[::ffff:127.0.0.1]',
    '[::]',
    'localhost',
    'inside.test',
  ];
  for (const host of hosts) expect(await previews().of(`http://${host}/`, 'a')).toEqual({});
  const { port } = site.address() as AddressInfo;
  for (const address of [
    `http://site.test:${port}/`,
    'http://me:word@site.test/',
    'ftp://site.test/',
    `http://site.test/${'x'.repeat(2048)}`,
  ]) {
    expect(await previews().of(address, 'a')).toEqual({});
  }
  expect(visits.length).toBe(before);
});

test('accounts ask the server, which opens its own machine to none of them', async () => {
  const server = await TestServer.start();
  try {
    const ada = await Person.create(server);
    const ask = (url: unknown, token?: string) => ada.request('POST', '/api/lien-apercu', { url }, token);
    for (const url of ['http://localhost/', 'http://127.0.0.1/', 7])
      expect(await ask(url)).toMatchObject({ status: 200, body: {} });
    expect((await ask('http://localhost/', 'nobody')).status).toBe(401);
  } finally {
    await server.stop();
  }
});
