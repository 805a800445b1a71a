// The end of a call, whatever its cause.
import type { CallLogDetail } from '../../core/calls/types.ts';
import { logCall } from '../../core/native/log.ts';
import { arreterServiceAppel, marquerAppelTraite, oublierPrechargementAppel } from '../../core/native/native-calls.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { clear, fmtDuration } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { stopTracks } from './capture.ts';
import { closeLink } from './connection.ts';
import { renew } from './one-call.ts';
import { sayLeave } from './signals.ts';
import type { TeardownReason, Timer } from './types.ts';

/** Ends that the account's other devices have caused: they write the entry, and know. */
const ELSEWHERE: ReadonlySet<TeardownReason> = new Set(['perdu', 'ailleurs', 'refuse-ailleurs', 'termine-ailleurs']);
/** The service waits for a permission, and may start after the call. */
const LATE_SERVICE = 1500;
const PAST_CALLS_MAX = 50;

const SCREEN_CLASSES = [
  'call-root--reduit',
  'call-root--capsule',
  'is-ringing',
  'is-inviting',
  'is-inviting-audio',
  'is-inviting-video',
];

export function _teardown(calls: CallManager, reason: TeardownReason): void {
  const { callId, chatId, role, state, startedAt, isGroup, video } = calls;
  const wasConnected = state === 'connected';
  const isCallee = role === 'callee';
  const duration = startedAt ? Math.round((Date.now() - startedAt) / 1000) : 0;
  const detail: CallLogDetail = {
    outcome: wasConnected ? 'ended' : reason === 'refused' || reason === 'busy' ? 'busy' : 'missed',
    role,
    video,
    group: isGroup,
    participants: isGroup ? calls.peers.size + Number(wasConnected) : null,
    duration: wasConnected ? duration : 0,
  };
  logCall('fin d’appel', {
    raison: reason,
    duree: duration,
    etat: state,
    liens: calls.peers.size,
    groupe: isGroup,
    video,
    ecran: calls.screenSharing,
  });

  void marquerAppelTraite(callId);
  if (!ELSEWHERE.has(reason) && (wasConnected || calls._accepting)) {
    // Without a connection there was no call here: another device may have it, and only those that still ring stop
    void calls._prevenirMesAppareils(wasConnected ? 'ended' : 'taken');
  }
  if (callId && calls._leftCall !== callId) {
    // Whoever was invited and has not answered would go on ringing
    for (const peerId of calls.pendingInvites) void sayLeave(calls, peerId, callId);
  }
  if (callId) {
    calls._pastCalls.delete(callId);
    calls._pastCalls.set(callId, reason);
    if (calls._pastCalls.size > PAST_CALLS_MAX) calls._pastCalls.delete(calls._pastCalls.keys().next().value!);
  }

  stopTimers(calls);
  calls._stopLiveness();
  setTimeout(() => calls.callId || arreterServiceAppel(), LATE_SERVICE);
  calls._stopRingtone();
  calls._stopMicWatch();
  calls._libererPrechargementAudio();
  calls._fermerPreOffres();
  calls._releaseWakeLock();
  closeLinks(calls);
  releaseMedia(calls);
  calls.state = 'ended';
  hideScreen(calls);
  if (calls._latence.clic && !wasConnected) calls._journaliserLatence(); // how far it got explains the failure
  renew(calls);

  if (callId && chatId && !ELSEWHERE.has(reason)) calls._noterAppel(chatId, callId, detail);
  if (isCallee) void oublierPrechargementAppel(callId);
}

/** There is no time to seal anything. Who is connected hears the connection close; for the others a "leave" lies ready. */
export function _closeWithPage(calls: CallManager): void {
  for (const [peerId, sayGoodbye] of calls._goodbyes) {
    if (calls.peers.get(peerId)?.state !== 'connected') sayGoodbye();
  }
  for (const { pc } of calls.peers.values()) pc.close(); // there is no later
  calls._teardown('local');
}

function stopTimers(calls: CallManager): void {
  const timers = [
    calls.timer,
    calls.tileTimer,
    calls.statsTimer,
    calls._latenceAudioTimer,
    calls._controlsTimer,
    calls.timeoutId,
    calls._inviteRetry,
    calls._orateurTimer,
  ];
  for (const timer of timers) clearTimeout(timer as Timer); // one function ends both kinds
}

function closeLinks(calls: CallManager): void {
  for (const link of calls.peers.values()) closeLink(link);
  calls.peers.clear(); // at once: emptied with the rest, after the screen, their connections were never freed
  calls._clearCallPeers();
}

function releaseMedia(calls: CallManager): void {
  // Stopping its track alone would leave the system's capture and its notification
  void calls._ecranNatif?.arreter();
  stopTracks(calls.localStream);
  stopTracks(calls.screenStream);
}

function hideScreen(calls: CallManager): void {
  const { root } = calls;
  calls._arreterPastille();
  calls._afficherNoticeAppel(false);
  calls._abonnementCapsule?.remove();
  root.classList.remove(...SCREEN_CLASSES);
  root.classList.add('hidden');
  document.body.classList.remove('in-call');
  calls._followCover();
  clear(root);
}

export function _noterAppel({ app, ui }: CallManager, chatId: ChatId, callId: string, call: CallLogDetail): void {
  const chat = app.chats.get(chatId);
  if (!chat) return;
  app._systemMessage(chat, textOf(call), { kind: 'call', call, id: `call_${chatId}_${callId}` });
  ui.chat?.renderMessages();
}

function textOf({ outcome, group, video, participants, duration }: CallLogDetail): string {
  if (outcome === 'busy') return t('toast.callBusy');
  if (outcome === 'missed') return t('call.missed');
  const label = group ? t('call.group', { n: participants! }) : t(video ? 'call.video' : 'call.audio');
  return `${label} · ${t('call.duration', { d: fmtDuration(duration) })}`;
}
