/*
 * Runs the selection, its bar and the confirmed deletion against a real App and a page reduced to
 * a few elements. The Ui is a plain object whose two render methods redraw only the selection bar,
 * and that drawing also drops selected ids that are no longer listed. Each test starts with two
 * direct conversations, one group and an empty selection.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { App } from '../../core/store/store.ts';
import type { Account, Chat } from '../../core/store/types.ts';
import { $, closeTopModal, el } from '../kit/dom.ts';
import { deleteSelection } from './chat-actions.ts';
import { renderSelectionBar, startSelection, toggleSelectAll, toggleSelection } from './selection.ts';
import type { Ui } from './ui.ts';
import '../../styles/app.css';

let app: App;
let ui: Ui;
beforeEach(async () => {
  app = new App();
  app.me = { id: 'kl-AAAA-2222', name: 'Ana' } as Account;
  for (const id of ['dm_1', 'dm_2', 'grp_3']) {
    const type = id.startsWith('grp') ? 'group' : 'dm';
    await app._persistChat({ id, type, name: id, members: ['kl-AAAA-2222'], updatedAt: 1, unread: 0 } as unknown as Chat);
  }
  ui = {
    app,
    nav: 'chats',
    selectionMode: false,
    selection: new Set(),
    // startSelection closes the search, so this has to exist.
    setListSearchOpen() {},
    renderList: () => renderSelectionBar(ui),
    renderAll: () => renderSelectionBar(ui),
  } as unknown as Ui;
  document.body.append(
    el('div', { id: 'app' }),
    el('div', { id: 'toasts' }),
    el('button', { id: 'selection-all' }),
    el('button', { id: 'selection-delete' }, el('span', { id: 'selection-delete-label' })),
  );
});
afterEach(() => {
  // A test that stops halfway can leave its dialog open.
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
});

const bar = () => [$('#selection-all')!.textContent, $('#selection-delete-label')!.textContent];
const answer = (button: string) => $(`.modal .btn--${button}`)!.click();

test('the selection never counts a conversation that is no longer listed', () => {
  startSelection(ui, 'dm_1');
  toggleSelectAll(ui);
  expect(bar()).toEqual(['Tout désélectionner', 'Supprimer (3)']);
  // Removed behind the selection's back: the next drawing drops dm_2 from it, and 2 of 2 still
  // counts as all.
  app.chats.delete('dm_2');
  renderSelectionBar(ui);
  expect(bar()).toEqual(['Tout désélectionner', 'Supprimer (2)']);
  toggleSelection(ui, 'dm_1');
  expect(bar()).toEqual(['Tout sélectionner', 'Supprimer (1)']);
});

test('only a confirmed deletion deletes', async () => {
  startSelection(ui, 'dm_1');
  // Not awaited yet: the promise waits for the dialog, which the next line answers.
  const refused = deleteSelection(ui);
  answer('ghost');
  await refused;
  expect([app.chats.has('dm_1'), ui.selectionMode, ui.selection.size]).toEqual([true, true, 1]);

  const confirmed = deleteSelection(ui);
  answer('danger');
  await confirmed;
  expect([...app.chats.keys()]).toEqual(['dm_2', 'grp_3']);
  expect([ui.selectionMode, ui.selection.size]).toEqual([false, 0]);
  expect($('#toasts')!.textContent).toBe('Conversation supprimée');
});

test('when one of several deletions fails, the others are told and it stays selected', async () => {
  // Bound, because the replacement calls it without its object.
  const purge = app._purgerConversation.bind(app);
  app._purgerConversation = async id => (id === 'dm_1' ? Promise.reject(new Error('disque')) : purge(id));
  const fault = vi.spyOn(console, 'error').mockImplementation(() => {});
  const told: unknown[] = [];
  app.addEventListener('chats', ({ detail }) => told.push(detail));
  startSelection(ui);
  toggleSelectAll(ui);
  const deletion = deleteSelection(ui);
  answer('danger');
  await deletion;
  // This drops ids that are no longer listed, so dm_1 stays only if its conversation is still
  // there.
  renderSelectionBar(ui);
  expect([told, [...ui.selection]]).toEqual([[{ chatIds: ['dm_2', 'grp_3'], supprime: true }], ['dm_1']]);
  // The whole text is compared, so a message of success beside it would fail the test.
  expect($('#toasts')!.textContent).toBe('Action impossible.');
  fault.mockRestore();
});
