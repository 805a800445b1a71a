// What to do with a signal: it may belong to this call, to another one or to none.
import { CANDIDATES_MAX, INVITATION_MAX_AGE_MS, PRE_OFFRE_ACTIVE, RING_SECONDS, readSignal } from '../../core/calls/signals.ts';
import type { CallSignal, Signal } from '../../core/calls/types.ts';
import { logCall } from '../../core/native/log.ts';
import type { Chat } from '../../core/store/types.ts';
import { chatIdForGroup, dmChatId, type UserId } from '../../core/transport/protocol.ts';
import { arbitrerAppareilRepondant } from '../../core/transport/rtc.ts';
import { t } from '../../i18n/index.ts';
import { toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { stopTracks } from './capture.ts';
import { maintenant } from './clock.ts';
import { sessionOf } from './connection.ts';
import { replaceSpoilt, takeOver } from './recovery.ts';
import type { TeardownReason } from './types.ts';

/** Ends of a call that this device was in: whoever was away, and answers only now, would wait for it. */
const HAS_LEFT: ReadonlySet<TeardownReason | undefined> = new Set(['local', 'remote', 'network']);
const EARLY_LEAVES_MAX = 50;
const NEED_OFFER_PAUSE = 2000;
const NEED_OFFER_MAX = 3;
const ANSWER_PAUSE = 2000;
/** How long a link may take once two devices of one person have answered: by then the caller has chosen. */
const CHOICE_AWAITED = 3000;
/** How long the other one may still take the call over. */
const CHOICE_SETTLED = 30_000;
/** How long a person who has left may take to answer from the other device. */
const SUCCESSOR_AWAITED = 8000;

export async function onSignal(calls: CallManager, detail: unknown): Promise<void> {
  const signal = readSignal(detail);
  if (!signal) return calls._trace('ignore', '?', 'illisible');
  const { from, action, callId, sentAt = Date.now() } = signal;
  const ignore = (why: string) => calls._trace('ignore', from, action, why);
  calls._trace('in', from, action);
  if (from === calls.app.me?.id) return calls._onOwnDeviceSignal(signal);

  const age = Math.round((Date.now() - sentAt) / 1000);
  if (age * 1000 > INVITATION_MAX_AGE_MS) {
    logCall('signal d’appel périmé ignoré', { de: from, action, age });
    return ignore(`périmé de ${age} s`);
  }
  if (signal.action === 'ice' && !calls.peers.has(from) && !calls._preOffres.has(from)) return keepCandidates(calls, signal);

  if (signal.action === 'invite') {
    if (!mayRing(calls, signal)) return ignore('ni contact ni membre');
    // One that gave way to another call rings again once that is over. Otherwise the two would take turns
    const end = calls._pastCalls.get(callId);
    if (end && (end !== 'fantome' || calls.active)) return ignore('appel terminé');
  }
  if (calls.active && callId !== calls.callId) {
    if (signal.action !== 'invite') {
      if (action === 'leave') noteEarlyLeave(calls, from, callId);
      return ignore('autre appel');
    }
    // It is over, here or on another device of the account, and ends nothing
    if (hasLeft(calls, from, callId) || calls._traiteAilleurs(callId)) return calls._onInvite(from, signal);
    const answer = answerToAnother(calls, signal);
    if (answer === 'mine') {
      // Both call each other: one call is enough, and this device's stays
      void calls._invite(from);
      return ignore('appels croisés');
    }
    if (answer === 'busy') {
      void calls._signal(from, { action: 'busy', callId });
      return;
    }
  }
  if (calls.active && !calls.members.includes(from)) return ignore('hors de l’appel');
  if (calls.active && callId === calls._leftCall) return ignore('appel quitté');
  if (signal.action === 'invite') {
    if (calls.active && (calls.state !== 'ringing' || calls._accepting)) {
      // Whoever still invites has not heard of the answer
      if (from === calls.invitedBy && maintenant() - calls._reponseDiteAt > ANSWER_PAUSE) calls._repeterReponse([from]);
      return ignore(calls._accepting ? 'décrochage en cours' : 'appel déjà en cours');
    }
    return calls._onInvite(from, signal);
  }
  if (calls.active) return dispatch(calls, signal);
  outsideOfCalls(calls, signal);
}

/** Candidates leave at once and may come before the link that they are for. */
function keepCandidates({ preIce }: CallManager, { from, candidates = [] }: Signal<'ice'>): void {
  preIce.set(from, [...(preIce.get(from) ?? []), ...candidates].slice(-CANDIDATES_MAX));
}

/** What an invitation to another call meets: a call that goes on, one that has the same purpose, or one that gives way and is closed. */
function answerToAnother(calls: CallManager, invitation: Signal<'invite'>): 'busy' | 'mine' | 'ring' {
  const { app, peers, state } = calls;
  const { from } = invitation;
  if (calls.callId === calls._leftCall) {
    calls._teardown('local'); // it is over here; the others are still being told
    return 'ring';
  }
  if (peers.size || calls.pendingOffers.size || calls.pendingPeers.size) {
    // The other one's page has gone and calls again: what is left of the former call only stands in the way
    if (calls.isGroup || peers.get(from)?.state !== 'reconnecting') return 'busy';
    calls._teardown('remote');
    return 'ring';
  }
  if (calls._accepting) return 'busy';
  const self = app.me!.id;
  const chatId = groupOf(calls, invitation)?.id ?? dmChatId(self, from);
  if (state === 'inviting' && chatId === calls.chatId && self < from) return 'mine';
  // Or whoever calls without end would let no other call through
  const isOthers = from !== calls.invitedBy && (calls.isGroup || chatId !== calls.chatId);
  if (isOthers && !calls._displaced.take(from)) return 'busy';
  logCall('appel fantôme refermé par une nouvelle invitation', { etat: state, de: from });
  calls._teardown('fantome');
  return 'ring';
}

/** The group that an invitation belongs to, if its sender is one of it here; otherwise it is a call between two. */
function groupOf({ app }: CallManager, { from, groupId }: Signal<'invite'>): Chat | null {
  const group = groupId ? app.chats.get(chatIdForGroup(groupId)) : undefined;
  return group?.members.includes(from) && group.members.includes(app.me!.id) ? group : null;
}

function mayRing(calls: CallManager, invitation: Signal<'invite'>): boolean {
  const { contacts, callPeers } = calls.app;
  const contact = contacts.get(invitation.from);
  // Who has only asked to be a contact is heard because of the group's call, and may ring for nothing else
  const isGuest = callPeers.has(invitation.from) && contact?.incomingRequest && !contact.added && !contact.outgoingRequest;
  return (!!contact && !isGuest) || groupOf(calls, invitation) !== null;
}

function outsideOfCalls(calls: CallManager, { from, action, callId }: CallSignal): void {
  if (action === 'accept') {
    const isOver = HAS_LEFT.has(calls._pastCalls.get(callId)) && calls._traiteAilleurs(callId) !== 'taken';
    if (!isOver) calls.pendingAccepts.set(from, callId);
    else if (calls._farewells.take(from)) void calls._signal(from, { action: 'leave', callId });
  } else if (action === 'busy') {
    if (calls._busyNotices.take(from)) toast(t('toast.callBusy'), 'info', 5000);
  } else {
    // It may have overtaken its invitation, which is still being read from the mailbox
    if (action === 'leave') noteEarlyLeave(calls, from, callId);
    calls._trace('ignore', from, action, 'hors appel');
  }
}

function noteEarlyLeave({ _earlyLeaves: leaves }: CallManager, from: UserId, callId: string): void {
  leaves.set(`${from}|${callId}`, Date.now());
  if (leaves.size > EARLY_LEAVES_MAX) leaves.delete(leaves.keys().next().value!);
}

function hasLeft({ _earlyLeaves: leaves }: CallManager, from: UserId, callId: string): boolean {
  return Date.now() - (leaves.get(`${from}|${callId}`) ?? 0) < INVITATION_MAX_AGE_MS;
}

/** A signal of this call, from one of its members. */
async function dispatch(calls: CallManager, signal: CallSignal): Promise<void> {
  const { from, callId, action } = signal;
  /** Nobody has answered here: nothing that comes now may open a connection or send anything. */
  const onlyRings = calls.state === 'ringing' && !calls._accepting;
  const isElsewhere = () => !arbitrerAppareilRepondant(calls._repondants.get(from), signal.appareil).retenu;
  switch (signal.action) {
    case 'accept':
      if (!isFromCarrier(calls, signal)) return;
      calls.pendingInvites.delete(from);
      if (onlyRings) {
        calls.pendingPeers.add(from);
        return;
      }
      if (calls.state === 'inviting') {
        calls._stopRingtone();
        calls._startTimeout(calls.ringTimeoutSeconds);
      }
      calls._touchPeer(from);
      calls._libererCandidats(from);
      return;
    case 'reject':
    case 'busy':
    case 'leave':
      // One that gave up while another device took the call
      if (isElsewhere()) {
        if (calls._remplacants.get(from) === signal.appareil) {
          calls._remplacants.delete(from);
          replaceSpoilt(calls, from);
        }
        return calls._trace('ignore', from, action, 'autre appareil');
      }
      return calls._memberGone(from, signal.action);
    case 'offer':
      if (!calls._offersRead.take(from)) return calls._trace('ignore', from, action, 'trop d’offres');
      if (isFromCarrier(calls, signal) && mayApply(calls, signal)) await calls._onOffer(from, signal);
      return;
    case 'answer':
      if (!isOwnOffer(calls, signal)) return calls._trace('ignore', from, action, 'autre appareil');
      if (onlyRings || !isFromCarrier(calls, signal) || !mayApply(calls, signal) || isOutdated(calls, signal)) return;
      await calls._onAnswer(from, signal);
      return;
    case 'perdu':
      return giveWay(calls, signal);
    case 'need-offer':
      if (calls.role === 'caller' && mayAskForOffer(calls, from)) void calls._renvoyerOffre(from);
      return;
    case 'pre-offer-ready':
      if (calls.role === 'caller') void calls._preparerOffreAnticipee(from);
      return;
    case 'ice':
      return calls._onIce(from, signal);
    case 'media':
      // It may also come from the device that carried the call before
      if (isElsewhere()) return calls._trace('ignore', from, action, 'autre appareil');
      return calls._onRemoteMedia(from, signal);
    default:
      calls._trace('ignore', from, action, `inattendu dans l’appel ${callId}`);
  }
}

/**
 * Of a person's devices one carries the call: the first that the caller hears answer. The other members do not choose, since each might
 * choose another one: they keep the one that they have linked with, and turn to the other one when that one is gone.
 */
function isFromCarrier(calls: CallManager, signal: Signal<'accept' | 'offer' | 'answer'>): boolean {
  const { from, appareil = '', callId, action } = signal;
  const { retenu } = calls._appareilRetenu(from, appareil);
  if (retenu) return true;
  if (calls.role === 'caller') {
    calls._ecarterAppareil(from, appareil, callId);
    return false;
  }
  const link = calls.peers.get(from);
  const isLinked = !!link?.pc.remoteDescription;
  // One that stood before is only interrupted
  if (link?.state === 'connecting') calls._scheduleWatchdog(from, link, CHOICE_AWAITED);
  const keeps = action === 'accept' || isLinked;
  const other = keeps ? appareil : calls._repondants.get(from)!;
  if (!keeps) calls._repondants.set(from, appareil); // its goodbye counts from now on
  calls._remplacants.set(from, other);
  // By then one of them has given way. A former version of it tells only the caller
  setTimeout(() => {
    if (calls.callId === callId && calls._remplacants.get(from) === other) calls._remplacants.delete(from);
  }, CHOICE_SETTLED);
  return action === 'accept' || !isLinked;
}

/** Whether a description may go on a participant's link. One of another connection needs a new link, unless this one stands. */
function mayApply(calls: CallManager, signal: Signal<'offer' | 'answer'>): boolean {
  const { from, action } = signal;
  const link = calls.peers.get(from);
  const known = lineOf(link?.pc.remoteDescription, 'a=fingerprint:');
  const given = lineOf(signal, 'a=fingerprint:');
  if (!known || known === given) return true;
  // The inviter has one device in the call: a new connection of his replaces the former one
  if (link!.state === 'connected' && (from !== calls.invitedBy || action === 'answer')) return false;
  if (action === 'offer') {
    if (given && calls._formerLinks.has(given)) return false; // it was said again, and overtaken
    if (from === calls.invitedBy) calls._formerLinks.add(known);
    calls._dropPeer(from);
  }
  return true;
}

/** Whether an answer is for this device's offer, and not for that of another one which answered the call together with it. */
function isOwnOffer({ peers, _preOffres }: CallManager, { from, offerId }: Signal<'answer'>): boolean {
  const own = sessionOf((peers.get(from) ?? _preOffres.get(from))?.pc.localDescription ?? null);
  return !offerId || !own || offerId === own;
}

/** An answer that is said again does not fit an offer that looks for another way since: that one is answered by another way. */
function isOutdated({ peers }: CallManager, answer: Signal<'answer'>): boolean {
  const { currentRemoteDescription, currentLocalDescription, pendingLocalDescription } = peers.get(answer.from)?.pc ?? {};
  const wayOf = (description?: { sdp: string } | null) => lineOf(description, 'a=ice-ufrag:');
  return (
    !!currentRemoteDescription &&
    wayOf(answer) === wayOf(currentRemoteDescription) &&
    wayOf(pendingLocalDescription) !== wayOf(currentLocalDescription)
  );
}

const lineOf = (description: { sdp: string } | null | undefined, start: string): string | undefined =>
  description?.sdp.split('\n').find(line => line.startsWith(start));

function mayAskForOffer({ peers, _preOffres }: CallManager, from: UserId): boolean {
  const link = peers.get(from) ?? _preOffres.get(from);
  if (!link) return true;
  if (link.needOfferCount >= NEED_OFFER_MAX || Date.now() - link.needOfferAt < NEED_OFFER_PAUSE) return false;
  link.needOfferAt = Date.now();
  link.needOfferCount += 1;
  return true;
}

/** The caller has chosen another device of this account. */
function giveWay(calls: CallManager, { from, callId, pour }: Signal<'perdu'>): void {
  if (from !== calls.invitedBy || pour !== calls._monAppareil()) return;
  // Whoever is connected with the caller has been chosen since
  if (calls.peers.get(from)?.state === 'connected') return;
  calls._memoriserTraiteAilleurs(callId, 'taken');
  logCall('appareil écarté : l’appel est porté sur un autre appareil', { appel: callId });
  // They may have linked with this one
  for (const peerId of calls._peerIds()) if (peerId !== from) void calls._signal(peerId, { action: 'leave', callId });
  toast(t('call.takenElsewhere'), 'info', 4500);
  calls._teardown('perdu');
}

/** Follows the lists of the group during its call: they may come after the invitation, and whoever is removed is out. */
export function followMembers(calls: CallManager): void {
  const { app, _invitation: invitation } = calls;
  const group = invitation && groupOf(calls, invitation);
  if (group && !calls.isGroup) Object.assign(calls, { chatId: group.id, groupId: group.groupId });
  const chat = app.chats.get(calls.chatId ?? '');
  if (!calls.active || !calls.isGroup || !chat) return;
  const late = (invitation?.members ?? []).filter(id => chat.members.includes(id) && !calls.members.includes(id));
  if (late.length) letIn(calls, late);
  // Without a signed state nobody can vouch for the lists. A version that lacks somebody's key has not heard of him yet
  const { keys } = chat.state ?? {};
  const gone = calls.members.filter(id => keys && Object.hasOwn(keys, id) && !chat.members.includes(id));
  if (gone.includes(app.me!.id)) return void calls.hangup();
  if (!gone.length) return;
  calls.members = calls.members.filter(id => !gone.includes(id));
  calls._registerCallPeers(calls.members);
  for (const id of gone) {
    calls._remplacants.delete(id); // no other device of his takes its place
    calls._memberGone(id, 'leave');
  }
}

/** They may have answered long ago: nothing that they said was heard here, and they were told nothing. */
function letIn(calls: CallManager, late: UserId[]): void {
  const { callId, pendingPeers } = calls;
  calls.members = [...calls.members, ...late];
  calls._registerCallPeers(calls.members);
  for (const id of late) {
    if (calls._accepting) {
      void calls._signal(id, { action: 'accept', callId: callId! });
      calls._touchPeer(id);
    } else pendingPeers.add(id);
  }
  calls._render();
}

export function _memberGone(calls: CallManager, from: UserId, how: 'reject' | 'busy' | 'leave'): void {
  if (takeOver(calls, from)) {
    const link = calls.peers.get(from);
    // That device may have gone before, without a word
    const isSilent = () => link && calls.peers.get(from) === link && link.state !== 'connected' && !link.pc.remoteDescription;
    setTimeout(() => isSilent() && calls._memberGone(from, how), SUCCESSOR_AWAITED);
    calls._render();
    return;
  }
  const { callId, state } = calls;
  const wasConnected = calls.peers.get(from)?.state === 'connected';
  const held = [calls.pendingInvites, calls._goodbyes, calls.pendingPeers, calls.pendingOffers, calls._repondants];
  for (const one of held) one.delete(from);
  calls._dropPeer(from);
  if (how === 'busy') toast(t('toast.callBusy'), 'info', 5000);
  // One device has spoken; the person's others may still ring, or be answering
  if (!wasConnected && calls.role === 'caller' && callId) void calls._signal(from, { action: 'leave', callId });

  if (state === 'ringing') {
    if (how !== 'leave' || from !== calls.invitedBy) return;
    toast(t('call.cancelled'), 'info', 5000);
    calls._teardown('cancelled');
    return;
  }
  const isAlone = !calls.peers.size && !calls.pendingPeers.size && !calls.pendingOffers.size;
  if (state === 'connected' ? isAlone : isAlone && !calls.pendingInvites.size) {
    if (state === 'connected') toast('Tous les participants ont quitté l’appel');
    calls._teardown(how === 'reject' ? 'refused' : how === 'busy' ? 'busy' : 'remote');
    return;
  }
  calls._render();
}

export async function _onInvite(calls: CallManager, from: UserId, invitation: Signal<'invite'>): Promise<void> {
  const { app } = calls;
  const { callId, video } = invitation;
  const ignore = (why: string) => calls._trace('ignore', from, 'invite', why);
  if (callId === calls.callId) {
    if (from === calls.invitedBy) calls._annoncerPreOffre(from, invitation);
    return ignore('déjà en cours');
  }
  const elsewhere = calls._traiteAilleurs(callId);
  if (elsewhere) {
    logCall('invitation en retard : appel déjà traité sur un autre appareil', { de: from, appel: callId, action: elsewhere });
    return ignore(`déjà ${elsewhere} ailleurs`);
  }
  const group = groupOf(calls, invitation);
  const chat = group ?? app._ensureDmChat(from);
  const isGroup = group !== null;
  if (hasLeft(calls, from, callId)) {
    calls._noterAppel(chat.id, callId, {
      outcome: 'missed',
      role: 'callee',
      video,
      group: isGroup,
      participants: isGroup ? 0 : null,
      duration: 0,
    });
    return ignore('déjà annulé');
  }

  const self = app.me!.id;
  // Nobody outside the group gets in by an invitation that names him
  const invited = isGroup ? invitation.members.filter(id => chat.members.includes(id)) : [];
  giveUpPlacing(calls);
  calls.peerId = from;
  calls.invitedBy = from;
  calls.appelants.add(from);
  calls.callId = callId;
  calls.chatId = chat.id;
  calls.groupId = isGroup ? chat.groupId! : null;
  calls.members = [...new Set([self, from, ...invited])];
  calls._invitation = invitation;
  calls.video = video;
  calls._preOffreAttendue = PRE_OFFRE_ACTIVE && invitation.preOffre;
  calls.role = 'callee';
  calls.state = 'ringing';

  calls.marquerLatence('invite');
  calls._registerCallPeers(calls.members);
  calls._demarrerServiceAppel();
  calls._render();
  calls._requestWakeLock();
  calls._notifyIncoming(video);
  calls._startTimeout(RING_SECONDS);

  clearTimeout(calls._prechargementTimer!);
  calls._preparationAppel = null;
  void calls._preparerAppelEntrant(invitation);
  calls._annoncerPreOffre(from, invitation);

  const intent = app.takeCallIntent(callId);
  if (intent === 'answer') {
    logCall('réponse depuis la notification : décrochage immédiat', { de: from, appel: callId });
    void calls.accept();
  } else if (intent === 'decline') {
    logCall('refus depuis la notification', { de: from, appel: callId });
    void calls.reject();
  } else calls._startRingtone('incoming');
}

/** A call being placed gives way. Its microphone may be open: this one must not find it, least of all switched on. */
function giveUpPlacing(calls: CallManager): void {
  calls._placing = null;
  stopTracks(calls.localStream);
  calls.localStream = null;
  calls.muted = false;
}

export function _notifyIncoming({ app, ui, peerId, chatId, isGroup }: CallManager, video: boolean): void {
  const caller = app.contacts.get(peerId!)?.name || peerId!;
  const group = isGroup ? ` · ${app.chats.get(chatId!)?.name}` : '';
  void ui.notify(t(video ? 'call.incomingVideo' : 'call.incoming'), caller + group, null, { chatId, call: true });
}
