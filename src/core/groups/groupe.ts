/**
 * The signed documents of a group: their canonical text, their signatures, what makes a state well formed, and who may change
 * what in it.
 */
import { keyThumbprint, type PublicJwk, sign, verify } from '../transport/crypto.ts';
import type { UserId } from '../transport/protocol.ts';
import { isRecord, isText } from '../transport/reading.ts';
import type {
  Capacite,
  GroupEvolution,
  GroupGenesis,
  GroupPermissions,
  GroupRole,
  GroupState,
  LibraryManifest,
  VerdictEtat,
} from './types.ts';

type SigningKey = Parameters<typeof sign>[0];

export const ETAT_V = 2;
export const ROLES: readonly GroupRole[] = ['admin', 'moderator', 'member'];
// Each text keeps a signature from being taken for one of another document. They never change.
export const PREFIXE_ETAT = 'kelvo/v2/group:';
export const PREFIXE_BIBLIOTHEQUE = 'kelvo/v1/library:';

export const GROUP_NAME_MAX = 120;
export const GROUP_AVATAR_MAX = 200_000;
const MEMBERS_MAX = 500;
export const PINS_MAX = 50;
/** Characters of one pin: with more, the next version would be too long for everybody. */
const PIN_MAX = 300;
/** The same of what an admin says of who leads the group. */
const CHARTER_MAX = 20_000;
/** Bytes of a state that an envelope carries. */
const STATE_MAX = 780_000;
/** More than any group needs. Only the founder may take the rest, or whoever fills a state could be removed by nobody. */
const FULL = 650_000;
export const SLOW_MODE_MAX = 3600;
export const GROUP_ID_MAX = 64;

/** The capabilities that a role has whatever the group's permissions say. */
export const CAPACITES_PAR_ROLE: Readonly<Record<GroupRole, readonly Capacite[]>> = {
  admin: ['rename', 'addMembers', 'removeMembers', 'roles', 'approve', 'slowMode', 'message'],
  moderator: ['approve', 'slowMode', 'message'],
  member: ['message'],
};
const PERMISSION_OF = { pin: 'pinRoles', library: 'libraryRoles', invite: 'inviteRoles' } as const;

const isId = (value: unknown): value is UserId => typeof value === 'string' && /^kl-[0-9A-Z]{4}-[0-9A-Z]{4}$/.test(value);
const isThumbprint = (value: unknown) => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
const isRole = (value: unknown): value is GroupRole => ROLES.includes(value as GroupRole);
const isInteger = (value: unknown, min: number, max = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;
export const own = <V>(record: Record<string, V>, key: string): V | undefined =>
  Object.hasOwn(record, key) ? record[key] : undefined;

/** One text for one value, however its members are ordered: what is signed, and what is compared. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  members.sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}:${canonicalJson(member)}`).join(',')}}`;
}

function signedForm(label: string, { signature: _, ...document }: GroupState | LibraryManifest): string {
  return label + canonicalJson(document);
}

async function signDocument<D extends GroupState | LibraryManifest>(
  label: string,
  document: D,
  key: SigningKey,
  signerId?: UserId | null,
): Promise<D> {
  const named = { ...document, signer: signerId || document.signer || null };
  return { ...named, signature: await sign(key, signedForm(label, named as D)) } as D;
}

async function verifyDocument(
  label: string,
  document: GroupState | LibraryManifest | null | undefined,
  key: PublicJwk | null | undefined,
): Promise<boolean> {
  if (!document || typeof document.signature !== 'string' || !key) return false;
  try {
    return await verify(key, signedForm(label, document), document.signature);
  } catch {
    return false; // nested more deeply than anything can be read
  }
}

export const formeSigneeEtat = (state: GroupState): string => signedForm(PREFIXE_ETAT, state);
export const signerEtat = (state: GroupState, signPrivateJwk: SigningKey, signerId?: UserId | null): Promise<GroupState> =>
  signDocument(PREFIXE_ETAT, state, signPrivateJwk, signerId);
export const verifierEtat = (state: GroupState | null | undefined, signPublicJwk?: PublicJwk | null): Promise<boolean> =>
  verifyDocument(PREFIXE_ETAT, state, signPublicJwk);

export const formeSigneeBibliotheque = (manifest: LibraryManifest): string => signedForm(PREFIXE_BIBLIOTHEQUE, manifest);
export const signerBibliotheque = (
  manifest: LibraryManifest,
  signPrivateJwk: SigningKey,
  signerId?: UserId | null,
): Promise<LibraryManifest> => signDocument(PREFIXE_BIBLIOTHEQUE, manifest, signPrivateJwk, signerId);
export const verifierBibliotheque = (
  manifest: LibraryManifest | null | undefined,
  signPublicJwk?: PublicJwk | null,
): Promise<boolean> => verifyDocument(PREFIXE_BIBLIOTHEQUE, manifest, signPublicJwk);

export const permissionsDefaut = (): GroupPermissions => ({
  slowModeSeconds: 0,
  requireApproval: true,
  libraryRoles: ['admin', 'moderator', 'member'],
  pinRoles: ['admin', 'moderator'],
  inviteRoles: ['admin', 'moderator', 'member'],
});

/** What is wrong with a document, each code once; empty when it is well formed. It says nothing of who may have made it. */
export function validerEtat(state: unknown): string[] {
  if (!isRecord(state)) return ['etat_absent'];
  const errors = new Set<string>();
  const expect = (holds: boolean, code: string) => holds || errors.add(code);
  const { v, groupId, version, owner, name, avatar, members, roles, permissions, pins, inviteEpoch } = state;
  const { updatedBy, signer, updatedAt, signature, keys, genesis, reign = 0, lowered = {} } = state;
  expect(v === ETAT_V, 'format_inconnu');
  expect(isText(groupId, GROUP_ID_MAX) && groupId !== '', 'groupe_invalide');
  expect(isInteger(version, 1), 'version_invalide');
  expect(isId(owner), 'proprietaire_invalide');
  expect(isText(name, GROUP_NAME_MAX) && name.trim() !== '', 'nom_invalide');
  expect(avatar == null || isText(avatar, GROUP_AVATAR_MAX), 'avatar_invalide');

  const people = Array.isArray(members) ? new Set<unknown>(members) : null;
  if (!people || !isInteger((members as unknown[]).length, 1, MEMBERS_MAX)) errors.add('membres_invalides');
  else {
    expect(people.size === (members as unknown[]).length, 'membres_doublons');
    expect(people.has(owner), 'proprietaire_absent');
    expect([...people].every(isId), 'membre_invalide');
  }
  if (!isRecord(roles)) errors.add('roles_invalides');
  else {
    for (const [id, role] of Object.entries(roles)) {
      expect(people?.has(id) ?? false, 'role_hors_groupe');
      expect(isRole(role), 'role_inconnu');
    }
  }
  if (!isRecord(permissions)) errors.add('permissions_invalides');
  else {
    expect(isInteger(permissions.slowModeSeconds, 0, SLOW_MODE_MAX), 'mode_lent_invalide');
    expect(typeof permissions.requireApproval === 'boolean', 'admission_invalide');
    for (const list of ['libraryRoles', 'pinRoles', 'inviteRoles']) {
      const allowed = permissions[list];
      expect(Array.isArray(allowed) && allowed.every(isRole), `${list}_invalides`);
    }
  }
  if (pins !== undefined && !(Array.isArray(pins) && pins.length <= PINS_MAX)) errors.add('epingles_invalides');
  else {
    const isPin = (pin: unknown) => isRecord(pin) && typeof pin.msgId === 'string' && isId(pin.by);
    expect(((pins as unknown[] | undefined) ?? []).every(isPin), 'epingle_invalide');
  }
  expect(isInteger(inviteEpoch, 0), 'epoque_invalide');
  expect(updatedBy === signer && isId(signer), 'signataire_incoherent');
  expect(Number.isFinite(updatedAt) && (updatedAt as number) > 0, 'date_invalide');
  expect(typeof signature === 'string' && signature !== '', 'signature_absente');
  if (!isRecord(keys)) errors.add('cles_absentes');
  else
    expect(
      [...(people ?? [])].every(id => isThumbprint(own(keys, String(id)))),
      'cle_membre_manquante',
    );
  if (!isRecord(genesis)) errors.add('genesis_absent');
  else {
    expect(genesis.owner === owner, 'genesis_proprietaire');
    expect(Array.isArray(genesis.members) && genesis.members.length > 0, 'genesis_membres');
  }
  const isPast = ([id, at]: [string, unknown]) => isId(id) && isInteger(at, 1, reign as number);
  expect(isInteger(reign, 0) && isRecord(lowered) && Object.entries(lowered).every(isPast), 'regne_invalide');
  return [...errors];
}

export const isState = (value: unknown): value is GroupState => !validerEtat(value).length && leavesRoom(value as GroupState);

function sizeOf(value: unknown): number {
  try {
    return new TextEncoder().encode(JSON.stringify(value)).length;
  } catch {
    return Number.POSITIVE_INFINITY; // nested more deeply than anything can be written
  }
}

/** Whether a version can be sent, and the next one as well. */
export const leavesRoom = (state: GroupState): boolean =>
  sizeOf(state) <= STATE_MAX && (state.signer === state.owner || sizeOf(essential(state)) <= FULL);

/** Whether something small can be sent beside it. */
export const isRoomy = (state: GroupState): boolean => sizeOf(state) <= FULL;

/**
 * Takes out of a long state what somebody may have filled it with; what later applications add to others stays. `removed`: of whom this
 * device knows that they were, as they must not pass for newcomers. The others may be invented.
 */
export function unburdened(state: GroupState, removed: readonly UserId[]): GroupState {
  if (sizeOf(state) <= FULL / 2) return state;
  const { keys, members, genesis, lowered = {}, reign } = state;
  const known = new Set([...members, ...genesis.members, ...removed]);
  const noted = Object.entries(lowered).filter(([id, at]) => known.has(id) || at === reign);
  for (const [id] of noted) known.add(id);
  const kept = Object.entries(keys).filter(([id]) => known.has(id));
  return { ...essential(state), lowered: Object.fromEntries(noted), keys: Object.fromEntries(kept) };
}

function essential(state: GroupState): { [field in keyof Required<GroupState>]: GroupState[field] } {
  const { v, groupId, version, owner, name, avatar, members, roles, permissions, pins = [], inviteEpoch } = state;
  const { genesis, genesisHash, keys, reign, lowered, charters, updatedAt, updatedBy, signer, signature } = state;
  const { slowModeSeconds, requireApproval, libraryRoles, pinRoles, inviteRoles } = permissions;
  const among = (list: GroupRole[]) => ROLES.filter(role => list.includes(role));
  const led = Object.entries(charters ?? {}).filter(([id, one]) => members.includes(id) && sizeOf(one) <= CHARTER_MAX);
  return {
    ...{ v, groupId, version, owner, name, avatar, members, roles, inviteEpoch, genesis, genesisHash, reign, lowered },
    ...{ updatedAt, updatedBy, signer, signature },
    permissions: {
      ...{ slowModeSeconds, requireApproval },
      ...{ libraryRoles: among(libraryRoles), pinRoles: among(pinRoles), inviteRoles: among(inviteRoles) },
    },
    pins: pins.filter(pin => sizeOf(pin) <= PIN_MAX),
    keys: Object.fromEntries(Object.entries(keys).filter(([id, key]) => isId(id) && isThumbprint(key))),
    charters: Object.fromEntries(led),
  };
}

export const empreinteGenesis = (genesis: GroupGenesis | null | undefined): string => canonicalJson(genesis ?? {});

/** The next version, unsigned. Nobody's key ever leaves the table: who has left must still be able to prove it. */
export function etatSuivant(
  state: GroupState,
  changes: Partial<GroupState>,
  { par, quand = Date.now(), genesis = state.genesis }: { par: UserId; quand?: number; genesis?: GroupGenesis },
): GroupState {
  return {
    ...state,
    ...changes,
    v: ETAT_V,
    version: (state.version || 0) + 1,
    groupId: state.groupId,
    owner: state.owner,
    genesis,
    genesisHash: empreinteGenesis(genesis),
    keys: { ...state.keys, ...changes.keys },
    updatedAt: quand,
    updatedBy: par,
    signer: par,
    signature: null,
  };
}

export function roleDe(state: GroupState | null | undefined, id: UserId | null | undefined): GroupRole {
  if (!state || !id) return 'member';
  if (id === state.owner) return 'admin';
  const role = own(state.roles ?? {}, id);
  return isRole(role) ? role : 'member';
}

export const adminsDe = (state: GroupState | null | undefined): UserId[] =>
  (state?.members ?? []).filter(id => roleDe(state, id) === 'admin');

export const permissionsDe = (state: GroupState | null | undefined): GroupPermissions => ({
  ...permissionsDefaut(),
  ...state?.permissions,
});

export function peut(state: GroupState | null | undefined, id: UserId | null | undefined, capacite: Capacite): boolean {
  const role = roleDe(state, id);
  const governed = own<(typeof PERMISSION_OF)[keyof typeof PERMISSION_OF]>(PERMISSION_OF, capacite);
  if (!governed) return CAPACITES_PAR_ROLE[role].includes(capacite);
  const allowed = permissionsDe(state)[governed];
  return Array.isArray(allowed) && allowed.includes(role);
}

const same = (a: unknown, b: unknown) => a === b || canonicalJson(a) === canonicalJson(b);

/** Whether everybody who stays keeps his key. */
const keepsKeys = (state: GroupState, next: GroupState): boolean =>
  state.members.every(id => !next.members.includes(id) || own(next.keys, id) === own(state.keys, id));

/** What each version says anew. */
const ABOUT_VERSION = ['version', 'genesisHash', 'updatedAt', 'updatedBy', 'signer', 'signature'];

/** The fields by which one version really differs from another. */
export const differing = (state: GroupState, next: GroupState): (keyof GroupState)[] =>
  (Object.keys({ ...state, ...next }) as (keyof GroupState)[]).filter(
    field => !ABOUT_VERSION.includes(field) && !same(state[field], next[field]),
  );

/** Whether a version still says all that keeps former members from passing for new ones, and carries nothing beside it. */
export const keepsRecords = (state: GroupState, next: GroupState): boolean =>
  next.genesisHash === empreinteGenesis(next.genesis) &&
  Object.keys(state.keys).every(id => Object.hasOwn(next.keys, id)) &&
  Object.entries(state.lowered ?? {}).every(([id, at]) => (own(next.lowered ?? {}, id) ?? 0) >= at);

/**
 * Whether `id` has, in `state`, the capability for everything by which `next` differs from it. `left`: people who may be missing there.
 */
export function isWithinRights(state: GroupState, next: GroupState, id: UserId, left: readonly UserId[] = [id]): boolean {
  if (!state.members.includes(id)) return false;
  if (roleDe(state, id) === 'admin') return true;
  const holds = (capacite: Capacite) => peut(state, id, capacite);
  const added = next.members.filter(member => !state.members.includes(member));
  const stay = state.members.filter(member => next.members.includes(member));
  const gone = state.members.filter(member => !next.members.includes(member));
  const others = (permissions: GroupPermissions) => ({ ...permissions, slowModeSeconds: 0 });
  const rules: Record<string, () => boolean> = {
    // Their order tells nothing: two people may have added the same ones.
    members: () =>
      (!added.length || holds('approve') || holds('addMembers')) &&
      (gone.every(member => left.includes(member)) || holds('removeMembers')),
    roles: () =>
      stay.every(member => roleDe(state, member) === roleDe(next, member)) &&
      added.every(member => roleDe(next, member) === 'member'),
    keys: () => Object.keys(next.keys).every(member => own(state.keys, member) === next.keys[member] || added.includes(member)),
    permissions: () => holds('slowMode') && same(others(state.permissions), others(next.permissions)),
    pins: () => holds('pin') && (next.pins ?? []).every(pin => JSON.stringify(pin).length <= PIN_MAX),
  };
  return keepsRecords(state, next) && differing(state, next).every(field => own(rules, field)?.() ?? false);
}

/** A version of nobody who leads the group has to change something: its number alone would keep others' versions out. */
function mayMake(state: GroupState, next: GroupState, id: UserId): boolean {
  const isNew = () =>
    differing(state, next).some(field => field === 'permissions' || field === 'pins') ||
    new Set([...state.members, ...next.members]).size > Math.min(state.members.length, next.members.length);
  return isWithinRights(state, next, id) && (roleDe(state, id) === 'admin' || isNew());
}

/**
 * Judges a received version against the one held; changes nothing. `cleSignataire` is the signing key of the member whom the
 * version names as its signer.
 */
export async function appliquerEtat(
  chat: { groupId?: string; state?: GroupState; genesis?: GroupGenesis },
  state: GroupState,
  { cleSignataire }: { cleSignataire: PublicJwk | null },
): Promise<VerdictEtat> {
  const erreurs = validerEtat(state);
  if (erreurs.length) return { ok: false, raison: 'etat_invalide', erreurs };
  if (String(state.groupId) !== String(chat.groupId)) return { ok: false, raison: 'autre_groupe' };
  if (!cleSignataire) return { ok: false, raison: 'cle_absente' };
  if (!(await verifierEtat(state, cleSignataire))) return { ok: false, raison: 'signature_invalide' };
  const thumbprint = await keyThumbprint(cleSignataire);
  const { signer, version } = state;
  const held = chat.state;
  if (!held) {
    if (roleDe(state, signer) !== 'admin') return { ok: false, raison: 'non_administrateur' };
    if (own(state.keys, signer) !== thumbprint) return { ok: false, raison: 'cle_non_correspondante' };
    return { ok: true, premier: true };
  }
  if (!chat.genesis) return { ok: false, raison: 'genesis_local_absent' };
  if (!same(state.genesis, chat.genesis)) return { ok: false, raison: 'autre_genesis' };
  const follows = version === held.version + 1;
  const admin = held.members.includes(signer) && roleDe(held, signer) === 'admin';
  if (!admin && !(follows && mayMake(held, state, signer))) return { ok: false, raison: 'non_administrateur' };
  if (own(held.keys, signer) !== thumbprint || own(state.keys, signer) !== thumbprint || !keepsKeys(held, state)) {
    return { ok: false, raison: 'cle_non_correspondante' };
  }
  if (follows) return { ok: true };
  return { ok: false, raison: version > held.version ? 'version_sautee' : 'perime' };
}

export function resumeChangements(old: GroupState | null | undefined, next: GroupState): GroupEvolution {
  const former = old?.members ?? [];
  const members = next.members ?? [];
  const slow = (state: GroupState | null | undefined) => state?.permissions?.slowModeSeconds || 0;
  const [before, after] = [JSON.stringify(old?.pins ?? []), JSON.stringify(next.pins ?? [])];
  const summary: GroupEvolution = {
    updatedBy: next.updatedBy ?? null,
    renomme: old?.name && old.name !== next.name ? next.name : null,
    ajoutes: members.filter(id => !former.includes(id)),
    partis: former.filter(id => !members.includes(id)),
    roles: members
      .map(id => ({ id, avant: roleDe(old, id), apres: roleDe(next, id) }))
      .filter(({ avant, apres }) => avant !== apres),
    lent: slow(old) === slow(next) ? null : slow(next),
    epingles: before === after ? null : (next.pins ?? []),
    invitations: (old?.inviteEpoch ?? 0) === (next.inviteEpoch ?? 0) ? null : (next.inviteEpoch ?? 0),
  };
  if ((old?.avatar ?? null) !== (next.avatar ?? null)) summary.avatar = next.avatar ?? null;
  return summary;
}
