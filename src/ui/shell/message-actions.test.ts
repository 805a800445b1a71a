/*
 * Drives the forward and report dialogs in the DOM with a real `App` holding two conversations.
 * Each test opens a dialog, clicks in it and reads the rows, the texts or the toasts; store
 * methods are spied on where an outcome has to be forced. Sending goes through promises, so its
 * results are awaited before they are checked.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { App } from '../../core/store/store.ts';
import type { Account, Chat, Message } from '../../core/store/types.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import { forwardMessage, reportMessage } from './message-actions.ts';
import type { Ui } from './ui.ts';

let app: App;
let ui: Ui;
beforeEach(() => {
  app = new App();
  app.me = { id: 'kl-AAAA-2222', name: 'Ana' } as Account;
  ui = { app, openChat: vi.fn() } as unknown as Ui;
  // Two conversations, so that leaving out `dm_Bo` as the source leaves exactly one row to click.
  for (const name of ['Bo', 'Cléo']) {
    const chat = { id: `dm_${name}`, type: 'dm', name, members: [], updatedAt: 1, unread: 0 };
    app.chats.set(chat.id, chat as unknown as Chat);
  }
  document.body.append(el('div', { id: 'toasts' }));
});
afterEach(() => {
  // One dialog closes per turn, and this comes before the body is emptied, while the dialogs'
  // elements are still in place.
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

const message = (fields: Partial<Message>) =>
  ({ id: 'm', chatId: 'dm_Bo', senderId: 'kl-BBBB-2222', ts: 1, kind: 'text', text: '', ...fields }) as Message;
const photo = message({
  kind: 'image',
  text: 'Regarde',
  attachment: { id: 'f', name: 'vue.jpg', mime: 'image/jpeg', size: 2048 } as Message['attachment'],
});
const toasts = () => $$('.toast').map(toast => toast.textContent);

test('a forward that cannot be made says why and opens nothing', async () => {
  // No spy here: the store's own `forwardMessage` refuses, and its error message ends up in the
  // toast.
  forwardMessage(ui, 'dm_Bo', photo);
  expect($$('.sheet-item').map(row => row.querySelector('strong')!.textContent)).toEqual(['Cléo']);
  $('.sheet-item')!.click();
  await eventually(() => expect(toasts()).toEqual(['Transfert impossible : pièce jointe indisponible sur cet appareil']));
  expect(ui.openChat).not.toHaveBeenCalled();
});

test('a forward into a group in slow mode says how long to wait', async () => {
  vi.spyOn(ui.app, 'forwardMessage').mockRejectedValueOnce(
    Object.assign(new Error('mode_lent'), { code: 'slow_mode', retryAfter: 12 }),
  );
  forwardMessage(ui, 'dm_Bo', photo);
  $('.sheet-item')!.click();
  // `\s` also accepts a no-break space between the number and its unit.
  await eventually(() => expect(toasts()).toEqual([expect.stringMatching(/12\ss$/)]));
});

test('without another conversation the picker says so', () => {
  app.chats.delete('dm_Cléo');
  forwardMessage(ui, 'dm_Bo', photo);
  expect([$$('.sheet-item').length, $('.modal__body')!.textContent]).toEqual([0, 'Aucune autre conversation pour l’instant.']);
});

// The long text shows the cut: 300 characters become the first 240 and an ellipsis.
test.each([
  [photo, '[Photo] Regarde vue.jpg (image/jpeg, 2.0 Ko)'],
  [message({ text: 'a'.repeat(300) }), `${'a'.repeat(240)}…`],
  [message({}), 'Message sans contenu'],
])('report %#: the dialog shows what will leave', (msg, preview) => {
  reportMessage(ui, 'dm_Bo', msg);
  expect($('.modal .note')!.textContent).toBe(preview);
});

test('a report leaves with consent only, once, and stays open with what was typed when it fails', async () => {
  const sending = vi.spyOn(app, 'reportMessage').mockRejectedValueOnce(new Error('hors ligne'));
  reportMessage(ui, 'dm_Bo', message({ text: 'Arnaque' }));
  const send = () => $('.modal .btn--primary')!.click();
  send();
  // Without consent nothing reaches the store, and the focus moves to the checkbox.
  expect([sending.mock.calls.length, document.activeElement]).toEqual([0, $('.modal input')]);
  $<HTMLInputElement>('.modal input')!.checked = true;
  $<HTMLTextAreaElement>('.modal textarea')!.value = 'Encore lui';
  send();
  // This click falls while the first sending is pending, so the count stays at one.
  send();
  // A timer fires after the pending promise callbacks, so the failed sending is over and the next
  // click counts.
  await new Promise(resolve => setTimeout(resolve));
  expect([sending.mock.calls.length, $<HTMLTextAreaElement>('.modal textarea')!.value]).toEqual([1, 'Encore lui']);
  sending.mockResolvedValue({});
  send();
  await eventually(() => expect($('.modal')).toBeNull());
  // The reason was never touched: `harassment` is the first option, which a select preselects.
  expect(sending).toHaveBeenLastCalledWith(expect.objectContaining({ reason: 'harassment', comment: 'Encore lui' }));
});
