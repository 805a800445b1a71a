/**
 * Puts right what a group's state lost when several people changed it at once. Everybody's device finds out the same, so they take
 * turns, and whoever finds it done does nothing: each version goes to all members.
 */
import { amendsOn, only, puttingRight, raisedTogether } from '../../groups/precedence.ts';
import type { Amends } from '../../groups/types.ts';
import type { UserId } from '../../transport/protocol.ts';
import { keepChat } from '../chats.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';
import { isHearsay } from './confirmation.ts';
import { publish } from './publishing.ts';

/** What is under way may bring more to put right in the same version: at most so long. */
const PAUSE = 2000;
const TURN = 5000;

/** Notes what a version that was not taken over shows to be lost. `first` made it. Returns whether it is for this device to act. */
export function noteLoss(app: App, chat: Chat, lost: Amends, first: UserId): boolean {
  const amends = amendsOn(chat.state!, app.me!.id, chat.amends, lost, first);
  if (!amends) {
    takeBack(chat, lost);
    return false;
  }
  chat.amends = amends;
  void keepChat(app, chat);
  planAmends(app, chat);
  return true;
}

/** Whoever has let somebody in, or given a role, may have changed his mind before others had heard of it. */
function takeBack(chat: Chat, { raised, admittedBy }: Amends): void {
  const { amends } = chat;
  if (amends)
    chat.amends = {
      ...amends,
      raised: raisedTogether(amends.raised, raised),
      admittedBy: { ...amends.admittedBy, ...admittedBy },
    };
}

/** What waited in the mailbox comes first: it may have been put right long ago. */
export function planAmends(app: App, chat: Chat): void {
  const { id, amends } = chat;
  const { amending } = app._groups;
  if (!amends || amending.has(id) || !app._mail.upToDate || isHearsay(chat)) return;
  const timer = setTimeout(
    () => {
      amending.delete(id);
      const last = app.chats.get(id);
      if (last?.amends && app._mail.upToDate && !isHearsay(last)) void makeAmends(app, last, last.amends);
    },
    amends.turn * TURN + Math.random() * PAUSE,
  );
  amending.set(id, timer);
}

async function makeAmends(app: App, chat: Chat, noted: Amends): Promise<void> {
  const amends = { ...noted, admitted: only(noted.admitted, id => !chat.forgotten?.includes(id)) };
  chat.amends = amends; // what is left out would stay there for good once the rest is done
  try {
    const put = (what: Amends) => publish(app, chat, puttingRight(what, app.me!.id), { above: amends.above });
    // Somebody may have let in more people than a group can have: that keeps nothing else from being put right
    const published = await put(amends).catch(() => put({ ...amends, admitted: {} }));
    await published?.sent;
  } catch (error) {
    console.warn('[kelvo] état de groupe non rétabli', chat.id, error);
  }
  if (chat.amends === amends) {
    delete chat.amends;
    await keepChat(app, chat);
  }
}
