/*
 * Drives three real pages through calls that are answered while a network or a microphone is
 * missing, and checks who ends up connected, idle or heard. The three visitors are created once
 * and shared by all the tests, so each test relies on `afterEach` having brought everyone back
 * online and to the idle state. Signals are forced through the server by `byServer`, which patches
 * objects living in the page: it is lost on a reload and has to be applied again. The small
 * helpers below wait on the application's own call state rather than on what the screen says.
 */
import type { Page } from 'playwright';
import { afterEach, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, Visitor } from './support/visitor.ts';

/** Bo has two devices; Ana is his friend. */
let ana: Visitor;
let phone: Visitor;
let laptop: Visitor;
/**
 * `setOffline` leaves direct links alone: none of them carries signals here. And nobody looks after a link that does not connect, which
 * would hide what got lost.
 */
const byServer = async () => {
  kelvo.app.peers!.send = () => false;
  const calls = await kelvo.ui!.calls.charger();
  const { _scheduleWatchdog: watch } = calls;
  // A missing delay counts as 0 and is scheduled as usual; from 20 seconds on, nothing is
  // scheduled and the result is false. `watch.call` keeps `calls` as the receiver of the original
  // method.
  calls._scheduleWatchdog = (peerId, link, delay) => (delay ?? 0) < 20_000 && watch.call(calls, peerId, link, delay);
};

beforeAll(async () => {
  const arriving = [1, 2, 3].map(() => Visitor.arrive(browser, server));
  [ana, phone, laptop] = (await Promise.all(arriving)) as [Visitor, Visitor, Visitor];
  // The laptop does not sign up: it restores the phone's backup below, which makes it a second
  // device of the same account. The backup is exported after the introduction, from an account
  // that has already met Ana.
  await Promise.all([ana.signUp('Ana'), phone.signUp('Bo')]);
  await introduce(ana, phone);
  const backup = await phone.page.evaluate(async () => JSON.stringify(await kelvo.app.exportBackup('trois petits mots')));
  await laptop.page.click('[data-tab=restore]');
  const file = { name: 'a.kelvo.json', mimeType: 'application/json', buffer: Buffer.from(backup) };
  await laptop.page.setInputFiles('#restore-file', file);
  await laptop.page.fill('#restore-password', 'trois petits mots');
  await laptop.page.click('#form-restore [type=submit]');
  await laptop.online();
  await Promise.all([ana, phone, laptop].map(({ page }) => page.evaluate(byServer)));
});
afterEach(async () => {
  for (const one of [ana, phone, laptop]) {
    // The network returns before the hang-up, so that the others can be told of it. Idleness is
    // awaited after the loop, once everybody has had the chance to end the call.
    await comeBack(one);
    await one.page.evaluate(() => kelvo.ui!.calls.active && kelvo.ui!.calls.hangup());
  }
  await all('idle', ana, phone, laptop);
});

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));
const press = ({ page }: Visitor, name: string) => page.getByRole('button', { name, exact: true }).click();
const all = (state: string, ...people: Visitor[]) =>
  Promise.all(people.map(({ page }) => page.waitForFunction(state => kelvo.ui!.calls.state === state, state)));
const isHeard = (page: Page) =>
  page.waitForFunction(() => {
    const audio = document.querySelector<HTMLAudioElement>('.call-tile[data-peer] audio');
    // A playing position beyond 0.2 s shows that sound really runs, not merely that an element is
    // attached.
    return audio && !audio.paused && !audio.muted && audio.currentTime > 0.2;
  });
const hearEachOther = (...people: Visitor[]) => Promise.all(people.map(({ page }) => isHeard(page)));

async function call(from: Visitor, to: Visitor): Promise<void> {
  const id = await to.online();
  await from.page.evaluate(id => kelvo.ui!.calls.start(kelvo.app._ensureDmChat(id).id), id);
}

async function goOffline({ page }: Visitor): Promise<void> {
  await page.context().setOffline(true);
  // The current socket is dropped by hand too, so the test does not depend on when the page would
  // notice the loss.
  await page.evaluate(() => kelvo.app.net!._dropSocket(kelvo.app.net!.ws));
}
const comeBack = ({ page }: Visitor) => page.context().setOffline(false);

// Each row holds the end of the test's title and the step taken once the phone has been talking
// for three seconds.
test.each<[string, () => Promise<unknown>]>([
  ['comes back', () => comeBack(laptop)],
  ['has given up and comes back', () => press(laptop, 'Raccrocher').then(() => comeBack(laptop))],
  [
    'refuses too late, on a notification',
    async () => {
      await comeBack(laptop);
      const callId = await phone.page.evaluate(() => kelvo.ui!.calls.callId);
      // The refusal is posted from the phone's page with the id of the call that it is in, so it
      // bears on the running call.
      await phone.page.evaluate(callId => kelvo.app.net!.api('/api/call/decline', { method: 'POST', body: { callId } }), callId);
    },
  ],
])('a call that the phone took goes on when the laptop, which had answered without a network, %s', async (_, next) => {
  await call(ana, phone);
  await all('ringing', phone, laptop);
  // The laptop must be offline before it accepts: its answer then cannot leave, and the phone's is
  // the first to arrive.
  await goOffline(laptop);
  await press(laptop, 'Accepter');
  await press(phone, 'Accepter');
  await hearEachOther(ana, phone);
  const other = () =>
    ana.page.evaluate(() => {
      const links = [...kelvo.ui!.calls.impl!.peers.values()];
      // The fingerprint identifies the certificate of the other end. If the laptop took over the
      // call, Ana's list would change, even though her state might still read connected.
      return links.map(({ pc }) => /^a=fingerprint.*$/m.exec(pc.remoteDescription!.sdp)![0]);
    });
  const before = await other();
  await pause(3000);
  await next();
  await all('idle', laptop);
  // The laptop is idle by now; this leaves time for a late signal of its own to disturb the call
  // before the links are compared.
  await pause(2000);
  expect(await other()).toEqual(before);
  await all('connected', ana, phone);
});

test('who hangs up or closes the page while the microphone is still being asked for leaves nobody waiting and nothing ringing', async () => {
  await phone.page.evaluate(() => {
    // A promise that does not settle holds the phone between accepting and having a microphone.
    navigator.mediaDevices.getUserMedia = () => new Promise(() => {});
  });
  // The reload has to come last, as it wipes the replaced `getUserMedia` that the first round
  // needs as well.
  for (const end of [() => press(phone, 'Raccrocher'), () => phone.page.reload()]) {
    await call(ana, phone);
    await all('ringing', phone, laptop);
    await press(phone, 'Accepter');
    // Ana's side has to be past its invites, so that the ending is tried on an answered call and
    // not on a ringing one.
    await ana.page.waitForFunction(() => !kelvo.ui!.calls.impl!.pendingInvites.size);
    await end();
    await all('idle', ana, laptop);
  }
  await phone.online();
  await phone.page.evaluate(byServer);
});

test.each([
  ['greater', 1],
  ['smaller', -1],
])('who answers while the network is away for a moment is heard once it is back; the %s id', async (_, order) => {
  // Ids differ from run to run, so the roles are chosen to fit the row. With order 1 the callee
  // has the greater id: if the phone's is greater, Ana calls it; if not, the phone calls Ana. With
  // -1 it is the other way round.
  const isAfter = (await phone.online()) > (await ana.online()) ? 1 : -1;
  const [caller, callee] = isAfter === order ? [ana, phone] : [phone, ana];
  await call(caller, callee);
  await all('ringing', callee);
  await goOffline(callee);
  await press(callee, 'Accepter');
  await pause(3000);
  await comeBack(callee);
  await hearEachOther(caller, callee);
});
