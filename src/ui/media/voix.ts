/** The one player of voice notes outside a conversation; the conversation has its own, which it also drives by the waveform. */
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';

export interface VoiceReport {
  etat: 'lecture' | 'pause' | 'fin' | 'erreur';
  messageId: string | null;
  /** Seconds; 0 when unknown. */
  duree: number;
  position: number;
}
type OnState = (report: VoiceReport) => void;

let audio: HTMLAudioElement | null = null;
/** The loaded note, also while it is paused. */
let loaded: { message: Message; url: string; onState?: OnState; isPlaying: boolean } | null = null;
/** Grows with each request and each end: whoever finds another number has been overtaken. */
let generation = 0;

const known = (seconds: number | null | undefined) => (Number.isFinite(seconds) && seconds! > 0 ? seconds! : 0);

function report(onState: OnState | undefined, etat: VoiceReport['etat'], message: Message, position = 0): void {
  try {
    onState?.({ etat, messageId: message.id || null, duree: known(message.attachment?.duration), position });
  } catch (error) {
    console.warn('[kelvo] état de lecture non affiché', error); // the screen is gone; the player goes on
  }
}

const tell = (etat: VoiceReport['etat']) => loaded && report(loaded.onState, etat, loaded.message, known(audio!.currentTime));

function end(etat: 'fin' | 'erreur'): void {
  generation += 1;
  if (!loaded) return;
  const { url } = loaded;
  tell(etat);
  loaded = null;
  audio!.pause();
  audio!.removeAttribute('src');
  audio!.load();
  URL.revokeObjectURL(url);
}

function player(): HTMLAudioElement {
  if (!audio) {
    audio = new Audio();
    audio.addEventListener('ended', () => loaded && end('fin'));
    audio.addEventListener('error', () => loaded && end('erreur'));
  }
  return audio;
}

/** Plays a voice note, pauses it, goes on with it, or takes it in place of another. */
export async function basculerVocal(magasin: Pick<App, 'getAttachmentBlob'>, message: Message, onEtat?: OnState): Promise<void> {
  if (!message.id || !message.attachment?.id) return report(onEtat, 'erreur', message);
  if (loaded?.message.id === message.id) {
    Object.assign(loaded, { message, onState: onEtat, isPlaying: !loaded.isPlaying });
    if (loaded.isPlaying) return start();
    audio!.pause();
    tell('pause');
    return;
  }
  end('fin');
  const current = generation;
  const file = await magasin.getAttachmentBlob(message).catch(() => null); // unreadable is as good as gone
  if (current !== generation) return;
  if (!file) return report(onEtat, 'erreur', message);
  const url = URL.createObjectURL(file);
  player().src = url;
  loaded = { message, url, onState: onEtat, isPlaying: true };
  return start();
}

async function start(): Promise<void> {
  const current = generation;
  try {
    await audio!.play();
    if (current === generation && loaded?.isPlaying) tell('lecture');
  } catch {
    // Refused by the browser; a pause while it was starting is none
    if (current === generation && loaded?.isPlaying) end('erreur');
  }
}

/** Stops what plays, and what is about to. */
export const arreterVocal = (): void => end('fin');
