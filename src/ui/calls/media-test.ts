// The dialog that tries microphone, camera and loudspeakers.
import { bytesToB64 } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { el, icon, type ModalHandle, openModal, toast } from '../kit/dom.ts';
import { stopTracks } from './capture.ts';
import {
  applySink,
  DEFAULT_DEVICE,
  type DeviceEntry,
  FFT_SIZE,
  levelOf,
  listDevices,
  mediaReason,
  speakerSelectionSupported,
} from './devices.ts';

/**
 * Milliseconds between two readings of the meter. The fall of the bar is counted per reading, so
 * another interval also changes how fast it sinks: ten readings a second leave about 35% of a peak
 * after one second.
 */
const METER_EVERY = 100;

export function deviceSelect(
  devices: DeviceEntry[],
  { fallbackLabel = 'Périphérique par défaut' }: { fallbackLabel?: string } = {},
): HTMLSelectElement {
  // The empty id stands for the default device. It is first in the list and hence selected in a
  // new one, and exactly() turns it into no constraint at all.
  const options = [{ deviceId: '', label: fallbackLabel }, ...devices];
  return el(
    'select',
    { className: 'select' },
    options.map(({ deviceId, label }) => el('option', { value: deviceId, text: label })),
  );
}

const RATE = 8000;
const TONE_SECONDS = 1.2;

/** A sound of two pitches, as a WAV file of one channel and 16 bits. */
function toneDataUrl(): string {
  // 8000 × 1.2 gives 9600 samples, so the file has 44 + 19200 bytes. The product has to be a whole
  // number: with a fraction, the last sample would be written past the end of the buffer.
  const count = RATE * TONE_SECONDS;
  const file = new DataView(new ArrayBuffer(44 + 2 * count));
  const text = (at: number, letters: string) => {
    for (const [n, letter] of [...letters].entries()) file.setUint8(at + n, letter.charCodeAt(0));
  };
  text(0, 'RIFF');
  // Counts what follows these first eight bytes: the 36 remaining bytes of the header and the
  // samples, here 19236. Numbers in a WAV file are little-endian, hence the true in each of these
  // calls.
  file.setUint32(4, 36 + 2 * count, true);
  text(8, 'WAVEfmt ');
  file.setUint32(16, 16, true);
  file.setUint16(20, 1, true); // PCM
  file.setUint16(22, 1, true);
  file.setUint32(24, RATE, true);
  // Bytes per second, then bytes per sample frame. Both follow from one channel of two bytes and
  // must change with the channel count or the sample width.
  file.setUint32(28, 2 * RATE, true);
  file.setUint16(32, 2, true);
  file.setUint16(34, 16, true);
  text(36, 'data');
  file.setUint32(40, 2 * count, true);
  for (let n = 0; n < count; n++) {
    const at = n / RATE;
    // Each second starts with half a second at 660 Hz and goes on at 880 Hz. With 1.2 seconds one
    // hears low, high, then 0.2 seconds of low again.
    const frequency = at % 1 < 0.5 ? 660 : 880;
    // Rises from 0 to 1 in the first eighth of a second and falls back in the last sixth, so that
    // the sound neither starts nor stops with a click. At 0.0625 s the factor is 0.5.
    const envelope = Math.min(1, 8 * at) * Math.min(1, 6 * (TONE_SECONDS - at));
    // The peak of 12,000 stays well below 32,767, the limit of a signed 16-bit sample.
    file.setInt16(44 + 2 * n, Math.round(Math.sin(2 * Math.PI * frequency * at) * 12_000 * envelope), true);
  }
  return `data:audio/wav;base64,${bytesToB64(file.buffer)}`;
}

/** One device of the test: a list, a line that says how it stands, and a button that opens or releases it. */
function testBlock(title: string, state: string, button: string, sign: string, ...shown: HTMLElement[]) {
  // Holds just the default entry until refresh() fills in the devices.
  const select = deviceSelect([]);
  select.ariaLabel = title;
  const line = el('p', { className: 'soft', role: 'status', text: state });
  const press = el('button', { type: 'button', className: 'btn' });
  const label = (text: string, name: string) => press.replaceChildren(icon(name), text);
  label(button, sign);
  const block = el(
    'section',
    { className: 'media-test' },
    el('h3', { text: title }),
    el('div', { className: 'field' }, select),
    line,
    shown,
    press,
  );
  // Sets the error style anew with each message, so an ordinary one also clears the look of a
  // failure before it.
  const say = (text: string, isError = false) => {
    line.textContent = text;
    line.classList.toggle('is-error', isError);
  };
  return { block, select, press, say, label };
}

/** Opens the dialog that tries microphone, camera and loudspeakers; what it opens closes with it. */
export function openMediaTest(): ModalHandle {
  const bar = el('span', { className: 'media-test__level' });
  const preview = el('video', { className: 'media-test__preview', muted: true, autoplay: true, playsInline: true });
  const microphone = testBlock(
    'Microphone',
    'Choisissez un micro puis autorisez l’accès.',
    'Activer le micro',
    'mic',
    el('div', { className: 'media-test__meter' }, bar),
  );
  const camera = testBlock('Caméra', 'L’aperçu s’affiche ici.', 'Activer la caméra', 'video', preview);
  const output = testBlock(
    'Haut-parleurs',
    speakerSelectionSupported()
      ? 'Lancez la tonalité : si vous ne l’entendez pas, changez de sortie.'
      : 'Ce navigateur ne permet pas de choisir la sortie audio : le son suit le périphérique par défaut du système.',
    'Tonalité de test',
    'speaker',
  );
  // Read after each wait for a device: the dialog may have been closed meanwhile, and onClose can
  // stop only what had been stored by then.
  let isOpen = true;
  // Not null while the microphone is open; the button decides by it whether a press opens or
  // releases. The picture does the same for the camera.
  let sound: MediaStream | null = null;
  let picture: MediaStream | null = null;
  let context: AudioContext | null = null;
  let meter: ReturnType<typeof setInterval> | undefined;

  // Fills the three lists anew and keeps each choice whose device is still there. It runs at the
  // start, when devices come or go, after a device was opened, and before the tone.
  const refresh = async () => {
    const list = await listDevices();
    for (const [{ select }, devices] of [
      [microphone, list.audioInputs],
      [camera, list.videoInputs],
      [output, list.audioOutputs],
    ] as const) {
      // Has to be read before the options are replaced, since that resets the selection.
      const chosen = select.value;
      select.replaceChildren(...deviceSelect(devices).children);
      // A chosen device that was unplugged falls back to the default entry; its old id would match
      // no option and leave the list blank.
      select.value = devices.some(({ deviceId }) => deviceId === chosen) ? chosen : '';
    }
    if (!list.labelled) microphone.say('Autorisez le micro pour voir les noms des périphériques.');
    return list;
  };

  /** Null when the dialog was closed while the person was asked. */
  const open = async (constraints: MediaStreamConstraints): Promise<MediaStream | null> => {
    // A refusal is thrown on to the caller, which words it for its own block.
    const stream = await navigator.mediaDevices.getUserMedia(constraints);
    if (isOpen) return stream;
    stopTracks(stream);
    return null;
  };
  // With exact, the request fails when the chosen device cannot be opened, instead of quietly
  // testing another one. An empty value leaves the choice to the browser.
  const exactly = ({ value }: HTMLSelectElement) => (value ? { deviceId: { exact: value } } : {});

  const measure = (stream: MediaStream) => {
    // Made at the first use and kept for later ones; releasing the microphone leaves it open, and
    // onClose closes it.
    context ??= new AudioContext();
    context.resume().catch(() => {}); // the bar stays at zero
    // The analyser is not connected to the loudspeakers, so nobody hears himself and no feedback
    // arises.
    const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE });
    context.createMediaStreamSource(stream).connect(analyser);
    const samples = new Uint8Array(analyser.frequencyBinCount);
    let peak = 0;
    meter = setInterval(() => {
      // Rises at once and sinks by a tenth per reading: after 0.5, silence gives 0.45, then 0.405.
      // Short sounds thus stay visible.
      peak = Math.max(peak * 0.9, levelOf(analyser, samples));
      // A peak of 0.5 fills 80% of the bar, and from 0.625 upwards it is full.
      bar.style.width = `${Math.min(100, Math.round(peak * 160))}%`;
    }, METER_EVERY);
  };
  const releaseMicrophone = () => {
    // The timer goes first, so that no later reading moves the bar away from zero again.
    clearInterval(meter);
    stopTracks(sound);
    sound = null;
    bar.style.width = '0%';
    microphone.label('Activer le micro', 'mic');
    microphone.say('Micro libéré.');
  };
  const openMicrophone = async () => {
    try {
      sound = await open({ audio: { ...exactly(microphone.select) } });
      if (!sound) return;
      // Browsers tell the names of devices once access is granted, so the list is read again here.
      // It comes before the message below, because refresh() may write to the same line.
      await refresh();
      // If the dialog was closed during the refresh, onClose has already stopped the stream and
      // cleared the timer; measuring now would start one that nobody clears.
      if (!isOpen) return;
      measure(sound);
      microphone.label('Libérer le micro', 'mic-off');
      microphone.say(
        'Parlez : la barre doit bouger. Si elle reste à zéro, Windows coupe peut-être le micro (Paramètres → Confidentialité → Microphone).',
      );
    } catch (error) {
      microphone.say(`Micro inaccessible : ${mediaReason(error, 'micro')}`, true);
    }
  };
  const releaseCamera = () => {
    stopTracks(picture);
    picture = null;
    preview.srcObject = null;
    camera.label('Activer la caméra', 'video');
    camera.say('Caméra libérée.');
  };
  const openCamera = async () => {
    try {
      // The device is a demand, the width a mere wish: a camera with a smaller picture still
      // opens.
      picture = await open({ video: { ...exactly(camera.select), width: { ideal: 1280 } } });
      if (!picture) return;
      preview.srcObject = picture;
      await refresh();
      // Shows what the camera really delivers, which may differ from the width asked for.
      const { width = '?', height = '?' } = picture.getVideoTracks()[0]!.getSettings();
      camera.label('Libérer la caméra', 'close');
      camera.say(`Image reçue : ${width}×${height}.`);
    } catch (error) {
      camera.say(`Caméra inaccessible : ${mediaReason(error, 'caméra')}`, true);
    }
  };
  const playTone = async () => {
    // The choice is read after the refresh, which may have reset it to the default because the
    // device is gone.
    const { audioOutputs } = await refresh();
    const { value } = output.select;
    const label = audioOutputs.find(({ deviceId }) => value && deviceId === value)?.label ?? DEFAULT_DEVICE;
    const tone = new Audio(toneDataUrl());
    // The output is set before playing, so that the tone starts there. The result is kept, as
    // playing can succeed although the browser refused the output.
    const followed = await applySink([tone], value);
    try {
      await tone.play();
    } catch (error) {
      const { name } = error as Error;
      output.say(`Lecture impossible : ${name}. Cliquez d’abord dans la page (politique d’autoplay).`, true);
      return;
    }
    toast(`Tonalité envoyée vers : ${label}`, 'info', 4000);
    // Where outputs cannot be chosen, the line keeps its first text, which explains just that.
    if (!speakerSelectionSupported()) return;
    output.say(
      followed
        ? `Tonalité jouée sur « ${label} ». Vous ne l’entendez pas ? Choisissez une autre sortie.`
        : `Sortie « ${label} » refusée par le navigateur : choisissez la sortie par défaut.`,
    );
  };

  /** One press at a time: a second one would open a second device. */
  const onPress = ({ press }: typeof microphone, run: () => unknown) => {
    let isRunning = false; // a disabled button would lose the focus, and Escape with it
    // Further presses are dropped, not queued, until the running one is done.
    press.onclick = async () => {
      if (isRunning) return;
      isRunning = true;
      await run();
      isRunning = false;
    };
  };
  // The state is looked at when the button is pressed, so one button serves for both directions.
  onPress(microphone, () => (sound ? releaseMicrophone() : openMicrophone()));
  onPress(camera, () => (picture ? releaseCamera() : openCamera()));
  onPress(output, playTone);

  // Kept under a name because the listener can be removed only with the same function.
  const onDevices = () => void refresh();
  navigator.mediaDevices?.addEventListener('devicechange', onDevices);
  void refresh();
  return openModal({
    title: 'Tester micro, caméra et haut-parleurs',
    body: el('div', { className: 'media-tests' }, microphone.block, camera.block, output.block),
    actions: [{ label: t('modal.close'), className: 'btn--primary' }],
    wide: true,
    onClose() {
      // Comes first: a request that is still waiting for an answer then finds the dialog closed
      // and stops its own stream.
      isOpen = false;
      navigator.mediaDevices?.removeEventListener('devicechange', onDevices);
      clearInterval(meter);
      stopTracks(sound);
      stopTracks(picture);
      if (context?.state !== 'closed') void context?.close();
    },
  });
}
