/**
 * Where the dated messages are: the timetable of September, or an exam announced months ago, is found without reading all that was
 * written since. Each has a small record that names it, written before the message itself: a name without a message does no harm, a
 * message without a name would never be found.
 */
import { db, STORES } from '../transport/db.ts';
import type { ChatId, Kind } from '../transport/protocol.ts';
import type { Message } from './types.ts';

const DATED: readonly Kind[] = ['echeance', 'devoir', 'planning', 'reunion', 'tache', 'tache-maj'];

const PREFIX = 'agenda:';

type Name = Pick<Message, 'chatId' | 'id'>;

/** The keys of the names of one conversation, or of all. */
export const namesOf = (chatId: ChatId | null): IDBKeyRange => {
  const start = chatId === null ? PREFIX : `${PREFIX}${chatId}:`;
  return IDBKeyRange.bound(start, `${start}\uffff`);
};

const keyOf = ({ chatId, id }: Name) => `${PREFIX}${chatId}:${id}`;

export const isDated = ({ kind }: Pick<Message, 'kind'>): boolean => DATED.includes(kind);

/** To be called before messages are written. */
export async function nameDated(messages: readonly Message[]): Promise<void> {
  const names = messages.filter(isDated).map(message => {
    const { chatId, id } = message;
    return { k: keyOf(message), v: { chatId, id } satisfies Name };
  });
  if (names.length) await db.putMany(STORES.KV, names);
}

/** To be called once messages are gone from the disk. */
export async function forgetDated(messages: readonly Name[]): Promise<void> {
  for (const message of messages) await db.kvDel(keyOf(message));
}
