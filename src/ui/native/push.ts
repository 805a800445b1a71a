/**
 * Enrols this device with the server, so that a message or a call reaches it while no page is open. The browser gives the server an
 * address of its push service; the Android shell gives a token. Neither says who the person is, and no content travels that way.
 */
import { logError } from '../../core/native/log.ts';
import { demanderNotifications, jetonPush, nativeDisponible } from '../../core/native/native.ts';
import type { App } from '../../core/store/store.ts';
import { answered } from '../../core/transport/net-traffic.ts';
import { fromB64url } from '../../core/transport/octets.ts';
import { t } from '../../i18n/first.ts';
import { toast } from '../kit/dom.ts';

export type PushOutcome = 'ok' | 'unsupported' | 'denied' | 'nokey' | 'error';

export interface PushFailure {
  outcome: Exclude<PushOutcome, 'ok'>;
  /** For the person. */
  detail: string;
  at: number;
}

/** A page without a worker would wait for it for ever. */
const WORKER_TIME = 10_000;

let dernierEchec: PushFailure | null = null;

/** Why this device was last refused, until it is enrolled; a removal changes nothing. */
export const lastPushFailure = (): PushFailure | null => dernierEchec;

function failed<Outcome extends PushFailure['outcome']>(outcome: Outcome, detail: string): Outcome {
  dernierEchec = { outcome, detail, at: Date.now() };
  return outcome;
}

const messageOf = (error: unknown): string => (error as Error)?.message ?? String(error);

/** What the server keeps beside the registration: one for each device. */
const deviceFields = ({ device }: App) => ({ deviceId: device?.id, deviceNom: device?.nom, plateforme: device?.plateforme });

async function post(client: App, path: string, body: object): Promise<void> {
  if (!client.net) throw new Error('aucune liaison avec le serveur');
  answered(await client.net.api(path, { method: 'POST', body }));
}

export function pushSupported(): boolean {
  return isSecureContext && 'serviceWorker' in navigator && 'PushManager' in window && 'Notification' in window;
}

/** The key that the browser's push service will know the server by; null when the server offers none. */
export async function fetchServerKey(client: App): Promise<string | null> {
  try {
    return (await client.net?.api<{ key?: string }>('/api/push/key'))?.key || null;
  } catch {
    return null; // told by who asks
  }
}

export const urlBase64ToUint8Array = fromB64url;

/** The background worker once it is ready; fails after `time`. */
export function workerReady(time: number): Promise<ServiceWorkerRegistration> {
  return new Promise((resolve, reject) => {
    const late = new DOMException(t('conn.workerLate'), 'TimeoutError');
    const timer = setTimeout(reject, time, late);
    navigator.serviceWorker.ready.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** The browser's subscription made with this key; one made with another is replaced. */
async function subscribe(key: string): Promise<PushSubscription> {
  const { pushManager } = await workerReady(WORKER_TIME);
  const applicationServerKey = urlBase64ToUint8Array(key);
  const old = await pushManager.getSubscription();
  const oldKey = old?.options?.applicationServerKey;
  if (old && oldKey) {
    const bytes = new Uint8Array(oldKey);
    const isSame = bytes.length === applicationServerKey.length && bytes.every((byte, at) => byte === applicationServerKey[at]);
    if (!isSame) await old.unsubscribe().catch(() => {}); // what is left of it shows in the next step
  }
  return (await pushManager.getSubscription()) ?? pushManager.subscribe({ userVisibleOnly: true, applicationServerKey });
}

/** Enrols this browser; asks for the permission to notify while it is undecided. */
export async function enablePush(client: App): Promise<PushOutcome> {
  if (!pushSupported()) return failed('unsupported', 'Ce navigateur n’expose pas les notifications push.');
  const permission = await Notification.requestPermission().catch(() => 'denied');
  if (permission !== 'granted') return failed('denied', `Le système a répondu «\u00a0${permission}\u00a0».`);
  const key = await fetchServerKey(client);
  if (!key) {
    const detail = 'Le serveur n’a pas annoncé de clé VAPID\u00a0: /api/push/key est injoignable depuis cet appareil.';
    return failed('nokey', detail);
  }
  let subscription: PushSubscription;
  try {
    subscription = await subscribe(key);
  } catch (error) {
    const detail = `${(error as Error)?.name || 'Erreur'}\u00a0: ${messageOf(error)}`;
    console.warn('[kelvo] abonnement push impossible', detail);
    logError('abonnement push impossible', { detail });
    return failed('error', `Le service de push de l’appareil a refusé\u00a0: ${detail}`);
  }
  try {
    await post(client, '/api/push/subscribe', { subscription, ...deviceFields(client) });
  } catch (error) {
    const message = messageOf(error);
    logError('abonnement push refusé par le serveur', { message });
    return failed('error', `L’abonnement a été créé mais le serveur l’a refusé\u00a0: ${message}`);
  }
  dernierEchec = null;
  return 'ok';
}

/** Hands the Android shell's token to the server. It changes with a reinstallation, so this is done at every start. */
export async function enableNativePush(client: App): Promise<'ok' | 'absent' | 'refuse' | 'erreur'> {
  if (!nativeDisponible()) return 'absent';
  try {
    if (!(await demanderNotifications())) {
      failed('denied', 'Android refuse les notifications pour Kelva\u00a0: réglages → Applications → Kelva → Notifications.');
      return 'refuse';
    }
    const token = await jetonPush();
    if (!token) {
      failed('unsupported', 'Cet appareil n’a pas fourni de jeton de notification (services Google absents\u00a0?).');
      return 'absent';
    }
    await post(client, '/api/push/fcm', { token, ...deviceFields(client), plateforme: 'android' });
  } catch (error) {
    const message = messageOf(error);
    logError('jeton de notification refusé', { message });
    failed('error', `Le serveur a refusé le jeton de notification\u00a0: ${message}`);
    return 'erreur';
  }
  dernierEchec = null;
  return 'ok';
}

/** Ends the enrolment of this device alone. Never fails: the server drops by itself what its push service refuses. */
export async function disablePush(client: App): Promise<void> {
  try {
    const registration = await navigator.serviceWorker?.getRegistration();
    await (await registration?.pushManager?.getSubscription())?.unsubscribe();
  } catch {
    // The server's row goes all the same
  }
  await post(client, '/api/push/unsubscribe', { deviceId: client.device?.id }).catch(() => {});
}

const ADVICE: Record<Exclude<PushOutcome, 'ok'>, string> = {
  denied: 'Notifications refusées par le navigateur\u00a0: autorisez-les dans les réglages du site.',
  unsupported: 'Ce navigateur ne gère pas les notifications push. Sur iPhone, ajoutez d’abord Kelvo à l’écran d’accueil.',
  nokey: 'Le serveur n’a pas activé les notifications push (KELVO_PUSH=0\u00a0?).',
  error: 'Abonnement impossible\u00a0: réessayez après avoir rechargé la page.',
};

/** What the switch in the settings does; answers the state that was reached. */
export async function togglePush(client: App, wanted: boolean): Promise<boolean> {
  if (!wanted) {
    await disablePush(client);
    return false;
  }
  const outcome = await enablePush(client);
  if (outcome === 'ok') {
    toast('Notifications activées sur cet appareil', 'success');
    return true;
  }
  const detail = dernierEchec && ` (${dernierEchec.detail})`;
  toast(`${ADVICE[outcome]}${detail ?? ''}`, 'warning', 9000);
  return false;
}
