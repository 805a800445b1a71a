// The search of the PDF window: finds a word on every page, marks it there, and goes from one place to the next.
import { type FragmentTexte, type TextePage, trouverOccurrences } from '../../core/documents/apercu-pdf.ts';
import { t } from '../../i18n/index.ts';
import { button, el, icon } from '../kit/dom.ts';
import type { PdfWindow } from './pdf-window.ts';

const RECHERCHE_MIN = 2;
const RECHERCHE_DELAI = 300;
/** A page that repeats one letter has tens of thousands of places: nobody goes through them, and the device has to hold them. */
const RESULTATS_MAX = 100_000;
/** Marks drawn on one page; the active one always is. */
const SURLIGNES_MAX = 1000;
/** How long the search may hold the page before it lets input and drawing through. */
const STRETCH = 12;

export interface Morceau {
  item: FragmentTexte;
  /** Where the item's text begins in the page's. */
  decalage: number;
  longueur: number;
}

export interface PageTexte {
  texte: string;
  morceaux: Morceau[];
  largeurVue: number;
  hauteurVue: number;
}

/** In page units at scale 1, from the top left corner. */
export interface Rectangle {
  gauche: number;
  haut: number;
  largeur: number;
  hauteur: number;
}

export interface Resultat {
  page: number;
  /** Where it stands in the page's text. */
  debut: number;
  fin: number;
  rectangles: Rectangle[];
}

export interface Recherche {
  ouvert: boolean;
  requete: string;
  jeton: number;
  resultats: Resultat[];
  actif: number;
  /** The person has moved between the results since the last search. */
  ancre: boolean;
  /** Waits for the end of typing. */
  attente?: ReturnType<typeof setTimeout>;
}

export const nouvelleRecherche = (): Recherche => ({
  ouvert: false,
  requete: '',
  jeton: 0,
  resultats: [],
  actif: -1,
  ancre: false,
});

/** Joins the texts of a page by spaces, and keeps where each of them begins. */
export function preparerPageTexte(donnees: Partial<TextePage> | null | undefined): PageTexte {
  const morceaux: Morceau[] = [];
  let decalage = 0;
  for (const item of Array.isArray(donnees?.items) ? donnees.items : []) {
    if (typeof item?.texte !== 'string' || !item.texte) continue;
    if (morceaux.length) decalage++;
    morceaux.push({ item, decalage, longueur: item.texte.length });
    decalage += item.texte.length;
  }
  return {
    texte: morceaux.map(({ item }) => item.texte).join(' '),
    morceaux,
    largeurVue: Number(donnees?.largeurVue) || 0,
    hauteurVue: Number(donnees?.hauteurVue) || 0,
  };
}

/** Where a match stands on its page: one rectangle for each text that it touches, all letters of a text being equally wide. */
export function rectanglesOccurrence({ morceaux }: PageTexte, { debut, fin }: { debut: number; fin: number }): Rectangle[] {
  const rectangles: Rectangle[] = [];
  for (let at = firstFrom(morceaux, debut); at < morceaux.length && morceaux[at]!.decalage < fin; at++) {
    const { item, decalage, longueur } = morceaux[at]!;
    const start = (Math.max(debut, decalage) - decalage) / longueur;
    const end = (Math.min(fin, decalage + longueur) - decalage) / longueur;
    const largeur = item.largeur * (end - start);
    if (largeur > 0) {
      rectangles.push({ gauche: item.gauche + item.largeur * start, haut: item.haut, largeur, hauteur: item.hauteur });
    }
  }
  return rectangles;
}

/** The first text that does not end before a place. */
function firstFrom(morceaux: Morceau[], place: number): number {
  let low = 0;
  let high = morceaux.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    const { decalage, longueur } = morceaux[middle]!;
    if (decalage + longueur <= place) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The search bar, and its parts that change. */
export function searchBar(pdf: PdfWindow) {
  const field = el('input', {
    type: 'search',
    className: 'search-bar__input',
    placeholder: t('apercu.recherchePlaceholder'),
    'aria-label': t('apercu.recherche'),
    autocomplete: 'off',
    enterKeyHint: 'search',
    dir: 'auto',
    on: { input: () => onInput(pdf), keydown: (event: KeyboardEvent) => onKey(pdf, event) },
  });
  const counter = el('output', { className: 'apercu-pdf__resultats' });
  const action = (name: string, image: string, title: string, run: () => unknown) => {
    const control = button(image, title, run, 'icon-btn icon-btn--small');
    control.dataset.action = name;
    return control;
  };
  const bar = el(
    'div',
    { className: 'search-bar apercu-pdf__recherche', role: 'search', hidden: true },
    icon('search'),
    field,
    counter,
    action('resultat-precedent', 'back', t('apercu.resultatPrecedent'), () => naviguerResultat(pdf, -1)),
    action('resultat-suivant', 'chevron-right', t('apercu.resultatSuivant'), () => naviguerResultat(pdf, 1)),
    action('recherche-fermer', 'close', t('apercu.rechercheFermer'), () => fermerRecherche(pdf)),
  );
  return { bar, field, counter };
}

function onInput(pdf: PdfWindow): void {
  clearTimeout(pdf.recherche.attente);
  pdf.recherche.attente = setTimeout(() => searchTyped(pdf), RECHERCHE_DELAI);
}

function searchTyped(pdf: PdfWindow): void {
  clearTimeout(pdf.recherche.attente);
  if (pdf.ferme || !pdf.recherche.ouvert) return;
  pdf.recherche.requete = pdf.search.field.value;
  void lancerRecherche(pdf);
}

function onKey(pdf: PdfWindow, event: KeyboardEvent): void {
  if (event.isComposing || event.defaultPrevented) return;
  if (event.key === 'Escape') fermerRecherche(pdf);
  else if (event.key !== 'Enter') return;
  else if (pdf.search.field.value !== pdf.recherche.requete) searchTyped(pdf);
  else naviguerResultat(pdf, event.shiftKey ? -1 : 1);
  event.preventDefault();
}

/** The text of a page, kept for the life of the window; null when it cannot be had. */
export async function texteDePage(pdf: PdfWindow, numero: number): Promise<PageTexte | null> {
  const known = pdf.cacheTextes.get(numero);
  if (known) return known;
  const donnees = await pdf.documentPdf?.textePage(numero);
  if (!donnees) return null;
  const prepared = preparerPageTexte(donnees);
  pdf.cacheTextes.set(numero, prepared);
  return prepared;
}

/** Looks for the word on all pages. A newer search, the end of the bar or of the window leaves this one without effect. */
export async function lancerRecherche(pdf: PdfWindow): Promise<void> {
  const { recherche, search } = pdf;
  const jeton = ++recherche.jeton;
  const isCurrent = () => !pdf.ferme && jeton === recherche.jeton;
  forget(pdf);
  if (!recherche.ouvert) return;
  const word = recherche.requete.trim();
  if (word.length < RECHERCHE_MIN || !pdf.documentPdf) return;

  search.counter.value = t('apercu.rechercheEnCours');
  const resultats: Resultat[] = [];
  let since = performance.now();
  try {
    let next = texteDePage(pdf, 1);
    for (let page = 1; page <= pdf.total && resultats.length < RESULTATS_MAX; page++) {
      if (performance.now() - since > STRETCH) {
        await new Promise(resolve => setTimeout(resolve));
        since = performance.now();
      }
      if (!isCurrent()) return;
      const pageTexte = await next;
      if (page < pdf.total) next = texteDePage(pdf, page + 1); // read while this one is looked through
      if (pageTexte) resultats.push(...onPage(page, pageTexte, word, RESULTATS_MAX - resultats.length));
    }
  } catch (error) {
    console.warn('[kelvo] recherche interrompue', error);
  }
  if (!isCurrent()) return;
  recherche.resultats = resultats;
  recherche.actif = resultats.length ? 0 : -1;
  if (resultats.length) {
    showPosition(pdf);
    void rafraichirSurlignages(pdf);
  } else search.counter.value = t('apercu.aucunResultat');
}

function onPage(page: number, pageTexte: PageTexte, word: string, max: number): Resultat[] {
  const found: Resultat[] = [];
  for (const occurrence of trouverOccurrences(pageTexte.texte, word)) {
    if (found.length >= max) break;
    const rectangles = rectanglesOccurrence(pageTexte, occurrence);
    if (rectangles.length) found.push({ ...occurrence, page, rectangles });
  }
  return found;
}

/** Without this a key pressed during a search would lead to a place of the former word. */
function forget(pdf: PdfWindow): void {
  Object.assign(pdf.recherche, { resultats: [], actif: -1, ancre: false });
  pdf.search.counter.value = '';
  pdf.search.bar.classList.remove('has-results');
  pdf.dessin++;
  pdf.highlights.replaceChildren();
}

function showPosition({ recherche, search }: PdfWindow): void {
  search.counter.value = `${recherche.actif + 1} / ${recherche.resultats.length}`;
  search.bar.classList.add('has-results');
}

/** Goes to the next or the previous result. The first move goes to the one that the counter already names, if it is elsewhere. */
export function naviguerResultat(pdf: PdfWindow, direction: 1 | -1): void {
  const { recherche } = pdf;
  const count = recherche.resultats.length;
  if (!count) return;
  if (recherche.ancre || recherche.resultats[recherche.actif]?.page === pdf.page) {
    recherche.actif = (recherche.actif + direction + count) % count;
  }
  recherche.ancre = true;
  void allerAuResultat(pdf);
}

/** Shows the result that is active: if its page has to be drawn, the one that is active by then. */
async function allerAuResultat(pdf: PdfWindow): Promise<void> {
  const { recherche } = pdf;
  const resultat = recherche.resultats[recherche.actif];
  if (!resultat) return;
  showPosition(pdf);
  if (resultat.page !== pdf.cible && !(await pdf.afficher(resultat.page))) return;
  if (!recherche.ancre) return; // another search has begun
  await rafraichirSurlignages(pdf);
  defilerVersActif(pdf);
}

/** Marks the results of the page shown. */
export async function rafraichirSurlignages(pdf: PdfWindow): Promise<void> {
  const { recherche, highlights } = pdf;
  const dessin = ++pdf.dessin;
  highlights.replaceChildren();
  if (!recherche.ouvert || !recherche.resultats.length || pdf.ferme) return;
  const { page } = pdf;
  const pageTexte = await texteDePage(pdf, page);
  if (pdf.ferme || dessin !== pdf.dessin || !pageTexte || !(pageTexte.largeurVue > 0) || !(pdf.largeurRendu > 0)) return;
  const scale = pdf.largeurRendu / pageTexte.largeurVue;
  const first = recherche.resultats.findIndex(resultat => resultat.page === page);
  const marks: HTMLElement[] = [];
  for (let index = first; index >= 0 && recherche.resultats[index]?.page === page; index++) {
    const isActive = index === recherche.actif;
    if (marks.length >= SURLIGNES_MAX && !isActive) continue;
    marks.push(...recherche.resultats[index]!.rectangles.map(rectangle => mark(rectangle, scale, isActive)));
  }
  highlights.replaceChildren(...marks);
}

function mark({ gauche, haut, largeur, hauteur }: Rectangle, scale: number, isActive: boolean): HTMLElement {
  return el('div', {
    className: `apercu-pdf__surligne${isActive ? ' is-actif' : ''}`,
    style: {
      left: `${gauche * scale}px`,
      top: `${haut * scale}px`,
      width: `${largeur * scale}px`,
      height: `${hauteur * scale}px`,
    },
  });
}

/** Puts the active result into the middle of the view, at once. */
function defilerVersActif({ highlights, view }: PdfWindow): void {
  const active = highlights.querySelector('.is-actif')?.getBoundingClientRect();
  if (!active) return;
  const frame = view.getBoundingClientRect();
  view.scrollBy({
    left: active.left + active.width / 2 - (frame.left + view.clientLeft + view.clientWidth / 2),
    top: active.top + active.height / 2 - (frame.top + view.clientTop + view.clientHeight / 2),
    behavior: 'instant',
  });
}

export function ouvrirRecherche(pdf: PdfWindow): void {
  if (!pdf.documentPdf) return;
  pdf.recherche.ouvert = true;
  pdf.search.bar.hidden = false;
  pdf.search.field.focus();
  pdf.search.field.select();
}

export function fermerRecherche(pdf: PdfWindow): void {
  const { recherche, search } = pdf;
  clearTimeout(recherche.attente);
  recherche.ouvert = false;
  recherche.jeton++;
  recherche.requete = '';
  search.field.value = '';
  forget(pdf);
  search.bar.hidden = true;
  pdf.keepFocus();
}

/** Ends the search as a browser ends its own: what was found is selected, and Shift with the arrows selects more of the text. */
export function quitterRecherche(pdf: PdfWindow): void {
  const { recherche, page, text } = pdf;
  const resultat = recherche.resultats[recherche.actif];
  fermerRecherche(pdf);
  const morceaux = pdf.cacheTextes.get(page)?.morceaux;
  if (resultat?.page !== page || !morceaux) return;
  const [first, last] = [firstFrom(morceaux, resultat.debut), firstFrom(morceaux, resultat.fin - 1)];
  const [from, to] = [text.children[first]?.firstChild, text.children[last]?.firstChild];
  if (!from || !to) return; // the page's text is still being laid out
  const start = Math.max(0, resultat.debut - morceaux[first]!.decalage);
  getSelection()?.setBaseAndExtent(from, start, to, resultat.fin - morceaux[last]!.decalage);
}

export function basculerRecherche(pdf: PdfWindow): void {
  if (pdf.recherche.ouvert) fermerRecherche(pdf);
  else ouvrirRecherche(pdf);
}
