/*
 * Tells a benchmark when a page really hears and sees a given number of others. `watchLines` puts
 * a subclass in place of `RTCPeerConnection` that notes new connections in `lines`, so it must run
 * before the page makes any. `heard` and `viewed` then poll the receivers of the connected ones
 * and match their tracks to players in the document.
 */
import type {} from './screens.ts';

declare global {
  /** Resolves with the time when so many others are heard, by the clock that all pages share. */
  var heard: (others: number) => Promise<number>;
  /** The same for their pictures. */
  var viewed: (others: number) => Promise<number>;
  var lines: RTCPeerConnection[];
}

/** Runs in a page, which has the functions `heard` and `viewed` from then on. */
export function watchLines(): void {
  globalThis.lines = [];
  const Line = RTCPeerConnection;
  globalThis.RTCPeerConnection = class extends Line {
    constructor(options?: RTCConfiguration) {
      super(options);
      lines.push(this);
    }
  };
  // Capturing on the window notes the press before handlers further down can stop it. Adding
  // `timeOrigin` makes the time comparable between pages.
  addEventListener('click', ({ timeStamp }) => (globalThis.pressed = performance.timeOrigin + timeStamp), true);
  const reach = async (count: () => number, others: number) => {
    while (count() < others) await new Promise(resolve => setTimeout(resolve, 5));
    return performance.timeOrigin + performance.now();
  };
  const received = (kind: 'audio' | 'video') =>
    lines
      .filter(({ connectionState }) => connectionState === 'connected')
      .flatMap(line => line.getReceivers())
      .filter(({ track }) => track.kind === kind);
  const playerOf = <K extends 'audio' | 'video'>(kind: K, { track }: RTCRtpReceiver) =>
    [...document.querySelectorAll(kind)].find(
      ({ paused, srcObject }) => !paused && (srcObject as MediaStream | null)?.getTracks().includes(track),
    );
  // A missing player gives undefined, not false, so it counts as unheard. The level must be above
  // zero too: a connected but silent track is not enough.
  const isHeard = (receiver: RTCRtpReceiver) =>
    playerOf('audio', receiver)?.muted === false &&
    receiver.getSynchronizationSources().some(({ audioLevel }) => audioLevel! > 0);
  const isViewed = (receiver: RTCRtpReceiver) => {
    // Without a playing element both values fall back to 0, and the picture counts as unseen.
    const { videoWidth = 0, currentTime = 0 } = playerOf('video', receiver) ?? {};
    return videoWidth > 16 && currentTime > 0;
  };
  globalThis.heard = others => reach(() => received('audio').filter(isHeard).length, others);
  globalThis.viewed = others => reach(() => received('video').filter(isViewed).length, others);
}
