/**
 * A message's text in the other of the two languages: from the device's memory, its own translator or, once its owner has agreed,
 * the server's service. Only then does a text leave the end-to-end encryption.
 */

import type { App } from '../store/store.ts';
import type { TranslationOffer } from '../transport/answers.ts';
import { db } from '../transport/db.ts';
import { devinerLangue, type Langue, uneLigne } from './language.ts';

export { devinerLangue } from './language.ts';

export const TRADUCTION_TEXTE_MAX = 500;
export const TRADUCTION_CACHE_MAX = 500;
export const LANGUES_TRADUCTION: readonly Langue[] = ['fr', 'en'];
export const CLE_CONSENTEMENT = 'traduction.consentement';
export const CLE_CACHE = 'traduction.cache';
export const CAPACITE_TTL = 5 * 60_000;
/** How long the platform may fetch its language model without a sign of progress. */
const PATIENCE = 5000;

export type Provenance = 'locale' | 'serveur';
type Direction = { de: Langue; vers: Langue };
type Server = Pick<App, 'net' | 'token'>;

export interface Traduction extends Direction {
  ok: true;
  texte: string;
  provenance: Provenance;
}

export type Refus =
  { ok: false; raison: 'limite' | 'memeLangue' } | ({ ok: false; raison: 'consentement' | 'nonConfigure' | 'echec' } & Direction);

type Cache = Record<string, { t: string; p: Provenance; ts: number }>;

/** What the server can translate. */
interface Capacite {
  disponible: boolean;
  langues: string[];
  /** It could not be asked. */
  injoignable?: true;
}

/** The platform's translator, as far as it is used. */
interface Translator {
  translate: (text: string) => Promise<string>;
  destroy?: () => void;
}
interface Platform {
  availability?: (pair: Pair) => Promise<string>;
  create: (pair: Pair & { monitor: (monitor: EventTarget) => void }) => Promise<Translator>;
}
type Pair = { sourceLanguage: string; targetLanguage: string };

const platform = () => (globalThis as { Translator?: Platform }).Translator;
const pairOf = (de: string, vers: string): Pair => ({ sourceLanguage: de, targetLanguage: vers });

export const texteTraduisible = (texte: unknown): string | null => {
  const line = uneLigne(texte);
  return line && line.length <= TRADUCTION_TEXTE_MAX ? line : null;
};

/** From which language into which; null when the text is in the reader's own. */
export function langueTraduction(texte: unknown, langueUI: string = 'fr'): Direction | null {
  const vers = langueUI === 'en' ? 'en' : 'fr';
  const langue = devinerLangue(texte);
  return langue === vers ? null : { de: langue || (vers === 'fr' ? 'en' : 'fr'), vers };
}

// ---- What was translated before

export const cleCache = (texte: unknown, vers: string): string => `${vers}\0${uneLigne(texte)}`;

const entriesOf = (cache: unknown): [string, Partial<Cache[string]> | null][] =>
  cache && typeof cache === 'object' && !Array.isArray(cache) ? Object.entries(cache) : [];
const provenanceDe = (value: unknown): Provenance => (value === 'locale' ? 'locale' : 'serveur');
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** The cache with one more translation, newest first. */
export function ajouterAuCache(
  cache: unknown,
  texte: unknown,
  vers: string,
  traduction: string,
  provenance: string = 'serveur',
  maintenant: number = Date.now(),
): Cache {
  const entries = new Map<string, Cache[string]>();
  for (const [key, entry] of entriesOf(cache)) {
    if (isText(entry?.t)) entries.set(key, { t: entry.t, p: provenanceDe(entry.p), ts: Number(entry.ts) || 0 });
  }
  entries.set(cleCache(texte, vers), { t: String(traduction), p: provenanceDe(provenance), ts: maintenant });
  const newest = [...entries].sort(([, a], [, b]) => b.ts - a.ts);
  return Object.fromEntries(newest.slice(0, TRADUCTION_CACHE_MAX));
}

export function cacheLire(cache: unknown, texte: unknown, vers: string): { texte: string; provenance: Provenance } | null {
  const wanted = cleCache(texte, vers);
  const entry = entriesOf(cache).find(([key]) => key === wanted)?.[1];
  return isText(entry?.t) ? { texte: entry.t, provenance: provenanceDe(entry.p) } : null;
}

export const lireCache = (): Promise<unknown> => db.kvGet<unknown>(CLE_CACHE, {}).catch(() => ({}));

/** Changes the stored cache, whatever other calls and pages have added to it. A translation is shown even when it can't be kept. */
export async function ecrireCache(change: (cache: unknown) => Cache): Promise<void> {
  await db.kvChange<unknown>(CLE_CACHE, {}, change).catch(() => {});
}

// ---- On this device

export async function disponibiliteLocale(de: string, vers: string): Promise<'disponible' | 'telechargeable' | 'indisponible'> {
  try {
    const answer = await platform()?.availability?.(pairOf(de, vers));
    if (answer === 'available') return 'disponible';
    return answer === 'downloadable' || answer === 'downloading' ? 'telechargeable' : 'indisponible';
  } catch {
    return 'indisponible'; // the server remains
  }
}

/** Pairs whose translator was not there in time: null until it is, then the translator itself, for those who ask from then on. */
const late = new Map<string, Translator | null>();

/** A new translator, or null when the platform cannot have its language model in time. */
function create(source: Platform, de: string, vers: string): Promise<Translator | null> {
  const pair = `${de} ${vers}`;
  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout>;
    let isLate = false;
    const wait = () => {
      clearTimeout(timer);
      if (!isLate) timer = setTimeout(giveUp, PATIENCE);
    };
    const giveUp = () => {
      isLate = true;
      if (!late.has(pair)) late.set(pair, null);
      resolve(null);
    };
    wait();
    source
      .create({ ...pairOf(de, vers), monitor: monitor => monitor.addEventListener('downloadprogress', wait) })
      .then(translator => {
        clearTimeout(timer);
        if (isLate) late.set(pair, translator);
        resolve(translator);
      })
      .catch(error => {
        clearTimeout(timer);
        if (isLate) late.delete(pair);
        reject(error);
      });
  });
}

/** The text in the other language without its leaving the device, or null. */
export async function traduireLocal(texte: unknown, de: string, vers: string): Promise<string | null> {
  const source = platform();
  const kept = late.get(`${de} ${vers}`);
  if (!source || kept === null) return null;
  try {
    const translator = kept ?? (await create(source, de, vers));
    const translated = translator && uneLigne(await translator.translate(uneLigne(texte)));
    if (!kept) translator?.destroy?.();
    return translated || null;
  } catch {
    late.delete(`${de} ${vers}`);
    return null;
  }
}

// ---- On the server

/** Whether the device's owner lets texts go to the server. */
export async function lireConsentement(): Promise<boolean> {
  const record = await db.kvGet<{ accepte?: unknown }>(CLE_CONSENTEMENT).catch(() => null);
  return record?.accepte === true;
}

export async function enregistrerConsentement(maintenant: number = Date.now()): Promise<void> {
  await db.kvSet(CLE_CONSENTEMENT, { accepte: true, depuis: maintenant });
}

export const oublierConsentement = (): Promise<void> => db.kvDel(CLE_CONSENTEMENT);

let known: { capacite: Capacite; until: number } | null = null;

/** Asks the server whether it can translate, at most once in five minutes. No text is sent. */
export async function capaciteServeur({ net, token }: Server, { forcer = false } = {}): Promise<Capacite> {
  if (!forcer && known && known.until > Date.now()) return known.capacite;
  try {
    const { disponible, langues } = await net!.api<TranslationOffer>('/api/traduire', { token });
    const list: unknown[] = Array.isArray(langues) ? langues : [];
    const capacite = { disponible: !!disponible, langues: list.filter(langue => typeof langue === 'string') };
    known = { capacite, until: Date.now() + CAPACITE_TTL };
    return capacite;
  } catch {
    return { disponible: false, langues: [], injoignable: true }; // asked again next time
  }
}

export async function traduireViaServeur(
  texte: unknown,
  { de, vers, application: { net, token } }: Direction & { application: Server },
): Promise<Omit<Traduction, 'ok'>> {
  const body = { texte: uneLigne(texte), de, vers };
  const answer = await net!.api<{ texte: string } | null>('/api/traduire', { method: 'POST', body, token });
  const translated = uneLigne(answer?.texte);
  if (!translated) throw Object.assign(new Error('traduction_vide'), { code: 'traduction_vide' });
  return { texte: translated, de, vers, provenance: 'serveur' };
}

interface Options {
  langueUI?: string;
  application: Server;
  /** False for words that are not to stay on the device: a translation of them would. */
  garder?: boolean;
}

/** Translates a text into the reader's language. Never fails. */
export async function traduire(
  texte: unknown,
  { langueUI = 'fr', application, garder = true }: Options,
): Promise<Traduction | Refus> {
  const line = texteTraduisible(texte);
  if (!line) return { ok: false, raison: 'limite' };
  const direction = langueTraduction(line, langueUI);
  if (!direction) return { ok: false, raison: 'memeLangue' };
  const { de, vers } = direction;

  const kept = cacheLire(await lireCache(), line, vers);
  if (kept) return { ok: true, ...kept, de, vers };
  const give = async (translated: string, provenance: Provenance): Promise<Traduction> => {
    if (garder) await ecrireCache(cache => ajouterAuCache(cache, line, vers, translated, provenance));
    return { ok: true, texte: translated, de, vers, provenance };
  };

  const local = (await disponibiliteLocale(de, vers)) !== 'indisponible' && (await traduireLocal(line, de, vers));
  if (local) return give(local, 'locale');
  if (!(await lireConsentement())) return { ok: false, raison: 'consentement', de, vers };
  const { disponible, injoignable } = await capaciteServeur(application);
  if (!disponible) return { ok: false, raison: injoignable ? 'echec' : 'nonConfigure', de, vers };
  try {
    return await give((await traduireViaServeur(line, { de, vers, application })).texte, 'serveur');
  } catch {
    return { ok: false, raison: 'echec', de, vers };
  }
}
