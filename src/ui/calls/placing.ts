// Places a call: invites everyone and repeats it until they have heard.
import { PRE_OFFRE_ACTIVE, RING_SECONDS } from '../../core/calls/signals.ts';
import { logCall } from '../../core/native/log.ts';
import { isHandedOver } from '../../core/store/mail/handover.ts';
import type { EmitResult } from '../../core/store/types.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { fmtDuration, toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { settledWithin } from './clock.ts';

const INVITE_INTERVAL = 4000;
const INVITE_REPEATS = 4;
/** A device that a push has to wake needs longer. Still less than what an invitation is valid for. */
const RING_SECONDS_ASLEEP = 90;
const SERVERS_AWAITED = 2000;
/** As many others make a video call heavy for the one who sends the same picture to each. */
const MANY = 4;

export async function start(calls: CallManager, chatId: ChatId, video: boolean): Promise<void> {
  const { app } = calls;
  const chat = app.chats.get(chatId);
  if (!chat) return;
  if (calls.active || calls._placing) {
    toast('Un appel est déjà en cours', 'warning');
    return;
  }
  const members = calls._membersOf(chat);
  const others = members.filter(id => id !== app.me!.id);
  if (!others.length) {
    toast('Aucun destinataire dans cette conversation.', 'warning');
    return;
  }
  const placing = Symbol('call being placed');
  calls._placing = placing;
  try {
    if (!(await openMedia(calls, others, video))) return;
    if (calls._placing !== placing) return; // an invitation has begun to ring meanwhile
  } finally {
    if (calls._placing === placing) calls._placing = null;
  }

  const callId = Math.random().toString(36).slice(2, 10);
  Object.assign(calls, { chatId, groupId: chat.type === 'group' ? chat.groupId! : null, members, callId });
  calls.role = 'caller';
  calls.state = 'inviting';
  calls.ringTimeoutSeconds = RING_SECONDS;
  calls.pendingInvites = new Set(others);
  calls._registerCallPeers(members);
  calls._startLiveness();
  calls._render();
  calls._startMicWatch();
  calls._startRingtone('outgoing');
  calls._requestWakeLock();
  calls._unlockAudio();

  void calls._prepareGoodbyes(others);
  let asleep = false;
  for (const peerId of others) {
    const status = await calls._invite(peerId);
    if (calls.callId !== callId || calls._leftCall === callId) return;
    asleep ||= status === 'mailbox' || status === 'queued';
  }
  calls._startInviteRetry();
  if (asleep) calls.ringTimeoutSeconds = RING_SECONDS_ASLEEP;
  calls._startTimeout(calls.ringTimeoutSeconds);
  if (video && others.length >= MANY) {
    toast(
      `Appel vidéo à ${others.length + 1} : votre connexion envoie la même image à chacun. Qualité d’image réduite automatiquement pour protéger le son.`,
      'warning',
      9000,
    );
  }
}

async function openMedia(calls: CallManager, others: UserId[], video: boolean): Promise<boolean> {
  const { app } = calls;
  calls._libererPrechargementAudio();
  calls._preparationIce = null;
  calls._fermerPreOffres();
  calls._preOffreAttendue = false;
  calls._latence = {};
  const isDirect = others.some(id => app.peers?.isConnected(id));
  // Without the server nobody is notified, and who was online may have gone
  if (!isDirect && app.status === 'offline') toast(t('toast.serverUnreachable'), 'warning');
  else if (!isDirect && !others.some(id => app.isOnline(id))) {
    toast(
      'Le correspondant a l’application fermée : il reçoit une notification, et la sonnerie durera plus longtemps pour lui laisser le temps de l’ouvrir.',
      'info',
      7000,
    );
  }
  calls.video = video;
  const [isOpen] = await Promise.all([calls._openMedia(video), settledWithin([calls._prepareIce()], SERVERS_AWAITED)]);
  return isOpen;
}

export function _invite(calls: CallManager, peerId: UserId): Promise<EmitResult> {
  const { callId, chatId, groupId, members, video, app } = calls;
  const sending = calls._signal(peerId, {
    action: 'invite',
    callId: callId!,
    chatId: chatId!,
    groupId,
    members,
    video,
    name: app.me!.name,
    preOffre: PRE_OFFRE_ACTIVE,
  });
  const before = calls._invited.get(peerId) ?? false;
  const hasArrived = async () => {
    const status = await sending;
    return status === 'p2p' || isHandedOver(status) || before;
  };
  calls._invited.set(peerId, hasArrived());
  return sending;
}

export async function _prepareGoodbyes(calls: CallManager, peerIds: UserId[]): Promise<void> {
  const callId = calls.callId!;
  const leave = { action: 'leave', callId, appareil: calls._monAppareil() };
  for (const peerId of peerIds) {
    const send = await calls.app.prepareCall(peerId, leave).catch(() => null); // without their keys there is no invitation either
    if (calls.callId !== callId) return;
    if (send) calls._goodbyes.set(peerId, send);
  }
}

/** A direct link can seem open long after it has broken: another envelope makes the phone ring. */
export function _startInviteRetry(calls: CallManager): void {
  clearInterval(calls._inviteRetry!);
  let count = 0;
  calls._inviteRetry = setInterval(() => {
    count += 1;
    if (!calls.pendingInvites.size || count > INVITE_REPEATS || calls._leftCall === calls.callId)
      clearInterval(calls._inviteRetry!);
    else for (const peerId of calls.pendingInvites) void calls._invite(peerId);
  }, INVITE_INTERVAL);
}

export function _startTimeout(calls: CallManager, seconds: number): void {
  clearTimeout(calls.timeoutId!);
  calls.timeoutId = setTimeout(async () => {
    const { state, callId } = calls;
    if (!calls.active || state === 'connected' || calls._accepting || !callId) return;
    // A device that merely rings says nothing: the call may have been answered on another one
    if (state !== 'ringing') await calls._announceLeave(callId);
    if (calls.callId === callId) calls._teardown('timeout');
  }, seconds * 1000);
}

export function onServerDecline(calls: CallManager, { callId, from }: { callId: string; from: UserId }): void {
  if (!callId) return;
  if (from === calls.app.me?.id) {
    calls._onOwnDeviceSignal({ action: 'declined', callId, from, video: false, chatId: null });
    return;
  }
  // Told by a device on which nobody has answered: it ends no call that another one has taken
  if (calls.role !== 'caller' || calls.callId !== callId || !calls.pendingInvites.has(from)) return;
  logCall('appel refusé par le correspondant (serveur)', { de: from, appel: callId });
  if (!calls.isGroup) toast(t('call.declinedByPeer'), 'info', 4500);
  calls._memberGone(from, 'reject');
}

export function _startTimer(calls: CallManager): void {
  clearInterval(calls.timer!);
  const show = () => {
    const { nodes, startedAt } = calls;
    if (nodes && startedAt) nodes.duration.textContent = fmtDuration(Math.floor((Date.now() - startedAt) / 1000));
  };
  show();
  calls.timer = setInterval(show, 1000);
}
