/** What the user has before them. */
import type { ChatId } from '../transport/protocol.ts';
import type { App } from './store.ts';

// The platform's record of how the page was opened is all there is to know until the first change.
let visible = performance.getEntriesByType('visibility-state').at(-1)?.name !== 'hidden';
const follow = (event: Event) => {
  visible = (event.target as Document).visibilityState === 'visible';
};
addEventListener('visibilitychange', follow, { capture: true });

export const isVisible = (): boolean => visible;

/** Whether the user has this conversation before them. */
export const isSeen = (app: App, chatId: ChatId): boolean => app.activeChatId === chatId && visible;
