/**
 * Renews the Android package, which comes from this server and from no store. It is compared with the package that is installed, not
 * with the client's build: that one comes from the server and is always the latest.
 */
import { nativeDisponible } from '../../core/native/native.ts';
import { ouvrirReglagesPleinEcran, peutPleinEcran } from '../../core/native/native-calls.ts';
import {
  canalDistribution,
  etatApkEnCache,
  infosApk,
  installerApk,
  installerApkEnCache,
  miseAJourAutonome,
  ouvrirReglagesInstallation,
  telechargerApk,
} from '../../core/native/native-standby.ts';
import { comparerVersions } from '../../core/native/versions.ts';
import { canalSansMiseAJour } from '../../core/shell/coquille.ts';
import { APP_BUILD } from '../../core/transport/protocol.ts';
import { $, button, el, icon, toast } from '../kit/dom.ts';

export { comparerVersions } from '../../core/native/versions.ts';

interface PublishedApk {
  disponible: boolean;
  version: string;
  taille?: number;
  lien?: string;
}

export interface UpdateCheck extends PublishedApk {
  /** The version that is installed; null when the shell is too old to say. */
  installee: string | null;
  connue: boolean;
}

const CLE_IGNOREE = 'kelva-maj-ignoree';
/** The settings page is drawn anew at every event; the server is not asked at each. */
const ANSWER_KEPT = 600_000;
const TOO_OLD = 'Cet APK est trop ancien pour se mettre à jour seul\u00a0: le téléchargement s’ouvre dans le navigateur';
const DOWNLOADED = 'Mise à jour téléchargée — installation en cours…';

const absolute = ({ lien = '' }: PublishedApk): string => new URL(lien, location.href).href;
const openLink = (info: PublishedApk): unknown => window.open(absolute(info), '_blank', 'noopener');

/** What the server publishes, beside what is installed; null when there is nothing to offer or anything failed. */
export async function verifierMiseAJour(): Promise<UpdateCheck | null> {
  try {
    if (canalSansMiseAJour(await canalDistribution())) return null;
    const installee = (await infosApk())?.versionNom || null;
    const answer = await fetch('/api/apk', { cache: 'no-store' });
    if (!answer.ok) return null;
    const published: PublishedApk = await answer.json();
    if (published?.disponible !== true || !published.version) return null;
    const isNewer = !installee || comparerVersions(published.version, installee) > 0;
    return { ...published, installee, connue: !!installee, disponible: isNewer };
  } catch {
    return null; // the card keeps the build, and no banner is shown
  }
}

let check: { at: number; answer: Promise<UpdateCheck | null> } | null = null;

function verifierUneFois(): Promise<UpdateCheck | null> {
  if (!check || performance.now() - check.at > ANSWER_KEPT) check = { at: performance.now(), answer: verifierMiseAJour() };
  return check.answer;
}

// ---- Installation

/** Whether there is an installer in the shell that may be used now; else the person is told what to do, and is taken there. */
async function mayInstall(info: UpdateCheck, tooOld: string, duration: number, label: string): Promise<boolean> {
  if (!nativeDisponible()) {
    openLink(info);
    return false;
  }
  if (!miseAJourAutonome()) {
    toast(tooOld, 'info', duration);
    openLink(info);
    return false;
  }
  if ((await infosApk())?.installationAutorisee !== false) return true;
  // Before anything is downloaded in vain
  const advice = `Autorisez «\u00a0Installer des applications inconnues\u00a0» pour Kelva, puis revenez toucher «\u00a0${label}\u00a0».`;
  toast(advice, 'warning', 9000);
  await ouvrirReglagesInstallation();
  return false;
}

function explainFailure(error: unknown): void {
  const { message } = error as Error;
  const isForbidden = message?.includes('installation_non_autorisee');
  const text = isForbidden
    ? 'Android refuse l’installation\u00a0: autorisez-la dans les réglages.'
    : `Mise à jour impossible\u00a0: ${message}`;
  toast(text, 'info', 9000);
}

/** Downloads and installs, from the settings. */
export async function installerMiseAJour(info: UpdateCheck): Promise<void> {
  if (!(await mayInstall(info, `${TOO_OLD}, puis installez-le.`, 10_000, 'Mettre à jour'))) return;
  try {
    await installerApk(absolute(info), info.taille ?? 0);
    toast(DOWNLOADED, 'info', 8000);
  } catch (error) {
    explainFailure(error);
  }
}

/** The same from the banner, which goes once Android has taken over; by then the package is often there. */
async function installerDepuisLaBanniere(info: UpdateCheck): Promise<void> {
  if (!(await mayInstall(info, `${TOO_OLD}.`, 9000, 'Installer'))) return;
  const { taille = 0 } = info;
  try {
    if ((await etatApkEnCache(taille))?.complet) {
      await installerApkEnCache(taille);
      toast('Mise à jour déjà téléchargée — installation en cours…', 'info', 8000);
    } else {
      await installerApk(absolute(info), taille);
      toast(DOWNLOADED, 'info', 8000);
    }
    $('#maj-banner')?.remove();
  } catch (error) {
    explainFailure(error);
  }
}

// ---- The card in the settings

type Part = HTMLElement | null;

function line(key: string, pictogram: string, label: string, value: string, ...below: Part[]): HTMLElement {
  const row = el(
    'div',
    { className: 'settings-item', dataset: { key } },
    el('span', { className: 'settings-item__icon' }, icon(pictogram)),
    el('span', { className: 'settings-item__body' }, el('span', { className: 'settings-item__label', text: label })),
    value && el('span', { className: 'settings-item__value', text: value }),
    below,
  );
  row.dataset.search = row.textContent!.toLowerCase();
  return row;
}

const wide = (text: string, className: string, click: () => unknown): HTMLElement =>
  el('button', { type: 'button', className: `btn btn--block ${className}`, text, on: { click } });

/** What the card says of the last answer. */
function versionLine(info: UpdateCheck | null): HTMLElement {
  if (!info) return line('version', 'download', 'Application', `v${APP_BUILD}`);
  const { version, installee, connue, disponible } = info;
  if (!disponible) return line('version', 'download', 'Application', `v${installee} — à jour`);
  const label = connue ? `Mettre à jour vers ${version}` : `Remplacer l’APK par ${version}`;
  const update = wide(label, 'btn--primary', () => installerMiseAJour(info));
  return line('version', 'download', 'Application', connue ? `v${installee}` : 'APK ancien', update);
}

const fullScreenLine = (): HTMLElement =>
  line(
    'full-screen',
    'bell',
    'Appels en plein écran',
    '',
    el('small', {
      className: 'settings-item__hint',
      text: 'Android affiche les appels en bannière tant que Kelva n’est pas autorisé à prendre l’écran.',
    }),
    wide('Autoriser le plein écran', '', ouvrirReglagesPleinEcran),
  );

/** What was last found out: a card drawn anew shows it at once. */
let known: { info: UpdateCheck | null; fullScreen: boolean } = { info: null, fullScreen: true };

/** The version of the application and, inside the shell, the way to the next one. `redraw` is called when more is known. */
export function creerBlocMiseAJour(redraw: () => void): HTMLElement {
  if (nativeDisponible()) void learn(redraw);
  return el('div', { className: 'settings-card' }, versionLine(known.info), !known.fullScreen && fullScreenLine());
}

async function learn(redraw: () => void): Promise<void> {
  const [info, fullScreen] = await Promise.all([verifierUneFois(), peutPleinEcran()]);
  if (info === known.info && fullScreen === known.fullScreen) return;
  known = { info, fullScreen };
  redraw();
}

// ---- The banner

function versionIgnoree(): string {
  try {
    return localStorage.getItem(CLE_IGNOREE) ?? '';
  } catch {
    return ''; // storage is forbidden: nothing was dismissed
  }
}

function ignorerVersion(version: string): void {
  try {
    localStorage.setItem(CLE_IGNOREE, version);
  } catch {
    // The banner comes back at the next start
  }
}

/** Announces a newer package: while it is being downloaded, and when only the installation is left. */
export function afficherBanniereMaj(info: UpdateCheck, { prete = false } = {}): void {
  const { version } = info;
  if (!version || version === versionIgnoree()) return;
  const text = prete ? `Mise à jour ${version} prête à installer` : `Mise à jour ${version} disponible`;
  const action = prete ? 'Installer' : 'Mettre à jour';
  let banner = $('#maj-banner');
  if (!banner) {
    const dismiss = button('close', 'Ignorer cette mise à jour', () => {
      ignorerVersion(version);
      $('#maj-banner')?.remove();
    });
    dismiss.classList.add('maj-banner__fermer');
    banner = el(
      'div',
      { id: 'maj-banner', className: 'maj-banner', role: 'status' },
      icon('download'),
      el('span', { className: 'maj-banner__texte' }),
      el('button', {
        type: 'button',
        className: 'btn btn--primary btn--small maj-banner__action',
        on: { click: () => installerDepuisLaBanniere(info) },
      }),
      dismiss,
    );
    document.body.append(banner);
  }
  banner.dataset.prete = prete ? '1' : '0';
  $('.maj-banner__texte', banner)!.textContent = text;
  $('.maj-banner__action', banner)!.textContent = action;
}

/** Has the complete package in the shell's cache; false when that can't be. */
export async function preparerMiseAJour(info: UpdateCheck): Promise<boolean> {
  const { lien, taille = 0 } = info;
  if (!lien || !miseAJourAutonome()) return false;
  if ((await etatApkEnCache(taille))?.complet) return true;
  return !!(await telechargerApk(absolute(info), taille));
}

/** Looks for a newer package at the start, announces it and downloads it meanwhile. A dismissed one is downloaded too. */
export async function surveillerMiseAJourAndroid(): Promise<void> {
  if (!nativeDisponible()) return;
  const info = await verifierMiseAJour();
  if (!info?.disponible) return;
  afficherBanniereMaj(info);
  if (await preparerMiseAJour(info)) afficherBanniereMaj(info, { prete: true });
}
