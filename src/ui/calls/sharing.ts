// Shares the screen in place of the camera.
import { logCall, logMedia } from '../../core/native/log.ts';
import { nativeDisponible } from '../../core/native/native.ts';
import { creerPisteEcranNative } from '../../core/native/native-calls.ts';
import { type UserId, VIDEO_MAX_BITRATE } from '../../core/transport/protocol.ts';
import { toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { sameCall, stopTracks } from './capture.ts';
import type { CallLink, NativeScreen } from './types.ts';

const FRAME_RATE = 15;
const SHELL_SCREEN = { largeur: 720, imagesParSeconde: 8, qualite: 55 };

export async function toggleScreenShare(calls: CallManager): Promise<void> {
  if (calls.screenSharing) return calls._stopScreenShare();
  // Taken before the wait, because the system's picker can stay open until this call has ended and
  // another has begun.
  const isCurrent = sameCall(calls);
  // Also refuses a second picture when two presses have opened two pickers: the one that comes
  // late is stopped instead of used.
  const mayBegin = () => isCurrent() && calls.active && !calls.screenSharing;
  if (!navigator.mediaDevices?.getDisplayMedia) {
    // Here the page cannot capture the screen itself, so the native side supplies a track, which
    // is wrapped in a stream so that begin() treats both sources alike.
    const screen = await creerPisteEcranNative(SHELL_SCREEN);
    if (!mayBegin()) await screen?.arreter();
    else if (screen) await begin(calls, new MediaStream([screen.piste]), screen);
    else if (nativeDisponible()) toast('Partage d’écran refusé ou indisponible sur cet appareil.', 'warning', 9000);
    else toast('Le partage d’écran n’est possible que depuis l’application Android ou un ordinateur.', 'warning', 9000);
    return;
  }
  let screen: MediaStream;
  try {
    screen = await navigator.mediaDevices.getDisplayMedia({ video: { frameRate: FRAME_RATE }, audio: false });
  } catch (error) {
    console.warn('[kelvo] partage d’écran annulé', (error as Error).message);
    if (mayBegin()) toast('Partage d’écran annulé');
    return;
  }
  if (mayBegin()) await begin(calls, screen, null);
  else stopTracks(screen);
}

async function begin(calls: CallManager, screen: MediaStream, native: NativeScreen | null): Promise<void> {
  const isCurrent = sameCall(calls);
  const track = screen.getVideoTracks()[0]!;
  // All three fields are set before the first wait, so a second press meanwhile stops this sharing
  // rather than starting another.
  calls._ecranNatif = native;
  calls.screenStream = screen;
  calls.screenSharing = true;
  if (native) logMedia('partage d’écran natif démarré', { appel: calls.callId });
  // The browser has a button of its own that ends it
  track.addEventListener('ended', () => calls.screenStream === screen && calls._stopScreenShare());
  await calls._replaceVideoTrack(track);
  if (!isCurrent()) return;
  calls._render();
  calls._broadcastMedia();
}

export async function _stopScreenShare(calls: CallManager): Promise<void> {
  if (!calls.screenSharing) return;
  const isCurrent = sameCall(calls);
  const { _ecranNatif: native, screenStream, localStream } = calls;
  // Cleared before the first wait, so that a second stop returns at once. The sources are kept in
  // local variables, since they still have to be closed.
  calls.screenSharing = false;
  calls._ecranNatif = null;
  calls.screenStream = null;
  await native?.arreter();
  stopTracks(screenStream);
  if (!isCurrent()) return;
  // Puts the camera's track back, or null when there is none, which leaves the sender in place but
  // sends no picture.
  await calls._replaceVideoTrack(localStream?.getVideoTracks()[0] ?? null);
  if (!isCurrent()) return;
  calls._render();
  calls._broadcastMedia();
}

export async function _replaceVideoTrack(calls: CallManager, track: MediaStreamTrack | null): Promise<void> {
  const toNegotiate: UserId[] = [];
  for (const [peerId, link] of calls._tousLesLiens()) {
    // One link that fails is only logged, so the others still get the new track.
    try {
      if (await replaceOn(calls, link, track)) toNegotiate.push(peerId);
    } catch (error) {
      console.warn('[kelvo] remplacement de piste impossible', (error as Error).message);
    }
  }
  if (toNegotiate.length) logCall('partage d’écran : renégociation nécessaire', { liens: toNegotiate.length });
  // Negotiations run one after another, and a member may leave during an earlier one, hence the
  // second look at peers.
  for (const peerId of toNegotiate) if (calls.peers.has(peerId)) await calls._negotiate(peerId);
  calls._attachLocalVideo();
}

/** Puts the picture on one link; answers whether the other side has to agree to it. */
async function replaceOn(calls: CallManager, link: CallLink, track: MediaStreamTrack | null): Promise<boolean> {
  const { pc } = link;
  let isNew = false;
  // Remembered on the link because a sender emptied with replaceTrack(null) has no track left, and
  // a search by kind would miss it next time.
  link.videoSender ??= pc.getSenders().find(sender => sender.track?.kind === 'video') ?? null;
  if (link.videoSender) await link.videoSender.replaceTrack(track);
  else if (track) {
    // In the stream that carries the sound, or it would take its place
    link.videoSender = pc.addTrack(track, link.fluxLocal);
    isNew = true;
  }
  if (!track || !link.videoSender) return false;
  calls._capSender(link.videoSender, link.capVideo ?? VIDEO_MAX_BITRATE);
  const line = pc.getTransceivers().find(({ sender }) => sender === link.videoSender);
  // A line that is "recvonly" or "inactive" would carry nothing of ours. Changing its direction
  // takes effect only after negotiation, whereas replaceTrack alone needs none.
  if (line && !line.direction.startsWith('send')) {
    line.direction = 'sendrecv';
    isNew = true;
  }
  return isNew;
}
