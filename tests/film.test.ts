/*
 * Checks that a film keeps playing for two people while the conversation around it changes.
 * `record` makes a small film in the page, one visitor sends it, and `play` starts it on both
 * sides and notes every event that would mean a stop or a new start. Messages, a reaction and a
 * forced redraw follow, and only then are the notes read.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

declare global {
  /** What has happened to the film since it began to play. */
  var interruptions: string[];
}

/** A short film, as a browser records it. */
const record = ({ page }: Visitor) =>
  page.evaluate(async () => {
    const canvas = document.createElement('canvas');
    const context = canvas.getContext('2d')!;
    const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
    // Listens before recording starts. As `start` gets no interval, all the data comes in one
    // event after `stop`.
    const recorded = new Promise<Blob>(resolve => recorder.addEventListener('dataavailable', ({ data }) => resolve(data)));
    recorder.start();
    for (let frame = 0; frame < 20; frame++) {
      context.fillStyle = `hsl(${frame * 18} 60% 50%)`;
      context.fillRect(0, 0, 300, 150);
      // One colour per painted frame, from hue 0 to 342, so that the canvas stream has changes to
      // record.
      await new Promise(requestAnimationFrame);
    }
    recorder.stop();
    // Plain numbers, because a Blob cannot be returned out of the page.
    return [...new Uint8Array(await (await recorded).arrayBuffer())];
  });

/** Plays the film again and again, and notes whatever stops it or begins it anew. */
const play = ({ page }: Visitor) =>
  page.locator('.attach-video[src]').evaluate(async (film: HTMLVideoElement) => {
    // Muted, a film may start without a gesture; looping, this short one does not end by itself.
    film.muted = film.loop = true;
    await film.play();
    globalThis.interruptions = [];
    for (const type of ['pause', 'emptied', 'abort', 'error']) film.addEventListener(type, () => interruptions.push(type));
  });

test('a film plays on for both while they write, read, answer and like it', async () => {
  const [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server, PHONE)];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  const open = ({ page }: Visitor, id: string) => page.evaluate(id => kelvo.ui!.openChatWithContact(id), id);
  await open(ana, await bo.online());
  await ana.page.setInputFiles('#file-input', {
    name: 'lac.webm',
    mimeType: 'video/webm',
    buffer: Buffer.from(await record(ana)),
  });
  await ana.page.click('#btn-send');
  await play(ana);
  await open(bo, await ana.online()); // her film is read while it plays
  await play(bo);

  const write = async (from: Visitor, to: Visitor, text: string) => {
    await from.page.fill('#composer-input', text);
    await from.page.keyboard.press('Enter');
    await to.page.locator('.msg', { hasText: text }).waitFor();
  };
  await write(ana, bo, 'Regarde la fin');
  await write(bo, ana, 'Oui');
  await bo.page.evaluate(() => {
    const { app, ui } = kelvo;
    const film = app.messagesOf(ui!.activeChatId!).find(({ attachment }) => attachment)!;
    return app.react(film.chatId, film.id, '❤️');
  });
  for (const { page } of [ana, bo]) {
    await page.locator('.msg:has(.attach-video) .reaction').waitFor();
    // Forces the messages to be drawn again, which must leave the playing element in its place.
    await page.evaluate(() => kelvo.ui!.chat!.renderMessages(true));
  }
  await write(ana, bo, 'Fin');
  for (const { page } of [ana, bo]) {
    const film = page.locator('.attach-video');
    // Both checks are needed: an element put in place of the old one would stand still without any
    // event noted, and one that stopped and went on would no longer be paused.
    expect(await film.evaluate((element: HTMLVideoElement) => element.paused)).toBe(false);
    expect(await page.evaluate(() => interruptions)).toEqual([]);
  }
});
