/** Voice notes in a conversation. The player is the view's own; a pill shows what it does, whichever pill stands in the list. */
import { fallbackPeaks, resamplePeaks } from '../../core/media/waveform.ts';
import type { Message } from '../../core/store/types.ts';
import { locale, t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { $, $$, el, fmtDuration, icon, setChildren, toast } from '../kit/dom.ts';
import { arreterVocal } from './voix.ts';

/**
 * The pill grows with the length of its note between these two widths, in pixels, so a claimed
 * length of hours can't stretch it.
 */
const VOICE_MIN_WIDTH = 200;
const VOICE_MAX_WIDTH = 312;
const VOICE_WIDTH_PER_SECOND = 3.6;
/** What stands beside the waveform: buttons, duration, margins. */
const VOICE_CHROME = 160;
/**
 * Pixels that each bar takes along the waveform, its gap included.
 */
const VOICE_BAR_STEP = 5;
const VOICE_MIN_BARS = 8;
const VOICE_MAX_BARS = 44;
/**
 * The speed button goes through these in order and then begins again at the first.
 */
const VITESSES_VOCALES = [1, 1.5, 2];
/**
 * Seconds that one arrow key moves the place in a note.
 */
const PAS_CLAVIER_VOCAL = 5;
/** Seconds: a sender may claim any length, and it has to fit into the pill. */
const LONGEST = 86_400;

/**
 * NaN passes through unchanged, so a caller that may hold one has to catch it itself, as
 * _seekVoice does.
 */
const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/**
 * Seconds as the sender gave them. A missing or non-finite length becomes 0, which the callers
 * take as unknown, and a negative one is raised to 0.
 */
const durationOf = ({ attachment }: Message): number => {
  const { duration } = attachment ?? {};
  return Number.isFinite(duration) ? clamp(duration!, 0, LONGEST) : 0;
};

/**
 * Compares the ids in code rather than in a selector, so an id needs no escaping. Null when the
 * message has no pill in the list.
 */
const pillOf = ({ nodes }: ChatView, id: string) =>
  $$('.voice', nodes.messages).find(({ dataset }) => dataset.voice === id) ?? null;

/** How long the loaded note is. A recorded file does not say so itself: then what its sender said counts. */
function playerDuration({ audio, _dureeVocale }: ChatView): number {
  // Before its metadata is there the element reports NaN, and for a stream without a stated length
  // Infinity. The fallback is set by _toggleVoice and may be 0, so callers test the result before
  // dividing by it.
  return Number.isFinite(audio.duration) && audio.duration > 0 ? audio.duration : _dureeVocale;
}

/** The pill of a voice note. */
export function _voiceContent(view: ChatView, msg: Message): HTMLElement {
  const { attachment, id } = msg;
  const duration = durationOf(msg);
  // A note of 10 seconds gets 200 + 36 = 236 pixels; from about 31 seconds on the width stays at
  // 312.
  const width = Math.round(clamp(VOICE_MIN_WIDTH + VOICE_WIDTH_PER_SECOND * duration, VOICE_MIN_WIDTH, VOICE_MAX_WIDTH));
  // With a step of 5, n bars need 5n − 2 pixels, hence the + 2: 236 − 160 + 2 = 78 gives 15 bars.
  const count = clamp(Math.floor((width - VOICE_CHROME + 2) / VOICE_BAR_STEP), VOICE_MIN_BARS, VOICE_MAX_BARS);
  const peaks = attachment?.peaks?.length ? attachment.peaks : fallbackPeaks(attachment?.id || id);
  const stop = (event: Event) => event.stopPropagation();
  const wave: HTMLElement = el(
    'div',
    {
      className: 'voice__wave',
      role: 'slider',
      tabIndex: 0,
      'aria-label': t('chat.voiceSeek'),
      'aria-valuemin': 0,
      'aria-valuemax': Math.round(duration),
      'aria-valuenow': 0,
      on: {
        pointerdown: (event: PointerEvent) => view._debutGlisseVocal(event, msg, wave),
        pointermove: (event: PointerEvent) => {
          // Without a drag that began on this note, a pointer passing over the waveform seeks
          // nothing.
          if (view._voixGlissee?.id !== id) return;
          event.stopPropagation();
          view._seekVoice(msg, view._fractionVocal(event, wave));
        },
        // Were this click to reach the pill, its handler would toggle the note and stop what the
        // press has just started.
        click: (event: MouseEvent) => {
          event.stopPropagation();
          view._seekVoice(msg, view._fractionVocal(event, wave));
        },
        keydown: (event: KeyboardEvent) => view._clavierVocal(event, msg),
      },
    },
    resamplePeaks(peaks, count).map(peak => el('i', { style: { height: `${Math.round(6 + 14 * Math.min(1, peak))}px` } })),
  );
  const speed = el('button', {
    type: 'button',
    className: 'voice__speed',
    dataset: { key: 'speed' },
    title: t('chat.speed'),
    on: {
      pointerdown: stop,
      click: (event: Event) => {
        event.stopPropagation();
        view._cyclerVitesseVocale();
      },
    },
  });
  nameSpeed(view, speed);
  // It has no handler of its own: its click rises to the pill, which toggles the note. That is why
  // the waveform and the speed button hold their clicks back.
  const play = el('button', {
    type: 'button',
    className: 'voice__btn',
    dataset: { key: 'play' },
    'aria-label': t('list.playVoice'),
  });
  const pill = el(
    'div',
    { className: 'voice', dataset: { voice: id }, style: { width: `${width}px` }, on: { click: () => view._toggleVoice(msg) } },
    play,
    wave,
    el('span', { className: 'voice__meta' }, el('span', { text: fmtDuration(duration) }), speed, icon('speaker')),
  );
  // A pill built by a redraw while its note plays takes over the icon and progress at once.
  paint(view, pill, id);
  return pill;
}

/** Shows on a pill whether its note plays, and how far it has come. */
function paint(view: ChatView, pill: HTMLElement, id: string): void {
  const isLoaded = view.playingId === id;
  const play = $('.voice__btn', pill)!;
  const sign = isLoaded && !view.audio.paused ? 'pause' : 'play';
  // The icon is exchanged only when it differs, since this runs at each change of the player.
  if (play.dataset.icon !== sign) setChildren(play, icon(sign));
  play.dataset.icon = sign;
  play.setAttribute('aria-pressed', String(sign === 'pause'));
  // A place chosen while the file still loads goes before the player's own time. A pending
  // fraction of 0 counts too, hence ?? below.
  const pending = view._seekEnAttente?.id === id ? view._seekEnAttente.fraction : null;
  const duration = playerDuration(view);
  paintProgress(pill, pending ?? (isLoaded && duration ? view.audio.currentTime / duration : 0));
}

function paintProgress(pill: HTMLElement, fraction: number): void {
  const ratio = clamp(fraction, 0, 1);
  const wave = $('.voice__wave', pill)!;
  for (const [at, bar] of [...wave.children].entries()) {
    // A bar lights up once its right end is reached: of 15 bars at ratio 0.5, the first 7.
    bar.classList.toggle('is-played', (at + 1) / wave.childElementCount <= ratio);
  }
  // The slider counts in seconds, so the ratio is scaled by the maximum set when the pill was
  // built.
  wave.setAttribute('aria-valuenow', String(Math.round(ratio * Number(wave.ariaValueMax))));
}

/** Every pill that stands in the list shows what the player does. */
function paintVoices(view: ChatView): void {
  for (const pill of $$('.voice', view.nodes.messages)) paint(view, pill, pill.dataset.voice!);
}

export async function _toggleVoice(view: ChatView, msg: Message): Promise<void> {
  // A second press stops and rewinds the note. If it was already paused, the code goes on below
  // and loads it anew from the beginning.
  if (view.playingId === msg.id) {
    const { paused } = view.audio;
    view._stopVoice();
    if (!paused) return; // the device may have paused it, as for a phone call: then the pill offers to play
  }
  if (msg.attachment?.depot?.economie) {
    forgetSeek(view, msg.id);
    await view.app.demanderTelechargement(msg);
    return;
  }
  // A fresh symbol tells even two requests for the same note apart. _stopVoice clears the field,
  // so stopping during the load also abandons it.
  const asked = Symbol(msg.id);
  view._voixDemandee = asked;
  // A failed read and a missing attachment both end in the branch without a file.
  const file = msg.attachment && (await view.app.getAttachmentBlob(msg).catch(() => null));
  if (view._voixDemandee !== asked) return; // another note was chosen meanwhile
  if (!file) {
    forgetSeek(view, msg.id);
    toast(t('chat.fileMissing'), 'error');
    return;
  }
  arreterVocal();
  // _stopVoice clears the pending seek and the request, so both are put back after it; otherwise a
  // note started from its waveform would begin at 0.
  const seek = view._seekEnAttente?.id === msg.id ? view._seekEnAttente : null;
  view._stopVoice();
  view._seekEnAttente = seek;
  view._voixDemandee = asked;
  const { audio } = view;
  audio.src = view._urlFor(msg.attachment!.id, file);
  audio.defaultPlaybackRate = view._vitesseVocale;
  audio.playbackRate = view._vitesseVocale; // a new source takes it away
  view.playingId = msg.id;
  view._dureeVocale = durationOf(msg);
  // Stopping or changing the source also rejects this promise. The check keeps such a late
  // rejection from stopping the note that came after.
  audio.play().catch(() => view._voixDemandee === asked && view._stopVoice()); // refused: the pill offers to play
  paintVoices(view);
}

/** A note that does not play begins nowhere either. */
function forgetSeek(view: ChatView, id: string): void {
  // Only this note's own seek is dropped. The repaint takes back the progress that _seekVoice had
  // already drawn.
  if (view._seekEnAttente?.id === id) view._seekEnAttente = null;
  paintVoices(view);
}

export function _stopVoice(view: ChatView): void {
  const { audio } = view;
  audio.pause();
  if (view.playingId) audio.currentTime = 0;
  // Cleared before the repaint, so that the pills fall back to the play sign and to no progress.
  view.playingId = null;
  view._seekEnAttente = null;
  view._voixDemandee = null;
  paintVoices(view);
}

export function _cyclerVitesseVocale(view: ChatView): void {
  // An unlisted speed gives index −1 and so the first entry; after 2 the index runs past the end
  // and the speed returns to 1.
  const next = VITESSES_VOCALES.indexOf(view._vitesseVocale) + 1;
  view._vitesseVocale = VITESSES_VOCALES[next] ?? 1;
  // The default rate serves the next source, the other one the note that is loaded now.
  view.audio.defaultPlaybackRate = view._vitesseVocale;
  view.audio.playbackRate = view._vitesseVocale;
  for (const button of $$('.voice__speed', view.nodes.messages)) nameSpeed(view, button);
}

function nameSpeed(view: ChatView, button: HTMLElement): void {
  const speed = view._libelleVitesse(view._vitesseVocale);
  button.textContent = `${speed}×`;
  button.ariaLabel = t('chat.speedValue', { v: speed });
}

export const _libelleVitesse = (_view: ChatView, speed: number): string => speed.toLocaleString(locale());

export function _debutGlisseVocal(view: ChatView, event: PointerEvent, msg: Message, wave: HTMLElement): void {
  if (event.button !== 0) return;
  event.preventDefault();
  event.stopPropagation();
  wave.focus({ preventScroll: true });
  if (msg.attachment?.depot?.economie) return; // the click alone asks for the file, once
  // Set before the seek, because pointermove reads it to know that a drag is on.
  view._voixGlissee = { id: msg.id };
  try {
    // With the capture, moves that leave the narrow waveform still reach it.
    wave.setPointerCapture(event.pointerId);
  } catch {
    // the press was over before it was heard
  }
  // A redraw may exchange the pill under the finger: the drag ends with its pointer, wherever that is let go
  const onEnd = ({ pointerId }: PointerEvent) => {
    // Another finger let go elsewhere does not end this drag.
    if (pointerId !== event.pointerId) return;
    view._finGlisseVocal();
    window.removeEventListener('pointerup', onEnd, true);
    window.removeEventListener('pointercancel', onEnd, true);
  };
  window.addEventListener('pointerup', onEnd, true);
  window.addEventListener('pointercancel', onEnd, true);
  view._seekVoice(msg, view._fractionVocal(event, wave));
}

export function _finGlisseVocal(view: ChatView): void {
  view._voixGlissee = null;
}

export function _fractionVocal(_view: ChatView, event: MouseEvent, wave: HTMLElement): number {
  const { left, width } = wave.getBoundingClientRect();
  // At left 100 and width 80, a press at 140 gives 0.5. A waveform without width gives 0 instead
  // of a division by zero.
  return width ? clamp((event.clientX - left) / width, 0, 1) : 0;
}

export function _seekVoice(view: ChatView, msg: Message, fraction: number): void {
  // The fallback turns NaN into 0, as setting currentTime to NaN would throw.
  const part = clamp(fraction, 0, 1) || 0;
  const duration = playerDuration(view);
  // Seeking directly needs this note loaded, its metadata read and a known length. Otherwise the
  // fraction is kept, and the loadedmetadata handler in bindPlayer applies it; further moves
  // meanwhile overwrite it, so the last place counts.
  if (view.playingId === msg.id && view.audio.readyState && duration) {
    view.audio.currentTime = part * duration;
    view._majProgressionVocal(msg.id, part);
    if (view.audio.paused) view.audio.play().catch(() => view.playingId === msg.id && view._stopVoice());
    return;
  }
  view._seekEnAttente = { id: msg.id, fraction: part };
  view._majProgressionVocal(msg.id, part);
  void view._assurerLectureVocal(msg);
}

export async function _assurerLectureVocal(view: ChatView, msg: Message): Promise<void> {
  // A drag calls this with each move. Without this check each would start another load, and
  // _toggleVoice would stop a note that already plays.
  if (view.playingId === msg.id || view._chargementVocal === msg.id) return;
  view._chargementVocal = msg.id;
  try {
    await view._toggleVoice(msg);
  } finally {
    // Another note may have taken the field during the wait; its mark has to stay.
    if (view._chargementVocal === msg.id) view._chargementVocal = null;
  }
}

export function _clavierVocal(view: ChatView, event: KeyboardEvent, msg: Message): void {
  const duration = durationOf(msg);
  const position = view.playingId === msg.id ? view.audio.currentTime : 0;
  // Targets may lie outside the note, as 3 − 5 = −2; _seekVoice clamps them. At 12 of 20 seconds
  // ArrowRight gives 17 / 20 = 0.85.
  const target = {
    ArrowRight: position + PAS_CLAVIER_VOCAL,
    ArrowLeft: position - PAS_CLAVIER_VOCAL,
    Home: 0,
    End: duration,
  }[event.key];
  // Compared with undefined because 0 is a valid target. Other keys keep their usual effect.
  if (!duration || target === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  view._seekVoice(msg, target / duration);
}

export function _majProgressionVocal(view: ChatView, id: string, fraction: number): void {
  const pill = pillOf(view, id);
  if (pill) paintProgress(pill, fraction);
}

export function _updateVoiceProgress(view: ChatView): void {
  const duration = playerDuration(view);
  // While a seek waits, the player's time would pull the bars back from the chosen place.
  if (view.playingId && duration && !view._seekEnAttente) {
    view._majProgressionVocal(view.playingId, view.audio.currentTime / duration);
  }
}

/** Follows the view's player. */
export function bindPlayer(view: ChatView): void {
  const { audio } = view;
  audio.addEventListener('timeupdate', () => view._updateVoiceProgress());
  audio.addEventListener('ended', () => view._stopVoice());
  // Listening to the player itself also catches pauses that no pill asked for.
  for (const change of ['play', 'pause']) audio.addEventListener(change, () => paintVoices(view));
  audio.addEventListener('loadedmetadata', () => {
    const seek = view._seekEnAttente;
    const duration = playerDuration(view);
    if (!seek || seek.id !== view.playingId || !duration) return;
    // Cleared first, since _updateVoiceProgress draws nothing while a seek is pending.
    view._seekEnAttente = null;
    audio.currentTime = seek.fraction * duration;
    view._updateVoiceProgress();
  });
}
