// The connections between the people of a call: offers, answers and candidates.
import { CANDIDATES_MAX } from '../../core/calls/signals.ts';
import type { Signal } from '../../core/calls/types.ts';
import { logCall, logError, logMedia, logNet, logSdp, sdpDirections } from '../../core/native/log.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { DEFAULT_ICE_SERVERS } from '../../core/transport/rtc.ts';
import type { CallManager } from './call.ts';
import { maintenant } from './clock.ts';
import { addCandidates, closeLink, closing, whileOpen } from './connection.ts';
import { sendAnswer } from './signals.ts';
import type { CallLink, LinkOptions } from './types.ts';

/** The first candidate leaves at once, those that follow together: each signal may have to cross the server. */
const CANDIDATE_BATCH = 200;
/** What has not connected by then is treated as broken. */
const CONNECTION_AWAITED = 20_000;
/**
 * In milliseconds. _maybeConnected starts the interval that redraws the tiles at this pace, and
 * each tick does nothing while no call is active.
 */
const TILES_EVERY = 1500;
/** So long after the first sound the caller has no doubts any more about which device he talks to. */
const CHOICE_OVER = 10_000;
/**
 * How many milliseconds watchForGoodbye keeps a link whose transport has closed, in case a new
 * connection takes its place under the same peer id.
 */
const NEW_LINK_AWAITED = 3000;
/**
 * Error codes of the STUN protocol itself lie below this limit; the browser uses 701 for a server
 * it could not reach. Codes under 700 are passed over without a log line.
 */
const SERVER_UNREACHABLE = 700;

/**
 * Keeps the promise, not its result, so callers who come while the request is still running share
 * it. Later callers get the same list for as long as _preparationIce stays set.
 */
export function _prepareIce(calls: CallManager): Promise<RTCIceServer[]> {
  calls._preparationIce ??= askForServers(calls);
  return calls._preparationIce;
}

async function askForServers(calls: CallManager): Promise<RTCIceServer[]> {
  const { app } = calls;
  // A failed refresh does not reject: it falls back to the servers of the known configuration, or
  // to an empty list. _createPeer treats an empty list like a missing one and goes on to its own
  // defaults.
  const servers: RTCIceServer[] = await app.refreshIceServers().catch(() => app.serverConfig?.iceServers ?? []);
  calls.iceServers = servers;
  if (!calls._relaisManquantSignale && !calls._turnDisponible()) {
    calls._relaisManquantSignale = true;
    logCall('aucun relais TURN configuré : appel direct uniquement', { serveurs: servers.length });
  }
  return servers;
}

/**
 * Gives the link to a peer and makes it if there is none. Null means an empty id, this user's own
 * id, or no link possible yet; in that last case the peer waits in pendingPeers.
 */
export function _touchPeer(calls: CallManager, peerId: UserId): CallLink | null {
  const self = calls.app.me!.id;
  if (!peerId || peerId === self) return null;
  if (!calls.localStream) {
    calls.pendingPeers.add(peerId);
    return null;
  }
  const known = calls.peers.get(peerId);
  // The order matters: a link in use comes first, then one prepared while ringing, and a fresh
  // connection is made when neither exists.
  const link = known ?? calls._adopterPreOffre(peerId) ?? newLink(calls, peerId);
  if (!link) {
    calls.pendingPeers.add(peerId);
    return null;
  }
  // Fresh means that no description has been set on either side and no offer has been begun.
  // Without this test each further touch of the same peer could start another first offer.
  const isNew = !link.offered && !link.pc.localDescription && !link.pc.remoteDescription;
  // The caller offers, to everybody; of two who were invited, the one with the smaller id
  const offers = calls.role === 'caller' || (!calls.appelants.has(peerId) && self < peerId);
  // With two invited peers "a" and "b", "a" offers because "a" < "b", while "b" gets false from
  // the same test and waits. A link that was already known is offered anew from here by the caller
  // alone.
  if (isNew && offers && (!known || calls.role === 'caller')) void calls._negotiate(peerId);
  calls._render();
  return link;
}

function newLink(calls: CallManager, peerId: UserId): CallLink | null {
  const link = calls._createPeer(peerId);
  if (link) calls._enterLink(peerId, link);
  return link;
}

/**
 * A link prepared in advance may have connected or received its stream before it was in peers,
 * when followState turned its events away. So what has happened already is caught up on here. The
 * entry in peers has to come first, since followState ignores a link that it does not find there.
 */
export function _enterLink(calls: CallManager, peerId: UserId, link: CallLink): void {
  calls.peers.set(peerId, link);
  calls._scheduleWatchdog(peerId, link, CONNECTION_AWAITED);
  const { iceConnectionState: ice, connectionState } = link.pc;
  if (ice === 'connected' || ice === 'completed') calls.marquerLatence('iceConnecte');
  if (connectionState === 'connected') followState(calls, peerId, link);
  if (link.stream) calls._attachStream(peerId, link);
}

/**
 * Builds the connection with its tracks and handlers but does not put it into peers; newLink does
 * that through _enterLink. Without options the link uses the local stream of the call. Without any
 * stream the result is null.
 */
export function _createPeer(
  calls: CallManager,
  peerId: UserId,
  { flux = calls.localStream, preOffre = false, iceDiffere = false }: LinkOptions = {},
): CallLink | null {
  if (!flux) {
    logError('lien sans flux local : création impossible', { a: peerId });
    return null;
  }
  const { app } = calls;
  // The length is tested because an empty array is not nullish: with ?? alone it would win over
  // the configuration and leave the connection without servers.
  const iceServers = calls.iceServers?.length ? calls.iceServers : (app.serverConfig?.iceServers ?? DEFAULT_ICE_SERVERS);
  // No pool of candidates: with one, the first restart would gather none
  const pc = new RTCPeerConnection({ iceServers, bundlePolicy: 'max-bundle' });
  const self = app.me!.id;
  // Both sides compute polite from the same two ids, so exactly one of them gets true: between "a"
  // and "b" it is "b". _applyOffer relies on this when two offers cross.
  const link: CallLink = {
    pc,
    ...closing(),
    stream: null,
    state: 'connecting',
    pendingCandidates: [],
    polite: self > peerId,
    preOffre,
    iceDiffere,
    reponsePrete: false,
    reponseSansCamera: false,
    preOffrePromesse: null,
    needOfferAt: 0,
    needOfferCount: 0,
    fluxLocal: flux,
    videoSender: null,
    makingOffer: false,
    answering: false,
    offered: false,
    pendingLocal: [],
    iceTimer: null,
    iceSent: 0,
    iceReceived: 0,
    capVideo: null,
    cheminVu: null,
    cheminApplique: null,
    budgetTimer: null,
    watchdog: null,
    niveauWatch: null,
    audioAlarmAt: 0,
    playbackPosition: -1,
    playbackStuck: 0,
    playbackWarned: false,
  };
  calls.recoveries.set(peerId, 0);
  // The tracks go in before listen runs, because listen looks for the video sender among the
  // senders that exist by then.
  addTracks(calls, link);
  calls._limitOutgoing(pc, link);
  const { polite } = link;
  const pistes = flux.getTracks().map(({ kind, enabled, muted, label }) => ({ kind, enabled, muted, label }));
  logCall('lien créé', { a: peerId, cote: polite ? 'répondeur' : 'initiateur', polite, pistes, preOffre, iceDiffere });
  listen(calls, peerId, link);
  // Candidates that arrived before the link existed move into it and wait for the remote
  // description. The entry in preIce goes away, so a later link to this peer does not get them
  // again.
  link.pendingCandidates = calls.preIce.get(peerId) ?? [];
  calls.preIce.delete(peerId);
  return link;
}

/** Each track by itself: an audio call opens no line for pictures. A screen that is shared goes in the place of the camera. */
function addTracks({ screenSharing, screenStream }: CallManager, { pc, fluxLocal }: CallLink): void {
  for (const track of fluxLocal.getAudioTracks()) pc.addTrack(track, fluxLocal);
  // The picture is added under the local stream even when it comes from the screen, so the other
  // side receives sound and picture as one stream. If the shared screen has no video track, the
  // camera is used.
  const picture = (screenSharing && screenStream?.getVideoTracks()[0]) || fluxLocal.getVideoTracks()[0];
  if (picture) pc.addTrack(picture, fluxLocal);
  else logCall('appel sans vidéo : aucune ligne vidéo ouverte');
}

function listen(calls: CallManager, peerId: UserId, link: CallLink): void {
  const { pc } = link;
  link.videoSender = pc.getSenders().find(({ track }) => track?.kind === 'video') ?? null;
  pc.onicecandidate = ({ candidate }) => takeLocalCandidate(calls, peerId, link, candidate);
  pc.onicecandidateerror = ({ errorCode, errorText, url }) => {
    if (errorCode < SERVER_UNREACHABLE) return;
    calls._trace('ice-error', peerId, url, `${errorCode} ${errorText}`);
    logNet('serveur ICE injoignable', { url, code: errorCode, texte: errorText });
  };
  pc.oniceconnectionstatechange = () => {
    const { iceConnectionState: state } = pc;
    logNet('état ICE', { a: peerId, etat: state });
    // A link from before the answer does not count for the timing yet; _enterLink makes up for it
    // once the link is in use.
    if (!link.preOffre && (state === 'connected' || state === 'completed')) calls.marquerLatence('iceConnecte');
  };
  pc.ontrack = event => takeTrack(calls, peerId, link, event);
  pc.onconnectionstatechange = () => followState(calls, peerId, link);
  pc.onnegotiationneeded = async () => {
    // A link's first offer is made by whose turn it is. Later ones are needed when an answer had no room for all that this side sends
    if (!pc.remoteDescription) return;
    // The origin line of the local description carries a version that rises with a new offer or
    // answer. If it goes from 2 to 3 during the wait, another exchange has taken place and this
    // request is dropped.
    const before = exchangeOf(pc);
    if (!(await calls._attendreLienEtabli(pc)) || calls.peers.get(peerId) !== link) return;
    if (exchangeOf(pc) === before) await calls._negotiate(peerId); // otherwise the browser asks again if it is still needed
  };
}

/** Names the last exchange that this side took part in. */
const exchangeOf = (pc: RTCPeerConnection): string | undefined => /^o=.*$/m.exec(pc.localDescription?.sdp ?? '')?.[0];

/**
 * Say the first candidate comes at 0 ms and three more at 10, 50 and 120 ms. The first leaves at
 * once, the second starts the timer, and all three go together at about 210 ms. A null candidate
 * ends the gathering and sends what is left without waiting for the timer.
 */
function takeLocalCandidate(calls: CallManager, peerId: UserId, link: CallLink, candidate: RTCIceCandidate | null): void {
  if (!candidate) {
    if (!link.iceDiffere) calls._flushCallCandidates(peerId, link);
    return;
  }
  link.iceSent += 1;
  const isFirst = link.iceSent === 1;
  if (isFirst) logNet('premier candidat ICE émis', { a: peerId, type: candidate.type, protocole: candidate.protocol });
  // While candidates are held back, the caller may still send those that pass this test. They
  // return before the push below, so a later flush does not send them twice.
  if (link.iceDiffere && calls.role === 'caller' && calls._candidatSûrAvantAccept(candidate)) {
    void calls._signal(peerId, { action: 'ice', callId: calls.callId!, candidate: candidate.toJSON() });
    logNet('candidat hôte mDNS émis avant acceptation', { a: peerId });
    return;
  }
  link.pendingLocal.push(candidate.toJSON());
  // Held candidates have been counted in iceSent all the same. After the hold ends, the next one
  // is therefore not the first and goes through the timer.
  if (link.iceDiffere) return;
  if (isFirst) calls._flushCallCandidates(peerId, link);
  else link.iceTimer ??= setTimeout(() => calls._flushCallCandidates(peerId, link), CANDIDATE_BATCH);
}

/**
 * Clears the timer first, so that the next candidate can start a new one. splice empties the list
 * in place, and candidates that come afterwards belong to the next batch.
 */
export function _flushCallCandidates(calls: CallManager, peerId: UserId, link: CallLink): void {
  clearTimeout(link.iceTimer!);
  link.iceTimer = null;
  const { callId } = calls;
  const candidates = link.pendingLocal.splice(0);
  if (!candidates.length) {
    logNet('collecte ICE terminée', { a: peerId, emis: link.iceSent, recus: link.iceReceived });
    return;
  }
  if (!callId) return;
  const [candidate] = candidates;
  // One candidate goes in the field candidate, two or more go as a list in candidates.
  void calls._signal(peerId, { action: 'ice', callId, ...(candidates.length > 1 ? { candidates } : { candidate }) });
}

export async function _onIce(calls: CallManager, from: UserId, { candidates = [] }: Signal<'ice'>): Promise<void> {
  const link = calls.peers.get(from) ?? calls._preOffres.get(from);
  if (!link) {
    // Without a link the candidates wait under the sender's id until _createPeer picks them up.
    // The negative slice keeps the newest CANDIDATES_MAX and lets the oldest fall away.
    calls.preIce.set(from, [...(calls.preIce.get(from) ?? []), ...candidates].slice(-CANDIDATES_MAX));
    return;
  }
  link.iceReceived += candidates.length;
  // Before the answer a ringing device tries no path: whoever calls would learn where it is
  const mayTry = link.pc.remoteDescription && !(link.preOffre && calls.role === 'callee');
  // The browser refuses candidates while there is no remote description. _applyOffer and _onAnswer
  // add the waiting ones as soon as they have set it.
  if (mayTry) await addCandidates(link, candidates);
  else link.pendingCandidates = [...link.pendingCandidates, ...candidates].slice(-CANDIDATES_MAX);
}

/**
 * Makes and sends an offer, the first or a later one. makingOffer is set before the first await,
 * so a second call in the meantime returns at once. That also covers a link made by _touchPeer
 * just below, which may already have started its own negotiation.
 */
export async function _negotiate(calls: CallManager, peerId: UserId): Promise<void> {
  const link = calls.peers.get(peerId) ?? calls._touchPeer(peerId);
  const { callId } = calls;
  if (!link || link.makingOffer || !callId) return;
  const { pc } = link;
  if (link.answering || pc.signalingState !== 'stable') {
    logCall('négociation déjà en cours : pas de seconde offre', { a: peerId, etat: pc.signalingState });
    return;
  }
  link.makingOffer = true;
  // Marks a first offer only, one made before anything came from the other side. _applyOffer reads
  // this to tell whether the connection has to be replaced.
  link.offered ||= !pc.remoteDescription;
  try {
    // Without an argument the browser creates the offer itself and sets it in one step, so no
    // other description can slip in between.
    await whileOpen(link, pc.setLocalDescription());
    link.makingOffer = false;
    const { sdp = '', type } = pc.localDescription ?? {};
    // The other side's offer may have taken its place
    if (type !== 'offer' || calls.peers.get(peerId) !== link) return;
    await calls._sendOffer(peerId, sdp);
    const directions = sdpDirections(sdp);
    logSdp('offre envoyée', { a: peerId, directions });
    tellOneWay('attention : lignes non symétriques dans notre offre', peerId, directions);
  } catch (error) {
    // If the link was dropped or replaced during the wait, its failure no longer concerns the call
    // and is not reported.
    if (calls.peers.get(peerId) !== link) return;
    console.warn('[kelvo] offre impossible', error);
    logError('offre SDP impossible', { a: peerId, message: (error as Error).message });
  } finally {
    link.makingOffer = false;
  }
}

export async function _sendOffer(calls: CallManager, peerId: UserId, sdp: string): Promise<void> {
  const { callId, video, screenSharing } = calls;
  // A shared screen counts as video too, even when the camera is off.
  if (callId) await calls._signal(peerId, { action: 'offer', callId, sdp, video: video || screenSharing });
}

function tellOneWay(message: string, peerId: UserId, directions: string[]): void {
  if (directions.some(line => !line.endsWith('=sendrecv'))) logCall(message, { a: peerId, directions });
}

export async function _onOffer(calls: CallManager, from: UserId, detail: Signal<'offer'>): Promise<void> {
  if (!calls.active) return;
  calls.marquerLatence('offreRecue');
  const { sdp } = detail;
  // While it rings, the offer is kept for the moment of accepting, unless a link prepared for this
  // sender exists already. An answer is prepared in advance in both cases. Once accepted, an offer
  // that comes before the local stream waits in pendingOffers, where a newer one replaces it.
  if (calls.state === 'ringing' && !calls._accepting) {
    if (!calls._preOffres.has(from)) calls.pendingOffers.set(from, sdp);
    void calls._precalculerReponseAnticipee(from, sdp, detail);
  } else if (calls.localStream) await calls._applyOffer(from, sdp);
  else calls.pendingOffers.set(from, sdp);
}

export async function _applyOffer(calls: CallManager, from: UserId, sdp: string): Promise<void> {
  const known = calls.peers.get(from);
  if (known?.offered && !known.pc.remoteDescription && known.polite && calls.role !== 'caller') {
    // A connection that takes its first offer back finds no way any more
    calls._dropPeer(from);
    // The dropped link had collected candidates of the other side. Back in preIce, they reach the
    // new link that _touchPeer creates below. That link makes no offer of its own: this side is
    // polite, so its id is the larger one, and it is not the caller.
    calls.preIce.set(from, known.pendingCandidates);
  }
  const link = calls._touchPeer(from);
  const { callId } = calls;
  if (!link || !callId) {
    logError('offre reçue sans pouvoir créer de lien', { de: from, micro: !!calls.localStream });
    return;
  }
  const { pc } = link;
  // An offer of our own is under way or unanswered. When "a" and "b" offer at the same moment, "a"
  // ignores the offer of "b", while "b" withdraws its own and answers. Without this split both
  // could give way, or neither.
  const collision = link.makingOffer || pc.signalingState !== 'stable';
  if (collision && !link.polite) {
    logSdp('offres croisées : la nôtre reste', { de: from });
    // Whoever makes a first offer too has not kept ours
    if (!pc.remoteDescription && pc.localDescription) void calls._sendOffer(from, pc.localDescription.sdp);
    return;
  }
  try {
    // Set before the first await, so that _negotiate begins no offer while the answer is being
    // made.
    link.answering = true;
    if (!pc.remoteDescription) link.offered = false; // an own first offer gives way to this one
    await whileOpen(link, pc.setRemoteDescription({ type: 'offer', sdp })); // takes an own offer back by itself
    await whileOpen(link, pc.setLocalDescription());
    link.answering = false;
    // After each wait the link is compared with the one in peers: it may have been dropped or
    // replaced, and an old link must not change the state of the call.
    if (calls.peers.get(from) !== link) return;
    const answer = pc.localDescription!.sdp;
    // Its acknowledgement may take a while, and the signals of the others wait behind this one
    void sendAnswer(calls, from, link);
    calls.marquerLatence('reponseEnvoyee');
    await addCandidates(link, link.pendingCandidates.splice(0)); // they would only have held up the answer
    if (calls.peers.get(from) !== link) return;
    if (calls._accepteAt) {
      logCall('réponse SDP envoyée au décrochage', { a: from, ms: Math.round(maintenant() - calls._accepteAt) });
    }
    const directions = sdpDirections(answer);
    logSdp('offre reçue, réponse envoyée', { de: from, recues: sdpDirections(sdp), envoyees: directions, collision });
    tellOneWay('attention : notre réponse n’est pas symétrique — un sens sera muet', from, directions);
    if (calls.state === 'ringing') calls.state = 'connecting';
    calls._render();
  } catch (error) {
    if (calls.peers.get(from) !== link) return;
    console.warn('[kelvo] réponse impossible', error);
    logError('réponse SDP impossible', { de: from, message: (error as Error).message, etat: pc.signalingState });
  } finally {
    link.answering = false;
  }
}

export async function _onAnswer(calls: CallManager, from: UserId, { sdp }: Signal<'answer'>): Promise<void> {
  const link = calls.peers.get(from) ?? calls._adopterPreOffre(from);
  if (!link) {
    logCall('réponse SDP sans lien correspondant, écartée', { de: from });
    return;
  }
  const { pc } = link;
  // In the stable state no offer of ours is open, so this answer is a repeat or comes too late.
  if (pc.signalingState === 'stable') {
    logCall('réponse SDP écartée : négociation déjà terminée', { de: from });
    return;
  }
  try {
    await whileOpen(link, pc.setRemoteDescription({ type: 'answer', sdp }));
    if (calls.peers.get(from) !== link) return;
    calls._libererCandidats(from);
    calls.pendingInvites.delete(from);
    await addCandidates(link, link.pendingCandidates.splice(0));
    if (calls.peers.get(from) !== link) return;
    logSdp('réponse reçue', { de: from, directions: sdpDirections(sdp) });
    calls._maybeConnected();
  } catch (error) {
    if (calls.peers.get(from) !== link) return;
    const { message } = error as Error;
    const etat: string = pc.signalingState;
    // The state can change between the check above and the browser's own. A refusal for that
    // reason is expected and logged without an error.
    if (/wrong state/i.test(message)) {
      logCall('réponse SDP redondante écartée', { de: from, etat });
      return;
    }
    console.warn('[kelvo] réponse refusée', error);
    const lecture = etat === 'stable' ? 'la réponse correspond à une offre remplacée' : 'état inattendu';
    logError('réponse refusée', { de: from, message, etat, offreEnCours: link.makingOffer, lecture });
  }
}

/**
 * A track with a stream makes that stream the link's own. Tracks without one are gathered in a
 * single MediaStream made here, so sound and picture still arrive together.
 */
function takeTrack(calls: CallManager, peerId: UserId, link: CallLink, { track, streams: [stream] }: RTCTrackEvent): void {
  if (stream) link.stream = stream;
  else {
    link.stream ??= new MediaStream();
    link.stream.addTrack(track); // one that is in it already stays
  }
  calls._surveillerNiveauDistant(peerId, link);
  const { kind, muted, enabled } = track;
  const pistes = link.stream.getTracks().map(one => one.kind);
  logMedia('piste reçue', { de: peerId, kind, muted, enabled, pistes, avecFlux: !!stream });
  // The sound's context keeps every track that it has measured. If these held the link, no connection would ever be freed
  track.onmute = () => logMedia('piste coupée par le pair', { de: peerId, kind });
  track.onunmute = () => {
    logMedia('piste rétablie', { de: peerId, kind });
    if (kind === 'audio' && calls.peers.has(peerId)) calls._playAll();
  };
  track.onended = () => logMedia('piste terminée', { de: peerId, kind });
  // The stream stays on the link unattached until _enterLink attaches it.
  if (link.preOffre) {
    logMedia('piste reçue en pré-offre, en attente du décrochage', { de: peerId, kind });
    return;
  }
  calls._attachStream(peerId, link);
  calls._refreshVideoCaps();
}

/**
 * Carries the browser's connection state over to the link and the call. A link marked reconnecting
 * keeps that mark while the browser reports connecting, and loses it once it is connected.
 */
function followState(calls: CallManager, peerId: UserId, link: CallLink): void {
  const { connectionState: state, iceConnectionState: ice, signalingState: signalisation } = link.pc;
  logCall('état de connexion', { a: peerId, etat: state, ice, signalisation });
  if (link.preOffre || calls.peers.get(peerId) !== link) return;
  if (state === 'connected') {
    calls.recoveries.set(peerId, 0);
    link.state = 'connected';
    calls.marquerLatence('pcConnecte');
    watchForGoodbye(calls, peerId, link);
    // Whoever comes later, or was cut off, has missed what was said of it
    if (calls.state === 'connected') calls._broadcastMedia([peerId]);
    calls._maybeConnected();
  } else if (state === 'failed') void calls._attemptRecovery(peerId, link);
  else if (state === 'disconnected') {
    link.state = 'reconnecting';
    calls._scheduleWatchdog(peerId, link);
  } else if (link.state !== 'reconnecting') link.state = 'connecting';
  calls._render();
}

/** A page that closes says so on its connections, and has no time for more. */
function watchForGoodbye(calls: CallManager, peerId: UserId, link: CallLink): void {
  // With max-bundle the tracks share one transport, so the first one found speaks for the whole
  // connection.
  const transport = [...link.pc.getReceivers(), ...link.pc.getSenders()].find(one => one.transport)?.transport;
  if (!transport) return;
  transport.onstatechange = () => {
    // Whoever is told that this side leaves closes too; that is no leave of theirs
    const isOver = calls.callId === calls._leftCall;
    if (transport.state !== 'closed' || calls.peers.get(peerId) !== link || isOver) return;
    // If the peer who invited us closes 4 s after the start, the link waits for a new connection;
    // at 12 s the peer counts as gone at once. For other peers there is no wait.
    if (peerId !== calls.invitedBy || Date.now() - calls.startedAt! > CHOICE_OVER) return calls._memberGone(peerId, 'leave');
    // Whoever hears two devices answer may begin the connection anew: the offer for it is on its way
    link.state = 'reconnecting';
    calls._render();
    // The comparison is by object: a new link under the same id makes this timer do nothing.
    setTimeout(() => calls.peers.get(peerId) === link && calls._memberGone(peerId, 'leave'), NEW_LINK_AWAITED);
  };
}

export function _dropPeer(calls: CallManager, peerId: UserId): void {
  calls._fermerPreOffre(peerId);
  const link = calls.peers.get(peerId);
  if (!link) return;
  // Taken out before it is closed, so that handlers and waits which still end find another link or
  // none in peers and stop.
  calls.peers.delete(peerId);
  closeLink(link);
  for (const held of [calls.pendingAccepts, calls.recoveries, calls.remoteMedia, calls.niveauxDistants, calls.quality]) {
    held.delete(peerId);
  }
  if (calls._orateurActif === peerId) {
    clearTimeout(calls._orateurTimer!);
    calls._orateurTimer = null;
    calls._orateurActif = null;
    calls._appliquerOrateur();
  }
  calls._removeTile(peerId);
  if (calls.peers.size) calls._refreshVideoCaps();
}

/**
 * One connected peer is enough. It can be called repeatedly: the block below runs when the call
 * enters the connected state, while drawing and playing happen each time.
 */
export function _maybeConnected(calls: CallManager): void {
  if (![...calls.peers.values()].some(({ state }) => state === 'connected')) return;
  if (calls.state !== 'connected') {
    calls.state = 'connected';
    // Kept if set already, so a call that returns to the connected state goes on counting from its
    // first connection.
    calls.startedAt ??= Date.now();
    calls.marquerLatence('connecte');
    calls._journaliserLatence();
    clearTimeout(calls.timeoutId!);
    calls._stopRingtone();
    calls._startTimer();
    calls._startStats();
    calls._surveillerPremierAudio();
    calls._startLiveness();
    calls._startMicWatch({ reinitialiser: false });
    calls._broadcastMedia();
    // An interval from an earlier entry into this state is stopped first, otherwise two would draw
    // side by side.
    clearInterval(calls.tileTimer!);
    calls.tileTimer = setInterval(() => calls.active && calls._renderTiles(), TILES_EVERY);
  }
  calls._render();
  calls._playAll();
}
