/** What only happens inside the Android shell when the application starts. A browser never loads this. */
import { logCall, logError, logNet } from '../../core/native/log.ts';
import {
  capacites,
  demanderNotifications,
  nativeDisponible,
  ouvertureDemandee,
  reglerEcranAppel,
  sortirEnArrierePlan,
  surOuvertureNotification,
  surRetour,
} from '../../core/native/native.ts';
import { arreterServiceAppel, sonnerieNative } from '../../core/native/native-calls.ts';
import { demarrerVeille, etatVeille } from '../../core/native/native-standby.ts';
import { isDated } from '../../core/store/dated.ts';
import type { App } from '../../core/store/store.ts';
import { answerCall } from '../shell/call-answer.ts';
import { isDeviceLeft } from '../shell/notices.ts';
import type { Ui } from '../shell/ui.ts';
import { rescheduleReminders } from '../study/rappels.ts';
import { surveillerMiseAJourAndroid } from './maj.ts';
import { enableNativePush } from './push.ts';

/** How long the start waits for a shell that may be starting itself. */
const SHELL_AWAITED = 1000;
/** Lets the frame settle before a conversation opens in it. */
const OPENING_DELAY = 400;

/**
 * Ends the ringtone and the call service that an earlier page has left. Before the connection: from then on a call may ring, the one
 * that woke the phone for instance, and a later answer of the shell may speak of its service.
 */
export async function endFormerCall(): Promise<void> {
  let isLate = false;
  const end = async () => {
    const [capabilities] = await Promise.all([capacites(), sonnerieNative(false)]);
    if (!capabilities?.serviceActif || isLate) return;
    await arreterServiceAppel();
    logCall('service d’appel orphelin arrêté au démarrage');
  };
  await Promise.race([end(), new Promise(resolve => setTimeout(resolve, SHELL_AWAITED))]);
  isLate = true;
}

/** Tells the log what the shell can do and may do, and the shell how a call shall show itself while no page is open. */
export async function journaliserPlateforme({ settings }: App): Promise<void> {
  if (!nativeDisponible()) return;
  try {
    logNet('plateforme native détectée', await capacites());
    const mode = await reglerEcranAppel(settings.incomingCallScreen);
    if (mode) logNet('écran d’appel entrant', { mode });
    logNet((await demanderNotifications()) ? 'notifications autorisées' : 'notifications non autorisées');
  } catch (error) {
    logError('plateforme native présente mais muette', { message: (error as Error).message });
  }
}

/** Starts the standby service or gives it the present token, unless the person has stopped it. Never fails. */
export async function demarrerVeilleNative(app: App): Promise<void> {
  if (!nativeDisponible() || !app.token || !location.origin.startsWith('http')) return;
  try {
    if ((await etatVeille())?.voulue === false) {
      logNet('veille native laissée arrêtée (choix de l’utilisateur)');
      return;
    }
    // Signed out meanwhile: the service must not get the token back
    if (!app.token || isDeviceLeft()) return;
    const state = await demarrerVeille(location.origin, app.token, app.net?.device?.id);
    if (state) logNet('veille native démarrée', { voulue: state.voulue, active: state.actif });
  } catch (error) {
    logNet('veille native indisponible', { message: (error as Error).message });
  }
}

/** A call is answered at its notification while the page runs. */
export function cableOuvertureAppel(ui: Ui): void {
  void surOuvertureNotification(({ repondre, appel }) => {
    if (repondre !== true) return;
    try {
      answerCall(ui, 'answer', appel);
    } catch (error) {
      console.warn('[kelvo] ouverture de notification non traitée', (error as Error).message);
    }
    void ouvertureDemandee(); // the shell's own copy: a later start would answer another call with it
  });
}

/** Does what a tapped notification asked for before the page could hear it. The shell says it once. */
export async function ouvrirCeQueLaNotificationDemandait(ui: Ui): Promise<void> {
  const { discussion, appel, repondre, reponseAppel } = await ouvertureDemandee();
  if (discussion) {
    setTimeout(() => void ui.openChat(discussion).catch(() => {}), OPENING_DELAY); // deleted meanwhile: the list stays
    return;
  }
  if (appel) logCall('notification d’appel\u00a0: retour à l’application', { appel });
  if (repondre) answerCall(ui, 'answer', reponseAppel || appel);
}

/** Keeps the standby service on the present token. */
export function keepStandby(app: App): void {
  void demarrerVeilleNative(app);
  app._net().addEventListener('ready', () => void demarrerVeilleNative(app));
}

export { rescheduleReminders };

/** Keeps the phone's reminders on what is announced. It forgets them when it is switched off. */
export function followReminders(app: App): void {
  const renew = () => void rescheduleReminders(app);
  app.addEventListener('rappels', renew);
  app.addEventListener('echeance', renew);
  // What is gone does not ring
  app.addEventListener('messages-purges', renew);
  app.addEventListener('chats', ({ detail }) => detail?.supprime && renew());
  app.addEventListener('message-update', ({ detail: { message } }) => message.deleted && isDated(message) && renew());
  // Nor what somebody has planned who is blocked since
  const countBlocked = () => [...app.contacts.values()].filter(({ blocked }) => blocked).length;
  let known = countBlocked();
  app.addEventListener('contacts', () => {
    const now = countBlocked();
    if (now !== known) renew();
    known = now;
  });
  renew();
}

/** The phone's own ways in and out: pushes and the back key. */
export async function settleInShell(ui: Ui): Promise<void> {
  void enrol(ui.app);
  await surRetour(() => {
    if (!ui.fermerSiPossible()) void sortirEnArrierePlan();
  });
}

async function enrol(app: App): Promise<void> {
  const issue = await enableNativePush(app);
  if (issue === 'ok') logNet('notifications Android actives');
  else if (issue !== 'absent') logNet('notifications Android indisponibles', { issue });
}

/** Opens what a notification asked for, now and at each return, and looks for a newer package. */
export async function followNotifications(ui: Ui): Promise<void> {
  await ouvrirCeQueLaNotificationDemandait(ui);
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') void ouvrirCeQueLaNotificationDemandait(ui);
  });
  void surveillerMiseAJourAndroid();
}
