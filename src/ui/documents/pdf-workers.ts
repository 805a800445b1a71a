// What draws PDFs: the engine, which is no part of the application's own code, and the workers that it runs in.
import { type ErreurPdf, erreurCode } from '../../core/documents/apercu-pdf.ts';

export type Engine = typeof import('pdfjs-dist');

export const FOLDER: string = import.meta.env.PDF_ENGINE;
const CHEMIN_MOTEUR = `${FOLDER}pdf.min.mjs`;
const CHEMIN_WORKER = `${FOLDER}pdf.worker.min.mjs`;
const CHEMIN_RENDERER = `${FOLDER}pdf.renderer.min.mjs`;
/** Kept ahead of the first document: without its decoder a scan is a white page. */
const KEPT = [
  CHEMIN_WORKER,
  CHEMIN_MOTEUR,
  CHEMIN_RENDERER,
  `${FOLDER}wasm/jbig2_nowasm_fallback.js`,
  `${FOLDER}wasm/openjpeg_nowasm_fallback.js`,
];
/** The background worker, which imports nothing, serves the engine from it: `sw.ts` has the same name. */
const CACHE_MOTEUR = 'kelvo-moteur-pdf-v1';

export const DELAI_OUVERTURE = 20_000;
export const INDISPONIBLE = 'moteur PDF indisponible';

let engine: Promise<Engine> | null = null;
let failures = 0;

/** One load for the whole page; after a failure the next call tries again. */
export function chargerMoteur(): Promise<Engine> {
  // A browser may remember the failure of an address for as long as the page lives
  const chemin = failures ? `${CHEMIN_MOTEUR}?${failures}` : CHEMIN_MOTEUR;
  engine ??= (import(/* @vite-ignore */ chemin) as Promise<Engine>).catch(erreur => {
    engine = null;
    failures++;
    throw erreur;
  });
  return engine;
}

export interface Workers {
  reader: Worker;
  renderer: Worker;
  /** Fails when one of them can't be had. */
  ready: Promise<void>;
}

function newWorkers(): Workers {
  const reader = new Worker(CHEMIN_WORKER, { type: 'module' });
  const renderer = new Worker(CHEMIN_RENDERER, { type: 'module' });
  const ready = new Promise<void>((resolve, reject) => {
    reader.addEventListener('message', () => resolve(), { once: true });
    for (const worker of [reader, renderer])
      worker.addEventListener('error', event => {
        event.preventDefault();
        reject(new Error(`worker failed: ${event.message ?? ''}`));
      });
  });
  ready.catch(() => {});
  return { reader, renderer, ready };
}

let spare: Workers | null = null;
/** Documents that are open now. */
let openDocuments = 0;

/** Has two workers ready for the next document, which saves it most of its way to the first page. */
export function prepareWorkers(): void {
  if (spare) return;
  const workers = newWorkers();
  spare = workers;
  workers.ready.catch(() => {
    if (spare === workers) spare = null;
  });
}

export function takeWorkers(): Workers {
  const workers = spare ?? newWorkers();
  spare = null;
  openDocuments++;
  return workers;
}

/** The engine's own way waits for ever for a busy one. */
export function endWorkers({ reader, renderer }: Workers): void {
  openDocuments--;
  reader.terminate();
  renderer.terminate();
}

/** The operation's result, or a failure when it is late. It is not stopped, and nobody hears of its own late failure. */
export function avecDelai<T>(operation: Promise<T>, delaiMs: number, code: ErreurPdf['code'], message: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(erreurCode(code, message)), Math.max(0, delaiMs));
    operation.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** What is left of some time, from now on. */
export function countdown(delaiMs: number): () => number {
  const fin = performance.now() + delaiMs;
  return () => Math.max(0, fin - performance.now());
}

/** Fetches the engine ahead of the first document, also for later without a network. Never fails. */
export async function prechargerMoteurPdf(): Promise<boolean> {
  const timeLeft = countdown(DELAI_OUVERTURE);
  try {
    await avecDelai(chargerMoteur(), timeLeft(), 'pdf_indisponible', INDISPONIBLE);
    const worker = await avecDelai(
      fetch(CHEMIN_WORKER, { cache: 'no-cache' }),
      timeLeft(),
      'pdf_indisponible',
      'worker PDF indisponible',
    );
    if (!isFile(worker)) return false;
    if (!openDocuments) prepareWorkers(); // else it would slow down the document that is being opened; its end does it
    await avecDelai(keepEngine(worker), timeLeft(), 'pdf_indisponible', INDISPONIBLE).catch(() => {});
    return true;
  } catch {
    return false;
  }
}

/** A proxy's notice is no file: kept in the place of one, it would end all reading for good. */
const isFile = ({ ok, headers }: Response): boolean => ok && !headers.get('content-type')?.includes('text/html');

async function keepEngine(worker: Response): Promise<void> {
  const cache = await caches.open(CACHE_MOTEUR);
  for (const former of await cache.keys()) if (!new URL(former.url).pathname.startsWith(FOLDER)) await cache.delete(former);
  const keep = async (chemin: string) => {
    if (await cache.match(chemin, { ignoreSearch: true })) return;
    const answer = chemin === CHEMIN_WORKER ? worker : await fetch(chemin, { cache: 'no-cache' });
    if (isFile(answer)) await cache.put(chemin, answer);
  };
  await Promise.all(KEPT.map(keep));
}
