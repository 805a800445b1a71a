/** Revision cards: kept on this device alone, and brought back when they are about to be forgotten. */
import { db } from '../transport/db.ts';
import { attempt, isRecord, trimmed } from '../transport/reading.ts';

export const FICHE_QUESTION_MAX = 300;
export const FICHE_REPONSE_MAX = 2000;
export const FICHES_MAX = 2000;
/** From the hardest to the easiest. */
export const NOTES = ['encore', 'difficile', 'bien', 'facile'] as const;
export const CLE_FICHES = 'fiches';

export type Note = (typeof NOTES)[number];

export interface Fiche {
  id: string;
  question: string;
  reponse: string;
  creee: number;
  /** The next review. */
  dueAt: number;
  intervalle: number;
  /** Grades other than "encore", since the last "encore". */
  repetitions: number;
  facilite: number;
  derniereNote: Note | null;
}

export interface StatistiquesFiches {
  total: number;
  dues: number;
  apprises: number;
  prochaine: number | null;
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const JOUR = 24 * HOUR;
const QUESTION_MIN = 3;
const DELAI_ENCORE = 10 * MINUTE;
const FACILITE_DEPART = 2.5;
const FACILITE_MIN = 1.3;
const FACILITE_MAX = 3;
const INTERVALLE_BIEN_MAX = 180 * JOUR;
const INTERVALLE_FACILE_MAX = 365 * JOUR;

const isNotNegative = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;

/** The clean form of a card, or null. */
export function ficheValide(valeur: unknown): Fiche | null {
  return attempt(() => (isRecord(valeur) ? cleanCard(valeur) : null), null);
}

function cleanCard(valeur: Record<string, unknown>): Fiche | null {
  const [id, question, reponse] = [trimmed(valeur.id), trimmed(valeur.question), trimmed(valeur.reponse)];
  if (!id || !question || !reponse || question.length > FICHE_QUESTION_MAX || reponse.length > FICHE_REPONSE_MAX) return null;
  const { creee, dueAt, intervalle, repetitions, facilite } = valeur;
  if (!isNotNegative(creee) || !isNotNegative(dueAt) || !isNotNegative(intervalle)) return null;
  if (!Number.isSafeInteger(repetitions) || (repetitions as number) < 0) return null;
  if (typeof facilite !== 'number' || !(facilite >= FACILITE_MIN && facilite <= FACILITE_MAX)) return null;
  const derniereNote = (valeur.derniereNote ?? null) as Note | null;
  if (derniereNote !== null && !NOTES.includes(derniereNote)) return null;
  return { id, question, reponse, creee, dueAt, intervalle, repetitions: repetitions as number, facilite, derniereNote };
}

let made = 0;
function newId(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID();
  made += 1;
  const random = crypto.getRandomValues(new Uint32Array(1))[0]!;
  return `f_${[Date.now(), made, random].map(part => part.toString(36)).join('_')}`;
}

/** A new card, due at once; null when a text does not do. */
export function nouvelleFiche(valeur: unknown, maintenant = Date.now()): Fiche | null {
  if (!isRecord(valeur) || !isNotNegative(maintenant) || trimmed(valeur.question).length < QUESTION_MIN) return null;
  return ficheValide({
    id: newId(),
    question: valeur.question,
    reponse: valeur.reponse,
    creee: maintenant,
    dueAt: maintenant,
    intervalle: 0,
    repetitions: 0,
    facilite: FACILITE_DEPART,
    derniereNote: null,
  });
}

/** What a grade makes of a card: how long it rests, and how easy it is from then on. */
const PLANS: Record<Note, (fiche: Fiche) => [intervalle: number, facilite: number]> = {
  encore: ({ facilite }) => [0, facilite - 0.2],
  difficile: ({ intervalle, facilite }) => [Math.max(JOUR, intervalle * 1.2), facilite - 0.15],
  bien: ({ intervalle, repetitions, facilite }) => [
    repetitions ? Math.min(INTERVALLE_BIEN_MAX, intervalle * 2.3) : JOUR,
    facilite,
  ],
  facile: ({ intervalle, repetitions, facilite }) => [
    repetitions ? Math.min(INTERVALLE_FACILE_MAX, intervalle * facilite * 1.3) : 2 * JOUR,
    facilite + 0.15,
  ],
};

/** The card as a grade plans it anew; null when there is nothing to plan. */
export function planifierFiche(fiche: unknown, note: unknown, maintenant = Date.now()): Fiche | null {
  const valide = ficheValide(fiche);
  if (!valide || !NOTES.includes(note as Note) || !isNotNegative(maintenant)) return null;
  const [rest, ease] = PLANS[note as Note](valide);
  const intervalle = Math.round(rest);
  const facilite = Math.min(FACILITE_MAX, Math.max(FACILITE_MIN, Math.round(ease * 100) / 100));
  return ficheValide({
    ...valide,
    dueAt: maintenant + (note === 'encore' ? DELAI_ENCORE : intervalle),
    intervalle,
    repetitions: note === 'encore' ? 0 : valide.repetitions + 1,
    facilite,
    derniereNote: note,
  });
}

/** The order in which cards are kept and reviewed. */
export function compareFiches(a: Fiche, b: Fiche): number {
  return a.dueAt - b.dueAt || a.creee - b.creee || (a.id < b.id ? -1 : Number(a.id > b.id));
}

const validCards = (fiches: unknown): Fiche[] =>
  Array.isArray(fiches) ? fiches.map(ficheValide).filter(fiche => fiche !== null) : [];

/** The cards to review now. */
export function fichesDues(fiches: unknown, maintenant = Date.now()): Fiche[] {
  if (!isNotNegative(maintenant)) return [];
  return validCards(fiches)
    .filter(({ dueAt }) => dueAt <= maintenant)
    .sort(compareFiches);
}

/** When the next review is, or null. */
export function prochaineRevision(fiches: unknown, maintenant = Date.now()): number | null {
  return statistiquesFiches(fiches, maintenant).prochaine;
}

export function statistiquesFiches(fiches: unknown, maintenant = Date.now()): StatistiquesFiches {
  const counted: StatistiquesFiches = { total: 0, dues: 0, apprises: 0, prochaine: null };
  if (!isNotNegative(maintenant)) return counted;
  for (const { dueAt, repetitions } of validCards(fiches)) {
    counted.total += 1;
    if (dueAt <= maintenant) counted.dues += 1;
    if (repetitions > 0) counted.apprises += 1;
    counted.prochaine = Math.min(counted.prochaine ?? Number.POSITIVE_INFINITY, Math.max(dueAt, maintenant));
  }
  return counted;
}

/** A duration in its largest unit, in French. */
export function libelleIntervalle(ms: unknown): string {
  const duree = Number.isFinite(ms) ? (ms as number) : 0;
  if (duree <= 0) return '0 min';
  const rounded = (unit: number) => Math.max(1, Math.round(duree / unit));
  if (duree < HOUR) return `${rounded(MINUTE)} min`;
  if (duree < JOUR) return `${rounded(HOUR)} h`;
  const jours = rounded(JOUR);
  return `${jours} jour${jours > 1 ? 's' : ''}`;
}

/** The cards of this device. For reading alone: a reading that failed gives none, and writing that back would erase them all. */
export async function lireFiches(): Promise<Fiche[]> {
  try {
    return validCards(await db.kvGet(CLE_FICHES)).sort(compareFiches);
  } catch {
    return []; // a screen without cards
  }
}

/** Changes the stored cards in one step. Resolves with whether anything was written. */
async function changeFiches(change: (fiches: Fiche[], stored: unknown) => Fiche[] | undefined): Promise<boolean> {
  try {
    return !!(await db.kvChange<unknown>(CLE_FICHES, [], stored => change(validCards(stored), stored)?.sort(compareFiches)));
  } catch (error) {
    console.warn('[kelva] fiches de révision non enregistrées', error);
    return false;
  }
}

/** Keeps new cards at once, as far as they do and there is room. They are reviewed in their order. */
export async function ajouterFiches(valeurs: readonly unknown[], maintenant = Date.now()): Promise<Fiche[]> {
  const made = valeurs
    .map((valeur, at) => nouvelleFiche(valeur, maintenant - (valeurs.length - 1 - at)))
    .filter(fiche => fiche !== null);
  let added: Fiche[] = [];
  const isKept = await changeFiches(fiches => {
    added = made.slice(0, Math.max(0, FICHES_MAX - fiches.length));
    return added.length ? [...fiches, ...added] : undefined;
  });
  return isKept ? added : [];
}

/** Keeps a new card; null when it does not do, the store is full, or the disk refuses. */
export async function ajouterFiche(valeur: unknown, maintenant?: number): Promise<Fiche | null> {
  return (await ajouterFiches([valeur], maintenant))[0] ?? null;
}

export async function supprimerFiche(id: unknown): Promise<boolean> {
  const wanted = trimmed(id);
  if (!wanted) return false;
  return changeFiches(fiches => {
    const kept = fiches.filter(fiche => fiche.id !== wanted);
    return kept.length < fiches.length ? kept : undefined;
  });
}

/** Grades a card as it is stored, whatever copy the caller holds; null when nothing was written. */
export async function noterFiche(id: unknown, note: unknown, maintenant = Date.now()): Promise<Fiche | null> {
  const wanted = trimmed(id);
  if (!wanted) return null;
  let planned: Fiche | null = null;
  const isKept = await changeFiches(fiches => {
    const at = fiches.findIndex(fiche => fiche.id === wanted);
    planned = planifierFiche(fiches[at], note, maintenant);
    return planned ? fiches.with(at, planned) : undefined;
  });
  return isKept ? planned : null;
}

/** Whether a card has been deleted, as another page may do at any time; a store that cannot be read says nothing about that. */
export async function ficheSupprimee(id: string): Promise<boolean> {
  try {
    return !validCards(await db.kvGet(CLE_FICHES)).some(fiche => fiche.id === id);
  } catch {
    return false;
  }
}

/** Deletes every card; resolves with their number. */
export async function viderFiches(): Promise<number> {
  let removed = 0;
  const isEmptied = await changeFiches((fiches, stored) => {
    removed = fiches.length;
    return Array.isArray(stored) && stored.length > 0 ? [] : undefined;
  });
  return isEmptied ? removed : 0;
}
