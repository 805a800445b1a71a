/*
 * Builds one poll with disponibiliteValide and then reads answers against it. Answers travel from
 * messages through reponsesDe to calculerDisponibilites, which checks each choice against the poll
 * once more before counting. Slot ids such as 'c1' tie these steps together, so their numbering is
 * pinned first.
 */
import { expect, test } from 'vitest';
import type { Message } from '../store/types.ts';
import { calculerDisponibilites, choixCreneauxValide, creneauxRecus, disponibiliteValide, reponsesDe } from './disponibilite.ts';

const slots = (...times: unknown[]) => times.map(quand => ({ quand }));
/**
 * Times may be fractions, the given id 'x' is dropped, and a null label becomes an empty one.
 */
const dispo = disponibiliteValide({
  titre: ' Réunion ',
  creneaux: [{ quand: 15, id: 'x' }, { quand: 10.5, libelle: null }, { quand: 12 }],
})!;

test('slots are numbered by time, whatever they were called', () => {
  expect([dispo.titre, ...dispo.creneaux.map(({ id, quand }) => `${id}=${quand}`)]).toEqual([
    'Réunion',
    'c1=10.5',
    'c2=12',
    'c3=15',
  ]);
  // Cleaning must leave a clean poll as it is, since choixCreneauxValide and
  // calculerDisponibilites clean it again and compare ids.
  expect(disponibiliteValide(dispo)).toEqual(dispo);
});

// The keys of the thirteen slots run from 0 to 12 and are raised by one, because a time of 0 would
// be refused by itself and hide the limit of 12 slots.
test.each<[string, unknown]>([
  ['a list', []],
  ['a title of two characters', { titre: ' ab ', creneaux: slots(1, 2) }],
  ['a title of 121 characters', { titre: 'a'.repeat(121), creneaux: slots(1, 2) }],
  ['one slot', { titre: 'abc', creneaux: slots(1) }],
  ['thirteen slots', { titre: 'abc', creneaux: slots(...Array(13).keys()).map(({ quand }) => ({ quand: Number(quand) + 1 })) }],
  ['two slots at one time', { titre: 'abc', creneaux: slots(1, 1) }],
  ['a time that is a text', { titre: 'abc', creneaux: slots(1, '2') }],
  ['a time without end', { titre: 'abc', creneaux: slots(1, Number.POSITIVE_INFINITY) }],
  ['a label of 81 characters', { titre: 'abc', creneaux: [{ quand: 1 }, { quand: 2, libelle: 'l'.repeat(81) }] }],
  ['a label that is a number', { titre: 'abc', creneaux: [{ quand: 1 }, { quand: 2, libelle: 5 }] }],
  ['a record that cannot be read', Object.defineProperty({}, 'titre', { get: () => JSON.parse('') })],
])('%s is no availability poll', (_what, value) => expect(disponibiliteValide(value)).toBeNull());

test('an answer names slots of the poll, in its order; one that it lacks spoils the whole answer', () => {
  expect(choixCreneauxValide(dispo, ['c2', 'c1', 'c2'])).toEqual(['c1', 'c2']);
  // An empty list is a valid answer, that no slot suits, and must stay distinct from null, a
  // refused one.
  expect([choixCreneauxValide(dispo, []), choixCreneauxValide(dispo, ['c1', 'c9']), choixCreneauxValide(dispo, 'c1')]).toEqual([
    [],
    null,
    null,
  ]);
  // Without a poll at hand, ids up to the largest possible poll pass: 'c12' does, 'c13' does not.
  expect([creneauxRecus(['c12', 'c1']), creneauxRecus(['c13'])]).toEqual([['c1', 'c12'], null]);
});

test('the last answer of each member counts, an empty one too', () => {
  const answer = (senderId: string, creneaux: string[], fields = {}) =>
    ({ kind: 'disponibilite-reponse', disponibiliteId: 'p', senderId, creneaux, ...fields }) as Message;
  // Ana's 'c1' replaces her 'c3'. Ben's 'c9' is refused and his deleted answer skipped, so his
  // first one stands. Cleo's empty answer counts among the three, though it adds to no slot.
  const messages = [
    answer('ana', ['c3']),
    answer('ana', ['c1']),
    answer('ben', ['c1', 'c2']),
    answer('ben', ['c9']),
    answer('ben', [], { deleted: true }),
    answer('cleo', []),
  ];
  const count = calculerDisponibilites(dispo, reponsesDe(messages, { id: 'p', disponibilite: dispo } as Message));
  expect(count.total.map(({ compte, disponible }) => [compte, ...disponible])).toEqual([[2, 'ana', 'ben'], [1, 'ben'], [0]]);
  expect([count.max, count.meilleurs, count.reponses]).toEqual([2, ['c1'], 3]);
  // With a maximum of 0 no slot is the best, rather than all of them; without a poll no answer
  // counts at all.
  expect(calculerDisponibilites(dispo, { ana: [] })).toMatchObject({ max: 0, meilleurs: [], reponses: 1 });
  expect(calculerDisponibilites(null, { ana: [] })).toEqual({ total: [], max: 0, meilleurs: [], reponses: 0 });
});
