import { afterEach, beforeEach, vi } from 'vitest';
import frame from '../../index.html?raw';
import '../../src/styles/app.css';
import { App } from '../../src/core/store/store.ts';
import type { Account, Chat, Contact, Message } from '../../src/core/store/types.ts';
import { ChatView } from '../../src/ui/conversation/chat.ts';
import { closeTopModal } from '../../src/ui/kit/dom.ts';
import { Ui } from '../../src/ui/shell/ui.ts';

export const ME = 'kl-AAAA-AAAA';
export const BEN = 'kl-BBBB-BBBB';

/** For module tests that need no server: Ana has her conversation with Ben open, empty at the beginning of each test. */
export function conversationScreen() {
  document.body.innerHTML = new DOMParser().parseFromString(frame, 'text/html').body.innerHTML;
  const app = new App();
  app.me = { id: ME, name: 'Ana', avatar: null } as Account;
  app.contacts.set(BEN, { id: BEN, name: 'Ben', avatar: null, bio: '', added: true } as Contact);
  const ui = new Ui(app);
  const view = new ChatView(ui);
  ui.chat = view;
  const messages: Message[] = [];

  beforeEach(async () => {
    const members = [ME, BEN];
    app.chats.set('dm', { id: 'dm', type: 'dm', peerId: BEN, name: 'Ben', unread: 0, members, updatedAt: 1 } as unknown as Chat);
    messages.length = 0;
    app.messages.set('dm', messages);
    view._drawing.messages.clear();
    await view.open('dm');
  });
  afterEach(() => {
    view.close();
    closeTopModal();
    vi.restoreAllMocks();
    vi.useRealTimers();
  });

  /** Adds a message, by default one of Ben's; it is shown when the list is drawn. */
  const say = (fields: Partial<Message>): Message => {
    const at = messages.length;
    const sent = {
      id: `m_${String(at).padStart(4, '0')}`,
      chatId: 'dm',
      senderId: BEN,
      ts: Date.now() - 100_000 + at,
      state: 'read',
    };
    const msg = { kind: 'text', text: '', ...sent, ...fields } as Message;
    messages.push(msg);
    return msg;
  };
  /** Draws the list now, though it rests from the last time. */
  const draw = () => {
    view._drawing.restsUntil = 0;
    view._renderMessages();
  };
  return { app, ui, view, messages, say, draw };
}
