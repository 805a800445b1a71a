import type { PDFDocumentProxy, PDFPageProxy, RenderTask } from 'pdfjs-dist';
import {
  arrondi2,
  type ErreurPdf,
  erreurAvecCode,
  erreurCode,
  estErreurMoteurPdf,
  type FragmentTexte,
  pageBornee,
  type TextePage,
} from '../../core/documents/apercu-pdf.ts';
import { el } from '../kit/dom.ts';

/**
 * The only way to what a PDF holds. Each document has two workers of its own, one that reads it and one that draws it: the worst file
 * costs no more than these two, and both are ended when it takes too long.
 */

type Moteur = typeof import('pdfjs-dist');

/** As much as is looked at of what the reading worker sends. */
interface MessageDuMoteur {
  chunk?: { fnArray?: unknown[] };
  action?: string;
  data?: [id: string, page: number, type: string, image: { width: number; height: number } | null];
}

export interface PageRendue {
  canvas: HTMLCanvasElement;
  /** Layout pixels, as is `hauteur`. */
  largeur: number;
  hauteur: number;
}

export interface Miniature {
  dataUrl: string;
  largeur: number;
  hauteur: number;
  pages: number;
}

export interface DocumentPdf {
  readonly pages: number;
  /** Draws a page; a drawing of this document that is still under way fails. */
  rendrePage(numero: number, largeurCss: number): Promise<PageRendue>;
  /** Never fails: a page whose text can't be had has none. */
  textePage(numero: number): Promise<TextePage>;
  fermer(): Promise<void>;
}

const DOSSIER: string = import.meta.env.PDF_ENGINE;
const CHEMIN_MOTEUR = `${DOSSIER}pdf.min.mjs`;
const CHEMIN_WORKER = `${DOSSIER}pdf.worker.min.mjs`;
const CHEMIN_DESSIN = `${DOSSIER}pdf.renderer.min.mjs`;
/** Kept ahead of the first document: without its decoder a scan is a white page. */
const A_GARDER = [
  CHEMIN_WORKER,
  CHEMIN_MOTEUR,
  CHEMIN_DESSIN,
  `${DOSSIER}wasm/jbig2_nowasm_fallback.js`,
  `${DOSSIER}wasm/openjpeg_nowasm_fallback.js`,
];
/** The background worker serves the engine from it. */
const CACHE_MOTEUR = 'kelvo-moteur-pdf-v1';

const DELAI_OUVERTURE = 20_000;
const DELAI_MINIATURE = 15_000;
/** For opening and drawing a thumbnail, once engine and file are there. */
const DELAI_DESSIN_MINIATURE = 3000;
const DELAI_PAGE = 10_000;
/** For a page whose predecessor was given up half drawn, and may hold the worker. After that it has its whole time in a fresh one. */
const DELAI_APRES_ANNULATION = 2000;

const TAILLE_MAX_MINIATURE = 12 * 1024 * 1024;
const LARGEUR_MAX_MINIATURE = 320;
const QUALITE_JPEG = 0.72;
const DPR_MAX = 2;
const SURFACE_MAX = 2 ** 25;
/** Sides up to here are drawn by every browser. */
const COTE_SUR = 4096;

/** Of one picture, and of all on a page together. A0 at 300 dpi has 139 million. */
const PIXELS_MAX = 150_000_000;
/** Each costs up to 2 kB until its page is drawn, and a fast machine draws some 100,000 a second. */
const OPERATIONS_MAX = 500_000;

const PLAFOND_TEXTE = 5000;
const CARACTERES_MAX = 100_000;
const FRAGMENT_MAX = 1000;

const ILLISIBLE = 'fichier PDF illisible';
const INDISPONIBLE = 'moteur PDF indisponible';
const RENDU_IMPOSSIBLE = 'rendu de la page impossible';
const FERME = 'aperçu déjà fermé';

const OPTIONS = {
  useWorkerFetch: false,
  useWasm: false,
  verbosity: 0,
  cMapUrl: `${DOSSIER}cmaps/`,
  standardFontDataUrl: `${DOSSIER}standard_fonts/`,
  wasmUrl: `${DOSSIER}wasm/`,
  canvasMaxAreaInBytes: 4 * SURFACE_MAX,
  maxImageSize: PIXELS_MAX,
};

// ---- The engine and its workers

let moteur: Promise<Moteur> | null = null;
let echecs = 0;

/** One load for the whole page; after a failure the next call tries again. */
function chargerMoteur(): Promise<Moteur> {
  // A browser may remember the failure of an address for as long as the page lives
  const chemin = echecs ? `${CHEMIN_MOTEUR}?${echecs}` : CHEMIN_MOTEUR;
  moteur ??= (import(/* @vite-ignore */ chemin) as Promise<Moteur>).catch(erreur => {
    moteur = null;
    echecs++;
    throw erreur;
  });
  return moteur;
}

interface Equipe {
  lecture: Worker;
  dessin: Worker;
  /** Fails when one of them can't be had. */
  prete: Promise<void>;
}

function nouvelleEquipe(): Equipe {
  const lecture = new Worker(CHEMIN_WORKER, { type: 'module' });
  const dessin = new Worker(CHEMIN_DESSIN, { type: 'module' });
  const prete = new Promise<void>((resolve, reject) => {
    lecture.addEventListener('message', () => resolve(), { once: true });
    for (const worker of [lecture, dessin])
      worker.addEventListener('error', event => {
        event.preventDefault();
        reject(new Error(`worker failed: ${event.message ?? ''}`));
      });
  });
  prete.catch(() => {});
  return { lecture, dessin, prete };
}

let reserve: Equipe | null = null;
/** Documents that are open now. */
let ouvertes = 0;

/** Has two workers ready for the next document, which saves it most of its way to the first page. */
function preparerEquipe(): void {
  if (reserve) return;
  const equipe = nouvelleEquipe();
  reserve = equipe;
  equipe.prete.catch(() => {
    if (reserve === equipe) reserve = null;
  });
}

function prendreEquipe(): Equipe {
  const equipe = reserve ?? nouvelleEquipe();
  reserve = null;
  return equipe;
}

// ---- Time limits

/** The operation's result, or a failure when it is late. It is not stopped, and nobody hears of its own late failure. */
function avecDelai<T>(operation: Promise<T>, delaiMs: number, code: ErreurPdf['code'], message: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const minuteur = setTimeout(() => reject(erreurCode(code, message)), Math.max(0, delaiMs));
    operation.then(resolve, reject).finally(() => clearTimeout(minuteur));
  });
}

/** What is left of some time, from now on. */
function compteur(delaiMs: number): () => number {
  const fin = performance.now() + delaiMs;
  return () => Math.max(0, fin - performance.now());
}

/** Thrown at those who did nothing wrong: they ask again, and the file is opened anew. */
class Recommencer extends Error {}

const pageVisible = (): Promise<void> =>
  new Promise(resolve => {
    const regarder = () => {
      if (document.hidden) return;
      document.removeEventListener('visibilitychange', regarder);
      resolve();
    };
    document.addEventListener('visibilitychange', regarder);
    regarder();
  });

// ---- A document in its workers

class Seance {
  document!: PDFDocumentProxy;
  /** The page drawn last; the engine keeps its pictures until it is told to let go. */
  page: PDFPageProxy | null = null;
  /** A drawing was given up, and none has succeeded since. */
  annulee = false;
  /** What the page being drawn has taken so far. */
  #operations = 0;
  #pixels = 0;
  finie = false;
  /** Fails when a worker can't be had. */
  readonly prete: Promise<void>;
  readonly #moteur: Moteur;
  readonly #equipe: Equipe;
  readonly #tache: ReturnType<Moteur['getDocument']>;
  #abandonner!: (raison: Error) => void;
  readonly #fin = new Promise<never>((_, reject) => {
    this.#abandonner = reject;
  });

  constructor(moteur: Moteur, equipe: Equipe, data: Uint8Array) {
    this.#moteur = moteur;
    this.#equipe = equipe;
    ouvertes++;
    this.#fin.catch(() => {});
    this.prete = this.reponse(equipe.prete);
    equipe.lecture.addEventListener('message', event => this.#peser(event.data));
    moteur.GlobalWorkerOptions.rendererPorts = [equipe.dessin];
    this.#tache = moteur.getDocument({
      ...OPTIONS,
      data,
      worker: new moteur.PDFWorker({ port: equipe.lecture as any, verbosity: OPTIONS.verbosity }),
    });
  }

  /** Looks at what comes from the reading worker: it would go on until the page's own memory is full. */
  #peser({ chunk, action, data }: MessageDuMoteur): void {
    this.#operations += chunk?.fnArray?.length ?? 0;
    const image = action === 'obj' && data?.[2] === 'Image' ? data[3] : null;
    if (image) this.#pixels += image.width * image.height || 0;
    if (this.#operations > OPERATIONS_MAX || this.#pixels > PIXELS_MAX) this.finir(new Error('page too heavy'));
  }

  async ouvrir(): Promise<void> {
    this.document = await this.reponse(this.#tache.promise);
  }

  /** What the engine answers; an ended worker never does. */
  reponse<T>(attendue: Promise<T>): Promise<T> {
    return Promise.race([attendue, this.#fin]);
  }

  /**
   * Does some work within a time limit. What is late ends the workers: nothing else stops them. With `excuse` it may be late because
   * of what came before it.
   */
  async aTemps<T>(travail: () => Promise<T>, delaiMs: number, excuse = false): Promise<T> {
    let cachee = document.hidden;
    const noter = () => {
      cachee = true;
    };
    document.addEventListener('visibilitychange', noter);
    let enRetard = false;
    const minuteur = setTimeout(() => {
      enRetard = true;
      this.finir(new Recommencer());
    }, delaiMs);
    try {
      return await this.reponse(travail());
    } catch (erreur) {
      if (!enRetard) throw erreur;
      // Pages are drawn in animation frames, which stand still in a hidden page: what ran out there is no failure
      if (cachee) await pageVisible();
      else if (!excuse) throw erreurCode('pdf_render', RENDU_IMPOSSIBLE);
      throw new Recommencer();
    } finally {
      clearTimeout(minuteur);
      document.removeEventListener('visibilitychange', noter);
    }
  }

  async rendre(numero: number, largeurCss: number, dpr: number, surTache?: (tache: RenderTask) => void): Promise<PageRendue> {
    const page = await this.document.getPage(numero);
    if (this.page !== page) this.page?.cleanup();
    this.page = page;
    this.#operations = 0;
    this.#pixels = 0;
    const { width, height } = page.getViewport({ scale: 1 });
    if (!(width > 0 && height > 0)) throw erreurCode('pdf_render', 'page de dimensions nulles');
    const largeur = Number.isFinite(largeurCss) && largeurCss > 0 ? largeurCss : width;
    const hauteur = Math.max(1, arrondi2((largeur * height) / width));
    const { canvas, resolution } = nouvelleSurface(largeur, hauteur, dpr);
    const tache = page.render({
      canvas,
      viewport: page.getViewport({ scale: largeur / width }),
      transform: [resolution, 0, 0, resolution, 0, 0],
      background: '#ffffff',
    });
    tache.promise.catch(() => {});
    tache.onContinue = (continuer: () => void) => {
      // Without its worker the engine would draw on the page's own thread
      if (tache.isWorkerRendering) continuer();
      else this.finir(new Error('worker failed'));
    };
    surTache?.(tache);
    await tache.promise;
    return { canvas, largeur, hauteur };
  }

  /** The text of a page, whose size goes into `mesures` before. */
  async texte(numero: number, mesures: TextePage): Promise<FragmentTexte[]> {
    const page = await this.document.getPage(numero);
    const vue = page.getViewport({ scale: 1 });
    mesures.largeurVue = arrondi2(vue.width);
    mesures.hauteurVue = arrondi2(vue.height);
    const items: FragmentTexte[] = [];
    const flux: ReadableStreamDefaultReader<{ items: object[] }> = page.streamTextContent().getReader();
    let caracteres = 0;
    while (items.length < PLAFOND_TEXTE && caracteres < CARACTERES_MAX) {
      const { value, done } = await flux.read();
      if (done) break;
      for (const item of value.items as { str?: string; transform?: number[]; width: number }[]) {
        if (!item.str || !Array.isArray(item.transform)) continue;
        const texte = item.str.slice(0, Math.min(FRAGMENT_MAX, CARACTERES_MAX - caracteres));
        const [, , c, d, e, f] = this.#moteur.Util.transform(vue.transform, item.transform) as number[];
        const hauteur = Math.hypot(c!, d!);
        items.push({
          texte,
          gauche: arrondi2(e!),
          haut: arrondi2(f! - hauteur),
          largeur: arrondi2(item.width * vue.scale),
          hauteur: arrondi2(hauteur),
        });
        caracteres += texte.length;
        if (items.length >= PLAFOND_TEXTE || caracteres >= CARACTERES_MAX) break;
      }
    }
    flux.cancel(new Error('assez')).catch(() => {});
    return items;
  }

  /** Ends both workers; the engine's own way waits for ever for a busy one. */
  finir(raison: Error): void {
    if (this.finie) return;
    this.finie = true;
    ouvertes--;
    this.#equipe.lecture.terminate();
    this.#equipe.dessin.terminate();
    for (const police of [...document.fonts])
      if (police.family.replaceAll('"', '').startsWith(`g_${this.#tache.docId}_`)) document.fonts.delete(police);
    this.#abandonner(raison);
    if (this.document) preparerEquipe();
  }
}

/** A white surface that the browser can really draw on, coarser than asked where it must be. */
function nouvelleSurface(largeur: number, hauteur: number, dpr: number): { canvas: HTMLCanvasElement; resolution: number } {
  let resolution = Math.min(dpr, Math.sqrt(SURFACE_MAX / (largeur * hauteur)));
  for (;;) {
    const canvas = el('canvas');
    canvas.width = Math.max(1, Math.round(largeur * resolution));
    canvas.height = Math.max(1, Math.round(hauteur * resolution));
    canvas.style.width = `${largeur}px`;
    canvas.style.height = `${hauteur}px`;
    const contexte = canvas.getContext('2d', { alpha: false });
    if (!contexte) throw erreurCode('pdf_render', 'contexte 2D indisponible');
    contexte.fillStyle = '#ffffff';
    contexte.fillRect(0, 0, canvas.width, canvas.height);
    const cote = Math.max(canvas.width, canvas.height);
    if (cote <= COTE_SUR || contexte.getImageData(0, 0, 1, 1).data[0] === 255) return { canvas, resolution };
    resolution /= 2;
  }
}

function facteurResolution(): number {
  const dpr = window.devicePixelRatio;
  return Number.isFinite(dpr) && dpr > 0 ? Math.min(dpr, DPR_MAX) : 1;
}

async function lireOctets(blob: Blob): Promise<Uint8Array> {
  if (typeof blob?.arrayBuffer !== 'function') throw erreurCode('pdf_invalide', ILLISIBLE);
  const octets = await blob.arrayBuffer().catch(erreur => {
    throw erreurAvecCode(erreur, 'pdf_invalide', ILLISIBLE);
  });
  if (!octets.byteLength) throw erreurCode('pdf_invalide', 'fichier PDF vide');
  return new Uint8Array(octets);
}

/** Puts a file into two workers that are there. */
async function demarrer(octets: Uint8Array, reste: () => number): Promise<Seance> {
  let seance: Seance | null = null;
  try {
    const charge = await avecDelai(chargerMoteur(), reste(), 'pdf_indisponible', INDISPONIBLE);
    seance = new Seance(charge, prendreEquipe(), octets);
    await avecDelai(seance.prete, reste(), 'pdf_indisponible', INDISPONIBLE);
    return seance;
  } catch (erreur) {
    seance?.finir(new Error(INDISPONIBLE));
    throw erreurAvecCode(erreur, 'pdf_indisponible', INDISPONIBLE);
  }
}

async function ouvrirSeance(blob: Blob): Promise<Seance> {
  const octets = await lireOctets(blob);
  const reste = compteur(DELAI_OUVERTURE);
  const seance = await demarrer(octets, reste);
  try {
    await avecDelai(seance.ouvrir(), reste(), 'pdf_invalide', ILLISIBLE);
    return seance;
  } catch (erreur) {
    seance.finir(new Error(ILLISIBLE));
    if (estErreurMoteurPdf(erreur)) throw erreurAvecCode(erreur, 'pdf_indisponible', INDISPONIBLE);
    throw erreurAvecCode(erreur, 'pdf_invalide', ILLISIBLE);
  }
}

// ---- What the windows use

/** Opens a PDF. Fails with an `ErreurPdf`. */
export async function ouvrirPdf(blob: Blob): Promise<DocumentPdf> {
  return new Poignee(blob, await ouvrirSeance(blob));
}

class Poignee implements DocumentPdf {
  readonly pages: number;
  readonly #blob: Blob;
  #seance: Seance;
  #reouverture: Promise<Seance> | null = null;
  #ferme = false;
  #tache: RenderTask | null = null;
  /** Counts the drawings asked for: only the last one is of use. */
  #dessins = 0;
  readonly #textes = new Map<number, TextePage>();

  constructor(blob: Blob, seance: Seance) {
    this.pages = seance.document.numPages;
    this.#blob = blob;
    this.#seance = seance;
  }

  async #rouvrir(): Promise<Seance> {
    try {
      this.#seance = await ouvrirSeance(this.#blob);
      if (this.#ferme) this.#seance.finir(new Error(FERME));
      return this.#seance;
    } finally {
      this.#reouverture = null;
    }
  }

  /** Asks the document, which is opened anew when its workers had to be ended. */
  async #demander<T>(travail: (seance: Seance) => Promise<T>): Promise<T> {
    for (;;) {
      if (this.#seance.finie && !this.#ferme) this.#reouverture ??= this.#rouvrir();
      const seance = (await this.#reouverture) ?? this.#seance;
      if (this.#ferme) throw erreurCode('pdf_render', FERME);
      try {
        return await travail(seance);
      } catch (erreur) {
        if (!(erreur instanceof Recommencer)) throw erreur;
      }
    }
  }

  async rendrePage(numero: number, largeurCss: number): Promise<PageRendue> {
    if (this.#ferme) throw erreurCode('pdf_render', FERME);
    this.#annuler();
    const dessin = ++this.#dessins;
    const suivre = (tache: RenderTask) => {
      if (dessin === this.#dessins) this.#tache = tache;
      else tache.cancel();
    };
    try {
      return await this.#demander(async seance => {
        if (dessin !== this.#dessins) throw new Error('Rendering cancelled');
        const page = pageBornee(numero, this.pages);
        const presse = seance.annulee;
        const rendue = await seance.aTemps(
          () => seance.rendre(page, largeurCss, facteurResolution(), suivre),
          presse ? DELAI_APRES_ANNULATION : DELAI_PAGE,
          presse,
        );
        seance.annulee = false;
        if (page < this.pages) seance.document.getPage(page + 1).catch(() => {}); // most turn to it next
        return rendue;
      });
    } catch (erreur) {
      throw erreurAvecCode(erreur, 'pdf_render', RENDU_IMPOSSIBLE);
    } finally {
      if (dessin === this.#dessins) this.#tache = null;
    }
  }

  #annuler(): void {
    if (!this.#tache) return;
    this.#tache.cancel();
    this.#tache = null;
    this.#seance.annulee = true;
  }

  async textePage(numero: number): Promise<TextePage> {
    const vide: TextePage = { largeurVue: 0, hauteurVue: 0, items: [] };
    if (this.#ferme) return vide;
    const page = pageBornee(numero, this.pages);
    const connu = this.#textes.get(page);
    if (connu) return connu;
    try {
      const items = await this.#demander(seance => seance.aTemps(() => seance.texte(page, vide), DELAI_PAGE));
      const texte = { ...vide, items };
      this.#textes.set(page, texte);
      return texte;
    } catch {
      return vide;
    }
  }

  async fermer(): Promise<void> {
    if (this.#ferme) return;
    this.#ferme = true;
    this.#textes.clear();
    this.#annuler();
    this.#seance.finir(new Error(FERME));
  }
}

/**
 * The first page as a small picture: null when the file gives none, undefined when the engine can't be had, so that another time it
 * may. Never fails.
 */
export async function miniaturePdf(blob: Blob, largeurCss = 200): Promise<Miniature | null | undefined> {
  if (typeof blob?.arrayBuffer !== 'function' || blob.size > TAILLE_MAX_MINIATURE) return null;
  const largeur = Number.isFinite(largeurCss) ? Math.min(Math.max(Math.round(largeurCss), 1), LARGEUR_MAX_MINIATURE) : 200;
  for (;;) {
    let seance: Seance | null = null;
    try {
      const reste = compteur(DELAI_MINIATURE);
      const octets = await avecDelai(lireOctets(blob), reste(), 'pdf_render', 'miniature impossible');
      const ouverte = await demarrer(octets, reste);
      seance = ouverte;
      const { canvas, hauteur } = await ouverte.aTemps(async () => {
        await ouverte.ouvrir();
        return ouverte.rendre(1, largeur, 1);
      }, DELAI_DESSIN_MINIATURE);
      const dataUrl = canvas.toDataURL('image/jpeg', QUALITE_JPEG);
      if (!dataUrl.startsWith('data:image/jpeg') || dataUrl.length < 64) return null;
      return { dataUrl, largeur, hauteur, pages: ouverte.document.numPages };
    } catch (erreur) {
      if (erreur instanceof Recommencer) continue;
      return (erreur as Partial<ErreurPdf>).code === 'pdf_indisponible' ? undefined : null;
    } finally {
      seance?.finir(new Error(FERME));
    }
  }
}

/** Fetches the engine ahead of the first document, also for later without a network. Never fails. */
export async function prechargerMoteurPdf(): Promise<boolean> {
  const reste = compteur(DELAI_OUVERTURE);
  try {
    await avecDelai(chargerMoteur(), reste(), 'pdf_indisponible', INDISPONIBLE);
    const worker = await avecDelai(
      fetch(CHEMIN_WORKER, { cache: 'no-cache' }),
      reste(),
      'pdf_indisponible',
      'worker PDF indisponible',
    );
    if (!estFichier(worker)) return false;
    if (!ouvertes) preparerEquipe(); // else it would slow down the document that is being opened; its end does it
    await avecDelai(garderMoteur(worker), reste(), 'pdf_indisponible', INDISPONIBLE).catch(() => {});
    return true;
  } catch {
    return false;
  }
}

/** A proxy's notice is no file: kept in the place of one, it would end all reading for good. */
const estFichier = ({ ok, headers }: Response): boolean => ok && !headers.get('content-type')?.includes('text/html');

async function garderMoteur(worker: Response): Promise<void> {
  const cache = await caches.open(CACHE_MOTEUR);
  for (const ancienne of await cache.keys())
    if (!new URL(ancienne.url).pathname.startsWith(DOSSIER)) await cache.delete(ancienne);
  const garder = async (chemin: string) => {
    if (await cache.match(chemin, { ignoreSearch: true })) return;
    const reponse = chemin === CHEMIN_WORKER ? worker : await fetch(chemin, { cache: 'no-cache' });
    if (estFichier(reponse)) await cache.put(chemin, reponse);
  };
  await Promise.all(A_GARDER.map(garder));
}
