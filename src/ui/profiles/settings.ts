/*
 * Draws the whole settings page anew each time and has `takeOver` carry the differences into the
 * page already shown. Elements are matched by `data-key`, and rows are searched by their
 * `data-search` text. Whether the search is open, and for what, is held in the page alone: in the
 * `hidden` class of the bar and the value of the field. Each redraw therefore reads that state
 * first and filters again at the end.
 */
import { APP_BUILD } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { $, $$, avatar, button, el, icon, onEscape, takeOver } from '../kit/dom.ts';
import { creerBlocMiseAJour } from '../native/maj.ts';
import { requestRow } from '../shell/list-contacts.ts';
import { openOwnSheet } from '../shell/sheets.ts';
import type { Ui } from '../shell/ui.ts';
import { SECTIONS } from './sections.ts';

export { segmentedControl, switchControl } from './controls.ts';

/**
 * Draws the settings page into the list body. Drawn again, it changes only what differs: the search, the focus and a press go on.
 */
export function renderSettings(ui: Ui, body: HTMLElement): void {
  if (!ui.app.isReady) return; // signed out: the page is about to be loaded anew
  const shown = $('.settings', body);
  if (!shown) {
    body.append(takeOver(null, page(ui, false)));
    return;
  }
  // The new page is drawn with the search as it stands; drawn closed, it would shut the bar under
  // the user's hands.
  takeOver(shown, page(ui, isSearchOpen(shown)));
  // Newly drawn rows do not carry the `hidden` class of the filter, so it has to run after the
  // takeover.
  filter(shown);
}

function page(ui: Ui, isSearching: boolean): HTMLElement {
  const { app } = ui;
  const requests = app.pendingRequests().map(contact => {
    const request = requestRow(app, ui, contact);
    // Keyed by contact, so that a request keeps its element when another one before it comes or
    // goes.
    request.dataset.key = contact.id;
    return request;
  });
  // The key listener names `root` before it is assigned, but runs only once the page is shown.
  const root: HTMLElement = el(
    'div',
    {
      className: 'settings',
      on: {
        keydown: onEscape(() => isSearchOpen(root) && setSearchOpen(ui, root, false)),
      },
    },
    head(ui, isSearching),
    profile(ui),
    SECTIONS.map(({ title, rows }) =>
      group(
        title,
        rows.map(draw => draw(ui)),
      ),
    ),
    group('list.requests', requests),
    el(
      'section',
      { className: 'settings-group', dataset: { key: 'update' } },
      creerBlocMiseAJour(() => ui.renderList()),
    ),
    el(
      'p',
      { className: 'settings-versions', dataset: { key: 'versions' } },
      el('span', { text: `Kelva v${APP_BUILD}` }),
      el('span', { text: `${t('settings.serverVersion')} v${app.serverConfig?.version || '—'}` }),
    ),
    el(
      'div',
      { role: 'status', dataset: { key: 'status' } },
      el('p', { className: 'settings-none hidden', text: t('settings.noResult') }),
    ),
  );
  return root;
}

/** A titled card; nothing without rows. */
function group(title: string, rows: (HTMLElement | null)[]): HTMLElement | null {
  // Row functions return null for what is not offered; a group with nothing else loses its title
  // as well.
  if (!rows.some(Boolean)) return null;
  return el(
    'section',
    { className: 'settings-group', dataset: { key: title } },
    el('h2', { className: 'settings-group__title', text: t(title) }),
    el('div', { className: 'settings-card' }, rows),
  );
}

function profile(ui: Ui): HTMLElement {
  // Set here because `renderSettings` returns early while the app is not ready.
  const me = ui.app.me!;
  // The name and this hint form the search text, in lower case because `filter` lowers only the
  // query.
  const hint = t('profile.manage');
  return el(
    'button',
    {
      type: 'button',
      className: 'settings-profile',
      dataset: { key: 'profile', search: `${me.name} ${hint}`.toLowerCase() },
      on: { click: () => openOwnSheet(ui) },
    },
    el('span', { className: 'settings-profile__avatar' }, avatar(me, 'avatar--lg'), icon('edit')),
    el(
      'span',
      { className: 'settings-profile__text' },
      el('strong', { className: 'settings-profile__name', dir: 'auto', text: me.name }),
      el('small', { className: 'soft', text: hint }),
    ),
    el('span', { className: 'settings-item__chevron' }, icon('chevron-right')),
  );
}

// ---- Search

function head(ui: Ui, isSearching: boolean): HTMLElement {
  const label = t('settings.search');
  const toggle = button('search', label, ({ currentTarget }) => {
    // Looked up at the press: the head is built before its page exists.
    const root = (currentTarget as Element).closest<HTMLElement>('.settings')!;
    setSearchOpen(ui, root, !isSearchOpen(root));
  });
  toggle.id = 'settings-search-toggle';
  const bar = el(
    'div',
    { className: 'search-bar settings-search' },
    icon('search'),
    el('input', {
      id: 'settings-search',
      type: 'search',
      className: 'search-bar__input',
      placeholder: label,
      'aria-label': label,
      autocomplete: 'off',
      on: { input: ({ target }: Event) => filter((target as Element).closest<HTMLElement>('.settings')!) },
    }),
  );
  const element = el(
    'header',
    { className: 'settings-head', dataset: { key: 'head' } },
    el('h1', { text: t('nav.me') }),
    toggle,
    bar,
  );
  // Works on the header before it is attached, since `showSearch` looks only inside the element it
  // gets.
  showSearch(element, isSearching);
  return element;
}

const isSearchOpen = (root: HTMLElement) => !$('.settings-search', root)!.classList.contains('hidden');

function showSearch(root: HTMLElement, isOpen: boolean): void {
  $('.settings-search', root)!.classList.toggle('hidden', !isOpen);
  const toggle = $('#settings-search-toggle', root)!;
  toggle.classList.toggle('is-active', isOpen);
  toggle.setAttribute('aria-expanded', String(isOpen));
}

function setSearchOpen(ui: Ui, root: HTMLElement, isOpen: boolean): void {
  const field = $<HTMLInputElement>('#settings-search', root)!;
  showSearch(root, isOpen);
  if (isOpen) {
    field.focus();
    return;
  }
  // Emptied before `filter`, which would otherwise go on hiding rows by the old text.
  field.value = '';
  filter(root);
  // The field that had the focus is now hidden, so the focus goes back to the button that opened
  // it.
  $('#settings-search-toggle', root)!.focus();
  ui.renderList();
}

/** Leaves only the rows that hold the text of the search field. */
function filter(root: HTMLElement): void {
  // An empty query is contained in any text, so clearing the field brings all the rows back.
  const query = $<HTMLInputElement>('#settings-search', root)!.value.trim().toLowerCase();
  let isFound = false;
  for (const entry of $$('[data-search]', root)) {
    const isMatch = entry.dataset.search!.includes(query);
    entry.classList.toggle('hidden', !isMatch);
    isFound ||= isMatch;
  }
  // Comes after the rows, whose classes it reads. With an empty query every group shows, even one
  // without searchable rows.
  for (const section of $$('.settings-group', root)) {
    section.classList.toggle('hidden', !!query && !$('[data-search]:not(.hidden)', section));
  }
  $('.settings-none', root)!.classList.toggle('hidden', isFound);
}
