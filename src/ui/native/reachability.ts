/** Shows every link of the chain between a message and a device whose application is closed, and lets the person try it out. */

import { nativeDisponible } from '../../core/native/native.ts';
import {
  arreterVeille,
  demanderExemptionBatterie,
  demarrerVeille,
  etatVeille,
  exemptionBatterie,
} from '../../core/native/native-standby.ts';
import type { App } from '../../core/store/store.ts';
import type { PushTrial } from '../../core/transport/answers.ts';
import { t } from '../../i18n/index.ts';
import { type Child, el, icon, openModal, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { type Level, statusRow, yesNo } from './diagnostics.ts';
import { enablePush, lastPushFailure, workerReady } from './push.ts';

/** A page without a worker would never be told of it. */
const WORKER_TIME = 3000;
/**
 * In milliseconds, and exclusive: a last contact 119,999 ms ago still counts as hearing the
 * server, one 120,000 ms ago does not.
 */
const STANDBY_FRESH = 120_000;
const ROUND_TRIP_GOOD = 3000;
const ERROR_MAX = 120;

/**
 * Read once when the dialog opens and left unchanged while it stands; a retry opens a new dialog,
 * which reads them again. Whether the device is subscribed is kept apart, because that answer
 * takes time.
 */
interface Facts {
  isHttps: boolean;
  /** http on this machine: keys and workers, but no notifications. */
  isLoopback: boolean;
  isStandalone: boolean;
  isIos: boolean;
  permission: string;
  serverPush: boolean;
}

function readFacts({ serverConfig }: App): Facts {
  const { userAgent, platform, maxTouchPoints, standalone } = navigator as Navigator & { standalone?: boolean };
  const isHttps = isSecureContext && location.origin.startsWith('https:');
  // The home screen is recognised by the standard display mode or by Safari's own `standalone`
  // property. An iPad can present itself as a Mac, so a Mac platform with more than one touch
  // point counts as iOS too.
  return {
    isHttps,
    isLoopback: isSecureContext && !isHttps,
    isStandalone: matchMedia('(display-mode: standalone)').matches || standalone === true,
    isIos: /iPad|iPhone|iPod/.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1),
    permission: 'Notification' in window ? Notification.permission : 'indisponible',
    serverPush: !!serverConfig?.push,
  };
}

/** Whether this device is enrolled: the browser keeps a subscription that the server has refused or dropped. */
async function isSubscribed(app: App): Promise<boolean> {
  try {
    // A worker that is not ready after three seconds makes this throw, which the catch turns into
    // "not subscribed", so the dialog does not stay pending on it.
    const { pushManager } = await workerReady(WORKER_TIME);
    if (!(await pushManager.getSubscription())) return false;
  } catch {
    return false; // no worker, no subscription
  }
  // The server's device list has the last word when it can be read: a device missing from it, or
  // listed without push, is not enrolled. Without a device id, or when the list cannot be fetched,
  // the browser's subscription found above is enough and the answer is true.
  const id = app.device?.id;
  const devices = id && (await app.listDevices().catch(() => null));
  return devices ? devices.some(device => device.id === id && !!device.push) : true;
}

const paragraph = (text: string) => el('p', { className: 'soft', text });
/**
 * Nested lists are flattened and whatever is not an element is dropped. Callers can therefore pass
 * `condition && statusRow(…)` and lose the row when the condition is false. A bare string would
 * vanish as well, so text has to be wrapped, as `paragraph` does.
 */
const section = (title: string, ...content: Child[]): HTMLElement[] => [
  el('h3', { text: title }),
  ...content.flat(4).filter(child => child instanceof HTMLElement),
];

/**
 * Drawn twice: first with `subscribed` null, which shows "…" without a level, then with the
 * answer. Null must stay distinct from false, which would report the subscription as missing
 * before anything was asked.
 */
function checks({ isHttps, isLoopback, isStandalone, isIos, permission, serverPush }: Facts, subscribed: boolean | null) {
  const worker = !!navigator.serviceWorker?.controller;
  const origin: [string, Level] = isHttps ? ['oui', 'ok'] : isLoopback ? ['localhost en http', 'warn'] : ['non', 'bad'];
  const subscription: [string, Level] = subscribed === null ? ['…', ''] : subscribed ? ['enregistré', 'ok'] : ['absent', 'bad'];
  // Running in a tab breaks the chain on iOS alone, hence `bad` there and a mere warning
  // elsewhere. `verdict` draws the same distinction.
  const installed: [string, Level] = isStandalone
    ? ['oui (écran d’accueil)', 'ok']
    : ['non — ouverte dans un onglet', isIos ? 'bad' : 'warn'];
  return section(
    'Chaîne de notification',
    statusRow('Origine sécurisée (https)', ...origin),
    statusRow('Service worker', worker ? 'actif' : 'inactif', worker ? 'ok' : 'warn'),
    statusRow('Autorisation de notifier', permission, permission === 'granted' ? 'ok' : 'bad'),
    statusRow('Abonnement de cet appareil', ...subscription),
    statusRow('Push activé côté serveur', yesNo(serverPush), serverPush ? 'ok' : 'bad'),
    statusRow('Application installée', ...installed),
  );
}

/**
 * Sums up the chain in one box. It must agree with the rows of `checks`: a condition added to one
 * of them usually concerns the other.
 */
function verdict(facts: Facts, subscribed: boolean | null, isWoken = false): HTMLElement {
  const { isHttps, isStandalone, isIos, permission, serverPush } = facts;
  const box = (className: string, pictogram: string, title: string, text = '') =>
    el(
      'div',
      { className: `diag-verdict ${className}`, role: 'status' },
      icon(pictogram),
      el('div', {}, el('strong', { text: title }), text && el('p', { text })),
    );
  // Comes before the other cases, so even a standby service that hears the server shows as pending
  // until the subscription is known.
  if (subscribed === null) return box('is-pending', 'bell', 'Vérification…');
  // A standby service that hears the server suffices by itself; otherwise every listed link must
  // hold. An iPhone in a tab fails on the last one even with permission and subscription, while a
  // desktop browser in a tab passes.
  if (isWoken || (isHttps && permission === 'granted' && subscribed && serverPush && (isStandalone || !isIos))) {
    const text =
      'Application fermée, une notification vous prévient d’un message ou d’un appel. Le message lui-même reste chiffré en boîte aux lettres et n’arrive qu’à l’ouverture.';
    return box('is-ok', 'check', 'Cet appareil est joignable', text);
  }
  const text =
    'Tant que la chaîne est incomplète, un message reçu application fermée attend en boîte aux lettres sans que rien ne vous prévienne.';
  return box('is-warn', 'bell', 'Il manque un maillon', text);
}

const ADVICE = [
  'Android\u00a0: installez Kelvo depuis le menu du navigateur («\u00a0Ajouter à l’écran d’accueil\u00a0»), puis autorisez les notifications. Dans les réglages du téléphone, retirez Chrome (ou Kelvo) de l’optimisation de la batterie, sinon le système coupe les notifications en arrière-plan.',
  'iPhone\u00a0: les notifications exigent iOS 16.4 ou plus et l’ajout à l’écran d’accueil — dans un onglet Safari, l’abonnement est refusé par le système.',
];

const advice = (): HTMLElement[] => [
  ...section(
    'Ce qu’un navigateur ne peut pas faire',
    paragraph(
      'Une application web est suspendue dès que le navigateur est fermé\u00a0: elle ne peut pas garder la connexion ouverte comme le fait une application native. La notification est donc le seul moyen d’être prévenu — le message, lui, attend en boîte aux lettres (7 jours, 300 messages).',
    ),
  ),
  ...section(
    'Pour être prévenu partout',
    el(
      'ul',
      { className: 'diag-list soft' },
      [...ADVICE, t('settings.reachabilityComputer')].map(text => el('li', { text })),
    ),
  ),
];

/** Why this device is not enrolled, and the way to try again. */
function remedy({ isLoopback }: Facts, retry: (button: HTMLButtonElement) => unknown): HTMLElement[] {
  // Held in memory by push.ts, so it is null after a reload until an attempt fails again. It
  // decides both whether the last cause is shown and how the button is worded.
  const failure = lastPushFailure();
  const why =
    'Cette fenêtre est ouverte en http:// sur la boucle locale. Les navigateurs refusent les notifications sur une adresse non HTTPS — sans poser la question, et sans rien enregistrer\u00a0: c’est pour cela que «\u00a0Autorisation de notifier\u00a0» reste sur «\u00a0denied\u00a0» et qu’aucun réglage système n’y change quoi que ce soit. Ouvrez Kelvo par son adresse https:// (le tunnel, ou l’écoute locale sécurisée) pour que la demande puisse aboutir.';
  return [
    ...(isLoopback ? section('Pourquoi ici et pas ailleurs', paragraph(why)) : []),
    ...(failure ? section('Dernière tentative', paragraph(failure.detail)) : []),
    el(
      'div',
      { className: 'diag-actions' },
      el(
        'button',
        {
          type: 'button',
          className: 'btn btn--primary',
          on: { click: ({ currentTarget }: Event) => retry(currentTarget as never) },
        },
        icon('bell'),
        failure ? 'Réessayer l’abonnement' : 'Activer les notifications',
      ),
    ),
    paragraph('Le bouton relance l’abonnement et refait ce diagnostic. En cas d’échec, la cause exacte s’affiche ci-dessus.'),
  ];
}

/** Opens the dialog; it is filled as the facts arrive. */
export async function openReachability(ui: Ui): Promise<void> {
  // What is known at once is drawn before anything is awaited. The subscription and the standby
  // state then arrive independently, in either order, and each redraws the verdict from the
  // current values.
  const { app } = ui;
  const facts = readFacts(app);
  const head = el('div', {}, verdict(facts, null));
  const chain = el('div', { className: 'diag-block' }, checks(facts, null));
  const hints = el('div', { className: 'diag-block' }, advice());
  const message = el('p', { className: 'diag-message', role: 'status' });
  const test: HTMLButtonElement = el('button', {
    type: 'button',
    className: 'btn btn--block',
    text: 'Envoyer une notification de test',
    on: { click: () => tryOut(app, test, message) },
  });
  // Stands for the life of this dialog. Its signal removes the visibility listener, and the code
  // that resumes after an await checks it before touching the dialog or opening another.
  const closed = new AbortController();
  const { close } = openModal({
    title: 'Rester joignable',
    wide: true,
    body: el('div', { className: 'diag' }, head, chain, hints, message, test),
    actions: [{ label: t('modal.close'), className: 'btn--primary' }],
    onClose: () => closed.abort(),
  });

  let subscribed: boolean | null = null;
  // Created in a browser too, where it is never inserted or marked, so the tests for `woken` below
  // simply find nothing.
  const standby = el('div', { className: 'diag-block' });
  // Reads `subscribed` and the mark when called, not when defined, so a late answer from either
  // side is judged together with the latest of the other.
  const judge = () => head.replaceChildren(verdict(facts, subscribed, 'woken' in standby.dataset));
  if (nativeDisponible()) {
    hints.before(standby);
    // Attached before the first drawing, which dispatches `change` once it has set or removed the
    // mark.
    standby.addEventListener('change', judge);
    void rendreVeille(standby, ui);
    // The system's own screens lie over this one: who comes back shall see what has changed there
    const look = () => document.visibilityState === 'visible' && void rendreVeille(standby, ui);
    document.addEventListener('visibilitychange', look, { signal: closed.signal });
  }

  subscribed = await isSubscribed(app);
  // The check can take seconds, and the person may have closed the dialog meanwhile.
  if (closed.signal.aborted) return;
  judge();
  chain.replaceChildren(...checks(facts, subscribed));
  // The remedy is offered only to a device that neither push nor the standby service reaches.
  if (subscribed || 'woken' in standby.dataset) return;
  // The button is not enabled again because the whole dialog is replaced. A failure needs no toast
  // here: `enablePush` records its cause, and the reopened dialog shows it through `remedy`.
  const retry = async (button: HTMLButtonElement) => {
    button.disabled = true;
    button.textContent = 'Tentative en cours…';
    const outcome = await enablePush(app);
    // Someone who closed the dialog during the attempt must not see it open again; the enrolment
    // itself still stands.
    if (closed.signal.aborted) return;
    close();
    if (outcome === 'ok') toast('Notifications activées sur cet appareil', 'success');
    await openReachability(ui);
  };
  hints.append(...remedy(facts, retry));
}

/**
 * Asks the server to send a real push, so a positive answer tells only that it was sent; whether
 * it appears is for the person to see. Any answer that is neither `sent` nor `not_subscribed`,
 * null included, ends in the general refusal.
 */
async function tryOut(app: App, button: HTMLButtonElement, message: HTMLElement): Promise<void> {
  const say = (text: string, look = '') => {
    message.textContent = text;
    // Replaces the whole class, so the look of an earlier result does not cling to the next
    // message.
    message.className = `diag-message ${look}`;
  };
  button.disabled = true;
  say('Envoi en cours…');
  try {
    const answer = await app._net().api<PushTrial | null>('/api/push/test', { method: 'POST', body: {} });
    if (answer?.sent) {
      const text =
        'Notification envoyée. Si elle n’apparaît pas, l’appareil bloque les notifications en arrière-plan\u00a0: autorisez Kelvo à fonctionner en arrière-plan.';
      say(text, 'is-ok');
    } else if (answer?.reason === 'not_subscribed') {
      say('Aucun abonnement enregistré pour ce compte\u00a0: activez d’abord «\u00a0Notifications push\u00a0».', 'is-bad');
    } else say('Le serveur n’a pas pu envoyer la notification.', 'is-bad');
  } catch (error) {
    say(`Envoi impossible\u00a0: ${(error as Error).message}`, 'is-bad');
  } finally {
    // Enabled again after success and failure alike, so the test can be repeated.
    button.disabled = false;
  }
}

// ---- The Android shell's standby service

/** A duration in one figure: "45 s", "3 min", "2 h". */
export function dureeCourte(ms: unknown): string {
  const seconds = Math.round(Number(ms) / 1000);
  // The type is checked as well as the value, because `Number(null)` is 0 and would otherwise read
  // as "0 s". Negative and non-finite durations give a dash too.
  if (typeof ms !== 'number' || !Number.isFinite(ms) || ms < 0) return '—';
  // The unit changes at one and a half of the next one, and the figure is rounded: 89,000 ms gives
  // "89 s", 90,000 ms gives "2 min", and 5,400,000 ms gives "2 h".
  if (seconds < 90) return `${seconds} s`;
  if (seconds < 5400) return `${Math.round(seconds / 60)} min`;
  return `${Math.round(seconds / 3600)} h`;
}

/**
 * Guards the figures that come from the shell before they are compared or shown. Zero is a valid
 * duration; a negative or missing one is not.
 */
const isDuration = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0;

/**
 * Draws what the shell has measured of its standby service, and what can be done about it. The block is marked `woken` while the
 * service hears the server: it then does what a push would do, which reaches no page inside the shell.
 */
export async function rendreVeille(bloc: HTMLElement, ui: Ui): Promise<void> {
  const title = 'Veille native (Android)';
  // Both answers are awaited before the block is touched, so the former drawing stays in place
  // until the new one can replace it.
  const [standby, battery] = await Promise.all([etatVeille(), exemptionBatterie()]);
  const isHearing = !!standby?.actif && isDuration(standby.ageMs) && standby.ageMs < STANDBY_FRESH;
  // The attribute `data-woken` is what `openReachability` finds as `woken` in the dataset; its
  // presence counts, not its value. If the last recorded refusal was of the permission to notify,
  // the block stays unmarked even while the service hears the server.
  bloc.toggleAttribute('data-woken', isHearing && lastPushFailure()?.outcome !== 'denied');
  // Sent before the early return below, so that the verdict also follows a service that has
  // stopped answering.
  bloc.dispatchEvent(new Event('change'));
  if (!standby) {
    bloc.replaceChildren(
      ...section(title, paragraph('Le service de veille ne répond pas\u00a0: réinstallez l’application à jour.')),
    );
    return;
  }
  const { actif, voulue, ageMs, evenements, latenceMs, erreur, erreurInstant } = standby;
  // Only an explicit false means that the person stopped the service; an absent value counts as
  // wanted. This also decides which of the two buttons is offered.
  const isWanted = voulue !== false;
  const service: [string, Level] = actif ? ['en marche', 'ok'] : isWanted ? ['arrêté', 'warn'] : ['arrêté sur votre demande', ''];
  const isHeard = isDuration(ageMs);
  // Unlike `ageMs`, which is already an age, this is a moment and has to be subtracted from the
  // present. Zero means no moment to show. Should it lie ahead of the page's clock, the negative
  // difference appears as a dash.
  const errorAge = isDuration(erreurInstant) && erreurInstant > 0 ? ` (il y a ${dureeCourte(Date.now() - erreurInstant)})` : '';

  const press = (run: () => Promise<unknown>, redraws: boolean) => async (event: Event) => {
    // Taken before the await, since the browser clears `currentTarget` once the event has been
    // dispatched.
    const button = event.currentTarget as HTMLButtonElement;
    button.disabled = true;
    await run();
    button.disabled = false;
    // Reads the state anew and replaces the pressed button along with the rest of the block.
    if (redraws) await rendreVeille(bloc, ui);
  };
  const act = (text: string, className: string, run: () => Promise<unknown>, redraws = true) =>
    el('button', { type: 'button', className: `btn ${className}`, text, on: { click: press(run, redraws) } });
  // Token and device are read at the click, so a block drawn earlier still hands over the present
  // ones.
  const start = () => demarrerVeille(location.origin, ui.app.token ?? '', ui.app.device?.id);

  // Rows that do not apply evaluate to false and are dropped by `section`. The battery button asks
  // for no redraw of its own: the visibility listener in `openReachability` draws the block again
  // when the person returns from the system's screen.
  bloc.replaceChildren(
    ...section(
      title,
      statusRow('Service de veille', ...service),
      statusRow(
        'Dernier contact du serveur',
        isHeard ? `il y a ${dureeCourte(ageMs)}` : 'aucun pour l’instant',
        isHeard && ageMs < STANDBY_FRESH ? 'ok' : 'warn',
      ),
      statusRow('Appels et messages reçus par ce chemin', String(Number(evenements) || 0)),
      isDuration(latenceMs) &&
        statusRow('Aller-retour réseau du dernier événement', `${latenceMs} ms`, latenceMs < ROUND_TRIP_GOOD ? 'ok' : 'warn'),
      statusRow('Exemption de batterie', battery?.ignore ? 'accordée' : 'non accordée', battery?.ignore ? 'ok' : 'warn'),
      !!erreur && statusRow(`Dernière erreur${errorAge}`, erreur.slice(0, ERROR_MAX), 'bad'),
      paragraph(
        'Un service d’avant-plan tient une requête ouverte vers le serveur et reçoit les appels directement, sans attendre Firebase — mesuré sur ce type d’appareil\u00a0: le push va de quelques secondes à jamais quand le téléphone dort. La notification permanente «\u00a0Kelva est joignable\u00a0» est le prix d’Android, et le bouton ci-dessous l’arrête.',
      ),
      el(
        'div',
        { className: 'diag-actions' },
        !battery?.ignore && act('Accorder l’exemption de batterie', '', demanderExemptionBatterie, false),
        isWanted ? act('Arrêter la veille', '', arreterVeille) : act('Démarrer la veille', 'btn--primary', start),
      ),
    ),
  );
}
