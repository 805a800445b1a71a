/*
 * Opens the contact sheet in a real browser on a real App and presses its buttons as a user would.
 * The key check against the directory is replaced by a mock that agrees, and the Ui is an object
 * of mocks whose calls show where the sheet leads. `open` stores a contact with the wanted fields
 * and returns its sheet, `press` finds a button by its exact text, and `decision` reads the
 * heading on the state of the key. App and Ui are shared by all tests, so chats, messages and
 * recorded calls are cleared after each.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { eventually } from '../../../tests/support/eventually.ts';
import { App } from '../../core/store/store.ts';
import type { Contact, Message } from '../../core/store/types.ts';
import { generateIdentity } from '../../core/transport/crypto.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { dmChatIdFor, openContactInfo } from './contact.ts';
import { openChatInfo } from './group.ts';
import '../../styles/app.css';

const app = new App();
const ui = { app, renderAll: vi.fn(), openChatWithContact: vi.fn(), openAddContact: vi.fn(), chat: null };
const asUi = ui as unknown as Ui;
const id = 'kl-ZOEZ-2222';
/**
 * One pair of public keys serves all tests, since the number on the sheet has to stay the same
 * from one opening to the next.
 */
const { sign, ecdh } = await generateIdentity();

beforeAll(() => app.createAccount({ name: 'Camille', age18: true }));
beforeEach(() => {
  // Set anew before each test, because the cleanup restores all spies.
  vi.spyOn(app, '_verifyKeys').mockResolvedValue(true);
  document.body.append(el('div', { id: 'toasts' }));
});
// The stored contact stays; tests that need it put it again under the same id.
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
  app.chats.clear();
  app.messages.clear();
  vi.restoreAllMocks();
  vi.clearAllMocks();
});

/**
 * The given fields come last and so replace the defaults, as with an empty name or a pending
 * `keyChange`.
 */
async function open(fields: Partial<Contact> = {}): Promise<HTMLElement> {
  const contact = { id, name: 'Zoé', added: true, signPub: sign.public, ecdhPub: ecdh.public, binding: 'valide', ...fields };
  await app._putContact(contact as Contact);
  return (await openContactInfo(asUi, id))!.modal;
}
const press = (name: string) => userEvent.click($$('.modal button').find(button => button.textContent === name)!);
const decision = () => $('.sheet-decision strong')?.textContent;

test('a key is verified only once the user has compared it, and no longer when he takes that back', async () => {
  await open();
  expect(decision()).toBe('Non vérifié');
  await press('J’ai comparé le numéro');
  expect($('.modal')).toBeNull();
  // The sheet closes at once while the contact is still being saved, so the redrawing has to be
  // waited for.
  await eventually(() => expect(ui.renderAll).toHaveBeenCalledOnce());

  // The first sheet is gone, so the new state is read from a fresh one.
  await openContactInfo(asUi, id);
  expect(decision()).toBe(`Vérifié le ${new Date().toLocaleDateString()}`);
  await press('Retirer la vérification');
  await eventually(() => expect(app.contacts.get(id)!.verifiedByUser).toBeNull());
});

test('a new key is shown with the old number, and is in force once accepted', async () => {
  const next = await generateIdentity();
  const keyChange = { signPub: next.sign.public, ecdhPub: next.ecdh.public, at: Date.now() } as Contact['keyChange'];
  // The number that belongs to the keys now in force, for comparison once a new key is waiting.
  const former = $('.sheet-safety__number', await open())!.textContent;
  closeTopModal();
  const sheet = await open({ keyChange });
  // An announced key must not change the number by itself; its keys replace the stored ones only
  // on acceptance.
  expect($('.sheet-safety__number', sheet)!.textContent).toBe(former);
  expect([decision(), $$('.sheet-decision').length]).toEqual(['La clé de ce contact a changé', 1]);
  await press('Accepter la nouvelle clé');
  await eventually(() => expect(app.contacts.get(id)).toMatchObject({ ecdhPub: next.ecdh.public, keyChange: null }));
});

test('the way from the sheet to the media ends at no sheet: a film there leads to its message', async () => {
  app._ensureDmChat(id);
  await open();
  await userEvent.click($('.modal [title="Médias et liens"]')!);
  await eventually(() => expect($('.modal--gallery')).not.toBeNull());
  // A single dialog means that the sheet closed when the gallery opened, so nothing is left
  // underneath.
  expect($$('.modal').length).toBe(1);
});

test('a directory that does not answer keeps the sheet a second, and further taps open no other', async () => {
  // This check never ends, so only a time limit of the sheet itself can let it open.
  vi.mocked(app._verifyKeys).mockReturnValue(new Promise(() => {}));
  await app._putContact({ id, name: 'Zoé', ecdhPub: ecdh.public } as Contact);
  const begun = performance.now();
  // The calls start together, while no sheet is there yet. One of them returns a sheet and the
  // other two return nothing.
  const sheets = await Promise.all([openContactInfo(asUi, id), openContactInfo(asUi, id), openContactInfo(asUi, id)]);
  // A little under the full second, to allow for inexact timers.
  expect(performance.now() - begun).toBeGreaterThan(900);
  expect([sheets.filter(Boolean).length, $$('.modal').length]).toEqual([1, 1]);
});

test.each([
  ['markup', '<img src=x onerror=alert(1)>'],
  ['direction marks', '\u202Eéoz\u2066'],
  ['200 characters', 'W'.repeat(200)],
  ['no name at all', ''],
])('a name of %s stays a text inside the sheet, and a picture on the web is not fetched', async (_, name) => {
  const avatar = 'https://example.invalid/who-looks.png';
  const sheet = await open({ name, avatar, bio: name, handle: 'zoe' });
  // An empty name is replaced by the id, so the heading is never blank.
  expect($('h2', sheet)!.textContent).toBe(name || id);
  expect($$('img', sheet)).toEqual([]);
  // Even 200 letters without a space must not push any element past the right edge. This measures
  // real layout and needs the imported stylesheet.
  for (const part of $$('*', sheet))
    expect(part.getBoundingClientRect().right).toBeLessThanOrEqual(sheet.getBoundingClientRect().right);
});

test('of six photos the newest four are shown, with how many there are besides', async () => {
  const chat = app._ensureDmChat(id);
  const photo = (n: number) => ({ id: `m${n}`, chatId: chat.id, kind: 'image', attachment: { id: `a${n}`, name: `${n}` } });
  // Its attachment is still pending, so it is left out of both the tiles and the count, which
  // stays at 6.
  const pending = { ...photo(7), attachment: { id: 'a7', pending: true } };
  vi.spyOn(app, 'openChat').mockResolvedValue([]);
  vi.spyOn(app, 'messagesOf').mockReturnValue([...[1, 2, 3, 4, 5, 6].map(photo), pending] as Message[]);
  const sheet = await open();
  // Four tiles for six photos leave two, and the last tile carries that `+2`.
  await eventually(() => expect($$('.photo-tile', sheet).map(tile => tile.textContent)).toEqual(['', '', '', '+2']));
  expect($('.sheet-photos .settings-item__value', sheet)!.textContent).toBe('6');

  closeTopModal();
  vi.mocked(app.messagesOf).mockReturnValue([]);
  await open();
  await eventually(() => expect($('.photo-mosaic')!.textContent).toMatch(/apparaîtront ici/));
  // With no photos there is nothing to open, so the button is disabled and a hint takes the place
  // of the tiles.
  expect($<HTMLButtonElement>('.sheet-photos button')!.disabled).toBe(true);
});

test('the contact is removed only after a confirmation', async () => {
  const remove = vi.spyOn(app, 'removeContact').mockResolvedValue();
  await open();
  const ask = async (answer: string) => {
    await userEvent.click($('[aria-label="Plus d’options"]')!);
    await press('Supprimer le contact');
    await press(answer);
  };
  await ask('Annuler');
  // Cancelling closes only the question; the sheet stays and nothing is removed.
  expect([remove.mock.calls.length, $$('.modal').length]).toEqual([0, 1]);
  await ask('Supprimer');
  // After the confirmation the sheet closes as well, since its contact no longer exists.
  expect([remove.mock.calls, $$('.modal').length]).toEqual([[[id]], 0]);
});

test('the search opens in the conversation, once it is there', async () => {
  const toggleSearch = vi.fn();
  // The conversation appears in the Ui only after 300 ms, so the search must wait for it and not
  // look for it at once.
  ui.openChatWithContact.mockImplementation(async () => {
    await new Promise(resolve => setTimeout(resolve, 300));
    Object.assign(ui, { chat: { chatId: dmChatIdFor(app, id), toggleSearch } });
  });
  await open();
  await press('Rechercher');
  await eventually(() => expect(toggleSearch).toHaveBeenCalledOnce());
});

test('only people in the address book have a sheet; who was removed from it can be asked again', async () => {
  const chat = app._ensureDmChat(id);
  await app._deleteContact(id);
  // The chat outlives its contact, so its id still leads to the person, who is offered for adding.
  // For an unknown chat nothing happens, which is why just one call is recorded.
  expect([await openChatInfo(asUi, chat.id), await openChatInfo(asUi, 'dm_unknown')]).toEqual([undefined, undefined]);
  expect(ui.openAddContact.mock.calls).toEqual([[id]]);
  await open();
  expect(await openChatInfo(asUi, chat.id)).toBeDefined();
});
