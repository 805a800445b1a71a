// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { ModalHandle } from '../kit/dom.ts';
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

export type DeviceChoice = { action: 'choisir'; deviceId: string } | { action: 'defaut' } | { action: 'couper' };

export interface DevicePickerOptions {
  kind: DeviceKind;
  titre: string;
  actif?: string;
  couperLabel?: string | null;
  coupe?: boolean;
}

export interface LevelOptions {
  context?: AudioContext | null;
  onLevel?(level: number): void;
  onSilent?(): void;
  onSound?(): void;
  threshold?: number;
  delay?: number;
}

/** Why a device did not open, in words. */
export function mediaReason(error: unknown, what = 'périphérique'): string {
  throw new Error('à construire');
}

/** Measures how loud a stream is, and tells of silence and its end. */
export function watchAudioLevel(stream: MediaStream, options: LevelOptions = {}): LevelWatch {
  throw new Error('à construire');
}

/** The devices of this machine, all with a name. */
export function listDevices(): Promise<DeviceList> {
  throw new Error('à construire');
}

/** Whether sound can be sent to a chosen output. */
export function speakerSelectionSupported(): boolean {
  throw new Error('à construire');
}

/** Plays elements on an output, empty for the default; answers how many followed. */
export function applySink(elements: Iterable<HTMLMediaElement>, deviceId: string): Promise<number> {
  throw new Error('à construire');
}

/** Lets a device be chosen; null when nothing was. */
export function openDevicePicker(options: DevicePickerOptions): Promise<DeviceChoice | null> {
  throw new Error('à construire');
}

export function deviceSelect(devices: DeviceEntry[], options: { fallbackLabel?: string } = {}): HTMLSelectElement {
  throw new Error('à construire');
}

/** Opens the dialog that tries microphone, camera and loudspeakers. */
export function openMediaTest(): ModalHandle {
  throw new Error('à construire');
}
