// The own microphone and camera, and what the others are told of them.
import type { Signal } from '../../core/calls/types.ts';
import { logCall, logError, logMedia } from '../../core/native/log.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { CallOver, capture, sameCall, stopTracks } from './capture.ts';
import { maintenant } from './clock.ts';
import { mediaReason } from './devices.ts';

/** Errors after which another wish may succeed; a refusal or a busy device stays what it is. */
const WORTH_ANOTHER_TRY = new Set(['OverconstrainedError', 'NotFoundError', 'TypeError']);
const LISTEN_ONLY = 'Vous êtes en écoute seule : votre micro n’a pas pu être ouvert.';
/** Two rising notes: when each begins, in seconds, and its pitch. */
const BEEP = [
  [0, 660],
  [0.11, 990],
] as const;

const labelOf = (track?: MediaStreamTrack) => track?.label || '(sans nom)';

/**
 * The device is only an ideal: if the chosen microphone is unplugged, the browser takes another
 * instead of failing. Without a choice, the spread adds nothing.
 */
export function _contraintesMicro({ micDeviceId }: CallManager): MediaTrackConstraints {
  return {
    echoCancellation: true,
    noiseSuppression: true,
    autoGainControl: true,
    ...(micDeviceId && { deviceId: { ideal: micDeviceId } }),
  };
}

/**
 * Tries ever looser wishes until a camera opens. The result is a stream, or the reason of the last
 * failure; both are null when the call ended meanwhile, in which case there is nothing to tell the
 * person.
 */
export async function _ouvrirCamera(calls: CallManager): Promise<{ stream: MediaStream | null; raison: string | null }> {
  const { cameraDeviceId, facingMode } = calls;
  const device = cameraDeviceId ? { deviceId: { ideal: cameraDeviceId } } : {};
  const size = { width: { ideal: 1280 } };
  const attempts: (MediaTrackConstraints | true)[] = [
    { ...device, ...size, height: { ideal: 720 }, frameRate: { ideal: 30 }, facingMode },
    { ...device, ...size },
    true,
  ];
  let raison: string | null = null;
  for (const video of attempts) {
    try {
      const stream = await capture(calls, { video });
      const [track] = stream.getVideoTracks();
      logMedia('caméra obtenue', { contraintes: video, piste: labelOf(track), reglages: track?.getSettings() });
      return { stream, raison: null };
    } catch (error) {
      if (error instanceof CallOver) return { stream: null, raison: null };
      const { name, message } = error as Error;
      console.warn('[kelvo] caméra refusée', name, message);
      logError('caméra refusée avec ces contraintes', { contraintes: video, nom: name, message });
      raison = calls._mediaReason(error, 'caméra');
      // A NotAllowedError ends the loop after one attempt, so the person is not asked three times.
      // An OverconstrainedError leads on to the next wish.
      if (!WORTH_ANOTHER_TRY.has(name)) break;
    }
  }
  return { stream: null, raison };
}

/**
 * Opens the devices before a call goes on and returns true only if at least one track is there. A
 * missing microphone or camera alone does not stop the call.
 */
export async function _openMedia(calls: CallManager, video: boolean): Promise<boolean> {
  // Browsers offer mediaDevices only in a secure context, that is over https or on localhost.
  if (!navigator.mediaDevices?.getUserMedia) {
    toast('Micro et caméra indisponibles : ouvrez Kelvo en https (ou sur localhost).', 'error', 10_000);
    return false;
  }
  // Remembers the call before the first wait, so that a later one is not mistaken for it.
  const isCurrent = sameCall(calls);
  const stream = new MediaStream();
  try {
    const microphone = await capture(calls, { audio: calls._contraintesMicro() });
    const tracks = microphone.getAudioTracks();
    for (const track of tracks) stream.addTrack(track);
    const [track] = tracks;
    const { enabled, muted } = track ?? {};
    logMedia('micro obtenu', { pistes: tracks.length, piste: labelOf(track), reglages: track?.getSettings(), enabled, muted });
  } catch (error) {
    // Any other error falls through to the camera: one can still be seen without being heard.
    if (error instanceof CallOver) return false;
    const raison = calls._mediaReason(error, 'micro');
    const { name, message } = error as Error;
    console.warn('[kelvo] micro inaccessible', name, message);
    logError('micro inaccessible', { nom: name, message, raison });
    toast(`Micro inaccessible : ${raison}`, 'error', 10_000);
  }
  if (video) await calls._ajouterCameraAuFlux(stream);
  if (!isCurrent()) {
    // The stream is not yet stored in the call, so nothing that ends the call could have stopped
    // these tracks.
    stopTracks(stream);
    return false;
  }
  if (!stream.getTracks().length) {
    toast('Aucun périphérique audio ou vidéo n’a pu être ouvert : l’appel est annulé.', 'error', 9000);
    return false;
  }
  if (!stream.getAudioTracks().length) {
    // Marks the missing sound as muted, so that the button and the others show it that way.
    calls.muted = true;
    toast(LISTEN_ONLY, 'warning', 8000);
  }
  // The person may have muted before the track existed; the flag is applied to it here.
  for (const track of stream.getAudioTracks()) track.enabled = !calls.muted;
  // Stored last, so the call never holds a stream that is still being filled.
  calls.localStream = stream;
  return true;
}

export async function _ajouterCameraAuFlux(calls: CallManager, flux: MediaStream): Promise<boolean> {
  const isCurrent = sameCall(calls);
  const { stream, raison } = await calls._ouvrirCamera();
  if (!isCurrent()) return false;
  // False after a failure, which _broadcastMedia then reports as a camera that is off.
  calls.video = stream !== null;
  if (stream) for (const track of stream.getVideoTracks()) takeCamera(calls, flux, track);
  else toast(`Caméra inaccessible : ${raison} — l’appel continue en audio.`, 'warning', 9000);
  return calls.video;
}

/**
 * Takes a camera into the call, in the state that its button shows. One that is unplugged, or no longer allowed, leaves it again: the
 * next press opens another.
 */
export function takeCamera(calls: CallManager, stream: MediaStream, track: MediaStreamTrack): void {
  track.enabled = !calls.cameraOff;
  stream.addTrack(track);
  // This event comes when the device or the permission is lost, not when the page itself stops the
  // track.
  track.addEventListener('ended', () => {
    // A camera that was already exchanged for another is no longer in the stream, and its late
    // event must not switch off the new one.
    if (!stream.getTracks().includes(track)) return;
    stream.removeTrack(track);
    // While _openMedia is still filling the stream, it is not that of the call; removing the track
    // is then enough.
    if (calls.localStream === stream) void loseCamera(calls);
  });
  calls.video = true;
}

/** No camera is left: the others see the avatar, or the screen that is shared. */
export async function loseCamera(calls: CallManager): Promise<void> {
  const isCurrent = sameCall(calls);
  calls.video = false;
  // During screen sharing the track being sent is that of the screen and must stay.
  if (!calls.screenSharing) await calls._replaceVideoTrack(null);
  if (!isCurrent()) return;
  calls._broadcastMedia();
  calls._render();
}

/** The call was answered, and its buttons are there; its camera is still being opened. */
export const awaitsCamera = ({ _accepting, video, localStream, _cameraEnCours }: CallManager): boolean =>
  _accepting && video && !_cameraEnCours && !localStream?.getVideoTracks().length;

export function toggleMute(calls: CallManager): void {
  const tracks = calls.localStream?.getAudioTracks() ?? [];
  // Listening only: there is no track that could carry sound. Before the stream exists, the press
  // is accepted instead, and _openMedia applies it later.
  if (calls.muted && calls.localStream && !tracks.length) {
    toast(LISTEN_ONLY, 'warning', 8000);
    return;
  }
  calls.muted = !calls.muted;
  // A disabled track sends silence but keeps the device, so speaking again needs no new request.
  for (const track of tracks) track.enabled = !calls.muted;
  calls._broadcastMedia();
  calls._render();
}

export async function toggleCamera(calls: CallManager): Promise<void> {
  const { localStream } = calls;
  const [camera] = localStream?.getVideoTracks() ?? [];
  // With a camera, or one still being opened for an answered call, the press merely turns the
  // flag; takeCamera applies it when the track arrives. Only without either is a new camera
  // opened.
  if (camera || awaitsCamera(calls)) {
    calls.cameraOff = !calls.cameraOff;
    if (camera) camera.enabled = !calls.cameraOff;
    calls._broadcastMedia();
    calls._render();
    return;
  }
  if (!localStream || calls._cameraEnCours) return;
  // Keeps a second press from opening a second camera; the finally lowers it after a failure, too.
  calls._cameraEnCours = true;
  try {
    await switchOn(calls, localStream);
  } finally {
    calls._cameraEnCours = false;
  }
}

async function switchOn(calls: CallManager, localStream: MediaStream): Promise<void> {
  const isCurrent = sameCall(calls);
  const { stream, raison } = await calls._ouvrirCamera();
  const [track] = stream?.getVideoTracks() ?? [];
  // Comes before the message, since a call that is over gives no reason to show.
  if (!isCurrent()) return;
  if (!track) {
    toast(`Caméra inaccessible : ${raison}`, 'warning', 9000);
    return;
  }
  // May still be true from a camera that was lost while switched off. It has to change before
  // takeCamera, which sets the new track by it.
  calls.cameraOff = false;
  takeCamera(calls, localStream, track);
  logCall('caméra allumée en cours d’appel', { appel: calls.callId });
  // The screen that is shared stays; the camera takes its place when it ends
  if (!calls.screenSharing) await calls._replaceVideoTrack(track);
  if (!isCurrent()) return;
  calls._render();
  calls._broadcastMedia();
}

export function _broadcastMedia(calls: CallManager, to: UserId[]): void {
  const { callId, muted, screenSharing: screen } = calls;
  if (!callId) return;
  // The others are told of one state only: no camera at all counts as one that is off.
  const cameraOff = calls.cameraOff || !calls.video;
  // One stamp for all receivers, by which they recognise a word that arrives too late.
  const at = maintenant();
  for (const peerId of to) {
    void calls._signal(peerId, { action: 'media', callId, muted, cameraOff, screen, speaking: false, at });
  }
}

export function _onRemoteMedia(calls: CallManager, from: UserId, signal: Signal<'media'>): void {
  const { muted, cameraOff, screen, appareil, at = 0 } = signal;
  const before = calls.remoteMedia.get(from);
  // Stamps are compared only within one device, as the clocks of two may differ. With 200 stored,
  // a word of 150 is dropped, while an equal stamp passes; a missing one counts as 0.
  if (before && before.appareil === appareil && at < before.at) return; // overtaken by what holds now
  calls.remoteMedia.set(from, { muted, cameraOff, screen, appareil, at });
  // The first word of a person is no news. The limiter is asked last, so that only real changes
  // use it up.
  const isNews = before && before.cameraOff !== cameraOff && calls._cameraNotices.take(from);
  if (isNews && cameraOff) toast(`${calls._nomDe(from)} a coupé sa caméra`, 'info', 4000);
  else if (isNews) {
    calls._bip();
    toast(`${calls._nomDe(from)} a activé sa caméra`, 'info', 5000);
  }
  calls._renderTiles();
}

export const _mediaReason = (error: unknown, what: string): string => mediaReason(error, what);

/**
 * An unknown contact, or one with an empty name, is shown by the id.
 */
export const _nomDe = ({ app }: CallManager, peerId: UserId): string => app.contacts.get(peerId)?.name || peerId;

export function _bip(calls: CallManager): void {
  try {
    calls.ringCtx ??= new AudioContext();
    const { ringCtx: context } = calls;
    // Not waited for: if the context is still suspended below, this beep is left out, and a later
    // one can sound.
    if (context.state === 'suspended') void context.resume();
    // A context that stands still would keep the notes for later
    if (context.state === 'running') {
      for (const [at, frequency] of BEEP) {
        // The second note begins after 0.11 s, while the first is still fading until 0.16 s, so
        // they overlap slightly.
        const begin = context.currentTime + at;
        const gain = new GainNode(context, { gain: 0 });
        gain.gain.setValueAtTime(0, begin);
        gain.gain.linearRampToValueAtTime(0.12, begin + 0.02);
        // An exponential ramp cannot reach zero, hence the tiny end value. The tone stops 0.02 s
        // after it, when the cut is no longer heard.
        gain.gain.exponentialRampToValueAtTime(0.0001, begin + 0.16);
        const tone = new OscillatorNode(context, { type: 'sine', frequency });
        tone.connect(gain).connect(context.destination);
        tone.start(begin);
        tone.stop(begin + 0.18);
      }
    }
    navigator.vibrate?.([70, 60, 70]);
  } catch {
    // The words are there without the sound
  }
}
