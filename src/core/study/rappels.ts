/** Reminders: what the phone is to say of deadlines, homework, meetings, tasks, lessons and revision cards, and when. */
import type { Message } from '../store/types.ts';
import type { ChatId } from '../transport/protocol.ts';
import { attempt, eachOf, isInstant, isRecord } from '../transport/reading.ts';
import { heureValide } from './planning.ts';
import { inTurn } from './turns.ts';
import { prochaineOccurrence } from './week.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const JOUR = 24 * HOUR;

export const RAPPEL_AVANT_MS = HOUR;
export const RAPPEL_PLANNING_MS = 30 * MINUTE;
export const RAPPEL_REUNION_MS = 30 * MINUTE;
export const RAPPEL_TACHE_MS = HOUR;
/** Cards are for the evening. */
export const HEURE_RAPPEL_FICHES = 18;
export const RAPPEL_HORIZON_MS = 30 * JOUR;
export const RAPPELS_MAX = 24;
export const RAPPELS_PLANNING_MAX = 12;
const HORIZON_PLANNING = 7 * JOUR;
/** The phone needs some time to take an alarm. */
const DELAI_MIN = 2 * MINUTE;

interface Common {
  /** The same for the same thing, whenever it is worked out: what is handed to the phone again replaces itself. */
  id: string;
  /** When the thing itself is. */
  quand: number;
  /** When the phone rings. */
  quandRappel: number;
}
interface FromMessage extends Common {
  chatId: ChatId;
  messageId: string;
  titre: string;
  corps: string;
}
export interface RappelDate extends FromMessage {
  type: 'echeance' | 'devoir' | 'reunion' | 'tache';
}
export interface RappelCreneau extends FromMessage {
  type: 'creneau';
  jour: number;
  debut: string;
  fin: string;
  lieu: string;
}
export interface RappelFiches extends Common {
  type: 'fiches';
  nombre: number;
}
export type Reminder = RappelDate | RappelCreneau | RappelFiches;

/** The id of the message that a reminder with this id speaks of; null for the revision cards. */
export function messageDuRappel(id: string): string | null {
  const lesson = /^planning:(.*):\d:\d\d:\d\d$/s.exec(id);
  return lesson?.[1] ?? (id.startsWith('fiches:') ? null : id.slice(id.indexOf(':') + 1));
}

interface Source {
  chatId: ChatId;
  messages: unknown;
  maintenant?: number;
  /** Nothing further ahead is reminded of. */
  horizon?: number;
  /** How long before. */
  avant?: number;
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
const byTime = (a: Common, b: Common) => a.quandRappel - b.quandRappel;

/** As many as there are places for, in the order in which they ring. Where there are too many, their authors take turns. */
function earliest<T extends FromMessage>(rappels: T[], messages: unknown, places: number): T[] {
  const authors = new Map(eachOf(messages, ({ id, senderId }) => [id, senderId] as const));
  return inTurn(rappels.sort(byTime), ({ messageId }) => String(authors.get(messageId)))
    .sort((a, b) => a.turn - b.turn)
    .slice(0, places)
    .map(({ item }) => item)
    .sort(byTime);
}

/** When to ring for what is at `quand`; null when it is too close. */
function instantRappel(quand: number, avant: number, maintenant: number): number | null {
  const instant = Math.max(quand - avant, maintenant + DELAI_MIN);
  return instant < quand ? instant : null;
}

/** What the latest update says of each task. */
function etatsDesTaches(messages: unknown): ReadonlyMap<string, string | undefined> {
  const states = new Map<string, string | undefined>();
  const times = new Map<string, number>();
  const updates = eachOf(messages, ({ kind, deleted, tacheId, ts, etatTache }: Message) =>
    kind === 'tache-maj' && !deleted && tacheId ? { tacheId, ts: Number(ts) || 0, etatTache } : null,
  );
  for (const { tacheId, ts, etatTache } of updates) {
    if (ts < (times.get(tacheId) ?? ts)) continue;
    times.set(tacheId, ts);
    if (typeof etatTache === 'string') states.set(tacheId, etatTache);
  }
  return states;
}

/** What a message of each kind reminds of: when, its secondary text, and how long before. */
const DATED: Record<RappelDate['type'], (payload: any, avant: number) => [quand: unknown, corps: unknown, avant: number]> = {
  echeance: ({ quand, details, rappel }, avant) => [rappel === false ? null : quand, details, avant],
  devoir: ({ echeance, consigne }, avant) => [echeance, consigne, avant],
  reunion: ({ quand, ordreDuJour }) => [quand, Array.isArray(ordreDuJour) ? ordreDuJour[0] : '', RAPPEL_REUNION_MS],
  tache: ({ echeance, details }) => [echeance, details, RAPPEL_TACHE_MS],
};

/** The reminders of the deadlines, homework, meetings and tasks of a conversation, in the order in which they ring. */
export function rappelsDepuisFil({
  chatId,
  messages,
  maintenant = Date.now(),
  horizon = RAPPEL_HORIZON_MS,
  avant = RAPPEL_AVANT_MS,
}: Source): RappelDate[] {
  const states = etatsDesTaches(messages);
  const found = eachOf(messages, (message: Message): RappelDate | null => {
    const { id: messageId, kind, text, deleted } = message;
    if (deleted || !Object.hasOwn(DATED, kind)) return null;
    const type = kind as RappelDate['type'];
    const payload = message[type];
    if (!isRecord(payload)) return null;
    if (type === 'tache' && (states.get(messageId) ?? payload.etat) === 'termine') return null;
    const [when, corps, lead] = DATED[type](payload, avant);
    const quand = Number(when);
    if (!isInstant(quand) || quand <= maintenant || quand > maintenant + horizon) return null;
    const quandRappel = instantRappel(quand, lead, maintenant);
    if (quandRappel === null) return null;
    const titre = textOf(payload.titre) || textOf(text);
    return { id: `${type}:${messageId}`, type, chatId, messageId, titre, corps: textOf(corps), quand, quandRappel };
  });
  return earliest(found, messages, RAPPELS_MAX);
}

/** The reminders of the lessons of a conversation, each the next time that it begins, in the order in which they ring. */
export function rappelsPlanning({
  chatId,
  messages,
  maintenant = Date.now(),
  horizon = HORIZON_PLANNING,
  avant = RAPPEL_PLANNING_MS,
}: Source): RappelCreneau[] {
  const found = eachOf(messages, ({ id: messageId, kind, deleted, planning }: Message) => {
    if (kind !== 'planning' || deleted) return null;
    return eachOf(planning?.entrees, (entree): RappelCreneau | null => {
      const jour = Number(entree.jour);
      const { debut } = entree;
      if (!Number.isInteger(jour) || jour < 0 || jour > 6 || !debut || heureValide(debut) !== debut) return null;
      const quand = prochaineOccurrence(maintenant + 1, { jour, debut }); // one that begins now is over
      const quandRappel = instantRappel(quand, avant, maintenant);
      if (quandRappel === null || quand > maintenant + horizon) return null;
      return {
        ...{ id: `planning:${messageId}:${jour}:${debut}`, type: 'creneau', chatId, messageId },
        ...{ titre: textOf(entree.matiere), corps: '', quand, quandRappel },
        ...{ jour, debut, fin: textOf(entree.fin), lieu: textOf(entree.lieu) },
      };
    });
  });
  return earliest(found.flat(), messages, RAPPELS_PLANNING_MAX);
}

const pad = (value: number, length = 2) => String(value).padStart(length, '0');

/** The one reminder of the day for the cards that are due; null without any. */
export function rappelFiches({
  fiches,
  maintenant = Date.now(),
  heure = HEURE_RAPPEL_FICHES,
}: {
  fiches: unknown;
  maintenant?: number;
  heure?: number;
}): RappelFiches | null {
  return attempt(() => {
    const due = eachOf(fiches, ({ dueAt }) => (Number.isFinite(Number(dueAt)) && Number(dueAt) <= maintenant ? true : null));
    const now = new Date(maintenant);
    const on = (days: number) =>
      new Date(now.getFullYear(), now.getMonth(), now.getDate() + days, Number(heure) || HEURE_RAPPEL_FICHES);
    const target = on(0).getTime() > maintenant ? on(0) : on(1);
    const quand = target.getTime();
    if (!due.length || Number.isNaN(quand)) return null;
    const day = [pad(target.getFullYear(), 4), pad(target.getMonth() + 1), pad(target.getDate())].join('-');
    return { id: `fiches:${day}`, type: 'fiches', nombre: due.length, quand, quandRappel: quand };
  }, null);
}
