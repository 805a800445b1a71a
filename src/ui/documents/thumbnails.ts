import { el, setChildren } from '../kit/dom.ts';

/** First pages of PDF files in place of their badges, drawn when the card comes into sight and remembered as long as the page lives. */

interface Fiche {
  /** Cards of one file share it. */
  id: string;
  /** Gives nothing while the file is not on the device. */
  obtenirBlob: () => Promise<Blob | null | undefined>;
  imgClass?: string;
  largeurCss?: number;
}

const MINIATURE_LARGEUR = 200;
const MINIATURE_CACHE_MAX = 300;
const MINIATURE_CONCURRENCE = 2;
const ATTENTE_SERVICE_WORKER = 3000;

/** Null for a file that gives no picture: it is not read again at every scroll. */
const miniatures = new Map<string, string | null>();
const fichesMiniatures = new WeakMap<Element, Fiche>();
const fileMiniatures: (() => Promise<void>)[] = [];
let miniaturesEnCours = 0;
let observateurMiniatures: IntersectionObserver | null = null;

/** Puts the first page into a container that stands in the page and shows something else until then, or for good. */
export function brancherMiniaturePdf(conteneur: HTMLElement, fiche: Fiche): HTMLElement {
  if (!fiche.id) return conteneur;
  const connue = miniatures.get(fiche.id);
  if (connue !== undefined) appliquerMiniature(conteneur, fiche, connue);
  else if (!('IntersectionObserver' in globalThis)) planifierMiniature(conteneur, fiche);
  else {
    fichesMiniatures.set(conteneur, fiche);
    observateurMiniatures ??= new IntersectionObserver(surVisibilite);
    observateurMiniatures.observe(conteneur);
  }
  return conteneur;
}

function surVisibilite(vues: IntersectionObserverEntry[], observateur: IntersectionObserver): void {
  for (const { isIntersecting, target } of vues) {
    if (!isIntersecting) continue;
    observateur.unobserve(target);
    const fiche = fichesMiniatures.get(target);
    fichesMiniatures.delete(target);
    if (fiche) planifierMiniature(target as HTMLElement, fiche);
  }
}

function planifierMiniature(conteneur: HTMLElement, fiche: Fiche): void {
  fileMiniatures.push(() => chargerMiniature(conteneur, fiche));
  viderFileMiniatures();
}

function viderFileMiniatures(): void {
  while (miniaturesEnCours < MINIATURE_CONCURRENCE && fileMiniatures.length) {
    const charger = fileMiniatures.shift()!;
    miniaturesEnCours++;
    void charger().finally(() => {
      miniaturesEnCours--;
      viderFileMiniatures();
    });
  }
}

async function chargerMiniature(conteneur: HTMLElement, fiche: Fiche): Promise<void> {
  const connue = miniatures.get(fiche.id);
  if (connue !== undefined) return appliquerMiniature(conteneur, fiche, connue);
  let blob: Blob | null | undefined;
  try {
    blob = await fiche.obtenirBlob();
  } catch {
    return memoriserMiniature(fiche.id, null);
  }
  if (!blob || !conteneur.isConnected) return;
  const moteur = await import('./pdf-engine.ts').catch(() => null);
  const miniature = await moteur?.miniaturePdf(blob, fiche.largeurCss ?? MINIATURE_LARGEUR);
  if (miniature === undefined) return; // no engine: that says nothing about the file
  const dataUrl = miniature?.dataUrl ?? null;
  memoriserMiniature(fiche.id, dataUrl);
  if (conteneur.isConnected) appliquerMiniature(conteneur, fiche, dataUrl);
}

function memoriserMiniature(id: string, dataUrl: string | null): void {
  if (miniatures.size >= MINIATURE_CACHE_MAX && !miniatures.has(id)) miniatures.delete(miniatures.keys().next().value!);
  miniatures.set(id, dataUrl);
}

function appliquerMiniature(conteneur: HTMLElement, { imgClass = '' }: Fiche, dataUrl: string | null): void {
  if (dataUrl) setChildren(conteneur, el('img', { className: imgClass, src: dataUrl, alt: '' }));
}

/** Fetches the PDF engine ahead of use, if it can through the background worker, which keeps it. Never fails. */
export async function prechargerApercuDocument(): Promise<boolean> {
  const attente = new Promise(resolve => setTimeout(resolve, ATTENTE_SERVICE_WORKER));
  if (navigator.serviceWorker) await Promise.race([navigator.serviceWorker.ready, attente]);
  const moteur = await import('./pdf-engine.ts').catch(() => null);
  return moteur ? moteur.prechargerMoteurPdf() : false;
}
