/*
 * Times calls in a Chromium of its own, whose microphone plays a generated tone: calls between
 * two, a call whose network is cut, and a video call of four next to a mesh of plain connections.
 * `arrive` prepares signed-up pages with scripts that watch screen and connections, and the
 * figures rest on the globals these provide. Watches are started before the click that they time,
 * because a sound or picture could come before a later one. The three groups run one after
 * another, so that none burdens the machine while another is measured.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright';
import { launchOptions } from '../support/browser.ts';
import { Road } from '../support/road.ts';
import type { TestServer } from '../support/server.ts';
import { introduce, Visitor } from '../support/visitor.ts';
import { type Figure, under } from './figure.ts';
import { watchLines } from './lines.ts';
import { joinTime, openMesh } from './mesh.ts';
import { middle, watchScreen } from './screens.ts';

/**
 * Counted for each kind, sound and video, without the first call that warms things up.
 */
const CALLS = 5;
const JOININGS = 3;
/**
 * The label of the figure says 5 s in plain text and has to change along with this.
 */
const CUT = 5000;
const TALK = 5000;
const MOMENTS = 5;
const MOMENT = 2000;

/** Calls between real browsers, each with a microphone that never falls silent, and beside them connections without an application. */
export async function benchCalls(server: TestServer): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'kelva-tone-'));
  const tone = join(folder, 'tone.wav');
  await writeFile(tone, wave());
  const args = [...launchOptions.args!, `--use-file-for-fake-audio-capture=${tone}`];
  const browser = await chromium.launch({ ...launchOptions, args });
  try {
    return [
      ...(await pairFigures(browser, server)),
      ...(await cutFigures(browser, server)),
      ...(await groupFigures(browser, server)),
    ];
  } finally {
    await browser.close();
    await rm(folder, { recursive: true });
  }
}

/** A second of a changing tone: a steady one is taken for noise. */
function wave(): Buffer {
  const rate = 48_000;
  // A header of 44 bytes, then one channel of 16-bit samples: 96,044 bytes for the second. The
  // size written after RIFF leaves out the first 8 of them.
  const file = Buffer.alloc(44 + 2 * rate);
  file.write('RIFF', 0);
  file.writeUInt32LE(36 + 2 * rate, 4);
  file.write('WAVEfmt ', 8);
  // Five little-endian words, two of which hold a pair of 16-bit fields. 0x00010001 is format 1
  // (PCM) and one channel; 0x00100002 is 2 bytes per sample frame and 16 bits per sample. The word
  // between them, 2 * rate, is the bytes per second.
  for (const [at, value] of [16, 0x00010001, rate, 2 * rate, 0x00100002].entries()) file.writeUInt32LE(value, 16 + 4 * at);
  file.write('data', 36);
  file.writeUInt32LE(2 * rate, 40);
  for (let at = 0; at < rate; at++) {
    const pitch = 300 + 200 * Math.sin((2 * Math.PI * 4 * at) / rate);
    // The peak of 12,000 stays well within a signed 16-bit number, so the write cannot go out of
    // range.
    file.writeInt16LE(Math.round(12_000 * Math.sin((2 * Math.PI * pitch * at) / rate)), 44 + 2 * at);
  }
  return file;
}

async function arrive(browser: Browser, server: TestServer, names: string[], road?: Road): Promise<Page[]> {
  const people = await Promise.all(names.map(() => Visitor.arrive(browser, server)));
  for (const { page } of people) {
    // Init scripts take effect from the next document on, which is why a load has to follow before
    // anyone signs up.
    await page.addInitScript(watchScreen);
    await page.addInitScript(watchLines);
    await (road ? road.lead(page) : page.reload());
  }
  await Promise.all(people.map((person, at) => person.signUp(names[at]!)));
  // Everybody is introduced to the first person, who is therefore the one to call and to create
  // the group.
  for (const other of people.slice(1)) await introduce(people[0]!, other);
  return people.map(({ page }) => page);
}

const press = async (page: Page, name: string) => {
  await page.getByRole('button', { name, exact: true }).click();
  return page.evaluate(() => pressed);
};
const hangUp = async (...pages: Page[]) => {
  await pages[0]!.evaluate(() => kelvo.ui!.calls.hangup()); // the bars of a video call hide by themselves
  await Promise.all(pages.map(page => page.waitForFunction(() => kelvo.ui!.calls.state === 'idle')));
};
const openFriend = async (page: Page, friend: Page) =>
  page.evaluate(id => kelvo.ui!.openChatWithContact(id), await friend.evaluate(() => kelvo.app.me!.id));

async function pairFigures(browser: Browser, server: TestServer): Promise<Figure[]> {
  const [ana, noe] = (await arrive(browser, server, ['Ana', 'Noé'])) as [Page, Page];
  await openFriend(ana, noe);
  const [rings, sounds, callersPictures, calleesPictures]: number[][] = [[], [], [], []];
  // Eleven turns: 0 warms up and is not counted, 1 to 5 are sound calls, 6 to 10 are video calls.
  for (let turn = 0; turn <= 2 * CALLS; turn++) {
    const isVideo = turn > CALLS;
    const ring = noe.evaluate(async () => performance.timeOrigin + (await shown('.call-root:not(.hidden) button', 'Accepter')));
    await ana.click(isVideo ? '#btn-video' : '#btn-call');
    const called = await ana.evaluate(() => pressed);
    const rang = (await ring) - called;
    await noe.waitForTimeout(1000); // nobody answers at once
    const [there, here] = [ana, noe].map(page => page.evaluate(() => heard(1)));
    const pictures = isVideo ? [ana, noe].map(page => page.evaluate(() => viewed(1))) : [];
    const accepted = await press(noe, 'Accepter');
    // The call counts as heard when the slower of the two sides has sound.
    const sound = Math.max(await there!, await here!) - accepted;
    const [atCaller, atCallee] = await Promise.all(pictures);
    await hangUp(ana, noe);
    if (!turn) continue; // the code of calls comes with the first one
    rings!.push(rang);
    if (!isVideo) sounds!.push(sound);
    else {
      // Crossed on purpose: what appears on the callee's screen is the caller's picture, and the
      // other way round.
      callersPictures!.push(atCallee! - accepted);
      calleesPictures!.push(atCaller! - accepted);
    }
  }
  await Promise.all([ana, noe].map(page => page.context().close()));
  return [
    middle('from the call button to the ring screen of the other', rings!, 500),
    middle('from “Accepter” to the first sound on both sides', sounds!, 400),
    middle('to the picture of the caller', callersPictures!, 800),
    middle('to that of the one who answers', calleesPictures!, 2000),
  ];
}

/** Between two who reach each other by a road that can be cut. */
async function cutFigures(browser: Browser, server: TestServer): Promise<Figure[]> {
  const road = new Road();
  try {
    const [ana, noe] = (await arrive(browser, server, ['Ana', 'Noé'], road)) as [Page, Page];
    await openFriend(ana, noe);
    await ana.click('#btn-call');
    await press(noe, 'Accepter');
    await Promise.all([ana, noe].map(page => page.evaluate(() => heard(1))));
    await ana.waitForTimeout(2000);
    // Resolves with the moment at which each page received newer sound than it had when asked. It
    // compares RTP timestamps, as a connection may look alive while nothing arrives.
    const again = () =>
      Promise.all(
        [ana, noe].map(page =>
          page.evaluate(async () => {
            const last = () =>
              Math.max(
                ...lines
                  .flatMap(line => line.getReceivers())
                  .flatMap(one => one.getSynchronizationSources())
                  .map(s => s.rtpTimestamp),
              );
            const before = last();
            while (last() === before) await new Promise(resolve => setTimeout(resolve, 5));
            return performance.timeOrigin + performance.now();
          }),
        ),
      );
    road.isCut = true;
    await ana.waitForTimeout(CUT);
    // Asked while the road is still cut, so that the last sound before the cut is what the new one
    // is compared with.
    const back = again();
    await ana.waitForTimeout(100); // both are waiting
    road.isCut = false;
    const end = Date.now();
    // The slower side counts. Page and test run on the same machine, so their clocks can be
    // compared.
    const pause = Math.max(...(await back)) - end;
    await ana.waitForTimeout(3000);
    road.loseOldPorts();
    const lost = Date.now();
    // Packets already under way would pass for new sound. The clock was started before this wait,
    // so the figure includes these 500 ms.
    await ana.waitForTimeout(500); // what was on its way has come
    const detour = Math.max(...(await again())) - lost;
    await Promise.all([ana, noe].map(page => page.context().close()));
    return [
      under('sound again after a cut of 5 s, from its end', pause, 500),
      under('sound again when the old path is gone for good', detour, 15_000),
    ];
  } finally {
    await road.close();
  }
}

/** A video call of four, and the same without an application: tracks, limits and sizes are those of the call. The shortest times count. */
async function groupFigures(browser: Browser, server: TestServer): Promise<Figure[]> {
  const pages = await arrive(browser, server, ['Ana', 'Bo', 'Cléo', 'Dan']);
  const [ana, ...others] = pages as [Page, ...Page[]];
  const ids = await Promise.all(others.map(page => page.evaluate(() => kelvo.app.me!.id)));
  const group = await ana.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Club', memberIds }).id, ids);
  // The call must not start before the others know the group.
  await Promise.all(others.map(page => page.waitForFunction(id => kelvo.app.chats.has(id), group)));
  await ana.evaluate(id => kelvo.ui!.openChat(id), group);
  const times: number[] = [];
  for (let turn = 0; turn < JOININGS; turn++) {
    // Hanging up comes before each turn but the first, so the last call stays open for the
    // measurements that follow the loop. Each page leaves by itself, since one person's leaving
    // need not end a call of four.
    if (turn) await Promise.all(pages.map(page => hangUp(page)));
    times.push(await joinCall(pages));
  }
  await ana.waitForTimeout(3000);
  // What the call really sends is handed to the bare connections, so that both carry the same
  // load.
  const large = await ana.evaluate(pictureSent);
  const longest = Math.max(...(await Promise.all(pages.map(page => page.evaluate(longestTask, TALK)))));

  // Twelve large pictures are more than a machine can send: its processors would be measured while the browser looks for a size that it can
  await Promise.all(pages.map(page => hangUp(page)));
  // Has to happen between two calls, as the camera is opened anew when joining.
  await Promise.all(pages.map(page => page.evaluate(useSmallCamera)));
  await joinCall(pages);
  await ana.waitForTimeout(3000);
  const small = await ana.evaluate(pictureSent);
  const work = await workTime(browser, ana);
  // The work of all browser processes is summed, so these pages must be gone before the bare
  // connections are measured.
  await Promise.all(pages.map(page => page.context().close()));

  const bareTimes: number[] = [];
  for (let turn = 0; turn < JOININGS; turn++) {
    const mesh = await openMesh(browser, server.url, pages.length, large);
    bareTimes.push(await joinTime(mesh));
    await mesh[0]!.context().close();
  }
  const mesh = await openMesh(browser, server.url, pages.length, small);
  await joinTime(mesh);
  // The same settling time as the application had before its own measurement.
  await mesh[0]!.waitForTimeout(3000);
  const bareWork = await workTime(browser, mesh[0]!);
  await mesh[0]!.context().close();
  // Passes if the value is at most `goal` times the bare one: 900 ms against 600 ms is 1.50 times
  // and just meets a goal of 1.5.
  const ratio = (label: string, value: number, bare: number, goal: number, unit: string): Figure => ({
    label,
    value: `${value.toFixed()} ${unit}, ${(value / bare).toFixed(2)} times that of bare connections`,
    goal: `${goal} times`,
    ok: value <= goal * bare,
  });
  return [
    ratio(
      'video call of four, from the last answer until all hear and see all',
      Math.min(...times),
      Math.min(...bareTimes),
      1.5,
      'ms',
    ),
    ratio('processor time of that call', work, bareWork, 1.25, '% of a core'),
    under('longest task of its pages', longest, 50, longest ? `${longest.toFixed()} ms` : 'under 50 ms'),
  ];
}

/** The first one calls, and the others answer; resolves with the time from the last answer until all hear and see all. */
async function joinCall([caller, ...others]: Page[]): Promise<number> {
  const pages = [caller!, ...others];
  await caller!.click('#btn-video');
  for (const page of others.slice(0, -1)) await press(page, 'Accepter');
  // Everyone but the last person has to hear and see the two others first, or their connecting
  // would be counted in the time of the last answer.
  await Promise.all(pages.slice(0, -1).map(page => page.evaluate(() => Promise.all([heard(2), viewed(2)]))));
  // Started before the last answer; each page waits for three sounds and three pictures, and the
  // slowest gives the result.
  const all = pages.map(page => page.evaluate(async () => Math.max(await heard(3), await viewed(3))));
  const accepted = await press(others.at(-1)!, 'Accepter');
  return Math.max(...(await Promise.all(all))) - accepted;
}

function pictureSent() {
  // Takes the newest connection, as those of earlier calls may still be in the list.
  const [picture] = lines
    .at(-1)!
    .getSenders()
    .filter(({ track }) => track?.kind === 'video');
  const { width, height, frameRate } = picture!.track!.getSettings();
  const { clientWidth, clientHeight } = document.querySelector('.call-tile video')!;
  const { maxBitrate } = picture!.getParameters().encodings[0]!;
  return { width, height, frameRate, maxBitrate, shown: [clientWidth, clientHeight] as const };
}

function useSmallCamera(): void {
  const { mediaDevices } = navigator;
  // Bound because the native method refuses to run without its own receiver.
  const open = mediaDevices.getUserMedia.bind(mediaDevices);
  // A request without video stays without it; one with video loses its other wishes in favour of
  // the small size.
  mediaDevices.getUserMedia = wanted => open({ ...wanted, video: wanted?.video && { width: 320, height: 180 } });
}

function longestTask(time: number): Promise<number> {
  return new Promise(resolve => {
    // The browser reports a long task only above 50 ms, so a result of 0 means that there was
    // none, not that nothing ran.
    let longest = 0;
    const tasks = new PerformanceObserver(list => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    tasks.observe({ type: 'longtask' });
    setTimeout(() => resolve(longest), time);
  });
}

/** What all processes of the browser take, in per cent of a core: the least of several moments, as others may use the machine. */
async function workTime(browser: Browser, page: Page): Promise<number> {
  const session = await browser.newBrowserCDPSession();
  const used = async () => {
    const { processInfo } = await session.send('SystemInfo.getProcessInfo');
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
  };
  const shares: number[] = [];
  for (let moment = 0; moment < MOMENTS; moment++) {
    const [before, begin] = [await used(), performance.now()];
    await page.waitForTimeout(MOMENT);
    // Processor time is in seconds and the clock in milliseconds, hence 100,000: 2 s of work
    // within 2000 ms is 100 %. Several cores together can exceed that.
    shares.push((100_000 * ((await used()) - before)) / (performance.now() - begin));
  }
  await session.detach();
  return Math.min(...shares);
}
