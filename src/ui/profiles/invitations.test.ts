/*
 * Opens the invitation dialogs on an App that holds one account and one group, with the signing of
 * links mocked. The clock is frozen at a fixed moment, so the expiry put into a mocked token
 * decides exactly what the countdown shows. The last tests draw the displayed code on a canvas and
 * decode it, to compare it with the link printed below it.
 */
import { BarcodeDetector as Decoder } from 'qr/decode.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { App } from '../../core/store/store.ts';
import type { Account, Chat } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openGroupInviteModal, openInviteModal } from './invitations.ts';

/**
 * A whole number of seconds, because the tokens below carry their expiry as NOW / 1000 plus a
 * duration.
 */
const NOW = 1_800_000_000_000;
let ui: Ui;
beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  const app = new App();
  app.me = { id: 'kl-AAAA-2222', name: 'Ana' } as Account;
  // Without groupId the group dialog would not open: openGroupInviteModal returns null for such a
  // chat.
  app.chats.set('grp_g1', { id: 'grp_g1', groupId: 'g1', type: 'group', name: 'Promo', members: ['kl-AAAA-2222'] } as Chat);
  ui = { app } as unknown as Ui;
  document.body.append(el('div', { id: 'toasts' }));
});
afterEach(() => {
  // A dialog that is already leaving does not count, otherwise the loop could go on closing it.
  while ($('.modal-overlay:not(.is-leaving)')) closeTopModal();
  document.body.replaceChildren();
  vi.useRealTimers();
});

const time = () => $('.invitation__time')!.textContent;
/**
 * In the order of the dialog's actions: share, copy, download, close for a link; copy, stop, close
 * for a session.
 */
const foot = () => $$<HTMLButtonElement>('.modal__foot > .btn');

test('a session counts down to the expiry that the link carries, and then hands out nothing more', async () => {
  // Expires 61 seconds after the frozen now, which the dialog writes as 1:01.
  vi.spyOn(ui.app, 'creerJetonInvitation').mockResolvedValue(`g1.kl-AAAA-2222.${NOW / 1000 + 61}.0.sig`);
  await openGroupInviteModal(ui, 'grp_g1', { session: true, duree: '7j' });
  // The seven days asked for above give way to half an hour, since a session has a fixed duration.
  expect(ui.app.creerJetonInvitation).toHaveBeenCalledWith('grp_g1', { duree: '30min' });
  expect(time()).toBe(t('session.expire', { restant: '1:01' }));
  vi.advanceTimersByTime(61_000);
  expect(time()).toBe(t('session.expired'));
  // Copy and stop are off; close still works.
  expect(foot().map(({ disabled }) => disabled)).toEqual([true, true, false]);
});

test('a session that cannot be ended goes on, and says why', async () => {
  vi.spyOn(ui.app, 'creerJetonInvitation').mockResolvedValue(`g1.kl-AAAA-2222.${NOW / 1000 + 1800}.0.sig`);
  await openGroupInviteModal(ui, 'grp_g1', { session: true });
  // Revoking is not mocked, so the refusal comes from the App itself.
  foot()[1]!.click();
  await eventually(() => expect($('.toast')?.textContent).toBe(t('group.err.groupe_non_migre')));
  expect([foot()[1]!.disabled, time()]).toEqual([false, t('session.expire', { restant: '30:00' })]);
});

test('without a link there is nothing to copy, and the dialog says so', async () => {
  vi.spyOn(ui.app, 'creerJetonInvitation').mockRejectedValue(Object.assign(new Error('no'), { code: 'droit_insuffisant' }));
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await openGroupInviteModal(ui, 'grp_g1');
  foot()[1]!.click();
  // The first toast comes from the failed signing, the second from the press on copy.
  await eventually(() =>
    expect($$('.toast').map(toast => toast.textContent)).toEqual([t('group.err.droit_insuffisant'), t('group.inviteFailed')]),
  );
  expect(copied).not.toHaveBeenCalled();
  // The four buttons are still there because a press without a link leaves the dialog open.
  expect(foot()).toHaveLength(4);
});

/** What a camera reads in the code that is shown, as large as it is shown. */
async function readCode(): Promise<string[]> {
  const code = $<SVGElement>('.pair-link__code > svg')!;
  const image = new Image();
  // The encoding matters: a bare # in a colour would end the data URL early.
  image.src = `data:image/svg+xml,${encodeURIComponent(code.outerHTML)}`;
  await image.decode();
  const canvas = new OffscreenCanvas(image.width + 40, image.height + 40);
  const context = canvas.getContext('2d')!;
  // The code lies on grey with 20 pixels on each side, so a light border is there only if the SVG
  // draws it.
  context.fillStyle = '#7a8a99';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 20, 20);
  const codes = await new Decoder({ formats: ['qr_code'] }).detect(canvas as never);
  return codes.map(({ rawValue }: { rawValue: string }) => rawValue);
}

test.each<[string, () => unknown]>([
  ['the own invitation', () => openInviteModal(ui)],
  ['the link to a group', () => openGroupInviteModal(ui, 'grp_g1')],
  ['a session', () => openGroupInviteModal(ui, 'grp_g1', { session: true })],
])('the code of %s leads where its link does', async (_, open) => {
  // 22 repeats give 88 characters, cut to 86; the long token makes a dense code, with - and _ in
  // it.
  const signature = 'Ab-_'.repeat(22).slice(0, 86);
  const token = `g_ik5em4kz0o0qszzk.kl-AAAA-2222.${NOW / 1000 + 1800}.12.${signature}`;
  vi.spyOn(ui.app, 'creerJetonInvitation').mockResolvedValue(token);
  await open();
  // The own invitation never asks for a token, so there the mock plays no part.
  expect(await readCode()).toEqual([$('.pair-link__text')!.textContent]);
});
