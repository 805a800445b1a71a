/*
 * Checks the recap of missed messages: whom and what it counts, what it names, and whether it is
 * worth showing. `recap` builds it for the user `ana`, with the whole thread unread unless a
 * number is given; `recapInteressant` then judges the result.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import { construireRecap, recapInteressant } from './recap.ts';

const say = (fields: Partial<Message> = {}) => ({ kind: 'text', text: 'a', senderId: 'ben', ...fields }) as Message;
const recap = (messages: Message[], unread: number = messages.length) => construireRecap({ messages, moi: 'ana', unread });

test('only what was missed counts, without the notes of the application', () => {
  const thread = [say(), say({ system: true }), say({ senderId: 'cleo' }), say({ senderId: 'cleo' }), say()];
  // The last four are unread, the application's note among them: it counts in `nonLus` but not in
  // `total`.
  expect(recap(thread, 4)).toMatchObject({
    total: 3,
    nonLus: 4,
    parAuteur: [
      { id: 'cleo', n: 2 },
      { id: 'ben', n: 1 },
    ],
  });
  // More unread than there are messages comes down to the thread's five.
  expect(recap(thread, 99)).toMatchObject({ total: 4, nonLus: 5, parAuteur: [{ id: 'ben' }, { id: 'cleo' }] });
  const many = Array.from({ length: 30 }, () => say());
  // Without a usable number the recap still covers messages, 20 of the 30, while `nonLus` stays 0.
  for (const unread of [0, -3, Number.NaN]) expect(recap(many, unread)).toMatchObject({ total: 20, nonLus: 0 });
});

test('of dates, polls and announcements the last ones are named', () => {
  const thread = [1, 2, 3, 4, 5, 6, 7].flatMap(n => [
    say({ kind: 'echeance', echeance: { titre: `D${n}`, quand: n } as Message['echeance'] }),
    say({ kind: 'sondage', id: `s${n}`, sondage: { question: `Q${n}`, options: [{}, {}] } as unknown as Message['sondage'] }),
    say({ kind: 'annonce', text: `${n}`.repeat(119) + '🎉🎉' }),
  ]);
  // Five dates, five polls and three announcements are kept from seven of each, oldest first. An
  // announcement's text ends before the emoji rather than in the middle of one: 119 digits, then
  // nothing.
  const { echeances, sondages, annonces } = recap(thread);
  expect(echeances.map(({ titre }) => titre)).toEqual(['D3', 'D4', 'D5', 'D6', 'D7']);
  expect([sondages.length, sondages[0]]).toEqual([5, { id: 's3', question: 'Q3', options: 2 }]);
  expect(annonces).toEqual([5, 6, 7].map(n => ({ texte: `${n}`.repeat(119), senderId: 'ben' })));
});

// Calls don't add up with texts: two of each are not enough, five texts are. A single mention of
// `ana`, a file or an announcement is enough by itself.
test.each<[string, Message[], boolean]>([
  ['four texts and calls', [say(), say(), say({ kind: 'call' }), say({ kind: 'call' })], false],
  ['five texts', Array.from({ length: 5 }, () => say()), true],
  ['a mention, however the id is written', [say({ mentions: [{ id: 'ANA', nom: 'Ana' }] })], true],
  ['somebody else’s mention', [say({ mentions: [{ id: 'cleo', nom: 'Cléo' }] })], false],
  ['a file', [say({ kind: 'file', attachment: { id: 'att_1' } as Message['attachment'] })], true],
  ['an announcement', [say({ kind: 'annonce' })], true],
])('%s: worth a recap or not', (_what, thread, isWorthIt) => expect(recapInteressant(recap(thread))).toBe(isWorthIt));
