/** What a device is told after a long absence is nothing to build on, nor to pass on, until others have confirmed it. */
import { isAdmin, rankIn } from '../../groups/precedence.ts';
import type { GroupState, Returned } from '../../groups/types.ts';
import type { ChatId, UserId } from '../../transport/protocol.ts';
import { refusal } from '../errors.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';

/** A change of the user's waits so long. */
const PATIENCE = 20_000;
const PAUSE = 100;
/** People who must say the same, or have nothing newer: the first may have been away as well. */
export const ENOUGH = 2;
/** The same while the founder has not answered: those two may have been removed meanwhile, and hide it. */
export const WITHOUT_FOUNDER = 5;
/** After a day whoever knows better would have said so: everybody may have been away. */
export const DOUBTED = 86_400_000;

/**
 * The date of lists that only one person has told this device of: he may have been removed. Those of anybody else take their place, and to
 * others they bring nothing but what the user has changed himself.
 */
export const HEARSAY = 1;

type Returning = Pick<Chat, 'returned' | 'restored'>;

export const isToldByOne = ({ listed, setAt }: Chat): boolean => listed?.heardAt !== undefined && (setAt?.group ?? 0) <= HEARSAY;

/** Whether that one may have been removed as far as this device knows: it is about to ask the others, or still does. */
export const isOnHisWord = ({ _groups: groups }: App, chat: Chat): boolean =>
  !chat.state && isToldByOne(chat) && (groups.telling.has(chat.id) || groups.mayLackNews(chat.id));

/** Whether this device was away for long, and nobody has confirmed what it holds. */
export function isUnconfirmed({ returned, restored }: Returning): boolean {
  const { learnt } = returned ?? {};
  // A founder with an old archive finds out by himself what admins may say, but not whom a moderator may still let in
  const isSure = restored && (!learnt || isAdmin(learnt, learnt.signer));
  return !isSure && returned !== undefined && !returned.isConfirmed && Date.now() - returned.at < DOUBTED;
}

/**
 * Whether it goes by what an admin has told it since. He may have been removed by then: what is built on his version would carry it to
 * everybody. Nobody can have removed the founder.
 */
export function isHearsay(chat: Returning): boolean {
  const { learnt } = chat.returned ?? {};
  return learnt !== undefined && learnt.signer !== learnt.owner && isUnconfirmed(chat);
}

/**
 * Whether enough people speak for a version: the founder, or some of the former members beside its author. These are people whom the user
 * knows, or who were there when the roles were switched on: somebody removed may have let in others, whom he has invented. Those whom the user
 * knows may be asleep: then it takes more than half of the first members. Where only two others were there all the time, one of them may be
 * who was removed.
 */
export function isBorneOut(app: App, { id: chatId, returned }: Chat, says: (id: UserId) => boolean): boolean {
  const { held, learnt } = returned!;
  const self = app.me!.id;
  const author = held.members.length > 2 ? learnt?.signer : undefined; // in a group of two there is only the other one
  const all = held.members.filter(id => ![self, held.owner, author].includes(id));
  const known = all.filter(id => app.findContact(id)?.added);
  const first = all.filter(id => held.genesis.members.includes(id));
  const others = [known, first].find(people => people.length >= ENOUGH) ?? all;
  const heard = others.filter(says).length;
  const inFirst = first.filter(says).length;
  const isMajority = inFirst >= WITHOUT_FOUNDER && inFirst > first.length / 2;
  const wereThere = all.filter(id => says(id) || !app._groups.askers.get(chatId)?.has(id));
  const enough = wereThere.length > (author ? ENOUGH : 1) ? ENOUGH : 1;
  return (held.owner !== self && says(held.owner)) || isMajority || heard >= enough;
}

/** Whether the user has changed the group at once when he was back, and nobody has told him yet what others had changed by then. */
export const isOnlyOwn = ({ state, returned, restored }: Chat): boolean =>
  isUnconfirmed({ returned, restored }) && !returned!.learnt && state !== returned!.held;

/** Keeps who has brought or named which version while this device doubts what it holds: he may not say so once more when he is asked. */
export function noteBringer(
  app: App,
  { id, returned }: Chat,
  fromId: UserId,
  { signature }: Pick<GroupState, 'signature'>,
): void {
  const { brought } = app._groups;
  if (returned?.held.members.includes(fromId)) brought.set(id, (brought.get(id) ?? new Map()).set(fromId, signature!));
}

/** What this device was told, and what is known of the version that takes its place. */
export type Correction = Pick<Returned, 'learnt' | 'isConfirmed'>;

/**
 * Whether others than its author bring the same version in place of what this device was told: the founder, or several people whom the user
 * knows, or who were there when the roles were switched on. Any others may be accounts that somebody removed had let in, and in a small group
 * he alone would be enough.
 *
 * With fewer, one that puts the author of the other lower is likelier: an admin brings his own, and keeps his place in that other, or
 * somebody else brings it too. It is no less in doubt, but whoever was removed reads nothing more.
 */
export function disprovedBy(app: App, chat: Chat, etat: GroupState): Correction | null {
  const { signer, signature } = etat;
  const brought = app._groups.brought.get(chat.id);
  const { held, learnt } = chat.returned!;
  const self = app.me!.id;
  // The user has put its author lower since, who has others bring it
  if (learnt && rankIn(chat.state!, signer) < rankIn(learnt, signer)) return null;
  const isKnown = (id: UserId) => app.findContact(id)?.added || held.genesis.members.includes(id);
  const others = held.members.filter(id => isKnown(id) && ![self, signer, learnt?.signer].includes(id));
  const says = (id: UserId) => brought?.get(id) === signature;
  const heard = others.filter(says).length;
  // Nobody stands above the founder who could tell him. In a small group more than half of them are enough, and what others have borne out
  // gives way to one more: two may be friends of somebody who was removed since
  const most = ENOUGH + Number(chat.returned!.isConfirmed ?? false);
  const enough = held.owner === self ? Math.min(most, Math.floor(others.length / 2) + 1) : ENOUGH;
  if (heard >= enough) return { learnt, isConfirmed: true };
  // He may be back as well, and know nothing of what others have changed: he is right about somebody whom he knows to stand lower
  const isNews = !learnt || [held, learnt].some(one => rankIn(etat, learnt.signer) < rankIn(one, learnt.signer));
  if (held.owner !== self && says(held.owner) && isNews)
    return signer === held.owner ? { learnt } : { learnt, isConfirmed: true };
  if (!learnt || chat.returned!.isConfirmed) return null;
  const lowers = (one: GroupState, id: UserId) => rankIn(one, id) < rankIn(held, id);
  const isUnanswered = isAdmin(held, signer) && !lowers(learnt, signer);
  const isLikelier = lowers(etat, learnt.signer) && says(signer) && (heard || isUnanswered);
  return isLikelier ? { learnt } : null;
}

/** Resolves when the group may be changed on what is held: after a moment when some of its members are there. */
export async function confirmed(app: App, chatId: ChatId): Promise<void> {
  const until = Date.now() + PATIENCE;
  for (let isAsked = false; ; isAsked = true) {
    const chat = app.chats.get(chatId);
    if (!chat || !isHearsay(chat)) return;
    if (Date.now() > until) throw refusal('groupe_non_confirme');
    if (!isAsked && !app._groups.mayLackNews(chatId)) app._demanderEtat(chat);
    await new Promise(resolve => setTimeout(resolve, PAUSE));
  }
}
