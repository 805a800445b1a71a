import type { App } from './store.ts';
import type { EconomyState, Settings } from './types.ts';

export const MODES = ['auto', 'on', 'off'] as const satisfies readonly Settings['dataSaver'][];
/** While the mode is on, a larger deposited attachment waits for a tap. */
export const SEUIL_ECONOMIE = 300 * 1024;

// What only some browsers tell; the platform's types leave it out.
interface NetworkHints {
  saveData?: unknown;
  type?: unknown;
  effectiveType?: unknown;
}
interface BatteryHints {
  level: number;
  charging: boolean;
}
interface Platform {
  connection?: NetworkHints & Partial<EventTarget>;
  mozConnection?: Platform['connection'];
  webkitConnection?: Platform['connection'];
  deviceMemory?: unknown;
  getBattery?(): Promise<BatteryHints & EventTarget>;
}

const platform = (): Platform => navigator as Platform;
const networkOf = ({ connection, mozConnection, webkitConnection }: Platform) =>
  connection ?? mozConnection ?? webkitConnection ?? null;

function mobile({ type, effectiveType }: NetworkHints): boolean {
  // The effective type is a speed: a slow Wi-Fi is no reason to save.
  if (typeof type === 'string' && type) return type === 'cellular' || type === 'wimax';
  return effectiveType === 'slow-2g' || effectiveType === '2g' || effectiveType === '3g';
}

/** Whether to save data, and why. A choice of the user wins; unknown hints never turn the mode on. */
export function etatModeEconomie({
  mode = 'auto',
  connection = null,
  battery = null,
  memory = null,
}: {
  mode?: unknown;
  connection?: NetworkHints | null;
  battery?: Partial<BatteryHints> | null;
  memory?: unknown;
} = {}): EconomyState {
  if (mode === 'on') return { actif: true, mode, raisons: ['force'] };
  if (mode === 'off') return { actif: false, mode, raisons: ['manuel'] };
  const raisons: EconomyState['raisons'] = [];
  if (connection?.saveData === true) raisons.push('save-data');
  if (connection && mobile(connection)) raisons.push('mobile');
  if (Number.isFinite(memory) && Number(memory) > 0 && Number(memory) < 4) raisons.push('memoire');
  if (Number.isFinite(battery?.level) && battery!.charging !== true && battery!.level! < 0.2) raisons.push('batterie');
  return raisons.length ? { actif: true, mode: 'auto', raisons } : { actif: false, mode: 'auto', raisons: ['ressources'] };
}

/** Whether a download of `taille` bytes waits for a tap. */
export function doitDifferer(taille: unknown, { actif }: { actif?: boolean } = {}): boolean {
  return actif === true && Number(taille) > SEUIL_ECONOMIE;
}

export function etatEconomie(app: App): EconomyState {
  return etatModeEconomie({
    mode: app.settings.dataSaver,
    connection: networkOf(platform()),
    battery: app._batterie,
    memory: platform().deviceMemory,
  });
}

export function economieActif(app: App): boolean {
  return etatEconomie(app).actif;
}

export function _majEconomie(app: App): void {
  app._announce('economie', etatEconomie(app));
}

export function _surveillerEconomie(app: App): void {
  if (app._ecoSuivi) return;
  app._ecoSuivi = true;
  const changed = () => app._majEconomie();
  networkOf(platform())?.addEventListener?.('change', changed);
  // A page that may not read the battery saves data by the other hints.
  watchBattery(app, changed).catch(() => {});
}

async function watchBattery(app: App, changed: () => void): Promise<void> {
  const battery = await platform().getBattery?.();
  if (!battery) return;
  app._batterie = battery;
  battery.addEventListener('levelchange', changed);
  battery.addEventListener('chargingchange', changed);
  changed();
}
