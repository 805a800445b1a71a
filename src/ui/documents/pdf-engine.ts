/**
 * The only way to what a PDF holds. Each document has two workers of its own, one that reads it and one that draws it: the worst file
 * costs no more than these two, and both are ended when it takes too long.
 */
import type { RenderTask } from 'pdfjs-dist';
import { type ErreurPdf, erreurAvecCode, erreurCode, pageBornee, type TextePage } from '../../core/documents/apercu-pdf.ts';
import {
  lireOctets,
  openSession,
  RENDU_IMPOSSIBLE,
  type RenderedPage,
  type Session,
  startSession,
  TryAgain,
} from './pdf-session.ts';
import { avecDelai, countdown } from './pdf-workers.ts';

export { prechargerMoteurPdf } from './pdf-workers.ts';

export interface Thumbnail {
  dataUrl: string;
  largeur: number;
  hauteur: number;
  pages: number;
}

export interface DocumentPdf {
  readonly pages: number;
  /** Draws a page; a drawing of this document that is still under way fails. */
  rendrePage(numero: number, largeurCss: number): Promise<RenderedPage>;
  /** Never fails: a page whose text can't be had has none. */
  textePage(numero: number): Promise<TextePage>;
  fermer(): Promise<void>;
}

const DPR_MAX = 2;
const DELAI_MINIATURE = 15_000;
/** How long drawing may take, once engine and file are there. */
export const DELAIS = { miniature: 3000, page: 10_000 };
/** For a page whose predecessor was given up half drawn, and may hold the worker. After that it has its whole time in a fresh one. */
const DELAI_APRES_ANNULATION = 2000;

const TAILLE_MAX_MINIATURE = 12 * 1024 * 1024;
const LARGEUR_MAX_MINIATURE = 320;
const QUALITE_JPEG = 0.72;

const FERME = 'aperçu déjà fermé';

/** Opens a PDF. Fails with an `ErreurPdf`. */
export async function ouvrirPdf(blob: Blob): Promise<DocumentPdf> {
  return new OpenDocument(blob, await openSession(blob));
}

class OpenDocument implements DocumentPdf {
  readonly pages: number;
  readonly #blob: Blob;
  #session: Session;
  #reopening: Promise<Session> | null = null;
  #ferme = false;
  #tache: RenderTask | null = null;
  /** Counts the drawings asked for: only the last one is of use. */
  #drawings = 0;
  readonly #texts = new Map<number, TextePage>();

  constructor(blob: Blob, session: Session) {
    this.pages = session.document.numPages;
    this.#blob = blob;
    this.#session = session;
  }

  async #reopen(): Promise<Session> {
    try {
      this.#session = await openSession(this.#blob);
      if (this.#ferme) this.#session.end(new Error(FERME));
      return this.#session;
    } finally {
      this.#reopening = null;
    }
  }

  /** Asks the document, which is opened anew when its workers had to be ended. */
  async #ask<T>(work: (session: Session) => Promise<T>): Promise<T> {
    for (;;) {
      if (this.#session.isEnded && !this.#ferme) this.#reopening ??= this.#reopen();
      const session = (await this.#reopening) ?? this.#session;
      if (this.#ferme) throw erreurCode('pdf_render', FERME);
      try {
        return await work(session);
      } catch (erreur) {
        if (!(erreur instanceof TryAgain)) throw erreur;
      }
    }
  }

  async rendrePage(numero: number, largeurCss: number): Promise<RenderedPage> {
    if (this.#ferme) throw erreurCode('pdf_render', FERME);
    this.#cancel();
    const drawing = ++this.#drawings;
    const follow = (tache: RenderTask) => {
      if (drawing === this.#drawings) this.#tache = tache;
      else tache.cancel();
    };
    try {
      return await this.#ask(async session => {
        if (drawing !== this.#drawings) throw new Error('Rendering cancelled');
        const page = pageBornee(numero, this.pages);
        const isHurried = session.wasCancelled;
        const rendered = await session.inTime(
          () => session.rendre(page, largeurCss, facteurResolution(), follow),
          isHurried ? DELAI_APRES_ANNULATION : DELAIS.page,
          isHurried,
        );
        session.wasCancelled = false;
        if (page < this.pages) session.document.getPage(page + 1).catch(() => {}); // most turn to it next
        return rendered;
      });
    } catch (erreur) {
      throw erreurAvecCode(erreur, 'pdf_render', RENDU_IMPOSSIBLE);
    } finally {
      if (drawing === this.#drawings) this.#tache = null;
    }
  }

  #cancel(): void {
    if (!this.#tache) return;
    this.#tache.cancel();
    this.#tache = null;
    this.#session.wasCancelled = true;
  }

  async textePage(numero: number): Promise<TextePage> {
    const empty: TextePage = { largeurVue: 0, hauteurVue: 0, items: [] };
    if (this.#ferme) return empty;
    const page = pageBornee(numero, this.pages);
    const known = this.#texts.get(page);
    if (known) return known;
    try {
      const items = await this.#ask(session => session.inTime(() => session.texte(page, empty), DELAIS.page));
      const texte = { ...empty, items };
      this.#texts.set(page, texte);
      return texte;
    } catch {
      return empty;
    }
  }

  async fermer(): Promise<void> {
    if (this.#ferme) return;
    this.#ferme = true;
    this.#texts.clear();
    this.#cancel();
    this.#session.end(new Error(FERME));
  }
}

function facteurResolution(): number {
  const dpr = window.devicePixelRatio;
  return Number.isFinite(dpr) && dpr > 0 ? Math.min(dpr, DPR_MAX) : 1;
}

/**
 * The first page as a small picture: null when the file gives none, undefined when the engine can't be had, so that another time it
 * may. Never fails.
 */
export async function miniaturePdf(blob: Blob, largeurCss = 200): Promise<Thumbnail | null | undefined> {
  if (typeof blob?.arrayBuffer !== 'function' || blob.size > TAILLE_MAX_MINIATURE) return null;
  const largeur = Number.isFinite(largeurCss) ? Math.min(Math.max(Math.round(largeurCss), 1), LARGEUR_MAX_MINIATURE) : 200;
  for (;;) {
    let session: Session | null = null;
    try {
      const timeLeft = countdown(DELAI_MINIATURE);
      const octets = await avecDelai(lireOctets(blob), timeLeft(), 'pdf_render', 'miniature impossible');
      const opened = await startSession(octets, timeLeft);
      session = opened;
      const { canvas, hauteur } = await opened.inTime(async () => {
        await opened.open();
        return opened.rendre(1, largeur, 1);
      }, DELAIS.miniature);
      const dataUrl = canvas.toDataURL('image/jpeg', QUALITE_JPEG);
      if (!dataUrl.startsWith('data:image/jpeg') || dataUrl.length < 64) return null;
      return { dataUrl, largeur, hauteur, pages: opened.document.numPages };
    } catch (erreur) {
      if (erreur instanceof TryAgain) continue;
      return (erreur as Partial<ErreurPdf>).code === 'pdf_indisponible' ? undefined : null;
    } finally {
      session?.end(new Error(FERME));
    }
  }
}
