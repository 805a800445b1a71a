// Sends what devices say to each other about a call.
import type { CallPayload, OwnDeviceNotice } from '../../core/calls/types.ts';
import type { Chat, EmitResult } from '../../core/store/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import { settledWithin } from './clock.ts';
import { sessionOf } from './connection.ts';
import type { CallLink, TraceEntry } from './types.ts';

const TRACE_MAX = 120;
/** They still concern a peer who was away when they were sent. */
const KEPT_FOR_LATER: ReadonlySet<string> = new Set(['leave', 'reject', 'busy']);

export async function _signal(calls: CallManager, peerId: UserId, payload: CallPayload): Promise<EmitResult> {
  const { action, callId } = payload;
  // Any other word would bring this device back into a call that it has said goodbye to
  if (callId === calls._leftCall && !KEPT_FOR_LATER.has(action)) return 'failed';
  const named = { ...payload, appareil: calls._monAppareil() };
  const status = await calls.app.sendCall(peerId, named, { queue: KEPT_FOR_LATER.has(action), mirror: action !== 'ice' });
  calls._trace('out', peerId, action, status);
  if (status !== 'p2p' && status !== 'delivered') {
    console.warn('[kelvo] signal d’appel non délivré en direct :', action, '→', peerId, status);
  }
  return status;
}

/** The answer to a link's offer, as it stands by now. */
export function sendAnswer(calls: CallManager, peerId: UserId, { pc }: CallLink): Promise<EmitResult> {
  const offerId = sessionOf(pc.remoteDescription);
  return calls._signal(peerId, {
    action: 'answer',
    callId: calls.callId!,
    sdp: pc.localDescription!.sdp,
    ...(offerId && { offerId }),
  });
}

export async function _prevenirMesAppareils(
  calls: CallManager,
  action: OwnDeviceNotice['action'],
  callId: string | null,
): Promise<void> {
  if (!callId) return;
  const { app, video, chatId } = calls;
  try {
    await app.notifyMyDevices({ action, callId, video, chatId } satisfies OwnDeviceNotice);
    calls._trace('out', app.me!.id, `${action} (mes appareils)`);
  } catch (error) {
    console.warn('[kelvo] mes autres appareils n’ont pas été prévenus', (error as Error).message);
  }
}

export function _announceLeave(calls: CallManager, callId: string): Promise<void> {
  calls._leftCall = callId;
  // Nobody hears or sees this side while the others are told
  const tracks = [calls.localStream, calls.screenStream].flatMap(stream => stream?.getTracks() ?? []);
  for (const track of tracks) track.enabled = false;
  return settledWithin(calls._peerIds().map(peerId => sayLeave(calls, peerId, callId)));
}

/** Whom no invitation has reached is told nothing: the server takes the first word of a call for one, and wakes closed phones. */
export async function sayLeave(calls: CallManager, peerId: UserId, callId: string): Promise<void> {
  const hasSpoken = !calls.pendingInvites.has(peerId) || calls._preOffres.has(peerId);
  if (hasSpoken || (await calls._invited.get(peerId))) await calls._signal(peerId, { action: 'leave', callId });
}

export function _trace(
  calls: CallManager,
  direction: TraceEntry['direction'],
  peerId: string,
  action: string,
  detail: string,
): void {
  calls.log.push({ direction, peerId, action, detail, at: Date.now() });
  if (calls.log.length > TRACE_MAX) calls.log.shift();
}

export function _registerCallPeers({ app }: CallManager, ids: Iterable<UserId>): void {
  app.callPeers = new Set([...ids].filter(id => id && id !== app.me!.id));
}

export function _clearCallPeers({ app }: CallManager): void {
  app.callPeers = new Set();
}

export function _membersOf({ app }: CallManager, { type, members, peerId }: Chat): UserId[] {
  return type === 'group' ? [...members] : [app.me!.id, peerId!];
}

export function _peerIds({ app, peers, members }: CallManager): UserId[] {
  return [...new Set([...peers.keys(), ...members.filter(id => id !== app.me!.id)])];
}
