/*
 * Follows group links with joinGroupFromLink on a real App, where a spy stands in for
 * requestJoinGroup and openChat is a mock. Dialogs and toasts land in the real document, so the
 * tests answer by clicking buttons and read the result from there. Each test begins with a new App
 * and an emptied page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { App } from '../../core/store/store.ts';
import type { Account, Chat, Contact } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import { joinGroupFromLink } from './joining.ts';
import type { Ui } from './ui.ts';

let ui: Ui;
beforeEach(() => {
  const app = new App();
  app.me = { id: 'kl-AAAA-2222', name: 'Ana' } as Account;
  ui = { app, openChat: vi.fn() } as unknown as Ui;
  document.body.append(el('div', { id: 'toasts' }));
});
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
});

test('an invitation leads a member to the group, and tells a stranger nothing without a yes', async () => {
  const chat = { id: 'grp_g1', groupId: 'g1', members: ['kl-AAAA-2222'] } as Chat;
  ui.app.chats.set(chat.id, chat);
  const ask = vi.spyOn(ui.app, 'requestJoinGroup').mockResolvedValue({ state: 'contact-first' });
  await joinGroupFromLink(ui, 'g1', 'kl-BBBB-2222');
  expect(ui.openChat).toHaveBeenCalledExactlyOnceWith('grp_g1');
  expect(ask).not.toHaveBeenCalled();
  // The store holds this same object, so emptying its members turns the user into a non-member for
  // the calls that follow.
  chat.members = [];
  const answer = async (button: string) => {
    // Not awaited yet: the promise stays pending until the dialog is answered. The dialog is asked
    // for before the first await, so it can be read at once.
    const followed = joinGroupFromLink(ui, 'g1', 'KL-BBBB-2222', 'jeton');
    expect($('.modal__body')!.textContent).toContain('KL-BBBB-2222');
    $(`.modal__foot > ${button}`)!.click();
    await followed;
  };
  await answer('.btn--ghost');
  expect(ask).not.toHaveBeenCalled();
  await answer('.btn--primary');
  expect(ask).toHaveBeenCalledExactlyOnceWith('g1', 'kl-BBBB-2222', 'jeton');
  ask.mockRejectedValue(new Error('offline'));
  await answer('.btn--primary');
  // The refused dialog adds no toast. The error only has the message 'offline', not the property,
  // so it ends in group.inviteFailed.
  expect($$('.toast').map(toast => toast.textContent)).toEqual(
    ['group.alreadyMember', 'group.joinContactFirst', 'group.inviteFailed'].map(key => t(key)),
  );
});

test('whoever is blocked learns nothing without a yes either of who follows his link', async () => {
  ui.app.contacts.set('kl-BBBB-2222', { id: 'kl-BBBB-2222', added: true, blocked: true } as Contact);
  const ask = vi.spyOn(ui.app, 'requestJoinGroup').mockResolvedValue({ state: 'sent' });
  const followed = joinGroupFromLink(ui, 'g1', 'KL-BBBB-2222', 'jeton');
  // Without a dialog this click does nothing, and the request sent unasked fails the expectation
  // below.
  $('.modal__foot > .btn--ghost')?.click();
  await followed;
  expect(ask).not.toHaveBeenCalled();
});

test('a link of a friend to a group that one believes to be in asks for it again: nobody is told that he was removed', async () => {
  ui.app.chats.set('grp_g1', { id: 'grp_g1', groupId: 'g1', members: ['kl-AAAA-2222'] } as Chat);
  ui.app.contacts.set('kl-BBBB-2222', { id: 'kl-BBBB-2222', added: true } as Contact);
  const ask = vi.spyOn(ui.app, 'requestJoinGroup').mockResolvedValue({ state: 'sent' });
  await joinGroupFromLink(ui, 'g1', 'KL-BBBB-2222', 'jeton');
  expect(ask).toHaveBeenCalledExactlyOnceWith('g1', 'kl-BBBB-2222', 'jeton');
  expect(ui.openChat).toHaveBeenCalledExactlyOnceWith('grp_g1');
});
