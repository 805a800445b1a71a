import { logCall, logError, logMedia } from '../../core/native/log.ts';
import { nativeDisponible } from '../../core/native/native.ts';
import { reglerHautParleur } from '../../core/native/native-calls.ts';
import type { Settings } from '../../core/store/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { $, $$, avatar, clear, toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { CallOver, capture, sameCall, stopTracks } from './capture.ts';
import { applySink, listDevices, openDevicePicker, speakerSelectionSupported } from './devices.ts';
import { awaitsCamera, loseCamera, takeCamera } from './media.ts';
import type { CallLink, DeviceKind } from './types.ts';

const DEFAULT_DEVICE = 'périphérique par défaut';
/** A picture smaller than this stands for none. */
const SMALLEST_PICTURE = 16;
/** Pictures that come are never further apart. */
const PICTURE_AWAITED = 3000;

const save = ({ app }: CallManager, patch: Partial<Settings>) =>
  app.saveSettings(patch).catch(error => console.warn('[kelvo] choix de périphérique non enregistré', error));

export async function _toggleSpeaker(calls: CallManager): Promise<void> {
  if (calls.state !== 'connected') return;
  const isCurrent = sameCall(calls);
  if (!speakerSelectionSupported()) {
    const applied = await reglerHautParleur(!calls.speakerOn);
    if (!isCurrent()) return;
    if (applied === null) {
      const refused = 'Le téléphone a refusé le routage audio.';
      const impossible = 'Ce navigateur ne permet pas de choisir la sortie audio : le son suit le réglage du système.';
      toast(nativeDisponible() ? refused : impossible, 'info', 6000);
      return;
    }
    calls.speakerOn = applied;
    calls._renderActions();
    logCall('haut-parleur', { actif: applied });
    toast(applied ? 'Son : haut-parleur' : 'Son : écouteur', 'info', 3000);
    return;
  }
  const { audioOutputs } = await listDevices();
  if (!isCurrent()) return;
  if (!audioOutputs.length) {
    toast('Aucune sortie audio exposée par le navigateur (autorisez d’abord le micro).', 'warning', 7000);
    return;
  }
  const at = audioOutputs.findIndex(({ deviceId }) => deviceId === calls.outputDeviceId);
  await calls._setSpeakerDevice(audioOutputs[at + 1]?.deviceId ?? '');
}

export async function _setSpeakerDevice(calls: CallManager, deviceId: string): Promise<void> {
  const isCurrent = sameCall(calls);
  const elements = calls.nodes ? $$<HTMLMediaElement>('video, audio', calls.nodes.grid) : [];
  const followed = await applySink(elements, deviceId);
  if (!isCurrent()) return;
  calls.outputDeviceId = deviceId;
  calls.speakerOn = deviceId !== '';
  void save(calls, { audioOutputId: deviceId });
  if (deviceId && !followed) {
    calls.outputDeviceId = '';
    calls.speakerOn = false;
    toast('Le navigateur a refusé ce périphérique de sortie.', 'warning', 6000);
  } else {
    const { audioOutputs } = await listDevices();
    const label = audioOutputs.find(one => one.deviceId === deviceId)?.label;
    toast(`Son : ${(deviceId && label) || DEFAULT_DEVICE}`, 'info', 4000);
  }
  if (isCurrent()) calls._renderActions();
}

export function _applyOutput({ outputDeviceId }: CallManager, element: HTMLMediaElement): void {
  if (outputDeviceId) void applySink([element], outputDeviceId);
}

export async function _openDeviceMenu(calls: CallManager, kind: DeviceKind): Promise<void> {
  const isCurrent = sameCall(calls);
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
  const choice = await openDevicePicker({ kind, ...menus[kind] });
  if (!choice || !isCurrent()) return;
  const sorties = kind === 'audiooutput' ? (await listDevices()).audioOutputs.length : 0;
  logCall('choix de périphérique', { genre: kind, choix: choice, sorties });
  if (choice.action === 'couper') {
    if (kind === 'audioinput' && !calls.muted) calls.toggleMute();
    if (kind === 'videoinput' && sendsPicture()) await calls.toggleCamera();
    return;
  }
  const deviceId = choice.action === 'choisir' ? choice.deviceId : '';
  if (kind === 'audioinput') await calls._switchMicrophone(deviceId);
  else if (kind === 'videoinput') await calls._switchCameraTo(deviceId);
  else await calls._setSpeakerDevice(deviceId);
}

export async function _switchMicrophone(calls: CallManager, deviceId: string): Promise<boolean> {
  if (!calls.localStream) return false;
  try {
    const stream = await capture(calls, { audio: deviceId ? { deviceId: { exact: deviceId } } : true });
    const [track] = stream.getAudioTracks();
    if (!track) throw new Error('aucune piste audio');
    const liens = await calls._remplacerMicro(track);
    calls.micDeviceId = deviceId;
    void save(calls, { audioInputId: deviceId });
    calls._startMicWatch();
    logMedia('micro changé en cours d’appel', { piste: track.label, liens });
    toast(`Micro : ${track.label || DEFAULT_DEVICE}`, 'info', 4000);
    calls._render();
    return true;
  } catch (error) {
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
    return await switchCamera(calls, localStream, deviceId);
  } finally {
    calls._cameraEnCours = false;
  }
}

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
      const video = formerId ? { deviceId: { ideal: formerId } } : { facingMode };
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
  if (!isCurrent()) {
    stopTracks(stream);
    return;
  }
  calls._broadcastMedia();
  calls._attachLocalVideo();
  calls._render();
}

function play(element: HTMLMediaElement, stream: MediaStream | null): void {
  if (element.srcObject !== stream) element.srcObject = stream;
}

export function _routeStream(
  calls: CallManager,
  peerId: UserId,
  { stream }: CallLink,
  video: HTMLVideoElement | null,
  audio: HTMLAudioElement | null,
): void {
  if (!video) return;
  play(video, stream);
  // A video element may never start while no picture comes, and would keep the sound to itself
  video.muted = audio !== null;
  if (audio) {
    play(audio, stream);
    audio.muted = false;
    calls._applyOutput(audio);
  }
  // Tiles are drawn every second and a half, and each request makes an entry in the log
  const sounding = audio ?? video;
  if (sounding.paused) calls._playRemote(sounding, peerId);
}

const placeholderOf = (tile: HTMLElement) => $('.call-tile__placeholder', tile);

export function _attachStream(calls: CallManager, peerId: UserId, link: CallLink): void {
  const { nodes, app } = calls;
  const tile = nodes && $$('.call-tile', nodes.grid).find(one => one.dataset.peer === peerId);
  if (!tile) {
    calls._renderTiles();
    return;
  }
  if (link.stream) calls._routeStream(peerId, link, $<HTMLVideoElement>('video', tile), $<HTMLAudioElement>('audio', tile));
  const hasPicture = calls._showsPicture(peerId, link);
  tile.classList.toggle('is-audio-only', !hasPicture);
  const placeholder = placeholderOf(tile);
  if (!placeholder) return;
  if (hasPicture) clear(placeholder);
  else if (!placeholder.firstChild) {
    placeholder.append(avatar(app.contacts.get(peerId) ?? { id: peerId, name: peerId }, 'avatar--call'));
  }
}

export function _attachLocalVideo(calls: CallManager): void {
  const { nodes, app } = calls;
  const tile = nodes && $('.call-tile.is-self', nodes.grid);
  const video = tile && $<HTMLVideoElement>('video', tile);
  if (!video) return;
  const stream = calls.screenSharing ? calls.screenStream : calls.localStream;
  play(video, stream);
  const hasPicture = calls._hasRealVideo(stream);
  tile.classList.toggle('is-audio-only', !hasPicture);
  const placeholder = placeholderOf(tile);
  if (hasPicture) {
    if (placeholder) clear(placeholder);
    video.play().catch(() => {}); // muted, it starts by itself as soon as it may
  } else if (placeholder && !placeholder.firstChild) placeholder.append(avatar(app.me, 'avatar--call'));
}

/** A camera that is off sends black, and after a shared screen its last picture stands still: neither can be told from the stream. */
export function _showsPicture(calls: CallManager, peerId: UserId, link: CallLink): boolean {
  const { cameraOff, screen } = calls.remoteMedia.get(peerId) ?? {};
  return (!cameraOff || !!screen) && (calls._hasRealVideo(link.stream) || picturesCome(link));
}

/** After two offers have crossed, the browser may go on calling a track muted whose pictures it shows. */
function picturesCome({ pc }: CallLink): boolean {
  const since = performance.timeOrigin + performance.now() - PICTURE_AWAITED;
  const isShown = (receiver: RTCRtpReceiver) => receiver.getSynchronizationSources().some(({ timestamp }) => timestamp > since);
  return pc.getReceivers().some(receiver => receiver.track.kind === 'video' && isShown(receiver));
}

export function _hasRealVideo(stream: MediaStream | null): boolean {
  return (stream?.getVideoTracks() ?? []).some(track => {
    const { width = 0 } = track.getSettings();
    return track.enabled && !track.muted && track.readyState === 'live' && width > SMALLEST_PICTURE;
  });
}
