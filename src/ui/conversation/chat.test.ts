import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import frame from '../../../index.html?raw';
import '../../styles/app.css';
import { App } from '../../core/store/store.ts';
import type { Account, Chat, Contact, Message } from '../../core/store/types.ts';
import type { Kind } from '../../core/transport/protocol.ts';
import { $, $$, card, closeTopModal, el } from '../kit/dom.ts';
import { Ui } from '../shell/ui.ts';
import { ChatView } from './chat.ts';
import { ouvrirFil } from './fil.ts';
import { KINDS } from './kinds.ts';

const ME = 'kl-AAAA-AAAA';
const BEN = 'kl-BBBB-BBBB';
const app = new App();
let ui: Ui;
let view: ChatView;
let messages: Message[];

beforeAll(() => {
  document.body.innerHTML = new DOMParser().parseFromString(frame, 'text/html').body.innerHTML;
  app.me = { id: ME, name: 'Ana', avatar: null } as Account;
  app.contacts.set(BEN, { id: BEN, name: 'Ben', avatar: null, bio: '', added: true } as Contact);
  ui = new Ui(app);
  view = ui.chat = new ChatView(ui);
});
beforeEach(async () => {
  const chat = { id: 'dm', type: 'dm', peerId: BEN, name: 'Ben', unread: 0, members: [ME, BEN], updatedAt: 1 } as unknown as Chat;
  app.chats.set('dm', chat);
  messages = [];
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

function say(fields: Partial<Message>): Message {
  const ts = Date.now() - 100_000 + messages.length;
  const msg = { id: `m_${messages.length}`, chatId: 'dm', senderId: BEN, ts, kind: 'text', text: '', state: 'read', ...fields };
  messages.push(msg as Message);
  return msg as Message;
}
const element = (msg: Message) => $(`[data-msg="${msg.id}"]`)!;
/** As the store tells of a change; the drawing before it has rested. */
function change(msg: Message, fields: Partial<Message>): void {
  Object.assign(msg, fields);
  view._drawing.restsUntil = 0;
  view.updateMessage(msg);
}

test('what one message throws costs that message alone, and its menu can delete it', () => {
  const cause = new Error('no such card');
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(view, '_bubbleContent').mockImplementationOnce(() => {
    throw cause;
  });
  const [broken] = [say({ text: 'un' }), say({ text: 'deux' })];
  view._renderMessages();
  expect(log.mock.calls).toEqual([[expect.stringContaining('m_0'), cause]]);
  expect($$('[data-msg]').map(line => line.textContent)).toEqual([
    'Ce message ne peut pas être affiché',
    expect.stringContaining('deux'),
  ]);
  $('.msg__more', element(broken!))!.click();
  expect($('.modal')!.ariaLabel).toBe('Plus d’actions');
  expect($$('.sheet-item').at(-1)!.textContent).toBe('Supprimer localement');
});

test('a flood draws no more than a screen needs, whatever its times and lengths; who reads further up stays there', async () => {
  const ts = Date.now() - 50_000;
  const drawn = () => $$('#messages .msg').length;
  for (let i = 0; i < 1000; i++) say({ ts, id: `m_${String(i).padStart(4, '0')}` });
  await view.open('dm');
  expect(drawn()).toBe(40);
  for (let i = 0; i < 300; i++) say({ ts: ts + 1, id: `m_long${String(i).padStart(4, '0')}`, text: 'a '.repeat(25_000) });
  view._renderMessages();
  expect(drawn()).toBe(1);
  view._flashMessage('m_0500', 'instant');
  const around = drawn();
  for (let i = 0; i < 1000; i++) say({ ts: ts + 2, id: `m_new${String(i).padStart(4, '0')}` });
  view._renderMessages();
  expect([drawn(), !!element(messages[500]!), view._isAtBottom()]).toEqual([around, true, false]);
});

test('the focus and a press stay on their control while a message changes around it', () => {
  const msg = say({ text: 'Salut', reactions: { '👍': [BEN] } });
  view._renderMessages();
  const chip = $('.reaction', element(msg))!;
  chip.focus();
  change(msg, { reactions: { '😂': [BEN], '👍': [BEN, ME] } });
  expect([chip.textContent, chip.ariaPressed, document.activeElement]).toEqual(['👍 2', 'true', chip]);
  const react = $('[data-key="emoji"]', element(msg))!;
  react.focus();
  change(msg, { deleted: true, text: '', reactions: {} });
  expect([$$('.msg__tools button', element(msg)).length, document.activeElement]).toEqual([2, react]);
});

test('of a deleted message no word stays readable, nor of an edited one', async () => {
  vi.spyOn(app, 'setTyping').mockResolvedValue(undefined);
  say({ text: 'avant' });
  view._renderMessages();
  const root = say({ text: 'un secret', ts: Date.now() });
  view._renderMessages();
  view.setReply(root);
  ouvrirFil(ui, 'dm', root.id);
  const readable = () => [view.nodes.arrival, view.nodes.replyText!, $('.fil-msg p')!].map(({ textContent }) => textContent);
  expect(readable()).toEqual(['Ben : un secret', 'un secret', 'un secret']);
  const tell = () => {
    view._drawing.restsUntil = 0;
    app._announce('message-update', { chatId: 'dm', message: root });
  };
  root.text = 'autre chose';
  tell();
  expect(readable()).toEqual(['Ben : autre chose', 'autre chose', 'autre chose']);
  Object.assign(root, { text: '', deleted: true });
  tell();
  expect([view.nodes.arrival.textContent, view.replyTo, $('.fil-msg p')!.textContent]).toEqual(['', null, 'Message supprimé']);
  expect(document.body.textContent.includes('autre chose')).toBe(false);
});

test('a new kind is one row: its card, its words, the instant at which it changes, and a press that outlives a redraw', async () => {
  const kind = 'humeur' as Kind;
  const opens = Date.now() + 60_000;
  const pressed = vi.fn();
  const choice = (mood: string) => el('button', { dataset: { key: mood }, text: mood, on: { click: () => pressed(mood) } });
  const isOpen = () => Date.now() >= opens;
  Object.assign(KINDS, {
    [kind]: {
      card: (_view, { id }) =>
        card('humeur', 'Humeur', isOpen() ? 'ouvert' : 'fermé', choice('😀'), id === 'm_0' && choice('😴')),
      quote: () => 'Humeur',
      staysHere: true,
      isKept: true,
      changesAt: () => opens,
    },
  } satisfies { [kind: string]: (typeof KINDS)[Kind] });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
  view._drawing.restsUntil = 0;
  const msg = say({ kind });
  view._renderMessages();
  const button = $('.humeur button', element(msg))!;
  expect($('.humeur')!.textContent).toBe('fermé😀😴');
  expect(view._quoteText(msg)).toBe('Humeur');
  expect(view._actionsFor(msg).map(({ icon }) => icon)).not.toContain('forward');
  await vi.advanceTimersByTimeAsync(61_500);
  expect($('.humeur')!.textContent).toBe('ouvert😀😴');
  expect($('.humeur button', element(msg))).toBe(button);
  button.click();
  expect(pressed).toHaveBeenCalledWith('😀');
  delete KINDS[kind];
});
