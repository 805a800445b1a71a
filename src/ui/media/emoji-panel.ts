/*
 * Builds the emoji picker and runs it until it is closed. `draw` fills the grid, from the search
 * while its field holds words, else from the active tab; typing and tabs both lead to it. A chosen
 * emoji goes through `insert` into the message field, and from there to the draft and the recent
 * ones. The caller stores the result in `view.emojiPanel`, and `close` empties that again.
 */
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { $, clear, el, longGrid } from '../kit/dom.ts';
import { chercherEmojis, EMOJI_GROUPES, lireEmojisRecents, retenirEmojiRecent } from './emojis.ts';

/** With fewer there is little to choose from. */
const ENOUGH_RECENTS = 8;
/** Between the composer and the picker, in pixels. */
const GAP = 8;

export interface EmojiPanel {
  element: HTMLElement;
  close(): void;
}

/** Opens the picker above the composer. */
export function openEmojiPanel(view: ChatView): EmojiPanel {
  const { nodes } = view;
  // The tabs are made from this list in the same order, so that `draw` can match them by place.
  const views = [{ key: 'recents', icone: '🕘', libelle: 'emoji.recents' }].concat(
    EMOJI_GROUPES.map(({ cle, icone, libelle }) => ({ key: cle, icone, libelle })),
  );
  // With 7 recent ones the picker opens on the smileys, with 8 on the recent ones.
  let active = lireEmojisRecents().length >= ENOUGH_RECENTS ? 'recents' : 'smileys';

  const search = el('input', {
    type: 'search',
    className: 'emoji-picker__search',
    placeholder: t('emoji.rechercher'),
    'aria-label': t('emoji.rechercher'),
    autocomplete: 'off',
    on: { input: () => draw(), keydown: (event: KeyboardEvent) => onSearchKey(event) },
  });
  const grid = el('div', { className: 'emoji-picker__grid' });
  const tabs = views.map(({ key, icone, libelle }) =>
    el(
      'button',
      {
        type: 'button',
        className: 'emoji-picker__tab',
        title: t(libelle),
        'aria-label': t(libelle),
        on: {
          click: () => {
            // A search goes before the tab, so it must be emptied first, or `draw` would show its
            // results again.
            search.value = '';
            draw(key);
          },
        },
      },
      el('span', { className: 'emoji-picker__icon', text: icone }),
      el('small', { text: t(libelle) }),
    ),
  );
  const element = el(
    'div',
    { className: 'emoji-picker', role: 'dialog', 'aria-label': t('chat.emojiLabel') },
    el('div', { className: 'emoji-picker__tabs' }, tabs),
    search,
    grid,
  );

  function entries(isSearch: boolean): readonly string[] {
    if (isSearch) return chercherEmojis(search.value).map(({ emoji }) => emoji);
    if (active === 'recents') return lireEmojisRecents();
    const group = EMOJI_GROUPES.find(({ cle }) => cle === active) ?? EMOJI_GROUPES[0]!;
    return group.entrees.map(([emoji]) => emoji);
  }

  // Without a key the active tab stays, also during a search, and is shown again once the field is
  // empty. Spaces alone are no search.
  function draw(key = active): void {
    active = key;
    const isSearch = search.value.trim() !== '';
    for (const [at, tab] of tabs.entries()) tab.setAttribute('aria-pressed', String(!isSearch && views[at]!.key === active));
    const shown = entries(isSearch);
    clear(grid);
    grid.scrollTop = 0;
    longGrid(grid, shown, emoji =>
      el('button', {
        type: 'button',
        className: 'emoji-picker__emoji',
        'aria-label': emoji,
        text: emoji,
        on: { click: () => insert(emoji) },
      }),
    );
    // An empty group has no message of its own: `empty` is then false and the grid stays bare.
    const empty = isSearch ? t('emoji.aucunResultat') : active === 'recents' && t('emoji.videRecents');
    if (!shown.length && empty) grid.append(el('p', { className: 'emoji-picker__empty', text: empty }));
  }

  // Replaces what is selected, or inserts at the caret: in "hello" with "ell" selected, the emoji
  // ends up between "h" and "o", and the caret right after it.
  function insert(emoji: string): void {
    const { input } = nodes;
    const { value } = input;
    const start = input.selectionStart ?? value.length;
    const end = input.selectionEnd ?? start;
    input.setRangeText(emoji, start, end, 'end');
    // On a phone the keyboard would cover the picker after each choice
    if (matchMedia('(pointer: fine)').matches) input.focus({ preventScroll: true });
    // `setRangeText` fires no input event, so the view and the draft are brought up to date here.
    view._autoGrow();
    view._majBoutonEnvoi();
    const chat = view.app.chats.get(view.chatId!);
    if (chat) chat.draft = input.value;
    view._planifierBrouillon();
    retenirEmojiRecent(emoji);
    // Comes after the emoji is kept, so that the new list has it. The pressed button leaves the
    // page here, before its click reaches `onClick`.
    if (active === 'recents' && !search.value.trim()) draw();
  }

  function onSearchKey(event: KeyboardEvent): void {
    // While a word is being composed, Enter and Escape belong to the input method.
    if (event.isComposing) return;
    if (event.key === 'Escape' && search.value) {
      event.preventDefault();
      // Keeps the key from `onKey`: the first Escape empties the search, a second one closes the
      // picker.
      event.stopPropagation();
      search.value = '';
      draw();
    } else if (event.key === 'Enter') {
      event.preventDefault();
      // Takes the first emoji shown; with no result nothing happens.
      $('.emoji-picker__emoji', grid)?.click();
    }
  }

  const onClick = ({ target }: MouseEvent) => {
    // A drawn button may have left the page since it was pressed
    const isInside = element.contains(target as Node) || !(target as Node).isConnected;
    if (!isInside && !nodes.emoji.contains(target as Node)) close();
  };
  const onKey = (event: KeyboardEvent) => {
    // An Escape that something else has already handled does not close the picker.
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    close();
    view.focusComposer();
  };
  // The text field grows with what is chosen, and stays in sight
  const placing = new ResizeObserver(() => {
    // A composer 56 pixels high puts the picker at 64. The observer also reports once when it
    // starts, which sets the first position.
    element.style.bottom = `${nodes.composer!.offsetHeight + GAP}px`;
  });
  // May come before the timer below has run: there are no listeners to remove yet, and the timer
  // adds none once the element is gone.
  function close(): void {
    placing.disconnect();
    element.remove();
    view.emojiPanel = null;
    nodes.emoji.setAttribute('aria-expanded', 'false');
    document.removeEventListener('click', onClick);
    document.removeEventListener('keydown', onKey);
  }

  // The first slice is drawn without measuring the grid, so this works before the element is in
  // the page.
  draw();
  nodes.chat.append(element);
  if (nodes.composer) placing.observe(nodes.composer);
  if (nodes.emoji.matches(':focus-visible')) search.focus(); // by a finger or a mouse the caret stays in the text
  nodes.emoji.setAttribute('aria-expanded', 'true');
  setTimeout(() => {
    // The click that opened it is still on its way
    if (!element.isConnected) return;
    document.addEventListener('click', onClick);
    document.addEventListener('keydown', onKey);
  });
  return { element, close };
}
