// Measures the connections of a call.
import { measure } from '../../core/calls/quality.ts';
import { logError, logMedia } from '../../core/native/log.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { $, $$, toast } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { maintenant } from './clock.ts';
import type { CallLink, LinkQuality } from './types.ts';

/**
 * Every 2.5 seconds a pass reads the WebRTC statistics of each link in turn, turns them into a
 * quality record kept by participant, and passes the measured path on to the video budget. Two
 * checks then use the fresh record: one looks for sound that flows in one direction only, the
 * other for sound that arrives while its element stands still. What they have already reported is
 * kept on the link, so a replaced link starts afresh. The tiles are redrawn after the last link.
 */
const EVERY = 2500;
const PLAYBACK_LOG_EVERY = 4;
const STUCK_MAX = 3;
const MOVED = 0.05;

export function demarrerMesures(calls: CallManager): void {
  clearInterval(calls.statsTimer!);
  const run = async () => {
    // A pass that outlasts the interval makes the next tick return here, so two passes never count
    // the same link's stuck playback at once.
    if (calls._statsBusy || document.visibilityState === 'hidden') return;
    calls._statsBusy = true;
    try {
      await calls._collectStats();
    } finally {
      calls._statsBusy = false;
    }
  };
  calls.statsTimer = setInterval(run, EVERY);
  void run();
}

export async function collecterMesures(calls: CallManager): Promise<void> {
  // Iterates over a copy, since links may come and go during the waits below.
  for (const [peerId, link] of [...calls.peers]) {
    const report = await link.pc.getStats().catch(() => null); // the next pass tries again
    // The link may have been closed or replaced during the wait; its figures must not be stored
    // under the participant's new one.
    if (!report || calls.peers.get(peerId) !== link) continue;
    const { quality, path } = measure(report.values(), calls.quality.get(peerId), maintenant());
    calls.quality.set(peerId, quality);
    if (quality.audio.recus && !calls._latence.premierPaquetAudio) {
      calls.marquerLatence('premierPaquetAudio');
      calls._journaliserLatence();
    }
    calls._ajusterBudgetVideo(peerId, link, path);
    watchForOneWay(calls, peerId, link, quality);
    watchPlayback(calls, peerId, link, quality);
  }
  // The call may have ended while the reports were awaited.
  if (!calls.active) return;
  calls._renderTiles();
  calls._statsTick += 1;
  if (calls._statsTick % PLAYBACK_LOG_EVERY === 0) logPlayback(calls);
}

function watchForOneWay(calls: CallManager, peerId: UserId, link: CallLink, { audio, chemin }: LinkQuality): void {
  if (link.state !== 'connected' || link.audioAlarmAt) return;
  // With 51 sent and 0 received this side hears nothing; with 0 and 0 neither case holds, and no
  // alarm is raised.
  const hearsNothing = audio.envoyes > 50 && !audio.recus;
  const saysNothing = audio.recus > 50 && !audio.envoyes;
  if (!hearsNothing && !saysNothing) return;
  link.audioAlarmAt = Date.now();
  const sens = hearsNothing ? 'nous émettons, nous ne recevons rien' : 'nous recevons, nous n’émettons rien';
  logError('son à sens unique détecté', { pair: peerId, sens, audio, chemin });
  toast(
    hearsNothing
      ? 'Vous parlez mais aucun son ne vous arrive : l’autre côté n’envoie rien (micro coupé ou ligne muette).'
      : 'Vous entendez mais rien ne part de votre côté : votre micro n’envoie aucun paquet.',
    'warning',
    12_000,
  );
  calls._render();
}

/** Sound may come and not be played: no event tells of it. */
function watchPlayback(calls: CallManager, peerId: UserId, link: CallLink, { audio }: LinkQuality): void {
  const { nodes } = calls;
  const tile = nodes && $$('.call-tile[data-peer]', nodes.grid).find(one => one.dataset.peer === peerId);
  if (!tile || audio.recus <= 40) return;
  const sound = $<HTMLAudioElement>('audio', tile);
  // The audio element counts only if it has a source and is not muted; otherwise the video element
  // is taken to carry the sound.
  const player = sound?.srcObject && !sound.muted ? sound : $<HTMLVideoElement>('video', tile);
  if (!player) return;
  const { currentTime: position = 0 } = player;
  // From 12.00 to 12.03 counts as stuck, from 12.00 to 14.50 resets the count; three stuck passes
  // in a row raise the warning.
  link.playbackStuck = position - link.playbackPosition > MOVED ? 0 : link.playbackStuck + 1;
  link.playbackPosition = position;
  if (link.playbackStuck < STUCK_MAX || link.playbackWarned) return;
  link.playbackWarned = true;
  const { localName: element, readyState: pret } = player;
  logError('le son arrive mais n’est pas lu', { pair: peerId, element, position, pret, audio });
  toast(
    'Le son du correspondant arrive mais votre navigateur ne le joue pas. Appuyez sur « Activer le son ».',
    'warning',
    12_000,
  );
  calls.audioBlocked = true;
  calls._renderActions();
}

function logPlayback({ nodes }: CallManager): void {
  const videos = nodes ? $$<HTMLVideoElement>('.call-tile:not(.is-self) video', nodes.grid) : [];
  const state = videos.map(video => ({
    pair: video.closest<HTMLElement>('.call-tile')?.dataset.peer ?? '?',
    pause: video.paused,
    position: video.currentTime.toFixed(2),
    pret: video.readyState,
    muet: video.muted,
    volume: video.volume,
    pistes: ((video.srcObject as MediaStream | null)?.getTracks() ?? []).map(
      ({ kind, muted }) => `${kind}:${muted ? 'muette' : 'active'}`,
    ),
  }));
  logMedia('état de lecture des flux distants', state);
}
