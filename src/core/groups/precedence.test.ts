/*
 * Plays rival versions of one group state against each other and checks which changes of a version
 * that does not hold still reach the one that does. The fixtures grow from one genesis state: a
 * shared base, then two versions made on it by different admins. Most cases hand the losing
 * version and its rival to lostIn, then let puttingRight work out, for the founder, what to change
 * in the current state. The rest check decisions that are repeated on another state, and
 * admissions that a later version had undone. No case signs or verifies anything.
 */
import { expect, test } from 'vitest';
import { creerEtatGenesis } from './genesis.ts';
import { etatSuivant } from './groupe.ts';
import { admittedBefore, decidedIn, lostIn, puttingRight, reigning, repeating, setIn } from './precedence.ts';
import type { GroupRole, GroupState } from './types.ts';

const [founder, admin, other, pupil] = ['kl-AAAA-0001', 'kl-AAAA-0002', 'kl-AAAA-0003', 'kl-AAAA-0004'] as const;

/**
 * Makes the version in which par gives id a role. What reigning returns is spread last, so it wins
 * over the fields from etatSuivant. The signature is merely the author's id, in place of the null
 * that etatSuivant leaves.
 */
function giving(state: GroupState, par: string, id: string, role: GroupRole): GroupState {
  const next = etatSuivant(state, { roles: { ...state.roles, [id]: role } }, { par });
  return { ...next, ...reigning(state, next), signature: par };
}

const members = [founder, admin, other, pupil];
/**
 * Each id serves as its own key. validerEtat would refuse that, as it wants thumbprints of 64 hex
 * digits.
 */
const keys = Object.fromEntries(members.map(id => [id, id]));
const first = creerEtatGenesis({ groupId: 'g', owner: founder, members, keys });
const base = giving(giving(first, founder, admin, 'admin'), founder, other, 'admin');
/**
 * Pupil leaves the members, but etatSuivant keeps his key in the table.
 */
const withoutPupil = etatSuivant(base, { members: [founder, admin, other] }, { par: founder });
/**
 * This and held are both made on base and so have the same version number: the admin's promotion
 * of pupil against the founder's demotion of other.
 */
const promotion = giving(base, admin, pupil, 'moderator');
const held = giving(base, founder, other, 'moderator');
/**
 * Each change adds one version by the founder on top of held, so two changes end at held.version +
 * 2.
 */
const after = (...changes: [string, GroupRole][]) =>
  changes.reduce((state, [id, role]) => giving(state, founder, id, role), held);

// Each row gives the role that pupil must end with. Whatever it leaves out falls back to the
// promotion, made on base, with held as the current state.
test.each<[string, GroupRole, { refused?: GroupState; on?: GroupState; now?: GroupState }]>([
  ['is made once more beside another change', 'moderator', {}],
  ['ends with the role of the admin who made it', 'member', { now: after([admin, 'member']) }],
  ['does not return with him either', 'member', { now: after([admin, 'member'], [admin, 'admin']) }],
  ['does not return when it has been taken back', 'member', { now: after([pupil, 'admin'], [pupil, 'member']) }],
  ['gives way to a role given since', 'admin', { now: after([pupil, 'admin']) }],
  ['made on an older version stays lost', 'member', { on: held, now: after([founder, 'admin']) }],
  [
    'made by somebody who was demoted stays lost in the version of an admin who did not know of that',
    'member',
    {
      refused: giving(giving(base, other, pupil, 'moderator'), admin, founder, 'admin'),
      on: held,
      now: after([founder, 'admin']),
    },
  ],
])('a promotion that was lost %s', (_what, role, { refused = promotion, on = base, now = held }) => {
  // A version made on base has held for its rival. With held as the ground, the rival is the
  // version after it; giving the founder the admin role there adds a number without changing his
  // rank.
  const beside = on === base ? held : now;
  // Where puttingRight returns nothing, the spread adds nothing and the current roles stand.
  const { roles } = { ...now, ...puttingRight(lostIn(refused, beside, on, on), founder)(now) };
  expect(roles[pupil]).toBe(role);
});

test.each<[string, boolean, GroupState]>([
  ['comes in', true, held],
  ['stays outside when that one has been demoted', false, after([admin, 'member'])],
])('somebody whom another one let in, in a version that does not hold, %s', (_what, isIn, now) => {
  const newcomer = 'kl-AAAA-0005';
  const next = etatSuivant(base, { members: [...members, newcomer], keys: { [newcomer]: newcomer } }, { par: admin });
  // The loss is worked out beside held in both rows. Only the state it is applied to tells whether
  // the admin has been demoted since.
  const lost = lostIn({ ...next, ...reigning(base, next), signature: admin }, held, base, base);
  expect((puttingRight(lost, founder)(now)?.members ?? now.members).includes(newcomer)).toBe(isIn);
});

test.each<[string, string, GroupState]>([
  ['new to the group', 'kl-AAAA-0005', base],
  ['removed before', pupil, { ...withoutPupil, ...reigning(base, withoutPupil) }],
])('somebody %s who was let in and then made a moderator, in versions that do not hold, is one at once', (_who, id, on) => {
  const letIn = etatSuivant(on, { members: [...on.members, id], keys: { [id]: id } }, { par: admin });
  const next = { ...letIn, ...reigning(on, letIn), signature: admin };
  const now = giving(on, founder, other, 'moderator');
  const promoted = giving(next, admin, id, 'moderator');
  // The promotion is read in two ways, straight from the two lost versions and beside the current
  // state, and either must do. Only raised is exchanged; the admission still comes from the
  // version that let the person in.
  for (const { raised } of [setIn(next, promoted), lostIn(promoted, now, on, next)]) {
    expect(puttingRight({ ...lostIn(next, now, on, on), raised }, founder)(now)?.roles?.[id]).toBe('moderator');
  }
});

test('an admin who only renamed the group offline undoes nothing that others have decided before its last version', () => {
  const newcomer = 'kl-AAAA-0005';
  const renamed = etatSuivant(base, { name: 'Offline' }, { par: admin });
  const said = { reign: base.reign! + 1, version: renamed.version };
  // The reign and the charter are written by hand, one above base, so that the version claims a
  // reign although it only changes the name.
  const offline = { ...renamed, reign: said.reign, charters: { [admin]: said } as any, signature: admin };
  const next = etatSuivant(
    base,
    { members: [founder, admin, other, newcomer], keys: { [newcomer]: newcomer } },
    { par: founder },
  );
  // The founder's line runs on from base: newcomer added at +1, made a moderator at +2, other
  // demoted at +3 and restored at +4. The offline version stands at +1 as well.
  const changed = giving({ ...next, ...reigning(base, next), signature: founder }, founder, newcomer, 'moderator');
  const on = giving(changed, founder, other, 'member');
  const now = giving(on, founder, other, 'admin');
  const { members, roles } = { ...now, ...puttingRight(lostIn(offline, now, on, on), founder)(now) };
  expect({ members, roles }).toEqual({ members: now.members, roles: now.roles });
});

test('a version that carries no more than pieces of charters brings nobody back, and ends nothing', () => {
  const demoted = after([pupil, 'moderator'], [pupil, 'member'], [other, 'member']);
  const next = etatSuivant(demoted, { members: [founder, admin, other] }, { par: admin });
  // One charter lacks its reign, one is null and one lacks its version. Reading them must neither
  // throw nor admit anybody.
  const charters = { [admin]: { version: next.version }, [pupil]: null, [other]: { reign: 0 } } as any;
  const state = { ...next, reign: demoted.reign! + 1, charters, signature: admin };
  expect(lostIn(demoted, state).admitted).toEqual({});
});

test('an admin whom the founder adds again where a false version left him out keeps his role in the right one', () => {
  const misled = etatSuivant(base, { members: [founder, other, pupil] }, { par: pupil });
  // The founder writes the role member for the admin only because the false version had left him
  // out. Repeated on base, where he is still there, the decision must leave his role alone.
  const added = etatSuivant(misled, { members, roles: { ...misled.roles, [admin]: 'member' } }, { par: founder });
  expect(repeating(decidedIn(misled, added))(base)).toMatchObject({ members, roles: base.roles });
});

test.each<[string, string, boolean]>([
  ['comes back when an admin who is removed had taken him out', admin, true],
  ['stays outside when one had who is only demoted', other, false],
  ['stays outside when the founder had', founder, false],
  ['stays outside when he has left', 'kl-AAAA-0005', false],
])('whom a moderator has let in %s', (_what, by, isIn) => {
  const newcomer = 'kl-AAAA-0005';
  // As a moderator, pupil may let people in. The signatures are set by hand so that each version
  // has its own.
  const on = { ...giving(base, founder, pupil, 'moderator'), signature: 'on' };
  const change = { members: [...members, newcomer], keys: { [newcomer]: newcomer } };
  const letIn = { ...etatSuivant(on, change, { par: pupil }), signature: 'in' };
  const without = { ...etatSuivant(letIn, { members }, { par: by }), signature: 'out' };
  const removal = etatSuivant(on, { members: [founder, other, pupil] }, { par: founder });
  // One state serves all the rows: admin is removed and other is demoted in it, while the founder
  // and newcomer have lost no rank.
  const state = giving({ ...removal, ...reigning(on, removal), signature: 'removal' }, founder, other, 'member');
  expect(Object.keys(admittedBefore([on, letIn, without], without, state).admitted)).toEqual(isIn ? [newcomer] : []);
});
