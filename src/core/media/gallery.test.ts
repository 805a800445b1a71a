/*
 * Checks how links are pulled out of message texts, freed of the punctuation around them and
 * quoted with their neighbouring words, and how a gallery is then narrowed. The last test passes
 * what collecterLiens returns straight to filtrerGalerie, so both must agree on the shape of a
 * link.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import { filtrerGalerie } from './filtres-galerie.ts';
import { collecterLiens, extraireLiens, extraitLien } from './gallery-links.ts';

// In the second row two brackets close and one opens, so just one is cut. In the third both links
// parse to the same address, and the first spelling stays. The hundred repeats in the sixth use up
// the finds that are looked at, so b.fr is not reached.
test.each([
  ['Voir https://a.fr/x. Puis (https://b.fr/y).', ['https://a.fr/x', 'https://b.fr/y']],
  ['https://fr.example/wiki/Lune_(astre)) « https://c.fr »', ['https://fr.example/wiki/Lune_(astre)', 'https://c.fr']],
  ['https://A.fr et https://a.fr/', ['https://A.fr']],
  ['xhttps://a.fr moi@https://b.fr www.c.fr https:// http://[', []],
  [Array.from({ length: 6 }, (_, i) => `https://${i}.fr`).join(' '), [0, 1, 2, 3, 4].map(i => `https://${i}.fr`)],
  [`${'https://a.fr '.repeat(100)}https://b.fr`, ['https://a.fr']],
  [null, []],
])('links of %j', (text, links) => {
  expect(extraireLiens(text)).toEqual(links);
});

test('a link of brackets or marks without end is cleaned in one pass', () => {
  // A pass for each would take minutes
  for (const end of [')'.repeat(200_000), '!'.repeat(200_000), '!)'.repeat(100_000), `${'!'.repeat(200_000)}a`]) {
    expect(extraireLiens(`https://a.fr/${end}`)).toHaveLength(1);
  }
});

test('the words around a link', () => {
  const text = `${'a'.repeat(30)} https://a.fr ${'b'.repeat(100)}`;
  // The link begins at 31 and 24 characters are kept before it: 23 letters and the space. The 56
  // after it are a space and 55 letters.
  expect(extraitLien(text, 'https://a.fr')).toBe(`…${'a'.repeat(23)} https://a.fr ${'b'.repeat(55)}…`);
});

const message = (id: string, fields: Partial<Message>) => ({ id, ts: 1000, senderId: 'ana', text: '', ...fields }) as Message;

test('a link stands once, with the newest message; a gallery is narrowed by name, sender and time', () => {
  const all = [message('2', { text: 'https://a.fr/ encore' }), message('1', { text: 'Été : https://a.fr' })];
  const links = collecterLiens(all);
  // The first message in the list wins, so the newest does only because the list starts with it.
  expect(links.map(link => link.message.id)).toEqual(['2']);
  expect(filtrerGalerie(links, { type: 'liens', recherche: 'ENCORE' })).toHaveLength(1);

  const day = 86_400_000;
  const files = [
    message('a', { ts: 10 * day, attachment: { name: 'Été.pdf' } as never }),
    message('b', { ts: 3 * day, senderId: 'bo' as never, attachment: { name: 'plan.pdf' } as never }),
  ];
  const ids = (filters: object) =>
    filtrerGalerie(files, { type: 'documents', maintenant: 10 * day, ...filters }).map(({ id }) => id);
  // Seven days back from day 10 is day 3, exactly when the second file was sent: the limit itself
  // still counts. A period of 0 sets no limit.
  expect([ids({ recherche: ' ete' }), ids({ expediteur: 'bo' }), ids({ periode: '7' }), ids({ periode: '0' })]).toEqual([
    ['a'],
    ['b'],
    ['a', 'b'],
    ['a', 'b'],
  ]);
});
