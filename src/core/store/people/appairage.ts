/**
 * Linking a device: one that is signed in hands the account and its history to a new one. One screen shows a secret to the other; the
 * server names the pairing by a digest of it, and carries their keys and an archive that only the two can open. Others may have read the
 * secret too: six digits, which the person takes from one screen to the other, say that it is these two who have met.
 */
import {
  newPairingSecret,
  openWithPairingSecret,
  type PairingSeal,
  pairingCode,
  sealWithPairingSecret,
} from '../../transport/crypto.ts';
import type { ApiError } from '../../transport/net.ts';
import { answered } from '../../transport/net-traffic.ts';
import {
  type Accord,
  agree,
  markOf,
  newPairingKeys,
  newShownSecret,
  type PairingKeys,
  ticketOf,
} from '../../transport/pairing-keys.ts';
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
/** ... and telling how it ended; the pairing lasts no longer. */
const FINISHED_WITHIN = 9 * 60_000;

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

/** Earlier versions have no digits: whoever has photographed the code could pass for one. */
const outdated = () => Object.assign(new Error('l’autre appareil n’est pas à jour'), { code: 'version_ancienne' });

/** Both devices have an account: neither can join the other's. */
const signedIn = (cause: unknown) =>
  Object.assign(new Error('ce code est celui d’un appareil connecté', { cause }), { code: 'appareil_connecte' });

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
    if (error.data?.error === 'pairing_shown') throw signedIn(error);
    const text = refusals[error.data?.error] ?? refusals[error.status ?? ''];
    throw text ? new Error(text, { cause: error }) : error;
  };

const post = async <T = unknown>(app: App, step: string, body: object, answerWithin = ANSWER): Promise<NonNullable<T>> =>
  answered(await app._net().api<T>(`/api/pair/${step}`, { method: 'POST', body, token: app.token, answerWithin }));

// The device that is signed in

interface Exchange {
  secret: string;
  keys: PairingKeys;
  isShownHere: boolean;
  /** With the first device that has named its key; no other one after that. */
  accord?: Promise<Accord | null>;
}
/** By the pairing's code; whoever scans a code again goes on with the same keys. */
const exchanges = new Map<string, Exchange>();

export async function ouvrirAppairage(app: App, scanned?: string): Promise<PairingSession> {
  const guest = scanned && markOf(scanned);
  const keys = await newPairingKeys();
  const secret = scanned ?? (await newShownSecret(keys));
  const code = await pairingCode(secret);
  if (scanned && !guest) throw outdated();
  const exchange = exchanges.get(code) ?? { secret, keys, isShownHere: !scanned };
  exchanges.set(code, exchange);
  const body = scanned ? { code, guest, key: exchange.keys.publicKey } : { code };
  let again = 2; // where only the answer got lost, the new device asks for digits already
  const answer = await insister<{ expireAt?: number }>(app, 'start', body, () => again-- === 0).catch(explain());
  return { secret, code, expireAt: answer.expireAt || Date.now() + SESSION_LIFE };
}

/** Where a pairing stands; on the way the two devices tell each other their keys. */
export async function etatAppairage(app: App, code: string): Promise<PairingState> {
  const exchange = exchanges.get(code);
  const ask = () =>
    post<PairingState & { key?: string }>(app, 'state', { code, key: exchange?.accord && exchange.keys.publicKey });
  const { key, ...state } = await ask();
  if (!exchange || (!key && !exchange.accord)) return { ...state, ancienne: state.etat === 'rejoint' };
  if (!exchange.accord) {
    exchange.accord = agree(exchange.keys, key!, exchange.secret, exchange.isShownHere);
    if (exchange.isShownHere) await ask(); // the other device has no digits before it has this one's key
  }
  const accord = await exchange.accord;
  return accord ? { ...state, chiffres: accord.chiffres } : { etat: 'refuse', partage: true };
}

export const autoriserAppairage = (app: App, code: string): Promise<unknown> => post(app, 'authorize', { code }).catch(explain());

/** Everything that the new device is to have, readable by it alone. Made only once the user has agreed. */
export async function scellerArchiveAppairage(
  app: App,
  secret: string,
  { maxBytes = FILES_MAX, onEtape }: PairingOptions = {},
): Promise<PairingSeal> {
  const account = localAccount(app).id;
  const accord = await exchanges.get(await pairingCode(secret))?.accord;
  if (!accord) throw outdated();
  onEtape?.('archive');
  const password = newPairingSecret(); // for the archive alone, and kept nowhere else
  const archive = await app.exportHistory(password, { includeFiles: true, maxBytes });
  onEtape?.('scellement');
  const sealed = await sealWithPairingSecret(accord.secret, { format: 'kelvo-pair-archive-v1', account, archive, password });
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

export const annulerAppairage = (app: App, code: string): Promise<unknown> =>
  app._net().api('/api/pair/cancel', { method: 'POST', body: { code }, token: app.token, answerWithin: ANSWER, keepalive: true });

// The new device

/** Joins the pairing whose secret another device shows, and takes the account over. */
export async function rejoindreAppairage(app: App, secret: string, options: PairingOptions = {}): Promise<PairingResult> {
  const place = await newPlace(secret, options.keys ?? (await newPairingKeys()), false);
  options.onEtape?.('join');
  const giveUp = Date.now() + JOINED_WITHIN;
  const joined = await joindre(app, place, () => Date.now() >= giveUp);
  // The server's clock may not be this device's: only how far it moves the end is taken from it.
  let end = Date.now() + SESSION_LIFE;
  let serverEnd = Number(joined.expireAt) || 0;
  return attendre(app, place, options, {
    isOver: () => Date.now() >= end + GRACE,
    move: expireAt => {
      if (serverEnd && expireAt > serverEnd) end += expireAt - serverEnd;
      serverEnd = Math.max(serverEnd, expireAt);
    },
    expired: 'appairage expiré sans transfert',
  });
}

/** What a new device shows, and the keys that go with it. */
export async function secretAffiche(): Promise<{ secret: string; keys: PairingKeys }> {
  const keys = await newPairingKeys();
  return { secret: await newShownSecret(keys), keys };
}

/** Waits until another device has scanned the secret that this one shows, and takes the account over. */
export async function attendreArchiveAppairage(app: App, secret: string, options: PairingOptions = {}): Promise<PairingResult> {
  const place = await newPlace(secret, options.keys ?? (await newPairingKeys()), true);
  let end = Date.now() + Math.min(options.dureeMax ?? SHOWN_LIFE, SHOWN_LIFE);
  return attendre(app, place, options, {
    isOver: () => Date.now() >= end,
    move: expireAt => {
      if (expireAt > end && expireAt < Date.now() + END_MAX) end = expireAt;
    },
    beforeScan: BEFORE_SCAN,
    expired: 'appairage expiré ou annulé',
  });
}

/** A pairing, as its new device knows it. */
interface Place {
  secret: string;
  code: string;
  /** By it the server tells this device from others that know the code. */
  ticket: string;
  keys: PairingKeys;
  isShownHere: boolean;
}

const newPlace = async (secret: string, keys: PairingKeys, isShownHere: boolean): Promise<Place> => ({
  secret,
  code: await pairingCode(secret),
  ticket: await ticketOf(keys),
  keys,
  isShownHere,
});

/** The server answers one ticket always alike, so that a request whose answer got lost is sent again. */
async function insister<T>(app: App, step: string, body: object, isOver: () => boolean): Promise<NonNullable<T>> {
  for (;;) {
    try {
      return await post<T>(app, step, body);
    } catch (error) {
      if (!(error as ApiError).offline || isOver()) throw error;
      await pause(AFTER_FAILURE);
    }
  }
}

const joindre = (app: App, { code, ticket, keys }: Place, isOver: () => boolean) =>
  insister<{ expireAt?: number }>(app, 'join', { code, ticket, key: keys.publicKey }, isOver).catch(explain(JOIN_REFUSALS));

/** Tells the other device's user whether this one has the account now. */
function conclure(app: App, { code, ticket }: Place, lie: boolean): void {
  const giveUp = Date.now() + FINISHED_WITHIN;
  insister(app, 'finish', { code, ticket, lie }, () => Date.now() >= giveUp).catch(() => {}); // an older server knows it by itself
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

type Answer = Partial<PairingState> & { key?: string; blob?: PairingSeal };

/** Takes over what the other device sends, and tells it how that has ended. */
async function attendre(app: App, place: Place, options: PairingOptions, window: Window): Promise<PairingResult> {
  let hasArrived = false;
  try {
    const { secret, blob } = await recevoir(app, place, options, window);
    hasArrived = true;
    const result = await ouvrirArchiveAppairage(app, secret, blob, options);
    conclure(app, place, true);
    return result;
  } catch (error) {
    if (hasArrived || options.doitArreter?.()) conclure(app, place, false);
    throw error;
  }
}

/**
 * Asks for the archive until it is there. The server holds each request until it has something to say. Before that the two
 * devices agree, and a code that is shown here brings nothing until the person has typed the digits of the device that has scanned it.
 */
async function recevoir(
  app: App,
  place: Place,
  options: PairingOptions,
  window: Window,
): Promise<{ secret: string; blob: PairingSeal }> {
  const { secret, code, ticket, keys, isShownHere } = place;
  const { onEtape, doitArreter, onChiffres } = options;
  let failure: Error | null = null;
  let accord: Accord | null = null;
  let confirmed: unknown;
  onEtape?.('attente');
  while (!window.isOver()) {
    goOn(doitArreter);
    const request = { code, ticket, key: accord ? keys.publicKey : undefined, conclut: true };
    const answer = await post<Answer>(app, 'wait', request, WAIT_ANSWER).catch((error: Error) => {
      failure = error;
    });
    goOn(doitArreter);
    if (!answer) {
      await pause(AFTER_FAILURE);
      continue;
    }
    const { etat, expireAt, blob, partage, key } = answer;
    if (expireAt) window.move(expireAt);
    if (etat === 'refuse') throw partage ? shared() : new Error(CANCELLED);
    if (key && !accord) {
      accord = await agree(keys, key, secret, isShownHere);
      if (!accord) throw shared();
      confirmed = onChiffres?.(accord.chiffres);
      // The other device sends nothing before that
      if (isShownHere)
        void Promise.resolve(confirmed)
          .then(() => joindre(app, place, () => window.isOver() || !!doitArreter?.()))
          .catch(() => {}); // the next answer says why
    }
    // A code without a mark is that of a device of an earlier version
    if (!accord && markOf(secret) && (etat === 'autorise' || blob)) throw outdated();
    if (etat === 'depose' && blob) {
      if (isShownHere) await confirmed;
      return { secret: accord?.secret ?? secret, blob };
    }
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
  { onEtape, doitArreter, reconnaitre, installer }: PairingOptions = {},
): Promise<PairingResult> {
  onEtape?.('ouverture');
  const { archive, password, account } = (await openWithPairingSecret(secret, blob)) ?? {};
  if (!archive || !password) throw new Error('archive d’appairage incomplète');
  let counts: ImportCounts | undefined;
  let isOwn = !reconnaitre;
  const install = async (consent: { effacer: boolean }) => {
    goOn(doitArreter);
    onEtape?.('restauration');
    counts = await app.importHistory(archive, password, '', {
      ...consent,
      reconnaitre: async account => {
        isOwn ||= await reconnaitre!(account); // asked once, also where it is installed at the second attempt
        if (!isOwn) throw new Error(GIVEN_UP);
      },
    });
  };
  if (installer) await installer(install);
  else await install({ effacer: false });
  if (!counts) throw new Error(GIVEN_UP);
  return { ...counts, compte: (account as UserId) || app.me?.id || null };
}
