// Waits for a connection and closes it, whatever the browser leaves open.
import { closeConnection } from '../../core/transport/closing.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

/** So many a connection takes for one description; a call has ten to thirty. */
const CANDIDATES_TRIED = 300;

/** A link was closed while something was awaited of its connection. Nobody hears of it. */
class LinkClosed extends Error {}

/** The two fields by which those who wait for a link's connection hear that it is closed. */
export function closing(): Pick<CallLink, 'closed' | 'tellClosed'> {
  let tellClosed = () => {};
  const closed = new Promise<never>((_, reject) => {
    tellClosed = () => reject(new LinkClosed());
  });
  closed.catch(() => {}); // most links are closed while nobody waits
  return { closed, tellClosed };
}

/**
 * Waits until the connection has taken in a description or a candidate. Once it is closed the browser never says how that ended: this
 * fails then.
 */
export const whileOpen = <Result>({ closed }: CallLink, work: Promise<Result>): Promise<Result> => Promise.race([work, closed]);

/**
 * Gives the connection what fits beside the candidates it has: each costs more than the one before, and a thousand hold up the page for
 * seconds. The browser forgets them when a new path is sought, so that a long call on bad lines never runs out.
 */
export async function addCandidates(link: CallLink, candidates: RTCIceCandidateInit[]): Promise<void> {
  const known = (link.pc.remoteDescription?.sdp.split('\na=candidate:').length ?? 1) - 1;
  const fitting = candidates.slice(0, Math.max(0, CANDIDATES_TRIED - known));
  // One that is refused belongs to a description that was replaced
  await Promise.all(fitting.map(candidate => whileOpen(link, link.pc.addIceCandidate(candidate)).catch(() => {})));
}

/** Names the connection that a description was made by, on both sides alike. */
export const sessionOf = (description: { sdp: string } | null): string | undefined =>
  /^o=\S+ (\d+)/m.exec(description?.sdp ?? '')?.[1];

/** Closes a link with all that runs for it. Whoever takes it out of the call does this. */
export function closeLink(link: CallLink): void {
  for (const timer of [link.watchdog, link.iceTimer, link.budgetTimer]) clearTimeout(timer!);
  link.niveauWatch?.stop();
  link.pendingLocal = []; // nothing may leave any more
  closeConnection(link.pc);
  link.tellClosed();
}

/** After a wait: whether this is still the link with that participant, be it in the call or prepared for it. */
export const isHeld = ({ peers, _preOffres }: CallManager, peerId: UserId, link: CallLink): boolean =>
  peers.get(peerId) === link || _preOffres.get(peerId) === link;
