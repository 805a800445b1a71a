/*
 * Runs the group dialog against a signed group of three and checks how the role list and the
 * slow-mode row act while a change is under way. Both tests open the dialog as the founder and
 * send it DOM events. The first swaps two store operations for ones that hang until they are told
 * to refuse; the second lets the store do the work.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { idOf, signedGroup } from '../../../tests/support/village.ts';
import { refusal } from '../../core/store/errors.ts';
import type { App } from '../../core/store/store.ts';
import { $, $$, closeTopModal, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openGroupManageModal } from './groupe-gestion.ts';

beforeEach(() => document.body.append(el('div', { id: 'toasts' })));
afterEach(() => {
  while ($('.modal-overlay')) closeTopModal();
  document.body.replaceChildren();
});

test('a change that others have to confirm first shows that it waits, is made once, and goes back when it is refused', async () => {
  const { people, chatId, founder } = await signedGroup(3);
  const refuse: (() => void)[] = [];
  // Every call hangs and leaves its own way to fail in `refuse`, so the test picks the moment of
  // the refusal.
  const wait = () => new Promise<never>((_, reject) => refuse.push(() => reject(refusal('groupe_non_confirme'))));
  const operations = (['setRole', 'setSlowMode'] as const).map(name => vi.spyOn(founder as App, name).mockImplementation(wait));
  openGroupManageModal({ app: founder, renderAll() {} } as unknown as Ui, chatId);

  const role = $<HTMLSelectElement>(`select[data-key="${idOf(people[2]!)}"]`)!;
  for (const value of ['admin', 'moderator']) {
    role.value = value;
    role.dispatchEvent(new Event('change'));
  }
  const delays = $('.segment')!;
  // These are the chips for 10 and 30 seconds. The second click falls while the row is busy, so
  // only 10 is sent.
  for (const chip of $$('button', delays).slice(1, 3)) chip.click();
  const waiting = () => [role, delays].map(({ classList }) => classList.contains('is-waiting'));
  expect(waiting()).toEqual([false, false]); // most changes are made at once
  await eventually(() => expect(waiting()).toEqual([true, true]));
  expect(operations.map(({ mock }) => mock.calls)).toEqual([[[chatId, idOf(people[2]!), 'admin']], [[chatId, 10]]]);

  for (const end of refuse) end();
  await eventually(() => expect(waiting()).toEqual([false, false]));
  expect([role.ariaBusy, role.value, $$('.toast').length]).toEqual([null, 'member', 2]);
});

test('of roles chosen in quick succession for one member the last holds', async () => {
  const { people, chatId, founder } = await signedGroup(3);
  const id = idOf(people[2]!);
  openGroupManageModal({ app: founder, renderAll() {} } as unknown as Ui, chatId);
  const role = $<HTMLSelectElement>(`select[data-key="${id}"]`)!;
  // The second event finds the list busy and starts nothing; the running change sees the new value
  // when its first call returns, so one toast covers both.
  for (const value of ['admin', 'moderator']) {
    role.value = value;
    role.dispatchEvent(new Event('change'));
  }
  await eventually(() => expect($$('.toast')).toHaveLength(1));
  expect([founder.roleDans(chatId, id), role.value]).toEqual(['moderator', 'moderator']);
});
