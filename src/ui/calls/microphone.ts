// Watches how loud each person is: a silent microphone is mended, and who speaks stands out.
import { logError, logMedia } from '../../core/native/log.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { $$ } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { CallOver, capture } from './capture.ts';
import { watchAudioLevel } from './devices.ts';
import type { CallLink } from './types.ts';

/**
 * Counted in level reports, not in time: every sixteenth call of showLevel writes a line to the
 * log.
 */
const LOG_EVERY = 16;
const SPEAKS = 0.035;
/** Bridges the gaps between words. */
const SPEAKER_HELD = 900;

/**
 * Null both while there is no local stream and when the stream has no sound track.
 */
const microphoneOf = ({ localStream }: CallManager) => localStream?.getAudioTracks()[0] ?? null;

/**
 * Stops the former watch first, so that starting twice does not leave two behind. After a mended
 * microphone it is called with `reinitialiser: false`: micRecoveryTried then stays set, and if the
 * new track is silent too, the warning follows instead of another reopening.
 */
export function _startMicWatch(calls: CallManager, { reinitialiser = true }: { reinitialiser?: boolean }): void {
  calls._stopMicWatch();
  const track = microphoneOf(calls);
  if (!track) {
    logMedia('aucune surveillance du micro : pas de piste audio locale');
    return;
  }
  calls.micPeak = 0;
  calls.micTicks = 0;
  if (reinitialiser) {
    calls.micRecoveryTried = false;
    calls.micAlerteFaite = false;
  }
  calls.micWatch = watchAudioLevel(calls.localStream!, {
    context: calls.ringCtx,
    onLevel: level => showLevel(calls, level),
    onSilent: () => void calls._handleSilentMic(),
    // Renders only if the warning was up. micAlerteFaite stays set, so a later silence is ignored
    // until a start that resets it.
    onSound: () => {
      if (!calls.micSilent) return;
      calls.micSilent = false;
      calls._render();
    },
  });
  logMedia('surveillance du micro démarrée', { piste: track.label, reglages: track.getSettings() });
}

function showLevel(calls: CallManager, level: number): void {
  const { nodes, muted } = calls;
  calls.micLevel = level;
  calls.micPeak = Math.max(calls.micPeak, level);
  calls.micTicks += 1;
  // The bar fills sooner than the level rises: 0.25 gives 45%, and from about 0.56 it is full. The
  // button below is more sensitive still and reaches its highest value at 0.25.
  if (nodes) nodes.micLevelBar.style.width = `${Math.min(100, Math.round(level * 180))}%`;
  nodes?.micButton?.style.setProperty('--niveau-micro', String(Math.min(1, level * 4)));
  if (calls.micTicks % LOG_EVERY === 0) {
    logMedia('niveau du micro', { niveau: level.toFixed(4), crete: calls.micPeak.toFixed(4), muted });
  }
}

/**
 * Also run at the head of each start. It leaves micPeak, micTicks and the two recovery flags
 * alone, and lowers micSilent without a render.
 */
export function _stopMicWatch(calls: CallManager): void {
  calls.micWatch?.stop();
  calls.micWatch = null;
  calls.micLevel = 0;
  calls.micSilent = false;
}

/**
 * Returns how many links took the new track. One that fails is logged and does not keep the others
 * from theirs. Throws CallOver if the local stream was exchanged meanwhile.
 */
export async function _remplacerMicro(calls: CallManager, track: MediaStreamTrack): Promise<number> {
  const stream = calls.localStream!;
  // A new track begins enabled: without this line, somebody who is muted would be heard as soon as
  // the first link took it.
  track.enabled = !calls.muted;
  let served = 0;
  for (const [, { pc, fluxLocal }] of calls._tousLesLiens()) {
    try {
      const sender = pc.getSenders().find(one => one.track?.kind === 'audio');
      // replaceTrack swaps the sound without a new exchange of offer and answer.
      if (sender) await sender.replaceTrack(track);
      else pc.addTrack(track, fluxLocal); // whoever only listened so far; the connection asks for the exchange itself
      served += 1;
    } catch (error) {
      console.warn('[kelvo] micro non remplacé sur un lien', (error as Error).message);
    }
  }
  // The stream may have changed during the waits above. The new track then has no owner, and would
  // keep the microphone open if it were not stopped here.
  if (calls.localStream !== stream) {
    track.stop();
    throw new CallOver();
  }
  for (const former of stream.getAudioTracks()) {
    stream.removeTrack(former);
    former.stop();
  }
  stream.addTrack(track);
  return served;
}

/**
 * Works in two stages: the first silence reopens the microphone, and a further one, or a failed
 * attempt, raises the warning. With no participants there is nothing to replace, so the warning
 * comes at once.
 */
export async function _handleSilentMic(calls: CallManager): Promise<void> {
  const { micDeviceId } = calls;
  if (calls.muted || !microphoneOf(calls) || calls.state !== 'connected' || calls.micAlerteFaite) return;
  if (!calls.micRecoveryTried && calls.peers.size) {
    // Set before the wait, so that a silence reported meanwhile opens no second capture.
    calls.micRecoveryTried = true;
    logMedia('micro silencieux : tentative de réouverture sans traitement audio');
    try {
      // Some devices capture silence when processing is asked for
      const stream = await capture(calls, { audio: micDeviceId ? { deviceId: { ideal: micDeviceId } } : true });
      const track = stream.getAudioTracks()[0];
      if (!track) throw new Error('aucune piste obtenue');
      const liens = await calls._remplacerMicro(track);
      calls._startMicWatch({ reinitialiser: false });
      logMedia('piste micro remplacée', { liens, piste: track.label, reglages: track.getSettings() });
      // Zero links means that nobody received the new track: this counts as a failure and goes on
      // to the warning.
      if (liens) return;
    } catch (error) {
      if (error instanceof CallOver) return;
      const { name, message } = error as Error;
      logError('réouverture du micro impossible', { nom: name, message });
    }
  }
  calls.micAlerteFaite = true;
  calls.micSilent = true;
  calls._render();
  // Read again, since the attempt above may have put another track in place.
  const track = microphoneOf(calls);
  logError('micro silencieux confirmé', { piste: track?.label, reglages: track?.getSettings(), muted: calls.muted });
}

/**
 * May be called repeatedly: a link keeps its first watch, and one without sound is passed over
 * until a later call finds a track.
 */
export function _surveillerNiveauDistant(calls: CallManager, peerId: UserId, link: CallLink): void {
  if (link.niveauWatch || !link.stream?.getAudioTracks().length) return;
  link.niveauWatch = watchAudioLevel(link.stream, {
    context: calls.ringCtx,
    onLevel: level => {
      calls.niveauxDistants.set(peerId, level);
      calls._majOrateurActif();
    },
  });
}

/**
 * Runs at each remote level and marks the loudest participant. With fewer than two others nobody
 * needs to stand out, so the mark is taken away.
 */
export function _majOrateurActif(calls: CallManager): void {
  const mark = (speaker: UserId | null) => {
    const isNew = calls._orateurActif !== speaker;
    calls._orateurActif = speaker;
    if (isNew) calls._appliquerOrateur();
  };
  if (calls.peers.size < 2) {
    clearTimeout(calls._orateurTimer!);
    mark(null);
    return;
  }
  let loudest: UserId | null = null;
  let most = 0;
  // With levels 0.02, 0.06 and 0.06 the second wins: on a tie the earlier entry stays.
  for (const [peerId, level] of calls.niveauxDistants) {
    if (level <= most) continue;
    loudest = peerId;
    most = level;
  }
  // Quiet levels leave the timer running, so the mark ends SPEAKER_HELD milliseconds after the
  // last level that was loud enough, not at the first pause.
  if (most < SPEAKS) return;
  mark(loudest);
  clearTimeout(calls._orateurTimer!);
  calls._orateurTimer = setTimeout(() => mark(null), SPEAKER_HELD);
}

export function _appliquerOrateur({ nodes, _orateurActif: speaker }: CallManager): void {
  for (const tile of nodes ? $$('.call-tile[data-peer]', nodes.grid) : []) {
    // With no speaker the comparison is with null, which no tile matches, so each of them loses
    // the class.
    tile.classList.toggle('is-speaking', tile.dataset.peer === speaker);
  }
}
