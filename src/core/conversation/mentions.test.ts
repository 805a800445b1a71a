/*
 * Follows mentions from the text that cites members to the received list, the notification, the
 * unread mark and the pieces to be shown. The members below are shared by the tests and chosen to
 * collide: 'Nora' begins 'Nora Vidal', and the dots of 'J.R.' would match any character if they
 * were not escaped. Ids are compared without regard to case throughout.
 */
import { expect, test } from 'vitest';
import { doitNotifierMention, mentionNonLue, mentionsDepuisTexte, mentionsValide, segmentsMentions } from './mentions.ts';

const NORA = { id: 'kl-AAAA-AAAA', nom: 'Nora' };
const VIDAL = { id: 'kl-BBBB-BBBB', nom: 'Nora Vidal' };
const JR = { id: 'kl-CCCC-CCCC', nom: 'J.R.' };
const ELOI = { id: 'kl-DDDD-DDDD', nom: 'Éloi' };

test.each([
  ['(@Nora)', [NORA]],
  ['et @nora, enfin', [NORA]],
  ['a@Nora', []],
  ['@Noraly et @Nora_', []],
  ['@Nora Vidal', [VIDAL]],
  ['@Nora Vidal et @Nora', [VIDAL, NORA]],
  ['@j.r.', [JR]],
  ['@JxR.', []],
  ['@éloi !', [ELOI]],
  ['  ', []],
  [undefined, []],
])('%j cites %j', (text, cited) => expect(mentionsDepuisTexte(text, [NORA, VIDAL, JR, ELOI])).toEqual(cited));

// Names of equal length may share a place, which is why the twins are both cited; a strict
// comparison would drop the second.
test('of two members with one name both are cited, and neither by a longer name', () => {
  const twin = { id: 'kl-EEEE-EEEE', nom: 'nora' };
  expect(mentionsDepuisTexte('@Nora ?', [NORA, VIDAL, twin])).toEqual([NORA, twin]);
  expect(mentionsDepuisTexte('@Nora Vidal ?', [NORA, VIDAL, twin])).toEqual([VIDAL]);
});

test('a received list keeps 20 people, each once and under a name that can be shown', () => {
  const people = Array.from({ length: 25 }, (_, index) => ({ id: `kl-AAAA-AA${index + 10}`, nom: 'x'.repeat(100) }));
  // Unusable entries do not use up the limit, and people[0], given twice, counts once: 25 people
  // remain, of whom the first 20 are kept.
  const list = mentionsValide([null, 'Nora', { id: 'nora', nom: 'N' }, { ...NORA, nom: '  ' }, people[0], ...people]);
  expect(list).toEqual(people.slice(0, 20).map(({ id }) => ({ id, nom: 'x'.repeat(80) })));
  expect(mentionsValide([NORA, { ...NORA, id: 'KL-aaaa-aaaa' }])).toEqual([NORA]);
  expect(mentionsValide({ length: 1 })).toEqual([]);
});

test.each([
  ['by another device’s spelling of the id', {}, {}, true],
  ['in a muted conversation', { muted: true }, {}, false],
  ['on screen', {}, { visible: true, activeChatId: 'grp_1' }, false],
  ['in the open conversation of a hidden page', {}, { activeChatId: 'grp_1' }, true],
  ['as somebody else', {}, { moi: VIDAL.id }, false],
])('being cited %s', (_how, chat, seen, notifies) => {
  // `seen` is spread last, so a case can replace the default `moi`, which is Nora's id in the
  // other case.
  const message = { chatId: 'grp_1', mentions: [NORA] };
  expect(doitNotifierMention({ chat, message, moi: 'KL-AAAA-AAAA', ...seen })).toBe(notifies);
});

test('only an unread last message marks its conversation', () => {
  const lastMessage = { mentions: [NORA] } as any;
  expect(mentionNonLue({ unread: 1, lastMessage }, NORA.id)).toBe(true);
  expect(mentionNonLue({ unread: 0, lastMessage }, NORA.id)).toBe(false);
  expect(mentionNonLue({ unread: 1, lastMessage }, VIDAL.id)).toBe(false);
});

test.each([
  ['Salut @nora !', ['Salut ', NORA, ' !']],
  ['@J.R.@Nora', [JR, NORA]],
  ['@Noraly', ['@Noraly']],
  ['', ['']],
])('%j is cut at the names it cites', (text, expected) => {
  const segments = segmentsMentions(text, [NORA, JR]);
  expect(segments.map(({ texte, mention }) => mention ?? texte)).toEqual(expected);
  expect(segments.map(({ texte }) => texte).join('')).toBe(text);
});
