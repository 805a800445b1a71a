// The ringing, and what a call asks of the device meanwhile: an awake screen, the capsule, sound without a press.
import { logCall, logError } from '../../core/native/log.ts';
import { nativeDisponible } from '../../core/native/native.ts';
import {
  entrerEnCapsule,
  masquerNotificationAppel,
  sonnerieNative,
  sonnerieNativeUtile,
} from '../../core/native/native-calls.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { $$ } from '../kit/dom.ts';
import type { CallManager } from './call.ts';

type Kind = 'incoming' | 'outgoing';

/** Notes in Hz, when each begins in seconds, how loud, and after how many milliseconds it all begins again. */
const TONES = {
  incoming: { notes: [880, 660, 880], onsets: [0, 0.42, 0.84], peak: 0.16, every: 2200 },
  outgoing: { notes: [440], onsets: [0], peak: 0.07, every: 3000 },
} as const;
const VIBRATION = [420, 220, 420];
/** After a fold that was refused the next one is asked this much later at the earliest. */
const FOLD_PAUSE = 1500;
/** Elements that were just asked to play need a moment. */
const PLAYING_KNOWN = 600;

/** The one context of all calls; null where nothing can be synthesised. */
function audioContext(calls: CallManager): AudioContext | null {
  if (!calls.ringCtx && 'AudioContext' in window) {
    try {
      // It also measures all through a call: rendered in larger pieces, that takes half the work
      calls.ringCtx = new AudioContext({ latencyHint: 'playback' });
    } catch {
      return null; // too many are open: vibration and the screen remain
    }
  }
  return calls.ringCtx;
}

/** What rings now, so that it can be cut off; and the ring that waits for the first click on the page. */
const sounding = new WeakMap<CallManager, GainNode>();
const waiting = new WeakMap<CallManager, Kind>();

function ring(calls: CallManager, kind: Kind): void {
  const context = audioContext(calls);
  if (!context) return;
  if (context.state === 'running') {
    play(calls, context, kind);
    return;
  }
  // A context that stands still would collect the notes, and play all of them at once in somebody's ear
  const isAsked = waiting.has(calls);
  waiting.set(calls, kind);
  if (isAsked) return;
  context
    .resume()
    .then(() => {
      if (calls.ringTimer) play(calls, context, waiting.get(calls)!);
    })
    .catch(() => {}) // no sound: vibration and the screen remain
    .finally(() => waiting.delete(calls));
}

function play(calls: CallManager, context: AudioContext, kind: Kind): void {
  const { notes, onsets, peak } = TONES[kind];
  const out = context.createGain();
  out.connect(context.destination);
  sounding.set(calls, out);
  for (const [at, frequency] of notes.entries()) {
    const start = context.currentTime + onsets[at]!;
    const gain = context.createGain();
    gain.gain.setValueAtTime(0, start);
    gain.gain.linearRampToValueAtTime(peak, start + 0.05);
    gain.gain.exponentialRampToValueAtTime(0.0001, start + 0.34);
    const wave = context.createOscillator();
    wave.frequency.value = frequency;
    wave.connect(gain).connect(out);
    wave.start(start);
    wave.stop(start + 0.36);
  }
}

export function demarrerSonnerie(calls: CallManager, kind: Kind): void {
  arreterSonnerie(calls);
  if (kind === 'incoming') {
    if ('vibrate' in navigator) {
      const vibrate = () => navigator.vibrate(VIBRATION);
      vibrate();
      calls.vibrateTimer = setInterval(vibrate, TONES.incoming.every);
    }
    void masquerNotificationAppel();
  }
  if (sonnerieNativeUtile(kind)) {
    void ringNatively(calls);
    return;
  }
  calls.ringTimer = setInterval(() => ring(calls, kind), TONES[kind].every);
  ring(calls, kind);
}

async function ringNatively(calls: CallManager): Promise<void> {
  const { callId } = calls;
  const rings = await sonnerieNative(true);
  if (calls.callId !== callId || calls.state !== 'ringing' || calls._accepting) {
    if (rings && !calls._sonnerieNactive) void sonnerieNative(false);
    return;
  }
  calls._sonnerieNactive = rings;
  if (rings) logCall('sonnerie native démarrée', { appel: callId });
}

export function arreterSonnerie(calls: CallManager): void {
  const isVibrating = calls.vibrateTimer !== null;
  clearInterval(calls.ringTimer!);
  clearInterval(calls.vibrateTimer!);
  calls.ringTimer = null;
  calls.vibrateTimer = null;
  sounding.get(calls)?.disconnect();
  sounding.delete(calls);
  if (calls._sonnerieNactive) {
    calls._sonnerieNactive = false;
    void sonnerieNative(false);
  }
  if (isVibrating) navigator.vibrate(0);
}

export async function replierEnCapsule(calls: CallManager): Promise<void> {
  if (calls._capsuleEnCours || !nativeDisponible()) return;
  calls._capsuleEnCours = true;
  const { video, callId } = calls;
  const reussi = await (video ? entrerEnCapsule(3, 4) : entrerEnCapsule(1, 1));
  logCall('repli en capsule', { reussi, video, appel: callId });
  setTimeout(() => {
    calls._capsuleEnCours = false;
  }, FOLD_PAUSE);
}

export async function demanderVerrouEcran(calls: CallManager): Promise<void> {
  if (calls.wakeLock || !navigator.wakeLock) return;
  const { callId } = calls;
  const lock = await navigator.wakeLock.request('screen').catch(() => null); // refused: the screen may go dark
  if (!lock) return;
  if (calls.wakeLock || calls.callId !== callId || !calls.active) {
    void lock.release();
    return;
  }
  calls.wakeLock = lock;
  lock.addEventListener('release', () => {
    if (calls.wakeLock === lock) calls.wakeLock = null;
  });
}

export function relacherVerrouEcran(calls: CallManager): void {
  void calls.wakeLock?.release().catch(() => {}); // the system has taken it already
  calls.wakeLock = null;
}

export function debloquerAudio(calls: CallManager): void {
  const context = audioContext(calls);
  if (context?.state === 'suspended') context.resume().catch(() => {}); // the button for it stays
  calls._playAll();
}

/** Every element that plays what others say. */
function remoteElements({ nodes }: CallManager): HTMLMediaElement[] {
  const elements = nodes ? $$<HTMLMediaElement>('.call-tile:not(.is-self) :is(video, audio)', nodes.grid) : [];
  return elements.filter(({ srcObject, muted }) => srcObject && !muted);
}

export function relancerLecture(calls: CallManager): void {
  for (const element of remoteElements(calls)) {
    const peerId = element.closest<HTMLElement>('.call-tile')!.dataset.peer;
    calls._playRemote(element, (peerId ?? '?') as UserId);
  }
  setTimeout(() => {
    if (!calls.active || !calls.nodes) return;
    const isBlocked = remoteElements(calls).some(({ paused }) => paused);
    if (isBlocked === calls.audioBlocked) return;
    calls.audioBlocked = isBlocked;
    if (isBlocked) logError('le son reste bloqué : un geste est nécessaire');
    calls._renderActions();
  }, PLAYING_KNOWN);
}
