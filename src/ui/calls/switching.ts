// Another microphone or camera in the middle of a call.
import { logCall, logError, logMedia } from '../../core/native/log.ts';
import type { Settings } from '../../core/store/types.ts';
import { toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { CallOver, capture, sameCall, stopTracks } from './capture.ts';
import { DEFAULT_DEVICE, listDevices, openDevicePicker } from './devices.ts';
import { awaitsCamera, loseCamera, takeCamera } from './media.ts';
import { isInFront } from './screen.ts';
import type { DeviceKind } from './types.ts';

/** Keeps the chosen device for the next call. */
export const save = ({ app }: CallManager, patch: Partial<Settings>) =>
  app.saveSettings(patch).catch(error => console.warn('[kelvo] choix de périphérique non enregistré', error));

/**
 * The entry of `menus` for this kind gives the picker its title, the device in use and, for
 * microphone and camera, a way to cut them. The answer is then either a cut, handled here, or a
 * device, handed to the switch method of that kind.
 */
export async function _openDeviceMenu(calls: CallManager, kind: DeviceKind): Promise<void> {
  const isCurrent = sameCall(calls);
  // A function and not a value: the camera may go on or off while the menu is open, and the answer
  // is judged by the state at that moment.
  const sendsPicture = () => calls.video && !calls.cameraOff;
  const menus = {
    audioinput: { titre: 'Microphone', actif: calls.micDeviceId, couperLabel: 'Couper le micro', coupe: calls.muted },
    videoinput: {
      titre: 'Caméra',
      actif: calls.cameraDeviceId,
      couperLabel: 'Éteindre la caméra',
      coupe: !sendsPicture(),
    },
    audiooutput: { titre: 'Haut-parleurs', actif: calls.outputDeviceId },
  };
  const choice = await openDevicePicker({ kind, ...menus[kind], isWanted: () => isCurrent() && isInFront(calls) });
  if (!choice || !isCurrent()) return;
  const sorties = kind === 'audiooutput' ? (await listDevices()).audioOutputs.length : 0;
  logCall('choix de périphérique', { genre: kind, choix: choice, sorties });
  if (choice.action === 'couper') {
    // Both methods toggle, so the state is checked first. A microphone muted while the menu was
    // open would otherwise be opened by the wish to cut it.
    if (kind === 'audioinput' && !calls.muted) calls.toggleMute();
    if (kind === 'videoinput' && sendsPicture()) await calls.toggleCamera();
    return;
  }
  const deviceId = choice.action === 'choisir' ? choice.deviceId : '';
  if (kind === 'audioinput') await calls._switchMicrophone(deviceId);
  else if (kind === 'videoinput') await calls._switchCameraTo(deviceId);
  else await calls._setSpeakerDevice(deviceId);
}

/**
 * The new microphone is captured before anything is changed here, so a failed capture leaves
 * `micDeviceId` and the saved setting as they were. True means that the new track has been handed
 * to the links.
 */
export async function _switchMicrophone(calls: CallManager, deviceId: string): Promise<boolean> {
  if (!calls.localStream) return false;
  try {
    const stream = await capture(calls, { audio: deviceId ? { deviceId: { exact: deviceId } } : true });
    const [track] = stream.getAudioTracks();
    if (!track) throw new Error('aucune piste audio');
    const liens = await calls._remplacerMicro(track);
    calls.micDeviceId = deviceId;
    // Not awaited: the switch does not depend on the saving, and `save` catches its own failure.
    void save(calls, { audioInputId: deviceId });
    calls._startMicWatch();
    logMedia('micro changé en cours d’appel', { piste: track.label, liens });
    toast(`Micro : ${track.label || DEFAULT_DEVICE}`, 'info', 4000);
    calls._render();
    return true;
  } catch (error) {
    // The call ended while the device was being opened: nobody is left to be told, so no toast.
    if (error instanceof CallOver) return false;
    const { name, message } = error as Error;
    logError('changement de micro impossible', { nom: name, message });
    toast(`Micro inaccessible : ${calls._mediaReason(error, 'micro')}`, 'error', 8000);
    return false;
  }
}

export async function _switchCameraTo(calls: CallManager, deviceId: string): Promise<boolean> {
  const { localStream } = calls;
  if (!localStream || calls._cameraEnCours || awaitsCamera(calls)) return false;
  calls._cameraEnCours = true;
  try {
    // The `await` matters: without it `finally` would lower the flag as soon as the switch had
    // begun, and a second one could start beside it.
    return await switchCamera(calls, localStream, deviceId);
  } finally {
    calls._cameraEnCours = false;
  }
}

/**
 * The former camera is closed before the new one opens, so a failure has to open the former again.
 * Its id, its side and whether it was off are read first, because `show` overwrites `cameraOff`.
 */
async function switchCamera(calls: CallManager, localStream: MediaStream, deviceId: string): Promise<boolean> {
  const { cameraDeviceId: formerId, facingMode } = calls;
  const wasOff = calls.cameraOff;
  // Phones open one camera at a time
  const former = release(localStream);
  const size = { width: { ideal: 1280 } };
  try {
    const stream = await capture(calls, { video: deviceId ? { deviceId: { exact: deviceId }, ...size } : size });
    const track = stream.getVideoTracks()[0];
    if (!track) throw new Error('aucune piste vidéo');
    calls.cameraDeviceId = deviceId;
    void save(calls, { videoInputId: deviceId });
    // A newly chosen camera starts by sending, even when the picture was off before.
    await show(calls, localStream, track, false);
    logMedia('caméra changée en cours d’appel', { piste: track.label, liens: calls.peers.size });
    toast(`Caméra : ${track.label || DEFAULT_DEVICE}`, 'info', 4000);
    return true;
  } catch (error) {
    if (error instanceof CallOver) return false;
    const { name, message } = error as Error;
    logError('changement de caméra impossible', { nom: name, message, vise: deviceId || 'défaut' });
    let isBack = false;
    if (former) {
      // `ideal` and not `exact`: if the former camera is gone too, another one is better than no
      // picture.
      const video = formerId ? { deviceId: { ideal: formerId } } : { facingMode };
      // The second failure is turned into a value, so that the toast below still gives the reason
      // of the first.
      const again = await capture(calls, { video }).catch(trouble => trouble as Error);
      if (again instanceof CallOver) return false;
      const track = again instanceof MediaStream && again.getVideoTracks()[0];
      isBack = !!track;
      if (track) await show(calls, localStream, track, wasOff);
      else await loseCamera(calls);
    }
    const kept = isBack ? ' — l’image précédente est conservée.' : '';
    toast(`Caméra inaccessible : ${calls._mediaReason(error, 'caméra')}${kept}`, 'error', 8000);
    return false;
  }
}

/**
 * Tells whether there was a picture at all; if not, a failed switch has nothing to bring back.
 */
function release(stream: MediaStream): boolean {
  const tracks = stream.getVideoTracks();
  for (const track of tracks) {
    stream.removeTrack(track);
    track.stop();
  }
  return tracks.length > 0;
}

async function show(calls: CallManager, stream: MediaStream, track: MediaStreamTrack, isOff: boolean): Promise<void> {
  const isCurrent = sameCall(calls);
  calls.cameraOff = isOff;
  takeCamera(calls, stream, track);
  // The screen that is shared stays
  if (!calls.screenSharing) await calls._replaceVideoTrack(track);
  // Replacing the track takes time, and the call may have ended meanwhile. The stream is then
  // stopped and nothing is announced or drawn.
  if (!isCurrent()) {
    stopTracks(stream);
    return;
  }
  calls._broadcastMedia();
  calls._attachLocalVideo();
  calls._render();
}
