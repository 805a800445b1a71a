// The entry screen of a device without an account. Its markup stands in the page; this fills what depends on the server and wires it.
import { LEGAL_VERSION } from '../../core/account/legal.ts';
import { nativeDisponible } from '../../core/native/native.ts';
import { applyI18n, getLanguage, type Language, languageReady, setLanguage, t } from '../../i18n/index.ts';
import { $, $$, moveThroughTabs, pressOne, toast } from '../kit/dom.ts';
import { type AvatarPicker, avatarPicker } from '../profiles/avatar.ts';
import { setPublicOrigin } from '../shell/origin.ts';
import type { ApkInfo, PublicConfig } from '../shell/types.ts';
import { context } from './context.ts';
import { cablerLiensLegaux, ligneVersionLegale } from './legal.ts';
import { DELETED, errorText, installWithConsent, LINKING, OFFLINE, whileBusy } from './operation.ts';
import { describeRestoreFile, wireRestore } from './restore.ts';
import { revealIdentity } from './reveal.ts';

type Tab = 'create' | 'restore';

const server: { state: 'checking' | 'ok' | 'invite' | 'down'; version: string | null } = { state: 'checking', version: null };
let picker: AvatarPicker | null = null;

const field = (id: string) => $<HTMLInputElement>(`#${id}`)!;

/** Opens the screen, once a page. With a pairing secret it goes on to take the account over from the other device. */
export function showOnboarding(secretAppairage = ''): void {
  const screen = $('#onboarding')!;
  applyI18n(screen); // its texts came with this module
  screen.classList.remove('hidden');
  wireLanguageToggle();
  void proposerApplicationAndroid();
  cablerLiensLegaux(screen);
  $('[data-legal-version]', screen)!.textContent = ligneVersionLegale();
  drawAvatarPicker();
  for (const tab of $$('#onboarding-tabs button')) tab.addEventListener('click', () => showTab(tab.dataset.tab as Tab));
  $('#onboarding-tabs')!.addEventListener('keydown', moveThroughTabs);
  const retry = $('#server-state-retry')!;
  retry.addEventListener('click', async () => {
    await refreshServerState();
    if (document.activeElement === document.body) retry.focus(); // it was out of sight meanwhile
  });
  void refreshServerState();
  // Only then: a line that drops for a moment must not take the field away in which somebody types his code
  addEventListener('online', () => void (server.state === 'down' && refreshServerState()));
  $('#form-create')!.addEventListener('submit', event => {
    event.preventDefault();
    void create();
  });
  wireRestore();
  if (sessionStorage.getItem(DELETED)) toast(t('toast.account-deleted'), 'success');
  sessionStorage.removeItem(DELETED);
  if (secretAppairage || sessionStorage.getItem(LINKING))
    void import('./pair-entry.ts').then(({ continuerAppairage }) => continuerAppairage(secretAppairage));
}

function showTab(active: Tab): void {
  for (const tab of $$('#onboarding-tabs button')) {
    const isActive = tab.dataset.tab === active;
    tab.classList.toggle('is-active', isActive);
    tab.setAttribute('aria-selected', String(isActive));
    tab.tabIndex = isActive ? 0 : -1;
    $(`#form-${tab.dataset.tab}`)!.classList.toggle('hidden', !isActive);
  }
}

/** Keeps the choice; only its texts change with the language. */
function drawAvatarPicker(): void {
  picker = avatarPicker($('#avatar-picker')!, picker?.value);
}

/** Asks the server whether it is there and who may sign up. */
export async function refreshServerState(): Promise<void> {
  Object.assign(server, { state: 'checking', version: null });
  paintServerState();
  try {
    const config: PublicConfig = await readFresh('/api/config');
    context.app.publicConfig = config;
    setPublicOrigin(config.publicUrl);
    Object.assign(server, { state: config.registration === 'invite' ? 'invite' : 'ok', version: config.version ?? null });
  } catch {
    // Whatever went wrong, the screen says that no account can be made now.
    server.state = 'down';
  }
  paintServerState();
}

async function readFresh(path: string): Promise<any> {
  const response = await fetch(path, { cache: 'no-store' });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return response.json();
}

export function paintServerState(): void {
  const line = $('#server-state');
  if (!line) return;
  const { state, version } = server;
  const texts = { checking: 'serverChecking', ok: 'serverOk', invite: 'serverInvite', down: 'serverDown' };
  line.dataset.state = state;
  $('#server-state-text')!.textContent = t(`onboarding.${texts[state]}`, { v: version || '?' });
  $('#server-state-retry')!.classList.toggle('hidden', state !== 'down');
  for (const id of ['invite-field', 'restore-invite-field']) $(`#${id}`)?.classList.toggle('hidden', state !== 'invite');
}

function wireLanguageToggle(): void {
  const toggle = $('#onboarding-lang');
  if (!toggle) return;
  const { app } = context;
  const paint = () => pressOne($$('button', toggle), button => button.dataset.lang === app.settings.language);
  paint();
  toggle.addEventListener('click', async event => {
    const language = (event.target as Element).closest<HTMLElement>('[data-lang]')?.dataset.lang as Language | undefined;
    // Chosen while the line was down, it is still to come
    if (!language || (language === app.settings.language && language === getLanguage())) return;
    // Not written, it still holds for this page.
    await app.saveSettings({ language }).catch(() => {});
    setLanguage(language);
    paint();
    await languageReady();
    applyI18n();
    paintServerState();
    drawAvatarPicker();
    void describeRestoreFile(field('restore-file').files?.[0]);
  });
}

async function proposerApplicationAndroid(): Promise<void> {
  const offer = $('#apk-download');
  if (!offer || nativeDisponible()) return;
  // Without an answer there is nothing to offer.
  const apk: ApkInfo | null = await readFresh('/api/apk').catch(() => null);
  if (!apk?.disponible || !apk.version) return;
  if (apk.lien) $<HTMLAnchorElement>('#apk-download-lien')!.href = apk.lien;
  const size = apk.taille ? `${(apk.taille / 1_048_576).toFixed(1).replace('.', ',')} Mo` : '';
  $('#apk-download-detail')!.textContent = ` · ${[apk.version, size].filter(Boolean).join(' · ')}`;
  offer.classList.remove('hidden');
}

/** Says what is missing and takes the person there; the mark goes with the tick. */
function refuse(box: HTMLInputElement, key: string): void {
  toast(t(key), 'error');
  box.setAttribute('aria-invalid', 'true');
  box.addEventListener('change', () => box.removeAttribute('aria-invalid'), { once: true });
  box.focus();
}

async function create(): Promise<void> {
  const { app } = context;
  const [age, terms] = [field('create-age'), field('create-terms')];
  if (!age.checked) return refuse(age, 'onboarding.errAge');
  if (!terms.checked) return refuse(terms, 'onboarding.errTerms');
  const account = {
    name: field('create-name').value.trim() || 'Utilisateur Kelva',
    bio: field('create-bio').value.trim(),
    avatar: picker?.value,
    inviteCode: field('create-invite').value.trim(),
    age18: true as const,
    termsVersion: (app.publicConfig as PublicConfig | null)?.legal?.termsVersion || LEGAL_VERSION,
  };
  await whileBusy($<HTMLButtonElement>('#btn-create')!, 'onboarding.working', async () => {
    try {
      if (!(await installWithConsent(consent => app.createAccount({ ...account, ...consent })))) return;
      revealIdentity(app.me!);
      toast(t('toast.accountCreated'), 'success');
    } catch (error) {
      console.warn('[kelvo] création du compte impossible', error);
      toast(createMessage(error), 'error', 8000);
    }
  });
}

/** Why no account was made, for the person. */
export function createMessage(error: unknown): string {
  const msg = errorText(error);
  if (/age_required/i.test(msg)) return t('onboarding.errAge');
  if (/terms_required|terms_version/i.test(msg)) return t('onboarding.errTermsOutdated');
  if ((error as { status?: number } | null)?.status === 403) return t('onboarding.errInvite');
  if (OFFLINE.test(msg)) return t('onboarding.errOffline');
  return t('onboarding.errCreate', { msg });
}
