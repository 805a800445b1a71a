import { $ } from './element.ts';
import { isOnTop } from './focus.ts';

/** The photo that one sees enlarged: how to close it. The viewer itself is loaded with what shows photos. */
export const enlarged: { close: (() => void) | null } = { close: null };

/** Closes the photo that one sees enlarged; false when there is none. */
export function closeLightbox(): boolean {
  if (!enlarged.close || !isOnTop($('#lightbox')!)) return false;
  enlarged.close();
  return true;
}
