// Keys and gestures of the PDF window: pages turn past their edge, two fingers zoom, a tap hides the bars of the full screen.
import { directionDefilement, type EtatDefilement } from '../../core/documents/pdf-defilement.ts';
import { isOnTop } from '../kit/dom.ts';
import { ajuster, basculerPleinEcran, changerZoom, masquerBarres, ZOOM_MAX, ZOOM_MIN, zoomer } from './pdf-page.ts';
import { ouvrirRecherche, quitterRecherche } from './pdf-search.ts';
import type { PdfWindow } from './pdf-window.ts';

const PAGE_INTERVAL = 450;
const PINCH_INTERVAL = 120;
const SWIPE_ACROSS = 60;
const SWIPE_ALONG = 80;
/** Wheel steps closer together than this are one movement: a touchpad goes on by itself after the fingers have left it. */
const WHEEL_PAUSE = 150;

/** Whether something was less than this long ago, also when the clock has been set back since. */
const isRecent = (instant: number, now: number, interval: number) => Math.abs(now - instant) < interval;

/** Where the page view stood when a movement began. */
interface Start {
  page: number;
  scrollTop: number;
  scrollLeft: number;
}

export type SingleTouch = Start & { x: number; y: number };
/** Wheel steps without a pause between them. */
export type WheelRun = Start & { last: number };

const startOf = ({ page, view }: PdfWindow): Start => ({ page, scrollTop: view.scrollTop, scrollLeft: view.scrollLeft });

/** Hears every key before the page's other listeners, and leaves those alone that are meant for a field or for a layer above. */
export function surTouche(pdf: PdfWindow, event: KeyboardEvent): void {
  if (pdf.ferme || event.defaultPrevented || event.isComposing || !isOnTop(pdf.fenetre.modal)) return;
  const run = commandOf(pdf, event);
  if (!run) return;
  event.preventDefault();
  // A key that is held down goes on as fast as pages are drawn: faster ones would only end each other
  if (!event.repeat || pdf.body.ariaBusy !== 'true') run();
}

function commandOf(pdf: PdfWindow, event: KeyboardEvent): (() => unknown) | null {
  const { key, altKey, target } = event;
  const withControl = event.ctrlKey || event.metaKey;
  if (altKey) return null;
  if (withControl && key.toLowerCase() === 'f') return () => ouvrirRecherche(pdf);
  if (key === 'Escape') return pdf.search.bar.hidden ? null : () => quitterRecherche(pdf);
  if (withControl || (target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select')))) {
    return null;
  }
  if (event.shiftKey && /^(Arrow|Page)/.test(key)) return null; // they select text
  switch (key) {
    case '/':
      return () => ouvrirRecherche(pdf);
    case '+':
    case '=':
      return () => zoomer(pdf, 1);
    case '-':
      return () => zoomer(pdf, -1);
    case '0':
      return () => ajuster(pdf);
    case 'f':
    case 'F':
      return () => basculerPleinEcran(pdf);
    case 'ArrowLeft':
    case 'PageUp':
      return () => pdf.afficher(pdf.cible - 1);
    case 'ArrowRight':
    case 'PageDown':
      return () => pdf.afficher(pdf.cible + 1);
    default:
      return null;
  }
}

/** Adds the gestures to the page view. */
export function listenForGestures(pdf: PdfWindow): void {
  const { view } = pdf;
  view.addEventListener('wheel', event => onWheel(pdf, event), { passive: false });
  view.addEventListener('touchstart', event => onTouchStart(pdf, event), { passive: false });
  view.addEventListener('touchmove', event => onTouchMove(pdf, event), { passive: false });
  view.addEventListener('touchend', event => onTouchEnd(pdf, event));
  view.addEventListener('touchcancel', () => forgetTouch(pdf));
  view.addEventListener('click', event => onTap(pdf, event));
}

function etatDefilement({ page, total, view }: PdfWindow, deltaX: number, deltaY: number): EtatDefilement {
  const { scrollTop, scrollLeft, scrollHeight, scrollWidth, clientHeight, clientWidth } = view;
  return { page, total, deltaX, deltaY, scrollTop, scrollLeft, scrollHeight, scrollWidth, clientHeight, clientWidth };
}

function onWheel(pdf: PdfWindow, event: WheelEvent): void {
  if (pdf.ferme || !pdf.documentPdf || event.ctrlKey) return;
  const now = Date.now();
  const run = pdf.wheelRun && isRecent(pdf.wheelRun.last, now, WHEEL_PAUSE) ? pdf.wheelRun : { ...startOf(pdf), last: now };
  run.last = now;
  pdf.wheelRun = run;
  const direction = directionDefilement(etatDefilement(pdf, event.deltaX, event.deltaY));
  const { page, scrollTop, scrollLeft } = startOf(pdf);
  // What is left of a movement that has turned the page would scroll the new one past its first lines
  if (direction || page !== run.page) event.preventDefault();
  const hasMoved = page !== run.page || scrollTop !== run.scrollTop || scrollLeft !== run.scrollLeft;
  if (direction && !hasMoved) void changerPageParDefilement(pdf, direction);
}

/** Turns the page as if one went on reading: back leads to the foot of the page before. */
async function changerPageParDefilement(pdf: PdfWindow, direction: 1 | -1): Promise<void> {
  const now = Date.now();
  if (isRecent(pdf.dernierDefilementPage, now, PAGE_INTERVAL)) return;
  pdf.dernierDefilementPage = now;
  const target = pdf.cible + direction;
  if (target < 1 || target > pdf.total) return;
  const isShown = await pdf.afficher(target);
  if (isShown && direction < 0) pdf.view.scrollTo({ left: 0, top: pdf.view.scrollHeight, behavior: 'instant' });
}

const distanceOf = ([one, other]: TouchList) => Math.hypot(one!.clientX - other!.clientX, one!.clientY - other!.clientY);

/** A touch that scrolls already can't be called back. */
const suppress = (event: TouchEvent) => event.cancelable && event.preventDefault();

function onTouchStart(pdf: PdfWindow, event: TouchEvent): void {
  const { touches } = event;
  const [finger] = touches;
  pdf.toucheSimple = touches.length === 1 && finger ? { x: finger.clientX, y: finger.clientY, ...startOf(pdf) } : null;
  if (touches.length !== 2) return;
  pdf.pincement = { distance: distanceOf(touches), facteur: pdf.facteur };
  suppress(event);
}

function onTouchMove(pdf: PdfWindow, event: TouchEvent): void {
  if (event.touches.length !== 2 || !pdf.pincement) return;
  suppress(event);
  const now = Date.now();
  if (isRecent(pdf.dernierPincement, now, PINCH_INTERVAL)) return;
  pdf.dernierPincement = now;
  const { distance, facteur } = pdf.pincement;
  const candidate = (facteur * distanceOf(event.touches)) / Math.max(1, distance);
  changerZoom(pdf, Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, candidate)));
}

function forgetTouch(pdf: PdfWindow): void {
  pdf.pincement = null;
  pdf.toucheSimple = null;
}

const hasSelection = () => Boolean(getSelection()?.toString());

function onTouchEnd(pdf: PdfWindow, { changedTouches }: TouchEvent): void {
  const start = pdf.toucheSimple;
  const [finger] = changedTouches;
  forgetTouch(pdf);
  if (!start || !finger || changedTouches.length !== 1 || hasSelection()) return;
  const dx = finger.clientX - start.x;
  const dy = finger.clientY - start.y;
  if (Math.abs(dx) < SWIPE_ACROSS && Math.abs(dy) < SWIPE_ALONG) return;
  const etat = etatDefilement(pdf, -dx, -dy);
  const direction = directionDefilement(etat);
  // The swipe that has scrolled the page to its end does not turn it
  if (direction && direction === directionDefilement({ ...etat, ...start })) void changerPageParDefilement(pdf, direction);
}

/** In full screen a tap leaves nothing but the page, and the next one brings the bars back. */
function onTap(pdf: PdfWindow, { target }: MouseEvent): void {
  if (!pdf.pleinEcran || pdf.ferme || !pdf.documentPdf || hasSelection()) return;
  if (target instanceof Element && target.closest('button, a, input, textarea, select')) return;
  masquerBarres(pdf, !pdf.outilsMasques);
}
