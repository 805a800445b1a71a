/*
 * Checks statuses on a conversation screen: the banner, the bubbles, the list for withdrawing and
 * both forms for posting. The helpers put messages into the shared screen and read back what is
 * drawn, mostly as plain text, so expectations compare what a user would see. Screen and app are
 * made once for the whole run; after each test the conversations and toasts are emptied. Where
 * sending or deleting matters, the app's method is replaced by a spy that plays the outcome.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { Message } from '../../core/store/types.ts';
import { $, $$ } from '../kit/dom.ts';
import { ouvrirStatutAudience, ouvrirStatutModal } from './status-form.ts';
import { ouvrirStatutsActifs } from './statuts.ts';

const MINUTE = 60_000;
const { app, ui, view, messages, say, draw } = conversationScreen();
afterEach(() => {
  app.chats.clear();
  $('#toasts')!.replaceChildren();
});

/**
 * The remaining time is set through expiresAt alone; duree stays at one hour whatever is left.
 * fields come last and may override anything, such as the sender.
 */
const post = (texte: string, left: number, fields: Partial<Message> = {}) =>
  say({
    kind: 'statut',
    text: texte,
    statut: { texte, couleur: 'bleu', duree: 3_600_000, expiresAt: Date.now() + left },
    ...fields,
  });
const banner = () => $('.statut-bandeau');
const bubbles = () => $$('#messages .msg').map(({ textContent }) => textContent);
/**
 * Takes the kind of a toast from its class, the part after "--", so that an entry reads "error:
 * Statut invalide."
 */
const toasts = () => $$('.toast').map(({ className, textContent }) => `${className.split('--')[1]}: ${textContent}`);

test('a status counts down and leaves banner and list at its end, while nobody writes', async () => {
  // Must come before the first post, because expiresAt is worked out from Date.now(), which is
  // faked too.
  vi.useFakeTimers();
  post('Salle 12', 2 * MINUTE);
  // The newer status ends first, so the banner has to fall back to the older one.
  post('Salle 14', MINUTE);
  draw();
  const held = banner()!;
  expect(held.textContent).toContain('BenExpire dans 1 minSalle 14');
  draw();
  expect(banner()).toBe(held); // a press on it goes on
  // After 62 seconds "Salle 14" is over and "Salle 12" has 58 seconds left, which still reads as 1
  // min. The two extra seconds leave room for the redraw that follows the end.
  await vi.advanceTimersByTimeAsync(MINUTE + 2000);
  expect(banner()!.textContent).toContain('Expire dans 1 minSalle 12');
  expect(bubbles()).toEqual([expect.stringContaining('Salle 12')]);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect([banner(), bubbles(), !!$('.empty-list')]).toEqual([null, [], true]);

  post('Salle 16', 290 * MINUTE);
  draw();
  // Moves the clock without firing a timer. The status had 290 minutes and 600 have passed, so one
  // more minute of running timers must be enough to notice its end.
  vi.setSystemTime(Date.now() + 600 * MINUTE); // the device has slept, and its timers with it
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(banner()).toBe(null);
});

test('a withdrawn status is gone at once, and the one before it takes its place', () => {
  post('Salle 12', MINUTE);
  const last = post('Salle 14', MINUTE);
  draw();
  Object.assign(last, { deleted: true, text: '', statut: null });
  view._drawing.restsUntil = 0;
  view.updateMessage(last);
  return eventually(() => expect([banner()!.textContent, bubbles().length]).toEqual([expect.stringContaining('Salle 12'), 1]));
});

test('a status of 139 lines leaves room for the others', () => {
  // 138 line breaks make 139 lines. The list keeps ten breaks and turns the rest into spaces,
  // which leaves 11 lines; the newer "Salle 12" stands first with 1.
  post('x\n'.repeat(138) + 'x', MINUTE);
  post('Salle 12', MINUTE);
  const { body } = ouvrirStatutsActifs(ui, 'dm');
  expect($$('p', body).map(({ textContent }) => textContent!.split('\n').length)).toEqual([1, 11]);
});

test('people withdraw their own statuses from the list, and no others', async () => {
  post('De Ben', MINUTE);
  const own = post('De moi', MINUTE, { senderId: ME });
  // Changes the message but sends out no event, so the row can go only because the list paints
  // itself again after the deletion.
  const asked = vi.spyOn(app, 'deleteMessage').mockImplementation(async (_chatId, id) => {
    const msg = messages.find(message => message.id === id)!;
    Object.assign(msg, { deleted: true, statut: null });
  });
  const { body } = ouvrirStatutsActifs(ui, 'dm');
  const rows = () => $$('li', body).map(row => [$('p', row)!.textContent, !!$('button', row)]);
  expect(rows()).toEqual([
    ['De moi', true],
    ['De Ben', false],
  ]);
  // The first button belongs to "De moi", the newest status and the only one with a button.
  $('li button', body)!.click();
  await eventually(() => expect(rows()).toEqual([['De Ben', false]]));
  expect(asked.mock.calls).toEqual([['dm', own.id, true]]);
});

test('after the last status is withdrawn, the keyboard goes on in the conversation', async () => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: false } as MediaQueryList); // the window glides away
  const own = post('De moi', MINUTE, { senderId: ME });
  draw();
  // Draws the conversation within the deletion, so the banner that opened the window is gone
  // before the window closes and cannot take the focus back.
  vi.spyOn(app, 'deleteMessage').mockImplementation(async () => {
    Object.assign(own, { deleted: true, statut: null });
    draw();
  });
  banner()!.focus();
  banner()!.click();
  $('.modal li button')!.click();
  await eventually(() => expect([$('.modal li'), banner()]).toEqual([null, null]));
  $('.modal__head button')!.click();
  expect(document.activeElement).toBe(view.nodes.messages);
});

test('a status says when it cannot be posted, and keeps what was typed', async () => {
  const send = vi.spyOn(app, 'envoyerStatut').mockRejectedValueOnce(new Error('non'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { modal } = ouvrirStatutModal(ui, 'dm')!;
  const text = $<HTMLTextAreaElement>('textarea', modal)!;
  const publish = $('.btn--primary', modal)!;
  // Blanks alone build no status, so this press never reaches envoyerStatut and the single
  // rejection is left for the next one.
  text.value = '  ';
  publish.click();
  text.value = 'Salle 12';
  publish.click();
  await eventually(() => expect(toasts()).toEqual(['error: Statut invalide.', 'error: Publication impossible.']));
  expect([modal.isConnected, text.value]).toEqual([true, 'Salle 12']);
  $('[data-statut=violet]', modal)!.click();
  $$('.segment button', modal)[0]!.click();
  send.mockResolvedValue({} as Message);
  // The error toast can appear while the form is still busy; the next press waits until it is free
  // again.
  await eventually(() => expect(modal.ariaBusy).toBeNull());
  publish.click();
  await eventually(() => expect(toasts().at(-1)).toBe('success: Statut publié'));
  // The object is compared in part only, so expiresAt, which depends on the clock, needs no value
  // here.
  expect(send.mock.lastCall).toMatchObject(['dm', { texte: 'Salle 12', couleur: 'violet', duree: 3_600_000 }]);
});

test('one status goes to each chosen conversation in turn; what fails is counted', async () => {
  // Times run from 100 to 144, which makes c44 the most recent. With "dm" there are 46
  // conversations, of which the form offers 40.
  for (let n = 0; n < 45; n++)
    app.chats.set(`c${n}`, { ...app.chats.get('dm')!, id: `c${n}`, name: `C${n}`, updatedAt: 100 + n });
  const send = vi.spyOn(app, 'envoyerStatut').mockImplementation(async chatId => {
    if (chatId === 'c43') throw new Error('mode lent');
    return {} as Message;
  });
  const { modal } = ouvrirStatutAudience(ui);
  const rows = $$('.recipients label', modal);
  expect([rows.length, rows[0]!.textContent]).toEqual([40, expect.stringContaining('C44')]);
  $<HTMLTextAreaElement>('textarea', modal)!.value = 'Salle 12';
  const publish = $('.btn--primary', modal)!;
  publish.click();
  expect(toasts().at(-1)).toBe('warning: Choisissez au moins une conversation.');
  // Pressed from the third row up, so the expected order c42, c43, c44 is that of choosing, not
  // that of the list. c43 fails in the middle and c44 still gets its turn.
  for (const at of [2, 1, 0]) rows[at]!.click();
  publish.click();
  await eventually(() => expect(toasts().at(-1)).toBe('warning: Publié dans 2 conversation(s), 1 échec(s)'));
  expect(send.mock.calls.map(([chatId]) => chatId)).toEqual(['c42', 'c43', 'c44']);
  // A set compares objects by identity: size 1 means that all three calls got the very same
  // status.
  expect(new Set(send.mock.calls.map(([, statut]) => statut)).size).toBe(1);
});
