/*
 * Opens the menu of a conversation in a real browser page and checks where it lands, what it
 * offers and when it closes. Each test starts with a fresh store holding two direct chats and one
 * group, and a ui with only the members that the menu needs here. The page is emptied after each
 * test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { App } from '../../core/store/store.ts';
import type { Chat } from '../../core/store/types.ts';
import { $, $$, el } from '../kit/dom.ts';
import { openChatMenu } from './chat-menu.ts';
import { menuPlace } from './list-rows.ts';
import type { Ui } from './ui.ts';
import '../../styles/app.css';

let app: App;
let ui: Ui;
beforeEach(() => {
  app = new App();
  for (const id of ['dm_1', 'dm_2', 'grp_3']) {
    const type = id.startsWith('grp') ? 'group' : 'dm';
    app.chats.set(id, { id, type, name: id, members: ['kl-AAAA-2222'], updatedAt: 1, unread: 0 } as unknown as Chat);
  }
  ui = { app, renderList() {} } as unknown as Ui;
});
afterEach(() => document.body.replaceChildren());

const menu = () => $('.chat-menu')!;
const entries = () => $$('[role=menuitem]').map(item => item.querySelector('span')!.firstChild!.textContent);

test('a menu near the corner of the window keeps all its entries within reach', async () => {
  await page.viewport(900, 600);
  await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve))); // the resize event closes menus
  openChatMenu(ui, menuPlace(new MouseEvent('contextmenu', { clientX: 890, clientY: 590 })), app.chats.get('grp_3')!);
  // In a window of 900 by 600, the press at 890, 590 is pulled back to 570, 180, which leaves 330
  // by 420 for the menu.
  const { left, top, bottom } = menu().getBoundingClientRect();
  expect([left, top]).toEqual([900 - 330, 600 - 420]);
  expect(bottom).toBeLessThanOrEqual(600);
  expect(entries().slice(-2)).toEqual(['Quitter le groupe', 'Supprimer la conversation']);
  // Opening a second menu closes the first, hence a single one in the page.
  openChatMenu(ui, menuPlace(new MouseEvent('contextmenu', { clientX: 10, clientY: 10 })), app.chats.get('dm_1')!);
  expect($$('.chat-menu')).toHaveLength(1);
  expect(entries()).not.toContain('Quitter le groupe');
});

test('a long press opens the menu beside its row, and lifting the finger leaves it open', async () => {
  const row = el('div', { style: { position: 'fixed', left: '8px', top: '100px', width: '200px', height: '60px' } });
  document.body.append(row);
  openChatMenu(ui, menuPlace({ currentTarget: row }), app.chats.get('dm_1')!);
  // 130 is the row's top of 100 plus half its height of 60; 32 is its left of 8 plus 24.
  expect([menu().style.left, menu().style.top]).toEqual(['32px', '130px']);
  await new Promise(resolve => setTimeout(resolve));
  // This first click stands for the lifted finger and must not close the menu; the next one must.
  row.click();
  expect(menu()).not.toBeNull();
  row.click();
  expect(menu()).toBeNull();
});

test('an entry for a conversation deleted meanwhile does not bring it back', () => {
  openChatMenu(ui, menuPlace(new MouseEvent('contextmenu')), app.chats.get('dm_2')!);
  app.chats.delete('dm_2');
  // The first entry is the pin, whose handler looks the chat up by id and stops when it is gone.
  $$('[role=menuitem]')[0]!.click();
  expect(app.chats.has('dm_2')).toBe(false);
});
