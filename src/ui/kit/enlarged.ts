import { $ } from './element.ts';

/** The photo that one sees enlarged: how to close it. The viewer itself is loaded with what shows photos. */
export const enlarged: { close: (() => void) | null } = { close: null };

/** Closes the photo that one sees enlarged; false when there is none, or a call covers it. */
export function closeLightbox(): boolean {
  if (!enlarged.close || $('#lightbox.is-covered')) return false;
  enlarged.close();
  return true;
}
