/*
 * Records, plays and sends media between two visitors, Ana on a wide light window and Bo on a dark
 * phone. Both are set up once and shared, so the tests have to run in their order: later ones
 * count the voice notes that earlier ones left and go on in the chat that is open. Ana's
 * microphone is wrapped so that each capture can be checked for having ended. The last test
 * replaces Bo's microphone with one that fails and leaves it so.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let ana: Visitor;
let bo: Visitor;
beforeAll(async () => {
  ana = await Visitor.arrive(browser, server, { viewport: { width: 1280, height: 800 }, colorScheme: 'light' });
  bo = await Visitor.arrive(browser, server, { ...PHONE, colorScheme: 'dark' });
  // Every capture of the page, to see that none stays open
  await ana.page.evaluate(() => {
    const { mediaDevices } = navigator;
    // Bound to its owner, because the browser refuses this method when it is called without
    // mediaDevices as its receiver. The wrapper passes the stream on unchanged and keeps its
    // tracks in window.captures, where isFree looks them up.
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    Object.assign(window, { captures: [] });
    mediaDevices.getUserMedia = async request => {
      const stream = await open(request);
      (window as any).captures.push(...stream.getTracks());
      return stream;
    };
  });
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  // Ana is in the chat from here on, while Bo stays on his list, where the first test plays the
  // note from the row.
  await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await bo.online());
  await ana.page.waitForSelector('#btn-voice:visible');
});

/**
 * Takes pictures only when SHOTS names a folder; otherwise it returns at once and the tests run
 * the same.
 */
const shot = async (name: string) => {
  if (!process.env.SHOTS) return;
  await ana.page.screenshot({ path: `${process.env.SHOTS}/${name}-wide.png` });
  await bo.page.screenshot({ path: `${process.env.SHOTS}/${name}-phone.png` });
};
/**
 * Leaves the mouse button down. The caller ends the recording with mouse.up, or cancels it first.
 */
const hold = async (page: Page) => {
  await page.hover('#btn-voice');
  await page.mouse.down();
};
/** Waits until so many seconds are recorded; a busy machine may skip one. */
const speak = (page: Page, seconds: number) =>
  page.waitForFunction(least => Number(document.querySelector('#recorder-time')!.textContent!.slice(2)) >= least, seconds);
/** Whether the page records no longer, and has let the microphone go. */
const isFree = () =>
  ana.page.waitForFunction(
    () => !kelvo.ui!.chat!.recording && (window as any).captures.every((track: MediaStreamTrack) => track.readyState === 'ended'),
  );
const notes = (page: Page) => page.locator('.voice');

test('what is said into the held button is heard by the other, from the list, from any point and at another speed', async () => {
  await hold(ana.page);
  await speak(ana.page, 3);
  await shot('1-recording');
  await ana.page.mouse.up();
  await notes(ana.page).waitFor();
  await isFree();

  await bo.page.locator('.row__voice').tap();
  await bo.page.waitForSelector('.row__voice use[href="#i-pause"]');
  await bo.page.locator('[data-chat-id]').first().tap();
  const pill = notes(bo.page);
  await pill.locator('.voice__btn').tap();
  await bo.page.waitForFunction(() => kelvo.ui!.chat!.audio.currentTime > 0.1);
  // The bars must have the same heights on both sides, so the waveform that Bo sees is the one Ana
  // sees for her own note.
  expect(await pill.locator('i').evaluateAll(bars => bars.map(bar => bar.style.height))).toEqual(
    await notes(ana.page)
      .locator('i')
      .evaluateAll(bars => bars.map(bar => bar.style.height)),
  );
  await pill.locator('.voice__speed').tap();
  await bo.page.waitForFunction(() => kelvo.ui!.chat!.audio.playbackRate === 1.5);
  await pill.locator('.voice__btn').tap();
  await bo.page.waitForFunction(() => kelvo.ui!.chat!.playingId === null);

  // A tap on the last part of the waveform begins there
  const box = (await pill.locator('.voice__wave').boundingBox())!;
  // currentTime can fall back once a note has ended, so the greatest value seen is kept. The
  // listeners are in place before the tap, or the jump itself could go unnoticed.
  await bo.page.evaluate(() => {
    const { audio } = kelvo.ui!.chat!;
    Object.assign(window, { farthest: 0 }); // what is left of the note may be over before anyone looks
    const note = () => ((window as any).farthest = Math.max((window as any).farthest, audio.currentTime));
    for (const event of ['seeked', 'timeupdate']) audio.addEventListener(event, note);
  });
  // The note lasts 3 s or more, so 0.7 of the width points to about 2.1 s or later, beyond the 1.5
  // s awaited next.
  await bo.page.touchscreen.tap(box.x + box.width * 0.7, box.y + box.height / 2);
  await bo.page.waitForFunction(() => (window as any).farthest > 1.5);
  await shot('2-playing');
  // It ends by itself, and the pill offers to play again
  await bo.page.waitForFunction(() => kelvo.ui!.chat!.playingId === null);
  await bo.page.waitForSelector('.voice__btn use[href="#i-play"]');
});

test('a tap and Escape leave nothing behind; a note goes where it was spoken', async () => {
  await ana.page.hover('#btn-voice');
  await Promise.all([ana.page.mouse.down(), ana.page.mouse.up()]); // at once: what takes longer is a note
  await isFree();
  await ana.page.getByText('Maintenir pour enregistrer').waitFor();
  await hold(ana.page);
  // Escape has to meet a recording that is really running, so the recorder must be visible first.
  // Letting go of the button afterwards must not send what was cancelled.
  await ana.page.waitForSelector('#recorder:visible');
  await ana.page.keyboard.press('Escape');
  await ana.page.mouse.up();
  await isFree();
  // The one note is that of the test before; neither the tap nor the cancelled recording added
  // any.
  expect(await notes(ana.page).count()).toBe(1);

  const group = await ana.page.evaluate(
    id => kelvo.app.createGroupChat({ name: 'Classe', memberIds: [id] }).id,
    await bo.online(),
  );
  await hold(ana.page);
  await speak(ana.page, 1);
  // The chat changes while the button is still held. The note belongs to the chat in which the
  // recording began, not to the one open at its end.
  await ana.page.evaluate(id => kelvo.ui!.openChat(id), group);
  await ana.page.mouse.up();
  await isFree();
  // Two voice notes outside the group: the one of the first test and the one just spoken.
  await ana.page.waitForFunction(
    id =>
      [...kelvo.app.chats.values()].some(
        chat => chat.id !== id && kelvo.app.messagesOf(chat.id).filter(msg => msg.kind === 'voice').length === 2,
      ),
    group,
  );
  expect(await ana.page.evaluate(id => kelvo.app.messagesOf(id).some(msg => msg.kind === 'voice'), group)).toBe(false);
});

test('an emoji is found by a word and stands where the caret was', async () => {
  const { page } = ana;
  await page.fill('#composer-input', 'ab');
  // Puts the caret between a and b. The search field of the picker takes the focus afterwards, so
  // the position has to be remembered for the result to be 'a🍕b'.
  await page.press('#composer-input', 'ArrowLeft');
  await page.click('#btn-emoji');
  await page.waitForSelector('.emoji-picker__emoji');
  await shot('3-emoji');
  await page.fill('.emoji-picker__search', 'Pizza');
  await page.press('.emoji-picker__search', 'Enter');
  await page.waitForFunction(() => document.querySelector<HTMLTextAreaElement>('#composer-input')!.value === 'a🍕b');
  await page.keyboard.press('Escape');
  await page.waitForSelector('.emoji-picker', { state: 'detached' });
});

test('the gallery finds photos, documents and links again', async () => {
  const { page } = ana;
  await page.evaluate(
    async id => {
      // The tests before left the group open, so the chat with Bo is opened again before its id is
      // read.
      await kelvo.ui!.openChatWithContact(id);
      const chatId = kelvo.ui!.chat!.chatId!;
      const canvas = new OffscreenCanvas(400, 300);
      canvas.getContext('2d')!.fillRect(0, 0, 200, 300);
      const photo = await canvas.convertToBlob();
      await kelvo.app.sendAttachment(chatId, photo, { name: 'Lac.png', mime: 'image/png', kind: 'image' });
      // The accents in this name matter below: the search for 'ETE' has to find 'été' whatever the
      // case and the accents.
      await kelvo.app.sendAttachment(chatId, new Blob(['a,b']), { name: 'Notes d’été.csv', mime: 'text/csv', kind: 'file' });
      await kelvo.app.sendText(chatId, 'Le plan : https://exemple.fr/plan.');
    },
    await bo.online(),
  );
  await page.click('#btn-chat-more');
  await page.getByRole('button', { name: 'Médias et liens' }).click();
  await page.waitForSelector('.gallery__tile img.is-ready');
  await shot('4-gallery');
  await page.getByRole('tab', { name: /Documents/ }).click();
  await page.fill('.gallery input', 'ETE');
  // The same name also stands in the conversation behind the gallery, hence the last match.
  await page.getByText('Notes d’été.csv').last().waitFor();
  await page.fill('.gallery input', '');
  await page.getByRole('tab', { name: /Liens/ }).click();
  await shot('5-links');
  // Exactly one tile, headed by the bare host: neither the path nor the full stop that ends the
  // sentence is part of it.
  expect(await page.locator('.gallery__tile strong').allTextContents()).toEqual(['exemple.fr']);
  await page.keyboard.press('Escape');
  await page.waitForSelector('.gallery', { state: 'detached' });
});

test('a finger may move while it speaks; a microphone that is refused says so and holds nothing up', async () => {
  const { page } = bo;
  // Counted first, so that the test does not depend on how many notes Bo already has.
  const before = await notes(page).count();
  // Playwright's touchscreen can only tap. A finger that stays down and moves needs raw touch
  // events, sent through the Chromium protocol.
  const fingers = await page.context().newCDPSession(page);
  const { x, y, width, height } = (await page.locator('#btn-voice').boundingBox())!;
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    fingers.send('Input.dispatchTouchEvent', { type, touchPoints });
  const press = { x: x + width / 2, y: y + height / 2 };
  await touch('touchStart', press);
  await page.waitForSelector('#recorder:visible');
  // The finger slides 60 px upwards in three steps and recording must go on; speak would time out
  // if the counter stopped.
  for (const way of [10, 30, 60]) await touch('touchMove', { ...press, y: press.y - way });
  await speak(page, 2);
  await touch('touchEnd');
  // nth counts from 0, so with 2 notes before, nth(2) is the third one, the new note.
  await notes(page).nth(before).waitFor();

  await page.evaluate(() => {
    // Fails as a device without a microphone does. The finger is still down when the message
    // appears, so letting go must cope with a recording that never began.
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('none', 'NotFoundError'));
  });
  await touch('touchStart', press);
  await page.getByText('Accès au micro refusé').waitFor();
  await touch('touchEnd');
  await page.waitForFunction(() => !kelvo.ui!.chat!.recording && !document.body.classList.contains('is-busy'));
  expect(await notes(page).count()).toBe(before + 1);
});
