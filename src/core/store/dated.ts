/**
 * Where the dated messages are: the timetable of September, or an exam announced months ago, is found without reading all that was
 * written since. Each has a small record that names it, written before the message itself: a name without a message does no harm, a
 * message without a name would never be found.
 */
import { db, STORES } from '../transport/db.ts';
import type { Kind } from '../transport/protocol.ts';
import type { Message } from './types.ts';

const DATED: readonly Kind[] = ['echeance', 'devoir', 'planning', 'reunion', 'tache', 'tache-maj'];

type Name = Pick<Message, 'chatId' | 'id'>;

/** What is kept of a message under its name; `until` is when it is past. */
export interface DatedName extends Name {
  until: number;
}

/** In the key-value store the names of all conversations lie behind the record that says that every stored message has got its own. */
export const NAMED = 'agenda';
export const allNames = (): IDBKeyRange => IDBKeyRange.bound(NAMED, `${NAMED}:\uffff`);

const keyOf = ({ chatId, id }: Name) => `${NAMED}:${chatId}:${id}`;

/** A timetable is never past, and a word on a task counts as long as the task does. */
const endOf = ({ echeance, devoir, reunion, tache }: Message): number =>
  echeance?.quand ?? devoir?.echeance ?? reunion?.quand ?? tache?.echeance ?? Number.POSITIVE_INFINITY;

export const isDated = ({ kind }: Pick<Message, 'kind'>): boolean => DATED.includes(kind);

/** To be called before messages are written. */
export async function nameDated(messages: readonly Message[]): Promise<void> {
  const names = messages.filter(isDated).map(message => {
    const { chatId, id } = message;
    return { k: keyOf(message), v: { chatId, id, until: endOf(message) } satisfies DatedName };
  });
  if (names.length) await db.putMany(STORES.KV, names);
}

/** To be called once messages are gone from the disk. */
export async function forgetDated(messages: readonly Name[]): Promise<void> {
  for (const message of messages) await db.kvDel(keyOf(message));
}
