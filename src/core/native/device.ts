import { db } from '../transport/db.ts';
import type { DeviceIdentity } from '../transport/net.ts';
import { uuid } from '../transport/protocol.ts';
import { nativeDisponible } from './native.ts';

type Platform = DeviceIdentity['plateforme'];

// The first match wins: Edge and Opera also call themselves Chrome, and Chrome calls itself Safari.
const SYSTEMS: [RegExp, string][] = [
  [/windows/i, 'Windows'],
  [/mac os x|macintosh/i, 'macOS'],
  [/linux/i, 'Linux'],
];
const BROWSERS: [RegExp, string][] = [
  [/edg\//i, 'Edge'],
  [/opr\/|opera/i, 'Opera'],
  [/firefox\//i, 'Firefox'],
  [/chrome\/|crios/i, 'Chrome'],
  [/safari\//i, 'Safari'],
];

const recognise = (agent: string, noms: [RegExp, string][], sinon: string): string =>
  noms.find(([signe]) => signe.test(agent))?.[1] ?? sinon;

export function platformOf(agent: string): Platform {
  if (nativeDisponible() || /android/i.test(agent)) return 'android';
  return /iphone|ipad|ipod/i.test(agent) ? 'ios' : 'web';
}

/** A name that a person recognises in the list of devices, such as "Android · Chrome". */
export function readableName(agent: string, plateforme: Platform): string {
  const systeme = { android: 'Android', ios: 'iOS', web: '' }[plateforme] || recognise(agent, SYSTEMS, 'Inconnu');
  return `${systeme} · ${recognise(agent, BROWSERS, 'Navigateur')}`;
}

/** The value kept under this name; pages that open together agree on a new one. */
const garde = (cle: string, nouveau: () => string): Promise<string> =>
  navigator.locks.request(`kelvo.${cle}`, async () => {
    const known = await db.kvGet<string>(cle);
    if (known) return known;
    const valeur = nouveau();
    await db.kvSet(cle, valeur);
    return valeur;
  });

const unique = () => uuid().replaceAll('-', '');

async function lire(): Promise<DeviceIdentity> {
  const agent = navigator.userAgent;
  const plateforme = platformOf(agent);
  const id = await garde('deviceId', unique);
  const nom = await garde('deviceNom', () => readableName(agent, plateforme));
  // A full disk takes no key; the id that is there already is worth more
  const key = await garde('deviceKey', unique).catch(() => undefined);
  return { id, nom, plateforme, ...(key && { key }) };
}

let lecture: Promise<DeviceIdentity> | null = null;

/** Gives this device another id than `former`, unless another page of the browser has done so. */
export async function nouvelAppareil(former: DeviceIdentity | null): Promise<DeviceIdentity> {
  if ((await db.kvGet('deviceId')) === former?.id) await db.kvDel('deviceId');
  lecture = null;
  return appareil();
}

/** This device among those of the account. It opens nothing: to lose it costs a second entry in a list. */
export function appareil(): Promise<DeviceIdentity> {
  lecture ??= lire().catch(error => {
    lecture = null;
    throw error;
  });
  return lecture;
}
