// The address on which links for other people are built.
let declared: string | null = null;

/**
 * Keeps the address at which others reach the server, as the server announces it; anything but a text clears it. The page may be
 * open on the server's own machine, under an address that leads nowhere else.
 */
export function setPublicOrigin(url: unknown): string | null {
  declared = (typeof url === 'string' && url.trim().replace(/\/+$/, '')) || null;
  return declared;
}

/** The origin on which every link and code for other people is built. */
export function publicOrigin(): string {
  return declared ?? location.origin;
}
