// The contacts page and its inner tabs, and the groups page. They come when one of them is first shown, or before.
import type { PendingJoinRequest } from '../../core/groups/types.ts';
import { cleEtiquette, ETIQUETTES, etiquetteDe } from '../../core/store/etiquettes.ts';
import { nomDe } from '../../core/store/people/contacts.ts';
import type { App } from '../../core/store/store.ts';
import type { Contact } from '../../core/store/types.ts';
import { alerteCles } from '../../core/transport/trust.ts';
import { t, unbroken } from '../../i18n/index.ts';
import { changeGroup, settled } from '../groups/errors.ts';
import { avatar, breakable, el, moveThroughTabs, surligne, whileBusy } from '../kit/dom.ts';
import { chatPiece } from './chat-row.ts';
import { newGroup, scan } from './compose.ts';
import { type Piece, RAIL } from './list-drawing.ts';
import { emptyPiece } from './list-empty.ts';
import { gestures, groupsOf, listRow, presenceDot, section, sectionLabel, words } from './list-rows.ts';
import { isThere } from './presence.ts';
import { openContactSheet } from './sheets.ts';
import { CONTACTS_TABS } from './tabs.ts';
import type { ContactsTab } from './types.ts';
import type { Ui } from './ui.ts';

/** From this many accepted contacts on, letters help to find one. */
export const CONTACTS_INDEX_SEUIL = 30;

/**
 * Appends its pieces to the shared body; the order of the pushes is the order on screen.
 */
type Page = (app: App, ui: Ui, body: Piece[]) => void;

const PAGES: Record<ContactsTab, Page> = {
  amis: renderContactsAmis,
  demandes: renderContactsDemandes,
  groupes: renderGroupesContenu,
  favoris: renderContactsFavoris,
  etiquettes: renderContactsEtiquettes,
};

/**
 * A value that is not among the tabs falls back to the friends, so PAGES is not asked for a page
 * it lacks.
 */
const tabOf = (ui: Ui): ContactsTab => CONTACTS_TABS.find(tab => tab === ui.contactsTab) ?? 'amis';
const accepted = (app: App) => app.contactsList().filter(({ added }) => added);
/**
 * Excludes whoever is accepted, so a contact cannot stand both among the friends and among the
 * sent requests.
 */
const isSent = ({ added, outgoingRequest }: Contact) => !added && !!outgoingRequest;

/** The contacts page: its inner tabs and the one that is open. */
export function renderContactsPage(app: App, ui: Ui, body: Piece[]): void {
  const current = tabOf(ui);
  // The bar is drawn again only when this view differs, so it has to hold what renderContactsTabs
  // reads: the open tab, the counts and whether a join request waits. A count left out here would
  // go stale on screen.
  body.push({
    key: 'tabs',
    view: [current, Object.values(tabCounts(app)), app.pendingJoinRequestsCount() > 0],
    draw: () => renderContactsTabs(ui, current),
  });
  PAGES[current](app, ui, body);
}

/**
 * The friends count stays 0, which renderContactsTabs shows as no number. The requests add both
 * directions: two received and one sent give 3.
 */
function tabCounts(app: App): Record<ContactsTab, number> {
  const contacts = [...app.contacts.values()];
  return {
    amis: 0,
    demandes: app.pendingRequests().length + contacts.filter(isSent).length,
    groupes: groupsOf(app).length,
    favoris: contacts.filter(({ added, favorite }) => added && favorite).length,
    etiquettes: app.chatsList().filter(etiquetteDe).length,
  };
}

const TAB_LABELS: Record<ContactsTab, string> = {
  amis: 'contacts.tabFriends',
  demandes: 'contacts.tabRequests',
  groupes: 'contacts.tabGroups',
  favoris: 'contacts.favorites',
  etiquettes: 'contacts.tabLabels',
};

/**
 * Only the open tab has tabIndex 0, so the Tab key stops once at the bar and moveThroughTabs
 * handles the keys within it. A count of 0 draws no number.
 */
export function renderContactsTabs(ui: Ui, current: ContactsTab): HTMLElement {
  const counts = tabCounts(ui.app);
  const tabs = CONTACTS_TABS.map(tab =>
    el(
      'button',
      {
        type: 'button',
        role: 'tab',
        className: tab === current ? 'contacts-tab is-active' : 'contacts-tab',
        'aria-selected': String(tab === current),
        tabIndex: tab === current ? 0 : -1,
        dataset: { contactsTab: tab },
        on: { click: () => ui.setContactsTab(tab) },
      },
      t(TAB_LABELS[tab]),
      counts[tab] > 0 && el('span', { className: 'contacts-tab__count', text: counts[tab] }),
      // What the badge of the page counts stands behind this tab
      tab === 'groupes' &&
        ui.app.pendingJoinRequestsCount() > 0 &&
        el('span', { className: 'contacts-tab__news', role: 'img', 'aria-label': t('groups.pending') }),
    ),
  );
  return el(
    'div',
    { className: 'contacts-tabs', role: 'tablist', 'aria-label': t('contacts.tabsLabel'), on: { keydown: moveThroughTabs } },
    tabs,
  );
}

const contactPieces = (app: App, ui: Ui, contacts: Contact[]) => contacts.map(contact => contactPiece(app, ui, contact));

/**
 * Callers take an empty result for "no requests", so section has to give nothing for no rows, not
 * even its heading.
 */
function receivedRequests(app: App, ui: Ui): Piece[] {
  const rows = app.pendingRequests().map(contact => requestPiece(ui, contact));
  return section('list.requests', rows);
}

const sentRequests = (app: App, ui: Ui) => section('list.pending', contactPieces(app, ui, app.contactsList().filter(isSent)));

const addAction = (ui: Ui) => ({
  icon: 'user-plus',
  label: t('compose.addContact'),
  primary: true,
  onClick: () => ui.openAddContact(''),
});

/**
 * Shows received requests, favorites, the other friends, then sent requests. The empty page
 * appears only when there are neither friends nor requests in either direction.
 */
export function renderContactsAmis(app: App, ui: Ui, body: Piece[]): void {
  const friends = accepted(app);
  const received = receivedRequests(app, ui);
  const sent = sentRequests(app, ui);
  if (!friends.length && !received.length && !sent.length) {
    const actions = [addAction(ui), { icon: 'camera', label: t('scan.open'), onClick: () => scan(ui) }];
    body.push(emptyPiece({ iconName: 'user-plus', title: t('contacts.emptyTitle'), text: t('contacts.emptyText'), actions }));
    return;
  }
  const favorites = friends.filter(({ favorite }) => favorite);
  const others = friends.filter(({ favorite }) => !favorite);
  body.push(...received, ...section('contacts.favorites', contactPieces(app, ui, favorites)));
  // All friends count towards the threshold, but only those who are not favorites get letters.
  // With 30 friends who are all favorites there is no letter, so the rail is null and the line
  // below adds nothing either.
  const rail = friends.length >= CONTACTS_INDEX_SEUIL ? renderContactsLettres(app, ui, body, others) : null;
  // renderContactsLettres has already pushed the contacts when it gives a rail; pushing them here
  // too would repeat their keys.
  if (!rail) body.push(...contactPieces(app, ui, others));
  body.push(...sent);
  // Its key is what makes showPieces give the body its has-index class.
  if (rail) body.push(rail);
}

export function renderContactsDemandes(app: App, ui: Ui, body: Piece[]): void {
  const requests = [...receivedRequests(app, ui), ...sentRequests(app, ui)];
  body.push(...requests);
  // Looks at the requests and not at the body, which already holds the tab bar.
  if (!requests.length) {
    const actions = [addAction(ui)];
    body.push(emptyPiece({ iconName: 'user-plus', title: t('list.requests'), text: t('contacts.noRequests'), actions }));
  }
}

export function renderContactsFavoris(app: App, ui: Ui, body: Piece[]): void {
  const favorites = accepted(app).filter(({ favorite }) => favorite);
  body.push(...contactPieces(app, ui, favorites));
  if (!favorites.length) {
    body.push(emptyPiece({ iconName: 'pin', title: t('contacts.favorites'), text: t('contacts.noFavorites') }));
  }
}

/**
 * The sections follow the order of ETIQUETTES, not that of the chats; within a label the chats
 * keep the order of chatsList.
 */
export function renderContactsEtiquettes(app: App, ui: Ui, body: Piece[]): void {
  const chats = app.chatsList();
  for (const label of ETIQUETTES) {
    const labelled = chats.filter(chat => etiquetteDe(chat) === label);
    const rows = labelled.map(chat => chatPiece(app, ui, chat));
    body.push(...section(cleEtiquette(label), rows));
  }
  // Asks the chats themselves, since the body is not empty even without labels: the tab bar stands
  // in it.
  if (!chats.some(etiquetteDe)) {
    body.push(emptyPiece({ iconName: 'flag', title: t('contacts.tabLabels'), text: t('contacts.noLabels') }));
  }
}

/** The groups, for the tab of the rail and the inner tab alike. */
export function renderGroupesContenu(app: App, ui: Ui, body: Piece[]): void {
  const groups = groupsOf(app);
  const requests = app.pendingJoinRequests().map(request => joinRequestPiece(app, ui, request));
  // Requests to join come before the groups. One waiting request is enough to keep the empty page
  // away, even without any group.
  body.push(...section('groups.pending', requests), ...groups.map(chat => chatPiece(app, ui, chat)));
  if (!groups.length && !requests.length) {
    const actions = [
      { icon: 'plus', label: t('compose.newGroup'), primary: true, onClick: () => newGroup(ui) },
      { icon: 'qr', label: t('compose.joinGroup'), onClick: () => scan(ui) },
    ];
    body.push(emptyPiece({ iconName: 'group', title: t('groups.emptyTitle'), text: t('groups.emptyText'), actions }));
  }
}

// ---- Letters

function lettreContact({ name }: Contact): string {
  // NFD splits an accented letter into its base and a mark, and the marks are then dropped:
  // "Élodie" goes under E. A missing name gives an empty string and ends under "#".
  const first = (name ?? '')
    .trim()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .charAt(0)
    .toUpperCase();
  // What has no plain base letter goes under "#": "3 amis", "Łukasz", and also "ß", whose capital
  // is the two letters "SS".
  return /^[A-Z]$/.test(first) ? first : '#';
}

/** From A to Z, then the names that begin with none of them. */
const rank = (letter: string) => (letter === '#' ? 255 : letter.charCodeAt(0));

/** Adds a section for each letter; gives the rail of the letters, or nothing without any. */
export function renderContactsLettres(app: App, ui: Ui, body: Piece[], contacts: Contact[]): Piece | null {
  // The letter is worked out once for each contact, then used for the list of letters and for the
  // sections.
  const written = contacts.map(contact => ({ contact, letter: lettreContact(contact) }));
  // "Zoé", "Émile" and "42" give Z, E and #, sorted by rank 69, 90 and 255 into E, Z, #. The
  // default sort would put "#" first.
  const letters = [...new Set(written.map(({ letter }) => letter))].sort((a, b) => rank(a) - rank(b));
  for (const letter of letters) {
    // This local name hides the imported section within the loop. The filter keeps the contacts in
    // the order in which they came.
    const section = written.filter(one => one.letter === letter);
    body.push(
      sectionLabel(`letter ${letter}`, letter, { letter }),
      ...section.map(({ contact }) => contactPiece(app, ui, contact)),
    );
  }
  // The letters are the whole view: a new contact under a letter that is already there leaves the
  // rail untouched.
  return letters.length ? { key: RAIL, view: letters, draw: () => drawRail(letters) } : null;
}

function drawRail(letters: string[]): HTMLElement {
  // The buttons carry data-lettre while scrollToLetter looks for data-letter. With one name for
  // both, the search could find a button of the rail instead of the heading.
  const buttons = letters.map(letter => el('button', { type: 'button', dataset: { lettre: letter }, text: letter }));
  const rail = el('nav', { className: 'letter-rail', 'aria-label': t('contacts.indexLabel') }, buttons);
  // A press from the keyboard sends a click without pointer events, so the sliding alone would not
  // serve it.
  rail.addEventListener('click', ({ target }) => scrollToLetter(rail, target as Element));
  brancherGlissementIndex(rail);
  return rail;
}

/**
 * Needs the rail to be a direct child of the element that scrolls. The parent is read at each
 * call, because the rail has none yet when it is drawn. A target outside the letters, or null,
 * changes nothing.
 */
function scrollToLetter(rail: HTMLElement, target: Element | null): void {
  const letter = target?.closest<HTMLElement>('[data-lettre]')?.dataset.lettre;
  const body = rail.parentElement;
  const header = letter && body?.querySelector(`[data-letter="${letter}"]`);
  // Brings the heading to the upper edge of the body: with the heading at 340 and the body at 100,
  // it scrolls 240 further. A heading above the edge gives a negative step and scrolls back.
  if (body && header) body.scrollTop += header.getBoundingClientRect().top - body.getBoundingClientRect().top;
}

/** Lets a finger slide over the letters; once down it may leave them. */
export function brancherGlissementIndex(rail: HTMLElement): void {
  let pressed = false;
  // While the pointer is captured its events name the rail as their target, so the letter has to
  // be found by the position. Outside the window elementFromPoint gives null, which scrollToLetter
  // accepts.
  const aim = ({ clientX, clientY }: PointerEvent) => scrollToLetter(rail, document.elementFromPoint(clientX, clientY));
  const release = () => {
    pressed = false;
  };
  rail.addEventListener('pointerdown', event => {
    pressed = true;
    try {
      rail.setPointerCapture(event.pointerId);
    } catch {
      // The pointer is gone already; the place comes with each event anyway
    }
    aim(event);
  });
  // A mouse also moves without a button down; the check keeps mere hovering from scrolling the
  // list.
  rail.addEventListener('pointermove', event => {
    if (pressed) aim(event);
  });
  rail.addEventListener('pointerup', release);
  // The browser may take the gesture over and then sends no pointerup; without this, later moves
  // would still scroll.
  rail.addEventListener('pointercancel', release);
}

// ---- Rows

/** The row of a contact as a piece of the list. */
export function contactPiece(app: App, ui: Ui, contact: Contact, query = ''): Piece {
  const { id, name, blocked, bio } = contact;
  const online = isThere(app, id);
  // The first that applies wins: blocked, then online, then the bio, then offline. A bio is thus
  // seen only while the contact is neither blocked nor online.
  const status = blocked ? `🚫 ${t('contacts.block')}` : online ? t('chat.online') : bio || t('chat.offline');
  // Whatever the row shows has to be in here, as showPieces keeps the old element while the view
  // is equal. The query belongs to it because the name is drawn with its matches marked.
  const view = {
    face: { id, name, avatar: contact.avatar },
    online,
    favorite: !!contact.favorite,
    alert: alerteCles(contact),
    sent: isSent(contact),
    status,
    query,
  };
  const draw = () =>
    listRow({
      dataset: { contactId: id },
      picture: [avatar(view.face), online && presenceDot()],
      title: [
        view.favorite && el('span', { className: 'row__star', text: '★' }),
        words(surligne(name || id, query)),
        view.alert && el('span', { className: 'chip is-warning row__alert', title: t('contacts.keysChanged'), text: '!' }),
      ],
      label: [
        name || id,
        view.favorite && t('contacts.favorites'),
        view.alert && t('contacts.keysChanged'),
        view.sent && t('contacts.sent'),
        status,
      ]
        .filter(Boolean)
        .join(', '),
      line: el('div', { className: 'row__line' }, words(status)),
      end: view.sent && el('span', { className: 'chip', text: t('contacts.sent') }),
      on: gestures(
        ui,
        'contact',
        () => ui.openChatWithContact(id),
        () => openContactSheet(ui, id),
      ),
    });
  // The listeners use the id alone, so they stay right when a kept element outlives this contact
  // object. The prefix keeps the key apart from that of a request by the same person.
  return { key: `contact ${id}`, view, draw };
}

/**
 * Draws the row at once, without the comparison that showPieces makes between views.
 */
export function contactRow(app: App, ui: Ui, contact: Contact, query = ''): HTMLElement {
  return contactPiece(app, ui, contact, query).draw();
}

function requestPiece(ui: Ui, contact: Contact): Piece {
  const { id, name, avatar: picture } = contact;
  // The view holds the finished text of wishOf and not the raw message: a group that is renamed or
  // newly joined changes the text and has the row drawn again.
  return { key: `request ${id}`, view: [name, picture, wishOf(ui.app, contact)], draw: () => requestRow(ui.app, ui, contact) };
}

type Answer = [label: string, run: () => Promise<unknown>];

/** The two answers to a request: yes and no. */
function answers(...both: [Answer, Answer]): HTMLElement {
  const answer = ([label, run]: Answer, at: number) => {
    // Reads actions only when pressed, by which time the line below has set it. Both buttons stand
    // in that element, so whileBusy gets the pair and not just the pressed one.
    const press = () => whileBusy(actions, run);
    // Position 0 is the yes and gets the primary look, so the order of the arguments matters.
    const className = `btn btn--small ${at ? '' : 'btn--primary'}`;
    return el('button', { type: 'button', className, text: t(label), on: { click: press } });
  };
  const actions: HTMLElement = el('div', { className: 'row__actions' }, both.map(answer));
  return actions;
}

function joinRequestPiece(app: App, ui: Ui, request: PendingJoinRequest): Piece {
  const { requestId, groupName, fromId } = request;
  // The name is looked up for each drawing, so the row follows when the sender's name changes.
  const view = [groupName, nomDe(app, fromId)];
  return { key: `join ${requestId}`, view, draw: () => joinRequestRow(app, ui, request) };
}

/** Someone who asks to join a group, with the two answers. */
export function joinRequestRow(app: App, ui: Ui, { chatId, groupName, requestId, fromId }: PendingJoinRequest): HTMLElement {
  const name = nomDe(app, fromId);
  // Takes a function, so that the change starts inside changeGroup. The list and the badges are
  // drawn again only after it has ended.
  const settle = async (run: () => Promise<boolean>, done: string) => {
    await changeGroup(() => settled(run()), done);
    ui.renderList();
    ui.renderBadges();
  };
  return listRow({
    className: 'row--request',
    dataset: { requestId },
    picture: avatar({ id: fromId, name }),
    title: words(name),
    line: el('div', { className: 'row__line' }, words(groupName)),
    actions: answers(
      ['group.accept', () => settle(() => app.approuverAdhesion(chatId, requestId), t('group.joinAccepted', { name }))],
      ['group.refuse', () => settle(() => app.refuserAdhesion(chatId, requestId), t('group.requestRefused'))],
    ),
  });
}

/** More than this may not fit into three lines. */
const SHORT = 100;

/** What someone writes with a request: three lines, and the rest after a press. */
function requestWords(text: string): HTMLElement {
  // A text of exactly 100 characters stays plain; from 101 on it becomes a button that unfolds.
  if (text.length <= SHORT) return words(text);
  const unfold = ({ currentTarget }: Event) => {
    // The press may land on an element within the button, so currentTarget is needed to reach the
    // button itself. Its attribute is the only record of the state and flips with each press.
    const control = currentTarget as HTMLElement;
    control.ariaExpanded = String(control.ariaExpanded !== 'true');
  };
  return el(
    'button',
    { type: 'button', className: 'row__words', 'aria-expanded': 'false', on: { click: unfold } },
    breakable(words(text)),
  );
}

/** What came with a request. Who follows a group's link knows its id alone, which tells nobody anything. */
function wishOf(app: App, { requestMessage }: Contact): string {
  // With a group "g1" named "Rando", the text "Bonjour g1" becomes "Bonjour « Rando »". The space
  // in the test keeps "g1" from matching the end of "xg1". The text stays as it is when the id
  // belongs to none of the user's groups.
  const text = requestMessage || t('contacts.received');
  const group = groupsOf(app).find(({ groupId, name }) => name && groupId && text.endsWith(` ${groupId}`));
  // An empty groupId must not get here: slice(0, -0) would drop the whole text. The check in the
  // search above rules it out.
  return group ? `${text.slice(0, -group.groupId!.length)}${unbroken(`« ${group.name} »`)}` : text;
}

/** A received contact request with its two answers. */
export function requestRow(app: App, ui: Ui, contact: Contact): HTMLElement {
  const { id, name, avatar: picture } = contact;
  // Both answers pass on the id alone and run through answers, which puts accepting first.
  const actions = answers(['contacts.accept', () => ui.acceptContact(id)], ['contacts.reject', () => ui.rejectContact(id)]);
  return listRow({
    className: 'row--request',
    dataset: { contactId: id },
    picture: avatar({ id, name, avatar: picture }),
    title: words(name || id),
    line: el('div', { className: 'row__line' }, requestWords(wishOf(app, contact))),
    actions,
  });
}
