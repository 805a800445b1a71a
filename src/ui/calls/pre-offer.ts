// Connections that are prepared while it still rings.
import { PRE_OFFRE_ACTIVE } from '../../core/calls/signals.ts';
import type { Signal } from '../../core/calls/types.ts';
import { logCall, logError, sdpDirections } from '../../core/native/log.ts';
import { type UserId, VIDEO_MAX_BITRATE } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import { maintenant, pause } from './clock.ts';
import { addCandidates, closeLink, isHeld, whileOpen } from './connection.ts';
import { sendAnswer } from './signals.ts';
import type { CallLink } from './types.ts';

/**
 * The m flag lets the pattern match at the start of a line inside the description, not only at the
 * very beginning.
 */
const SDP_VIDEO = /^m=video/m;
/**
 * Milliseconds between two looks at the state in _attendreLienEtabli.
 */
const ESTABLISHED_EVERY = 100;
/** How long a camera waits for proof that the caller has the answer. */
const ANSWER_CONFIRMED = 1200;

/**
 * Covers links in use and prepared ones alike, so that neither side prepares a second connection
 * to the same person.
 */
const hasLink = ({ peers, _preOffres }: CallManager, peerId: UserId) => peers.has(peerId) || _preOffres.has(peerId);

/**
 * Tells the inviter that this device can take an offer while it rings. Nothing is sent if the
 * invitation did not announce preOffre, or once the person is answering.
 */
export function _annoncerPreOffre(calls: CallManager, peerId: UserId, { preOffre }: Signal<'invite'>): void {
  if (!PRE_OFFRE_ACTIVE || !preOffre || calls.state !== 'ringing' || calls._accepting || hasLink(calls, peerId)) return;
  void calls._signal(peerId, { action: 'pre-offer-ready', callId: calls.callId! });
  calls.marquerLatence('preOffrePrete');
  logCall('pré-offre annoncée à l’appelant', { a: peerId });
}

/**
 * Creates a link and sends its offer before the other person has answered. The link waits in
 * _preOffres, apart from `peers`, until _adopterPreOffre moves it. Null means that nothing was
 * begun; the promise is also kept on the link, where _renvoyerOffre waits for it.
 */
export function _preparerOffreAnticipee(calls: CallManager, peerId: UserId): Promise<unknown> | null {
  if (!PRE_OFFRE_ACTIVE || calls.screenSharing || !calls.localStream || hasLink(calls, peerId)) return null;
  const link = calls._createPeer(peerId, { preOffre: true, iceDiffere: true });
  if (!link) return null;
  calls._preOffres.set(peerId, link);
  link.preOffrePromesse = offerAhead(calls, peerId, link);
  return link.preOffrePromesse;
}

async function offerAhead(calls: CallManager, peerId: UserId, link: CallLink): Promise<void> {
  const { callId, video } = calls;
  const { pc } = link;
  link.makingOffer = true;
  link.offered = true;
  try {
    // Without an argument the browser makes the description that fits the signalling state: an
    // offer here, an answer in answerAhead.
    await whileOpen(link, pc.setLocalDescription());
    if (!isHeld(calls, peerId, link)) return;
    const { sdp } = pc.localDescription!;
    await calls._signal(peerId, { action: 'offer', callId: callId!, sdp, video, preOffre: true });
    if (!isHeld(calls, peerId, link)) return;
    calls.marquerLatence('offreAnticipee');
    logCall('offre anticipée envoyée', { a: peerId, video, directions: sdpDirections(sdp) });
  } catch (error) {
    // A link that was given up during a wait is expected to fail, so this is neither logged nor
    // closed again.
    if (!isHeld(calls, peerId, link)) return;
    console.warn('[kelvo] pré-offre impossible', error);
    logError('pré-offre SDP impossible', { a: peerId, message: (error as Error).message });
    calls._fermerPreOffre(peerId);
  } finally {
    link.makingOffer = false;
  }
}

/**
 * Prepares the answer while it still rings, but does not send it: that is left to
 * _envoyerReponsesAnticipees. Null means that the offer has to go the usual way, for instance
 * because work for this person is under way already, or because an offer with a video line came
 * for a call without video.
 */
export function _precalculerReponseAnticipee(
  calls: CallManager,
  peerId: UserId,
  sdp: string,
  { preOffre }: Signal<'offer'>,
): Promise<CallLink | null> {
  const isPossible =
    PRE_OFFRE_ACTIVE &&
    !calls._preOffres.has(peerId) &&
    !calls._preOffresEnCours.has(peerId) &&
    calls.state === 'ringing' &&
    !calls._accepting &&
    (calls.video || !SDP_VIDEO.test(sdp));
  if (!isPossible) return Promise.resolve(null);
  const work = answerAhead(calls, peerId, sdp, !!preOffre).finally(() => {
    // Removes only its own entry: _fermerPreOffre may have deleted it meanwhile, and newer work
    // for the same person may stand in its place.
    if (calls._preOffresEnCours.get(peerId) === work) calls._preOffresEnCours.delete(peerId);
  });
  calls._preOffresEnCours.set(peerId, work);
  return work;
}

async function answerAhead(calls: CallManager, peerId: UserId, sdp: string, preOffre: boolean): Promise<CallLink | null> {
  const { callId, video } = calls;
  const isCurrent = () => calls.callId === callId && calls.state === 'ringing';
  // This wait may outlast the ringing, which is why isCurrent is asked before a link is created.
  await calls._preparationAppel;
  // The sound loaded in advance comes first, then a local stream that has a sound track. With
  // neither, nothing is prepared.
  const flux = calls._fluxAudioPrecharge ?? (calls.localStream?.getAudioTracks().length ? calls.localStream : null);
  if (!isCurrent() || !flux) return null;
  const link = calls._createPeer(peerId, { flux, preOffre: true, iceDiffere: true });
  if (!link) return null;
  calls._preOffres.set(peerId, link);
  try {
    await whileOpen(link, link.pc.setRemoteDescription({ type: 'offer', sdp: withoutCandidates(sdp) }));
    await whileOpen(link, link.pc.setLocalDescription());
    if (!isHeld(calls, peerId, link)) return null;
    // From here the link holds a finished answer that nobody has received. In a video call it was
    // made without the camera, which _ajouterCameraAuxReponsesAnticipees adds later.
    link.reponsePrete = true;
    link.reponseSansCamera = video;
    // The offer has its answer now; left in the map, it would still look as if it were waiting for
    // one.
    calls.pendingOffers.delete(peerId);
    calls.marquerLatence('reponsePrecalculee');
    logCall('réponse SDP précalculée pendant la sonnerie', {
      de: peerId,
      preOffre,
      video,
      sansCamera: link.reponseSansCamera,
      candidats: link.pendingLocal.length,
    });
    return link;
  } catch (error) {
    if (!isHeld(calls, peerId, link)) return null;
    console.warn('[kelvo] précalcul de réponse impossible', error);
    logError('précalcul de réponse SDP impossible', { de: peerId, message: (error as Error).message });
    calls._fermerPreOffre(peerId);
    return null;
  }
}

/**
 * With an address to try, the browser would show the caller where this device is before anyone has answered. Lines end where the browser
 * ends them: one that holds another kind of line break is still a candidate to it.
 */
const withoutCandidates = (sdp: string): string =>
  sdp
    .split('\n')
    .filter(line => !line.includes('candidate'))
    .join('\n');

/**
 * Moves a prepared link among the participants. What it carries stays with it, such as a ready
 * answer, which _envoyerReponsesAnticipees looks for in `peers`.
 */
export function _adopterPreOffre(calls: CallManager, peerId: UserId): CallLink | null {
  const link = calls._preOffres.get(peerId);
  if (!link) return null;
  calls._preOffres.delete(peerId);
  link.preOffre = false;
  calls._enterLink(peerId, link);
  calls._refreshVideoCaps();
  calls._render();
  return link;
}

/**
 * Lets through only host candidates whose address is a .local name, behind which the browser hides
 * the real one. A line with "abc.local" as its fifth field and "typ host" passes; with "typ srflx"
 * it does not. Type and address are read from the line itself where the browser does not give them
 * as fields. Null, the end of the candidates, gives false.
 */
export function _candidatSûrAvantAccept(candidate: RTCIceCandidate | null): boolean {
  if (!candidate) return false;
  const { candidate: line, type, address } = candidate;
  const kind = type ?? /\btyp (\w+)/.exec(line)?.[1];
  return kind === 'host' && /\.local$/i.test(address ?? line.split(/\s+/)[4] ?? '');
}

/**
 * Sends the candidates held back so far, whether or not the link has been adopted. The flag is
 * lowered first, so a second call does nothing.
 */
export function _libererCandidats(calls: CallManager, peerId: UserId): void {
  const link = calls.peers.get(peerId) ?? calls._preOffres.get(peerId);
  if (!link?.iceDiffere) return;
  link.iceDiffere = false;
  calls._flushCallCandidates(peerId, link);
}

/**
 * Harmless when nothing is prepared. The link leaves the map before it is closed, and the entry of
 * the work under way goes too, so that another preparation may begin.
 */
export function _fermerPreOffre(calls: CallManager, peerId: UserId): void {
  const link = calls._preOffres.get(peerId);
  calls._preOffres.delete(peerId);
  if (link) closeLink(link);
  calls._preOffresEnCours.delete(peerId);
}

export function _fermerPreOffres(calls: CallManager): void {
  for (const peerId of [...calls._preOffres.keys()]) calls._fermerPreOffre(peerId);
  // Work that has not created its link yet has an entry only here, and the loop above does not
  // reach it.
  calls._preOffresEnCours.clear();
}

/**
 * Runs through the links that hold a finished answer. Each sends the answer first, then the own
 * candidates held back until now, and then takes in those of the other side that were waiting.
 */
export async function _envoyerReponsesAnticipees(calls: CallManager): Promise<void> {
  const { callId } = calls;
  for (const [peerId, link] of [...calls.peers]) {
    // The call is checked for each link, because adding candidates waits and the call may end in
    // between.
    if (!link.reponsePrete || calls.callId !== callId || !callId) continue;
    // Lowered before sending, so that a second run does not send the same answer again.
    link.reponsePrete = false;
    void sendAnswer(calls, peerId, link); // the others of a group would wait for its acknowledgement
    calls.marquerLatence('reponseEnvoyee');
    calls._libererCandidats(peerId);
    // splice(0) empties the list while taking it, so no candidate is added twice.
    await addCandidates(link, link.pendingCandidates.splice(0));
    const ms = Math.round(maintenant() - calls._accepteAt);
    logCall('réponse SDP précalculée envoyée au décrochage', { a: peerId, ms });
  }
}

/**
 * Links whose answer was not made in advance get the camera at once. The others must first show
 * that the caller has the answer, since a new offer can only follow a finished exchange.
 */
export async function _ajouterCameraAuxReponsesAnticipees(calls: CallManager): Promise<void> {
  const { callId } = calls;
  await calls._cameraAttendue;
  if (calls.callId !== callId) return;
  const camera = calls.localStream?.getVideoTracks()[0];
  calls._render();
  // Without a camera to add, the others are only told about the state of the media.
  if (!calls.video || !camera) return calls._broadcastMedia();
  for (const [, link] of calls.peers) if (!link.reponseSansCamera) addCamera(calls, link, camera);
  const links = [...calls.peers].filter(([, link]) => link.reponseSansCamera);
  // The links wait side by side, so a group takes no longer than ANSWER_CONFIRMED in all, not that
  // time for each.
  const established = await Promise.all(
    links.map(([, link]) => {
      link.reponseSansCamera = false;
      return calls._attendreLienEtabli(link.pc, ANSWER_CONFIRMED);
    }),
  );
  let added = 0;
  for (const [index, [peerId, link]] of links.entries()) {
    if (calls.callId !== callId) return;
    const { pc } = link;
    const { connectionState: etat, iceConnectionState: ice } = pc;
    // A link that was replaced, or has failed or closed, is passed over. One that is merely
    // unconfirmed is logged below and tried all the same.
    if (calls.peers.get(peerId) !== link || etat === 'failed' || etat === 'closed') continue;
    if (!established[index]) {
      logCall('pré-offre vidéo : réponse non confirmée, renégociation quand même', { a: peerId, etat, ice });
    }
    try {
      if (!addCamera(calls, link, camera)) continue;
      const line = pc.getTransceivers().find(one => one.sender === link.videoSender);
      // A line that only receives would leave the camera unsent. Those that begin with "send",
      // sendrecv and sendonly, stay as they are.
      if (line && !line.direction.startsWith('send')) line.direction = 'sendrecv';
      await calls._negotiate(peerId);
      added += 1;
    } catch (error) {
      console.warn('[kelvo] caméra non ajoutée', error);
      logError('caméra de pré-offre non ajoutée', { a: peerId, message: (error as Error).message });
    }
  }
  // The mark and the log entry are for a camera that was really added: with `added` at 0 neither
  // is made.
  if (!added || calls.callId !== callId) return;
  calls.marquerLatence('renegoVideo');
  const ms = Math.round(maintenant() - calls._accepteAt);
  logCall('pré-offre vidéo : caméra ajoutée après la réponse', { liens: added, ms });
  calls._render();
}

/** Puts the camera on a link that sends no picture yet; the browser asks for the exchange that this needs. */
function addCamera(calls: CallManager, link: CallLink, camera: MediaStreamTrack): boolean {
  // Returns false if a sender already has a picture; that one is remembered and its limit is left
  // alone. Only a new sender gets a limit, the link's own or VIDEO_MAX_BITRATE.
  const sender = link.pc.getSenders().find(({ track }) => track?.kind === 'video');
  link.videoSender = sender ?? link.pc.addTrack(camera, link.fluxLocal);
  if (!sender) calls._capSender(link.videoSender, link.capVideo ?? VIDEO_MAX_BITRATE);
  return !sender;
}

/**
 * Looks at least once, even with a bound of 0, then again after each pause. With a bound of 1200
 * it gives up after about a dozen pauses, and at once when the connection has failed or closed.
 */
export async function _attendreLienEtabli(pc: RTCPeerConnection, bound: number): Promise<boolean> {
  const begun = maintenant();
  for (;;) {
    const { connectionState: state, iceConnectionState: ice } = pc;
    if (state === 'connected' || ice === 'connected' || ice === 'completed') return true;
    if (state === 'failed' || state === 'closed' || maintenant() - begun >= bound) return false;
    await pause(ESTABLISHED_EVERY);
  }
}

/**
 * Brings the offer to a participant once more, adopting the prepared link if there is one. Without
 * any link the matter goes to _touchPeer.
 */
export async function _renvoyerOffre(calls: CallManager, peerId: UserId): Promise<void> {
  const link = calls.peers.get(peerId) ?? calls._adopterPreOffre(peerId);
  if (!link) {
    calls._touchPeer(peerId);
    return;
  }
  // An offer still being prepared is awaited, as a second one made beside it would not match its
  // answer. offerAhead catches its own errors, so a failure there is not thrown here.
  await link.preOffrePromesse;
  const { pc } = link;
  // After the wait the link may have been replaced, or the answer may have come: a remote
  // description shows that nothing needs repeating.
  if (calls.peers.get(peerId) !== link || pc.remoteDescription) return;
  calls._libererCandidats(peerId);
  // As it was: when it was only late its answer is on the way, and fits no other one
  if (pc.signalingState === 'have-local-offer') await calls._sendOffer(peerId, pc.localDescription!.sdp);
  else await calls._negotiate(peerId);
}
