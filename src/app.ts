import { installLog, type LogTools } from './core/native/log.ts';
import { consumeLienInvitation, nativeDisponible } from './core/native/native.ts';
import { carriesInvite, type IncomingLink, readInvitation, secretAppairage } from './core/shell/liens.ts';
import { lockEnabled } from './core/store/people/lock.ts';
import { App } from './core/store/store.ts';
import type { ApiError } from './core/transport/net.ts';
import { APP_BUILD } from './core/transport/protocol.ts';
import { applyI18n, languageReady, setLanguage, t } from './i18n/first.ts';
import { context } from './ui/account/context.ts';
import { verifierConditions } from './ui/account/terms.ts';
import { holdPage, ignoreEchoes, onVisible, toast } from './ui/kit/dom.ts';
import { loadPages } from './ui/shell/list.ts';
import { followNotices, silenceDevice } from './ui/shell/notices.ts';
import { setPublicOrigin } from './ui/shell/origin.ts';
import { Ui } from './ui/shell/ui.ts';
import { followUpdates, openChatAgain, registerServiceWorker } from './ui/shell/update.ts';

declare global {
  /** For the console, and for the Android shell, which hands over the links that are opened while the page runs. */
  var kelvo: {
    app: App;
    ui: Ui | null;
    build: string;
    log?: LogTools;
    traiterLienEntrant?: (fragment: string) => true;
  };
}

/** Lets the frame settle before something opens in it. */
const LINK_DELAY = 400;
const PERMISSION_DELAY = 4000;
const WARM_UP_LATEST = 8000;
/** Idle as it looks, a page that has just started is about to open a conversation. */
const SETTLED = 3000;
/** Where a browser doesn't say when it is idle. */
const WARM_UP_DELAY = 5000;
const UNREACHABLE_PAUSE = 10_000;
const START_PAUSE = 8000;
const SWEEP_INTERVAL = 600_000;

const BEGUN = Date.now();
const app = new App();
context.app = app;
context.boot = boot;
ignoreEchoes();

// A screen that was not needed until now can't be fetched. Each redraw asks for it again; the person hears of it now and then.
let toldAt = Number.NEGATIVE_INFINITY;
addEventListener('vite:preloadError', async ({ payload }) => {
  // Whoever asked for it may show the reason: an address is none
  Object.assign(payload, { message: t('onboarding.errOffline'), offline: true });
  if (performance.now() - toldAt < UNREACHABLE_PAUSE) return;
  toldAt = performance.now();
  const ui = globalThis.kelvo?.ui;
  // A server that answers has the files of a newer build
  if ((await serverAnswers()) && ui) ui.offerReload();
  else toast(t('onboarding.errOffline'), 'error');
});

let uiStands: (ui: Ui) => void;
followNotices(
  new Promise(resolve => {
    uiStands = resolve;
  }),
);

/** What only the few read whom the server or the browser keeps out. */
const notices = () => import('./ui/account/notices.ts');

/** The lock of the application; without a code nobody waits for it. */
const loadLock = async () => (lockEnabled(app) ? import('./ui/account/lock.ts') : null);

/** What only the Android shell needs. */
const loadShell = async () => (nativeDisponible() ? import('./ui/native/start-up.ts') : null);

start().catch(async error => {
  console.error('[kelvo] démarrage impossible', error);
  do {
    toast(`Démarrage impossible : ${error.message}`, 'error', START_PAUSE);
    await new Promise(resolve => setTimeout(resolve, START_PAUSE));
    if (!error.offline || globalThis.kelvo?.ui) return;
  } while (!(await serverAnswers()));
  location.reload(); // the page is still empty
});

const serverAnswers = () =>
  fetch('/api/config', { cache: 'no-store', signal: AbortSignal.timeout(START_PAUSE) }).then(
    ({ ok }) => ok,
    () => false,
  );

async function start(): Promise<void> {
  if (!isSecureContext || !crypto?.subtle) {
    followTheme();
    (await notices()).showInsecureContext();
    return;
  }
  // The files of a development server are never the same for long
  if (import.meta.env.PROD) followUpdates();
  try {
    await openApplication();
  } finally {
    // Also where the start has failed: the next version may mend it
    if (import.meta.env.PROD) void registerServiceWorker();
  }
}

/** The screens before the application follow the system, too, when it turns dark or light. */
function followTheme(): void {
  const system = matchMedia('(prefers-color-scheme: dark)');
  const apply = () => {
    const { theme } = app.settings;
    document.documentElement.dataset.theme = theme === 'dark' || (theme === 'system' && system.matches) ? 'dark' : 'light';
  };
  apply();
  system.addEventListener('change', apply);
}

async function openApplication(): Promise<void> {
  await app.init();
  setLanguage(app.settings.language || navigator.language.slice(0, 2));
  const shell = await loadShell();
  await Promise.all([languageReady(), app.isReady && loadLock(), shell?.endFormerCall()]);
  applyI18n();
  followTheme();
  if (app.isReady) await boot();
  else await openEntryScreen();
  void shell?.journaliserPlateforme(app); // it may ask the person something
}

async function openEntryScreen(): Promise<void> {
  const config = fetch('/api/config').then(response => response.json());
  const [{ showOnboarding }, publicConfig] = await Promise.all([
    import('./ui/account/onboarding.ts'),
    config.catch(() => null), // the screen says itself that the server does not answer
  ]);
  app.publicConfig = publicConfig;
  setPublicOrigin(publicConfig?.publicUrl);
  const secret = secretAppairage(location.hash);
  if (secret) cleanAddress();
  showOnboarding(secret ?? undefined);
  // A pairing link pasted into the address bar above this screen loads no page
  addEventListener('hashchange', () => {
    const isFree = !app.me && !document.querySelector('#btn-pair-scan:disabled');
    if (isFree && secretAppairage(location.hash)) location.reload();
  });
}

/** Starts the signed-in application: once a page, from `start` or from the entry screen. */
async function boot(): Promise<Ui> {
  app.settings.language ||= 'fr';
  setLanguage(app.settings.language);
  await languageReady(); // an account that has just come may speak another one than the entry screen
  document.getElementById('onboarding')?.classList.add('hidden');
  applyI18n();

  globalThis.kelvo = { app, ui: null, build: APP_BUILD };
  installLog(kelvo);
  const lock = await loadLock(); // before there is anything to hide
  const shell = await loadShell();
  const ui = new Ui(app);
  kelvo.ui = ui;
  ui.calls.marquerLatence('boot', BEGUN);
  if (shell) void ui.calls.prechaufferMaterielAppelEntrant();
  shell?.cableOuvertureAppel(ui);
  lock?.installAutoLock(ui);
  lock?.lockOnStartup(ui);
  uiStands(ui);
  openChatAgain(ui);
  // The code may be set later, also in another page
  app.addEventListener('settings', async () => (await loadLock())?.installAutoLock(ui));

  app.addEventListener('suspended', async ({ detail }) => (await notices()).showSuspension(detail));
  app.addEventListener('limited', async ({ detail }) => (await notices()).showLimitation(detail));
  app.addEventListener('invite-required', async () => (await import('./ui/account/invite.ts')).askForInvite(app));
  showNewId(); // a restored account has signed in already
  app.addEventListener('state', showNewId);
  onVisible(showNewId);
  app.addEventListener('access-ended', () => {
    const reason = app.accessEnded!;
    void notices().then(({ showAccessEnd }) => showAccessEnd(reason));
    void silenceDevice(app);
    if (app.callPeers.size) void ui.calls.hangup(); // its sound needs no server
  });
  app._net().addEventListener('ready', ({ detail }) => {
    if (detail.publicUrl) setPublicOrigin(detail.publicUrl);
  });
  try {
    await app.connect();
    ui.calls.marquerLatence('connect');
    if (shell) ui.calls.preparerReseauAppelEntrant();
    warmUp();
    shell?.keepStandby(app);
  } catch (error) {
    void explainRefusal(error as ApiError);
  }

  const sweep = async () => {
    if (await app.purgerStatutsExpires()) ui.renderAll();
    else ui.renderList(); // a capsule has opened, a day has passed
    void shell?.rescheduleReminders(app); // a lesson may be the next one now, without any message
  };
  shell?.followReminders(app);
  void sweep();
  setInterval(sweep, SWEEP_INTERVAL);

  if (app.settings.notifications && 'Notification' in window && Notification.permission === 'default') {
    setTimeout(askToNotify, PERMISSION_DELAY);
  }
  if (app.settings.push && 'Notification' in window && Notification.permission === 'granted') void renewPush();
  void shell?.settleInShell(ui);

  kelvo.traiterLienEntrant = fragment => {
    const link = readInvitation(fragment, app.me!.id);
    if (!link) return true;
    const release = holdPage(); // it leaves the address, and a reload would lose it
    // Any page and whoever holds the device can open it: nobody is asked anything in the user's name before the code is typed
    const goOn = () => void (app.isLocked ? setTimeout(goOn, LINK_DELAY) : follow(ui, link).finally(release));
    setTimeout(goOn, LINK_DELAY);
    return true;
  };
  const shellLink = await consumeLienInvitation();
  kelvo.traiterLienEntrant(shellLink ?? location.hash);
  if (shellLink || carriesInvite(location.hash)) cleanAddress();
  // A link opened where the application already runs loads no page
  addEventListener('hashchange', () => {
    if (!carriesInvite(location.hash)) return;
    kelvo.traiterLienEntrant?.(location.hash);
    cleanAddress();
  });
  await shell?.followNotifications(ui);

  void verifierConditions();
  return ui;
}

/** Has here what is opened next, and the PDF engine before the first document, for those who don't save data. */
function warmUp(): void {
  if ((navigator as { connection?: { saveData?: boolean } }).connection?.saveData) return;
  const load = async () => {
    try {
      await Promise.all([import('./ui/conversation/chat.ts'), import('./ui/shell/chat-menu.ts'), loadPages()]);
      const { prechargerApercuDocument } = await import('./ui/documents/apercu.ts');
      prechargerApercuDocument();
    } catch {
      // Each is asked for again when it is needed
    }
  };
  if (!('requestIdleCallback' in window)) setTimeout(load, WARM_UP_DELAY);
  else setTimeout(() => requestIdleCallback(load, { timeout: WARM_UP_LATEST - SETTLED }), SETTLED);
}

/** Some browsers ask their user inside a press alone: there the first question changes nothing, and the next press brings it. */
async function askToNotify(): Promise<void> {
  const ask = () => Notification.requestPermission().catch(() => {});
  await ask();
  if (Notification.permission === 'default') addEventListener('click', ask, { once: true });
}

/** The server may have another key since, after it was installed anew for instance. */
async function renewPush(): Promise<void> {
  try {
    const { enablePush } = await import('./ui/native/push.ts');
    await enablePush(app);
  } catch {
    // The settings show that this device is not enrolled
  }
}

/** Leaves no secret or invitation in the address bar and the history. */
function cleanAddress(): void {
  history.replaceState(history.state, '', location.pathname);
}

async function follow(ui: Ui, link: IncomingLink): Promise<void> {
  if (link.action === 'contact') {
    ui.openAddContact(link.id);
    return;
  }
  try {
    await ui.joinGroupFromLink(link.groupId, link.inviterId, link.jeton);
  } catch (error) {
    console.warn('[kelvo] invitation de groupe non traitée', error);
  }
}

/** Tells, once someone looks, that the server has made the account again under an id that nobody knows yet. */
function showNewId(): void {
  if (!app.recreatedFrom || document.hidden) return;
  toast(t('toast.accountRecreated', { from: app.recreatedFrom, to: app.me!.id }), 'warning', 15_000);
  app.recreatedFrom = undefined;
}

/** The application stays usable without the server; what it refused is told by its own words. */
async function explainRefusal(error: ApiError): Promise<void> {
  if (app.accessEnded) return; // its notice says so
  console.warn('[kelvo] connexion impossible', error);
  const reason = `${error.data?.error ?? ''} ${error.message || error}`.toLowerCase();
  if (reason.includes('account_suspended')) (await notices()).showSuspension(error.data ?? {});
  else if (reason.includes('account_limited')) (await notices()).showLimitation(error.data ?? {});
  else if (reason.includes('invite_required')) toast(t('onboarding.errRestoreInvite'), 'warning', 12_000);
  else if (reason.includes('invalid_signature')) toast(t('onboarding.errSignature'), 'error', 12_000);
  else toast('Serveur injoignable — mode hors ligne, les messages seront mis en file.', 'warning', 6000);
}
