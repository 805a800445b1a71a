import type { Chat, Message, MessageBody, Received } from './types.ts';

type SettingOf = Chat['ephemere'] | null;

/** How long messages can be made to live, in ms; 0 keeps them. */
export const DUREES = [0, 86_400_000, 604_800_000, 7_776_000_000] as const;
type Duration = (typeof DUREES)[number];

const NAMES: Record<Duration, { cle: string; libelle: string }> = {
  0: { cle: 'ephemere.off', libelle: '' },
  86400000: { cle: 'ephemere.24h', libelle: '24 heures' },
  604800000: { cle: 'ephemere.7j', libelle: '7 jours' },
  7776000000: { cle: 'ephemere.90j', libelle: '90 jours' },
};

/** One of the durations; whatever is none of them is off. */
export function dureeValide(valeur: unknown): Duration {
  return DUREES.find(duree => duree === Number(valeur)) ?? 0;
}

export function actif(chat: Pick<Chat, 'ephemere'> | null | undefined): boolean {
  return (chat?.ephemere?.duree ?? 0) > 0;
}

/**
 * Tells which messages have outlived their time: those written under the lifetime. Their date says whether they were, but for those
 * of which this device knows better.
 */
export function overdue(
  settingOf: SettingOf | undefined,
  maintenant: number,
): (message: Pick<Message, 'ts'> & Partial<Message>) => boolean {
  const { duree = 0, depuis = Number.NaN, misdated } = settingOf ?? {};
  const others = new Set(misdated?.map(({ id }) => id));
  return ({ id = '', ts }) => duree > 0 && ts <= maintenant - duree && ts >= depuis !== others.has(id);
}

/** Whether a message has outlived its time. Those written before the window began stay. */
export function expire(
  message: Pick<Message, 'ts'> & Partial<Message>,
  settingOf: SettingOf | undefined,
  maintenant: number,
): boolean {
  return overdue(settingOf, maintenant)(message);
}

/** The times, both included, of the messages that have outlived theirs; null while there can be none. */
export function bornes(settingOf: SettingOf | undefined, maintenant: number): { debut: number; fin: number } | null {
  if (!settingOf?.duree || !Number.isFinite(settingOf.depuis)) return null;
  const fin = maintenant - settingOf.duree;
  return fin < settingOf.depuis ? null : { debut: settingOf.depuis, fin };
}

/** More than are written while nobody can be reached, or in the hours by which a clock is off. */
const MISDATED_MAX = 1000;

type Name = Pick<Message, 'id' | 'ts'>;
const nameOf = ({ id, ts }: Name): Name => ({ id, ts });

/**
 * Notes a message that was written under the conversation's lifetime, as it says itself, and stands before the window here: whoever
 * sets a lifetime may be offline for long, and others hear of it with what was written meanwhile. Says whether there was one to note.
 */
export function noteLate({ ephemere, setAt }: Chat, message: Message, told: Received<MessageBody>): boolean {
  const { ts } = message;
  if (!ephemere || ts >= ephemere.depuis || told.duree !== ephemere.duree || told.setAt !== setAt?.ephemere) return false;
  const known = ephemere.misdated ?? [];
  // Both by his clock, which may be hours off
  if (typeof told.depuis !== 'number' || told.depuis > (told.sentAt ?? ts) || known.length >= MISDATED_MAX) return false;
  ephemere.misdated = [...known, nameOf(message)];
  return true;
}

/** Notes messages that were written before a lifetime began, though they are dated later: clocks differ. */
export function noteEarly(setting: NonNullable<Chat['ephemere']>, early: readonly Name[]): void {
  const misdated = early.slice(-MISDATED_MAX).map(nameOf);
  if (!misdated.length) return;
  setting.misdated = [...misdated, ...(setting.misdated ?? [])]; // one that is late may have come meanwhile
  if (early.length > misdated.length) setting.depuis = misdated[0]!.ts; // the others stay by their date
}

export const libelle = (ms: unknown): string => NAMES[dureeValide(ms)].libelle;
export const cleDuree = (ms: unknown): string => NAMES[dureeValide(ms)].cle;

/**
 * The note that a change leaves in the conversation; `qui` is null for a change made by the account itself. Whoever only tells of it
 * (`isTold`) need not be who has made it.
 */
export function texteChangement(qui: string | null, duree: number, isTold = false): string {
  if (qui && isTold) return `${texteChangement(null, duree).slice(0, -1)}, d’après ${qui}.`;
  if (!duree) return qui ? `${qui} a désactivé les messages éphémères.` : 'Messages éphémères désactivés.';
  return `${qui ? `${qui} a activé les messages éphémères` : 'Messages éphémères activés'} : ${libelle(duree)}.`;
}
