import type { ChatView } from '../conversation/chat.ts';

/** Opens the picker, or closes it. Its list of all emoji is fetched with the first opening. */
export async function toggleEmojiPanel(view: ChatView): Promise<void> {
  if (view.emojiPanel) {
    view.emojiPanel.close();
    return;
  }
  const { chatId } = view;
  const { openEmojiPanel } = await import('./emoji-panel.ts');
  if (!view.emojiPanel && chatId === view.chatId) view.emojiPanel = openEmojiPanel(view);
}
