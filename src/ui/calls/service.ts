// A call while something else is on the screen: the phone’s call service, the notice, the capsule.
import { logCall } from '../../core/native/log.ts';
import { demanderNotifications, nativeDisponible } from '../../core/native/native.ts';
import {
  ajusterFormatCapsule,
  demarrerServiceAppel,
  majNotificationAppel,
  signalerAppelActif,
  surDecrochage,
  surRaccrochage,
  surRefus,
} from '../../core/native/native-calls.ts';
import type { Subscription } from '../../core/native/plugin.ts';
import { t } from '../../i18n/index.ts';
import { $, fmtDuration } from '../kit/dom.ts';
import type { CallManager } from './call.ts';

const noticeOf = () => $('#call-notice');

/**
 * The flag is set before anything is awaited, so a second call made while the permission question
 * is still open returns at once instead of starting the service twice.
 */
export function _demarrerServiceAppel(calls: CallManager): void {
  if (!nativeDisponible() || calls._serviceDemarre) return;
  calls._serviceDemarre = true;
  void startService(calls);
  void (calls.video ? signalerAppelActif(true, 3, 4) : signalerAppelActif(true, 1, 1));
  void hearButtons(calls);
  if (calls._visibleCable) return;
  // The listener is added once for this CallManager and outlives the call. Later calls reuse it,
  // and coming back to the page does nothing unless a call is connected.
  calls._visibleCable = true;
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') calls._rafraichirNotificationAuRetour();
  });
}

async function startService(calls: CallManager): Promise<void> {
  // Kept from before the permission question: the user may take long to answer it, and by then
  // this call may be over or replaced by another.
  const { callId } = calls;
  const mayNotify = await demanderNotifications();
  if (calls.callId !== callId || !calls.active) {
    // It ended meanwhile; a newer call has asked for itself
    if (!calls.active) calls._serviceDemarre = false;
    return;
  }
  if (!mayNotify) logCall('notifications refusées : le service d’appel sera sans visage');
  const title = calls.app.chats.get(calls.chatId!)?.name || 'Appel';
  await demarrerServiceAppel(title, calls._texteNotification(), calls.state, calls._depuisNotification());
  if (calls.callId !== callId) return;
  // The state may have moved on while the service was starting. Forgetting the last key makes the
  // next line post the notice afresh, even when nothing in it has changed.
  calls._etatNotification = null;
  calls._majNotificationAppel();
}

/** The buttons of the system's notifications. */
async function hearButtons(calls: CallManager): Promise<void> {
  const { callId } = calls;
  const hear = async (
    field: '_abonnementRaccrochage' | '_abonnementDecrochage' | '_abonnementRefus',
    subscribe: () => Promise<Subscription | null>,
  ) => {
    // Subscriptions outlive a call, so a later call finds the field filled and does not subscribe
    // again.
    if (calls[field]) return;
    const subscription = await subscribe();
    // The field is tested again because two calls may both have been waiting on subscribe().
    // Whatever arrives too late, or for a call that is over, is removed, so one press of a button
    // is not handled twice.
    if (calls.callId === callId && calls.active && !calls[field]) calls[field] = subscription;
    else subscription?.remove();
  };
  await Promise.all([
    hear('_abonnementRaccrochage', () =>
      surRaccrochage(() => {
        logCall('raccrochage demandé depuis la notification');
        if (calls.state === 'ringing' && calls.callId) {
          logCall('refus depuis la notification', { appel: calls.callId });
          void calls.reject(); // or the caller would not know, and ring again
        } else void calls.hangup();
      }),
    ),
    hear('_abonnementDecrochage', () =>
      surDecrochage(() => {
        logCall('décrochage demandé depuis la notification');
        if (calls.state === 'ringing') void calls.accept();
      }),
    ),
    hear('_abonnementRefus', () =>
      surRefus(({ appel }) => {
        // An event that names no call counts for the one that rings; one that names another call
        // is dropped, so a stale notification cannot refuse the present caller.
        if (calls.state !== 'ringing' || !calls.callId || (appel && appel !== calls.callId)) return;
        logCall('refus depuis la notification native', { appel: calls.callId });
        void calls.reject();
      }),
    ),
  ]);
}

/**
 * A Map keeps the order of insertion, so this is the member linked earliest. With no link yet it
 * is undefined, and nameOfFirst falls back on the chat's name.
 */
const firstPeer = ({ peers }: CallManager) => peers.keys().next().value;

function nameOfFirst(calls: CallManager): string {
  const { app, chatId } = calls;
  return app.contacts.get(firstPeer(calls)!)?.name || app.chats.get(chatId!)?.name || 'Appel';
}

export function _majNotificationAppel(calls: CallManager): void {
  if (!nativeDisponible()) return;
  const { app, state, chatId } = calls;
  if (!calls.active) {
    // Otherwise a following call with the same state, start and title would match the old key and
    // get no notification.
    calls._etatNotification = null;
    return;
  }
  const chat = app.chats.get(chatId!);
  const title = chat?.type === 'group' ? chat.name || 'Appel' : nameOfFirst(calls);
  const since = calls._depuisNotification();
  // A call from Ana that rings gives "ringing|0|Ana". Once it is connected both the state and the
  // start differ, so the notification is posted again.
  const key = [state, since, title].join('|');
  if (key === calls._etatNotification) return; // its clock would flicker
  calls._etatNotification = key;
  void majNotificationAppel(state, title, calls._texteNotification(), since);
}

export function _rafraichirNotificationAuRetour(calls: CallManager): void {
  if (!nativeDisponible() || calls.state !== 'connected') return;
  if (calls.reduit) {
    unfold(calls);
    calls._montrerCommandes();
    logCall('retour à l’appel depuis la notification');
  }
  calls._etatNotification = null;
  calls._majNotificationAppel();
}

/**
 * Does not bring the controls back: the two callers that return to the full call do so themselves,
 * while the capsule leaves them as they are.
 */
function unfold(calls: CallManager): void {
  calls.reduit = false;
  calls.root.classList.remove('call-root--reduit');
  calls._arreterPastille();
  calls._afficherNoticeAppel(false);
  calls._followCover();
}

export function _basculerReduction(calls: CallManager): void {
  const { callId, reduit } = calls;
  // Logs the state about to be entered: with reduit false, replie is true.
  logCall('appel replié pour écrire', { replie: !reduit, appel: callId });
  if (reduit) {
    unfold(calls);
    calls._montrerCommandes();
    return;
  }
  calls.reduit = true;
  calls.root.classList.add('call-root--reduit');
  // Fills in the texts right away, since the timer started next writes for the first time only
  // after a second.
  calls._afficherNoticeAppel(true);
  calls._demarrerPastille();
  calls._followCover();
}

const lineOf = (notice: HTMLElement, part: 'name' | 'state') => $(`.call-notice__${part}`, notice)!;

export function _afficherNoticeAppel(calls: CallManager, visible: boolean): void {
  const notice = noticeOf();
  if (!notice) return;
  notice.classList.toggle('hidden', !visible);
  if (!visible) return;
  lineOf(notice, 'name').textContent = nameOfFirst(calls);
  lineOf(notice, 'state').textContent = calls._texteDuree();
}

export function _demarrerPastille(calls: CallManager): void {
  // Clears a timer that may still run, or its handle would be overwritten and it could no longer
  // be stopped from here.
  calls._arreterPastille();
  calls._pastilleTimer = setInterval(() => {
    const notice = noticeOf();
    // The timer also ends itself once the call is unfolded or the notice has left the page.
    if (calls.reduit && notice) lineOf(notice, 'state').textContent = calls._texteDuree();
    else calls._arreterPastille();
  }, 1000);
}

export function _arreterPastille(calls: CallManager): void {
  clearInterval(calls._pastilleTimer!);
  calls._pastilleTimer = null;
}

export function _cablerNoticeAppel(calls: CallManager): void {
  const notice = noticeOf();
  // With no notice in the page the flag stays unset, so a later call can still attach the
  // listener.
  if (!notice || calls._noticeCablee) return;
  calls._noticeCablee = true;
  notice.addEventListener('click', () => {
    if (calls.reduit) calls._basculerReduction();
  });
}

export function _basculerCapsule(calls: CallManager, actif: boolean): void {
  if (actif === calls.enCapsule) return;
  calls.enCapsule = actif;
  calls.root.classList.toggle('call-root--capsule', actif);
  logCall('capsule', { dedans: actif, appel: calls.callId });
  if (!actif) return;
  // Leaving the capsule does not fold the call again: it stays unfolded.
  if (calls.reduit) unfold(calls);
  const track = calls.peers.get(firstPeer(calls)!)?.stream?.getVideoTracks()[0];
  // Without a peer, a stream, a video track or known dimensions both values are undefined, and the
  // capsule keeps its format.
  const { width, height } = track?.getSettings() ?? {};
  if (width && height) void ajusterFormatCapsule(width, height);
}

export function _texteNotification({ state, video }: CallManager): string {
  switch (state) {
    case 'ringing':
      return t(video ? 'call.incomingVideo' : 'call.incoming');
    case 'inviting':
      return t('call.calling');
    case 'connecting':
      return t('call.connecting');
    case 'connected':
      return t('call.connected');
    default:
      return 'Kelva maintient la communication';
  }
}

/**
 * Yields 0 until the call is connected and has a start time, so no duration is counted while it
 * rings or connects.
 */
export const _depuisNotification = ({ state, startedAt }: CallManager): number => (state === 'connected' && startedAt) || 0;

const SHORT_STATES = new Map([
  ['ringing', 'Appel entrant'],
  ['inviting', 'Appel en cours…'],
  ['connecting', 'Connexion…'],
]);

export function _texteDuree({ state, startedAt }: CallManager): string {
  // Milliseconds become seconds: 65000 ms after the start, fmtDuration gets 65. A connected call
  // without a start time has no entry in SHORT_STATES either and reads "Appel".
  if (state === 'connected' && startedAt) return `En communication · ${fmtDuration((Date.now() - startedAt) / 1000)}`;
  return SHORT_STATES.get(state) ?? 'Appel';
}
