/*
 * Drives the dialogs that add a contact, begin a conversation and create a group, in a real
 * browser page with the application's styles. One App with a real account serves the whole file,
 * while the contacts are set anew before each test. Some tests let requests reach the test server;
 * others hold an answer back with a promise, to look at the dialog while it waits. The stubs in ui
 * record which conversation would be opened.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { signUp } from '../../../tests/support/sign-up.ts';
import { App } from '../../core/store/store.ts';
import type { Contact } from '../../core/store/types.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import '../../styles/app.css';
import { openNewChatModal, openNewConversationModal, openNewGroupModal } from './nouveau.ts';

const app = new App();
const ui = { app, renderAll: vi.fn(), openChat: vi.fn(), openChatWithContact: vi.fn() };
const asUi = ui as unknown as Ui;

/**
 * One contact for each state the dialogs tell apart: two accepted, one who has written first, one
 * still to answer.
 */
const book: Partial<Contact>[] = [
  { id: 'kl-AAAA-2222', name: 'Zoé', added: true },
  { id: 'kl-BBBB-2222', name: 'Émile', added: true },
  { id: 'kl-CCCC-2222', name: 'Fanny', incomingRequest: true },
  { id: 'kl-DDDD-2222', name: 'Gaël', outgoingRequest: true },
];

beforeAll(async () => {
  await app.createAccount({ name: 'Camille', age18: true });
  // The token of the new account is put on the network object by hand.
  app._net().token = app.token;
});
beforeEach(() => {
  // A new map each time, because tests below add to it or clear it.
  app.contacts = new Map(book.map(contact => [contact.id!, contact as Contact]));
  document.body.append(el('div', { id: 'toasts' }));
});
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  vi.restoreAllMocks();
  // Also empties the recorded calls of the stubs in ui, which live as long as the file.
  vi.clearAllMocks();
});

const idField = () => $<HTMLInputElement>('.modal input')!;
const status = () => $('.contact-status')?.textContent;
const send = () => $('.modal .btn--primary')!.click();
const toasts = () => $$('.toast').map(toast => toast.textContent);

// Covers an id, a handle, a character outside the alphabet, an id that is too short, and a blank
// field, which gets the general format.
test.each([
  ['kl 7k2m p9qr', 'Format reconnu : KL-7K2M-P9QR', 'success'],
  ['@Camille', 'Poignée reconnue : @camille', 'success'],
  ['kl abco 2345', "Attention : l'alphabet Kelvo n'utilise ni 0, ni O, ni 1, ni I, ni L.", 'warning'],
  ['kl 7k2', 'Identifiant incomplet — 8 caractères attendus après « KL ».', 'neutral'],
  [' ', 'Format\u00a0: KL-XXXX-XXXX — 8 caractères après «\u00a0KL\u00a0».', 'neutral'],
])('while "%s" is typed, the hint says what it is', (text, hint, look) => {
  openNewChatModal(asUi);
  idField().value = text;
  // Setting the value from code fires no event, so typing is imitated by hand.
  idField().dispatchEvent(new Event('input'));
  expect([$('.contact-hint')!.textContent, $('.contact-hint')!.dataset.look]).toEqual([hint, look]);
});

// The rows for known contacts are in lower case and still match the book. The last row has the
// same characters as the second, but with hyphens it is looked up as a handle, and none is found.
test.each([
  ['', /^Identifiant invalide/],
  ['kl abco 2345', /contient un caractère qui n'existe pas/],
  ['kl-aaaa-2222', /déjà dans votre carnet/],
  ['kl-cccc-2222', /vous a déjà écrit/],
  ['kl-dddd-2222', /déjà en attente/],
  ['kl-abco-2345', 'Aucun compte ne porte cette poignée'],
])('"%s" is refused before anything is sent, and can be corrected', async (text, refusal) => {
  const request = vi.spyOn(app, 'requestContact');
  openNewChatModal(asUi, text);
  send();
  await expect.poll(status).toMatch(refusal);
  expect(request).not.toHaveBeenCalled();
  // Typing again clears the refusal, so it does not stand beside a corrected text.
  idField().dispatchEvent(new Event('input'));
  expect(status()).toBe('');
});

test('nobody adds himself, however the id is written', async () => {
  // Lower case with spaces for hyphens: the comparison has to work on the normalised id.
  openNewChatModal(asUi, app.me!.id.toLowerCase().replaceAll('-', ' '));
  send();
  await expect.poll(status).toMatch(/votre propre identifiant/);
});

// Nothing is mocked here, so the answer comes from the server. The message also lists the known
// contacts, in the order of the book.
test('an unknown account is named, with the server that does not know it', async () => {
  openNewChatModal(asUi, 'kl-zzzz-2222');
  send();
  await expect.poll(status).toContain(`Aucun compte Kelvo « kl-ZZZZ-2222 » sur ce serveur (${location.host}).`);
  expect(status()).toContain('Vos contacts connus : kl-AAAA-2222, kl-BBBB-2222, kl-CCCC-2222, kl-DDDD-2222.');
});

test('an answer of any length moves neither the dialog nor its fields', async () => {
  openNewChatModal(asUi, 'kl-zzzz-2222');
  // Position and height of the dialog and of its first field; these mean something only because
  // the stylesheet is loaded.
  const places = () => [$('.modal')!, idField()].map(element => [element.offsetTop, element.offsetHeight]);
  const before = places();
  send();
  await expect.poll(status).toContain('Aucun compte');
  expect(places()).toEqual(before);
});

test('a request found by handle leaves once, with its message, and closes the dialog', async () => {
  const { id, net } = await signUp();
  // The end of the new id makes the handle differ from one account to the next.
  const handle = `dominique.${id.slice(-4).toLowerCase()}`;
  await net.api('/api/handles', { method: 'POST', body: { handle } });
  const request = vi.spyOn(app, 'requestContact');
  // Typed in capitals although registered in lower case, so the lookup must ignore case.
  openNewChatModal(asUi, `@${handle.toUpperCase()}`);
  $$<HTMLInputElement>('.modal input')[1]!.value = ' Bonjour ';
  idField().focus();
  await userEvent.keyboard('{Enter}');
  // A second sending right after Enter, while the first is still under way; the single recorded
  // call below shows that it was ignored.
  send();
  await eventually(() => expect($('.modal')).toBeNull());
  // The message arrives without the spaces around it.
  expect(request.mock.calls).toEqual([[id, 'Bonjour']]);
  expect(app.contacts.get(id)).toMatchObject({ outgoingRequest: true, added: false });
  expect(toasts()).toEqual(['Demande de contact envoyée']);
});

test('a request that the server refused is not called sent', async () => {
  let refuse = () => {};
  // Stays pending until refuse is called, which leaves time to see the search text; null is how a
  // refusal comes back.
  vi.spyOn(app, 'requestContact').mockReturnValue(
    new Promise(resolve => {
      refuse = () => resolve(null);
    }),
  );
  openNewChatModal(asUi, 'kl-zzzz-2222');
  send();
  await expect.poll(status).toBe('Recherche de kl-ZZZZ-2222…');
  refuse();
  await expect.poll(status).toBe('');
  // The dialog stays open for another try, with no toast of its own.
  expect($('.modal')).not.toBeNull();
  expect(toasts()).toEqual([]);
});

test('a dialog closed while the handle is looked up sends nothing', async () => {
  let answer = (_profile: any) => {};
  vi.spyOn(app, 'resoudrePoignee').mockReturnValue(
    new Promise(resolve => {
      answer = resolve;
    }),
  );
  const request = vi.spyOn(app, 'requestContact');
  openNewChatModal(asUi, '@dominique');
  send();
  // Closed after the lookup began and before its answer, which arrives on the next line.
  closeTopModal();
  answer({ id: 'kl-ZZZZ-2222' });
  // One turn of the event loop lets the promise callbacks run first; without it the check would
  // pass before anything could be sent.
  await new Promise(resolve => setTimeout(resolve));
  expect(request).not.toHaveBeenCalled();
});

test('a conversation begins with an accepted contact, or by finding one', () => {
  openNewConversationModal(asUi);
  // Only the two accepted contacts are offered. Émile stands before Zoé, which a plain comparison
  // of character codes would turn round.
  expect($$('.contact-choice__text > :first-child').map(name => name.textContent)).toEqual(['Émile', 'Zoé']);
  $('.contact-choice')!.click();
  expect(ui.openChatWithContact).toHaveBeenCalledWith('kl-BBBB-2222');
  expect($('.modal')).toBeNull();
  // With nobody to choose from, the same call opens the dialog for adding a contact.
  app.contacts.clear();
  openNewConversationModal(asUi);
  expect($('.modal')!.ariaLabel).toBe('Ajouter un contact');
});

test.each(['button', 'Enter'])('a group is created with the ticked contacts: %s', async way => {
  const create = vi.spyOn(app, 'createGroupChat');
  openNewGroupModal(asUi);
  const [name, emile, zoe] = $$('.modal input');
  // Émile is ticked and unticked again, which leaves Zoé alone.
  for (const box of [emile!, zoe!, emile!]) box.click();
  if (way === 'button') send();
  else name!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  // Nothing to press a second time while the conversation loads
  expect($('.modal')).toBeNull();
  await eventually(() => expect(ui.renderAll).toHaveBeenCalled());
  // The name was left empty, so the default is used, and only Zoé's id is passed.
  expect(create.mock.calls).toEqual([[{ name: 'Nouveau groupe', memberIds: ['kl-AAAA-2222'] }]]);
  // The spy lets the real method run, so the id is taken from the group it returned.
  expect(ui.openChat).toHaveBeenCalledWith(create.mock.results[0]!.value.id);
});
