// How good a picture each connection may carry.
import { logCall } from '../../core/native/log.ts';
import { type UserId, type VideoPath, videoBudgetForPath } from '../../core/transport/protocol.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

/** A path that has just changed may change again, and each new limit costs a whole picture. */
const RAISE_DELAY = 3000;

/**
 * The budget depends on how many links share it and on the path. Null means as many as there are
 * peers, and at least one is counted, so an empty call still gets a limit.
 */
export function _videoCapPour({ peers }: CallManager, links: number | null, path: VideoPath = 'inconnu'): number {
  return videoBudgetForPath(Math.max(1, links ?? peers.size), path);
}

/**
 * `setParameters` may throw or reject; both end in the log, and the call goes on with the limit it
 * had.
 */
export function _capSender(_calls: CallManager, sender: RTCRtpSender, maxBitrate: number): void {
  const told = (error: unknown) => logCall('plafond de débit non appliqué', { raison: (error as Error).message });
  try {
    const parameters = sender.getParameters();
    // There must be an encoding to carry the limit, so an empty one is put in where the list is
    // missing or empty.
    if (!parameters.encodings?.length) parameters.encodings = [{}];
    for (const encoding of parameters.encodings) Object.assign(encoding, { maxBitrate, networkPriority: 'low' });
    parameters.degradationPreference = 'balanced';
    sender.setParameters(parameters).catch(told);
  } catch (error) {
    told(error);
  }
}

/**
 * The limit is noted on the link even when no sender is there yet to take it.
 */
function capLink(calls: CallManager, link: CallLink, cap: number): void {
  link.capVideo = cap;
  // The picture's own sender may stand without a track
  const senders = link.pc.getSenders().filter(sender => sender === link.videoSender || sender.track?.kind === 'video');
  for (const sender of senders) calls._capSender(sender, cap);
}

export function _limitOutgoing(calls: CallManager, _pc: RTCPeerConnection, link: CallLink): void {
  capLink(calls, link, calls._videoCapPour(null, link.cheminApplique ?? 'inconnu'));
}

/**
 * For when the number of peers has changed: on `nat`, one link had 1,800,000 and two get 900,000
 * each. It goes by the path applied, not the one last seen, so a raise that still waits is not
 * granted early.
 */
export function _refreshVideoCaps(calls: CallManager): void {
  for (const link of calls.peers.values()) capLink(calls, link, calls._videoCapPour(null, link.cheminApplique ?? 'inconnu'));
}

/**
 * Two paths are kept: `cheminVu`, the last one reported, and `cheminApplique`, the one the limit
 * follows. The same report again returns at once and lets a running delay go on; a different one
 * cancels it.
 */
export function _ajusterBudgetVideo(calls: CallManager, peerId: UserId, link: CallLink, path: VideoPath): void {
  if (!path || path === link.cheminVu) return;
  link.cheminVu = path;
  clearTimeout(link.budgetTimer!);
  link.budgetTimer = null;
  // Compared with the applied path, since a path merely seen may never have taken effect. An equal
  // limit is no raise and is applied at once.
  const isRaise = calls._videoCapPour(null, path) > calls._videoCapPour(null, link.cheminApplique ?? 'inconnu');
  if (!isRaise) {
    calls._appliquerBudgetVideo(peerId, link, path); // a full line hurts the sound
    return;
  }
  link.budgetTimer = setTimeout(() => {
    link.budgetTimer = null;
    // During the delay the call may have ended or the peer been given another link; an old link
    // must not be adjusted then.
    if (calls.active && calls.peers.get(peerId) === link) calls._appliquerBudgetVideo(peerId, link, path);
  }, RAISE_DELAY);
}

/**
 * The limit is worked out anew here, because the number of peers may have changed while a raise
 * waited. The log gives it in thousands: 1,800,000 appears as 1800.
 */
export function _appliquerBudgetVideo(calls: CallManager, peerId: UserId, link: CallLink, path: VideoPath): void {
  const cap = calls._videoCapPour(null, path);
  link.cheminApplique = path;
  capLink(calls, link, cap);
  logCall('plafond vidéo ajusté au chemin', { a: peerId, chemin: path, kbps: Math.round(cap / 1000) });
}
