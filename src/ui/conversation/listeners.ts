// Connects the fixed elements of the conversation with what they do.
import { t } from '../../i18n/index.ts';
import { el, onEscape } from '../kit/dom.ts';
import { openChatSheet } from '../shell/sheets.ts';
import type { ChatView } from './chat.ts';
import { releaseReply } from './composer.ts';
import { backToEnd } from './scrolling.ts';
import { _suivreEnvoi } from './send-attachments.ts';

/** Who rests longer on a button does not mean to press it. */
const PRESS_MAX = 1000;
/** The click of a finger comes a moment after it was lifted. */
const CLICK_AFTER = 50;

/** A press on a suggestion comes first. */
const BLUR_PAUSE = 150;

/** The draft is written when the page goes away: one listener a page, however many views it has seen. */
let pagehideLie = false;

/** Wires the frame of the conversation. */
export function bind(view: ChatView): void {
  nameButtons(view);
  bindComposer(view);
  bindList(view);
  bindSearch(view);
  bindAttachments(view);
  const { nodes, ui } = view;
  nodes.back?.addEventListener('click', () => ui.showPane('list'));
  nodes.more?.addEventListener('click', () => view.openChatOptions());
  // The second press of a double one would only hear that a call is under way
  const call = (video: boolean) => (event: MouseEvent) => event.detail < 2 && view.chatId && ui.calls.start(view.chatId, video);
  nodes.call?.addEventListener('click', call(false));
  nodes.video?.addEventListener('click', call(true));
  nodes.info?.addEventListener('click', () => view.chatId && openChatSheet(ui, view.chatId));
  if (pagehideLie) return;
  pagehideLie = true;
  window.addEventListener('pagehide', () => void view._persisterBrouillon());
}

/** The names follow the language, as those of the page's other controls do. */
function nameButtons({ nodes }: ChatView): void {
  const names = { send: 'chat.sendLabel', emoji: 'chat.emojiLabel', attach: 'chat.attachTitle', voice: 'chat.voice' } as const;
  for (const [key, name] of Object.entries(names)) {
    const button = nodes[key as keyof typeof names];
    button.dataset.i18nAriaLabel = name;
    button.setAttribute('aria-label', t(name));
  }
}

function bindComposer(view: ChatView): void {
  view.app.addEventListener('messages-purges', () => releaseReply(view));
  const { emoji, input, send, replyCancel } = view.nodes;
  input.addEventListener('input', () => view._onComposerInput());
  input.addEventListener('keydown', event => view._onComposerKey(event));
  // A narrower field takes more lines for the same text
  let width = 0;
  new ResizeObserver(() => {
    if (input.clientWidth === width) return;
    width = input.clientWidth;
    if (width && input.value) requestAnimationFrame(() => view._autoGrow());
  }).observe(input);
  input.addEventListener('focus', () => {
    input.enterKeyHint = view.app.settings.sendOnEnter ? 'send' : 'enter'; // what the key of a phone's keyboard shows
  });
  input.addEventListener('blur', () => {
    void view._persisterBrouillon();
    setTimeout(() => document.activeElement !== input && view._cacherMentions(), BLUR_PAUSE);
  });
  bindMentions(view);
  emoji.addEventListener('click', () => void view.toggleEmojiPanel());
  send.addEventListener('click', () => void view.sendCurrent());
  replyCancel.addEventListener('click', () => view.setReply(null));
}

/** Files come by paste, drop and the pickers, and always into the conversation in which they were chosen. */
function bindAttachments(view: ChatView): void {
  const { app, nodes } = view;
  const { attach, input, chat, dropzone, fileInput, imageInput, cameraInput } = nodes;
  attach.addEventListener('click', () => view.openAttachMenu());
  app.addEventListener('transfer', ({ detail }) => _suivreEnvoi(view, detail));
  app.addEventListener('chats', ({ detail }) => {
    if (detail && 'supprime' in detail)
      for (const id of view._otherTrays.keys()) if (!app.chats.has(id)) view._otherTrays.delete(id);
  });

  input.addEventListener('paste', event => {
    const { items, types } = event.clipboardData!;
    const pictures = filesOf(items).filter(({ type }) => type.startsWith('image/'));
    // Cells of a spreadsheet bring a picture of themselves
    const isText = types.includes('text/html') && types.includes('text/plain');
    if (!pictures.length || isText) return;
    event.preventDefault();
    view._ajouterPiecesJointes(pictures, { forceKind: 'image' });
  });

  const onFiles = (type: string, run: (event: DragEvent) => unknown) =>
    chat.addEventListener(type, event => {
      if ((event as DragEvent).dataTransfer?.types.includes('Files')) run(event as DragEvent);
    });
  onFiles('dragover', event => {
    event.preventDefault();
    dropzone.classList.remove('hidden');
  });
  onFiles('dragleave', ({ relatedTarget }) => {
    if (!chat.contains(relatedTarget as Node | null)) dropzone.classList.add('hidden');
  });
  onFiles('drop', event => {
    event.preventDefault();
    dropzone.classList.add('hidden');
    view._ajouterPiecesJointes(filesOf(event.dataTransfer!.items));
    view.focusComposer();
  });

  /** Where a picker was opened. */
  let chosenIn: string | null = null;
  for (const picker of [fileInput, imageInput, cameraInput]) {
    picker?.addEventListener('click', () => {
      chosenIn = view.chatId;
    });
    picker?.addEventListener('change', () => {
      const forceKind = picker === fileInput ? null : 'image';
      view._ajouterPiecesJointes([...picker.files!], { forceKind, chatId: chosenIn ?? view.chatId });
      picker.value = ''; // the same file can be chosen again
      view.focusComposer();
    });
  }
}

/** A folder has no bytes to send. */
const filesOf = (items: DataTransferItemList): File[] =>
  [...items].flatMap(item => (item.kind === 'file' && !item.webkitGetAsEntry()?.isDirectory && item.getAsFile()) || []);

function bindMentions(view: ChatView): void {
  const { composer, input } = view.nodes;
  if (!composer) return;
  view._mentionPanel = el('div', {
    id: 'mention-panel',
    className: 'mention-panel hidden',
    role: 'listbox',
    dataset: { i18nAriaLabel: 'mention.panel' },
    'aria-label': t('mention.panel'),
    on: { mousedown: (event: Event) => event.preventDefault() }, // the field keeps the focus
  });
  composer.append(view._mentionPanel);
  input.setAttribute('aria-autocomplete', 'list');
  input.setAttribute('aria-controls', 'mention-panel');
}

function bindList(view: ChatView): void {
  const { chat, messages: list, scrollDown } = view.nodes;
  const noteGesture = () => {
    view._scrollUtilisateur = Date.now();
  };
  for (const gesture of ['wheel', 'touchstart', 'touchmove', 'keydown']) {
    list.addEventListener(gesture, noteGesture, { passive: true });
  }
  // After a click any key, even the one that closes a menu, would have the browser frame the whole list
  list.addEventListener('pointerdown', () => list.classList.add('is-clicked'));
  chat.addEventListener('keydown', ({ key }) => key === 'Tab' && list.classList.remove('is-clicked'));
  // The scrollbar is no element of its own
  list.addEventListener('pointerdown', ({ target }) => (view._drawing.isDragged = target === list));
  addEventListener('pointerup', () => (view._drawing.isDragged = false));
  // What arrives moves the list: not between the beginning of a press and the click that it ends with
  const hold = (ms: number) => () => {
    view._drawing.heldUntil = performance.now() + ms;
  };
  list.addEventListener('pointerdown', ({ target }) => (target as Element).closest('button') && hold(PRESS_MAX)());
  for (const end of ['pointerup', 'pointercancel', 'pointerleave']) list.addEventListener(end, hold(CLICK_AFTER));
  list.addEventListener('scroll', () => list.clientHeight && view._onScroll(), { passive: true });
  // The composer grows, the window turns, the list comes back into sight
  new ResizeObserver(() => view.stayInPlace()).observe(list);
  scrollDown?.addEventListener('click', () => backToEnd(view));
}

function bindSearch(view: ChatView): void {
  const { chat, searchBtn, searchBar, searchClose, searchPrev, searchNext, searchInput } = view.nodes;
  searchBtn?.addEventListener('click', () => view.toggleSearch());
  searchClose?.addEventListener('click', () => view.closeSearch());
  searchPrev?.addEventListener('click', () => view.stepSearch(-1));
  searchNext?.addEventListener('click', () => view.stepSearch(1));
  searchInput?.addEventListener('input', () => view.runSearch(searchInput.value));
  searchInput?.addEventListener('keydown', event => {
    if (event.defaultPrevented || event.isComposing || event.key !== 'Enter') return;
    event.preventDefault();
    view.stepSearch(event.shiftKey ? -1 : 1);
  });
  const leave = onEscape(() => {
    if (!searchBar || searchBar.classList.contains('hidden')) return false;
    return view.closeSearch();
  });
  chat.addEventListener('keydown', leave);
}
