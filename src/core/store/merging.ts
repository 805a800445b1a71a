/**
 * Two pages of a browser may change one message within milliseconds, before either hears of the other. So none writes its own copy
 * over the stored one: what it has changed is joined with what stands there.
 */
import type { Message, MessageState } from './types.ts';

const STEPS: MessageState[] = ['sending', 'queued', 'sent', 'delivered', 'read'];

/** A receipt may be quicker than the server's answer. Only a message that has not left can fail, and only a failed one begins again. */
export function fallsBack(from: MessageState, to: MessageState): boolean {
  if (from === 'failed') return false;
  return to === 'failed' ? STEPS.indexOf(from) > STEPS.indexOf('queued') : STEPS.indexOf(to) < STEPS.indexOf(from);
}

/** What is told of a message whatever becomes of its words. */
const BESIDE: (keyof Message)[] = ['state', 'hasLeft', 'via', 'reactions', 'receipts', 'replyTo'];

const isStopped = ({ live }: Partial<Message>) => live?.actif === false;

/** Whether a change is about words that are no longer there: nothing comes after a deletion, nor after the end of a live position. */
function isOutdated(stored: Message, change: Partial<Message>): boolean {
  if (stored.deleted || change.deleted) return !change.deleted;
  if (change.editedAt === undefined || isStopped(change)) return false;
  return isStopped(stored) || change.editedAt < (stored.editedAt ?? 0);
}

/** Adds and takes away what this page has; the keys come from peers. */
function joinReactions(stored: Message['reactions'], former: Message['reactions'], next: Message['reactions']) {
  const [held, before, after] = [stored, former, next].map(reactions => new Map(Object.entries(reactions ?? {})));
  for (const emoji of new Set([...before!.keys(), ...after!.keys()])) {
    const [had, has] = [before!.get(emoji) ?? [], after!.get(emoji) ?? []];
    const users = new Set([...(held!.get(emoji) ?? []), ...has.filter(id => !had.includes(id))]);
    for (const id of had) if (!has.includes(id)) users.delete(id);
    if (users.size) held!.set(emoji, [...users]);
    else held!.delete(emoji);
  }
  return Object.fromEntries(held!);
}

/** The stored message with a change that this page has made to `former`. */
export function merged(stored: Message, former: Partial<Message>, change: Partial<Message>): Message {
  const fields = Object.entries(change) as [keyof Message, never][];
  const valid = isOutdated(stored, change) ? fields.filter(([name]) => BESIDE.includes(name)) : fields;
  const message: Message = { ...stored, ...Object.fromEntries(valid) };
  if (change.state && fallsBack(stored.state, change.state)) message.state = stored.state;
  if (change.reactions) message.reactions = joinReactions(stored.reactions, former.reactions, change.reactions);
  if (change.receipts) {
    const isRead = (id: string) => stored.receipts?.[id] === 'read';
    const theirs = Object.entries(change.receipts).filter(([id]) => !isRead(id));
    message.receipts = { ...stored.receipts, ...Object.fromEntries(theirs) };
  }
  return message;
}
