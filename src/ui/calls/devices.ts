// Microphones, cameras and outputs: which there are, which is chosen, and how loud one is.
import { el, icon, openModal } from '../kit/dom.ts';
import type { DeviceKind, LevelWatch } from './types.ts';

export interface DeviceEntry {
  deviceId: string;
  label: string;
}

export interface DeviceList {
  audioInputs: DeviceEntry[];
  videoInputs: DeviceEntry[];
  audioOutputs: DeviceEntry[];
  /** Whether the browser names its devices; it does after a first permission. */
  labelled: boolean;
  /** Whether it lists them at all. */
  supported: boolean;
}

/**
 * A cancelled dialog is none of these: `openDevicePicker` answers null then. "defaut" is offered
 * for outputs alone, and "couper" only when a `couperLabel` is given.
 */
export type DeviceChoice = { action: 'choisir'; deviceId: string } | { action: 'defaut' } | { action: 'couper' };

/**
 * An empty `actif` ticks the default row of an output list; for the other kinds it ticks no
 * device. `coupe` only ticks the row that `couperLabel` brings.
 */
export interface DevicePickerOptions {
  kind: DeviceKind;
  titre: string;
  actif?: string;
  couperLabel?: string | null;
  coupe?: boolean;
  /** Asked once the devices are listed, which may take a while: whether the dialog still has its place. */
  isWanted?: () => boolean;
}

/**
 * A `context` given here stays the caller's: the watch resumes it but never closes it. `threshold`
 * is on the 0 to 1 scale of `levelOf`, `delay` in milliseconds.
 */
export interface LevelOptions {
  context?: AudioContext | null;
  onLevel?(level: number): void;
  onSilent?(): void;
  onSound?(): void;
  threshold?: number;
  delay?: number;
}

const LEVEL_EVERY = 250;
export const FFT_SIZE = 512;
export const DEFAULT_DEVICE = 'périphérique par défaut';
/**
 * `list` must be a field of `DeviceList`, since the picker finds its devices by it; `name` serves
 * for devices without a label.
 */
const KINDS = {
  audioinput: { list: 'audioInputs', name: 'Micro', icon: 'mic' },
  videoinput: { list: 'videoInputs', name: 'Caméra', icon: 'video' },
  audiooutput: { list: 'audioOutputs', name: 'Sortie', icon: 'speaker' },
} as const;

/**
 * Handed out when nothing can be measured, so that callers can stop any watch without a check.
 * None of their callbacks is ever called then.
 */
const INERT: LevelWatch = { stop: () => {} };

/** Why a device did not open, in words that follow "Micro inaccessible : ". `what` names the device. */
export function mediaReason(error: unknown, what = 'périphérique'): string {
  // Anything may have been thrown, even null, which ends in the default case as "erreur inconnue".
  // `what` must be a masculine noun without its article, as it follows "le" and "aucun".
  const { name, message, constraint } = (error ?? {}) as Error & { constraint?: string };
  switch (name) {
    case 'NotAllowedError':
      return `autorisation refusée — cliquez sur l’icône cadenas de la barre d’adresse, puis autorisez le ${what}`;
    case 'NotFoundError':
      return `aucun ${what} détecté par le système`;
    case 'NotReadableError':
      return `le ${what} est déjà utilisé par une autre application (Teams, Zoom, OBS…)`;
    case 'OverconstrainedError':
      return `aucun ${what} ne correspond aux réglages demandés (${constraint || 'contrainte inconnue'})`;
    case 'SecurityError':
      return 'contexte non sécurisé : ouvrez Kelvo en https ou sur localhost';
    case 'AbortError':
      return `le ${what} n’a pas pu démarrer (matériel occupé)`;
    // On an insecure page `navigator.mediaDevices` is undefined, and calling `getUserMedia` on it
    // throws a TypeError.
    case 'TypeError':
      return 'API média indisponible : la page n’est ni en https ni sur localhost';
    default:
      return `${name || 'erreur inconnue'}${message ? ` — ${message}` : ''}`;
  }
}

/** The largest swing of the present sound, 0 to 1. */
export function levelOf(analyser: AnalyserNode, samples: Uint8Array<ArrayBuffer>): number {
  analyser.getByteTimeDomainData(samples);
  // Bytes rest at 128 in silence. A sample of 129 gives 1/128, about 0.008, under the default
  // threshold of 0.015; 130 gives about 0.016 and counts as sound.
  return samples.reduce((most, sample) => Math.max(most, Math.abs(sample - 128)), 0) / 128;
}

/** Measures how loud a stream is, and tells of silence and its end. */
export function watchAudioLevel(stream: MediaStream, options: LevelOptions = {}): LevelWatch {
  const { onLevel, onSilent, onSound, threshold = 0.015, delay = 7000 } = options;
  if (!stream.getAudioTracks().length) return INERT;
  let own: AudioContext | null = null;
  let context: AudioContext;
  let source: AudioNode;
  let analyser: AnalyserNode;
  try {
    // Only a context made here is kept in `own`, which decides what is closed later.
    if (!options.context) own = new AudioContext();
    context = (options.context ?? own)!;
    context.resume().catch(() => {}); // it stands still until the first click
    source = context.createMediaStreamSource(stream);
    analyser = new AnalyserNode(context, { fftSize: FFT_SIZE });
    // The analyser is joined to no output, so measuring a microphone does not play it back.
    source.connect(analyser);
  } catch (error) {
    console.warn('[kelvo] niveau sonore non mesuré', (error as Error).message);
    void own?.close();
    return INERT;
  }
  // Half of `FFT_SIZE`, so 256 samples; the analyser fills only as many as the array holds.
  const samples = new Uint8Array(analyser.frequencyBinCount);
  let quietSince = performance.now();
  let isSilent = false;
  const timer = setInterval(() => {
    // A suspended context yields no sound. Starting the quiet time afresh keeps that standstill
    // from passing for a silent microphone.
    if (context.state !== 'running') {
      quietSince = performance.now();
      return;
    }
    const level = levelOf(analyser, samples);
    onLevel?.(level);
    // `isSilent` makes the callbacks alternate: `onSilent` comes once for each quiet spell, at the
    // first tick after more than `delay`, and `onSound` only after it. A short noise at 6 s starts
    // the default 7 s again.
    if (level > threshold) {
      quietSince = performance.now();
      if (isSilent) onSound?.();
      isSilent = false;
    } else if (!isSilent && performance.now() - quietSince > delay) {
      isSilent = true;
      onSilent?.();
    }
  }, LEVEL_EVERY);
  return {
    // Ends the measuring only: the stream's tracks run on, and stopping them is left to whoever
    // holds the stream.
    stop() {
      clearInterval(timer);
      source.disconnect();
      analyser.disconnect();
      void own?.close().catch(() => {}); // it is closed already
    },
  };
}

/** The devices of this machine, all with a name. */
export async function listDevices(): Promise<DeviceList> {
  const { mediaDevices } = navigator;
  const supported = !!mediaDevices?.enumerateDevices;
  // A listing that fails counts as an empty one, while `supported` stays true.
  const devices = supported ? await mediaDevices.enumerateDevices().catch(() => []) : [];
  // Numbers count within one kind, after the filter: a second microphone without a label becomes
  // "Micro 2", however many cameras come before it. `labelled` looks at the browser's own labels,
  // not at these.
  const named = (kind: DeviceKind) =>
    devices
      .filter(device => device.kind === kind)
      .map(({ deviceId, label }, index) => ({ deviceId, label: label || `${KINDS[kind].name} ${index + 1}` }));
  return {
    audioInputs: named('audioinput'),
    videoInputs: named('videoinput'),
    audioOutputs: named('audiooutput'),
    labelled: devices.some(({ label }) => label),
    supported,
  };
}

/** Whether sound can be sent to a chosen output. */
export const speakerSelectionSupported = (): boolean => 'setSinkId' in HTMLMediaElement.prototype;

/** Plays elements on an output, empty for the default; answers how many followed. */
export async function applySink(elements: Iterable<HTMLMediaElement>, deviceId: string): Promise<number> {
  if (!speakerSelectionSupported()) return 0;
  // One element that refuses the output does not keep the others from following; it is just
  // missing from the count.
  const results = await Promise.allSettled([...elements].map(element => element.setSinkId(deviceId)));
  return results.filter(({ status }) => status === 'fulfilled').length;
}

/** Lets a device be chosen; null when nothing was. */
export async function openDevicePicker(options: DevicePickerOptions): Promise<DeviceChoice | null> {
  const { kind, titre, actif = '', couperLabel = null, coupe = false, isWanted = () => true } = options;
  const list = await listDevices();
  // Checked after the wait and before anything is shown, so a dialog no longer wanted never opens
  // and counts as no choice.
  if (!isWanted()) return null;
  const devices = list[KINDS[kind].list];
  return new Promise(resolve => {
    const row = (label: string, isActive: boolean, choice: DeviceChoice, hint = '') =>
      el(
        'button',
        {
          type: 'button',
          className: `sheet-item${choice.action === 'couper' ? ' is-danger' : ''}`,
          'aria-pressed': String(isActive),
          on: {
            click: () => {
              // Must come before `close()`: a promise keeps its first result, and the null from
              // `onClose` would otherwise win over the choice.
              resolve(choice);
              close();
            },
          },
        },
        el(
          'span',
          { className: `sheet-item__icon${isActive ? ' is-green' : ''}` },
          icon(isActive ? 'check' : choice.action === 'couper' ? 'close' : KINDS[kind].icon),
        ),
        el('span', { className: 'sheet-item__label' }, label, hint && el('small', { text: hint })),
      );
    const body = el(
      'div',
      { className: 'sheet-list' },
      el(
        'p',
        { className: 'device-hint soft' },
        icon(KINDS[kind].icon),
        list.labelled
          ? 'Le périphérique coché est celui utilisé en ce moment.'
          : 'Autorisez le micro et la caméra pour voir les noms des périphériques.',
      ),
      kind === 'audiooutput' && row('Périphérique par défaut', !actif, { action: 'defaut' }, 'sortie du système'),
      devices.map(({ deviceId, label }) => row(label, deviceId === actif, { action: 'choisir', deviceId })),
      !devices.length &&
        el('p', { className: 'device-hint soft', text: 'Aucun périphérique de ce type n’est exposé par le navigateur.' }),
      couperLabel && row(couperLabel, coupe, { action: 'couper' }),
    );
    // Leaving without a choice answers null. The rows above use `close` before it is declared,
    // which works because they read it only on a click.
    const { close } = openModal({ title: titre, body, inFront: true, onClose: () => resolve(null) });
  });
}
