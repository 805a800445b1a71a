// Connects the fixed controls, the keyboard and the store’s events with what they change.
import type { App } from '../../core/store/store.ts';
import type { AppEvents, Message } from '../../core/store/types.ts';
import { isGroupChat } from '../../core/transport/protocol.ts';
import { applyI18n, languageReady, setLanguage, t } from '../../i18n/first.ts';
import { $, $$, avatar, isDialogOpen, onVisible, spaced, toast } from '../kit/dom.ts';
import { applySettings } from './appearance.ts';
import { newConversation, showOwnCode } from './compose.ts';
import { renewSearch } from './list-search.ts';
import { FILE_LABELS } from './message-words.ts';
import { goToTab, isChatInSight, onePane } from './navigation.ts';
import { openOwnSheet } from './sheets.ts';
import { ONGLETS_LISTE } from './tabs.ts';
import type { Tab } from './types.ts';
import type { Ui } from './ui.ts';
import { showDownloads } from './waiting.ts';

const NOTICE_PAUSE = 1000;
/** Characters of a notice that takes longer to read, and how long that stands. */
const LONG_TEXT = 100;
const LONG_READING = 8000;

/** What a click on a fixed control does, by the control's id. */
const CLICKS: Record<string, (ui: Ui) => unknown> = {
  'btn-me': openOwnSheet,
  'btn-theme': ui => ui.cycleTheme(),
  'btn-compose': ui => ui.composeAction(),
  'list-compose-quick': ui => ui.composeAction(),
  'list-select-toggle': ui => ui.startSelection(),
  'list-selection-close': ui => ui.exitSelection(),
  'selection-all': ui => ui.toggleSelectAll(),
  'selection-delete': ui => ui.deleteSelection(),
  'empty-new-chat': newConversation,
  'empty-add-contact': ui => ui.openAddContact(''),
  'empty-qr': showOwnCode,
  'list-invite': showOwnCode,
};

/** Wires the fixed controls, the keyboard and the platform's signals. */
export function bind(ui: Ui): void {
  for (const [id, run] of Object.entries(CLICKS)) $(`#${id}`)?.addEventListener('click', () => run(ui));
  for (const tab of $$('[data-nav]')) tab.addEventListener('click', () => goToTab(ui, tab.dataset.nav as Tab));
  bindListSearch(ui);
  // On the window, after everyone who may have used the key
  window.addEventListener('keydown', event => onKey(ui, event));
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', () => ui.applyTheme());
  onePane.addEventListener('change', () => {
    // A page that hid the conversation stays in front of it
    if (!ONGLETS_LISTE.includes(ui.nav)) ui.showPane('list');
    ui._syncActiveChat();
  });
  // What arrived meanwhile is read now
  onVisible(visible => visible && isChatInSight(ui) && ui.app.markRead(ui.chat!.chatId!));
  window.addEventListener('online', () => ui.app.connect().catch(() => {})); // the link tries again by itself
  window.addEventListener('offline', () => ui.renderConn());
  followViewport();
  showDownloads();
}

/** By delegation: these controls may be drawn anew with the list. */
function bindListSearch(ui: Ui): void {
  const search = (text: string) => {
    ui.query = text;
    $('#search-clear')?.classList.toggle('hidden', !text);
    ui.renderList();
  };
  document.addEventListener('click', event => {
    const target = event.target as Element;
    if (target.closest('#list-search-toggle')) {
      ui.setListSearchOpen($('#list-search-bar')?.classList.contains('hidden') ?? false);
    } else if (target.closest('#search-clear')) {
      const field = $<HTMLInputElement>('#search-input')!;
      field.value = '';
      search('');
      field.focus();
    }
  });
  document.addEventListener('input', event => {
    const field = event.target as HTMLInputElement;
    if (field.id === 'search-input') search(field.value);
  });
}

function onKey(ui: Ui, event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing || ui.calls.covers) return;
  if (event.key === 'Escape') {
    if (leave(ui, event.target as Element)) event.preventDefault();
    return;
  }
  if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey) return;
  const run = { k: openSearch, n: newConversation }[event.key.toLowerCase()];
  if (!run) return;
  event.preventDefault();
  if (!isDialogOpen()) void run(ui);
}

/** What Escape leaves, when nobody nearer has used it; false when there is nothing to leave. */
function leave(ui: Ui, target: Element): boolean {
  if (ui.selectionMode) ui.exitSelection();
  else if (target.id === 'search-input') {
    ui.setListSearchOpen(false);
    $('#list-search-toggle')?.focus();
  } else if (ui.pane === 'chat' && !isDialogOpen()) ui.showPane('list');
  else return false;
  return true;
}

function openSearch(ui: Ui): void {
  if (onePane.matches) ui.showPane('list');
  if (ui.nav === 'settings') {
    if ($('.settings-search')?.classList.contains('hidden')) $('#settings-search-toggle')?.click();
    $('#settings-search')?.focus();
    return;
  }
  if (!ONGLETS_LISTE.includes(ui.nav)) ui.setNav('chats');
  ui.setListSearchOpen(true);
}

/** Lower than any soft keyboard, higher than what rounding leaves. */
const KEYBOARD_MIN = 80;

/** Gives the page the room that a soft keyboard leaves: some browsers lay it over the page, and push the page up behind it. */
function followViewport(): void {
  const viewport = window.visualViewport;
  if (!viewport) return;
  const fit = () => {
    // Pinching makes the viewport smaller, but not the room for the page
    const height = Math.round(viewport.height * viewport.scale);
    const isCovered = viewport.scale === 1 && innerHeight - height >= KEYBOARD_MIN;
    const top = isCovered ? Math.round(viewport.offsetTop) : 0;
    const { style } = document.documentElement;
    style.setProperty('--app-h', `${height}px`);
    style.setProperty('--app-top', `${top}px`);
    style.setProperty('--keyboard', `${isCovered ? Math.max(0, innerHeight - height - top) : 0}px`);
  };
  viewport.addEventListener('resize', () => {
    fit();
    // A dialog has become lower: what is written there stays in sight. Whoever pinches looks elsewhere
    if (viewport.scale === 1) $('.modal__body :is(input, textarea):focus')?.scrollIntoView({ block: 'nearest' });
  });
  viewport.addEventListener('scroll', fit);
  fit();
}

/** Turns the store's events into redraws. */
export function bindApp(ui: Ui): void {
  const { app } = ui;
  const redrawList = spaced(() => {
    ui.renderList();
    ui.renderBadges();
  });
  const redrawHeader = spaced(() => ui.chat?.updateEntete());
  const redrawWelcome = spaced(() => ui.renderWelcome());
  const redrawConn = spaced(() => ui.renderConn());
  const redrawPresence = () => {
    redrawList();
    redrawWelcome();
    redrawHeader();
  };
  const readChat = spaced(() => {
    if (isChatInSight(ui) && document.visibilityState === 'visible') void app.markRead(ui.chat!.chatId!);
  });

  const handlers: { [K in keyof AppEvents]?: (detail: AppEvents[K]) => void } = {
    state() {
      ui.renderConn();
      ui.renderBadges();
      renderOwnAvatar(app);
      redrawPresence();
    },
    profile() {
      renderOwnAvatar(app);
      redrawList();
    },
    chats(detail) {
      if (detail && 'supprime' in detail) renewSearch(ui);
      closeDeletedChat(ui);
      redrawList();
      redrawHeader();
    },
    contacts() {
      ui.chat?.renderMessages(); // shared contacts say what they are to the user
      redrawList();
      redrawWelcome();
      redrawHeader();
    },
    message({ chatId, message }) {
      renewSearch(ui, message);
      if (chatId === ui.activeChatId) {
        ui.chat?.renderMessages();
        if (message.senderId !== app.me?.id) readChat();
      }
      redrawList();
    },
    'message-update'({ message }) {
      renewSearch(ui, message);
      ui.chat?.updateMessage(message);
      redrawList();
    },
    ephemere({ chatId }) {
      if (chatId === ui.activeChatId) ui.redrawChat();
      redrawList();
    },
    'messages-purges'({ chatId }) {
      renewSearch(ui);
      if (chatId === ui.activeChatId) ui.chat?.renderMessages();
      redrawList();
    },
    typing({ chatId }) {
      if (chatId === ui.activeChatId) ui.chat?.updateTyping();
      redrawList();
    },
    presence: redrawPresence,
    'group-join-request'({ name }) {
      toast(t('group.joinRequestQueued', { name }), 'info', 7000);
      $('#toasts')?.lastElementChild?.setAttribute('data-answered', ''); // the next success may be the answer
      ui.renderAll();
    },
    'group-join-denied': () => toast(t('group.joinRefused'), 'warning', 7000),
    transfer({ phase, id, sent = 0, total, meta }) {
      if (phase === 'progress' && total) ui.chat?.updateTransferProgress(id, sent / total);
      if (phase !== 'complete') return;
      ui.chat?.renderMessages();
      if (meta) toast(`${t('chat.file')} : ${(meta as { name?: string }).name}`, 'success');
    },
    link() {
      redrawConn();
      if (app.status === 'online') redrawHeader();
      else redrawPresence(); // without the server, a link alone tells who is there
    },
    outbox: redrawConn,
    async settings({ language }) {
      applySettings(ui);
      setLanguage(language);
      await languageReady();
      applyI18n();
      ui.renderAll();
    },
    notify: announcer(ui),
    toast({ level, code, params }) {
      const key = code.includes('.') ? code : `toast.${code}`;
      const text = t(key, params);
      // As many files may have failed at once, and nobody has pressed for each
      const isTold = $$('.toast--error:not([data-answered])').some(({ textContent }) => textContent === text);
      if (text && text !== key && !isTold) toast(text, level, text.length > LONG_TEXT ? LONG_READING : undefined);
    },
    'contact-request'({ contact }) {
      void ui.notify('Demande de contact', `${contact.name} (${contact.id})`, () => goToTab(ui, 'contacts'));
      ui.beep();
    },
  };
  for (const [type, handle] of Object.entries(handlers)) {
    app.addEventListener(type, event => (handle as (detail: unknown) => void)((event as CustomEvent).detail));
  }
}

/** Where only one pane fits, now or after the window turns, an empty conversation leads nowhere. */
function closeDeletedChat(ui: Ui): void {
  if (!ui.chat?.chatId || ui.app.chats.has(ui.chat.chatId)) return;
  ui.chat.close();
  ui.showPane('list');
}

function renderOwnAvatar({ me }: App): void {
  if (!me) return;
  const picture = avatar(me, 'avatar--rail');
  picture.id = 'rail-avatar';
  $('#rail-avatar')?.replaceWith(picture);
}

/** Tells of new messages, of each conversation once a second: after an absence hundreds arrive together, and the newest counts. */
function announcer(ui: Ui): (detail: AppEvents['notify']) => void {
  /** The conversations told of within the last second, with the newest message that came since. */
  const recent = new Map<string, Message | null>();
  const tell = (chatId: string, message: Message) => {
    announce(ui, chatId, message);
    recent.set(chatId, null);
    setTimeout(() => {
      const newest = recent.get(chatId);
      recent.delete(chatId);
      // What was read or deleted meanwhile is no news
      if (newest && !newest.deleted && ui.app.chats.get(chatId)?.unread) tell(chatId, newest);
    }, NOTICE_PAUSE);
  };
  return ({ chatId, message }) => {
    if (recent.has(chatId)) recent.set(chatId, message);
    else tell(chatId, message);
  };
}

/** Tells of a new message: as a notice of the system, and with a tone unless the conversation is muted. */
function announce(ui: Ui, chatId: string, message: Message): void {
  const { chats, contacts } = ui.app;
  const chat = chats.get(chatId);
  const sender = contacts.get(message.senderId)?.name || message.senderId;
  const title = (isGroupChat(chatId) && chat?.name) || sender;
  const body = message.kind === 'text' ? message.text : `[${t(FILE_LABELS[message.kind] ?? 'chat.file')}]`;
  void ui.notify(title, body, () => void ui.openChat(chatId), { chatId });
  if (!chat?.muted) ui.beep();
}
