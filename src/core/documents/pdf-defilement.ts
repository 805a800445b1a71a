/** A movement over the page view, as a scroll, and where the view stands; lengths in px. */
export interface EtatDefilement {
  page: number;
  total: number;
  /** Positive to the right. */
  deltaX: number;
  /** Positive downwards. */
  deltaY: number;
  scrollTop: number;
  scrollLeft: number;
  scrollHeight: number;
  scrollWidth: number;
  clientHeight: number;
  clientWidth: number;
}

/** A zoomed display gives offsets that end a fraction before the edge. */
const EDGE = 2;

/**
 * Whether a movement leaves the page: 1 for the next one, -1 for the one before, 0 while the view can still scroll that way.
 * Only its longer part counts: nobody's finger moves quite straight.
 */
export function directionDefilement(etat: EtatDefilement): -1 | 0 | 1 {
  const isAcross = Math.abs(etat.deltaX) > Math.abs(etat.deltaY);
  const delta = isAcross ? etat.deltaX : etat.deltaY;
  const offset = isAcross ? etat.scrollLeft : etat.scrollTop;
  const rest = isAcross ? etat.scrollWidth - etat.clientWidth - offset : etat.scrollHeight - etat.clientHeight - offset;
  if (delta > 0 && rest <= EDGE) return 1;
  if (delta < 0 && offset <= EDGE) return -1;
  return 0;
}
