// Takes, refuses and ends a call, and comes to terms with the account’s other devices, which ring as well.
import { INVITATION_MAX_AGE_MS, PRE_OFFRE_ACTIVE } from '../../core/calls/signals.ts';
import type { CallSignal } from '../../core/calls/types.ts';
import { logCall } from '../../core/native/log.ts';
import { marquerAppelTraite, oublierPrechargementAppel } from '../../core/native/native-calls.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { type Arbitration, arbitrerAppareilRepondant } from '../../core/transport/rtc.ts';
import { t } from '../../i18n/index.ts';
import { toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { maintenant, settledWithin } from './clock.ts';
import { replaceSpoilt } from './recovery.ts';
import { sendAnswer } from './signals.ts';
import type { SettledElsewhere, TeardownReason } from './types.ts';

/**
 * Beyond this many remembered calls, stale ones are dropped first, then as many from the front as
 * it takes.
 */
const SETTLED_MAX = 50;
/** How long an announced offer is awaited after the answer. */
const OFFER_AWAITED = 600;
/** How long the device that was chosen has to connect before another connection is tried. */
const ENCRYPTION_AWAITED = 1500;
/** How long a device that was told to give way is not told again. */
const LOSER_PAUSE = 2000;

/** What another device of the account did, as this one tells it and ends. */
const ELSEWHERE: Record<SettledElsewhere['action'], [text: string, reason: TeardownReason]> = {
  taken: ['call.takenElsewhere', 'ailleurs'],
  declined: ['call.declinedElsewhere', 'refuse-ailleurs'],
  ended: ['call.endedElsewhere', 'termine-ailleurs'],
};

/**
 * The signals of this file that concern the other people go to these. `app.me` must be set by
 * then.
 */
const othersOf = ({ app, members }: CallManager): UserId[] => members.filter(id => id !== app.me!.id);

/**
 * Answers in an order that saves time: the others are told first, then the media are prepared,
 * then the connections are made from the offers that came early. Each wait may see the call end,
 * so `isCurrent` is asked again after it.
 */
export async function accept(calls: CallManager): Promise<void> {
  const { callId, invitedBy } = calls;
  // A second tap finds `_accepting` set, and a call that was just declined is found in
  // `_leftCall`; neither gets any further.
  if (calls.state !== 'ringing' || calls._accepting || !callId || calls._leftCall === callId) return;
  calls._accepting = true;
  calls._accepteAt = maintenant();
  calls._reponseDiteAt = maintenant();
  calls.marquerLatence('clic');
  calls.pendingPeers.add(invitedBy!);
  clearTimeout(calls.timeoutId!);
  calls._stopRingtone();
  void marquerAppelTraite(callId);
  calls._startLiveness();
  calls._render();

  // The id alone would not do: both the call and its acceptance must still stand, since the call
  // can be torn down, or another one take its place, during a wait.
  const isCurrent = () => calls.callId === callId && calls._accepting;
  // Sent before the media are asked for, and not awaited, so that a slow permission or device does
  // not delay the news.
  const sent = othersOf(calls).map(peerId => calls._signal(peerId, { action: 'accept', callId }));
  void Promise.allSettled(sent).then(() => isCurrent() && calls.marquerLatence('acceptEnvoye'));
  void calls._prepareGoodbyes(othersOf(calls));
  const isOpen = await calls._preparerMediaPourDecrochage();
  if (!isCurrent()) return; // whoever ended the call has released what it held
  // The others have already heard an acceptance by now; `reject` tells them otherwise and tears
  // the call down.
  if (!isOpen) return calls.reject();

  void oublierPrechargementAppel(callId);
  calls._unlockAudio();
  // The state may have moved on during the wait; only one that still rings is advanced.
  if (calls.state === 'ringing') calls.state = 'connecting';
  calls._startMicWatch();
  calls._render();
  // Told only now that the media are there. Had they failed, `reject` would have told the same
  // devices `declined` instead.
  void calls._prevenirMesAppareils('taken');

  const promises = [...calls._preOffres.values()].map(link => link.preOffrePromesse);
  // Both the early links that exist and those still being made are waited for. One that fails does
  // not keep the others from being answered.
  await Promise.allSettled([...promises, ...calls._preOffresEnCours.values()]);
  if (!isCurrent()) return;
  linkWithThoseWhoAreIn(calls);
  await calls._envoyerReponsesAnticipees();
  if (!isCurrent()) return;
  if (calls.video) void calls._ajouterCameraAuxReponsesAnticipees();
  // Copied and emptied before the loop, because each `_applyOffer` is awaited: an offer that
  // arrives meanwhile goes into a map that is not cleared under it.
  const offers = [...calls.pendingOffers];
  calls.pendingOffers.clear();
  for (const [peerId, sdp] of offers) {
    await calls._applyOffer(peerId, sdp);
    if (!isCurrent()) return;
  }
  if (PRE_OFFRE_ACTIVE && calls._preOffreAttendue) setTimeout(() => isCurrent() && askForOffer(calls), OFFER_AWAITED);
}

/** The inviter, and whoever has answered: those who never do would hold the call open. */
function linkWithThoseWhoAreIn(calls: CallManager): void {
  // An early acceptance counts only if it names this call and comes from a member. With invitedBy
  // `a`, and `b` noted for this call but `c` for another, `a` and `b` are linked and `c` is
  // dropped. The set keeps somebody found in both lists from being linked twice.
  const { callId, pendingAccepts, pendingPeers } = calls;
  const early = [...pendingAccepts].filter(([id, accepted]) => accepted === callId && calls.members.includes(id));
  const present = new Set([...pendingPeers, ...early.map(([id]) => id)]);
  pendingAccepts.clear();
  pendingPeers.clear();
  for (const peerId of present) calls._touchPeer(peerId);
}

/**
 * Runs after the delay, when the offer may have come by the ordinary way: a remote description
 * shows that it did, and nothing is asked.
 */
function askForOffer(calls: CallManager): void {
  const { invitedBy, callId } = calls;
  if (calls.peers.get(invitedBy!)?.pc.remoteDescription) return;
  logCall('aucune offre reçue : réémission demandée', { a: invitedBy, delai: OFFER_AWAITED });
  void calls._signal(invitedBy!, { action: 'need-offer', callId: callId! });
}

/** With the answers to their offers as they stand by now: they name the addresses whose signals got lost. */
export function _repeterReponse(calls: CallManager, peerIds: UserId[]): void {
  // Repeats the acceptance to those not yet connected. Where the link already holds an answer that
  // is not marked `reponsePrete`, that answer goes out again; otherwise the inviter, and nobody
  // else, is asked for an offer, unless one has been applied or waits in `pendingOffers`.
  const { callId, invitedBy } = calls;
  if (!calls._accepting || !callId) return;
  calls._reponseDiteAt = maintenant();
  for (const peerId of peerIds) {
    const link = calls.peers.get(peerId) ?? calls._preOffres.get(peerId);
    if (link?.state === 'connected') continue;
    void calls._signal(peerId, { action: 'accept', callId });
    const { localDescription, remoteDescription } = link?.pc ?? {};
    if (localDescription?.type === 'answer' && !link!.reponsePrete) {
      void sendAnswer(calls, peerId, link!);
    } else if (peerId === invitedBy && !remoteDescription && !calls.pendingOffers.has(peerId)) {
      void calls._signal(peerId, { action: 'need-offer', callId });
    }
  }
}

/**
 * `_leftCall` is set before the wait, so that a second tap, or an acceptance, finds the call
 * already left. The teardown comes after the signals have had their time, and only if the same
 * call is still there.
 */
export async function reject(calls: CallManager): Promise<void> {
  const { callId } = calls;
  if (!callId || calls._leftCall === callId) return;
  calls._leftCall = callId;
  calls._stopRingtone();
  void calls._prevenirMesAppareils('declined');
  await settledWithin(othersOf(calls).map(peerId => calls._signal(peerId, { action: 'reject', callId })));
  if (calls.callId === callId) calls._teardown('local');
}

export async function hangup(calls: CallManager): Promise<void> {
  const { callId } = calls;
  if (!callId || calls._leftCall === callId) return;
  // A call that merely rings was never joined, so no leave is announced for it; one being accepted
  // counts as joined, though its state may still be `ringing`.
  if (calls.state !== 'ringing' || calls._accepting) await calls._announceLeave(callId);
  if (calls.callId === callId) calls._teardown('local');
}

export function _onOwnDeviceSignal(calls: CallManager, { action, callId }: CallSignal): void {
  if (action !== 'taken' && action !== 'declined' && action !== 'ended') return;
  // Of two devices that answer together, only the caller chooses
  if (action === 'taken' && calls._accepting && callId === calls.callId) return;
  // Noted before the check against the current call: the news may concern a call that this device
  // does not show, and `_traiteAilleurs` can then still find it.
  calls._memoriserTraiteAilleurs(callId, action);
  if (callId !== calls.callId || calls._leftCall === callId) return;
  // While it rings, all three actions end the call here. Later only `ended` does, and only for an
  // active call that is not still `inviting`: a late `taken` or `declined` must not cut off a
  // conversation.
  if (calls.state !== 'ringing' && !(action === 'ended' && calls.active && calls.state !== 'inviting')) return;
  calls._trace('ignore', calls.app.me!.id, action, 'traité sur un autre appareil');
  logCall('appel traité sur un autre appareil', { action, appel: callId });
  const [text, reason] = ELSEWHERE[action];
  toast(t(text), 'info', 4500);
  // Whoever has heard this device answer waits for it, and for no other
  if (calls._accepting) void calls._announceLeave(callId);
  calls._teardown(reason);
}

const isFresh = ({ at }: SettledElsewhere) => Date.now() - at <= INVITATION_MAX_AGE_MS;

export function _memoriserTraiteAilleurs(
  { _traitesAilleurs: settled }: CallManager,
  callId: string,
  action: SettledElsewhere['action'],
): void {
  // An id that is set again gets a new time but keeps its place in the map.
  settled.set(callId, { action, at: Date.now() });
  if (settled.size <= SETTLED_MAX) return;
  for (const [id, one] of settled) if (!isFresh(one)) settled.delete(id);
  // Runs from the front and stops deleting at the limit: with 51 fresh entries the first one goes
  // and 50 stay.
  for (const id of settled.keys()) if (settled.size > SETTLED_MAX) settled.delete(id);
}

/**
 * Age is checked on reading too, since the clearing above waits for the map to outgrow its limit.
 * A stale entry is removed and counts as unknown.
 */
export function _traiteAilleurs({ _traitesAilleurs: settled }: CallManager, callId: string): SettledElsewhere['action'] | null {
  const one = settled.get(callId);
  if (one && isFresh(one)) return one.action;
  settled.delete(callId);
  return null;
}

/**
 * Joins the device's id with `_page`, so two values of `_page` on one device count as two
 * answerers. Empty while the device is not known.
 */
export const _monAppareil = ({ app, _page }: CallManager): string => (app.device ? `${app.device.id}.${_page}` : '');

/**
 * The winner is kept, so the next device that answers for the same person is measured against it.
 * A verdict without a winner leaves the former one in place.
 */
export function _appareilRetenu({ _repondants }: CallManager, peerId: UserId, appareil: string): Arbitration {
  const verdict = arbitrerAppareilRepondant(_repondants.get(peerId), appareil);
  if (verdict.gagnant) _repondants.set(peerId, verdict.gagnant);
  return verdict;
}

export function _ecarterAppareil(calls: CallManager, peerId: UserId, appareil: string, callId: string | null): void {
  const key = `${callId}|${peerId}|${appareil}`;
  // What a device says arrives twice; one that says it again later has not heard
  if (!callId || !appareil || Date.now() - (calls._perdants.get(key) ?? 0) < LOSER_PAUSE) return;
  calls._perdants.set(key, Date.now());
  logCall('second décrochage écarté : un autre appareil porte l’appel', { de: peerId, appareil, appel: callId });
  void calls._signal(peerId, { action: 'perdu', callId, pour: appareil });
  // By then the call may be over or another one, hence the comparison of ids before a replacement
  // is tried.
  setTimeout(() => calls.callId === callId && replaceSpoilt(calls, peerId), ENCRYPTION_AWAITED);
}
