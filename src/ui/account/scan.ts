// The scanner: takes an invitation or a pairing from the camera, from a picture of the code, or from the link itself.
import { type ScanTarget, scanTargetFromSaisie } from '../../core/account/scan-target.ts';
import { t } from '../../i18n/index.ts';
import { el, icon, isDrawable, type ModalHandle, openModal, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const SCAN_INTERVAL = 400;
/** Longest side at which an imported picture is read. */
const PICTURE_MAX = 1600;

/** The platform's own reader, which not every browser has. */
interface Detector {
  detect: (image: CanvasImageSource) => Promise<{ rawValue: string }[]>;
}
declare global {
  var BarcodeDetector: (new (options: { formats: string[] }) => Detector) | undefined;
}

/** Whether the platform reads codes by itself. */
export const scanSupported = (): boolean => typeof BarcodeDetector === 'function';

type Decoder = typeof import('qr/decode.js').decodeQR;

let decoder: Promise<Decoder | null> | undefined;

/** The decoder for where the platform has none, or finds nothing. Asked for once: a page that did not get it does without. */
function loadDecoder(): Promise<Decoder | null> {
  decoder ??= import('qr/decode.js').then(
    ({ decodeQR }) => decodeQR,
    error => {
      console.warn('[kelvo] lecteur de QR codes non chargé', error);
      return null;
    },
  );
  return decoder;
}

async function detect(source: CanvasImageSource): Promise<string | null> {
  if (!scanSupported()) return null;
  try {
    const [found] = await new BarcodeDetector!({ formats: ['qr_code'] }).detect(source);
    return found?.rawValue ?? null;
  } catch {
    return null; // there, but out of service: the decoder reads instead
  }
}

function draw(source: CanvasImageSource, width: number, height: number): HTMLCanvasElement {
  const canvas = el('canvas', { width, height });
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  // What is transparent in a picture was seen on white
  context.fillStyle = '#ffffff';
  context.fillRect(0, 0, width, height);
  context.drawImage(source, 0, 0, width, height);
  return canvas;
}

async function decode(canvas: HTMLCanvasElement, options?: Parameters<Decoder>[1]): Promise<string | null> {
  const decodeQR = await loadDecoder();
  try {
    return decodeQR?.(canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height), options) ?? null;
  } catch {
    return null; // its way to say that there is no code
  }
}

const readFrame = async (video: HTMLVideoElement) =>
  (await detect(video)) ?? (await decode(draw(video, video.videoWidth, video.videoHeight)));

/** The text of the code in a picture; null for a file without one. */
async function readPicture(file: File): Promise<string | null> {
  if (!file.type.startsWith('image/')) return null;
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    if (!(await isDrawable(image.src))) return null;
    await image.decode();
    const scale = Math.min(1, PICTURE_MAX / Math.max(image.naturalWidth, image.naturalHeight));
    const side = (length: number) => Math.max(1, Math.round(length * scale));
    const canvas = draw(image, side(image.naturalWidth), side(image.naturalHeight));
    return (await detect(canvas)) ?? (await decode(canvas, { effort: Infinity, timeLimit: 1000 }));
  } catch {
    return null; // not a picture that this browser can show
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

/** Shows what the rear camera sees and reads it until `signal` ends. Fails when there is no camera, none is granted, or it is lost. */
async function watch(video: HTMLVideoElement, signal: AbortSignal, onText: (text: string) => void): Promise<void> {
  const stream = await navigator.mediaDevices.getUserMedia({
    video: { facingMode: 'environment', width: { ideal: 1280 }, height: { ideal: 720 } },
  });
  const track = stream.getVideoTracks()[0]!;
  // Whoever holds a code up to a laptop moves it as before a mirror
  video.classList.toggle('is-mirror', track.getSettings().facingMode !== 'environment');
  video.srcObject = stream;
  let isReading = false;
  const timer = setInterval(async () => {
    if (isReading || video.readyState < video.HAVE_CURRENT_DATA) return;
    isReading = true;
    const text = await readFrame(video).catch(() => null);
    isReading = false;
    if (text !== null) onText(text);
  }, SCAN_INTERVAL);
  try {
    await new Promise<void>((resolve, reject) => {
      if (signal.aborted) resolve();
      signal.addEventListener('abort', () => resolve());
      track.addEventListener('ended', () => reject(new DOMException('camera lost', 'NotReadableError')));
    });
  } finally {
    clearInterval(timer);
    track.stop();
    video.srcObject = null; // else the stream keeps it, and the whole dialog with it
  }
}

/** Goes where a contact's or a group's invitation leads. */
async function follow(ui: Ui, target: Exclude<ScanTarget, { type: 'pair' }>): Promise<void> {
  if (target.type === 'contact') {
    toast(t('scan.contact', { id: target.id }), 'success');
    ui.openAddContact(target.id);
    return;
  }
  toast(t('scan.group'), 'success');
  try {
    await ui.joinGroupFromLink(target.groupId, target.inviterId, target.jeton);
  } catch (error) {
    console.warn('[kelvo] invitation de groupe non traitée', error);
    toast(t('group.err.inconnue'), 'error');
  }
}

/** Opens the scanner. Without a `Ui` invitations lead nowhere, and a pairing is taken only where `onPair` is given. */
export function openScanModal(ui: Ui | null = null, { onPair }: { onPair?: (secret: string) => void } = {}): ModalHandle {
  const closing = new AbortController();
  const { signal } = closing;

  const status = el('p', { className: 'scan__status', role: 'status', text: t('scan.present') });
  const say = (key: string, { failed = false, reason = '' } = {}) => {
    const text = reason ? `${t(key)} (${reason})` : t(key);
    // A screen reader says each change, and the camera may see the same code for long
    if (status.textContent !== text) status.textContent = text;
    status.classList.toggle('is-danger', failed);
  };

  const handle = (text: string) => {
    if (signal.aborted) return;
    const target = scanTargetFromSaisie(text);
    if (!target) return say('scan.notKelvo', { failed: true });
    if (target.type === 'pair' && !onPair) return say('scan.pairUnavailable', { failed: true });
    dialog.close();
    navigator.vibrate?.(30);
    if (target.type === 'pair') {
      toast(t('scan.pair'), 'success');
      onPair!(target.secret);
    } else if (ui) void follow(ui, target);
  };

  const canFilm = !!navigator.mediaDevices?.getUserMedia;
  const video = el('video', { muted: true, autoplay: true, playsInline: true });
  const camera = el('div', { className: 'scan__camera' }, icon('camera'), video, el('span', { className: 'scan__reticle' }));
  const startCamera = async () => {
    const canRead = (await loadDecoder()) || scanSupported();
    if (signal.aborted) return;
    if (!canRead || !canFilm) {
      camera.remove();
      return say('scan.cameraUnavailable');
    }
    try {
      await watch(video, signal, handle);
    } catch (error) {
      camera.remove();
      say('scan.cameraUnavailable', { failed: true, reason: (error as Error).name });
    }
  };

  let latest: File | undefined;
  const importPicture = async () => {
    const file = picker.files?.[0];
    picker.value = '';
    if (!file) return;
    latest = file;
    say('scan.decoding');
    const text = await readPicture(file);
    if (signal.aborted || latest !== file) return;
    if (text === null) say('scan.badImage', { failed: true });
    else handle(text);
  };
  const picker = el('input', { type: 'file', accept: 'image/*', hidden: true, on: { change: importPicture } });

  const link = el('input', {
    placeholder: t('scan.pastePlaceholder'),
    'aria-label': t('scan.pastePlaceholder'),
    autocomplete: 'off',
    autocapitalize: 'off',
    on: {
      keydown: (event: KeyboardEvent) => {
        if (event.key !== 'Enter' || event.isComposing) return;
        event.preventDefault();
        handle(link.value);
      },
    },
  });
  link.spellcheck = false;

  const dialog = openModal({
    title: t('scan.title'),
    body: el(
      'div',
      { className: 'scan' },
      status,
      canFilm && camera,
      picker,
      el(
        'button',
        { type: 'button', className: 'btn btn--block', on: { click: () => picker.click() } },
        icon('image'),
        t('scan.upload'),
      ),
      el(
        'div',
        { className: 'scan__link field' },
        link,
        el('button', { type: 'button', className: 'btn', text: t('scan.useLink'), on: { click: () => handle(link.value) } }),
      ),
    ),
    actions: [{ label: t('modal.close'), className: 'btn--ghost', onClick: () => ui?.renderAll() }],
    onClose: () => closing.abort(),
  });
  void startCamera();
  return dialog;
}
