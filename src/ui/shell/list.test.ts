import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import frame from '../../../index.html?raw';
import '../../styles/app.css';
import { App } from '../../core/store/store.ts';
import type { Account, Chat, Contact, LastMessage, Message } from '../../core/store/types.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { $, $$ } from '../kit/dom.ts';
import { extraitMessage, isMissedCall } from './message-words.ts';
import { Ui } from './ui.ts';

const ME = 'kl-AAAA-AAAA';
const BEN = 'kl-BBBB-BBBB';
const DAY = 86_400_000;

const app = new App();
let ui: Ui;

function chat(id: string, fields: Partial<Chat> = {}, last?: Partial<LastMessage>): Chat {
  const type = id.startsWith('grp_') ? 'group' : 'dm';
  const lastMessage = last ? ({ text: '', kind: 'text', ts: 1, senderId: BEN, ...last } as LastMessage) : null;
  const record = { id, type, peerId: BEN, name: id, unread: 0, members: [ME, BEN], updatedAt: 1, lastMessage, ...fields } as Chat;
  app.chats.set(id, record);
  return record;
}
function contact(id: string, fields: Partial<Contact> = {}): void {
  app.contacts.set(id, { id, name: id, avatar: null, bio: '', added: true, ...fields });
}
const row = (id: string) => $(`#list-body [data-chat-id="${id}"]`)!;
const text = (selector: string) => $$(selector).map(element => element.textContent!.trim());
const name = (element: Element) => element.querySelector('.row__title')!.textContent!.trim();

beforeAll(() => {
  document.body.innerHTML = new DOMParser().parseFromString(frame, 'text/html').body.innerHTML;
  app.me = { id: ME, name: 'Ana', avatar: null } as Account;
  ui = new Ui(app);
});
beforeEach(async () => {
  for (const held of [app.chats, app.contacts, app.presence, app.typing, app.messages]) held.clear();
  await db.clear(STORES.MESSAGES);
  Object.assign(ui, { query: '', selectionMode: false, _rowPressFired: false, contactsTab: 'amis' });
  ui.setNav('chats');
});

test('a row says what happened last: typing before a draft, a draft before the last message', () => {
  const cases: [line: string, id: string, fields: Partial<Chat>, last?: Partial<LastMessage>][] = [
    ['Ben est en train d’écrire…', 'typing', { draft: 'a' }, { text: 'b' }],
    ['[Brouillon] à suivre', 'draft', { draft: 'à suivre' }, { text: 'b' }],
    ['Vous : Salut', 'own', {}, { text: 'Salut', senderId: ME }],
    ['Salut', 'peer', {}, { text: 'Salut' }],
    ['Ben: Photo', 'grp_1', {}, { kind: 'image' }],
    [': Salut', 'grp_stranger', {}, { text: 'Salut', senderId: 'kl-CCCC-CCCC' }],
    ['2 membres', 'grp_new', {}],
    ['', 'new', {}],
    ['Message supprimé', 'deleted', {}, { deleted: true, kind: 'image' }],
    ['[Capsule]', 'sealed', {}, { kind: 'capsule', text: 'secret', capsule: { texte: 'secret', openAt: Date.now() + DAY } }],
    ['Bravo', 'open', {}, { kind: 'capsule', capsule: { texte: 'Bravo', openAt: Date.now() - DAY } }],
    ['<b>gras</b>', 'markup', {}, { text: '<b>gras</b>' }],
  ];
  contact(BEN, { name: 'Ben Okri' });
  app.typing.set('typing', new Map([[BEN, Date.now() + DAY]]));
  for (const [, id, fields, last] of cases) chat(id, fields, last);
  ui.renderList();
  expect(cases.map(([, id]) => row(id).querySelector('.row__line')!.textContent!.trim())).toEqual(cases.map(([line]) => line));
});

test('the badge tells a mute, a missed call and a mention from ordinary messages', () => {
  const mention = { mentions: [{ id: ME.toUpperCase(), nom: 'Ana' }] };
  chat('plain', { unread: 250 }, {});
  chat('muted', { unread: 5, muted: true }, mention);
  chat('missed', { unread: 1 }, { kind: 'call', text: 'Appel manqué' });
  chat('mention', { unread: 5 }, mention);
  chat('read', {}, mention);
  ui.renderList();
  const badge = (id: string) => {
    const found = row(id).querySelector('.badge');
    return found && `${found.className.replace(/badge ?-*/g, '')}${found.textContent}`;
  };
  expect(['plain', 'muted', 'missed', 'mention', 'read'].map(badge)).toEqual(['250', 'muted', 'missed1', 'mention5', null]);
  expect(row('muted').querySelector('.row__mention')).not.toBeNull();
});

test.each<[boolean, Partial<LastMessage>]>([
  [true, { kind: 'call', text: '', call: { outcome: 'busy' } as never }],
  [false, { kind: 'call', text: 'Appel manqué', call: { outcome: 'ended' } as never }],
  [true, { kind: 'call', text: 'Appel sans reponse' }],
  [false, { kind: 'text', text: 'missed' }],
])('missed call: %s for %o', (missed, message) => {
  expect(isMissedCall(message as LastMessage)).toBe(missed);
});

test('an excerpt never gives away a sealed capsule', () => {
  const capsule = { kind: 'capsule', text: 'secret', capsule: { texte: 'secret', openAt: Date.now() + DAY } } as Message;
  expect(extraitMessage(capsule)).toBe('[Capsule]');
  expect(extraitMessage({ ...capsule, deleted: true })).toBe('Message supprimé');
  expect(extraitMessage({ kind: 'contact', contact: { id: BEN, name: 'Ben' } } as Message)).toBe('Contact partagé · Ben');
});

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

  app.chats.clear();
  ui.renderList();
  expect(text('.page-empty__title')).toEqual(['Bienvenue sur Kelva']);
  expect(text('#list-subtitle')).toEqual(['0 conversations · 1 en ligne']);
});

test('a redraw leaves the reader, the focus and unchanged rows where they are', () => {
  for (let i = 100; i < 200; i++) chat(`c${i}`, { updatedAt: 1000 - i }, { text: 'a' });
  ui.renderList();
  const body = $('#list-body')!;
  body.scrollTop = 3000;
  const edge = body.getBoundingClientRect().top;
  const seen = $$('.row').find(element => element.getBoundingClientRect().top > edge)!;
  const place = seen.getBoundingClientRect().top;
  const next = row(`c${Number(seen.dataset.chatId!.slice(1)) + 1}`);
  next.querySelector('button')!.focus();
  const pressed = next.querySelector('.row__line > span')!; // a button of the mouse may be down there

  // Someone far down writes, the focused row changes, and the row that is only half in sight leaves for the top
  app.chats.get('c199')!.updatedAt = 5000;
  app.chats.get(next.dataset.chatId!)!.lastMessage!.text = 'b';
  const half = seen.previousElementSibling as HTMLElement;
  app.chats.get(half.dataset.chatId!)!.updatedAt = 6000;
  ui.renderList();

  expect($$('.row').slice(0, 2)).toEqual([half, row('c199')]);
  expect(row(seen.dataset.chatId!)).toBe(seen);
  expect(Math.abs(seen.getBoundingClientRect().top - place)).toBeLessThan(1);
  expect(document.activeElement?.closest('.row')).toBe(next);
  expect(pressed.isConnected && pressed.textContent).toBe('b');

  ui.setNav('groups');
  ui.setNav('chats');
  expect(body.scrollTop).toBe(0);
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
  await db.put(STORES.MESSAGES, message);
  const opened = vi.spyOn(ui, 'openChat').mockResolvedValue();
  const look = (query: string) => {
    ui.query = query;
    ui.renderList();
  };

  look('l');
  look(' lola ');
  await vi.waitFor(() => expect(text('.section-label')).toEqual(['Contacts', 'Messages', 'Groupes']));
  expect($$('.row').map(name).slice(7)).toEqual(['Lola 7', 'Lola et Ben', 'Chez Lola']);
  expect(text('#list-title, #list-subtitle')).toEqual(['Résultats', '« lola »']);
  $$('.row')[8]!.click();
  expect(opened).toHaveBeenCalledWith('grp_1', 'm1');

  const isOutdated = () => $('#list-body')!.classList.contains('is-outdated');
  look('kl-wxyz-2345');
  expect([$$('.row').length, isOutdated()]).toEqual([10, true]);
  await vi.waitFor(() => expect($$('.row').map(name)).toEqual(['KL-WXYZ-2345']));
  expect(isOutdated()).toBe(false);
  look('kl-wxyz-234o');
  await vi.waitFor(() => expect(text('.page-empty__title')).toEqual(['Aucun résultat pour « kl-wxyz-234o ».']));
  opened.mockRestore();
});

test('a failed search claims nothing about what there is', async () => {
  const fault = vi.spyOn(app, 'search').mockRejectedValue(new Error('disk'));
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  chat('a');
  ui.query = 'a';
  ui.renderList();
  await vi.waitFor(() => expect($('#list-body')!.childElementCount).toBe(0));
  fault.mockRestore();
  warning.mockRestore();
});

test('thirty contacts stand under their letters', () => {
  const others = Array.from({ length: 25 }, (_, index) => `Bo ${index}`);
  for (const one of ['Zoé', 'Éva', 'emma', '7 nains', ...others]) contact(one);
  ui.setNav('contacts');
  expect($$('.section-label, .letter-rail')).toHaveLength(0);
  contact('Ωmega');
  app.presence.set('Bo 9', { online: true, lastSeen: null });
  ui.renderList();
  expect(text('.section-label')).toEqual(['B', 'E', 'Z', '#']);
  expect(text('.letter-rail button')).toEqual(['B', 'E', 'Z', '#']);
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
  expect(text('#list-body [role="tab"][aria-selected="true"]')).toEqual(['Demandes2']);
  expect(text('.row__line')).toEqual(['C’est moi', 'hors ligne']);
  for (const button of $$('.row__actions > button')) button.click();
  expect([accept.mock.calls, refuse.mock.calls]).toEqual([[['in']], []]);
  accept.mockRestore();
  refuse.mockRestore();
});

test('what someone writes with a request covers neither the name nor the answers', () => {
  contact('in', { added: false, incomingRequest: true, requestMessage: 'On se connaît de la bibliothèque. '.repeat(5) });
  ui.setNav('contacts');
  const [title, line, actions] = ['.row__title', '.row__line > span', '.row__actions'].map(part =>
    $(part)!.getBoundingClientRect(),
  );
  expect(line!.height).toBeGreaterThan(30);
  expect([line!.top >= title!.bottom, line!.bottom <= actions!.top]).toEqual([true, true]);
});

test('a held finger opens the menu and not the conversation; a moved one opens nothing', () => {
  vi.useFakeTimers();
  const menu = vi.spyOn(ui, 'chatContextMenu').mockImplementation(() => {});
  const opened = vi.spyOn(ui, 'openChat').mockResolvedValue();
  const record = chat('a');
  ui.renderList();
  const press = (pointerType: string, then?: string) => {
    row('a').dispatchEvent(new PointerEvent('pointerdown', { pointerType, bubbles: true }));
    if (then) row('a').dispatchEvent(new PointerEvent(then, { pointerType, bubbles: true }));
    vi.advanceTimersByTime(500);
  };
  press('touch', 'pointermove');
  press('mouse');
  expect(menu).not.toHaveBeenCalled();
  press('touch');
  expect(menu).toHaveBeenCalledExactlyOnceWith({ currentTarget: row('a') }, record);
  row('a').click();
  expect(opened).not.toHaveBeenCalled();
  row('a').click();
  expect(opened).toHaveBeenCalledExactlyOnceWith('a');

  ui.startSelection();
  press('touch');
  row('a').click();
  expect([menu.mock.calls.length, opened.mock.calls.length, [...ui.selection]]).toEqual([1, 1, ['a']]);
  vi.useRealTimers();
});

test('the keyboard reaches mute and pin, and stays on what it pressed', async () => {
  await page.viewport(1280, 800);
  chat('a');
  ui.renderList();
  row('a').querySelector('button')!.focus();
  await userEvent.keyboard('{Tab}{Enter}');
  await vi.waitFor(() => expect(document.activeElement).toHaveProperty('title', 'Réactiver les notifications'));
  expect(app.chats.get('a')!.muted).toBe(true);
});
