/**
 * Linking a device: one that is signed in hands the account and its history to a new one. Their screens exchange a secret; the server
 * names the pairing by a digest of it, and carries an archive that only the secret opens.
 */
import {
  b64url,
  newPairingSecret,
  openWithPairingSecret,
  type PairingSeal,
  pairingCode,
  sealWithPairingSecret,
} from '../../transport/crypto.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered } from '../../transport/net-traffic.ts';
import { sha256 } from '../../transport/octets.ts';
import type { UserId } from '../../transport/protocol.ts';
import { localAccount } from '../proprietaire.ts';
import type { App } from '../store.ts';
import type { ImportCounts, PairingOptions, PairingResult, PairingSession, PairingState } from '../types.ts';

const SESSION_LIFE = 120_000;
/** For an archive that is on its way when the session ends. */
const GRACE = 10_000;
const SHOWN_LIFE = 5 * 60_000;
/** A waiting device that believed any end could be made to wait for ever. */
const END_MAX = 10 * 60_000;
const AFTER_FAILURE = 1500;
const BEFORE_SCAN = 1200;
/** How long a new device goes on joining: the line may have died on the answer alone. */
const JOINED_WITHIN = 30_000;

/** The server holds a request that waits for 25 s. */
const WAIT_ANSWER = 40_000;
const ANSWER = 15_000;
const DEPOSIT_ANSWER = 60_000;

const FILES_MAX = 3 * 1024 * 1024;
/** Characters of the sealed record. */
const ARCHIVE_MAX = 64 * 1024 * 1024;

const UNKNOWN = 'appairage inconnu ou expiré';
const CANCELLED = 'appairage annulé sur l’autre appareil';
const USED = 'cet appairage a déjà servi';
const GIVEN_UP = 'appairage annulé';

/** Neither of the two got anything. */
const shared = (cause?: unknown) =>
  Object.assign(new Error('deux appareils ont lu ce code', { cause }), { code: 'code_partage' });

const REFUSALS: Record<string | number, string> = {
  pairing_unknown: UNKNOWN,
  pairing_cancelled: CANCELLED,
  pairing_used: USED,
};
const JOIN_REFUSALS = { ...REFUSALS, 404: UNKNOWN, 410: CANCELLED, 409: USED };

/** Says a refusal of the server in words that the other device's user understands too. */
const explain =
  (refusals = REFUSALS) =>
  (error: ApiError): never => {
    if (error.data?.error === 'pairing_shared') throw shared(error);
    const text = refusals[error.data?.error] ?? refusals[error.status ?? ''];
    throw text ? new Error(text, { cause: error }) : error;
  };

const post = async <T = unknown>(app: App, step: string, body: object, answerWithin = ANSWER): Promise<NonNullable<T>> =>
  answered(await app._net().api<T>(`/api/pair/${step}`, { method: 'POST', body, token: app.token, answerWithin }));

/**
 * What a new device shows, and the ticket that it keeps to itself. The secret ends with the ticket's mark, which the device that scans
 * it hands to the server: whoever else has read the code cannot pass for the device that shows it.
 */
export async function newShownSecret(): Promise<{ secret: string; ticket: string }> {
  const ticket = newPairingSecret();
  return { secret: newPairingSecret() + b64url(await sha256(ticket)).slice(0, 21), ticket };
}

const markOf = (secret: string): string | undefined => /^[\w-]{43}([\w-]{21})$/.exec(secret.trim())?.[1];

// The device that is signed in

export async function ouvrirAppairage(app: App, secret = newPairingSecret()): Promise<PairingSession> {
  const code = await pairingCode(secret);
  const answer = await post<{ expireAt?: number }>(app, 'start', { code, guest: markOf(secret) }).catch(explain());
  return { secret, code, expireAt: answer.expireAt || Date.now() + SESSION_LIFE };
}

export const etatAppairage = (app: App, code: string): Promise<PairingState> => post(app, 'state', { code });

export const autoriserAppairage = (app: App, code: string): Promise<unknown> => post(app, 'authorize', { code }).catch(explain());

/** Everything that the new device is to have, readable with the secret alone. Made only once the user has agreed. */
export async function scellerArchiveAppairage(
  app: App,
  secret: string,
  { maxBytes = FILES_MAX, onEtape }: PairingOptions = {},
): Promise<PairingSeal> {
  const account = localAccount(app).id;
  onEtape?.('archive');
  const password = newPairingSecret(); // for the archive alone, and kept nowhere else
  const archive = await app.exportHistory(password, { includeFiles: true, maxBytes });
  onEtape?.('scellement');
  const sealed = await sealWithPairingSecret(secret, { format: 'kelvo-pair-archive-v1', account, archive, password });
  const length = JSON.stringify({ ...sealed, data: '' }).length + sealed.data.length;
  if (length > ARCHIVE_MAX) {
    const size = Math.round(length / 1024 ** 2);
    throw new Error(`archive d’appairage trop volumineuse (${size} Mo) — utilisez « Exporter une sauvegarde chiffrée »`);
  }
  return sealed;
}

/** Hands the archive over; as a file on its way it leaves the socket its time. */
export async function deposerAppairage(app: App, code: string, blob: PairingSeal): Promise<void> {
  const body = new Blob([JSON.stringify({ code, blob })]);
  const options = { method: 'POST', body, token: app.token, contentType: 'application/json', answerWithin: DEPOSIT_ANSWER };
  const answer = await app._net().brut('/api/pair/deposit', options).catch(explain());
  answered(await answer.json().catch(() => null));
}

export const annulerAppairage = (app: App, code: string): Promise<unknown> => post(app, 'cancel', { code });

// The new device

/** Joins the pairing whose secret another device shows, and takes the account over. */
export async function rejoindreAppairage(app: App, secret: string, options: PairingOptions = {}): Promise<PairingResult> {
  const code = await pairingCode(secret);
  const place = { code, ticket: newPairingSecret() };
  options.onEtape?.('join');
  const joined = await joindre(app, place);
  // The server's clock may not be this device's: only how far it moves the end is taken from it.
  let end = Date.now() + SESSION_LIFE;
  let serverEnd = Number(joined.expireAt) || 0;
  const blob = await attendre(app, place, options, {
    isOver: () => Date.now() >= end + GRACE,
    move: expireAt => {
      if (serverEnd && expireAt > serverEnd) end += expireAt - serverEnd;
      serverEnd = Math.max(serverEnd, expireAt);
    },
    expired: 'appairage expiré sans transfert',
  });
  return ouvrirArchiveAppairage(app, secret, blob, options);
}

/** Waits until another device has scanned the secret that this one shows, and takes the account over. */
export async function attendreArchiveAppairage(app: App, secret: string, options: PairingOptions = {}): Promise<PairingResult> {
  const place = { code: await pairingCode(secret), ticket: options.ticket ?? newPairingSecret() };
  let end = Date.now() + Math.min(options.dureeMax ?? SHOWN_LIFE, SHOWN_LIFE);
  const blob = await attendre(app, place, options, {
    isOver: () => Date.now() >= end,
    move: expireAt => {
      if (expireAt > end && expireAt < Date.now() + END_MAX) end = expireAt;
    },
    beforeScan: BEFORE_SCAN,
    expired: 'appairage expiré ou annulé',
  });
  return ouvrirArchiveAppairage(app, secret, blob, options);
}

/** A pairing, and the ticket by which the server tells this device from others that know the code. */
interface Place {
  code: string;
  ticket: string;
}

/** Joins; the server answers one ticket always alike, so that a join whose answer got lost is sent again. */
async function joindre(app: App, place: Place): Promise<{ expireAt?: number }> {
  const end = Date.now() + JOINED_WITHIN;
  for (;;) {
    try {
      return await post(app, 'join', place);
    } catch (error) {
      if (!(error as ApiError).offline || Date.now() >= end) return explain(JOIN_REFUSALS)(error as ApiError);
      await pause(AFTER_FAILURE);
    }
  }
}

interface Window {
  isOver: () => boolean;
  /** Takes the end that the server names. */
  move: (expireAt: number) => void;
  /** The wait before asking again for a pairing that the other device has yet to open; without it there has to be one. */
  beforeScan?: number;
  expired: string;
}

const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time));

/** Asks for the archive until it is there. The server holds each request until it has something to say. */
async function attendre(app: App, place: Place, { onEtape, doitArreter }: PairingOptions, window: Window): Promise<PairingSeal> {
  let failure: Error | null = null;
  onEtape?.('attente');
  while (!window.isOver()) {
    goOn(doitArreter);
    const answer = await post<Partial<PairingState> & { blob?: PairingSeal }>(app, 'wait', place, WAIT_ANSWER).catch(
      (error: Error) => {
        failure = error;
      },
    );
    goOn(doitArreter);
    if (!answer) {
      await pause(AFTER_FAILURE);
      continue;
    }
    const { etat, expireAt, blob, partage } = answer;
    if (expireAt) window.move(expireAt);
    if (etat === 'depose' && blob) return blob;
    if (etat === 'refuse') throw partage ? shared() : new Error(CANCELLED);
    if (etat === 'autorise') onEtape?.('confirme');
    if (etat !== 'inconnu') continue;
    if (!window.beforeScan) throw new Error(UNKNOWN);
    await pause(window.beforeScan);
  }
  throw new Error(failure ? `appairage interrompu : ${(failure as Error).message}` : window.expired);
}

/** A request can be held for long: whoever has given up meanwhile gets nothing any more. */
function goOn(doitArreter?: () => boolean): void {
  if (doitArreter?.()) throw new Error(GIVEN_UP);
}

export async function ouvrirArchiveAppairage(
  app: App,
  secret: string,
  blob: PairingSeal,
  { onEtape, doitArreter, installer }: PairingOptions = {},
): Promise<PairingResult> {
  onEtape?.('ouverture');
  const { archive, password, account } = (await openWithPairingSecret(secret, blob)) ?? {};
  if (!archive || !password) throw new Error('archive d’appairage incomplète');
  let counts: ImportCounts | undefined;
  const install = async (consent: { effacer: boolean }) => {
    goOn(doitArreter);
    onEtape?.('restauration');
    counts = await app.importHistory(archive, password, '', consent);
  };
  if (installer) await installer(install);
  else await install({ effacer: false });
  if (!counts) throw new Error(GIVEN_UP);
  return { ...counts, compte: (account as UserId) || app.me?.id || null };
}
