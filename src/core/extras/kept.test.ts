/*
 * Checks the bookmarks and quick replies kept in the local store. Both lists are changed by many
 * calls at once, and none of these may overwrite another's result. The tests use the real `db`
 * module, so they depend on the keys being cleared before each one.
 */
import { beforeEach, expect, test } from 'vitest';
import type { App } from '../store/store.ts';
import { db } from '../transport/db.ts';
import { ajouterModele, appliquerVariables, CLE_MODELES, lireModeles, MODELES_MAX, supprimerModele } from './modeles.ts';
import { apercuSignet, basculerSignet, CLE_SIGNETS, lireSignets, retirerSignet } from './signets.ts';

/**
 * Only `m0` is by the user of `app`; the others come from Bob.
 */
const messages = Array.from({ length: 10 }, (_, n) => ({ id: `m${n}`, senderId: n ? 'kl-B' : 'kl-A', text: `Texte ${n}` }));
const app = {
  me: { id: 'kl-A', name: 'Ana' },
  contacts: new Map([['kl-B', { name: 'Bob' }]]),
  messagesOf: (chatId: string) => (chatId === 'dm_b' ? messages : []),
} as unknown as App;

beforeEach(async () => {
  await db.kvDel(CLE_SIGNETS);
  await db.kvDel(CLE_MODELES);
});

test('a bookmark says in one line what its message holds', () => {
  // Both long texts end up at 119 units with their ellipsis: no space is left before it, and no
  // emoji is cut in half (59 × 2 + 1). A capsule's text never shows, even when its hour is long
  // past.
  const cases: [unknown, string][] = [
    [{ text: ' Un\n\ttexte  long ' }, 'Un texte long'],
    [{ text: 'a'.repeat(118) + ' b'.repeat(60) }, `${'a'.repeat(118)}…`],
    [{ text: '😀'.repeat(80) }, `${'😀'.repeat(59)}…`],
    [{ text: '', attachment: { name: 'plage.jpg' } }, 'plage.jpg'],
    [{ sondage: { question: 'Où ?' } }, 'Où ?'],
    [{ position: { lat: 1 } }, 'Position'],
    [{ capsule: { texte: 'secret', openAt: 1 } }, 'Message'],
    [null, 'Message'],
  ];
  for (const [message, text] of cases) expect(apercuSignet(message)).toBe(text);
});

test('messages marked at the same time are all kept, and a second press unmarks', async () => {
  // The first stored item has no message id and is dropped; the second survives its unusable time.
  // Hence 10 + 1 = 11 below.
  await db.kvSet(CLE_SIGNETS, [{ chatId: 'dm_b' }, { chatId: 'dm_gone', messageId: 'x', ts: 'hier' }]);
  expect(await Promise.all(messages.map(({ id }) => basculerSignet(app, 'dm_b', id)))).toEqual(messages.map(() => true));
  const kept = await lireSignets();
  expect([kept.length, kept.at(-1)!.messageId]).toEqual([11, 'x']);
  expect(kept.find(({ messageId }) => messageId === 'm1')).toMatchObject({ apercu: 'Texte 1', auteur: 'Bob' });
  // The awaits run in order, and the order matters: the second removal of `x` finds nothing left.
  // Two of the eleven are gone afterwards, which leaves nine.
  const outcomes = [
    await basculerSignet(app, 'dm_b', 'm1'),
    await basculerSignet(app, 'dm_b', 'unknown'),
    await retirerSignet('dm_gone', 'x'),
    await retirerSignet('dm_gone', 'x'),
  ];
  expect(outcomes).toEqual([false, null, 1, 0]);
  expect(await lireSignets()).toHaveLength(9);
});

test('quick replies are kept to their number, each under an id of its own', async () => {
  // These may all be made in the same millisecond; the counter in the id keeps them apart.
  const made = await Promise.all(
    Array.from({ length: MODELES_MAX }, (_, n) => ajouterModele({ titre: ` ${n} `, texte: 'Bonjour {nom}' })),
  );
  expect(new Set(made.map(modele => modele?.id)).size).toBe(MODELES_MAX);
  expect(await ajouterModele({ titre: 'x', texte: 'x' })).toBeNull();
  expect([await supprimerModele(made[0]!.id), await supprimerModele(made[0]!.id)]).toEqual([true, false]);
  // The deletion above freed a place, so it is the title of 61 characters that is refused, not the
  // number. The next one, at both length limits, takes that place.
  expect(await ajouterModele({ titre: 'x'.repeat(61), texte: 'x' })).toBeNull();
  expect(await ajouterModele({ titre: 'x'.repeat(60), texte: 'x'.repeat(1000) })).not.toBeNull();
  expect((await lireModeles())[0]!.titre).toBe('1');
});

test('a name is filled in as it is written', () => {
  // `$&` has a meaning in `String.replace`, and a name may itself hold "{nom}"; both must come out
  // as written. Only the exact spelling of the variable is filled in.
  const cases = [
    ['Bonjour {nom}, {nom}', '$& {nom}', 'Bonjour $& {nom}, $& {nom}'],
    ['Bonjour {nom}, je', undefined, 'Bonjour , je'],
    ['{Nom} { nom }', 'Bob', '{Nom} { nom }'],
  ];
  for (const [texte, nom, text] of cases) expect(appliquerVariables(texte, { nom })).toBe(text);
});
