// The page that the PDF window shows: its picture, its text to mark and copy, zoom, full screen, and what stands there when it fails.
import { type FragmentTexte, pageBornee } from '../../core/documents/apercu-pdf.ts';
import { t } from '../../i18n/index.ts';
import { el } from '../kit/dom.ts';
import { rafraichirSurlignages } from './pdf-search.ts';
import type { PdfWindow } from './pdf-window.ts';

const PAGE_LARGEUR_MIN = 160;
const PAGE_LARGEUR_MAX = 2400;
export const ZOOM_MIN = 0.5;
export const ZOOM_MAX = 4;
const ZOOM_PAS = 1.25;
const TOLERANCE = 1e-9;

/** The middle of what is in view, as parts of the whole. */
export interface Centre {
  x: number;
  y: number;
}

const within = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

interface Drawing {
  conserver?: boolean | Centre;
}

/** Draws a page, and shows it once it is whole; until then the former one stays. Answers whether it is shown. */
export function afficher(pdf: PdfWindow, numero: number, drawing?: Drawing): Promise<boolean> {
  pdf.drawing = draw(pdf, numero, drawing);
  return pdf.drawing;
}

async function draw(pdf: PdfWindow, numero: number, { conserver = false }: Drawing = {}): Promise<boolean> {
  const { documentPdf } = pdf;
  if (pdf.ferme || !documentPdf) return false;
  const page = pageBornee(numero, pdf.total);
  const rendu = ++pdf.rendu;
  pdf.cible = page;
  pdf.body.ariaBusy = 'true';
  const room = Math.max(PAGE_LARGEUR_MIN, pdf.body.clientWidth);
  const largeur = within(Math.round(room * pdf.facteur), PAGE_LARGEUR_MIN, PAGE_LARGEUR_MAX);
  const rendered = await documentPdf.rendrePage(page, largeur).catch(() => null);
  if (pdf.ferme) return false;
  if (rendu !== pdf.rendu) return page === pdf.cible && pdf.drawing; // in another size, it may still be on its way
  pdf.body.ariaBusy = 'false';
  pdf.page = page;
  if (!rendered) {
    afficherErreur(pdf);
    return false;
  }
  const centre = conserver === true ? mesurerCentre(pdf) : conserver; // now: the reader may have scrolled meanwhile
  pdf.largeurRendu = rendered.largeur;
  pdf.hauteurRendu = rendered.hauteur;
  showPicture(pdf, rendered.canvas);
  if (centre) restaurerCentre(pdf, centre);
  else pdf.view.scrollTo({ left: 0, top: 0, behavior: 'instant' });
  void rafraichirSurlignages(pdf);
  void dessinerTexte(pdf, page, pdf.largeurRendu);
  return true;
}

/** Draws again what is shown or on its way: its room or its size has changed. */
export const redessiner = (pdf: PdfWindow, centre: boolean | Centre = true) =>
  afficher(pdf, pdf.cible, { conserver: pdf.cible === pdf.page && centre });

function showPicture(pdf: PdfWindow, canvas: HTMLCanvasElement): void {
  const { page, total, largeurRendu, hauteurRendu } = pdf;
  Object.assign(canvas.dataset, { page, pages: total });
  for (const layer of [pdf.highlights, pdf.text]) {
    layer.replaceChildren();
    Object.assign(layer.style, { width: `${largeurRendu}px`, height: `${hauteurRendu}px` });
  }
  const former = pdf.sheet.querySelector('canvas');
  pdf.sheet.replaceChildren(canvas, pdf.highlights, pdf.text);
  if (former) emptyPicture(former);
  pdf.loading.hidden = true;
  pdf.failure.hidden = true;
  pdf.view.hidden = false;
  // A swipe across what can't scroll that way is the browser's own way back, out of the application
  pdf.view.style.touchAction = pdf.view.scrollWidth > pdf.view.clientWidth ? '' : 'pan-y';
  pdf.tools.hidden = false;
  pdf.search.bar.hidden = !pdf.recherche.ouvert;
  pdf.fenetre.modal.classList.remove('is-erreur');
  showPosition(pdf);
}

/** Gives the memory of a page's picture back, some 10 MB, which a browser may otherwise leave for later. */
export function emptyPicture(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
  canvas.height = 0;
}

function showPosition(pdf: PdfWindow): void {
  const { page, total, counter, view } = pdf;
  const position = t('apercu.page', { n: page, total });
  pdf.pageBar.hidden = false;
  pdf.previous.disabled = page <= 1;
  pdf.next.disabled = page >= total;
  counter.value = `${page} / ${total}`;
  counter.ariaLabel = position;
  view.ariaLabel = position;
  pdf.keepFocus();
}

/** Says that nothing can be shown. Beside a page that fails the others can still be reached. */
export function afficherErreur(pdf: PdfWindow): void {
  for (const part of [pdf.loading, pdf.tools, pdf.search.bar, pdf.view, pdf.pageBar]) part.hidden = true;
  pdf.failure.hidden = false;
  pdf.fenetre.modal.classList.add('is-erreur');
  masquerBarres(pdf, false);
  if (pdf.total) showPosition(pdf);
  else pdf.keepFocus();
}

// ---- Zoom

export function changerZoom(pdf: PdfWindow, nouveau: number): void {
  const facteur = within(Math.round(nouveau * 10_000) / 10_000, ZOOM_MIN, ZOOM_MAX);
  if (facteur === pdf.facteur) return;
  pdf.facteur = facteur;
  majZoom(pdf);
  void redessiner(pdf);
}

export const zoomer = (pdf: PdfWindow, direction: 1 | -1) =>
  changerZoom(pdf, pdf.facteur * (direction > 0 ? ZOOM_PAS : 1 / ZOOM_PAS));

export const ajuster = (pdf: PdfWindow) => changerZoom(pdf, 1);

export function majZoom(pdf: PdfWindow): void {
  const { facteur, zoom, body } = pdf;
  const percentage = Math.round(facteur * 100);
  body.dataset.zoom = String(percentage);
  zoom.value.value = `${percentage} %`;
  zoom.value.ariaLabel = `${t('apercu.zoom')} ${percentage} %`;
  zoom.out.disabled = facteur <= ZOOM_MIN + TOLERANCE;
  zoom.in.disabled = facteur >= ZOOM_MAX - TOLERANCE;
  pdf.keepFocus();
}

function mesurerCentre({ view }: PdfWindow): Centre {
  return {
    x: (view.scrollLeft + view.clientWidth / 2) / Math.max(1, view.scrollWidth),
    y: (view.scrollTop + view.clientHeight / 2) / Math.max(1, view.scrollHeight),
  };
}

function restaurerCentre({ view }: PdfWindow, { x, y }: Centre): void {
  view.scrollTo({
    left: x * view.scrollWidth - view.clientWidth / 2,
    top: y * view.scrollHeight - view.clientHeight / 2,
    behavior: 'instant',
  });
}

// ---- Full screen

export function basculerPleinEcran(pdf: PdfWindow): void {
  const { tools, fullScreen, fenetre } = pdf;
  const centre = mesurerCentre(pdf);
  const focused = document.activeElement;
  pdf.pleinEcran = !pdf.pleinEcran;
  fenetre.modal.classList.toggle('apercu-plein-ecran', pdf.pleinEcran);
  if (pdf.pleinEcran) {
    const head = fenetre.modal.querySelector('.modal__head');
    if (head && !head.contains(tools)) {
      pdf.parentOutils = tools.parentElement;
      pdf.repereOutils = tools.nextElementSibling;
      head.insertBefore(tools, head.querySelector('button'));
    }
  } else {
    pdf.parentOutils?.insertBefore(tools, pdf.repereOutils);
    pdf.parentOutils = pdf.repereOutils = null;
  }
  if (focused instanceof HTMLElement && tools.contains(focused)) focused.focus({ preventScroll: true }); // lost on the way
  masquerBarres(pdf, false);
  fullScreen.title = t(pdf.pleinEcran ? 'apercu.quitterPleinEcran' : 'apercu.pleinEcran');
  fullScreen.ariaLabel = fullScreen.title;
  fullScreen.classList.toggle('is-actif', pdf.pleinEcran);
  requestAnimationFrame(() => void redessiner(pdf, centre));
}

/** Hides the bars of the full screen, or shows them again. */
export function masquerBarres(pdf: PdfWindow, outilsMasques: boolean): void {
  pdf.outilsMasques = outilsMasques;
  pdf.fenetre.modal.classList.toggle('apercu-outils-masques', outilsMasques);
  pdf.keepFocus();
}

// ---- Text

/** Lays the page's text over its picture, unseen, so that it can be marked and copied. */
async function dessinerTexte(pdf: PdfWindow, numero: number, largeurCss: number): Promise<void> {
  const dessin = ++pdf.dessinTexte;
  pdf.text.replaceChildren();
  const donnees = await pdf.documentPdf?.textePage(numero);
  if (pdf.ferme || dessin !== pdf.dessinTexte || !donnees?.items.length) return;
  const scale = donnees.largeurVue > 0 ? largeurCss / donnees.largeurVue : 1;
  pdf.text.replaceChildren(...donnees.items.map(item => run(item, scale)));
}

/** The size at which texts are measured: they grow with it in proportion. */
const MEASURED = 20;
let ruler: CanvasRenderingContext2D | null = null;

/** How wide the layer's own font makes a text of one pixel's height. */
function widthOf(texte: string): number {
  if (!ruler) {
    ruler = el('canvas').getContext('2d');
    if (ruler) ruler.font = `${MEASURED}px sans-serif`;
  }
  return (ruler?.measureText(texte).width ?? 0) / MEASURED;
}

/** One text of the page, as wide as the letters that are seen: otherwise one copies others than one marks. */
function run({ texte, gauche, haut, largeur, hauteur }: FragmentTexte, scale: number): HTMLElement {
  const size = hauteur * scale;
  const width = widthOf(texte) * size;
  const span = el('span', { dir: 'auto', text: texte.endsWith(' ') ? texte : `${texte} ` });
  span.style.cssText = `left:${gauche * scale}px;top:${haut * scale}px;width:${width}px;font-size:${size}px`;
  if (width > 0 && largeur > 0) span.style.transform = `scaleX(${(largeur * scale) / width})`;
  return span;
}
