/**
 * Minutes are computed from the messages of a conversation. This reads them more kindly than the cards do: a field that makes no
 * sense is left out or takes its default, so that one old or odd message costs no other line of the minutes.
 */
import {
  PRESENCES,
  type Presence,
  REUNION_DECISION_MAX,
  REUNION_DUREE,
  REUNION_DUREE_MAX,
  REUNION_DUREE_MIN,
  REUNION_ORDRE_MAX,
  REUNION_POINT_MAX,
  REUNION_TITRE_MAX,
  REUNION_TITRE_MIN,
} from '../../core/coordination/reunions.ts';
import {
  TACHE_DETAILS_MAX,
  TACHE_ETATS,
  TACHE_PRIORITES,
  TACHE_TITRE_MAX,
  TACHE_TITRE_MIN,
} from '../../core/coordination/taches.ts';
import type { EtatTache } from '../../core/coordination/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';

/**
 * The default limit of `uneLigne`, and the longest title that minutes can have.
 */
export const CR_TITRE_MAX = 160;
/**
 * For names of people and chats; the MIME types are cut at the same length.
 */
const NOM_MAX = 120;
const FICHIER_MAX = 200;
/** Longer than any title: only what is measured is cut there. */
const READ_MAX = 1000;
/** French whatever the language: the documents are. */
const LIBELLE_MOI = 'Moi';

export type Priorite = (typeof TACHE_PRIORITES)[number];

/**
 * What `normaliserReunion` lets through: a title within the limits, a time above 0 and a duration
 * in range. Code that holds one need not check these again.
 */
export interface ReunionCr {
  titre: string;
  ordreDuJour: string[];
  quand: number;
  dureeMin: number;
}
/**
 * Null stands for nobody, no deadline and no meeting. In `ModeleDocument` the same gaps are the
 * empty text or 0.
 */
interface TacheCr {
  titre: string;
  details: string;
  assigneA: string | null;
  echeance: number | null;
  priorite: Priorite;
  etat: EtatTache;
  reunionId: string | null;
}
/**
 * What the kinds of entries share. Decisions and presences are kept only with both ids and a valid
 * time; a file or a task may have a `ts` of 0, which means that none was readable.
 */
interface Entree {
  messageId: string;
  auteurId: UserId;
  auteur: string;
  ts: number;
}
/**
 * Where there is a list, the counts come from it. A `Bilan` read from counts alone has a `total`
 * above 0 and an empty `liste`, so test `total` to know whether there is something to show.
 */
export interface Bilan<P> {
  presents: number;
  retards: number;
  absents: number;
  total: number;
  liste: P[];
}
export interface CompteRendu {
  titre: string;
  quand: number | null;
  reunion: ReunionCr | null;
  ordreDuJour: string[];
  decisions: (Entree & { reunionId: string; texte: string })[];
  /**
   * The outer `etat` is the current one, after the updates; `tache` keeps the task as it was first
   * written, so the two may differ.
   */
  actions: (Entree &
    TacheCr & { tacheId: string; assigneId: string | null; assigne: string; enRetard: boolean; tache: TacheCr })[];
  presences: Bilan<Entree & { presence: Presence }>;
  fichiers: (Entree & { nom: string; taille: number; mime: string })[];
  participants: string[];
  genereLe: number;
}

/** What the documents show, without ids. 0 stands for a time that is missing, the empty text for a missing priority. */
export interface ModeleDocument {
  titre: string;
  reunion: ReunionCr | null;
  ordreDuJour: string[];
  participants: string[];
  decisions: { auteur: string; texte: string; ts: number }[];
  actions: {
    titre: string;
    details: string;
    assigne: string;
    echeance: number;
    priorite: Priorite | '';
    etat: EtatTache;
    enRetard: boolean;
  }[];
  presences: Bilan<{ auteur: string; presence: Presence }>;
  fichiers: { nom: string; auteur: string; taille: number; mime: string }[];
  genereLe: number;
}

// ---- Reading

type Fields = Record<string, unknown>;

/**
 * Arrays are objects too for `typeof`, and are excluded so that a list is not read as a record.
 */
export const estObjet = (valeur: unknown): valeur is Fields =>
  typeof valeur === 'object' && valeur !== null && !Array.isArray(valeur);

/** A field, or undefined when it cannot be read. */
export function valeurSure(objet: unknown, cle: string): unknown {
  try {
    return estObjet(objet) ? objet[cle] : undefined;
  } catch {
    return undefined; // a getter of a damaged record
  }
}

/**
 * Anything but a string gives the empty text and is not converted: the number 12 becomes "" and
 * not "12". Line breaks inside the text stay.
 */
export const texte = (valeur: unknown): string => (typeof valeur === 'string' ? valeur.trim() : '');

/**
 * White space is collapsed before the cut, so indentation and line breaks do not use up the limit.
 */
export const uneLigne = (valeur: unknown, max = CR_TITRE_MAX): string =>
  typeof valeur === 'string' ? valeur.replace(/\s+/g, ' ').trim().slice(0, max) : '';

/** Any value on one line. */
export const aplatir = (valeur: unknown): string =>
  String(valeur ?? '')
    .replace(/\s*[\n\r]\s*/g, ' ') // a lone carriage return ends a line in Markdown as well
    .trim();

/**
 * A count of milliseconds from 0 up, without fractions. 0 passes here; `instant` is the stricter
 * one.
 */
export const horodatage = (valeur: unknown): valeur is number => Number.isSafeInteger(valeur) && (valeur as number) >= 0;

const identifiant = texte;
/**
 * For a meeting's time and for deadlines, where 0 means not set and becomes null.
 */
const instant = (valeur: unknown): number | null => (horodatage(valeur) && valeur > 0 ? valeur : null);
/**
 * An unreadable size counts as 0, so the file keeps its place in the list.
 */
const size = (valeur: unknown): number => (Number.isFinite(valeur) && (valeur as number) >= 0 ? (valeur as number) : 0);
/**
 * Comparison is strict, with no trimming or change of case. Undefined lets the caller choose
 * between a default, with `??`, and dropping the item.
 */
const oneOf = <T extends string>(values: readonly T[], valeur: unknown): T | undefined => values.find(one => one === valeur);

/** What each item gives; one that gives nothing or cannot be read is passed over alone. */
function eachOf<T>(list: unknown, read: (item: Fields, at: number) => T | null | undefined): T[] {
  const found: T[] = [];
  // A value that is not a list is read as an empty one, so callers can pass a field unchecked.
  for (const [at, item] of (Array.isArray(list) ? list : []).entries()) {
    try {
      const entry = estObjet(item) ? read(item, at) : null;
      if (entry) found.push(entry);
    } catch {
      // A damaged item costs no other
    }
  }
  return found;
}

/**
 * Tries in turn the user's own label, the name lookup and the id itself. The empty text comes back
 * only when the id is missing, or is nothing but white space; `build` filters such names out of
 * the participants.
 */
function nomAffiche(auteurId: unknown, nomDe: unknown, moi: string): string {
  if (typeof auteurId !== 'string' || !auteurId) return '';
  if (moi && auteurId === moi) return LIBELLE_MOI;
  try {
    const nom = typeof nomDe === 'function' ? uneLigne(nomDe(auteurId), NOM_MAX) : '';
    if (nom) return nom;
  } catch {
    // The id names them as well
  }
  return uneLigne(auteurId, NOM_MAX);
}

/**
 * A point that is too long is dropped, not cut, which is why it is read up to `READ_MAX` before
 * being measured. Filtering before the slice keeps rejected points from taking the places of good
 * ones.
 */
function normaliserOrdre(valeur: unknown): string[] {
  const points = (Array.isArray(valeur) ? valeur : []).map(point => uneLigne(point, READ_MAX));
  return points.filter(point => point && point.length <= REUNION_POINT_MAX).slice(0, REUNION_ORDRE_MAX);
}

/**
 * Title and time are required and their absence costs the meeting; the rest has a fallback.
 * Reading the title with the usual limit would cut a title that is too long before its length
 * could be judged.
 */
function normaliserReunion(valeur: unknown): ReunionCr | null {
  const titre = uneLigne(valeurSure(valeur, 'titre'), READ_MAX);
  const quand = instant(valeurSure(valeur, 'quand'));
  if (titre.length < REUNION_TITRE_MIN || titre.length > REUNION_TITRE_MAX || !quand) return null;
  const duree = valeurSure(valeur, 'dureeMin');
  // A length out of range, or not a whole number, becomes the default duration and is not moved to
  // the nearest bound.
  const dureeMin = horodatage(duree) && duree >= REUNION_DUREE_MIN && duree <= REUNION_DUREE_MAX ? duree : REUNION_DUREE;
  return { titre, ordreDuJour: normaliserOrdre(valeurSure(valeur, 'ordreDuJour')), quand, dureeMin };
}

/**
 * A title out of range or overlong details refuse the task. An unknown priority or state takes its
 * default, and an unusable deadline becomes null.
 */
function normaliserTache(valeur: unknown): TacheCr | null {
  const titre = uneLigne(valeurSure(valeur, 'titre'), READ_MAX);
  const details = texte(valeurSure(valeur, 'details'));
  if (titre.length < TACHE_TITRE_MIN || titre.length > TACHE_TITRE_MAX || details.length > TACHE_DETAILS_MAX) return null;
  return {
    titre,
    details,
    assigneA: texte(valeurSure(valeur, 'assigneA')) || null,
    echeance: instant(valeurSure(valeur, 'echeance')),
    priorite: oneOf(TACHE_PRIORITES, valeurSure(valeur, 'priorite')) ?? 'normale',
    etat: oneOf(TACHE_ETATS, valeurSure(valeur, 'etat')) ?? 'a-faire',
    reunionId: texte(valeurSure(valeur, 'reunionId')) || null,
  };
}

/**
 * Counts are derived from the list here, so they cannot disagree with the names shown under them.
 */
function bilanPresence<P extends { presence: Presence }>(liste: P[]): Bilan<P> {
  const count = (value: Presence) => liste.filter(({ presence }) => presence === value).length;
  return { presents: count('present'), retards: count('retard'), absents: count('absent'), total: liste.length, liste };
}

// ---- Building

export interface CompteRenduOptions {
  /**
   * Anything but an array makes `construireCompteRendu` return null.
   */
  messages: unknown;
  /** Only its name is read. */
  chat?: unknown;
  /** The meeting; without one, the minutes are those of the whole conversation. */
  reunionId?: unknown;
  /**
   * Gives a name for an id. If it is missing, throws or gives nothing, the id is shown.
   */
  nomDe?: unknown;
  moi?: unknown;
  /**
   * The moment that decides which tasks are late, and the one printed on the documents. Without a
   * valid one the clock is read.
   */
  maintenant?: unknown;
}

/** The minutes of a meeting or of a conversation; null when there is no such meeting. */
export function construireCompteRendu(options: CompteRenduOptions): CompteRendu | null {
  try {
    // `build` relies on this check for `messages`. Null means to the caller that there are no
    // minutes, whether for lack of input, of the meeting, or after an error.
    return estObjet(options) && Array.isArray(options.messages) ? build(options, options.messages) : null;
  } catch (error) {
    console.warn('[kelva] compte rendu', error);
    return null;
  }
}

/** The latest of each, by time; of equal times the one further down the list. */
function keepLatest<T extends { ts: number }>(kept: Map<string, T>, key: string, entry: T): void {
  // Times are 0 or more, so the first entry passes against the default 0. With times 5, 3 and 5
  // for one key, the second is ignored and the last replaces the first.
  if ((kept.get(key)?.ts ?? 0) <= entry.ts) kept.set(key, entry); // a `Map` keeps the place of the first
}

/**
 * Finds the meeting first, then goes through the messages once to collect entries, and settles the
 * tasks last, when the state updates have been seen.
 */
function build({ chat, reunionId, nomDe, moi: me, maintenant }: CompteRenduOptions, messages: unknown[]): CompteRendu | null {
  const moi = typeof me === 'string' ? me : '';
  const genereLe = horodatage(maintenant) ? maintenant : Date.now();
  // Undefined, null and the empty text ask for the whole conversation. Something else that is no
  // usable id, such as a number or blanks, gives null two lines below, so that a bad id does not
  // bring up the minutes of everything.
  const isWhole = reunionId === undefined || reunionId === null || reunionId === '';
  const wanted = isWhole ? '' : identifiant(reunionId);
  if (!isWhole && !wanted) return null;
  const name = (id: unknown) => nomAffiche(id, nomDe, moi);
  // Ids in the order in which they are first met, which becomes the order of the participants.
  // They turn into names at the end, where equal names merge and empty ones go.
  const people = new Set<string>();

  // Three outcomes: null for a whole conversation, the first valid meeting with that id, or
  // undefined when there is none. The last one ends the building.
  const meeting = isWhole
    ? null
    : eachOf(messages, ({ id, kind, deleted, senderId, reunion }) => {
        if (deleted || kind !== 'reunion' || identifiant(id) !== wanted) return null;
        const valid = normaliserReunion(reunion);
        return valid && { reunion: valid, auteurId: identifiant(senderId) };
      })[0];
  if (meeting === undefined) return null;
  // The one who called the meeting is added first and so leads the list of participants.
  if (meeting) people.add(meeting.auteurId);

  const decisions: CompteRendu['decisions'] = [];
  const declared = new Map<string, Entree & { presence: Presence }>();
  const tasks: (Entree & { tache: TacheCr })[] = [];
  const fichiers: CompteRendu['fichiers'] = [];
  // By task id. Updates wait here because one may come before its task in the list; they are
  // applied after the loop.
  const states = new Map<string, { etat: EtatTache; ts: number }>();
  // `eachOf` serves as a loop that survives a damaged message. Its result is not used: the
  // callback fills the collections above, and `return` means going on to the next message.
  eachOf(messages, message => {
    if (message.deleted || message.system) return;
    const { kind, ts: dated } = message;
    const auteurId = identifiant(message.senderId);
    const ts = horodatage(dated) ? dated : 0;
    const entry: Entree = { messageId: identifiant(message.id), auteurId, auteur: name(auteurId), ts };
    // Asked of decisions and presences, where author and time are part of the statement. A task
    // needs its message id alone, as the updates refer to it.
    const isKnown = !!entry.messageId && !!auteurId && horodatage(dated);
    // In a whole conversation whoever wrote takes part; for a meeting, people are added below by
    // what they did for it.
    if (isWhole) people.add(auteurId);

    // Read before the kinds are told apart, so a message of another kind can bring a file too. An
    // attachment without a name is left out.
    const nom = uneLigne(valeurSure(message.attachment, 'name'), FICHIER_MAX);
    if (nom) {
      const taille = size(valeurSure(message.attachment, 'size'));
      fichiers.push({ ...entry, nom, taille, mime: uneLigne(valeurSure(message.attachment, 'mime'), NOM_MAX) });
    }

    if (kind === 'reunion-decision') {
      const about = identifiant(message.reunionId);
      const said = texte(message.decision);
      // A decision has to name a meeting even in the minutes of a whole conversation, where it may
      // be whichever one. Text over the limit drops the decision, since a cut one could say
      // something else.
      if (!about || (!isWhole && about !== wanted) || !isKnown || !said || said.length > REUNION_DECISION_MAX) return;
      decisions.push({ ...entry, reunionId: about, texte: said });
      people.add(auteurId);
    } else if (kind === 'presence') {
      const presence = oneOf(PRESENCES, message.presence);
      // Presence has a meaning for one meeting only, so a whole conversation has none.
      if (isWhole || identifiant(message.reunionId) !== wanted || !presence || !isKnown) return;
      // Keyed by author: someone who first said present and later absent is counted once, as
      // absent.
      keepLatest(declared, auteurId, { ...entry, presence });
      people.add(auteurId);
    } else if (kind === 'tache') {
      const tache = normaliserTache(message.tache);
      // A whole conversation takes its tasks with or without a meeting; the minutes of a meeting
      // take those that refer to it.
      if (!tache || !entry.messageId || (!isWhole && tache.reunionId !== wanted)) return;
      tasks.push({ ...entry, tache });
      people.add(auteurId);
    } else if (kind === 'tache-maj') {
      const tacheId = identifiant(message.tacheId);
      const etat = oneOf(TACHE_ETATS, message.etatTache);
      // An update without a valid time has a `ts` of 0 and so gives way to a dated one, wherever
      // it stands in the list.
      if (tacheId && etat) keepLatest(states, tacheId, { etat, ts });
    }
  });

  const actions = tasks.map(({ tache, ...entry }) => {
    const { assigneA, echeance } = tache;
    // An update wins over the state written in the task, whatever their times.
    const etat = states.get(entry.messageId)?.etat ?? tache.etat;
    // The deadline itself is not yet late: with `echeance` 1000, the task is late from `genereLe`
    // 1001 on. A finished task is not late, however old its deadline.
    const enRetard = echeance !== null && echeance < genereLe && etat !== 'termine';
    // Someone who was given a task at a meeting is listed even without having written. In a whole
    // conversation, taking part means writing.
    if (!isWhole && assigneA) people.add(assigneA);
    const assigned = { assigneId: assigneA, assigne: name(assigneA) };
    // `etat` has to follow the spread of `tache`, or the state first written would cover the
    // current one. The nested copy keeps that first state.
    return { ...tache, ...entry, ...assigned, tacheId: entry.messageId, etat, enRetard, tache: { ...tache } };
  });
  return {
    titre: meeting ? meeting.reunion.titre.slice(0, CR_TITRE_MAX) : titreParDefaut(chat),
    quand: meeting?.reunion.quand ?? null,
    reunion: meeting?.reunion ?? null,
    ordreDuJour: meeting?.reunion.ordreDuJour ?? [],
    decisions,
    actions,
    presences: bilanPresence([...declared.values()]),
    fichiers,
    participants: [...new Set([...people].map(name).filter(Boolean))],
    genereLe,
  };
}

function titreParDefaut(chat: unknown): string {
  // A chat that is missing, or has no readable name, leaves the default title alone, without the
  // dash. `baseFichier` takes this prefix and dash off again for file names.
  const nom = uneLigne(valeurSure(chat, 'name'), NOM_MAX);
  return (nom ? `${t('cr.titreDefaut')} — ${nom}` : t('cr.titreDefaut')).slice(0, CR_TITRE_MAX);
}

// ---- Any value as a document

/** What a document shows of any value given as minutes, be it nothing. */
export function normaliserModele(modele: unknown): ModeleDocument {
  // Each field is read through `valeurSure`, so a value that is no object, or a getter that
  // throws, counts as a missing field.
  const read = (cle: string) => valeurSure(modele, cle);
  const reunion = normaliserReunion(read('reunion'));
  // The list given on the minutes goes first; when nothing usable is in it, that of the meeting
  // takes its place.
  const ordreDuJour = normaliserOrdre(read('ordreDuJour'));
  const participants = read('participants');
  const genereLe = read('genereLe');
  return {
    titre: uneLigne(read('titre')) || reunion?.titre || t('cr.titreDefaut'),
    genereLe: horodatage(genereLe) ? genereLe : Date.now(),
    reunion,
    ordreDuJour: ordreDuJour.length ? ordreDuJour : (reunion?.ordreDuJour ?? []),
    participants: [
      ...new Set((Array.isArray(participants) ? participants : []).map(nom => uneLigne(nom, NOM_MAX)).filter(Boolean)),
    ],
    decisions: eachOf(read('decisions'), item => {
      // The text is looked for under two names, `texte` first. An entry with neither is dropped,
      // while one without author or time stays.
      const said = texte(item.texte) || texte(item.decision);
      return said ? { auteur: uneLigne(item.auteur, NOM_MAX), texte: said, ts: horodatage(item.ts) ? item.ts : 0 } : null;
    }),
    actions: eachOf(read('actions'), action),
    presences: presencesDuModele(read('presences')),
    fichiers: eachOf(read('fichiers'), item => {
      // Without a name under either key there is nothing to list, and the file is left out
      // whatever its size.
      const nom = uneLigne(item.nom, FICHIER_MAX) || uneLigne(item.name, FICHIER_MAX);
      const rest = { auteur: uneLigne(item.auteur, NOM_MAX), taille: size(item.taille), mime: uneLigne(item.mime, NOM_MAX) };
      return nom ? { nom, ...rest } : null;
    }),
  };
}

/**
 * Takes a flat action as well as one that has its fields under `tache`. The outer field goes
 * first, so for actions from `build` the current state is shown and not the one first written.
 */
function action(item: Fields): ModeleDocument['actions'][number] | null {
  const nested = (cle: string) => valeurSure(item.tache, cle);
  const titre = uneLigne(item.titre, READ_MAX) || uneLigne(nested('titre'), READ_MAX);
  if (!titre || titre.length > TACHE_TITRE_MAX) return null;
  // Overlong details are cut here, whereas `normaliserTache` refuses the task. An unknown priority
  // becomes the empty text, which the documents leave out, instead of "normale".
  return {
    titre,
    details: (texte(item.details) || texte(nested('details'))).slice(0, TACHE_DETAILS_MAX),
    assigne: uneLigne(item.assigne, NOM_MAX),
    echeance: instant(item.echeance ?? nested('echeance')) ?? 0,
    priorite: oneOf(TACHE_PRIORITES, item.priorite ?? nested('priorite')) ?? '',
    etat: oneOf(TACHE_ETATS, item.etat ?? nested('etat')) ?? 'a-faire',
    enRetard: !!item.enRetard,
  };
}

function presencesDuModele(valeur: unknown): ModeleDocument['presences'] {
  const liste = eachOf(valeurSure(valeur, 'liste'), item => {
    const presence = oneOf(PRESENCES, item.presence);
    // A known presence is kept even when neither name nor id can be read, so that the totals stay
    // right.
    return presence && { auteur: uneLigne(item.auteur, NOM_MAX) || uneLigne(item.auteurId, NOM_MAX), presence };
  });
  // A list with usable entries overrides the counts that came with it, which might not match.
  if (liste.length) return bilanPresence(liste);
  const count = (cle: string) => {
    const n = valeurSure(valeur, cle);
    return horodatage(n) ? n : 0;
  };
  const [presents, retards, absents] = [count('presents'), count('retards'), count('absents')];
  // Without a list the counts stand alone: 3 present and 1 absent give a `total` of 4 over an
  // empty `liste`, enough for the documents to show the section.
  return { presents, retards, absents, total: presents + retards + absents, liste };
}
