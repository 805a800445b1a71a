/** A group's library: one list of documents that every member keeps. Each change makes a new list; nothing is changed in place. */
import {
  LIB_ENTREES_MAX,
  LIB_MANIFESTE_MAX,
  LIB_MATIERE_MAX,
  LIB_NOM_MAX,
  LIB_TAG_MAX,
  LIB_TAGS_MAX,
  LIB_TYPES,
  LIB_V,
  markOf,
  randomId,
  type UserId,
} from '../transport/protocol.ts';
import { isRecord, isText } from '../transport/reading.ts';
import { canonicalJson, own } from './groupe.ts';
import type { LibraryEntry, LibraryManifest } from './types.ts';

const BLOB_ID = /^[0-9a-f]{32}$/;
const SHA256 = /^[0-9a-f]{64}$/;
const CLE_B64 = /^[A-Za-z0-9+/]{43}=$/;
const ID_MAX = 64;
const MIME_MAX = 128;
/** Removed ids that are kept, and their characters: without an end they would in time leave no room for documents. */
const REMOVED_MAX = 3000;
const REMOVED_SIZE = 72_000;
/** Characters of the ids of admins whom others have put lower: the latest. */
const OVERRULED_SIZE = 1000;
/** Characters that signing adds to a manifest, at most. */
const SIGNATURE_MAX = 200;
/** Places, and characters, that are left to those who lead a group: any member may fill the rest, and show that to some alone. */
const RESERVE = 30;
const RESERVE_SIZE = 30_000;

type Raw = Record<string, unknown>;

const isName = (value: unknown, max: number): value is string => isText(value, max) && value.trim() !== '';
const isCount = (value: unknown) => Number.isSafeInteger(value) && (value as number) > 0;
const isTime = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;
const fits = (value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value);

export const manifesteVide = (groupId?: string): LibraryManifest => ({
  v: LIB_V,
  groupId: String(groupId ?? ''),
  version: 0,
  updatedAt: 0,
  updatedBy: null,
  entries: [],
  removed: [],
  signer: null,
  signature: null,
});

// Entries

/** What is wrong when a field does not hold, in the order in which faults are told. */
const ENTRY_CHECKS: readonly [code: string, holds: (entry: Raw) => boolean][] = [
  ['id_invalide', ({ id }) => isName(id, ID_MAX)],
  ['blob_invalide', ({ blobId }) => fits(blobId, BLOB_ID)],
  ['nom_invalide', ({ name }) => isName(name, LIB_NOM_MAX)],
  ['mime_invalide', ({ mime }) => isText(mime, MIME_MAX) && mime !== ''],
  ['taille_invalide', ({ size }) => isCount(size)],
  ['empreinte_invalide', ({ sha256 }) => fits(sha256, SHA256)],
  ['cle_invalide', ({ cle }) => fits(cle, CLE_B64)],
  ['blocs_invalides', ({ nbBlocs }) => isCount(nbBlocs)],
  ['bloc_invalide', ({ tailleBloc }) => isCount(tailleBloc)],
  ['matiere_invalide', ({ subject }) => isText(subject, LIB_MATIERE_MAX)],
  ['type_invalide', ({ type }) => isType(type)],
  ['tags_invalides', ({ tags }) => tags === undefined || (Array.isArray(tags) && tags.length <= LIB_TAGS_MAX)],
  [
    'tag_invalide',
    ({ tags }) => !Array.isArray(tags) || tags.length > LIB_TAGS_MAX || tags.every(tag => isName(tag, LIB_TAG_MAX)),
  ],
  ['auteur_invalide', ({ author }) => author === undefined || typeof author === 'string'],
  ['date_invalide', ({ ts }) => ts === undefined || isTime(ts)],
  ['epingle_invalide', ({ pinned }) => pinned === undefined || typeof pinned === 'boolean'],
];

export const isType = (value: unknown): value is LibraryEntry['type'] => LIB_TYPES.includes(value as LibraryEntry['type']);

/** Everything that is wrong with an entry; empty when it is valid. */
export function validerEntree(entree: unknown): string[] {
  if (!isRecord(entree)) return ['entree_absente'];
  return ENTRY_CHECKS.filter(([, holds]) => !holds(entree)).map(([code]) => code);
}

export const entreeValide = (entree: unknown): boolean => !validerEntree(entree).length;

/** Characters by which an id tells its author. */
const MARK = 6;
const markedFor = (start: string, author: string) => start + markOf(start + author, MARK);

/** The id of a new document. It tells its author: others could list theirs under it where his has not been heard of. */
export const newEntryId = (author: UserId): string => markedFor(randomId('lib').slice(0, -MARK), author);

type Named = Pick<LibraryEntry, 'id' | 'author'>;

/** Those that former versions have made tell nobody. */
const isNamedFor = ({ id, author }: Named): boolean => id === markedFor(id.slice(0, -MARK), author);

/** Whether nobody who knows has said yet whose a document is. */
const isDisputable = ({ hearsay, claimed }: LibraryEntry): boolean => Boolean(hearsay || claimed);

/** The form in which an entry is kept and sent, or null. It corrects no more than blanks, lengths and case: check it afterwards. */
export function normaliserEntree(brut: unknown): LibraryEntry | null {
  if (!isRecord(brut)) return null;
  const text = (value: unknown, max: number) => (typeof value === 'string' ? value.trim().slice(0, max) : '');
  const tags = (Array.isArray(brut.tags) ? brut.tags : []).map(tag => text(tag, LIB_TAG_MAX)).filter(Boolean);
  return {
    id: text(brut.id, ID_MAX),
    blobId: text(brut.blobId, 32).toLowerCase(),
    name: text(brut.name, LIB_NOM_MAX),
    mime: text(brut.mime, MIME_MAX),
    size: Number(brut.size),
    sha256: text(brut.sha256, 64).toLowerCase(),
    cle: text(brut.cle, 64),
    nbBlocs: Number(brut.nbBlocs),
    tailleBloc: Number(brut.tailleBloc),
    subject: text(brut.subject, LIB_MATIERE_MAX),
    type: text(brut.type, 16) as LibraryEntry['type'],
    tags: [...new Set(tags)].slice(0, LIB_TAGS_MAX),
    author: text(brut.author, ID_MAX),
    ...(brut.hearsay === true && { hearsay: true }),
    ...(brut.claimed === true && { claimed: true }),
    ts: isTime(brut.ts) ? brut.ts : Date.now(),
    pinned: brut.pinned === true,
  };
}

/** What a list says of a document, whoever says it. Where the date is missing, each device has set its own. */
export const contentOf = (entry: LibraryEntry): string =>
  canonicalJson({ ...entry, ts: undefined, hearsay: undefined, claimed: undefined, deniedBy: undefined });

// Manifests

/** What is wrong with a manifest, each code once; empty when it is valid. Its signature is another question. */
export function manifesteValide(doc: unknown): string[] {
  if (!isRecord(doc)) return ['manifeste_absent'];
  const { v, groupId, version, entries, removed = [] } = doc;
  const errors = new Set<string>();
  const expect = (holds: boolean, code: string) => holds || errors.add(code);
  expect(v === LIB_V, 'format_inconnu');
  expect(typeof groupId === 'string' && groupId !== '', 'groupe_invalide');
  expect(Number.isSafeInteger(version) && (version as number) >= 0, 'version_invalide');
  if (!Array.isArray(entries)) errors.add('entrees_invalides');
  else {
    expect(entries.length <= LIB_ENTREES_MAX, 'trop_entrees');
    for (const code of entries.flatMap(validerEntree)) errors.add(code);
  }
  expect(Array.isArray(removed) && removed.every(id => typeof id === 'string' && id !== ''), 'tombstones_invalides');
  expect(canonicalJson(doc).length <= LIB_MANIFESTE_MAX, 'manifeste_trop_gros');
  return [...errors];
}

export const isManifest = (value: unknown): value is LibraryManifest => !manifesteValide(value).length;

interface Authorship {
  par?: UserId | null;
  quand?: number;
}

/** The next version of a manifest, still unsigned. */
export function manifesteSuivant(
  doc: LibraryManifest,
  changes: Partial<Pick<LibraryManifest, 'entries' | 'removed'>>,
  { par = null, quand = Date.now() }: Authorship = {},
): LibraryManifest {
  const { version, signer } = doc;
  const authorship = { updatedAt: quand, updatedBy: par, signer: par ?? signer ?? null, signature: null };
  return { ...doc, ...changes, ...authorship, version: (version || 0) + 1 };
}

/** Adds an entry, or puts it in the place of the one with its id. */
export function ajouterEntree(doc: LibraryManifest, entree: LibraryEntry, authorship: Authorship = {}): LibraryManifest {
  const details = validerEntree(entree);
  if (details.length) throw Object.assign(new Error('entree_invalide'), { details });
  const others = (doc.entries ?? []).filter(({ id }) => id !== entree.id);
  if (others.length >= LIB_ENTREES_MAX) throw new Error('bibliotheque_pleine');
  const removed = (doc.removed ?? []).filter(one => one !== entree.id && one !== exactly(entree));
  const next = manifesteSuivant(doc, { entries: [...others, entree], removed }, authorship);
  if (manifesteValide(next).length) throw new Error('manifeste_trop_gros');
  return next;
}

export function retirerEntree(doc: LibraryManifest, entreeId: string, authorship: Authorship = {}): LibraryManifest {
  const entries = (doc.entries ?? []).filter(({ id }) => id !== entreeId);
  if (entries.length === (doc.entries ?? []).length) throw new Error('entree_inconnue');
  return manifesteSuivant(doc, { entries, removed: union(doc.removed, [entreeId]) }, authorship);
}

/**
 * A removal that concerns one author's document alone: somebody else may have listed his own under its id, to have both removed. Former
 * versions know only ids, and keep this among them without effect.
 */
export const exactly = ({ id, author }: Named): string => `${id} ${author}`;

/** Whether a document is among these removals. */
export function isAmong(removed: readonly string[]): (entry: LibraryEntry) => boolean {
  const all = new Set(removed);
  return entry => all.has(entry.id) || all.has(exactly(entry));
}

/** Without the ids whose author is known. */
export function precise(removed: readonly string[]): string[] {
  const known = new Set(removed.filter(one => one.includes(' ')).map(one => one.slice(0, one.indexOf(' '))));
  return removed.filter(one => !known.has(one));
}

/** The latest of them, as many of each author: nobody has what others have removed forgotten. */
export function union(some: readonly string[] = [], others: readonly string[] = [], size = REMOVED_SIZE): string[] {
  const all = [...new Set([...some, ...others])];
  const counts = new Map<string | undefined, number>();
  const places = all.toReversed().map(one => {
    const author = one.split(' ')[1];
    const place = (counts.get(author) ?? 0) + 1;
    counts.set(author, place);
    return { one, place };
  });
  let room = size;
  const fits = ({ one }: { one: string }) => {
    room -= JSON.stringify(one).length + 1;
    return room >= 0;
  };
  const latest = places.toSorted((a, b) => a.place - b.place).slice(0, REMOVED_MAX);
  const kept = new Set(latest.filter(fits).map(({ one }) => one));
  return all.filter(one => kept.has(one));
}

interface Fusion {
  manifeste: LibraryManifest;
  applique: boolean;
  raison: 'initial' | 'vide' | 'perimee' | 'identique' | 'plus_recent';
}

/** Which of two manifests is the newer one: its number and signer hold. Which documents do is for `reunir` to say. */
export function fusionner(local: LibraryManifest | null | undefined, recu: LibraryManifest): Fusion {
  if (!local) return { manifeste: recu, applique: true, raison: 'initial' };
  const keep = (raison: Fusion['raison']): Fusion => ({ manifeste: local, applique: false, raison });
  if (!isRecord(recu)) return keep('vide');
  const ahead = (recu.version || 0) - (local.version || 0);
  if (ahead < 0) return keep('perimee');
  const order = ({ updatedAt, updatedBy }: LibraryManifest) => `${updatedAt || 0}:${updatedBy ?? ''}`;
  if (ahead === 0 && order(recu) <= order(local)) return keep('identique');
  const removed = union(local.removed, recu.removed);
  const gone = new Set(removed);
  const entries = (recu.entries ?? []).filter(entry => entry && !gone.has(entry.id));
  return { manifeste: { ...recu, entries, removed }, applique: true, raison: 'plus_recent' };
}

/**
 * The documents and removals that hold once a manifest has come. Documents add up, as every member gets every manifest: only their
 * author changes them, and only he or whoever leads the group removes them. What an admin has removed is there again where whoever puts him
 * lower has not heard of it. `newer`: the manifest also tells of what others have added; an old one may not know that it is gone. `isSelf`: it
 * is from another device of this user. `isUnsure`: this device may not have heard of some of them yet.
 */
export function reunir(
  local: LibraryManifest,
  recu: LibraryManifest,
  {
    newer,
    leads,
    isSelf,
    isUnsure,
    admins,
  }: { newer: boolean; leads: boolean; isSelf: boolean; isUnsure: boolean; admins?: UserId[] },
): Pick<LibraryManifest, 'entries' | 'removed' | 'removedBy' | 'overruled'> {
  const held = new Map(local.entries.map(entry => [entry.id, entry]));
  const isOwn = (entry?: Named) => entry?.author === recu.signer;
  /** Whether its signer is believed whose documents they are. */
  const isTrusted = leads || isSelf;
  /** What is left to those who lead the group is taken up by nothing else that a member's list says. */
  const reserve = isTrusted ? 0 : RESERVE_SIZE;
  const { overruled = [] } = recu;
  /** Who leads the group has put somebody lower, and this device has not heard of it until now. */
  const isJudgement = leads && overruled.some(id => !local.overruled?.includes(id));
  const isFrom = ({ removedBy = {} }: LibraryManifest, one: string, people: readonly UserId[]) =>
    own(removedBy, one)?.some(id => people.includes(id));
  // Whoever passes a removal on may not have heard yet that its author is overruled
  const unheardOf = isJudgement ? [] : (local.overruled ?? []).filter(id => !overruled.includes(id));
  const told = precise(recu.removed.filter(one => !isFrom(recu, one, unheardOf)));
  const isDropped = isAmong(told);
  const dropped = local.entries.filter(entry => (leads || isOwn(entry)) && isDropped(entry));
  // He can invent so many removals that nobody knows any more which are his
  const isBack = (one: string) => isFrom(local, one, overruled) ?? true;
  const back = new Set(isJudgement ? recu.entries.map(exactly).filter(isBack) : []);
  const before = local.removed.filter(one => !back.has(one));
  // The list that has added it may come later, from his other device. He can invent any number of them
  const named = told
    .map(one => one.split(' ') as [string, UserId?])
    .map(([id, author = recu.signer!]) => ({ id, author }))
    .filter(one => isOwn(one) && isNamedFor(one));
  const unheard = union(named.slice(-LIB_ENTREES_MAX).map(exactly), [], isTrusted ? REMOVED_SIZE : roomIn(local) - reserve);
  const gone = precise(union(before, [...unheard, ...(leads ? told : []), ...dropped.map(exactly)]));
  const isGone = isAmong(gone);
  const listed = recu.entries.filter(entry => !isGone(entry));
  /** In which form a document of this list is kept. */
  const judged = (entry: LibraryEntry): LibraryEntry => {
    if (isTrusted) return entry;
    const { claimed: _, ...given } = entry;
    if (!isOwn(entry)) return { ...given, hearsay: true, ...(isUnsure && { claimed: true }) };
    const former = held.get(entry.id);
    const isSame = former?.author === entry.author;
    const isOpen = isSame ? isDisputable(former) : isUnsure;
    if (!isOpen || isNamedFor(entry)) return given;
    return { ...given, claimed: true, deniedBy: isSame ? former.deniedBy : undefined };
  };
  /** Whether a document takes the place of the one under its id. His device may pass on what somebody else has listed under his name. */
  const renews = (entry: LibraryEntry, former: LibraryEntry) => {
    if (entry.hearsay || !(isTrusted || isOwn(entry))) return false;
    if (former.author === entry.author) return former.hearsay || isOwn(entry);
    // A member may have been quicker than the author to use an id: he whom it tells gets it back, and where it tells nobody, this user.
    if (isNamedFor(former)) return false;
    return isNamedFor(entry) || (isSelf && isOwn(entry)) || (isTrusted && isDisputable(former) && !entry.claimed);
  };
  /** Somebody else knows it from its author as well. */
  const isBorneOut = (former: LibraryEntry, entry: LibraryEntry) =>
    former.claimed && !former.hearsay && !isOwn(entry) && !isDisputable(entry) && contentOf(entry) === contentOf(former);
  /** Another author is named, and not by the one held. */
  const isDenied = (former: LibraryEntry, entry: LibraryEntry) =>
    isDisputable(former) && !isDisputable(entry) && !isNamedFor(former) && ![entry.author, recu.signer].includes(former.author);
  const renewed = new Map<string, LibraryEntry>();
  for (const entry of listed) {
    const former = held.get(entry.id);
    if (!former) continue;
    if (renews(entry, former)) renewed.set(entry.id, judged(entry));
    else if (isBorneOut(former, entry)) renewed.set(entry.id, { ...former, claimed: undefined });
    else if (isDenied(former, entry)) {
      const isSecond = former.deniedBy && former.deniedBy !== recu.signer; // the first may want it for himself
      renewed.set(entry.id, isSecond ? judged(entry) : { ...former, deniedBy: recu.signer! });
    }
  }
  const kept = local.entries.filter(entry => !isGone(entry));
  const removers = { ...local.removedBy };
  // Who passes a removal on may not be its author, and its author may name somebody else
  for (const one of dropped.map(exactly)) removers[one] ??= [...(own(recu.removedBy ?? {}, one) ?? []), recu.signer!];
  const judgement = {
    removedBy: Object.fromEntries(
      Object.entries(removers)
        .filter(([one]) => gone.includes(one))
        .slice(-LIB_ENTREES_MAX),
    ),
    overruled: union(local.overruled, leads ? overruled : [], OVERRULED_SIZE),
  };
  // What is gone is remembered as long as there is room for what those who lead the group list
  const news = leads ? listed.filter(entry => !held.has(entry.id) && isLed(entry, admins)) : [];
  let room = roomIn({ ...recu, ...judgement, entries: [...kept, ...news], removed: gone });
  const removed = room < 0 ? union(gone, [], canonicalJson(gone).length + room) : gone;
  const entries = kept.map(entry => {
    const next = renewed.get(entry.id) ?? entry;
    const growth = next === entry ? 0 : canonicalJson(next).length - canonicalJson(entry).length;
    if (growth > Math.max(0, room - reserve)) return entry;
    room -= growth;
    return next;
  });
  const present = new Set(entries.map(({ id }) => id));
  const isNews = (entry: LibraryEntry) => newer || isTrusted || (isOwn(entry) && !entry.hearsay);
  const added = listed.filter(entry => !present.has(entry.id) && isNews(entry)).map(judged);
  // Its signer may have just listed the last of them, and this device lack more than that. Those with room of their own need none of the others'
  const rankOf = (entry: LibraryEntry) => (isLed(entry, admins) ? 2 : isOwn(entry) ? 0 : 1);
  const byRank = added.toSorted((a, b) => rankOf(a) - rankOf(b));
  const known = new Set(recu.entries.map(({ id }) => id));
  const isWhole = isTrusted && entries.every(({ id }) => known.has(id)); // then it may be as full as its signer's
  const placed = new Set(fitting({ ...recu, ...judgement, entries, removed }, byRank, isWhole ? undefined : admins));
  return { ...judgement, entries: [...entries, ...added.filter(entry => placed.has(entry))], removed };
}

const isLed = ({ author, hearsay }: LibraryEntry, admins?: readonly UserId[]): boolean => !hearsay && !!admins?.includes(author);

/** Characters that a manifest can still take: with more, nobody would take it. */
const roomIn = (doc: LibraryManifest): number => LIB_MANIFESTE_MAX - SIGNATURE_MAX - canonicalJson(doc).length;

/** Those of these documents for which a manifest has room. With `admins`, who lead the group, some of it is theirs alone. */
export function fitting(doc: LibraryManifest, added: readonly LibraryEntry[], admins?: readonly UserId[]): LibraryEntry[] {
  let places = LIB_ENTREES_MAX - doc.entries.length;
  let room = added.length && roomIn(doc);
  return added.filter(entry => {
    const size = canonicalJson(entry).length + 1;
    const isFree = !admins || isLed(entry, admins);
    if (places <= (isFree ? 0 : RESERVE) || size > room - (isFree ? 0 : RESERVE_SIZE)) return false;
    places -= 1;
    room -= size;
    return true;
  });
}
