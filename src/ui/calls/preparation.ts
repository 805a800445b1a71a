// Gets microphone and network ready before a call is answered.
import type { Signal } from '../../core/calls/types.ts';
import { logCall, logMedia } from '../../core/native/log.ts';
import { etatPrechargementAppelEntrant, libererMaterielAudio, preparerMaterielAudio } from '../../core/native/native-calls.ts';
import type { CallManager } from './call.ts';
import { stopTracks } from './capture.ts';
import { maintenant, settledWithin } from './clock.ts';
import type { LatencyMark } from './types.ts';

/** A microphone opened for a call that does not come is closed again. */
const PRELOAD_MAX = 30_000;
const SERVERS_AWAITED = 2000;
const QUICK_CAMERA = 300;
const FIRST_SOUND_EVERY = 250;
const FIRST_SOUND_AWAITED = 6000;

/**
 * A negative age, such as -1, is logged as null just like a missing preload, while 0 stays 0.
 */
const ageOf = (preload: { ageMs: number } | null): number | null => (preload && preload.ageMs >= 0 ? preload.ageMs : null);

/**
 * Callers share one run: while it is under way each of them gets the same promise, and once it has
 * settled the field is emptied so that a later call asks the shell again. A failure ends as a
 * warning and null, so whoever awaits it has nothing to catch.
 */
export function prechaufferMaterielAppelEntrant(calls: CallManager): Promise<MediaStream | null> {
  if (calls.active) return Promise.resolve(null);
  calls._prechauffageMateriel ??= openForExpectedCall(calls)
    .catch(error => {
      console.warn('[kelvo] préchauffage de l’appel impossible', (error as Error).message);
      return null;
    })
    .finally(() => {
      calls._prechauffageMateriel = null;
    });
  return calls._prechauffageMateriel;
}

async function openForExpectedCall(calls: CallManager): Promise<MediaStream | null> {
  const preload = await etatPrechargementAppelEntrant();
  if (!preload?.actif || calls.active) return null; // an ordinary start opens no microphone
  if (preload.pushTimestamp) calls.marquerLatence('push', preload.pushTimestamp);
  logCall('préchauffage matériel avant connexion', { appel: preload.callId, agePushMs: ageOf(preload) });
  // openMicrophone keeps a stream only while this flag is up, so it must be raised before the
  // microphone is asked for; otherwise the tracks would be stopped as soon as they arrive.
  calls._prechargementAutorise = true;
  // The time limit starts before the microphone is requested: if the request stays open longer
  // than that and no call is active, the flag is down by then and the late stream is closed.
  closeUnlessCalled(calls, 'préchauffage matériel abandonné : aucune invitation');
  void preparerMaterielAudio();
  const stream = await calls._preouvrirAudio();
  if (stream) {
    logMedia('micro préchauffé avant connexion', { appel: preload.callId, pistes: stream.getAudioTracks().length });
  }
  return stream;
}

function closeUnlessCalled(calls: CallManager, message: string): void {
  // Both early entry points share this one timer, so a second announcement starts the 30 seconds
  // afresh instead of leaving an older timer to close the stream too soon.
  clearTimeout(calls._prechargementTimer!);
  calls._prechargementTimer = setTimeout(() => {
    if (calls.active) return;
    logCall(message);
    calls._libererPrechargementAudio();
  }, PRELOAD_MAX);
}

/**
 * Gets the servers early only when a call is expected: the flag or a held stream shows that the
 * warm-up has found one. With no warm-up running, the await passes straight through.
 */
export async function preparerReseauAppelEntrant(calls: CallManager): Promise<void> {
  await calls._prechauffageMateriel; // the shell may not have said yet whether a call is expected
  if (calls._prechargementAutorise || calls._fluxAudioPrecharge) await calls._prepareIce().catch(() => {}); // the list at hand serves
}

export async function prechargerAppelEntrant(calls: CallManager): Promise<MediaStream | null> {
  if (calls.active) return null;
  const preload = await etatPrechargementAppelEntrant();
  // Asked a second time because a call may have begun while the shell was answering.
  if (!preload?.actif || calls.active) return null;
  closeUnlessCalled(calls, 'préchargement abandonné : aucune invitation reçue');
  return calls._preparerAppelEntrant(null);
}

/**
 * The settled promise stays in the field, even when it came to null, so an invitation that follows
 * an early start gets that first result and its own argument goes unused.
 * _libererPrechargementAudio empties the field and so allows a new run.
 */
export function _preparerAppelEntrant(calls: CallManager, invitation: Signal<'invite'> | null): Promise<MediaStream | null> {
  calls._preparationAppel ??= prepare(calls, invitation).catch(error => {
    console.warn('[kelvo] préparation de l’appel impossible', (error as Error).message);
    return null;
  });
  return calls._preparationAppel;
}

async function prepare(calls: CallManager, invitation: Signal<'invite'> | null): Promise<MediaStream | null> {
  const begun = maintenant();
  const preload = await etatPrechargementAppelEntrant();
  const callId = invitation ? invitation.callId : preload?.callId;
  // The shell took its time: an invitation that has since been answered, ended or replaced must
  // not open a microphone.
  if (invitation && (calls.callId !== callId || calls.state !== 'ringing')) return null;
  // A preload without an id is taken to be about this call. One with another id, say 'c1' while
  // the invitation carries 'c2', must not lend its push time to these latency marks.
  const isThisCall = preload && (!preload.callId || preload.callId === callId);
  if (isThisCall && preload.pushTimestamp) calls.marquerLatence('push', preload.pushTimestamp);
  logCall('préparation de l’appel entrant', {
    appel: callId,
    depuisDemarrage: !invitation,
    agePushMs: ageOf(preload),
    reveilCpu: preload?.reveil ?? false,
  });
  calls._prechaufferWebRtc();
  // Neither this nor the server list is awaited; both go on beside the microphone request, so a
  // slow one does not hold up the others.
  void preparerMaterielAudio().then(isReady => isReady && logCall('matériel audio préchauffé pour l’appel'));
  calls._prepareIce().catch(() => {}); // the list at hand serves
  calls._prechargementAutorise = true;
  const stream = await calls._preouvrirAudio();
  if (stream) {
    const ms = Math.round(maintenant() - begun);
    logMedia('micro préchargé pendant la sonnerie', { appel: callId, ms, pistes: stream.getAudioTracks().length });
  }
  return stream;
}

/**
 * Hands out the call's own stream or the preloaded one if there is any, and otherwise joins a
 * request already under way. Warm-up and preparation can therefore overlap and still ask for the
 * microphone only once.
 */
export function _preouvrirAudio(calls: CallManager): Promise<MediaStream | null> {
  const open = calls.localStream ?? calls._fluxAudioPrecharge;
  if (open || !navigator.mediaDevices) return Promise.resolve(open);
  calls._ouvertureAudioEnCours ??= openMicrophone(calls).finally(() => {
    calls._ouvertureAudioEnCours = null;
  });
  return calls._ouvertureAudioEnCours;
}

async function openMicrophone(calls: CallManager): Promise<MediaStream | null> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: calls._contraintesMicro() });
    // The preload may have been released while the request was open. This stream is in no field
    // yet, so nobody else could stop its tracks.
    if (!calls._prechargementAutorise) {
      stopTracks(stream);
      return null;
    }
    // A disabled track carries only silence; _finaliserMedia enables it once the call is answered.
    for (const track of stream.getAudioTracks()) track.enabled = false;
    calls._fluxAudioPrecharge = stream;
    return stream;
  } catch (error) {
    // Nobody has asked for it yet: the answer opens it again, and says what is wrong
    console.warn('[kelvo] micro non ouvert pendant la sonnerie', (error as Error).message);
    return null;
  }
}

export function _prechaufferWebRtc({ app, iceServers }: CallManager): void {
  try {
    const servers = iceServers?.length ? iceServers : (app.serverConfig?.iceServers ?? []);
    // Closed again at once: creating it is enough to have the browser set up WebRTC before the
    // real connection needs it.
    new RTCPeerConnection({ iceServers: servers, bundlePolicy: 'max-bundle' }).close();
  } catch (error) {
    console.warn('[kelvo] préchauffage WebRTC impossible', (error as Error).message);
  }
}

/**
 * Waits for what the ringing has begun, then turns it into the media of the call. False means that
 * the media could not be opened or that another call has taken this one's place meanwhile.
 */
export async function _preparerMediaPourDecrochage(calls: CallManager): Promise<boolean> {
  const { callId } = calls;
  clearTimeout(calls._prechargementTimer!);
  // The servers only have time as long as the microphone needs it; nobody waits longer than this for a slow answer
  await Promise.all([settledWithin([calls._prepareIce()], SERVERS_AWAITED), calls._preparationAppel]);
  if (calls.callId !== callId) return false;
  // Has to be read before _finaliserMedia, which empties the field.
  const precharge = calls._fluxAudioPrecharge !== null;
  void preparerMaterielAudio(); // a long ringing may have outlasted it
  const isReady = await calls._finaliserMedia(calls.video);
  if (isReady && calls.callId === callId) {
    calls.marquerLatence('media');
    const ms = calls._accepteAt ? Math.round(maintenant() - calls._accepteAt) : null;
    logCall('décrochage : média prêt', { precharge, ms });
  }
  return isReady;
}

/**
 * Moves the preloaded microphone into the call. Without a live audio track everything is opened
 * anew through _openMedia; with one the result is true even if the camera is still awaited, since
 * it may join the stream later.
 */
export async function _finaliserMedia(calls: CallManager, video: boolean): Promise<boolean> {
  const preloaded = calls._fluxAudioPrecharge;
  calls._fluxAudioPrecharge = null;
  calls._cameraAttendue = null;
  const tracks = preloaded?.getAudioTracks().filter(({ readyState }) => readyState === 'live') ?? [];
  // Tracks that are not taken over are stopped here, because the field that held their stream is
  // already empty.
  for (const track of preloaded?.getTracks() ?? []) if (!tracks.includes(track)) track.stop();
  if (!tracks.length) return calls._openMedia(video);
  // The call has its own stream now, so a microphone request that ends later must not fill the
  // preload field again.
  calls._prechargementAutorise = false;
  for (const track of tracks) track.enabled = !calls.muted; // the button is there before the microphone
  const stream = new MediaStream(tracks);
  calls.localStream = stream;
  if (video) await openCamera(calls, stream);
  return true;
}

/**
 * It may take a second, or as long as the person is asked about it: nobody waits for that to be heard. A quick one is in the first
 * exchange with every participant.
 */
function openCamera(calls: CallManager, stream: MediaStream): Promise<void> {
  calls._cameraAttendue = calls._ajouterCameraAuFlux(stream);
  return settledWithin([calls._cameraAttendue], QUICK_CAMERA);
}

export function _libererPrechargementAudio(calls: CallManager): void {
  // A request still open has no stream to stop yet; with the flag down it closes its own when it
  // arrives.
  calls._prechargementAutorise = false;
  clearTimeout(calls._prechargementTimer!);
  calls._prechargementTimer = null;
  stopTracks(calls._fluxAudioPrecharge);
  calls._fluxAudioPrecharge = null;
  calls._preparationAppel = null;
  void libererMaterielAudio();
}

/**
 * The first time noted for a step stays, however often it is marked again. A time that is not
 * finite or not above zero, such as 0, is replaced by the present one.
 */
export function marquerLatence({ _latence }: CallManager, step: LatencyMark, at: number): void {
  if (step) _latence[step] ??= Number.isFinite(at) && at > 0 ? at : Date.now();
}

export function _journaliserLatence({ role, callId, _latence: marks }: CallManager): void {
  if (role !== 'callee') return;
  // Null when either mark is missing; with clic at 1000 and media at 1350 it gives 350.
  const between = (from: LatencyMark, to: LatencyMark) => (marks[from] && marks[to] ? marks[to] - marks[from] : null);
  logCall('latence de décrochage', {
    appel: callId,
    preOffre: !!marks.reponsePrecalculee,
    preOffreVideo: !!marks.renegoVideo,
    pushVersBootMs: between('push', 'boot'),
    bootVersConnectMs: between('boot', 'connect'),
    connectVersInviteMs: between('connect', 'invite'),
    inviteVersClicMs: between('invite', 'clic'),
    clicVersMediaMs: between('clic', 'media'),
    clicVersAcceptMs: between('clic', 'acceptEnvoye'),
    clicVersOffreMs: between('clic', 'offreRecue'),
    clicVersRenegoVideoMs: between('clic', 'renegoVideo'),
    offreVersReponseMs: between('offreRecue', 'reponseEnvoyee'),
    clicVersReponseMs: between('clic', 'reponseEnvoyee'),
    clicVersIceMs: between('clic', 'iceConnecte'),
    clicVersPcConnecteMs: between('clic', 'pcConnecte'),
    clicVersConnecteMs: between('clic', 'connecte'),
    clicVersPremierAudioMs: between('clic', 'premierPaquetAudio'),
    pushVersConnecteMs: between('push', 'connecte'),
    pushVersPremierAudioMs: between('push', 'premierPaquetAudio'),
    horodatages: { ...marks },
  });
}

/**
 * Collects statistics every 250 ms, which is denser than a call needs for long, so it ends with
 * the first audio mark, with the call, or after 6 seconds.
 */
export function _surveillerPremierAudio(calls: CallManager): void {
  clearInterval(calls._latenceAudioTimer!);
  const begun = maintenant();
  const timer = setInterval(async () => {
    if (!calls.active || calls._latence.premierPaquetAudio || maintenant() - begun > FIRST_SOUND_AWAITED) {
      // Stops its own timer and not the one in the field, which may already belong to a later
      // watch.
      clearInterval(timer);
      return;
    }
    // A collection can outlast the interval; ticks that come meanwhile are skipped instead of
    // starting another on top.
    if (calls._statsBusy) return;
    calls._statsBusy = true;
    await calls._collectStats().finally(() => {
      calls._statsBusy = false;
    });
  }, FIRST_SOUND_EVERY);
  calls._latenceAudioTimer = timer;
}
