// The list pane: which page it shows, and its head.
import type { App } from '../../core/store/store.ts';
import type { Chat } from '../../core/store/types.ts';
import { t } from '../../i18n/first.ts';
import { $, el, icon } from '../kit/dom.ts';
import { chatPiece } from './chat-row.ts';
import { type Piece, pageShown, showPage, showPieces } from './list-drawing.ts';
import { homePiece } from './list-empty.ts';
import { groupsOf, section } from './list-rows.ts';
import { markOutdated, renderSearchResults, searchText } from './list-search.ts';
import { isThere } from './presence.ts';
import { ONGLETS_LISTE } from './tabs.ts';
import type { Tab } from './types.ts';
import type { Ui } from './ui.ts';

export { homeEmpty, pageEmpty } from './list-empty.ts';

type Draw = (ui: Ui, body: HTMLElement) => void;

/** Draws a page that fills the window, on an empty body when another one stood there. */
const whole =
  (draw: Draw): Draw =>
  (ui, body) => {
    if (pageShown(body) !== ui.nav) showPage(body, ui.nav, () => {});
    draw(ui, body);
  };

/** Draws a page that is a list; `name` tells what the reader looks at. */
const list =
  (page: (app: App, ui: Ui, body: Piece[]) => void, name: (ui: Ui) => string): Draw =>
  (ui, body) => {
    const pieces: Piece[] = [];
    page(ui.app, ui, pieces);
    showPieces(body, name(ui), pieces);
  };

/** The pages of all tabs but the first, loaded when they are first shown, or before. */
const PAGES: { [K in Tab]?: () => Promise<Draw> } = {
  contacts: async () => {
    const { renderContactsPage } = await import('./list-contacts.ts');
    return list(renderContactsPage, ui => `contacts ${ui.contactsTab}`);
  },
  groups: async () => {
    const { renderGroupesContenu } = await import('./list-contacts.ts');
    return list(renderGroupesContenu, () => 'groups');
  },
  settings: async () => whole((await import('../profiles/settings.ts')).renderSettings),
  discover: async () => whole((await import('./decouvrir.ts')).renderDecouvrir),
};

const loaded = new Map<Tab, Draw>();

async function loadPage(tab: Tab): Promise<Draw> {
  const draw = await PAGES[tab]!();
  loaded.set(tab, draw);
  return draw;
}

/** Has the pages of all tabs here: one that is still on its way is an empty one. */
export const loadPages = (): Promise<unknown> => Promise.all((Object.keys(PAGES) as Tab[]).map(loadPage));

/**
 * Draws the list pane from the store's state. It runs after nearly every event: it reads only what is in memory, changes only
 * what differs and leaves the reader's place, the focus and unchanged rows as they are.
 */
export function renderList(ui: Ui): void {
  const body = $('#list-body');
  if (!body) return;
  ui.renderSelectionBar();
  ui._rechercheJeton++;
  const query = searchText(ui);
  markOutdated(body, query);
  if (ONGLETS_LISTE.includes(ui.nav)) {
    renderListHead(ui, query);
    if (query) {
      void renderSearchResults(ui, body);
      return;
    }
  }
  if (ui.nav === 'chats') showPieces(body, 'chats', chatsPage(ui));
  else void renderPage(ui, body);
}

async function renderPage(ui: Ui, body: HTMLElement): Promise<void> {
  const { nav, _rechercheJeton: drawing } = ui;
  let draw = loaded.get(nav);
  if (!draw) {
    if (pageShown(body) !== nav) showPage(body, nav, () => {});
    try {
      draw = await loadPage(nav);
    } catch (error) {
      if (drawing === ui._rechercheJeton) showPage(body, `${nav} missing`, () => body.append(againButton(ui)));
      throw error;
    }
  }
  if (drawing === ui._rechercheJeton) draw(ui, body);
}

/** Stands where a page could not be loaded; the reason is told beside it. */
const againButton = (ui: Ui) =>
  el(
    'div',
    { className: 'page-empty' },
    el(
      'button',
      { type: 'button', className: 'btn btn--ghost', on: { click: () => ui.renderList() } },
      icon('refresh'),
      t('list.again'),
    ),
  );

const count = (one: string, many: string, n: number) => t(n === 1 ? one : many, { n });

export function renderListHead(ui: Ui, query: string): void {
  const title = $('#list-title');
  const subtitle = $('#list-subtitle');
  if (!title || !subtitle) return;
  const head = headOf(ui, query);
  title.textContent = head.title;
  subtitle.textContent = head.line;
  subtitle.classList.toggle('is-unread', !!head.unread);
  $('#list-invite')?.classList.toggle('hidden', ui.nav !== 'chats' || !!query);
}

function headOf(ui: Ui, query: string): { title: string; line: string; unread?: boolean } {
  const { app, nav } = ui;
  if (query) return { title: t('list.results'), line: `« ${query} »` };
  if (nav === 'chats' && ui.selectionMode)
    return { title: count('list.selectedOne', 'list.selectedMany', ui.selection.size), line: t('list.selectionHint') };
  const title = t(`nav.${nav}`);
  const contacts = [...app.contacts.values()];
  if (nav === 'contacts')
    return { title, line: count('list.contactOne', 'list.contactMany', contacts.filter(({ added }) => added).length) };
  if (nav === 'groups') return { title, line: count('list.groupOne', 'list.groupMany', groupsOf(app).length) };

  const unread = app.unreadTotal();
  const online = contacts.filter(({ id }) => isThere(app, id)).length;
  const first =
    unread > 0
      ? count('list.unreadOne', 'list.unreadMany', unread)
      : count('list.convOne', 'list.convMany', app.chatsList().length + app.archivedChats().length);
  return {
    title,
    line: online > 0 ? `${first} · ${count('list.onlineOne', 'list.onlineMany', online)}` : first,
    unread: unread > 0,
  };
}

let rail: typeof import('./list-statuses.ts') | undefined;

/** The statuses that hold, for those who want them here. */
function statusPieces(ui: Ui): Piece[] {
  if (!ui.app.settings.statutsAccueil) return [];
  if (!rail) {
    import('./list-statuses.ts').then(
      module => {
        rail = module;
        ui.renderList();
      },
      () => {}, // out of reach: the next drawing asks again
    );
  }
  return [rail?.statusRail(ui) ?? []].flat();
}

function chatsPage(ui: Ui): Piece[] {
  const { app } = ui;
  const chats = app.chatsList();
  const archived = app.archivedChats();
  const rows = (list: Chat[]) => list.map(chat => chatPiece(app, ui, chat));
  const pieces = [
    ...statusPieces(ui),
    ...section('list.pinned', rows(chats.filter(({ pinned }) => pinned))),
    ...section('list.recent', rows(chats.filter(({ pinned }) => !pinned))),
    ...section('list.archived', rows(archived), `${t('list.archived')} · ${archived.length}`),
  ];
  return pieces.length ? pieces : [homePiece(ui)];
}
