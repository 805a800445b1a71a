/**
 * The Android shell's standby service, which holds a request open to the server because a push may reach a sleeping phone late or
 * never, and the package of a shell that comes from no store and renews itself.
 */
import { asIs, ask, done, plugin, warn } from './native.ts';

/** Starts the service, or gives it the present token. The server wakes only devices that have no page open: hence `appareil`. */
export const demarrerVeille = (url: string, token: string, appareil = '') =>
  ask('demarrerVeille', { url, token, appareil }, asIs, null, '[kelvo] veille non démarrée');

/** Stops it for good: the shell keeps in mind that the person wanted it so. */
export const arreterVeille = () => ask('arreterVeille', undefined, asIs, null, '[kelvo] veille non arrêtée');

export const etatVeille = () => ask('etatVeille', undefined, asIs, null, '[kelvo] état de la veille illisible');

/** Whether Android leaves the application alone when it saves the battery. */
export const exemptionBatterie = () =>
  ask('isBatteryOptimizationIgnored', undefined, asIs, null, '[kelvo] exemption de batterie illisible');

/** Opens the system's question; the answer is the person's. */
export const demanderExemptionBatterie = () =>
  ask('requestDisableBatteryOptimization', undefined, () => true, false, '[kelvo] demande d’exemption refusée');

// ---- The package

/** Where the package comes from; null when the shell does not say. */
export const canalDistribution = () =>
  ask('canalDistribution', undefined, ({ canal }) => (typeof canal === 'string' ? canal : null), null);

export const infosApk = () => ask('infosApk', undefined, asIs, null, '[kelva] version de l’application illisible');

export const ouvrirReglagesInstallation = () =>
  ask('ouvrirReglagesInstallation', undefined, done, undefined, '[kelva] réglages d’installation inaccessibles');

/** Whether the shell can renew itself; an older one leaves it to the browser. */
export const miseAJourAutonome = (): boolean => !!plugin?.installerApk;

/** Downloads the package and opens Android's installer. A refusal is the caller's to show. */
export async function installerApk(url: string, taille = 0): Promise<boolean> {
  if (!plugin?.installerApk) return false;
  try {
    await plugin.installerApk({ url, taille });
    return true;
  } catch (error) {
    warn('[kelva] installation impossible', error);
    throw error;
  }
}

/** Downloads the package for later. */
export const telechargerApk = (url: string, taille = 0) =>
  ask('telechargerApk', { url, taille }, asIs, null, '[kelva] téléchargement de la mise à jour impossible');

/** What is already downloaded, measured by the published size. */
export const etatApkEnCache = (taille = 0) => ask('etatApkEnCache', { taille }, asIs, null);

/** Opens the installer on what is already downloaded. A refusal is the caller's to show. */
export async function installerApkEnCache(taille = 0): Promise<boolean> {
  if (!plugin?.installerApkEnCache) return false;
  await plugin.installerApkEnCache({ taille });
  return true;
}
