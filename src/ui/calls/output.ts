// Where the sound of a call goes, and who is heard and seen in which tile.
import { logCall } from '../../core/native/log.ts';
import { nativeDisponible } from '../../core/native/native.ts';
import { reglerHautParleur } from '../../core/native/native-calls.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { $, $$, avatar, clear, toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { sameCall } from './capture.ts';
import { applySink, DEFAULT_DEVICE, listDevices, speakerSelectionSupported } from './devices.ts';
import { save } from './switching.ts';
import type { CallLink } from './types.ts';

/** A picture smaller than this stands for none. */
const SMALLEST_PICTURE = 16;
/** Pictures that come are never further apart. */
const PICTURE_AWAITED = 3000;

/**
 * Has two ways to work. Where the browser lets a page choose the output, each press moves on to
 * the next device; elsewhere the device itself is asked to switch between earpiece and
 * loudspeaker.
 */
export async function _toggleSpeaker(calls: CallManager): Promise<void> {
  if (calls.state !== 'connected') return;
  // Taken before the first wait and asked after each one, so that a late result does not alter a
  // call that has begun since.
  const isCurrent = sameCall(calls);
  if (!speakerSelectionSupported()) {
    const applied = await reglerHautParleur(!calls.speakerOn);
    if (!isCurrent()) return;
    // Null means that nothing was switched: speakerOn keeps its value and the person learns why.
    // Otherwise the value that came back is stored, not the one asked for.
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
  // With outputs A and B the presses go from the default to A, to B and back to the default. The
  // empty id of the default is normally not found, so -1 + 1 picks the first; past the end, the
  // missing entry becomes the empty id again. A chosen device that has been unplugged also leads
  // to the first.
  const at = audioOutputs.findIndex(({ deviceId }) => deviceId === calls.outputDeviceId);
  await calls._setSpeakerDevice(audioOutputs[at + 1]?.deviceId ?? '');
}

/**
 * Moves the elements already in the grid, then keeps the id in outputDeviceId, from which
 * _applyOutput serves the elements that are routed later. The empty id stands for the default
 * output, and speakerOn is false with it.
 */
export async function _setSpeakerDevice(calls: CallManager, deviceId: string): Promise<void> {
  const isCurrent = sameCall(calls);
  const elements = calls.nodes ? $$<HTMLMediaElement>('video, audio', calls.nodes.grid) : [];
  const followed = await applySink(elements, deviceId);
  if (!isCurrent()) return;
  calls.outputDeviceId = deviceId;
  calls.speakerOn = deviceId !== '';
  void save(calls, { audioOutputId: deviceId });
  // Only a named device can count as refused. The fields then return to the default, so that later
  // tiles do not ask for it again.
  if (deviceId && !followed) {
    calls.outputDeviceId = '';
    calls.speakerOn = false;
    toast('Le navigateur a refusé ce périphérique de sortie.', 'warning', 6000);
  } else {
    const { audioOutputs } = await listDevices();
    const label = audioOutputs.find(one => one.deviceId === deviceId)?.label;
    // The empty id and a device whose label the browser withholds are both announced as
    // DEFAULT_DEVICE.
    toast(`Son : ${(deviceId && label) || DEFAULT_DEVICE}`, 'info', 4000);
  }
  // Asked once more, because listing the devices has waited since the last check.
  if (isCurrent()) calls._renderActions();
}

/**
 * With the default output there is nothing to set, as an element begins there by itself.
 */
export function _applyOutput({ outputDeviceId }: CallManager, element: HTMLMediaElement): void {
  if (outputDeviceId) void applySink([element], outputDeviceId);
}

function play(element: HTMLMediaElement, stream: MediaStream | null): void {
  // Assigning srcObject makes the element load anew even if the stream is the same, which would
  // interrupt the sound at each redraw.
  if (element.srcObject !== stream) element.srcObject = stream;
}

/**
 * Both elements get the same stream: the video shows the picture and the audio element, where
 * there is one, carries the sound. If there is none, the video stays unmuted and does both.
 */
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
  // Without a tile there is nothing to attach to, so the grid is drawn instead. The same path is
  // taken while the call has no nodes.
  if (!tile) {
    calls._renderTiles();
    return;
  }
  if (link.stream) calls._routeStream(peerId, link, $<HTMLVideoElement>('video', tile), $<HTMLAudioElement>('audio', tile));
  // Done even when no stream has come yet, so that such a tile shows the avatar and not an empty
  // picture.
  const hasPicture = calls._showsPicture(peerId, link);
  tile.classList.toggle('is-audio-only', !hasPicture);
  const placeholder = placeholderOf(tile);
  if (!placeholder) return;
  // The avatar is added only to an empty placeholder, since this runs repeatedly and would
  // otherwise pile up copies. A person who is not among the contacts appears under the bare id.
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
  // A shared screen takes the place of the camera in the own tile; the next call after sharing
  // ends puts the camera back.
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
  // Without an entry both values are undefined, and the stream alone decides. A shared screen
  // counts even when the camera is reported off.
  const { cameraOff, screen } = calls.remoteMedia.get(peerId) ?? {};
  return (!cameraOff || !!screen) && (calls._hasRealVideo(link.stream) || picturesCome(link));
}

/** After two offers have crossed, the browser may go on calling a track muted whose pictures it shows. */
function picturesCome({ pc }: CallLink): boolean {
  // Built from timeOrigin and now because the timestamps of the sources count on that same clock.
  // A picture from two seconds ago is recent enough, one from three seconds ago no longer is.
  const since = performance.timeOrigin + performance.now() - PICTURE_AWAITED;
  const isShown = (receiver: RTCRtpReceiver) => receiver.getSynchronizationSources().some(({ timestamp }) => timestamp > since);
  return pc.getReceivers().some(receiver => receiver.track.kind === 'video' && isShown(receiver));
}

/**
 * One suitable track is enough. A track that reports no width counts as 0 and so as no picture, as
 * does one exactly SMALLEST_PICTURE wide; a null stream gives false.
 */
export function _hasRealVideo(stream: MediaStream | null): boolean {
  return (stream?.getVideoTracks() ?? []).some(track => {
    const { width = 0 } = track.getSettings();
    return track.enabled && !track.muted && track.readyState === 'live' && width > SMALLEST_PICTURE;
  });
}
