/*
 * Plays calls between a wide window and a phone, from ringing to hanging up, through lost
 * connections, closed pages and a removed device. The tests share both visitors and run in order:
 * each relies on the conversation that Ana has open and on the previous call being over. The
 * helpers wait on the state of the page instead of on fixed times. The last test closes a page and
 * kills the server, so nothing can follow it.
 */
import type { Browser, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { openBrowser } from './support/browser.ts';
import { Road } from './support/road.ts';
import { TestServer } from './support/server.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let server: TestServer;
let browser: Browser;
let ana: Visitor;
let bo: Visitor;
const road = new Road();
/** The beeps of the two pretended microphones are one another's echo, which the browser takes away. */
const EXPECTED = /micro silencieux confirmé|envoi direct sans accusé/;
/**
 * Nothing here empties the two lists, so a complaint from one test also fails the later tests that
 * look at them.
 */
const complaints = () => [...ana.complaints, ...bo.complaints].filter(text => !EXPECTED.test(text));
beforeAll(async () => {
  server = await TestServer.start();
  browser = await openBrowser();
  ana = await Visitor.arrive(browser, server, { viewport: { width: 1280, height: 800 }, colorScheme: 'light' });
  bo = await Visitor.arrive(browser, server, { ...PHONE, colorScheme: 'dark' });
  for (const { page } of [ana, bo]) await road.lead(page);
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  // Ana's call button stands in this conversation. Bo stays at his list, which the first test
  // relies on.
  await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await bo.online());
});
// The question marks cover a start that failed before the browser or the server was there.
afterAll(async () => {
  await browser?.close();
  await road.close();
  await server?.stop();
});

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const connected = (page: Page) => page.waitForFunction(() => kelvo.ui!.calls.state === 'connected');
/**
 * Also true when no call has begun, so wait for the ringing or the connection first.
 */
const over = (page: Page) => page.waitForFunction(() => !document.body.classList.contains('in-call'));
/**
 * Takes pictures of both pages, and only when `SHOTS` names a folder for them.
 */
const shot = async (name: string) => {
  if (!process.env.SHOTS) return;
  await ana.page.screenshot({ path: `${process.env.SHOTS}/${name}-wide.png` });
  await bo.page.screenshot({ path: `${process.env.SHOTS}/${name}-phone.png` });
};
/** Whether what the other one sends is played: the sound's clock runs. */
const isHeard = (page: Page) =>
  page.waitForFunction(() => {
    // A clock that has moved past 0.2 s shows that sound really plays; an element that is merely
    // not paused may still be waiting for it.
    const audio = document.querySelector<HTMLAudioElement>('.call-tile[data-peer] audio');
    return audio && !audio.paused && !audio.muted && audio.currentTime > 0.2;
  });
const isSeen = (page: Page) =>
  page.waitForFunction(() => {
    const video = document.querySelector<HTMLVideoElement>('.call-tile[data-peer] video');
    // A video without a picture has a width of 0, and one whose tile counts as sound only is not
    // seen either.
    return video && video.videoWidth > 16 && video.currentTime > 0.1 && !video.closest('.is-audio-only');
  });

test('two people call, hear each other, switch the camera on, write meanwhile and hang up', async () => {
  await ana.page.click('#btn-call');
  await shot('1-ring');
  await button(bo.page, 'Accepter').tap();
  await Promise.all([ana, bo].map(({ page }) => connected(page)));
  await Promise.all([ana, bo].map(({ page }) => isHeard(page)));
  await shot('2-audio');

  await button(ana.page, 'Caméra').click();
  await isSeen(bo.page);
  await shot('3-camera');
  // The same button switches the camera off again.
  await button(ana.page, 'Caméra').click();
  await bo.page.locator('.call-tile[data-peer].is-audio-only').waitFor(); // not a black picture

  await button(bo.page, 'Écrire').tap(); // with the list in front: the conversation comes
  await bo.page.locator('#chat-name', { hasText: 'Ana' }).waitFor();
  // Back from the conversation to the call, where the button for hanging up is.
  await bo.page.tap('#call-notice');

  await button(bo.page, 'Raccrocher').tap();
  await Promise.all([ana, bo].map(({ page }) => over(page)));
  for (const { page } of [ana, bo]) {
    // Messages that are no call, or a call without an outcome, add nothing to the list. One call
    // must leave exactly one entry on each side, hence `['ended']` and not two of them.
    const entries = () => page.evaluate(() => [...kelvo.app.messages.values()].flat().flatMap(({ call }) => call?.outcome ?? []));
    await expect.poll(entries).toEqual(['ended']);
  }
  await shot('4-over');
  expect(complaints()).toEqual([]);
});

test('a screen is shared in place of the camera, and the call folds away to write', async () => {
  await bo.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await ana.online());
  // Not awaited here: it has to watch from before the call begins. From then on it notes, frame by
  // frame, where Bo's own picture stands, until the inviting view goes away. The set keeps each
  // place once, so a picture that never moved or changed its size leaves a single entry.
  const mirror = bo.page.evaluate(async () => {
    const places = new Set<string>();
    const frame = () => new Promise(requestAnimationFrame);
    const own = () => document.querySelector('.is-inviting-video .is-self')?.getBoundingClientRect();
    while (!own()) await frame();
    for (let box = own(); box; box = own()) {
      places.add([box.x, box.y, box.width, box.height].join(' '));
      await frame();
    }
    return [...places];
  });
  await bo.page.tap('#btn-video');
  await button(ana.page, 'Accepter').click();
  await Promise.all([ana, bo].map(({ page }) => isSeen(page)));
  expect(await mirror).toEqual(['0 0 390 844']); // also while the one who has answered is being connected
  await ana.page.locator('.call-tile.is-self.is-pip').click();
  await ana.page.locator('.call-tile.is-self:not(.is-pip)').waitFor();
  expect(await ana.page.locator('#call-root.controls-hidden').count()).toBe(1); // a swap moves no bars
  const widthAt = (page: Page) =>
    page.evaluate(() => document.querySelector<HTMLVideoElement>('.call-tile[data-peer] video')!.videoWidth);
  // The width of the received picture tells the screen from the camera, so it is noted before the
  // switch.
  const camera = await widthAt(bo.page);
  const share = ana.page.locator('.call-btn[title="Partager l’écran"]'); // the bars of a video call hide by themselves
  await share.dispatchEvent('click');
  await expect.poll(() => widthAt(bo.page)).not.toBe(camera);
  await shot('5-screen');
  await share.dispatchEvent('click');
  await isSeen(bo.page);

  await button(bo.page, 'Écrire').tap();
  await bo.page.fill('#composer-input', 'je t’entends');
  await bo.page.keyboard.press('Enter');
  await shot('6-writing');
  const unread = () => ana.page.evaluate(() => [...kelvo.app.chats.values()].map(({ unread }) => unread));
  // Ana's conversation is open behind the call, yet the message counts as unread until the call is
  // over; then the count falls to 0 by itself.
  await expect.poll(unread).toEqual([1]);
  // Writing must not have stopped the sound.
  await isHeard(bo.page);
  await bo.page.tap('#call-notice');
  await button(bo.page, 'Raccrocher').tap();
  await Promise.all([ana, bo].map(({ page }) => over(page)));
  await expect.poll(unread).toEqual([0]);
  expect(complaints()).toEqual([]);
});

test('a call rings in front of an open dialog and is answered by a message; a page that closes hangs up', async () => {
  await bo.page.evaluate(() => kelvo.ui!.openAddContact(''));
  await bo.page.locator('.dialog-form').waitFor();
  await ana.page.click('#btn-call');
  await button(bo.page, 'Répondre par un message').tap();
  await shot('7-reply');
  await bo.page.locator('.sheet-item', { hasText: 'Je te rappelle.' }).tap();
  await Promise.all([ana, bo].map(({ page }) => over(page)));
  await ana.page.locator('#messages .bubble__texte', { hasText: 'Je te rappelle.' }).waitFor();

  await ana.page.click('#btn-call');
  await button(bo.page, 'Accepter').tap();
  await Promise.all([ana, bo].map(({ page }) => isHeard(page)));
  // Bo's page goes away in the middle of the call without hanging up, and Ana's must still end.
  await bo.page.reload();
  await over(ana.page);
  // Bo has to be back before he can ring. The call that follows shows that the broken one left
  // nothing in the way.
  await bo.online();
  await ana.page.click('#btn-call');
  await button(bo.page, 'Accepter').tap();
  await Promise.all([ana, bo].map(({ page }) => isHeard(page)));
  await button(ana.page, 'Raccrocher').click();
  await over(bo.page);

  await ana.page.click('#btn-call');
  await button(bo.page, 'Accepter').waitFor();
  await bo.page.evaluate(() => clearTimeout((kelvo.ui!.calls as any).timeoutId)); // it would stop ringing by itself
  // The goodbyes must exist before encryption is blocked below, since the closing page can then
  // only send what was prepared earlier.
  await ana.page.waitForFunction(() => (kelvo.ui!.calls as any)._goodbyes.size);
  // Nothing that a closing page has to wait for still happens
  await ana.page.evaluate(() => {
    // A promise that never settles stands for work that a closing page does not live to finish.
    // The reload brings the real function back.
    SubtleCrypto.prototype.encrypt = () => new Promise(() => {});
  });
  await ana.page.reload();
  await over(bo.page);
  await ana.online();
  // The reload closed Ana's conversation; the next tests call from it.
  await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await bo.online());
});

test('a tunnel is a pause; when the way is gone for good, another one is found', async () => {
  await ana.page.click('#btn-call');
  await button(bo.page, 'Accepter').tap();
  await Promise.all([ana, bo].map(({ page }) => isHeard(page)));
  // `every` also holds for an empty map, so this says something only while the call has links.
  const linkIs = (state: string) =>
    ana.page.waitForFunction(state => [...(kelvo.ui!.calls as any).peers.values()].every(link => link.state === state), state);
  // A short cut: once the road is open again, the link must recover.
  road.isCut = true;
  await linkIs('reconnecting');
  road.isCut = false;
  await linkIs('connected');

  const before = Date.now();
  // Unlike the cut, this is not taken back: the link can return only by another way.
  road.loseOldPorts();
  await linkIs('reconnecting');
  await shot('8-lost');
  await linkIs('connected');
  if (process.env.SHOTS) console.log('sound again after', Date.now() - before);
  await button(ana.page, 'Raccrocher').click();
  await Promise.all([ana, bo].map(({ page }) => over(page)));
});

test('a phone that is removed during its call neither hears nor says anything more', async () => {
  await ana.page.click('#btn-call');
  await button(bo.page, 'Accepter').tap();
  await Promise.all([ana, bo].map(({ page }) => connected(page)));
  // As another device of the account does it
  await bo.page.evaluate(async () => {
    const { app } = kelvo;
    // Bo's own login gives the token, and the request names the device he is calling from. Ana's
    // call must end as well, though nothing was done on her page.
    const token = await app.login();
    await app._net().api('/api/me/devices/remove', { method: 'POST', body: { deviceId: app.device!.id }, token });
  });
  await Promise.all([ana, bo].map(({ page }) => over(page)));
});

test('who calls without a network is not told that the other one is being notified', async () => {
  // Read now, because a closed page can no longer be asked.
  const boId = await bo.page.evaluate(() => kelvo.app.me!.id);
  await bo.page.close();
  await server.kill();
  // A call that begins before the direct link has noticed goes over it
  await ana.page.waitForFunction(id => kelvo.app.status === 'offline' && !kelvo.app.peers?.isConnected(id), boId);
  await ana.page.click('#btn-call');
  await ana.page.locator('.toast', { hasText: 'Serveur injoignable' }).waitFor();
  // `count` does not wait, so it is asked only once the toast shows that the call has been dealt
  // with.
  expect(await ana.page.getByText('reçoit une notification').count()).toBe(0);
});
