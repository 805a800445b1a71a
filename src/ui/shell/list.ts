// The list pane: which page it shows, and its head.
import type { Chat } from '../../core/store/types.ts';
import { t } from '../../i18n/first.ts';
import { $ } from '../kit/dom.ts';
import { chatPiece } from './chat-row.ts';
import { groupsOf, renderContactsPage, renderGroupesContenu } from './list-contacts.ts';
import { type Piece, pageShown, showPage, showPieces } from './list-drawing.ts';
import { homePiece } from './list-empty.ts';
import { section } from './list-rows.ts';
import { markOutdated, renderSearchResults, searchText } from './list-search.ts';
import { isThere } from './presence.ts';
import type { Tab } from './types.ts';
import type { Ui } from './ui.ts';

export { homeEmpty, pageEmpty } from './list-empty.ts';

/** The tabs whose page is a list. */
const PAGES: { [K in Tab]?: (ui: Ui, body: Piece[]) => void } = {
  chats: renderChats,
  contacts: (ui, body) => renderContactsPage(ui.app, ui, body),
  groups: (ui, body) => renderGroupesContenu(ui.app, ui, body),
};

type Draw = (ui: Ui, body: HTMLElement) => void;

/** The tabs that fill the window, loaded when they are first shown, or before. */
const WHOLE_PAGES: { [K in Tab]?: () => Promise<Draw> } = {
  settings: async () => (await import('../profiles/settings.ts')).renderSettings,
  discover: async () => (await import('./decouvrir.ts')).renderDecouvrir,
};

const loaded = new Map<Tab, Draw>();

async function loadPage(tab: Tab): Promise<Draw> {
  const draw = await WHOLE_PAGES[tab]!();
  loaded.set(tab, draw);
  return draw;
}

/** Has the pages that fill the window here: one that is still on its way is an empty one. */
export const loadWholePages = (): Promise<unknown> => Promise.all([loadPage('settings'), loadPage('discover')]);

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
  if (ui.nav in WHOLE_PAGES) void renderWholePage(ui, body);
  const page = PAGES[ui.nav];
  if (!page) return;

  renderListHead(ui, query);
  if (query) {
    void renderSearchResults(ui, body);
    return;
  }
  const pieces: Piece[] = [];
  page(ui, pieces);
  showPieces(body, ui.nav === 'contacts' ? `contacts ${ui.contactsTab}` : ui.nav, pieces);
}

async function renderWholePage(ui: Ui, body: HTMLElement): Promise<void> {
  const drawing = ui._rechercheJeton;
  if (pageShown(body) !== ui.nav) showPage(body, ui.nav, () => {});
  const draw = loaded.get(ui.nav) ?? (await loadPage(ui.nav));
  if (drawing === ui._rechercheJeton) draw(ui, body);
}

const count = (key: string, n: number) => t(`list.${key}${n === 1 ? 'One' : 'Many'}`, { n });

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
  if (nav === 'chats' && ui.selectionMode) return { title: count('selected', ui.selection.size), line: t('list.selectionHint') };
  const title = t(`nav.${nav}`);
  const contacts = [...app.contacts.values()];
  if (nav === 'contacts') return { title, line: count('contact', contacts.filter(({ added }) => added).length) };
  if (nav === 'groups') return { title, line: count('group', groupsOf(app).length) };

  const unread = app.unreadTotal();
  const online = contacts.filter(({ id }) => isThere(app, id)).length;
  const first = unread > 0 ? count('unread', unread) : count('conv', app.chatsList().length + app.archivedChats().length);
  return { title, line: online > 0 ? `${first} · ${count('online', online)}` : first, unread: unread > 0 };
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

function renderChats(ui: Ui, body: Piece[]): void {
  const { app } = ui;
  const chats = app.chatsList();
  const archived = app.archivedChats();
  const rows = (list: Chat[]) => list.map(chat => chatPiece(app, ui, chat));
  body.push(
    ...statusPieces(ui),
    ...section('list.pinned', rows(chats.filter(({ pinned }) => pinned))),
    ...section('list.recent', rows(chats.filter(({ pinned }) => !pinned))),
    ...section('list.archived', rows(archived), `${t('list.archived')} · ${archived.length}`),
  );
  if (!body.length) body.push(homePiece(ui));
}
