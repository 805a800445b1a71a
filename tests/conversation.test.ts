/*
 * Drives two browsers, Ana and Bo, against one server and checks how Ana's view of a long
 * conversation behaves: where it opens, what stays still while messages arrive or the layout
 * changes, and how history, search, jumps and focus work. The tests share one page and one chat
 * and run in order, so later ones build on the history written in the setup and on the scroll
 * place, texts and selection that earlier ones leave. State is set and read through the page's
 * global `kelvo`, clicks and keys go through the real interface, and positions are measured in the
 * DOM.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, Visitor } from './support/visitor.ts';

let ana: Visitor;
let bo: Visitor;
let page: Page;
let chatId: string;
// The order matters: both need an account before they can be introduced, Bo's id is needed to get
// the chat, and `keepHistory` reads both `page` and `chatId`.
beforeAll(async () => {
  [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server)];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  page = ana.page;
  chatId = await page.evaluate(id => kelvo.app._ensureDmChat(id).id, await bo.online());
  await keepHistory(650);
});

/** Gives Ana a history with Bo that ended yesterday. */
async function keepHistory(count: number): Promise<void> {
  // The rows go straight into the page's IndexedDB, past the running app, which is why the reload
  // at the end is needed: the app then starts from a store that already holds them.
  await page.evaluate(
    async ([chatId, count]) => {
      const { me, chats } = kelvo.app;
      // Takes the first database that the browser lists, so the app must have created its own by
      // now. With an empty list this destructuring would throw.
      const [{ name }] = (await indexedDB.databases()) as [{ name: string }];
      const request = indexedDB.open(name);
      await new Promise(resolve => request.addEventListener('success', resolve));
      const writing = request.result.transaction('messages', 'readwrite');
      // One message a minute, the last at a day and one minute ago. For 650 messages the first
      // lies 24 h + 650 min back, about 34 h 50 min, which leaves room to slip another one in
      // between later.
      const start = Date.now() - 86_400_000 - count * 60_000;
      for (let i = 0; i < count; i++) {
        const own = i % 3 === 0;
        // Numbers 0, 100, 200 up to 600 get the short text, seven in all, which the search test
        // counts. The number makes each text unique, so a locator by text finds a single message.
        const text = i % 100 ? `Message ${i}, et de quoi remplir une ligne ou deux de la conversation` : `La Clé ${i}`;
        const sent = { senderId: own ? me!.id : chats.get(chatId)!.peerId!, outgoing: own, ts: start + i * 60_000 };
        const message = { id: `m_history${i}`, chatId, kind: 'text', text, reactions: {}, receipts: {}, state: 'read', ...sent };
        writing.objectStore('messages').put(message);
      }
      // The puts are not awaited one by one; `complete` says that all of them are committed.
      // Reloading earlier could cut the transaction off and leave no history.
      await new Promise(resolve => writing.addEventListener('complete', resolve));
      request.result.close();
    },
    [chatId, count] as const,
  );
  await page.reload();
  await ana.online();
}

/** Bo writes; resolves when Ana's device has the text. */
async function receive(text: string): Promise<void> {
  // Each side has its own view of the chat, so Bo's page looks it up by Ana's id, while Ana's page
  // is asked about `chatId`.
  const anaId = await ana.online();
  await bo.page.evaluate(([id, text]) => kelvo.app.sendText(kelvo.app._ensureDmChat(id).id, text), [anaId, text] as const);
  // This waits for the data, not for the drawing, so callers that measure or look at the list wait
  // for the element too. Since only the last text is compared, a text equal to the one before it
  // would resolve at once.
  await page.waitForFunction(([id, text]) => kelvo.app.lastMessageOf(id)?.text === text, [chatId, text] as const);
}

/**
 * `hasText` finds a part of the text and ignores case, and `boundingBox` insists on a single
 * match, so a text given to `top` must occur in just one drawn message.
 */
const message = (text: string) => page.locator('.msg', { hasText: text });
const top = async (text: string) => (await message(text).boundingBox())!.y;
const scrollTo = (place: number) =>
  page.evaluate(place => {
    document.getElementById('messages')!.scrollTop = place;
  }, place);
/**
 * Pixels left below the visible part: 3000 high, scrolled by 2400, 600 visible gives 0, the very
 * end. Callers accept anything below 1 because `scrollTop` can be a fraction.
 */
const toEnd = () =>
  page.evaluate(() => {
    const { scrollHeight, scrollTop, clientHeight } = document.getElementById('messages')!;
    return scrollHeight - scrollTop - clientHeight;
  });
/** The text of a message in the middle of the list. */
const read = () =>
  page.evaluate(() => {
    const { top, height } = document.getElementById('messages')!.getBoundingClientRect();
    // The first bubble that starts below the upper third, so it has drawn messages above it that
    // could push it. The result is all the text in the bubble, which may be more than the
    // message's own.
    const seen = [...document.querySelectorAll('.msg .bubble')].find(
      bubble => bubble.getBoundingClientRect().top > top + height / 3,
    );
    return seen!.textContent!;
  });

test('a conversation opens at the first unread message, even after a reload; the marker goes when the reader has passed it', async () => {
  for (const text of ['Un', 'Deux', 'Trois']) await receive(text);
  // The count must have reached 3 before the chat is written, since the reload starts from what is
  // on disk.
  await page.waitForFunction(id => kelvo.app.chats.get(id)!.unread === 3, chatId);
  await page.evaluate(id => kelvo.app._persistChat(kelvo.app.chats.get(id)!), chatId); // written after the count of the last
  await page.reload();
  await ana.online();
  await page.click('.row');
  const marker = page.locator('.unread-sep');
  await marker.waitFor();
  // The marker stands directly before the first unread message. `toContain` heeds case, so the
  // "une ligne" of the history texts would not pass for "Un".
  expect(await marker.evaluate(element => element.nextElementSibling!.textContent)).toContain('Un');
  await page.waitForFunction(() => document.activeElement?.id === 'composer-input');

  await receive('Quatre');
  await message('Quatre').waitFor();
  expect(await marker.count()).toBe(1);
  // The wheel acts where the mouse is, hence the hover. `wheel` does not wait for the scrolling,
  // so the way up has to be noticed before the way down begins.
  await page.hover('#messages');
  await page.mouse.wheel(0, -400);
  await page.waitForFunction(() => kelvo.ui!.chat!._isAtBottom() === false);
  await page.mouse.wheel(0, 4000);
  await marker.waitFor({ state: 'detached' });
});

test('what a friend wrote without a line, before others that were read, is found when it comes after a reload', async () => {
  await page.reload();
  const anaId = await ana.online();
  const hour = 3_600_000;
  await bo.page.evaluate(
    ([id, ts]) => {
      const { app } = kelvo;
      // Goes through `_emit` so that `sentAt` can lie 30 hours back: 360 minutes before the
      // history's end at 24 hours, thus near message 290 of 650.
      const body = { kind: 'text', msgId: 'm_cellar', text: 'Je suis à la cave', sentAt: ts, chatId: app._ensureDmChat(id).id };
      return app._emit(id, 'message', body);
    },
    [anaId, Date.now() - 30 * hour] as const,
  );
  await page.waitForFunction(id => kelvo.app.chats.get(id)!.unread === 1, chatId);
  await page.reload(); // a phone ends what is out of sight
  await ana.online();
  await page.click('.row');
  const marker = page.locator('.unread-sep');
  await marker.waitFor();
  // With one unread message, counting back from the newest would put the marker above "Quatre". It
  // has to stand at the old message instead, with read ones after it.
  expect(await marker.evaluate(element => element.nextElementSibling!.textContent)).toContain('cave');
});

test('what arrives moves nothing under the eyes of who reads further up; at the end it is followed', async () => {
  // The button appears once the app has noticed that the reader left the end. Without this wait
  // the next message could arrive while the list still counts as being at its end.
  await scrollTo(800);
  await page.locator('#scroll-down').waitFor();
  const text = await read();
  const place = await top(text);
  await message(text).locator('.bubble').selectText();
  const selected = await page.evaluate(() => String(getSelection()));
  await receive('Tu lis ?');
  await page.waitForFunction(() => document.getElementById('scroll-down-count')!.textContent === '1');
  // The very message changes
  await page.evaluate(
    ([id, text]) => {
      // The bubble's text contains the message's text, not the other way round, so the search asks
      // which message is included in it.
      const read = kelvo.app.messagesOf(id).find(message => text.includes(message.text))!;
      return kelvo.app.react(id, read.id, '👍');
    },
    [chatId, text] as const,
  );
  await message(text).getByText('👍').waitFor();
  expect(Math.abs((await top(text)) - place)).toBeLessThan(1);
  // Replacing the text nodes of this bubble would lose the selection, so the reaction has to be
  // added around them.
  expect(await page.evaluate(() => String(getSelection()))).toBe(selected);

  await page.click('#scroll-down');
  expect(await toEnd()).toBeLessThan(1);
  await receive('Tu es revenue');
  await message('Tu es revenue').waitFor();
  expect(await toEnd()).toBeLessThan(1);
  await page.fill('#composer-input', 'Un\nlong\ntexte\nen\nsix\nlignes');
  await page.locator('#composer-input').press('!');
  // The composer grows to six lines and takes height from the list. A timeout set within an
  // animation frame runs after that frame's layout, so the distance is measured when the list has
  // settled.
  await page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))));
  expect(await toEnd()).toBeLessThan(1);
  await page.fill('#composer-input', '');
  // All messages are drawn anew, the focused one too
  await ana.tabTo('.msg__more', 'Shift+Tab');
  // A handle keeps the element itself. The comparison below therefore fails if the redraw puts an
  // equal button in its place, even a focused one.
  const focused = await page.evaluateHandle(() => document.activeElement);
  await page.evaluate(() => {
    // The new name shows in the label of Ana's own messages, which gives the test something to
    // wait for that proves the redraw took place.
    kelvo.app.me!.name = 'Ana B.';
    kelvo.ui!.chat!.renderMessages(true);
  });
  await page.locator('.msg.is-me[aria-label="Ana B."]').last().waitFor();
  expect(await focused.evaluate(former => former === document.activeElement)).toBe(true);
  expect(await toEnd()).toBeLessThan(1);
});

test('whoever answers a message further up sees the answer', async () => {
  await page.evaluate(id => kelvo.ui!.openChat(id), chatId);
  await scrollTo(800);
  await page.locator('#scroll-down').waitFor();
  await message(await read()).click({ button: 'right' });
  await page.getByText('Répondre', { exact: true }).click();
  // Nothing clicks into the composer first: choosing "Répondre" has to move the focus there, or
  // these keys would go elsewhere.
  await page.keyboard.type('Bien vu');
  await page.keyboard.press('Enter');
  await message('Bien vu').waitFor();
  expect(await toEnd()).toBeLessThan(1);
});

test('larger texts and a narrower window leave who reads where they were, also at the end', async () => {
  const first = () =>
    page.evaluate(() => {
      const list = document.getElementById('messages')!;
      const { top } = list.getBoundingClientRect();
      // The topmost message that is at least partly visible. Its text is compared rather than its
      // place, because larger letters and a narrower window change all heights.
      return [...list.querySelectorAll('.msg')].find(msg => msg.getBoundingClientRect().bottom > top)!.textContent;
    });
  const change = async (textScale: 'xlarge' | 'normal', width: number) => {
    await page.evaluate(scale => kelvo.ui!.setSetting('textScale', scale), textScale);
    await page.setViewportSize({ width, height: 720 });
    await page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))));
  };
  await scrollTo(800);
  await page.locator('#scroll-down').waitFor();
  const seen = await first();
  await change('xlarge', 500);
  expect(await first()).toBe(seen);
  await page.click('#scroll-down');
  // The way back is checked from the end of the list, and it leaves normal text and a 1280 by 720
  // window to the tests that follow.
  await change('normal', 1280);
  expect(await toEnd()).toBeLessThan(1);
});

test('the whole history comes by scrolling up, and its end by scrolling down; the message in view stays in view', async () => {
  /** Scrolls near an edge of what is drawn, waits until more is, and says how far the messages in view have moved by it. */
  const pass = (edge: 'first' | 'last') =>
    page.evaluate(async edge => {
      const list = document.getElementById('messages')!;
      const outermost = () => [...list.querySelectorAll('.msg')].at(edge === 'first' ? 0 : -1);
      const before = outermost();
      list.scrollTop = edge === 'first' ? 50 : list.scrollHeight - list.clientHeight - 50;
      const { top, height } = list.getBoundingClientRect();
      const seen = [...list.querySelectorAll('.msg')].find(msg => msg.getBoundingClientRect().top > top + height / 2)!;
      // Measured after the scrolling, so only the shift caused by newly drawn messages counts. The
      // element itself is kept: were it removed or replaced, its rectangle would be all zeros and
      // the difference large.
      const place = seen.getBoundingClientRect().top;
      // Ends when another element is outermost. At the true edge this would wait until the test
      // times out, so the callers check first that more is to come.
      while (outermost() === before) await new Promise(requestAnimationFrame);
      return Math.abs(seen.getBoundingClientRect().top - place);
    }, edge);
  const drawn = () =>
    page.locator('#messages .msg').evaluateAll(all => all.map(element => (element as HTMLElement).dataset.msg!));

  await page.evaluate(() => getSelection()!.empty()); // nothing goes away while a text is selected
  const history = await drawn();
  const newest = history.at(-1)!;
  while (!history.includes('m_history0')) {
    expect(await pass('first')).toBeLessThan(1);
    const ids = await drawn();
    // Adds only what precedes the oldest id known so far: with c, d known and a, b, c, d drawn,
    // the slice gives a, b. That oldest message must still be drawn, otherwise `indexOf` gives -1
    // and the slice takes nearly everything.
    history.unshift(...ids.slice(0, ids.indexOf(history[0]!)));
  }
  // An exact comparison finds gaps, duplicates and wrong order alike. The prefix leaves out
  // messages that the tests sent themselves.
  expect(history.filter(id => id.startsWith('m_history'))).toEqual(Array.from({ length: 650 }, (_, i) => `m_history${i}`));
  // The far end is dropped while older messages are added, so the list does not grow without limit
  // and the way down has to draw them again.
  expect(await drawn()).not.toContain(newest);
  while (!(await drawn()).includes(newest)) expect(await pass('last')).toBeLessThan(1);
  expect(await page.evaluate(() => kelvo.ui!.chat!._isAtBottom())).toBe(false);
});

test('the search begins at the newest match and goes around; Escape ends it and nothing else', async () => {
  await page.click('#btn-search-chat');
  await page.keyboard.type('la clé');
  const count = page.locator('#chat-search-count');
  const current = page.locator('.msg.is-current-match');
  // Matches are numbered from the oldest: 7 is "La Clé 600", and Enter goes on from there to 1,
  // "La Clé 0". The count is polled because the search answers some time after the typing.
  await expect.poll(() => count.textContent()).toBe('7/7');
  expect(await current.textContent()).toContain('La Clé 600');
  await page.keyboard.press('Enter');
  await expect.poll(() => count.textContent()).toBe('1/7');
  expect(await current.textContent()).toContain('La Clé 0');
  await page.keyboard.press('Shift+Enter');
  await expect.poll(() => count.textContent()).toBe('7/7');
  // Case is ignored, but accents are not: "la clé" found seven messages, "la cle" finds none.
  await page.fill('#chat-search-input', 'la cle');
  await expect.poll(() => count.textContent()).toBe('aucun');
  await page.keyboard.press('Escape');
  expect(await page.isVisible('#chat-search')).toBe(false);
  expect(await page.evaluate(() => kelvo.ui!.pane)).toBe('chat');
});

test('a found message opens where it stands, however old it is', async () => {
  await page.reload();
  await ana.online();
  await page.evaluate(id => kelvo.ui!.openChat(id, 'm_history100'), chatId);
  const { height } = page.viewportSize()!;
  // For a height of 720 the top of the message must lie within 144 pixels of 360, so between 216
  // and 504.
  const isCentred = async (text: string) => Math.abs((await top(text)) - height / 2) < height / 5;
  expect(await isCentred('La Clé 100')).toBe(true);
  // A reply in a thread, at the message that it answers
  await page.evaluate(async id => {
    const reply = await kelvo.app.sendText(id, 'À part', { threadId: 'm_history200' });
    await kelvo.ui!.openChat(id, reply!.id);
  }, chatId);
  expect(await isCentred('La Clé 200')).toBe(true);
  // What is selected in the thread stays so when another reply arrives
  await message('La Clé 200').locator('.thread-link').click();
  // The thread gives the focus to its text field. Waiting for that keeps the move of the focus
  // from coming after the selection and disturbing it.
  await page.waitForSelector('.fil textarea:focus');
  await page.locator('.fil-msg p', { hasText: 'À part' }).selectText();
  await page.evaluate(id => kelvo.app.sendText(id, 'Aussi', { threadId: 'm_history200' }), chatId);
  await page.locator('.fil-msg', { hasText: 'Aussi' }).waitFor();
  expect(await page.evaluate(() => String(getSelection()))).toBe('À part');
  await page.keyboard.press('Escape');
  await page.evaluate(async id => {
    await kelvo.app.pinMessage(id, 'm_history500');
    kelvo.ui!.chat!.updateEntete();
  }, chatId);
  await scrollTo(400);
  await page.click('.pinned-banner__main');
  // Polled, unlike the checks above: those awaited `openChat`, whereas a click returns without
  // waiting for the jump.
  await expect.poll(() => isCentred('La Clé 500')).toBe(true);
  await ana.tabTo('.msg__more', 'Shift+Tab');

  await receive('Et maintenant ?');
  await page.click('#scroll-down');
  await message('Et maintenant ?').waitFor();
  expect(await toEnd()).toBeLessThan(1);
});

test('of two conversations opened at once, the later one has the header, the list and the composer', async () => {
  await page.reload();
  await ana.online();
  await page.evaluate(async chatId => {
    const { app, ui } = kelvo;
    // A chat with somebody unknown has no messages and shows the bare id as its name. The draft
    // lets the composer, too, tell which conversation it belongs to.
    const other = app._ensureDmChat('KL-WXYZ-6789');
    other.draft = 'Pour un autre';
    // No call waits for the one before, and the two chats alternate. Whatever order the loading
    // ends in, the last call has to win, and Ana's long history must not land in the empty chat.
    await Promise.all([ui!.openChat(chatId), ui!.openChat(other.id), ui!.openChat(chatId), ui!.openChat(other.id)]);
  }, chatId);
  expect(await page.textContent('#chat-name')).toBe('KL-WXYZ-6789');
  expect(await page.inputValue('#composer-input')).toBe('Pour un autre');
  expect(await page.locator('#messages .msg').count()).toBe(0);
  expect(await page.textContent('#messages')).toBe('Aucun message. Dites bonjour 👋');
  // The interface, the app and the chat view each keep the id of the open chat, and all three must
  // name the later one.
  expect(await page.evaluate(() => [kelvo.ui!.activeChatId, kelvo.app.activeChatId, kelvo.ui!.chat!.chatId])).toEqual(
    Array(3).fill(await page.evaluate(() => kelvo.app._ensureDmChat('KL-WXYZ-6789').id)),
  );
  expect(ana.complaints).toEqual([]);
});

test('the list of messages is framed for whoever comes to it by the keyboard, not after a click and Escape', async () => {
  const frame = () => page.evaluate(() => getComputedStyle(document.getElementById('messages')!).outlineStyle);
  await page.evaluate(id => kelvo.ui!.openChat(id), chatId);
  await page.click('#messages', { position: { x: 14, y: 100 } });
  await page.keyboard.press('Escape');
  // Escape is a key as well, yet focus that reaches the list this way after a click must not bring
  // the frame.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('messages');
  expect(await frame()).toBe('none');
  // Moves the focus off the list, so that the return with Shift+Tab is a real arrival by keyboard.
  await page.keyboard.press('Tab');
  await ana.tabTo('#messages', 'Shift+Tab');
  expect(await frame()).toBe('solid');
});
