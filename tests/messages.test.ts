/*
 * Carries a conversation between Ana and Bo through writing, answering, threads, keyboard use,
 * drafts and refusals. Both pages are set up once with the chat open, and the tests follow one
 * another on them: a message written in one is answered, copied or looked up in a later one. The
 * swipe test brings a visitor of its own, and the last test moves both to a new group. Messages
 * are found by their text, so the wording in one test matters to the others.
 */
import type { Locator, Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let ana: Visitor;
let bo: Visitor;
let chatId: string;
beforeAll(async () => {
  // Ana alone gets these; the clipboard test reads back on her page what was copied.
  const permissions = ['notifications', 'clipboard-read', 'clipboard-write'];
  [ana, bo] = await Promise.all([Visitor.arrive(browser, server, { permissions }), Visitor.arrive(browser, server)]);
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  chatId = await ana.page.evaluate(id => kelvo.app._ensureDmChat(id).id, await bo.online());
  await Promise.all([openChat(ana.page), openChat(bo.page)]);
});

/**
 * Expects the list with the chat on top. The focus moves to the composer when the chat is ready,
 * and keys typed earlier would go astray.
 */
async function openChat(page: Page): Promise<void> {
  await page.click('.row');
  await page.waitForFunction(() => document.activeElement?.id === 'composer-input');
}

/**
 * Nothing is looked up until the locator is used, and then afresh. It therefore follows the
 * present text: after a correction the old words find nothing. A part of the text is enough.
 */
const message = (page: Page, text: string): Locator =>
  page.locator('#messages .msg', { has: page.locator('.bubble', { hasText: text }) });
/** Chooses an action of a message as a mouse does. */
async function choose(page: Page, text: string, action: string): Promise<void> {
  // The button for the actions belongs to a message under the pointer, so the hover has to come
  // first.
  await message(page, text).hover();
  await message(page, text).getByTitle('Plus d’actions').click();
  await page.getByRole('button', { name: action, exact: true }).click();
}
async function write(page: Page, text: string): Promise<void> {
  await page.fill('#composer-input', text);
  await page.press('#composer-input', 'Enter');
}

test('two people write, answer, react, correct and delete, and each sees what the other does', async () => {
  await write(ana.page, 'On part à neuf heure');
  await message(bo.page, 'neuf heure').hover();
  await message(bo.page, 'neuf heure').getByTitle('Répondre').click();
  await bo.page.keyboard.type('De la gare ?');
  await bo.page.keyboard.press('Enter');
  const answer = message(ana.page, 'De la gare ?');
  // textContent joins the name and the quoted text without a space: 'Ana' + 'On part à neuf
  // heure'.
  expect(await answer.locator('.reply-quote').textContent()).toBe('AnaOn part à neuf heure');
  expect(await bo.page.isVisible('#reply-preview')).toBe(false);

  await answer.hover();
  await answer.getByTitle('Réagir').click();
  await ana.page.click('.emoji-panel button:text-is("👍")');
  // Bo presses the reaction that Ana gave, so the two add up to one button with 2, which stays
  // pressed on Ana's side because she is one of them.
  await message(bo.page, 'De la gare ?').getByRole('button', { name: '👍 1' }).click();
  await answer.getByRole('button', { name: '👍 2', pressed: true }).waitFor();

  await ana.page.fill('#composer-input', 'Première ligne\nseconde');
  await ana.page.click('#btn-send');
  await message(bo.page, 'seconde').waitFor();
  await choose(ana.page, 'seconde', 'Modifier');
  // The line break is typed as Enter, which in this dialog starts a new line and does not save;
  // the button does that.
  await ana.page.keyboard.type('\nligne');
  await ana.page.click('.modal .btn--primary');
  await message(bo.page, 'ligne').filter({ hasText: 'Première ligne\nseconde\nligne' }).waitFor();
  for (const { page } of [ana, bo]) await message(page, 'Première').getByText('modifié').waitFor();

  await choose(ana.page, 'Première', 'Supprimer pour tout le monde');
  await ana.page.click('.modal .btn--danger');
  await message(bo.page, 'Message supprimé').waitFor();
  // The deletion must remove the words themselves on Bo's side, not just add the notice.
  expect(await message(bo.page, 'Première').count()).toBe(0);
});

test('a copied text is on the clipboard; a refused copy is told', async () => {
  const { page } = ana;
  await choose(page, 'De la gare ?', 'Copier');
  await page.getByText('Message copié').waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('De la gare ?');
  // Both ways to copy are made to fail, the clipboard interface and the older execCommand; with
  // one of them left, the copy might still succeed.
  await page.evaluate(() => {
    Object.assign(navigator.clipboard, { writeText: () => Promise.reject() });
    document.execCommand = () => false;
  });
  await choose(page, 'De la gare ?', 'Copier');
  await page.getByText('Copie impossible').waitFor();
});

test('a failed message leaves when it is tried again', async () => {
  // Puts a failed message into the chat without sending it, so that no broken connection has to be
  // staged. Bo knows nothing of it until the retry below.
  await ana.page.evaluate(
    chatId =>
      kelvo.app._appendMessage({
        ...{ id: 'm_failed00000000', chatId, senderId: kelvo.app.me!.id, ts: Date.now(), kind: 'text', text: 'Tu me lis ?' },
        ...{ state: 'failed', outgoing: true, reactions: {}, receipts: {} },
      }),
    chatId,
  );
  await message(ana.page, 'Tu me lis ?').getByLabel('échec').waitFor();
  await choose(ana.page, 'Tu me lis ?', 'Réessayer l’envoi');
  await message(bo.page, 'Tu me lis ?').waitFor();
  // Bo has the chat open, so the message goes straight on to 'lu'.
  await message(ana.page, 'Tu me lis ?').getByLabel('lu').waitFor();
});

test('an answer in a thread stands beside the conversation, and shows to whoever has the thread open', async () => {
  const pages = [bo.page, ana.page];
  // Both open the thread before anything is written in it, so Ana's must take in Bo's answer while
  // it is on show.
  for (const page of pages) await choose(page, 'Tu me lis ?', 'Répondre dans un fil');
  await bo.page.fill('.fil textarea', 'Oui, à part');
  await bo.page.click('.fil .btn--primary');
  for (const page of pages) {
    await page.locator('.fil-msg', { hasText: 'Oui, à part' }).waitFor();
    await page.press('.fil textarea', 'Escape');
  }
  await message(ana.page, 'Tu me lis ?').locator('.thread-link').click();
  await ana.page.locator('.fil-msg', { hasText: 'Oui, à part' }).waitFor();
  await ana.page.press('.fil textarea', 'Escape');
  // The conversation itself shows the link to the thread but not the answer.
  expect(await message(ana.page, 'Oui, à part').count()).toBe(0);
  expect(await ana.page.isVisible('#messages')).toBe(true);
});

test('with the keyboard alone: from the field to any message, its actions, the answer and back', async () => {
  const { page } = ana;
  await page.focus('#composer-input');
  await ana.tabTo('.msg__more', 'Shift+Tab');
  // Going backwards from the composer, Tab lands on the newest message, 'Tu me lis ?'. One step up
  // is the deleted message, the second is 'De la gare ?', which the preview confirms below. A
  // further message in an earlier test would shift this count.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await ana.tabTo('.sheet-item');
  await page.keyboard.press('Enter');
  expect(await page.textContent('#reply-preview-text')).toBe('De la gare ?');
  expect(await page.evaluate(() => document.activeElement!.id)).toBe('composer-input');
  // The first Escape gives up the answer and no more: the chat stays open.
  await page.keyboard.press('Escape');
  expect([await page.isVisible('#reply-preview'), await page.isVisible('#messages')]).toEqual([false, true]);
  // In the empty field, the arrow brings back the last message that Ana wrote. It is cleared again
  // below so that it does not linger as a draft.
  await page.keyboard.press('ArrowUp');
  expect(await page.inputValue('#composer-input')).toBe('Tu me lis ?');
  await page.fill('#composer-input', '');
  expect([...ana.complaints, ...bo.complaints]).toEqual([]);
});

test('what is being written outlives a reload, and a refusal', async () => {
  const { page } = ana;
  await page.fill('#composer-input', 'Pas encore fini');
  // The list shows the draft once the application has taken it over. Reloading before that could
  // lose it.
  await page.locator('.row', { hasText: '[Brouillon] Pas encore fini' }).waitFor();
  await page.reload();
  await ana.online();
  await openChat(page);
  expect(await page.inputValue('#composer-input')).toBe('Pas encore fini');

  await page.evaluate(chatId => {
    // Slow mode is set in Ana's copy of the chat alone, with nobody as owner or member, so her own
    // page is what refuses the message.
    const rules: any = { state: { owner: '', roles: {}, members: [] }, permissions: { slowModeSeconds: 60 } };
    Object.assign(kelvo.app.chats.get(chatId)!, rules);
  }, chatId);
  await write(page, 'Un');
  // \s also matches the no-break space that French puts before a colon.
  const pause = page.getByText(/Mode lent\s: encore \d+ s/);
  await pause.waitFor();
  expect(await page.inputValue('#composer-input')).toBe('Un');
  // The draft is stored a little after the field changes, so it is polled and not read once.
  await expect.poll(() => page.evaluate(chatId => kelvo.app.chats.get(chatId)!.draft, chatId)).toBe('Un');

  await choose(page, 'Tu me lis ?', 'Répondre dans un fil');
  await page.fill('.fil textarea', 'Deux');
  // The first notice has to be gone, or the wait after the next click would be met by the old one.
  // The refused answer must stay in its field too.
  await pause.waitFor({ state: 'detached' });
  await page.click('.fil .btn--primary');
  await pause.waitFor();
  expect(await page.inputValue('.fil textarea')).toBe('Deux');
  await page.press('.fil textarea', 'Escape');
});

test('under a finger, a long press opens the actions and chooses none; a swipe to the right answers', async () => {
  const phone = await Visitor.arrive(browser, server, PHONE);
  const { page } = phone;
  await phone.signUp('Chloé');
  await page.evaluate(async () => {
    const { id } = kelvo.app.createGroupChat({ name: 'Club', memberIds: [] });
    await kelvo.ui!.openChat(id);
    await kelvo.app.sendText(id, 'Bonjour');
  });
  const { x, y } = (await message(page, 'Bonjour').locator('.bubble').boundingBox())!;
  const fingers = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    fingers.send('Input.dispatchTouchEvent', { type, touchPoints });

  await touch('touchStart', { x: x + 10, y: y + 20 });
  await page.waitForSelector('.sheet-item');
  // The sheet has opened under a finger that is still down. Lifting it must not count as a tap on
  // the entry that lies there.
  await touch('touchEnd');
  await page.waitForTimeout(100); // a click would follow by itself
  expect(await page.isVisible('.sheet-item')).toBe(true);
  await page.keyboard.press('Escape');
  expect(await page.isVisible('.sheet-item')).toBe(false);

  // At once: a finger that rests opens the actions
  await Promise.all([
    touch('touchStart', { x: x + 10, y: y + 20 }),
    ...[15, 30, 45].map(step => touch('touchMove', { x: x + 10 + step, y: y + 20 })),
    touch('touchEnd'),
  ]);
  expect(await page.textContent('#reply-preview-text')).toBe('Bonjour');
});

test('who joins a group reads the answers to what was written before, and can answer them', async () => {
  const groupId = await ana.page.evaluate(async () => {
    const { id } = kelvo.app.createGroupChat({ name: 'Club', memberIds: [] });
    await kelvo.ui!.openChat(id);
    // Written before Bo is a member, so he does not have the message that the thread hangs on.
    await kelvo.app.sendText(id, 'Qui vient ?');
    return id;
  });
  await ana.page.evaluate(([id, bo]) => kelvo.app.addGroupMembers(id!, [bo!]), [groupId, await bo.online()]);
  await bo.page.locator('.row', { hasText: 'Club' }).click();
  const answer = async (page: Page, text: string, words: string) => {
    await choose(page, text, 'Répondre dans un fil');
    await page.fill('.fil textarea', words);
    await page.click('.fil .btn--primary');
  };
  await answer(ana.page, 'Qui vient ?', 'Moi, dès midi');
  // Without that first message Bo has no thread to show, so the answer stands in his conversation
  // itself, unlike in the thread test above. He can then answer it, and Ana, whose thread is still
  // open, must see his words there.
  await message(bo.page, 'Moi, dès midi').waitFor();
  await answer(bo.page, 'Moi, dès midi', 'Alors moi aussi');
  await ana.page.locator('.fil-msg', { hasText: 'Alors moi aussi' }).waitFor();
});
