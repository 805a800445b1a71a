/*
 * Runs the real list pages in a browser, inside the body of the application's own index.html and
 * with its stylesheet, so that places, focus and writing direction can be measured. One App and
 * one Ui serve all tests: a test fills the maps of the store directly, asks for a redraw and reads
 * the DOM. What leads out of the list, such as opening a conversation, is mostly replaced by a
 * spy. Because the state is shared, the hooks empty the store before a test and take back modals,
 * spies and fake clocks after it. The expected words are French.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import frame from '../../../index.html?raw';
import { eventually } from '../../../tests/support/eventually.ts';
import '../../styles/app.css';
import { App } from '../../core/store/store.ts';
import type { Account, Chat, Contact, LastMessage, Message } from '../../core/store/types.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { $, $$, closeTopModal } from '../kit/dom.ts';
import { loadPages } from './list.ts';
import { renewSearch } from './list-search.ts';
import { extraitMessage, isMissedCall } from './message-words.ts';
import { Ui } from './ui.ts';

const ME = 'kl-AAAA-AAAA';
const BEN = 'kl-BBBB-BBBB';
const DAY = 86_400_000;

const app = new App();
let ui: Ui;

/**
 * The id decides the type: one that begins with grp_ is a group. Without a third argument there is
 * no last message, while an empty object gives a plain text from Ben. The record goes straight
 * into the store and nothing is announced, so the list shows it after the next renderList.
 */
function chat(id: string, fields: Partial<Chat> = {}, last?: Partial<LastMessage>): Chat {
  const type = id.startsWith('grp_') ? 'group' : 'dm';
  const lastMessage = last ? ({ text: '', kind: 'text', ts: 1, senderId: BEN, ...last } as LastMessage) : null;
  const record = { id, type, peerId: BEN, name: id, unread: 0, members: [ME, BEN], updatedAt: 1, lastMessage, ...fields } as Chat;
  app.chats.set(id, record);
  return record;
}
/**
 * By default this is an added contact named by its id; requests are made with added set to false.
 */
function contact(id: string, fields: Partial<Contact> = {}): void {
  app.contacts.set(id, { id, name: id, avatar: null, bio: '', added: true, ...fields });
}
const row = (id: string) => $(`#list-body [data-chat-id="${id}"]`)!;
const contactTitle = (id: string) => $(`[data-contact-id="${id}"] .row__title`)!;
const text = (selector: string) => $$(selector).map(element => element.textContent!.trim());
const name = (element: Element) => element.querySelector('.row__title')!.textContent!.trim();

// The frame is put in place before the Ui is made, and the pages are awaited once here, because
// many tests read the DOM right after renderList without waiting. A script in the parsed body
// would not run, as innerHTML does not start scripts.
beforeAll(async () => {
  document.body.innerHTML = new DOMParser().parseFromString(frame, 'text/html').body.innerHTML;
  app.me = { id: ME, name: 'Ana', avatar: null } as Account;
  ui = new Ui(app);
  await loadPages();
});
// The Ui outlives a test, so its leftovers are reset by hand. A long press still marked as fired
// would swallow the next click on a row. Without renewSearch the results of an equal text would be
// taken for current, and two tests look for "lola". The switch to the conversations comes last,
// when the store is already empty.
beforeEach(async () => {
  for (const held of [app.chats, app.contacts, app.presence, app.typing, app.messages]) held.clear();
  await db.clear(STORES.MESSAGES);
  app.status = 'online';
  Object.assign(ui, { query: '', selectionMode: false, _rowPressFired: false, contactsTab: 'amis' });
  renewSearch(ui);
  ui.setNav('chats');
});
// Spies sit on the shared app and ui, so one that stayed would answer in the tests that follow.
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('a row says what happened last: typing before a draft, a draft before the last message', () => {
  // The first column is the expected line. The ids serve as names of the cases and must differ,
  // because they are the keys of the store and the rows are found by them.
  const cases: [line: string, id: string, fields: Partial<Chat>, last?: Partial<LastMessage>][] = [
    ['Ben est en train d’écrire…', 'typing', { draft: 'a' }, { text: 'b' }],
    ['[Brouillon] à suivre', 'draft', { draft: 'à suivre' }, { text: 'b' }],
    ['Vous\u00a0: Salut', 'own', {}, { text: 'Salut', senderId: ME }],
    ['Salut', 'peer', {}, { text: 'Salut' }],
    ['Ben: Photo', 'grp_1', {}, { kind: 'image' }],
    [': Salut', 'grp_stranger', {}, { text: 'Salut', senderId: 'kl-CCCC-CCCC' }],
    ['Ben Okri a rejoint le groupe', 'grp_joined', {}, { kind: 'system', text: `${BEN} a rejoint le groupe` }],
    ['2 membres', 'grp_new', {}],
    ['', 'new', {}],
    ['Message supprimé', 'deleted', {}, { deleted: true, kind: 'image' }],
    ['[Capsule]', 'sealed', {}, { kind: 'capsule', text: 'secret', capsule: { texte: 'secret', openAt: Date.now() + DAY } }],
    ['Bravo', 'open', {}, { kind: 'capsule', capsule: { texte: 'Bravo', openAt: Date.now() - DAY } }],
    ['<b>gras</b>', 'markup', {}, { text: '<b>gras</b>' }],
    ['Préparer le devis', 'task', {}, { kind: 'tache', text: 'Préparer le devis' }],
    ['Tâches', 'nameless task', {}, { kind: 'tache' }],
    [
      'Vous\u00a0: Contact partagé · Ben',
      'card',
      {},
      { kind: 'contact', senderId: ME, text: '', contact: { id: BEN, name: 'Ben' } },
    ],
  ];
  // The full name is needed to tell two rules apart: a group's line begins with the first word,
  // "Ben: Photo", while in a system message the id is replaced by the whole "Ben Okri".
  contact(BEN, { name: 'Ben Okri' });
  // The time beside the typist lies a day ahead, so the typing cannot run out during the test.
  app.typing.set('typing', new Map([[BEN, Date.now() + DAY]]));
  for (const [, id, fields, last] of cases) chat(id, fields, last);
  ui.renderList();
  // Rows are looked up by id in the order of the cases, so the order of the list itself plays no
  // part.
  expect(cases.map(([, id]) => row(id).querySelector('.row__line')!.textContent!.trim())).toEqual(cases.map(([line]) => line));
});

test('a row tells how far the user’s own last message has come: a clock until it has left', () => {
  // The states double as ids of the conversations. Two states share the clock and two the double
  // check, so the icon alone does not tell queued from sending or read from delivered.
  const signs = { sending: 'clock', queued: 'clock', sent: 'check', delivered: 'checks', read: 'checks', failed: 'close' };
  for (const state of Object.keys(signs) as (keyof typeof signs)[]) chat(state, {}, { senderId: ME, text: 'Salut', state });
  // These two must have no sign: the first message is not the user's own, though it has a state,
  // and the second is the user's own but a call.
  chat('peer', {}, { text: 'Salut', state: 'queued' });
  chat('call', {}, { senderId: ME, kind: 'call', text: 'Appel', state: 'sent' });
  ui.renderList();
  const sign = (id: string) => row(id).querySelector('.row__flags use')?.getAttribute('href');
  expect(Object.keys(signs).map(sign)).toEqual(Object.values(signs).map(name => `#i-${name}`));
  expect(['peer', 'call'].map(sign)).toEqual([undefined, undefined]);
});

test('the badge tells a mute, a missed call and a mention from ordinary messages', () => {
  // The id in the mention is in capitals, so the test also holds that mentions are matched without
  // regard to case.
  const mention = { mentions: [{ id: ME.toUpperCase(), nom: 'Ana' }] };
  chat('plain', { unread: 250 }, {});
  chat('muted', { unread: 5, muted: true }, mention);
  chat('missed', { unread: 1 }, { kind: 'call', text: 'Appel manqué' });
  chat('mention', { unread: 5 }, mention);
  chat('read', {}, mention);
  ui.renderList();
  // Gives the kind of the badge followed by its text. From "badge badge--missed" with the text 1
  // the replacement leaves "missed", which makes "missed1"; a plain badge leaves just its number,
  // and a row without a badge gives null.
  const badge = (id: string) => {
    const found = row(id).querySelector('.badge');
    return found && `${found.className.replace(/badge ?-*/g, '')}${found.textContent}`;
  };
  expect(['plain', 'muted', 'missed', 'mention', 'read'].map(badge)).toEqual(['250', 'muted', 'missed1', 'mention5', null]);
  // The mute takes the badge over and hides the number, but the mention keeps a mark of its own in
  // the row.
  expect(row('muted').querySelector('.row__mention')).not.toBeNull();
});

// A known outcome outweighs the words: "busy" is missed without any text, and "ended" is not,
// although its text says so. Where no outcome is stored the text decides, also when written
// without accents. A message that is no call is never missed, whatever it says.
test.each<[boolean, Partial<LastMessage>]>([
  [true, { kind: 'call', text: '', call: { outcome: 'busy' } as never }],
  [false, { kind: 'call', text: 'Appel manqué', call: { outcome: 'ended' } as never }],
  [true, { kind: 'call', text: 'Appel sans reponse' }],
  [false, { kind: 'text', text: 'missed' }],
])('missed call: %s for %o', (missed, message) => {
  expect(isMissedCall(message as LastMessage)).toBe(missed);
});

// The secret is in both the text and the capsule, so neither may reach the excerpt while the
// opening time lies ahead. A deletion goes before the capsule's own label.
test('an excerpt never gives away a sealed capsule', () => {
  const capsule = { kind: 'capsule', text: 'secret', capsule: { texte: 'secret', openAt: Date.now() + DAY } } as Message;
  expect(extraitMessage(capsule)).toBe('[Capsule]');
  expect(extraitMessage({ ...capsule, deleted: true })).toBe('Message supprimé');
  expect(extraitMessage({ kind: 'contact', contact: { id: BEN, name: 'Ben' } } as Message)).toBe('Contact partagé · Ben');
});

// An archived conversation with something unread stands among the recent ones, so the archive
// counts 1 and not 2. Being pinned does not lift "shelved" out of the archive. The unread message
// in the subtitle is that of "woken".
test('the home list has its sections, and its head counts what is there', () => {
  chat('pinned', { pinned: true });
  chat('recent');
  chat('woken', { archived: true, unread: 1 });
  chat('shelved', { archived: true, pinned: true });
  contact(BEN);
  app.presence.set(BEN, { online: true, lastSeen: null });
  ui.renderList();
  expect(text('.section-label')).toEqual(['Épinglés', 'Récentes', 'Archivées · 1']);
  expect($$('.row').map(name)).toEqual(['pinned', 'recent', 'woken', 'shelved']);
  expect(text('#list-subtitle')).toEqual(['1 non lu · 1 en ligne']);

  // The contact stays, so the subtitle still has somebody online beside its zero conversations.
  app.chats.clear();
  ui.renderList();
  expect(text('.page-empty__title')).toEqual(['Bienvenue sur Kelva']);
  expect(text('#list-subtitle')).toEqual(['0 conversations · 1 en ligne']);

  app.status = 'offline'; // and nobody knows who is there
  ui.renderList();
  expect(text('#list-subtitle')).toEqual(['0 conversations']);
});

test('a redraw leaves the reader, the focus and unchanged rows where they are', () => {
  // The later the number, the older the row: c100 has 900 and c199 has 801, so the list runs from
  // c100 down to c199.
  for (let i = 100; i < 200; i++) chat(`c${i}`, { updatedAt: 1000 - i }, { text: 'a' });
  ui.renderList();
  const body = $('#list-body')!;
  body.scrollTop = 3000;
  const edge = body.getBoundingClientRect().top;
  // The first row whose top lies below the edge of the list. The one before it is therefore cut by
  // the edge or out of sight, and the one after it, whose number is one higher, takes the focus.
  const seen = $$('.row').find(element => element.getBoundingClientRect().top > edge)!;
  const place = seen.getBoundingClientRect().top;
  const next = row(`c${Number(seen.dataset.chatId!.slice(1)) + 1}`);
  next.querySelector('button')!.focus();
  const pressed = next.querySelector('.row__line > span')!; // a button of the mouse may be down there

  // Someone far down writes, the focused row changes, and the row that is only half in sight leaves for the top
  app.chats.get('c199')!.updatedAt = 5000;
  // A changed text must be written into the row that exists. A new element would lose the focus
  // and the node under the pointer, which is why the same span is checked for "b" further down.
  app.chats.get(next.dataset.chatId!)!.lastMessage!.text = 'b';
  const half = seen.previousElementSibling as HTMLElement;
  // 6000 is above the 5000 of c199, so this row goes first and c199 second. Both leave from
  // different sides of what is in sight: one from just above, one from far below.
  app.chats.get(half.dataset.chatId!)!.updatedAt = 6000;
  ui.renderList();

  expect($$('.row').slice(0, 2)).toEqual([half, row('c199')]);
  expect(row(seen.dataset.chatId!)).toBe(seen);
  // Less than one pixel is allowed for, as scroll positions and row heights may be fractions.
  expect(Math.abs(seen.getBoundingClientRect().top - place)).toBeLessThan(1);
  expect(document.activeElement?.closest('.row')).toBe(next);
  expect(pressed.isConnected && pressed.textContent).toBe('b');

  // Keeping the place holds for redraws of one page; going to another page and back begins at the
  // top.
  ui.setNav('groups');
  ui.setNav('chats');
  expect(body.scrollTop).toBe(0);
});

test('a conversation in which somebody writes rises to its new place over the others', async () => {
  // The letter codes give 3, 2 and 1, so the order is a, b, c until c gets 200.
  for (const id of ['a', 'b', 'c']) chat(id, { updatedAt: 100 - id.charCodeAt(0) });
  ui.renderList();
  const tops = () => ['a', 'b', 'c'].map(id => Math.round(row(id).getBoundingClientRect().top));
  const before = tops();
  // Every media query answers no here, including one for reduced motion, whatever the browser that
  // runs the test prefers.
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: false } as MediaQueryList); // things may move
  app.chats.get('c')!.updatedAt = 200;
  ui.renderList();
  expect($$('.row').map(name)).toEqual(['c', 'a', 'b']);
  // The elements already have their new order, yet they are still seen at their old places: the
  // animation starts from there.
  expect(tops()).toEqual(before);
  // Transitions from the stylesheet are left out, since the animation of the move is the one to be
  // finished.
  const ways = ['a', 'b', 'c'].map(
    id =>
      row(id)
        .getAnimations()
        .find(way => !(way instanceof CSSTransition))!,
  );
  for (const way of ways) way.finish();
  // Listed as a, b, c: a has gone to the second place, b to the third and c to the first.
  expect(tops()).toEqual([before[1], before[2], before[0]]);
});

test('a search shows what the last text finds, and its results stay until the next ones are there', async () => {
  for (let i = 0; i < 10; i++) contact(`kl-CCCC-CCC${i}`, { name: `Lola ${i}` });
  chat('grp_1', { name: 'Lola et Ben' });
  chat('grp_2', { name: 'Chez Lola' });
  const message = {
    id: 'm1',
    chatId: 'grp_1',
    senderId: BEN,
    ts: 5,
    kind: 'text',
    text: 'Bonjour Lola',
    state: 'read',
  } as Message;
  // The message is in the database and not in the memory of the app, so finding it shows that the
  // search reads what is stored.
  await db.put(STORES.MESSAGES, message);
  const opened = vi.spyOn(ui, 'openChat').mockResolvedValue();
  const look = (query: string) => {
    ui.query = query;
    ui.renderList();
  };

  // The second text comes while the search for the first still runs. No second search starts
  // beside it: the running one sees that its text is outdated, drops what it found and looks again
  // for "lola", without the spaces.
  look('l');
  look(' lola ');
  await eventually(() => expect(text('.section-label')).toEqual(['Contacts', 'Messages', 'Groupes']));
  // Ten rows in all: eight of the ten contacts, Lola 0 to Lola 7, then the message, then one
  // group. The first group also bears the name but is not repeated, as its message already stands
  // there.
  expect($$('.row').map(name).slice(7)).toEqual(['Lola 7', 'Lola et Ben', 'Chez Lola']);
  expect(text('#list-title, #list-subtitle')).toEqual(['Résultats', '« lola »']);
  // The ninth row is the message, so its press has to hand on the message's id along with the
  // conversation's.
  $$('.row')[8]!.click();
  expect(opened).toHaveBeenCalledWith('grp_1', 'm1');

  const isOutdated = () => $('#list-body')!.classList.contains('is-outdated');
  look('kl-wxyz-2345');
  // Right after the new text the ten old rows are still there, marked as outdated, instead of an
  // empty list.
  expect([$$('.row').length, isOutdated()]).toEqual([10, true]);
  await eventually(() => expect($$('.row').map(name)).toEqual(['KL-WXYZ-2345']));
  expect(isOutdated()).toBe(false);
  // One character makes the difference: the complete id before gave a row although nobody in the
  // store has it, and this one finds nothing.
  look('kl-wxyz-234o');
  await eventually(() => expect(text('.page-empty__title')).toEqual(['Aucun résultat pour «\u00a0kl-wxyz-234o\u00a0».']));
});

test('results stay with their text; only what is written anew makes them searched again', async () => {
  const message = { id: 'm1', chatId: 'a', senderId: BEN, ts: 5, kind: 'text', text: 'Lola arrive' } as Message;
  await db.put(STORES.MESSAGES, message);
  chat('a');
  const search = vi.spyOn(app, 'search');
  ui.query = 'lola';
  ui.renderList();
  const lines = () => text('.row__line');
  await eventually(() => expect(lines()).toEqual(['Lola arrive']));

  const announce = (written: Message) => app._announce('message-update', { chatId: 'a', message: written });
  // This message is not among the results and does not hold the text, so the search stays current.
  app._announce('message', { chatId: 'a', message: { ...message, id: 'm2', text: 'Non' } });
  // A changed result that still holds the text is replaced within the results. The database keeps
  // the old words, so a second search would bring back "Lola arrive"; the new line and the single
  // call show that none took place.
  announce({ ...message, state: 'read', text: 'Lola est là' });
  ui.renderList();
  expect([lines(), search.mock.calls.length]).toEqual([['Lola est là'], 1]);

  // Stored before it is announced, because the announcement leads to a new search and that one
  // reads the database. The deleted message no longer holds the text, so it cannot be replaced in
  // place as the edited one was.
  await db.put(STORES.MESSAGES, { ...message, text: '', deleted: true });
  announce({ ...message, text: '', deleted: true });
  ui.renderList();
  await eventually(() => expect([lines(), search.mock.calls.length]).toEqual([[], 2]));
});

test('a failed search claims nothing about what there is', async () => {
  vi.spyOn(app, 'search').mockRejectedValue(new Error('disk'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  chat('a');
  ui.query = 'a';
  ui.renderList();
  // Neither rows nor the page that says nothing was found: after a failure the results are null,
  // which draws no piece at all.
  await eventually(() => expect($('#list-body')!.childElementCount).toBe(0));
});

test('thirty contacts stand under their letters', () => {
  // With the four others these make 29 contacts, one short of the thirty from which letters
  // appear. The next one added tips it.
  const others = Array.from({ length: 25 }, (_, index) => `Bo ${index}`);
  for (const one of ['Zoé', 'Éva', 'emma', '7 nains', ...others]) contact(one);
  ui.setNav('contacts');
  expect($$('.section-label, .letter-rail')).toHaveLength(0);
  contact('Ωmega');
  app.presence.set('Bo 9', { online: true, lastSeen: null });
  ui.renderList();
  // Éva and emma share the E, so accents and case do not count. A digit and a Greek letter both go
  // under the sign #, which comes last.
  expect(text('.section-label')).toEqual(['B', 'E', 'Z', '#']);
  expect(text('.letter-rail button')).toEqual(['B', 'E', 'Z', '#']);
  // Within a letter, who is online goes first: otherwise Bo 0 would lead.
  expect($$('.row').map(name).slice(0, 2)).toEqual(['Bo 9', 'Bo 0']);

  $('.letter-rail [data-lettre="B"]')!.click();
  const top = (selector: string) => $(selector)!.getBoundingClientRect().top;
  expect(Math.abs(top('[data-letter="B"]') - top('#list-body'))).toBeLessThan(1);
});

test('requests are counted on their tab and can be answered, each once', () => {
  contact('in', { added: false, incomingRequest: true, requestMessage: 'C’est moi' });
  contact('out', { added: false, outgoingRequest: true });
  const accept = vi.spyOn(ui, 'acceptContact').mockResolvedValue();
  const refuse = vi.spyOn(ui, 'rejectContact').mockResolvedValue();
  ui.setNav('contacts');
  $('[data-contacts-tab="demandes"]')!.click();
  // The 2 is the count joined to the label of the tab, one request in each direction.
  expect(text('#list-body [role="tab"][aria-selected="true"]')).toEqual(['Demandes2']);
  expect(text('.row__line')).toEqual(['C’est moi', 'hors ligne']);
  // The buttons are pressed one after the other with no pause, before a redraw could take them
  // away. The first press accepts, and the second must do nothing, so the request is not refused
  // as well.
  for (const button of $$('.row__actions > button')) button.click();
  expect([accept.mock.calls, refuse.mock.calls]).toEqual([[['in']], []]);
});

test('what someone writes with a request covers neither the name nor the answers: three lines, and the rest after a press', () => {
  contact('in', { added: false, incomingRequest: true, requestMessage: 'On se connaît de la bibliothèque. '.repeat(50) });
  ui.setNav('contacts');
  const [title, line, actions] = ['.row__title', '.row__words', '.row__actions'].map(part => $(part)!.getBoundingClientRect());
  expect(line!.height).toBeGreaterThan(30);
  // The words begin below the name and end above the buttons. More than 30 and less than 60 pixels
  // leaves room for a few lines, though fifty sentences were written.
  expect([line!.top >= title!.bottom, line!.bottom <= actions!.top, line!.height < 60]).toEqual([true, true, true]);
  $('.row__words')!.click();
  expect($('.row__words')!.getBoundingClientRect().height).toBeGreaterThan(100);
});

test('a held finger opens the menu and not the conversation; a moved one opens nothing', () => {
  vi.useFakeTimers();
  const menu = vi.spyOn(ui, 'chatContextMenu').mockResolvedValue();
  const opened = vi.spyOn(ui, 'openChat').mockResolvedValue();
  const record = chat('a');
  ui.renderList();
  // The clock goes 500 ms on, just past the 480 that a long press takes. An event given as second
  // argument comes before that and can call the press off.
  const press = (pointerType: string, then?: string) => {
    row('a').dispatchEvent(new PointerEvent('pointerdown', { pointerType, bubbles: true }));
    if (then) row('a').dispatchEvent(new PointerEvent(then, { pointerType, bubbles: true }));
    vi.advanceTimersByTime(500);
  };
  // The movement clears the timer, and a mouse never starts one, so both presses end without a
  // menu.
  press('touch', 'pointermove');
  press('mouse');
  expect(menu).not.toHaveBeenCalled();
  press('touch');
  expect(menu).toHaveBeenCalledExactlyOnceWith({ currentTarget: row('a') }, record);
  // The click that follows a long press is swallowed and clears the mark; the next one opens the
  // conversation as usual.
  row('a').click();
  expect(opened).not.toHaveBeenCalled();
  row('a').click();
  expect(opened).toHaveBeenCalledExactlyOnceWith('a');

  // While rows are being selected no timer is started, so holding opens no second menu and the
  // click adds the row to the selection.
  ui.startSelection();
  press('touch');
  row('a').click();
  expect([menu.mock.calls.length, opened.mock.calls.length, [...ui.selection]]).toEqual([1, 1, ['a']]);
});

test('a held finger or the other button shows the sheet of a contact, and no conversation opens', async () => {
  vi.spyOn(app, 'securityInfo').mockResolvedValue([]);
  const opened = vi.spyOn(ui, 'openChatWithContact').mockResolvedValue();
  contact('zoe');
  ui.setNav('contacts');
  const row = $('[data-contact-id="zoe"]')!;
  // Waits until the closed sheet is gone, or the next count would take it for a new one.
  const shownOnce = async () => {
    await eventually(() => expect($$('.modal--profile--contact')).toHaveLength(1));
    closeTopModal();
    await eventually(() => expect($$('.modal')).toHaveLength(0));
  };
  // The fake clock covers just the hold; it has to be real again before anything is waited for.
  vi.useFakeTimers();
  row.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch', bubbles: true }));
  vi.advanceTimersByTime(500);
  vi.useRealTimers();
  // Some devices send this at the end of a long press, and it must not open a second sheet. It has
  // to come before the click, because the click clears the mark that holds it back.
  row.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }));
  row.click();
  await shownOnce();
  row.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }));
  await shownOnce();
  expect(opened).not.toHaveBeenCalled();
  row.click();
  expect(opened).toHaveBeenCalledExactlyOnceWith('zoe');
});

test('the keyboard reaches mute and pin, and stays on what it pressed', async () => {
  await page.viewport(1280, 800);
  chat('a');
  ui.renderList();
  row('a').querySelector('button')!.focus();
  // Tab goes from the title to the first action of the row. After Enter the button has a new
  // title, so finding it focused shows that the redraw kept the focus there.
  await userEvent.keyboard('{Tab}{Enter}');
  await eventually(() => expect(document.activeElement).toHaveProperty('title', 'Réactiver les notifications'));
  expect(app.chats.get('a')!.muted).toBe(true);
});

test('a tab chosen while a conversation loads is not covered by it', async () => {
  const opened: string[] = [];
  const view = { chatId: 'a', open: async (id: string) => opened.push(id) };
  // A placeholder that is replaced at once: a promise runs its function while it is being made, so
  // arrive is the real one before openChat is called.
  let arrive = () => {};
  vi.spyOn(ui, '_assurerChat').mockReturnValue(
    new Promise(resolve => {
      arrive = () => resolve(view as never);
    }),
  );
  chat('a');
  const opening = ui.openChat('a');
  // The tab is chosen between the start of the opening and the arrival of the view. The view must
  // then not be opened, and the chosen page stays.
  $('.rail [data-nav="contacts"]')!.click();
  arrive();
  await opening;
  expect([ui.nav, opened]).toEqual(['contacts', []]);
});

test('the list that a conversation is opened from stays in sight until the conversation covers it', async () => {
  const seen: string[] = [];
  const open = async () => {
    // Notes which page is chosen at the moment the conversation opens: it must still be the
    // contacts, and the change to the conversations follows later.
    seen.push(ui.nav);
    ui.showPane('chat');
  };
  vi.spyOn(ui, '_assurerChat').mockResolvedValue({ chatId: 'a', open } as never);
  chat('a');
  ui.setNav('contacts');
  await ui.openChat('a');
  await eventually(() => expect(ui.nav).toBe('chats'));
  ui.showPane('list');
  expect(seen).toEqual(['contacts']);
});

test('a contact of the welcome panel can be pressed while somebody comes online', () => {
  contact(BEN);
  ui.renderWelcome();
  const button = $('#empty-recents button')!;
  app.presence.set(BEN, { online: true, lastSeen: null });
  ui.renderWelcome();
  // The button must be the same element with the dot added inside, as a press that began on a
  // replaced one would be lost.
  expect([$('#empty-recents button'), button.querySelector('.presence') !== null]).toEqual([button, true]);
});

// The first message of a conversation is told at once, and those within the following second wait,
// each taking the place of the one before. So a1 is told, a2 to a299 never are, and a300 comes
// when the second is over.
test('hundreds of messages after an absence are told once a second for each conversation, the newest last', () => {
  vi.useFakeTimers();
  const told: string[] = [];
  vi.spyOn(ui, 'notify').mockImplementation(async (_title, body) => void told.push(body));
  const tones = vi.spyOn(ui, 'beep').mockImplementation(() => {});
  const arrive = (chatId: string, body: string) =>
    app._announce('notify', { chatId, message: { chatId, senderId: BEN, kind: 'text', text: body } as Message });
  const a = chat('a', { unread: 9 });
  chat('b', { unread: 1, muted: true });
  for (let i = 1; i <= 300; i++) arrive('a', `a${i}`);
  arrive('b', 'b1');
  expect(told).toEqual(['a1', 'b1']);
  vi.advanceTimersByTime(1000);
  // Three notices have been given by now but just two tones, one of the conversations being muted.
  expect([told.slice(2), tones.mock.calls.length]).toEqual([['a300'], 2]);
  // This one comes in the second that a300 has started, so it waits too. As the conversation is
  // read before the time is up, it is dropped.
  arrive('a', 'a301');
  a.unread = 0; // read meanwhile
  vi.advanceTimersByTime(5000);
  expect(told).toHaveLength(3);
});

test('that no file of an album finds room is told once, and again to who has tried again', () => {
  const tell = () => app._toast('error', 'transfer-quota');
  for (let i = 0; i < 20; i++) tell();
  expect($$('.toast')).toHaveLength(1);
  // The click stands for someone acting again, after which the same error is news and is told once
  // more. The first toast is still there, hence two.
  document.body.click();
  tell();
  expect($$('.toast')).toHaveLength(2);
});

test('a screen reader hears whose key has changed and who is a favourite; arrow keys go through the tabs', async () => {
  contact(BEN, { name: 'Ben', favorite: true, keyChange: { at: 1 } as never });
  $('.rail [data-nav="contacts"]')!.click();
  expect(contactTitle(BEN).ariaLabel).toBe('Ben, Favoris, Clé modifiée, hors ligne');
  $('.contacts-tab')!.focus();
  // Focus starts on the first tab, so the first arrow goes round to the last one and the second
  // arrow to the one before it. The 1 after the name is the count of favourites.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}');
  expect([ui.contactsTab, document.activeElement?.textContent]).toEqual(['favoris', 'Favoris1']);
  await userEvent.keyboard('{Home}');
  // One tab at a time is in the order of the Tab key, and the arrows move between them.
  expect([ui.contactsTab, $$('.contacts-tab[tabindex="0"]').length]).toEqual(['amis', 1]);
});

// With automatic direction the first letter that has one decides, so a French sentence that begins
// with an Arabic name would turn to the right as a whole. The typing line must therefore stay ltr,
// while a message in Arabic gets rtl from its own words.
test('a sentence of the application keeps its direction after an Arabic name; people’s words have their own', () => {
  contact(BEN, { name: 'مريم' });
  chat('typing');
  chat('words', {}, { text: 'مرحبا' });
  app.typing.set('typing', new Map([[BEN, Date.now() + DAY]]));
  ui.renderList();
  const direction = (id: string) => getComputedStyle(row(id).querySelector('.row__line > span:last-child')!).direction;
  expect([direction('typing'), direction('words')]).toEqual(['ltr', 'rtl']);
});

test('after a deletion the keyboard goes on from the list’s head', async () => {
  // Reports the deletion without doing it, so the row stays in the store and the test is about the
  // focus alone.
  vi.spyOn(app, 'deleteChats').mockImplementation(async ids => ids.length);
  chat('a');
  $('#list-select-toggle')!.focus();
  await userEvent.keyboard('{Enter}');
  row('a').click();
  $('#selection-delete')!.focus();
  await userEvent.keyboard('{Enter}');
  // The button of the dialog may not be there yet; then the click throws and is tried again.
  await eventually(() => $('.modal .btn--danger')!.click());
  await eventually(() => expect(document.activeElement?.id).toBe('list-select-toggle'));
});

test('who wants them here sees the statuses that hold above the conversations, one bubble for each', async () => {
  contact(BEN, { name: 'Ben' });
  chat('grp_1', { name: 'Classe' });
  chat('dm_1');
  const now = Date.now();
  // What is left counts from now, so -1 makes a status that has just run out.
  const status = (id: string, ts: number, senderId: string, left = DAY) => {
    const statut = { texte: id, couleur: 'rose', duree: DAY, expiresAt: now + left };
    return { id, ts, senderId, kind: 'statut', text: id, statut } as Message;
  };
  app.messages.set('dm_1', [status('a', 1, BEN)]);
  // Two of these three hold, which gives the badge 2. The newest that holds is the user's own, so
  // the title names Ana and not Ben, whose later one is over.
  app.messages.set('grp_1', [status('b', 2, BEN), status('c', 3, ME), status('d', 4, BEN, -1)]);
  ui.renderList();
  expect($('.statuts-rail')).toBeNull();
  vi.spyOn(app, 'settings', 'get').mockReturnValue({ ...app.settings, statutsAccueil: true });
  ui.renderList();
  // The group comes before Ben because its status is newer. Waiting is needed the first time, as
  // the rail is loaded on demand; its disappearance below is read at once.
  await eventually(() => expect(text('.statuts-rail__name')).toEqual(['Publier un statut', 'Classe', 'Ben']));
  expect($$('.statuts-rail button').map(({ title }) => title)).toEqual(['Publier un statut', 'Classe · Ana', 'Ben']);
  expect(text('.statuts-rail .badge')).toEqual(['2']);
  app.messages.clear();
  ui.renderList();
  expect($('.statuts-rail')).toBeNull();
});
