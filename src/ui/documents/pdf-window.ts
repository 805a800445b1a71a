// The window in which a received PDF is read, one page at a time.
import { nativeDisponible } from '../../core/native/native.ts';
import { t } from '../../i18n/index.ts';
import { appendAll, debounce, el, endOf, icon, isOnTop, type ModalHandle, openModal } from '../kit/dom.ts';
import { documentActions, openElsewhere } from './foot.ts';
import { selectsItself } from './long-text.ts';
import { type DocumentPdf, ouvrirPdf } from './pdf-engine.ts';
import { listenForGestures, type SingleTouch, surTouche, type WheelRun } from './pdf-gestures.ts';
import {
  afficher,
  afficherErreur,
  ajuster,
  basculerPleinEcran,
  type Centre,
  emptyPicture,
  majZoom,
  redessiner,
  zoomer,
} from './pdf-page.ts';
import { basculerRecherche, nouvelleRecherche, type PageTexte, searchBar } from './pdf-search.ts';
import { prechargerApercuDocument } from './thumbnails.ts';

/** The size of the window has settled. */
const RESIZED = 150;
/** A closed window has glided away. */
const GONE = 1000;
/** More of a name tells nobody more. */
const NAME_SHOWN = 500;

/** One open window: what it shows, and its parts on the page. An answer that comes late is known by the number it was asked with. */
export class PdfWindow {
  documentPdf: DocumentPdf | null = null;
  page = 1;
  total = 0;
  /** The page asked for last: `page` follows once it is drawn. */
  cible = 1;
  /** 1: as wide as the window. */
  facteur = 1;
  largeurRendu = 0;
  hauteurRendu = 0;
  rendu = 0;
  /** The drawing asked for last: whether it is shown. */
  drawing = Promise.resolve(false);
  dessinTexte = 0;
  pleinEcran = false;
  parentOutils: Element | null = null;
  repereOutils: Element | null = null;
  outilsMasques = false;
  ferme = false;
  nettoye = false;
  fenetre!: ModalHandle;

  readonly recherche = nouvelleRecherche();
  dessin = 0;
  readonly cacheTextes = new Map<number, PageTexte>();

  dernierDefilementPage = 0;
  pincement: { distance: number; facteur: number } | null = null;
  dernierPincement = 0;
  toucheSimple: SingleTouch | null = null;
  wheelRun: WheelRun | null = null;

  readonly loading = el(
    'div',
    { className: 'apercu-pdf__attente', role: 'status' },
    el('span', { className: 'spinner' }),
    el('span', { text: t('apercu.chargement') }),
  );
  readonly failure = el('div', { className: 'apercu-pdf__erreur empty', hidden: true });
  readonly zoom = {
    out: tool('zoom-moins', '−', t('apercu.zoomMoins'), () => zoomer(this, -1)),
    value: el('output', { className: 'apercu-pdf__zoom' }),
    in: tool('zoom-plus', '+', t('apercu.zoomPlus'), () => zoomer(this, 1)),
  };
  readonly fullScreen = tool('plein-ecran', icon('fullscreen'), t('apercu.pleinEcran'), () => basculerPleinEcran(this));
  readonly tools = el(
    'div',
    { className: 'apercu-pdf__outils', hidden: true },
    this.zoom.out,
    this.zoom.value,
    this.zoom.in,
    tool('zoom-ajuster', icon('refresh'), t('apercu.ajuster'), () => ajuster(this)),
    tool('recherche', icon('search'), t('apercu.recherche'), () => basculerRecherche(this)),
    this.fullScreen,
  );
  readonly search = searchBar(this);
  readonly highlights = el('div', { className: 'apercu-pdf__surlignages', 'aria-hidden': 'true' });
  readonly text = el('div', { className: 'apercu-pdf__texte' });
  readonly sheet = el('div', { className: 'apercu-pdf__page' });
  /** The only part that scrolls. It can take the focus: arrows and Space scroll it then. */
  readonly view = el('div', { className: 'apercu-pdf__vue', role: 'region', tabIndex: 0, hidden: true }, this.sheet);
  readonly previous = tool('page-precedente', icon('back'), t('apercu.precedente'), () => this.afficher(this.cible - 1));
  readonly counter = el('output', { className: 'apercu-pdf__position' });
  readonly next = tool('page-suivante', icon('chevron-right'), t('apercu.suivante'), () => this.afficher(this.cible + 1));
  readonly pageBar = el('div', { className: 'apercu-pdf__pages', hidden: true }, this.previous, this.counter, this.next);
  readonly body = el(
    'div',
    { className: 'apercu-pdf', role: 'group', 'aria-label': t('apercu.vignette') },
    this.loading,
    this.failure,
    this.tools,
    this.search.bar,
    this.view,
    this.pageBar,
  );

  /** Draws a page and shows it; answers whether it is shown. */
  afficher(numero: number, options?: { conserver?: boolean | Centre }): Promise<boolean> {
    return afficher(this, numero, options);
  }

  /** What was hidden or disabled under the focus hands it on: from nowhere Escape would not be heard. */
  keepFocus(): void {
    const { modal } = this.fenetre;
    const focused = document.activeElement;
    const isFree =
      !focused || focused === document.body || focused === modal || focused.matches(':disabled') || !focused.checkVisibility();
    if (isFree && isOnTop(modal)) (this.view.hidden ? modal : this.view).focus({ preventScroll: true });
  }
}

function tool(name: string, face: Node | string, title: string, run: () => unknown): HTMLButtonElement {
  return el(
    'button',
    { type: 'button', className: 'icon-btn', title, 'aria-label': title, dataset: { action: name }, on: { click: run } },
    face,
  );
}

/** Opens the window at once; the first page follows. */
export function ouvrirFenetrePdf({
  blob,
  nom,
  titre,
  mime,
}: {
  blob: Blob;
  nom: string;
  titre: string;
  mime: string;
}): ModalHandle {
  void prechargerApercuDocument();
  const pdf = new PdfWindow();
  const actions = documentActions(blob, { copy: nom || 'document.pdf', open: titre }, mime);
  if (!nativeDisponible()) actions[1]!.className = 'apercu-pdf__externe-pied--repli';
  appendAll(
    pdf.failure,
    icon('file'),
    el('p', { text: t('apercu.erreur') }),
    el('button', {
      type: 'button',
      className: 'btn',
      text: t('apercu.externe'),
      on: { click: () => openElsewhere(blob, titre, mime) },
    }),
  );
  listenForGestures(pdf);
  selectsItself(pdf.view);
  const listeners = new AbortController();
  const { signal } = listeners;
  pdf.fenetre = openModal({
    title: titre.slice(0, endOf(titre, NAME_SHOWN)),
    body: pdf.body,
    actions,
    wide: true,
    className: 'apercu-document',
    onClose: () => {
      listeners.abort();
      nettoyer(pdf);
    },
  });
  pdf.fenetre.modal.querySelector('h2')!.dir = 'auto';
  majZoom(pdf);
  window.addEventListener('keydown', event => surTouche(pdf, event), { capture: true, signal });
  window.addEventListener(
    'resize',
    debounce(() => redessiner(pdf), RESIZED),
    { signal },
  );
  void ouvrir(pdf, blob);
  return pdf.fenetre;
}

async function ouvrir(pdf: PdfWindow, blob: Blob): Promise<void> {
  const documentPdf = await ouvrirPdf(blob).catch(() => null); // whatever is wrong with it, the window says the same
  const total = Math.trunc(documentPdf?.pages ?? 0);
  if (pdf.ferme || !(total >= 1)) {
    void documentPdf?.fermer();
    if (!pdf.ferme) afficherErreur(pdf);
    return;
  }
  pdf.documentPdf = documentPdf;
  pdf.total = total;
  pdf.body.dataset.pages = String(total);
  await afficher(pdf, 1);
}

function nettoyer(pdf: PdfWindow): void {
  if (pdf.nettoye) return;
  pdf.nettoye = true;
  pdf.ferme = true;
  pdf.recherche.jeton++;
  clearTimeout(pdf.recherche.attente);
  void pdf.documentPdf?.fermer();
  pdf.documentPdf = null;
  const picture = pdf.sheet.querySelector('canvas');
  if (picture) setTimeout(emptyPicture, GONE, picture);
}
