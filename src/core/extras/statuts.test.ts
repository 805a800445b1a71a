/*
 * Checks how a status is accepted, listed and counted down, mostly against one fixed instant
 * instead of the running clock. One valid status is the base, and the cases spread their changes
 * over it, so that a changed field alone decides the outcome. Single statuses come first, then
 * message lists and several conversations. The last test walks through a whole remaining time and
 * holds the label and its next change against each other.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import {
  dernierStatutActif,
  libelleRestant,
  messageExpire,
  nouveauStatut,
  prochainLibelle,
  restantMs,
  STATUT_MARGE,
  statutsActifs,
  statutsActifsParConversation,
  statutsDe,
  statutValide,
} from './statuts.ts';
import type { Statut } from './types.ts';

const NOW = Date.UTC(2026, 10, 15);
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const VALID: Statut = { texte: 'Cours annulé', couleur: 'vert', duree: 86_400_000, expiresAt: NOW + DAY };

test.each<[string, object | null, boolean]>([
  ['holds until its end', { expiresAt: NOW + 1 }, true],
  ['has ended at its end', { expiresAt: NOW }, false],
  ['may come from a clock a week ahead', { expiresAt: NOW + DAY + STATUT_MARGE }, true],
  ['claims a longer life than it has', { duree: HOUR, expiresAt: NOW + HOUR + STATUT_MARGE + 1 }, false],
  ['has a lifetime of its own', { duree: HOUR + 1 }, false],
  ['has a lifetime that is a text', { duree: String(DAY) }, false],
  ['ends at a text', { expiresAt: String(NOW + DAY) }, false],
  ['has a colour of its own', { couleur: 'Vert' }, false],
  ['brings a style as its colour', { couleur: 'red;background:url(x)' }, false],
  ['fills its room, with spaces around', { texte: ` ${'x'.repeat(280)} ` }, true],
  ['says too much', { texte: 'x'.repeat(281) }, false],
  ['says nothing', { texte: ' \n ' }, false],
])('a status that %s', (_what, fields, isValid) => {
  const value = { ...VALID, ...fields, extra: 1 };
  // The result is rebuilt from four fields with the text trimmed, so toEqual would fail if `extra`
  // came through.
  const clean = { ...VALID, ...fields, texte: value.texte.trim() };
  expect(statutValide(value, NOW)).toEqual(isValid ? clean : null);
  expect(messageExpire({ kind: 'statut', statut: value } as unknown as Message, NOW)).toBe(!isValid);
});

test('a new status is green and lasts a day unless told otherwise; a wrong wish is refused', () => {
  expect(nouveauStatut({ texte: ' Cours annulé ' }, NOW)).toEqual(VALID);
  expect(nouveauStatut({ texte: 'a', couleur: 'rose', duree: HOUR }, NOW)).toMatchObject({
    couleur: 'rose',
    expiresAt: NOW + HOUR,
  });
  // Null counts as an empty object and fails for want of a text. A null lifetime is refused too,
  // since a default stands in for undefined alone.
  for (const wrong of [null, [], { texte: 'a', duree: null }, { texte: 'a', couleur: 'or' }])
    expect(nouveauStatut(wrong)).toBeNull();
});

test('what holds is listed newest first, of one instant by id; what is withdrawn, expired or no status is not', () => {
  const say = (id: string, ts: number | undefined, fields = {}) =>
    ({ id, ts, kind: 'statut', senderId: 'ana', statut: VALID, ...fields }) as Message;
  const first = [
    say('c', NOW - 5),
    say('b', NOW - 5, { senderId: 'ben' }),
    say('undated', undefined), // its end tells when it began
    say('withdrawn', NOW, { deleted: true }),
    say('expired', NOW, { statut: null }),
    say('text', NOW, { kind: 'text' }),
    null as unknown as Message,
  ];
  const ids = (entries: { message: Message }[]) => entries.map(({ message }) => message.id);
  // 'undated' counts from its end less its lifetime, NOW + DAY - DAY = NOW, so it precedes the two
  // of NOW - 5, which their ids put in order.
  expect(ids(statutsActifs(first, NOW))).toEqual(['undated', 'b', 'c']);
  expect(ids(statutsDe(first, 'ben', NOW))).toEqual(['b']);
  expect([dernierStatutActif(first, NOW)?.auteurId, dernierStatutActif(first, NOW + DAY)]).toEqual(['ana', null]);

  const chats = [
    { chatId: 'empty', messages: [first[3]!] },
    { chatId: 'old', messages: [say('z', NOW - 9)] },
    { chatId: 'new', messages: first },
  ];
  expect(statutsActifsParConversation(chats, NOW)).toEqual([
    { chatId: 'new', statut: VALID, auteurId: 'ana', nombre: 3 },
    { chatId: 'old', statut: VALID, auteurId: 'ana', nombre: 1 },
  ]);
});

// Minutes round up and hours down: 59 min and 1 ms make 60 minutes, too many for the minute label,
// and the 0 whole hours are raised to 1. Days begin at 49 hours, where 49 / 24 gives 2.
test.each([
  [Number.NaN, '0 min'],
  [0, '0 min'],
  [1, '1 min'],
  [90_000, '2 min'],
  [59 * MINUTE, '59 min'],
  [59 * MINUTE + 1, '1 h'],
  [2 * HOUR - 1, '1 h'],
  [49 * HOUR - 1, '48 h'],
  [49 * HOUR, '2 j'],
])('%d ms left read %s', (ms, label) => expect(libelleRestant(ms)).toBe(label));

test('every change of what is read is foreseen, down to the end', () => {
  const statut = { ...VALID, expiresAt: NOW + 2 * HOUR };
  const read = (at: number) => libelleRestant(restantMs(statut, at));
  const labels = [read(NOW)];
  for (let at = NOW; at < statut.expiresAt; ) {
    const next = prochainLibelle(statut, at);
    expect([next > at, read(next - 1)]).toEqual([true, read(at)]);
    at = next;
    // A step may leave the label as it was: 1 ms below an hour still reads 1 h, because it rounds
    // up to 60 minutes.
    if (read(at) !== labels.at(-1)) labels.push(read(at));
  }
  expect(labels.slice(0, 3)).toEqual(['2 h', '1 h', '59 min']);
  // Two labels in hours, 59 in minutes and the final 0 min make 62.
  expect([labels.length, labels.at(-1)]).toEqual([62, '0 min']);
});
