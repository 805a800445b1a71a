/*
 * Plays random calls between real browser pages and checks after each that nothing of it is left.
 * `watch` puts `watchHoldings` into a page, which records the streams, connections and timers it
 * opens; `soak` then draws a caller and a timetable of actions from a seeded generator and carries
 * them out. When all have hung up, `nothingIsLeft` polls the records of every page until they are
 * empty, and `reachEverybody` proves that a message and a new call still get through. A failure is
 * thrown with the story of the round and the call log of each page.
 */
import { type Browser, chromium, type Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { launchOptions } from './support/browser.ts';
import { TestServer } from './support/server.ts';
import { introduce, linkDevice, Visitor } from './support/visitor.ts';

// Calls in a row, in which devices answer, decline, mute, hang up, load anew and lose the server at random moments. After each one every
// device holds nothing of it, rings, and gets what is written. The everyday run is short; for a long one, of two people and of four:
// CALLS=200,50 SEED=7 npx vitest run --project journeys tests/random-calls.test.ts
const [PAIR_CALLS, GROUP_CALLS] = (process.env.CALLS ?? '4,0').split(',').map(Number) as [number, number];
/**
 * The same seed draws the same callers, actions and times; how the pages interleave still depends
 * on the machine.
 */
const SEED = Number(process.env.SEED ?? 1);
/** Within this many milliseconds of the first ring everything happens. */
const MOMENTS = 3000;

let server: TestServer;
let browser: Browser;
beforeAll(async () => {
  server = await TestServer.start();
  // Eight cameras at full speed would leave the machine no time for anything else
  const args = [...launchOptions.args!, '--use-fake-device-for-media-stream=fps=5'];
  browser = await chromium.launch({ ...launchOptions, args });
});
afterAll(async () => {
  // Either may be unset if `beforeAll` failed halfway.
  await browser?.close();
  await server?.stop();
});

interface Device {
  name: string;
  page: Page;
}

/** Notes what the page opens, to see afterwards what is left of it. */
function watchHoldings(): void {
  // This function is sent to the page as source, so it can use nothing from this module. It runs
  // before the page's own scripts, which therefore meet the wrapped functions from the start.
  const streams: MediaStream[] = [];
  // Weak references, because a strong one would itself keep a dropped connection alive and make it
  // look like a leak.
  const connections: WeakRef<RTCPeerConnection>[] = [];
  const timers = new Map<unknown, string>();
  const { mediaDevices } = navigator;
  mediaDevices.getUserMedia = async wanted => {
    const stream = await MediaDevices.prototype.getUserMedia.call(mediaDevices, wanted);
    streams.push(stream);
    return stream;
  };
  globalThis.RTCPeerConnection = new Proxy(RTCPeerConnection, {
    construct(target, given) {
      const connection = Reflect.construct(target, given);
      connections.push(new WeakRef(connection));
      return connection;
    },
  });
  for (const [set, clear] of [
    ['setTimeout', 'clearTimeout'],
    ['setInterval', 'clearInterval'],
  ] as const) {
    const [begin, end] = [globalThis[set], globalThis[clear]] as [any, any];
    const isOnce = set === 'setTimeout';
    Object.assign(globalThis, {
      [set](run: () => unknown, ms: number, ...given: unknown[]) {
        const timer = begin(
          isOnce
            ? () => {
                timers.delete(timer);
                run();
              }
            : run,
          ms,
          ...given,
        );
        // The first line of the stack is the error's name and the second this wrapper, so the
        // third is whoever set the timer.
        const [by = ''] = new Error().stack!.split('\n').slice(2);
        // Short ones end by themselves
        if (/\/(call|devices)-[^/]*\.js/.test(by) && (ms >= 2000 || !isOnce)) timers.set(timer, `${set} ${ms}${by}`);
        return timer;
      },
      [clear](timer: unknown) {
        // Timeouts and intervals share one pool of ids in a browser, so one map serves both pairs.
        timers.delete(timer);
        end(timer);
      },
    });
  }
  Object.assign(globalThis, {
    holdings() {
      const calls = kelvo.ui!.calls as any;
      const { state, ringTimer, vibrateTimer, wakeLock, peers, _preOffres, _cameraEnCours } = calls;
      const live = streams.flatMap(stream => stream.getTracks()).filter(({ readyState }) => readyState === 'live');
      // A connection without transceivers carries no sound or picture, as when it has data
      // channels alone, and does not count.
      const media = connections.flatMap(one => one.deref() ?? []).filter(one => one.getTransceivers().length);
      // Each entry is either false or words for the failure message, so an idle page yields an
      // empty list.
      return [
        state !== 'idle' && state,
        ...live.map(({ kind }) => `${kind} is captured`),
        ...media.map(({ connectionState }) => `a connection is ${connectionState}`),
        (peers.size || _preOffres.size) && 'a link',
        (ringTimer || vibrateTimer) && 'it rings',
        wakeLock && 'the screen stays on',
        _cameraEnCours && 'a camera is being opened',
        document.body.classList.contains('in-call') && 'the call screen',
        ...timers.values(),
      ].filter(Boolean);
    },
  });
}

/** Runs in a page that may be loading, or be loaded anew at this moment. */
const perhaps = (page: Page, work: () => unknown) =>
  page.evaluate(work).catch(error => {
    // A reload may destroy the context under the call, or the page may not have `kelvo` or its
    // parts yet. Any other error is a real one.
    if (!/context was destroyed|kelvo|undefined|navigat/i.test(String(error))) throw error;
  });

async function soak(devices: Device[], count: number, chatOn: (page: Page) => Promise<string>): Promise<void> {
  let state = SEED;
  const random = () => {
    // A linear congruential generator on 32 bits; `>>> 0` keeps the state unsigned, so the result
    // lies in [0, 1). Seed 1 gives 1,015,568,748, or about 0.236, which picks the first of two
    // devices.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
  const ready = async ({ page }: Device) => {
    // A round may have reloaded this page or cut its line, so it has to be up and online again
    // before anything is asked of it.
    await page.waitForFunction(() => globalThis.kelvo?.ui && kelvo.app.status === 'online');
    await page.evaluate(() => kelvo.ui!.calls.charger());
    await page.waitForFunction(() => !(kelvo.ui!.calls as any)._placing); // nobody can hang up before that
  };
  const act: Record<string, (device: Device) => Promise<unknown>> = {
    // `void` keeps `evaluate` from waiting for the promise: answering may take long, and other
    // actions are to fall into that time.
    answer: ({ page }) => perhaps(page, () => void kelvo.ui!.calls.accept()),
    decline: ({ page }) => perhaps(page, () => kelvo.ui!.calls.state === 'ringing' && void kelvo.ui!.calls.reject()),
    'hang up': ({ page }) => perhaps(page, () => void kelvo.ui!.calls.hangup()),
    mute: ({ page }) => perhaps(page, () => kelvo.ui!.calls.active && (kelvo.ui!.calls as any).toggleMute()),
    'use the camera': ({ page }) => perhaps(page, () => kelvo.ui!.calls.active && void (kelvo.ui!.calls as any).toggleCamera()),
    'load anew': ({ page }) => page.reload().catch(() => {}), // another reload took its place
    'lose the server': async ({ page }) => {
      await page.context().setOffline(true);
      // Offline comes first, so that a dropped socket cannot be replaced before the 1.5 seconds
      // are over.
      await perhaps(page, () => kelvo.app.net!._dropSocket(kelvo.app.net!.ws));
      await new Promise(resolve => setTimeout(resolve, 1500));
      await page.context().setOffline(false);
    },
  };
  // Repeats are weights: four draws in six answer. The caller draws from the last two alone,
  // having nothing to answer.
  const usual = ['answer', 'answer', 'answer', 'answer', 'mute', 'use the camera'];
  const rare = ['decline', 'hang up', 'hang up', 'load anew', 'lose the server'];
  const call = async ({ page }: Device, video: boolean) => {
    const chatId = await chatOn(page);
    await page.evaluate(([chatId, video]) => void kelvo.ui!.calls.start(chatId, video), [chatId, video] as const);
  };

  const nothingIsLeft = () =>
    expect
      .poll(async () => {
        // A page may have so many connections only, and what nobody frees counts. `gc()` in the page now and then spares a free one
        await Promise.all(devices.map(({ page }) => page.requestGC()));
        const held = await Promise.all(devices.map(({ page }) => page.evaluate(() => (globalThis as any).holdings())));
        return held.flatMap((one, at) => one.map((what: string) => `${devices[at]!.name}: ${what}`));
      })
      .toEqual([]);

  /** What one device writes and whom it calls reaches all the others. */
  async function reachEverybody(device: Device, text: string): Promise<void> {
    const chatId = await chatOn(device.page);
    await device.page.evaluate(([chatId, text]) => void kelvo.app.sendText(chatId, text), [chatId, text] as const);
    await call(device, false);
    const self = await device.page.evaluate(() => kelvo.app.me!.id);
    await Promise.all(
      devices.map(async ({ page }) => {
        const chatId = await chatOn(page);
        const has = ([id, text]: readonly [string, string]) =>
          kelvo.app.openChat(id).then(all => all.some(one => one.text === text));
        await expect.poll(() => page.evaluate(has, [chatId, text] as const)).toBe(true);
        // Pages of the account that calls are let through without ringing; all others have to
        // ring.
        await page.waitForFunction(self => kelvo.app.me!.id === self || kelvo.ui!.calls.state === 'ringing', self);
      }),
    );
    // Ends this call too, since `nothingIsLeft` is checked once more afterwards.
    await act['hang up']!(device);
  }

  for (let n = 1; n <= count; n++) {
    // Both may be the same device.
    const [caller, second] = [pick(devices), pick(devices)];
    const video = random() < 0.3;
    // Everything is drawn before the call starts, so timing in the pages cannot change the
    // sequence. Each device gets one usual action and, half the time, a rare one. Sorting only
    // serves the story, as each action waits for its own moment.
    const moments = devices
      .flatMap(device => [
        { device, what: device === caller ? pick(usual.slice(4)) : pick(usual), at: random() * MOMENTS },
        ...(random() < 0.5 ? [{ device, what: pick(rare), at: random() * MOMENTS }] : []),
      ])
      .sort((one, other) => one.at - other.at);
    const story = [
      `call ${n}: ${caller.name} calls${video ? ' with the camera' : ''}`,
      ...moments.map(({ device, what, at }) => `${Math.round(at)} ms: ${device.name}: ${what}`),
    ];
    try {
      await call(caller, video);
      await Promise.all(
        moments.map(async ({ device, what, at }) => {
          await new Promise(resolve => setTimeout(resolve, at));
          await act[what]!(device);
        }),
      );
      await Promise.all(devices.map(ready));
      // One after the other, so that the draws keep their order. A decline does nothing on a page
      // that is not ringing, hence the hang-up everywhere that follows.
      for (const device of devices) await act[random() < 0.5 ? 'decline' : 'hang up']!(device);
      await Promise.all(devices.map(act['hang up']!));
      await nothingIsLeft();
      // Added only now, so a story without this line tells that the call itself left something
      // behind.
      story.push(`${second.name} writes and calls`);
      // The number makes the text new in each round; one from an earlier round cannot pass for it.
      await reachEverybody(second, `text ${n}`);
      await nothingIsLeft();
    } catch (error) {
      for (const { name, page } of devices) story.push(`--- ${name}`, await page.evaluate(diary));
      throw new Error(story.join('\n'), { cause: error });
    }
  }
}

/** What a page's calls have sent and received lately. */
const diary = (): string => {
  const { state, log } = kelvo.ui!.calls as any;
  // The last six digits of the time are enough to compare entries: 1234567890 becomes 567890.
  const lines = log.slice(-25).map((one: any) => `${one.at % 1e6} ${one.direction} ${one.action} ${one.peerId} ${one.detail}`);
  return [state, ...lines].join('\n');
};

async function arrive(names: string[]): Promise<Visitor[]> {
  const people = await Promise.all(names.map(() => Visitor.arrive(browser, server)));
  await Promise.all(people.map((person, at) => person.signUp(names[at]!)));
  // One after the other, because the first person's page takes part in each introduction.
  for (const other of people.slice(1)) await introduce(people[0]!, other);
  return people;
}

async function watch(page: Page): Promise<void> {
  await page.addInitScript(watchHoldings);
  // An init script takes effect with the next load, hence the reload. It runs again on each later
  // one, so a page loaded anew starts with empty records.
  await page.reload();
  await page.waitForFunction(() => globalThis.kelvo?.ui && kelvo.app.status === 'online');
  await page.evaluate(() => kelvo.ui!.calls.charger());
}

// No calls, no test. The time allowed grows with their number: 4 calls get 240 seconds, 200 get
// 102 minutes.
test.runIf(PAIR_CALLS)('two people call each other again and again', { timeout: 120_000 + PAIR_CALLS * 30_000 }, async () => {
  const people = await arrive(['Ana', 'Bo']);
  const ids = await Promise.all(people.map(person => person.online()));
  await Promise.all(people.map(({ page }) => watch(page)));
  const [ana, bo] = people.map(({ page }, at) => ({ page, name: ['Ana', 'Bo'][at]! })) as [Device, Device];
  // Each page finds the other person by leaving out its own id.
  const chatOn = (page: Page) => page.evaluate(ids => kelvo.app._ensureDmChat(ids.find(id => id !== kelvo.app.me!.id)!).id, ids);
  await soak([ana, bo], PAIR_CALLS, chatOn);
});

test.runIf(GROUP_CALLS)('four people with two devices each do so', { timeout: 240_000 + GROUP_CALLS * 60_000 }, async () => {
  const names = ['Ana', 'Bo', 'Cléo', 'Dan'];
  const people = await arrive(names);
  const [, ...others] = await Promise.all(people.map(person => person.online()));
  const group = await people[0]!.page.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Club', memberIds }).id, others);
  // The second devices are linked once every first one knows the group.
  await Promise.all(people.map(({ page }) => page.waitForFunction(id => kelvo.app.chats.has(id), group)));
  const second = await Promise.all(people.map(({ page }) => linkDevice(browser, server, page)));
  // First devices fill places 0 to 3 and second ones 4 to 7 in the same order of people, so place
  // 5 is `Bo (2)`.
  const devices = [...people, ...second].map(({ page }, at) => ({ page, name: `${names[at % 4]}${at < 4 ? '' : ' (2)'}` }));
  await Promise.all(devices.map(({ page }) => watch(page)));
  await soak(devices, GROUP_CALLS, async () => group);
});
