/*
 * Builds a full mesh of WebRTC pages without the app, as a yardstick for calls. `openMesh` joins
 * the pages one at a time and leaves the last one prepared but outside; `joinTime` then times its
 * entry. Signalling runs over a `BroadcastChannel`: a newcomer announces itself, the pages already
 * in make offers, and it answers them. `watchLines` must be installed before the pages load, since
 * `joinTime` and `openMesh` wait on its `heard` and `viewed`.
 */
import type { Browser, Page } from 'playwright';
import { watchLines } from './lines.ts';

/**
 * Fields left out put no constraint on the camera, and without `maxBitrate` the sender's encoding
 * stays as the browser set it.
 */
interface Media {
  width?: number;
  height?: number;
  frameRate?: number;
  maxBitrate?: number;
  /** How large each picture stands on the screen. */
  shown: readonly [width: number, height: number];
}

/** Pages that can link with one another by nothing but the browser's own means. All but the last are linked already. */
export async function openMesh(browser: Browser, url: string, count: number, media: Media): Promise<Page[]> {
  // The pages share one context because a `BroadcastChannel` does not reach across contexts.
  const context = await browser.newContext();
  const pages: Page[] = [];
  for (let n = 0; n < count; n++) {
    // Each with a window of its own, like the pages of a call: those behind another tab are hardly drawn
    const opened = context.waitForEvent('page');
    await (pages[0]?.evaluate(() => void open('about:blank', '_blank', 'popup,noopener')) ?? context.newPage());
    const page = await opened;
    await page.addInitScript(watchLines);
    // The manifest gives the page the server's origin, which the channel needs, without running
    // any script of the app.
    await page.goto(`${url}/manifest.webmanifest`);
    await page.evaluate(prepare, media);
    pages.push(page);
    // The last page has its `join` but does not call it; that call is what `joinTime` measures.
    if (n === count - 1) break;
    await page.evaluate(() => join());
    // `n` is the number of others: at 2 there are three pages, and each waits for two. At 0 the
    // wait ends at once.
    await Promise.all(pages.map(page => page.evaluate(others => Promise.all([heard(others), viewed(others)]), n)));
  }
  return pages;
}

/** How long the last one takes to hear and see all the others, and they it. */
export async function joinTime(pages: Page[]): Promise<number> {
  // The waits begin before the last page joins. With four pages each one waits for three others,
  // and the slowest decides the result.
  const all = pages.map(page =>
    page.evaluate(async others => Math.max(await heard(others), await viewed(others)), pages.length - 1),
  );
  const begin = await pages.at(-1)!.evaluate(() => {
    // Not awaited, so the clock is read right after the call and opening the camera counts towards
    // the time.
    void join();
    return performance.timeOrigin + performance.now();
  });
  return Math.max(...(await Promise.all(all))) - begin;
}

declare global {
  /** Opens the camera and the microphone, and tells the others. */
  var join: () => Promise<void>;
}

function prepare({ width, height, frameRate, maxBitrate, shown }: Media): void {
  const me = crypto.randomUUID();
  const channel = new BroadcastChannel('mesh');
  const links = new Map<string, RTCPeerConnection>();
  let stream: MediaStream;
  document.body.replaceChildren();
  document.body.style.cssText = 'position: fixed; inset: 0; display: grid; grid: 1fr 1fr / 1fr 1fr; margin: 0';
  const show = (stream: MediaStream, kind: 'audio' | 'video', muted = false) => {
    const player = Object.assign(document.createElement(kind), { srcObject: stream, autoplay: true, muted });
    if (kind === 'video') player.style.cssText = `width: ${shown[0]}px; height: ${shown[1]}px`;
    document.body.append(player);
  };
  // Needs `stream` to be set. Tracks are added before any description is made, so the offer or
  // answer already contains them.
  const linkTo = (other: string) => {
    const link = new RTCPeerConnection();
    links.set(other, link);
    for (const track of stream.getTracks()) {
      const sender = link.addTrack(track, stream);
      const parameters = sender.getParameters();
      if (track.kind === 'video' && maxBitrate) parameters.encodings = [{ ...parameters.encodings[0], maxBitrate }];
      void sender.setParameters(parameters);
    }
    // A null candidate marks the end of gathering and is not sent.
    link.onicecandidate = ({ candidate }) => candidate && channel.postMessage({ me, to: other, candidate: candidate.toJSON() });
    // Each track gets a stream and player of its own, so sound and picture can be found and judged
    // separately.
    link.ontrack = ({ track }) => show(new MediaStream([track]), track.kind as 'audio' | 'video');
    return link;
  };
  channel.onmessage = async ({ data: { me: from, to, joins, description, candidate } }) => {
    // The channel reaches all other pages, so messages meant for someone else are dropped. An
    // announcement has no `to` and passes, but a page that has not joined ignores it.
    if ((to && to !== me) || !stream) return;
    const link = links.get(from) ?? linkTo(from);
    if (joins) {
      // Without an argument the browser chooses: an offer here, and further down an answer,
      // because a remote offer has been set by then.
      await link.setLocalDescription();
      channel.postMessage({ me, to: from, description: link.localDescription!.toJSON() });
    } else if (candidate) {
      await link.addIceCandidate(candidate);
    } else {
      await link.setRemoteDescription(description);
      if (description.type === 'answer') return;
      await link.setLocalDescription();
      channel.postMessage({ me, to: from, description: link.localDescription!.toJSON() });
    }
  };
  globalThis.join = async () => {
    stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: { width, height, frameRate } });
    // One's own picture is muted, so the microphone does not play back on the same page.
    show(stream, 'video', true);
    // Announced once `stream` is set, as offers arriving earlier would be dropped by the check
    // above.
    channel.postMessage({ me, joins: true });
  };
}
