// Opens and closes a conversation.
import { messageExpire } from '../../core/extras/statuts.ts';
import { leaveEnded } from '../../core/store/answers.ts';
import { unreadOf } from '../../core/store/messages.ts';
import type { Message } from '../../core/store/types.ts';
import { creerBandeRecap } from '../extras/recap.ts';
import type { ChatView } from './chat.ts';
import { showDraft } from './composer.ts';
import { isListed } from './list.ts';
import { leaveTray, returnToTray } from './send-attachments.ts';

/** So long a conversation may wait for its messages, to come in with them and not before. */
const GRACE = 80;

/** Opens a conversation, at a message when one is named. Of two openings that overlap, the later one holds. */
export async function open(view: ChatView, chatId: string, highlightId: string | null = null): Promise<void> {
  const { app, ui, nodes } = view;
  if (!app.chats.has(chatId)) return;
  const opening = Symbol(chatId);
  view._opening = opening;
  const isCurrent = () => view._opening === opening;
  const isAsked = !!ui._opening;
  const loading = app.openChat(chatId);
  await Promise.race([loading.catch(() => {}), new Promise(resolve => setTimeout(resolve, GRACE))]);
  const chat = app.chats.get(chatId);
  if (!isCurrent() || !chat || (isAsked && !ui._opening)) return; // a tab was chosen meanwhile
  void view._persisterBrouillon(); // that of the conversation being left
  // Before anything marks it read
  const unread = chat.unread || 0;
  const known = app.messages.has(chatId) && unreadOf(app, chatId);
  if (view.chatId !== chatId) {
    view._recap?.remove();
    view._menuJoindre?.fermer();
    leaveTray(view);
    view._sortirSelection();
    view.chatId = chatId;
    returnToTray(view);
  }
  view.firstUnreadId = null;
  if (!app.isLocked) app.setActiveChat(chatId); // else once the code is typed
  ui.showPane('chat');
  nodes.empty.classList.add('hidden');
  nodes.chat.classList.remove('hidden');
  ui.activeChatId = chatId;
  ui.highlightId = highlightId;
  view.updateEntete();

  showDraft(view, chat);
  view._cacherMentions();
  view.setReply(null);
  view.closeSearch();
  // The other conversation's messages go at once
  if (view._drawing.chatId !== chatId && !app.messages.has(chatId)) view._renderMessages();

  leaveEnded(await loading);
  const marked = known || unreadOf(app, chatId);
  const loaded = (msgId: string) => app.messagesOf(chatId).find(({ id }) => id === msgId);
  const reach = async (msgId: string) => {
    if (loaded(msgId) || !isCurrent()) return;
    view.render(); // the newest messages, while the way back is read
    await app.loadBackTo(chatId, msgId);
  };
  if (highlightId) await reach(highlightId);
  // What has no place in the list, a reply in a thread or a decision, is found beside the message that it answers
  const sought = highlightId ? loaded(highlightId) : null;
  const root = sought && !isListed(sought) && (sought.threadId || sought.reunionId);
  if (root) await reach(root);
  if (!isCurrent()) return;
  const missed = missedIn(view, unread);
  view.firstUnreadId = (marked.length === unread ? marked : missed).find(isListed)?.id ?? null;
  showRecap(view, missed[0]);
  view.render();
  const landing = root || highlightId || view.firstUnreadId;
  if (landing) view._flashMessage(landing, 'instant');
  ui.renderList();
  view.focusComposer();
}

/** The unread messages, but for what has expired since. */
function missedIn({ app, chatId }: ChatView, unread: number): Message[] {
  if (!unread) return [];
  const received = app.messagesOf(chatId!).filter(message => app.isNews(message));
  return received.slice(-unread).filter(message => !messageExpire(message));
}

/** Sums up what was missed. The band stays until it is closed or another conversation opens, whatever is written meanwhile. */
function showRecap(view: ChatView, first: Message | undefined): void {
  const band = first && creerBandeRecap(view.ui, view.chatId!, first.id);
  if (!band) return;
  view._recap?.remove();
  view._recap = band;
  view.nodes.messages.before(band);
}

/** Closes the conversation and shows the welcome panel. */
export function close(view: ChatView): void {
  const { app, ui, nodes, chatId } = view;
  void view._persisterBrouillon();
  view._menuJoindre?.fermer();
  leaveTray(view);
  view.setReply(null);
  view._sortirSelection();
  view._stopVoice();
  view._recap?.remove();
  view._opening = null;
  clearTimeout(view._capsuleTimer ?? undefined);
  view._capsuleTimer = null;
  if (chatId) void app.setTyping(chatId, false);
  view.chatId = null;
  view.firstUnreadId = null;
  view._bottomSeenTs = null;
  nodes.scrollDown?.classList.add('hidden');
  nodes.arrival.textContent = '';
  app.setActiveChat(null);
  ui.activeChatId = null;
  nodes.chat.classList.add('hidden');
  nodes.empty.classList.remove('hidden');
}

/** Redraws the header and the whole list, at its end. */
export function render(view: ChatView): void {
  if (!view.chatId || !view.app.chats.has(view.chatId)) return;
  view.updateEntete();
  view._renderMessages(true);
}
