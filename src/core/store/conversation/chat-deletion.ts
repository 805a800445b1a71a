/** Deleting conversations from this device: all that it holds of them, and nothing that anyone else does. */
import { db } from '../../transport/db.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { deleteChatRecord } from '../chat-records.ts';
import { DELETED_GROUPS, isListed } from '../chats.ts';
import { forgetWork } from '../files/deposits.ts';
import { deleteFiles, deleteMessages } from '../files/storage.ts';
import { rows } from '../messages.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';

/**
 * Groups that the user has left and of which something is kept, as all are read at every start: each may take 200 kB, or only a date where
 * it had no roles.
 */
const LEFT_MAX = { departures: 30, changedAt: 1000 };

export async function deleteChat(app: App, chatId: ChatId): Promise<boolean> {
  if (!app.chats.has(chatId)) return false;
  await app._purgerConversation(chatId);
  app._announce('chats', { chatId, supprime: true });
  return true;
}

export async function deleteChats(app: App, chatIds: ChatId[]): Promise<number> {
  const known = [...new Set(chatIds)].filter(chatId => app.chats.has(chatId));
  const failures: unknown[] = [];
  for (const chatId of known) await app._purgerConversation(chatId).catch(error => failures.push(error));
  const deleted = known.filter(chatId => !app.chats.has(chatId));
  if (deleted.length) app._announce('chats', { chatIds: deleted, supprime: true });
  if (failures.length) throw failures[0];
  return known.length;
}

/**
 * Erases all that this device holds of a conversation. It leaves the memory first: a message that arrives meanwhile begins the
 * conversation anew. On the disk the order is for a page that is closed in the middle: what waits to be sent would bring the
 * conversation back, and so would its record; files that nothing names any more the storage maintenance finds.
 */
export async function _purgerConversation(app: App, chatId: ChatId): Promise<void> {
  const chat = app.chats.get(chatId);
  if (chat?.type === 'group') rememberGroup(app, chat);
  const files = await rows.inOrder(chatId, async () => {
    app.messages.delete(chatId);
    app.chats.delete(chatId);
    try {
      await app._forgetSending({ chatId });
      const files = await deleteMessages('chat', chatId);
      if (!app.chats.has(chatId)) await deleteChatRecord(chatId);
      return files;
    } catch (error) {
      if (chat && !app.chats.has(chatId)) app.chats.set(chatId, chat);
      throw error;
    }
  });
  await deleteFiles(app, files);
  // What is left of these, the server and the storage maintenance forget by themselves.
  await forgetWork(app, job => job.chatId === chatId);
  for (const { id } of chat?.library?.entries ?? []) if (!isListed(app, id)) await db.deleteFile(id).catch(() => {});
}

/**
 * Keeps what rules a group that the user has not left: an answer to its next message must reach everyone and nobody who was removed,
 * and a signed group must not come back unsigned, nor somebody else's file under the name of a document. Of one that he has left, what
 * tells those who have not heard of it; without roles only when that was.
 */
function rememberGroup(app: App, chat: Chat): void {
  const { id, name, avatar, members, admins, owner, genesis, genesisHash, mandate, caps, helloEnvoyes, formerMembers } = chat;
  const state = chat.isUnproven ? undefined : chat.state;
  const knownSince = chat.knownSince ?? chat.createdAt;
  const kept = { name, avatar, members, admins, owner, state, genesis, genesisHash, mandate, caps, helloEnvoyes, knownSince };
  const self = app.me!.id;
  const { [self]: departure } = chat.departures ?? {};
  const { [self]: goneAt } = chat.changedAt ?? {};
  app._deletedGroups.delete(id); // it is the last one now
  if (members.includes(self))
    app._deletedGroups.set(id, { ...kept, formerMembers, library: chat.library, forgotten: chat.forgotten });
  else if (departure) app._deletedGroups.set(id, { ...kept, departures: { [self]: departure } });
  // A date ahead, which anybody may have told this device alone, would keep him out when others let him in again
  else if (goneAt) app._deletedGroups.set(id, { avatar: null, members: [], changedAt: { [self]: Math.min(goneAt, Date.now()) } });
  for (const what of ['departures', 'changedAt'] as const) {
    const left = [...app._deletedGroups.keys()].filter(one => app._deletedGroups.get(one)![what]);
    for (const one of left.slice(0, -LEFT_MAX[what])) app._deletedGroups.delete(one);
  }
  db.kvSet(DELETED_GROUPS, app._deletedGroups).catch(error => console.warn('[kelvo] membres du groupe non retenus', id, error));
}
