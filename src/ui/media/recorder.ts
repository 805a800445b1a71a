/** Speaking into a conversation: the clip is recorded while the button is held, and leaves when it is let go. */
import { voicePeaks } from '../../core/media/waveform.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { fmtDuration, holdPage, setChildren, toast, toldToWait } from '../kit/dom.ts';
import { arreterVocal } from './voix.ts';

const BITS = 32_000;
const CHUNK = 250;
const CLOCK = 200;
/** Milliseconds between the presses of a double one. On a phone the second one on the send button meets this one, which has taken its place. */
const ECHO = 300;
/** Seconds. */
const LONGEST = 180;
const SHORTEST = 0.6;

/** One press of the button, from the question for the microphone on. */
export interface Recording {
  chatId: ChatId;
  /** Null until the microphone is there. */
  recorder: MediaRecorder | null;
  startedAt: number;
  timer: ReturnType<typeof setInterval> | undefined;
  isOver: boolean;
  isCancelled: boolean;
}

/** The form in which this browser records; null when it can't. */
function recordingType(): string | null {
  if (!('MediaRecorder' in window)) return null;
  return ['audio/webm;codecs=opus', 'audio/webm'].find(type => MediaRecorder.isTypeSupported(type)) ?? null;
}

/** A tap records nothing: whoever expected it to begin a recording reads how one is made. */
const tellToHold = ({ isCancelled }: Recording) => !isCancelled && toast(t('chat.voiceHold'));

export async function startRecording(view: ChatView): Promise<void> {
  const { app, chatId, nodes } = view;
  const type = recordingType();
  if (view._enregistrement || !chatId || !type) return;
  const pause = app.secondesAvantEnvoi(chatId);
  if (pause > 0) {
    toast(t('chat.slowMode', { s: pause }));
    return;
  }
  const recording: Recording = { chatId, recorder: null, startedAt: 0, timer: undefined, isOver: false, isCancelled: false };
  view._enregistrement = recording;
  const release = holdPage();
  const leave = () => {
    release();
    if (view._enregistrement === recording) view._enregistrement = null;
  };
  // What plays would be heard in the recording
  view._stopVoice();
  arreterVocal();

  let stream: MediaStream;
  try {
    stream = await navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: true, noiseSuppression: true } });
  } catch {
    leave();
    toast(t('toast.micDenied'), 'error');
    return;
  }
  const close = () => {
    for (const track of stream.getTracks()) track.stop();
    clearInterval(recording.timer);
    nodes.recorder?.classList.add('hidden');
    leave();
  };
  if (recording.isOver) {
    close(); // the button was let go during the question
    tellToHold(recording);
    return;
  }

  const chunks: Blob[] = [];
  try {
    const recorder = new MediaRecorder(stream, { mimeType: type, audioBitsPerSecond: BITS });
    recorder.addEventListener('dataavailable', ({ data }) => data.size && chunks.push(data));
    recorder.addEventListener('stop', () => {
      const seconds = (Date.now() - recording.startedAt) / 1000;
      if (seconds < SHORTEST) tellToHold(recording);
      else if (!recording.isCancelled && chunks.length) {
        void send(view, recording.chatId, new Blob(chunks, { type }), seconds, type);
      }
      close();
    });
    recorder.start(CHUNK);
    recording.recorder = recorder;
  } catch {
    close();
    toast(t('toast.micDenied'), 'error');
    return;
  }
  recording.startedAt = Date.now();
  const showTime = (seconds: number) => nodes.recorderTime && setChildren(nodes.recorderTime, fmtDuration(seconds));
  showTime(0);
  nodes.recorder?.classList.remove('hidden');
  recording.timer = setInterval(() => {
    const seconds = (Date.now() - recording.startedAt) / 1000;
    showTime(Math.min(seconds, LONGEST));
    if (seconds > LONGEST) view.stopRecording(false);
  }, CLOCK);
}

/** What Escape has cancelled, the release after it does not send. */
export function stopRecording(view: ChatView, cancel: boolean): void {
  const recording = view._enregistrement;
  if (!recording || recording.isOver) return;
  recording.isOver = true;
  recording.isCancelled = cancel;
  if (recording.recorder?.state !== 'inactive') recording.recorder?.stop();
}

const stamp = () => new Date().toISOString().slice(0, 19).replace(/\D/g, '-');

async function send(view: ChatView, chatId: ChatId, clip: Blob, seconds: number, mime: string): Promise<void> {
  const name = `vocal-${stamp()}.webm`;
  const release = holdPage(); // until the clip is on the disk, or in the tray
  try {
    const peaks = await voicePeaks(clip);
    await view.app.sendAttachment(chatId, clip, { name, mime, kind: 'voice', duration: Math.round(seconds), peaks });
    if (view.chatId !== chatId) return;
    view.renderMessages();
    view.scrollToBottom();
  } catch (error) {
    // It waits in the tray of its conversation, as every piece does that could not leave
    view._ajouterPiecesJointes([new File([clip], name, { type: mime })], { chatId });
    if (!toldToWait(error)) toast((error as Error).message || t('chat.sendFailed'), 'error');
  } finally {
    release();
  }
}

/** A held pointer records, and so does a held key. */
export function bindRecorder(view: ChatView): void {
  const { voice, send } = view.nodes;
  if (!recordingType()) return;
  delete voice.dataset.awaits;
  /** The pointer that holds the button; null when a key does. */
  let holder: number | null = null;
  const start = (pointer: number | null) => {
    if (view.recording) return;
    holder = pointer;
    void view.startRecording();
  };
  const isPress = ({ key }: KeyboardEvent) => key === ' ' || key === 'Enter';
  const stop = () => view.stopRecording(false);
  const onRelease = ({ pointerId }: PointerEvent) => pointerId === holder && stop();

  let sentAt = Number.NEGATIVE_INFINITY;
  send.addEventListener('click', ({ timeStamp }) => {
    sentAt = timeStamp;
  });
  voice.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    event.preventDefault();
    if (event.timeStamp - sentAt > ECHO) start(event.pointerId);
  });
  voice.addEventListener('keydown', event => {
    if (!isPress(event)) return;
    event.preventDefault();
    if (!event.repeat) start(null);
  });
  voice.addEventListener('pointerleave', onRelease);
  voice.addEventListener('blur', stop);
  // Wherever it is let go: another conversation may show its send button in this place meanwhile
  window.addEventListener('pointerup', onRelease, true);
  window.addEventListener('pointercancel', onRelease, true);
  window.addEventListener('keyup', event => holder === null && isPress(event) && stop(), true);
  voice.addEventListener('contextmenu', event => event.preventDefault()); // a long touch is a recording here

  // Before all others: it must not leave the conversation or a reply as well
  const onEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !view.recording) return;
    event.preventDefault();
    event.stopPropagation();
    view.stopRecording(true);
  };
  document.addEventListener('keydown', onEscape, true);
}
