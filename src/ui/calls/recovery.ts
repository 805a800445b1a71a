// Notices a broken connection and mends it.
import { logError, logNet } from '../../core/native/log.ts';
import { arreterServiceAppel, signalerAppelActif } from '../../core/native/native-calls.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { whileOpen } from './connection.ts';
import type { CallLink } from './types.ts';

const RESTARTS = 2;
const RESTART_AWAITED = 12_000;
const LIVENESS_EVERY = 15_000;
/** The same until the call is connected: all that its people have to say goes through the server. */
const LIVENESS_BEFORE = 4000;
/** How long a participant may take to sign in again once a device of his account was removed. */
const WORD_AWAITED = 60_000;

export function _scheduleWatchdog(calls: CallManager, peerId: UserId, link: CallLink, delay: number): void {
  clearTimeout(link.watchdog!);
  link.watchdog = setTimeout(() => {
    if (calls.peers.get(peerId) === link && link.pc.connectionState !== 'connected') void calls._attemptRecovery(peerId, link);
  }, delay);
}

export async function _attemptRecovery(calls: CallManager, peerId: UserId, link: CallLink): Promise<void> {
  const attempt = (calls.recoveries.get(peerId) ?? 0) + 1;
  if (attempt > RESTARTS || !(await restart(calls, peerId, link, attempt))) giveUp(calls, peerId, link);
}

async function restart(calls: CallManager, peerId: UserId, link: CallLink, attempt: number): Promise<boolean> {
  const { pc } = link;
  calls.recoveries.set(peerId, attempt);
  link.state = 'reconnecting';
  calls._trace('recover', peerId, `tentative ${attempt}`);
  if (!calls._turnDisponible()) {
    logError('aucun relais TURN : la reprise ICE ne peut pas créer de route', { a: peerId, tentative: attempt });
  }
  if (takeOver(calls, peerId) || replaceSpoilt(calls, peerId)) {
    calls.recoveries.set(peerId, attempt);
    return true;
  }
  link.pendingCandidates = [];
  calls._scheduleWatchdog(peerId, link, RESTART_AWAITED);
  if (pc.signalingState === 'have-local-offer' && !pc.remoteDescription) {
    // The first offer: a busy device may be about to answer it, and its answer fits no other one
    void calls._sendOffer(peerId, pc.localDescription!.sdp);
    calls._render();
    return true;
  }
  try {
    // An offer that was lost in the cut would never be answered, and let no other one through
    if (pc.signalingState === 'have-local-offer') {
      await whileOpen(link, pc.setLocalDescription({ type: 'rollback' })).catch(() => {}); // just answered: nothing to take back
    }
    if (calls.peers.get(peerId) !== link) return true;
    pc.restartIce();
  } catch (error) {
    console.warn('[kelvo] reprise ICE impossible', (error as Error).message);
    return false;
  }
  void calls._negotiate(peerId);
  calls._render();
  return true;
}

/** Links with the other device of a participant who has answered on two, once the first is gone; false when there is none. */
export function takeOver(calls: CallManager, peerId: UserId): boolean {
  const { _remplacants: others, _repondants } = calls;
  const device = others.get(peerId);
  if (!device) return false;
  others.delete(peerId);
  _repondants.set(peerId, device);
  calls.pendingOffers.delete(peerId);
  calls._dropPeer(peerId);
  // Whoever's turn it is: what that device has offered went to the link that is gone
  if (calls.state !== 'ringing' || calls._accepting) void calls._negotiate(peerId);
  return true;
}

/**
 * Two devices of one person that answer together both find the way to the connection that was offered, and the encryption may begin with
 * the wrong one. Another way does not mend that, only another connection does.
 */
export function replaceSpoilt(calls: CallManager, peerId: UserId): boolean {
  const link = calls.peers.get(peerId);
  const { connectionState, iceConnectionState, currentLocalDescription } = link?.pc ?? {};
  const hasWay = iceConnectionState === 'connected' || iceConnectionState === 'completed';
  // Whoever has answered finds the way before the answer has arrived: only the one who has offered can tell
  const hasOffered = link?.offered || currentLocalDescription?.type === 'offer';
  if (!hasWay || connectionState === 'connected' || !hasOffered) return false;
  calls._dropPeer(peerId);
  calls._touchPeer(peerId);
  return true;
}

function giveUp(calls: CallManager, peerId: UserId, link: CallLink): void {
  if (calls.peers.get(peerId) !== link) return;
  calls._dropPeer(peerId);
  calls._repondants.delete(peerId); // another device may do better
  if (calls.peers.size) return;
  const mayStillCome = calls.state !== 'connected' && calls.pendingInvites.size > 0;
  if (calls.pendingPeers.size || calls.pendingOffers.size || mayStillCome) {
    calls._render();
    return;
  }
  if (calls._turnDisponible()) toast('Connexion perdue avec le correspondant', 'error', 6000);
  else {
    toast(
      'Appel impossible : aucun relais (TURN) n’est configuré et les deux réseaux ne peuvent pas se joindre directement.',
      'error',
      12_000,
    );
  }
  // Whoever has answered would wait as long again
  if (calls.role === 'caller' && calls.state !== 'connected') void calls._announceLeave(calls.callId!);
  calls._teardown('network');
}

export function _repeterApresCoupure(calls: CallManager): void {
  const { state, callId } = calls;
  if (!calls.active || calls.app.status !== 'online' || callId === calls._leftCall) return;
  repeatOffers(calls);
  if (state === 'connected') calls._broadcastMedia();
  if (state === 'inviting') for (const peerId of calls.pendingInvites) void calls._invite(peerId);
  calls._repeterReponse(state === 'connected' ? [...calls.peers.keys()] : calls._peerIds());
}

/**
 * A removed device does not hang up by itself, and the sound of a call needs no server. Every other one signs in again, and then says how it
 * takes part: whoever is silent is out.
 */
export function awaitWord(calls: CallManager, peerId: UserId): void {
  const link = calls.peers.get(peerId);
  const said = calls.remoteMedia.get(peerId);
  const look = () => {
    if (calls.peers.get(peerId) === link && calls.remoteMedia.get(peerId) === said) calls._memberGone(peerId, 'leave');
  };
  if (link) setTimeout(look, WORD_AWAITED);
}

/** One that got lost, or whose answer did, would let no later change through. */
function repeatOffers(calls: CallManager): void {
  for (const [peerId, { pc }] of calls.peers) {
    if (pc.signalingState === 'have-local-offer') void calls._sendOffer(peerId, pc.localDescription!.sdp);
  }
}

export function _turnDisponible({ app, iceServers }: CallManager): boolean {
  const { turn, iceServers: configured } = app.serverConfig ?? {};
  const servers = iceServers?.length ? iceServers : (configured ?? []);
  return turn === true || servers.some(({ urls }) => [urls].flat().some(url => /^turns?:/i.test(url)));
}

export function _startLiveness(calls: CallManager): void {
  clearInterval(calls._livenessTimer!);
  calls._demarrerServiceAppel();
  const isConnected = calls.state === 'connected';
  const check = async () => {
    const { callId } = calls;
    if (!calls.active || !calls.app.net || (await calls.app.net.verify())) return;
    logNet('signalisation muette pendant l’appel : liaison renouvelée', { appel: callId });
  };
  if (!isConnected) void check();
  calls._livenessTimer = setInterval(
    () => {
      if (isConnected) repeatOffers(calls);
      void check();
    },
    isConnected ? LIVENESS_EVERY : LIVENESS_BEFORE,
  );
}

export function _stopLiveness(calls: CallManager): void {
  clearInterval(calls._livenessTimer!);
  calls._livenessTimer = null;
  void arreterServiceAppel();
  void signalerAppelActif(false);
  for (const one of ['_abonnementRaccrochage', '_abonnementDecrochage', '_abonnementRefus'] as const) {
    calls[one]?.remove();
    calls[one] = null;
  }
}
