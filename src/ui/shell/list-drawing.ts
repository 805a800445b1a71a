// Shows the pieces of the list with as few changes as possible.
import { getLanguage } from '../../i18n/first.ts';
import { arrange, followFocus, isCalm, takeOver } from '../kit/dom.ts';

/** One piece of the list body: what it shows, and how that is drawn. */
export interface Piece {
  /** Names the piece from one drawing to the next; no two pieces of a drawing share it. */
  key: string;
  /** Plain values that hold all that the drawing depends on: a piece with an equal view is not drawn again. */
  view: unknown;
  /** Its elements stay while the key is shown: their listeners may depend on the key alone. */
  draw(): HTMLElement;
}

interface Shown {
  element: HTMLElement;
  view: unknown;
  language: string;
}

/** What stands in a list body. `page` names what the reader looks at: only there does a redraw keep the place. */
interface Sheet {
  page: string;
  pieces: Map<string, Shown>;
}

const sheets = new WeakMap<HTMLElement, Sheet>();
/** The key of the letter rail: beside it the body keeps a margin. */
export const RAIL = 'letters';

/** Makes the body show exactly these pieces, with as few changes as possible. */
export function showPieces(body: HTMLElement, page: string, pieces: Piece[]): void {
  const former = sheets.get(body);
  const samePage = former?.page === page;
  const held = former?.pieces ?? new Map<string, Shown>();
  const language = getLanguage();
  const places = samePage && !isCalm() && changesPlaces(held, pieces) ? placesOf(held) : null;
  const landmarks = samePage && body.scrollTop > 0 ? firstVisible(body) : [];
  const giveFocusBack = keepFocus(body, samePage);

  const next = new Map<string, Shown>();
  for (const { key, view, draw } of pieces) {
    const known = held.get(key);
    if (known?.language === language && same(known.view, view)) {
      next.set(key, known);
      continue;
    }
    next.set(key, { element: takeOver(known?.element, draw()), view, language });
  }
  arrange(
    body,
    [...next.values()].map(({ element }) => element),
  );
  body.classList.toggle('has-index', next.has(RAIL));
  sheets.set(body, { page, pieces: next });

  if (!samePage) body.scrollTop = 0;
  else if (landmarks.length) body.scrollTop += shift(landmarks);
  if (places) glide(body, next, places);
  giveFocusBack();
}

/** Whether the same pieces stand there in another order. */
function changesPlaces(held: Map<string, Shown>, pieces: Piece[]): boolean {
  const keys = [...held.keys()];
  return (
    keys.length === pieces.length && pieces.some(({ key }, at) => key !== keys[at]) && pieces.every(({ key }) => held.has(key))
  );
}

/** What is on its way to another place. */
let gliding: Animation[] = [];

function placesOf(pieces: Map<string, Shown>): Map<string, number> {
  for (const way of gliding) way.cancel();
  return new Map([...pieces].map(([key, { element }]) => [key, element.getBoundingClientRect().top]));
}

/** Lets what is in sight come from its former place: what rises passes over the others. */
function glide(body: HTMLElement, pieces: Map<string, Shown>, former: Map<string, number>): void {
  const { top, bottom } = body.getBoundingClientRect();
  gliding = [];
  for (const [key, { element }] of pieces) {
    const place = element.getBoundingClientRect();
    const way = Math.min(former.get(key)! - place.top, bottom - place.top);
    if (Math.abs(way) < 1 || place.bottom < top || place.top > bottom) continue;
    const frames = [`translateY(${way}px)`, 'none'].map(transform => ({ transform, zIndex: way > 0 ? 1 : 0 }));
    gliding.push(element.animate(frames, { duration: 200, easing: 'ease-out' }));
  }
}

/** Draws a page that is rebuilt whole; drawn again, it keeps the reader's place and the focus. */
export function showPage(body: HTMLElement, page: string, draw: () => void): void {
  const samePage = sheets.get(body)?.page === page;
  const top = samePage ? body.scrollTop : 0;
  const giveFocusBack = keepFocus(body, samePage);
  body.replaceChildren();
  body.classList.remove('has-index');
  draw();
  sheets.set(body, { page, pieces: new Map() });
  body.scrollTop = top;
  giveFocusBack();
}

export const pageShown = (body: HTMLElement): string | undefined => sheets.get(body)?.page;

function same(a: any, b: any): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false;
  const names = Object.keys(a);
  return names.length === Object.keys(b).length && names.every(name => same(a[name], b[name]));
}

interface Landmark {
  element: Element;
  top: number;
}

/** The first two pieces in sight: when one of them goes elsewhere in the list, the other still marks the place. */
function firstVisible(body: HTMLElement): Landmark[] {
  const edge = body.getBoundingClientRect().top;
  const found: Landmark[] = [];
  for (const element of body.children) {
    const { top, bottom } = element.getBoundingClientRect();
    if (bottom > edge) found.push({ element, top });
    if (found.length === 2) break;
  }
  return found;
}

function shift(landmarks: Landmark[]): number {
  const moves = landmarks
    .filter(({ element }) => element.isConnected)
    .map(({ element, top }) => element.getBoundingClientRect().top - top);
  return moves.sort((a, b) => Math.abs(a) - Math.abs(b))[0] ?? 0;
}

/** Keeps the focus where it is; where its control is gone, the next one of the same page gets it. */
function keepFocus(body: HTMLElement, samePage: boolean): () => void {
  const focused = document.activeElement;
  const follow = followFocus(body);
  return () => {
    if (samePage || body.contains(focused)) follow();
  };
}
