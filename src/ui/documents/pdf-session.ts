// A PDF in the two workers that read and draw it.
import type { PDFDocumentProxy, PDFPageProxy, RenderTask } from 'pdfjs-dist';
import {
  arrondi2,
  erreurAvecCode,
  erreurCode,
  estErreurMoteurPdf,
  type FragmentTexte,
  type TextePage,
} from '../../core/documents/apercu-pdf.ts';
import { el } from '../kit/dom.ts';
import {
  avecDelai,
  chargerMoteur,
  countdown,
  DELAI_OUVERTURE,
  type Engine,
  endWorkers,
  FOLDER,
  INDISPONIBLE,
  prepareWorkers,
  takeWorkers,
  type Workers,
} from './pdf-workers.ts';

/** As much as is looked at of what the reading worker sends. */
interface EngineMessage {
  chunk?: { fnArray?: unknown[] };
  action?: string;
  data?: [id: string, page: number, type: string, image: { width: number; height: number } | null];
}

export interface RenderedPage {
  canvas: HTMLCanvasElement;
  /** Layout pixels, as is `hauteur`. */
  largeur: number;
  hauteur: number;
}

const SURFACE_MAX = 2 ** 25;
/** Sides up to here are drawn by every browser. */
const SAFE_SIDE = 4096;

/** Of one picture, and of all on a page together. A0 at 300 dpi has 139 million. */
const PIXELS_MAX = 150_000_000;
/** Each costs up to 2 kB until its page is drawn, and a fast machine draws some 100,000 a second. */
const OPERATIONS_MAX = 500_000;

const PLAFOND_TEXTE = 5000;
const CHARACTERS_MAX = 100_000;
const FRAGMENT_MAX = 1000;
/** Texts of one line that are no further apart, as a part of their height, are one word. */
const TOUCHING = 0.1;

const ILLISIBLE = 'fichier PDF illisible';
export const RENDU_IMPOSSIBLE = 'rendu de la page impossible';

const OPTIONS = {
  useWorkerFetch: false,
  useWasm: false,
  verbosity: 0,
  cMapUrl: `${FOLDER}cmaps/`,
  standardFontDataUrl: `${FOLDER}standard_fonts/`,
  wasmUrl: `${FOLDER}wasm/`,
  canvasMaxAreaInBytes: 4 * SURFACE_MAX,
  maxImageSize: PIXELS_MAX,
};

/** Thrown at those who did nothing wrong: they ask again, and the file is opened anew. */
export class TryAgain extends Error {}

const untilVisible = (): Promise<void> =>
  new Promise(resolve => {
    const look = () => {
      if (document.hidden) return;
      document.removeEventListener('visibilitychange', look);
      resolve();
    };
    document.addEventListener('visibilitychange', look);
    look();
  });

export class Session {
  document!: PDFDocumentProxy;
  /** The page drawn last; the engine keeps its pictures until it is told to let go. */
  page: PDFPageProxy | null = null;
  /** A drawing was given up, and none has succeeded since. */
  wasCancelled = false;
  /** What the page being drawn has taken so far. */
  #operations = 0;
  #pixels = 0;
  #end: Error | null = null;
  /** Fails when a worker can't be had. */
  readonly ready: Promise<void>;
  readonly #engine: Engine;
  readonly #workers: Workers;
  readonly #tache: ReturnType<Engine['getDocument']>;
  /** Ends each wait for an answer. */
  readonly #waiting = new Set<(raison: Error) => void>();

  constructor(engine: Engine, workers: Workers, data: Uint8Array) {
    this.#engine = engine;
    this.#workers = workers;
    this.ready = this.answer(workers.ready);
    workers.reader.addEventListener('message', event => this.#weigh(event.data));
    engine.GlobalWorkerOptions.rendererPorts = [workers.renderer];
    this.#tache = engine.getDocument({
      ...OPTIONS,
      data,
      worker: new engine.PDFWorker({ port: workers.reader as any, verbosity: OPTIONS.verbosity }),
    });
    engine.GlobalWorkerOptions.rendererPorts = []; // it has been taken; kept here, it would keep all of a closed document
  }

  /** Looks at what comes from the reading worker: it would go on until the page's own memory is full. */
  #weigh({ chunk, action, data }: EngineMessage): void {
    this.#operations += chunk?.fnArray?.length ?? 0;
    const image = action === 'obj' && data?.[2] === 'Image' ? data[3] : null;
    if (image) this.#pixels += image.width * image.height || 0;
    if (this.#operations > OPERATIONS_MAX || this.#pixels > PIXELS_MAX) this.end(new Error('page too heavy'));
  }

  async open(): Promise<void> {
    this.document = await this.answer(this.#tache.promise);
  }

  get isEnded(): boolean {
    return !!this.#end;
  }

  /** What the engine answers; an ended worker never does. (A race with one promise for the end would keep every answer until then.) */
  answer<T>(awaited: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      if (this.#end) return reject(this.#end);
      this.#waiting.add(reject);
      awaited.then(resolve, reject).finally(() => this.#waiting.delete(reject));
    });
  }

  /**
   * Does some work within a time limit. What is late ends the workers: nothing else stops them. With `excuse` it may be late because
   * of what came before it.
   */
  async inTime<T>(work: () => Promise<T>, delaiMs: number, excuse = false): Promise<T> {
    let wasHidden = document.hidden;
    const note = () => {
      wasHidden = true;
    };
    document.addEventListener('visibilitychange', note);
    let isLate = false;
    const timer = setTimeout(() => {
      isLate = true;
      this.end(new TryAgain());
    }, delaiMs);
    try {
      return await this.answer(work());
    } catch (erreur) {
      if (!isLate) throw erreur;
      // Pages are drawn in animation frames, which stand still in a hidden page: what ran out there is no failure
      if (wasHidden) await untilVisible();
      else if (!excuse) throw erreurCode('pdf_render', RENDU_IMPOSSIBLE);
      throw new TryAgain();
    } finally {
      clearTimeout(timer);
      document.removeEventListener('visibilitychange', note);
    }
  }

  async rendre(numero: number, largeurCss: number, dpr: number, surTache?: (tache: RenderTask) => void): Promise<RenderedPage> {
    const page = await this.document.getPage(numero);
    if (this.page !== page) this.page?.cleanup();
    this.page = page;
    this.#operations = 0;
    this.#pixels = 0;
    const { width, height } = page.getViewport({ scale: 1 });
    if (!(width > 0 && height > 0)) throw erreurCode('pdf_render', 'page de dimensions nulles');
    const largeur = Number.isFinite(largeurCss) && largeurCss > 0 ? largeurCss : width;
    const hauteur = Math.max(1, arrondi2((largeur * height) / width));
    const { canvas, resolution } = newSurface(largeur, hauteur, dpr);
    const tache = page.render({
      canvas,
      viewport: page.getViewport({ scale: largeur / width }),
      transform: [resolution, 0, 0, resolution, 0, 0],
      background: '#ffffff',
    });
    tache.promise.catch(() => {});
    tache.onContinue = (goOn: () => void) => {
      // Without its worker the engine would draw on the page's own thread
      if (tache.isWorkerRendering) goOn();
      else this.end(new Error('worker failed'));
    };
    surTache?.(tache);
    await tache.promise;
    return { canvas, largeur, hauteur };
  }

  /** The text of a page, whose size goes into `mesures` before. */
  async texte(numero: number, sizes: TextePage): Promise<FragmentTexte[]> {
    const page = await this.document.getPage(numero);
    const viewport = page.getViewport({ scale: 1 });
    sizes.largeurVue = arrondi2(viewport.width);
    sizes.hauteurVue = arrondi2(viewport.height);
    const items: FragmentTexte[] = [];
    const reading: ReadableStreamDefaultReader<{ items: object[] }> = page.streamTextContent().getReader();
    let caracteres = 0;
    let isApart = false;
    try {
      while (items.length < PLAFOND_TEXTE && caracteres < CHARACTERS_MAX) {
        const { value, done } = await this.answer(reading.read());
        if (done) break;
        for (const item of value.items as { str?: string; transform?: number[]; width: number }[]) {
          // The space between two words may be an item of its own; whoever joins them puts one there
          if (!item.str?.trim() || !Array.isArray(item.transform)) {
            isApart = true;
            continue;
          }
          const texte = item.str.slice(0, Math.min(FRAGMENT_MAX, CHARACTERS_MAX - caracteres));
          const [, , c, d, e, f] = this.#engine.Util.transform(viewport.transform, item.transform) as number[];
          const hauteur = Math.hypot(c!, d!);
          const fragment = {
            texte,
            gauche: arrondi2(e!),
            haut: arrondi2(f! - hauteur),
            largeur: arrondi2(item.width * viewport.scale),
            hauteur: arrondi2(hauteur),
          };
          if (isApart) items.push(fragment);
          else append(items, fragment);
          isApart = false;
          caracteres += texte.length;
          if (items.length >= PLAFOND_TEXTE || caracteres >= CHARACTERS_MAX) break;
        }
      }
    } finally {
      reading.cancel(new Error('assez')).catch(() => {}); // one that waits for an ended worker would stay in memory for good
    }
    return items;
  }

  /** Ends both workers. */
  end(raison: Error): void {
    if (this.#end) return;
    this.#end = raison;
    endWorkers(this.#workers);
    for (const font of [...document.fonts])
      if (font.family.replaceAll('"', '').startsWith(`g_${this.#tache.docId}_`)) document.fonts.delete(font);
    for (const reject of this.#waiting) reject(raison);
    this.#waiting.clear();
    if (this.document) prepareWorkers();
  }
}

/** Adds a text of a page. Letters of another font, such as "fi" in one piece, come alone, and belong to the word that they touch. */
function append(items: FragmentTexte[], item: FragmentTexte): void {
  const last = items.at(-1);
  const isNear = (one: number, other: number) => Math.abs(one - other) <= item.hauteur * TOUCHING;
  const isOneWord =
    last &&
    isNear(last.haut, item.haut) &&
    isNear(last.hauteur, item.hauteur) &&
    isNear(last.gauche + last.largeur, item.gauche) &&
    last.texte.length + item.texte.length <= FRAGMENT_MAX;
  if (!isOneWord) {
    items.push(item);
    return;
  }
  last.texte += item.texte;
  last.largeur = arrondi2(item.gauche + item.largeur - last.gauche);
}

/** A white surface that the browser can really draw on, coarser than asked where it must be. */
function newSurface(largeur: number, hauteur: number, dpr: number): { canvas: HTMLCanvasElement; resolution: number } {
  let resolution = Math.min(dpr, Math.sqrt(SURFACE_MAX / (largeur * hauteur)));
  for (;;) {
    const canvas = el('canvas');
    canvas.width = Math.max(1, Math.round(largeur * resolution));
    canvas.height = Math.max(1, Math.round(hauteur * resolution));
    canvas.style.width = `${largeur}px`;
    canvas.style.height = `${hauteur}px`;
    const context = canvas.getContext('2d', { alpha: false });
    if (!context) throw erreurCode('pdf_render', 'contexte 2D indisponible');
    context.fillStyle = '#ffffff';
    context.fillRect(0, 0, canvas.width, canvas.height);
    const side = Math.max(canvas.width, canvas.height);
    if (side <= SAFE_SIDE || context.getImageData(0, 0, 1, 1).data[0] === 255) return { canvas, resolution };
    resolution /= 2;
  }
}

export async function lireOctets(blob: Blob): Promise<Uint8Array> {
  if (typeof blob?.arrayBuffer !== 'function') throw erreurCode('pdf_invalide', ILLISIBLE);
  const octets = await blob.arrayBuffer().catch(erreur => {
    throw erreurAvecCode(erreur, 'pdf_invalide', ILLISIBLE);
  });
  if (!octets.byteLength) throw erreurCode('pdf_invalide', 'fichier PDF vide');
  return new Uint8Array(octets);
}

/** Puts a file into two workers that are there. */
export async function startSession(octets: Uint8Array, timeLeft: () => number): Promise<Session> {
  let session: Session | null = null;
  try {
    const loaded = await avecDelai(chargerMoteur(), timeLeft(), 'pdf_indisponible', INDISPONIBLE);
    session = new Session(loaded, takeWorkers(), octets);
    await avecDelai(session.ready, timeLeft(), 'pdf_indisponible', INDISPONIBLE);
    return session;
  } catch (erreur) {
    session?.end(new Error(INDISPONIBLE));
    throw erreurAvecCode(erreur, 'pdf_indisponible', INDISPONIBLE);
  }
}

export async function openSession(blob: Blob): Promise<Session> {
  const octets = await lireOctets(blob);
  const timeLeft = countdown(DELAI_OUVERTURE);
  const session = await startSession(octets, timeLeft);
  try {
    await avecDelai(session.open(), timeLeft(), 'pdf_invalide', ILLISIBLE);
    return session;
  } catch (erreur) {
    session.end(new Error(ILLISIBLE));
    if (estErreurMoteurPdf(erreur)) throw erreurAvecCode(erreur, 'pdf_indisponible', INDISPONIBLE);
    throw erreurAvecCode(erreur, 'pdf_invalide', ILLISIBLE);
  }
}
