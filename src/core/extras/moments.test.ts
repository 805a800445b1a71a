/*
 * Checks which photos `momentsDe` picks from the conversations, in what order and how many. `feed`
 * fixes the time and reduces each result to its chat and message id, so one list shows choice,
 * order and origin together.
 */
import { expect, test } from 'vitest';
import { momentsDe } from './moments.ts';

const NOW = 1_800_000_000_000;
const JOUR = 86_400_000;
const photo = (id: string, ts = NOW, change: object = {}) => ({
  id,
  ts,
  kind: 'image',
  senderId: 'kl-A',
  attachment: { id: 'f' },
  ...change,
});
const feed = (conversations: unknown, options: object = {}) =>
  momentsDe(conversations, { maintenant: NOW, ...options }).map(({ message, chatId }) => `${chatId} ${message.id}`);

test('the photos of ninety days are there, newest first, each of them once', () => {
  // The window includes both ends: exactly 90 days old stays, 1 ms older or 1 ms ahead goes. `b`
  // stands before `a` to show that equal times are ordered by id.
  const messages = [
    photo('old', NOW - 90 * JOUR),
    photo('older', NOW - 90 * JOUR - 1),
    photo('future', NOW + 1),
    photo('b'),
    photo('a'),
    photo('deleted', NOW, { deleted: true }),
    photo('file', NOW, { kind: 'file' }),
    photo('lost', NOW, { attachment: null }),
    null,
  ];
  const damaged = {
    id: 'x',
    get messages() {
      throw new Error();
    },
  };
  // `a` is in both chats and stays with the first. `chatId` wins over `id`, hence "grp".
  expect(
    feed([damaged, null, { id: 'dm', messages }, { chatId: 'grp', id: 'no', messages: [photo('a'), photo('c', NOW - 1)] }]),
  ).toEqual(['dm a', 'dm b', 'grp c', 'dm old']);
  expect(feed('nothing')).toEqual([]);
});

test('a limit or a window that is none gives way to the usual one', () => {
  // Two days apart, photos 0 to 45 fall within 90 days: 46.
  const messages = Array.from({ length: 61 }, (_, n) => photo(`${n}`, NOW - n * 2 * JOUR));
  const count = (options: object) => feed([{ id: 'dm', messages }], options).length;
  expect([{}, { limite: 7.5 }, { limite: 3 }, { fenetreJours: -3 }, { fenetreJours: 2 }].map(count)).toEqual([46, 46, 3, 46, 2]);
  expect(feed([{ id: 'dm', messages: Array.from({ length: 61 }, (_, n) => photo(`${n}`)) }])).toHaveLength(60);
});
