/*
 * Turns an image file into a square avatar that the user frames by hand. The file is checked for
 * type and size, then decoded while a dialog is already open; drag, pinch, wheel, keys and slider
 * all change one shared zoom and offset, which a single function clamps and draws. On confirmation
 * that same state is converted back into a square in the photo's own pixels and handed to the
 * encoder. Whichever way the dialog ends, the first result settles the promise and frees the
 * bitmap and the preview URL.
 */
import { t } from '../../i18n/index.ts';
import { el, icon, openModal, toast } from '../kit/dom.ts';
import { borner, encodeAvatar, type Square } from './image-avatar.ts';

/**
 * In bytes: 20 MiB, or 20,971,520. A file of exactly this size still passes.
 */
const AVATAR_FILE_MAX = 20 * 1024 * 1024;
/**
 * Pixels on the photo's shorter side. Below this the user is warned but may go on.
 */
const SHARP_FROM = 512;
const ZOOM_MAX = 4;
/**
 * Stage pixels for one press of an arrow key, whatever the zoom.
 */
const STEP = 12;
const ZOOM_STEP = 0.08;

interface Point {
  x: number;
  y: number;
}

/** Turned as it was held: the photo's own metadata say so. */
async function chargerBitmap(file: File): Promise<ImageBitmap> {
  try {
    // The await matters: returning the bare promise would let its rejection slip past the catch,
    // and the second attempt would never run.
    return await createImageBitmap(file, { imageOrientation: 'from-image' });
  } catch {
    // A platform that does not know the option refuses it
    return createImageBitmap(file);
  }
}

/** Lets the user cut an avatar out of a photo: its data URL, or null when the file is no good or the user gives up. */
export async function cropAvatar(file?: File | null): Promise<string | null> {
  // No file at all ends here too, with the same message as a file of another type.
  if (!file?.type.startsWith('image/')) {
    toast(t('avatar.badImage'), 'error');
    return null;
  }
  if (file.size > AVATAR_FILE_MAX) {
    toast(t('avatar.tooLarge'), 'error');
    return null;
  }
  return new Promise(resolve => openCrop(file, resolve));
}

function openCrop(file: File, resolve: (dataUrl: string | null) => void): void {
  // Null until the photo is decoded and again once the dialog has settled; the handlers take it as
  // their sign that there is something to move.
  let photo: ImageBitmap | null = null;
  // Stage pixels for one photo pixel at zoom 1, where the shorter side just fills the stage.
  let baseScale = 1;
  let zoom = 1;
  // How far the photo's centre lies from the stage's, in stage pixels. The object is replaced, not
  // altered, so a drag can keep the one it began with.
  let offset: Point = { x: 0, y: 0 };
  let drag: { from: Point; offset: Point } | null = null;
  let pinch: { distance: number; zoom: number } | null = null;
  const pointers = new Map<number, Point>();
  let settled = false;

  const preview = el('img', { className: 'crop__photo', alt: '' });
  const loading = el('span', { className: 'crop__loading', text: t('avatar.loading') });
  const hint = el('p', { className: 'soft', id: 'crop-hint', text: t('avatar.cropHint') });
  const warning = el('p', { className: 'note is-warning', hidden: true });
  const slider = el('input', {
    type: 'range',
    min: '1',
    max: String(ZOOM_MAX),
    step: '0.01',
    value: '1',
    'aria-label': t('avatar.zoom'),
    on: { input: ({ target }: { target: HTMLInputElement }) => zoomTo(Number(target.value) || 1) },
  });
  const percent = el('output', { text: '100 %' });

  /** Shows the photo where it now lies, which always covers the stage. */
  const apply = () => {
    // A zoom chosen on the slider during loading is kept in `zoom` and drawn by the first call
    // after decoding.
    if (!photo) return;
    // Half of what sticks out of the stage. A 1200 by 600 photo on a stage of 300 has a base scale
    // of 0.5: at zoom 1 it may shift 150 sideways and 0 up or down, at zoom 2 it is 450 and 150.
    const limit = (pixels: number) => Math.max(0, (pixels * baseScale * zoom - stageSize) / 2);
    const [x, y] = [limit(photo.width), limit(photo.height)];
    offset = { x: borner(offset.x, -x, x), y: borner(offset.y, -y, y) };
    // The scale comes last so that it does not multiply the offset, which is already in stage
    // pixels.
    preview.style.transform = `translate(-50%, -50%) translate(${offset.x.toFixed(2)}px, ${offset.y.toFixed(2)}px) scale(${zoom})`;
    // Keeps the slider in step with wheel, pinch and keys. Setting the value from code fires no
    // input event, so this does not loop.
    slider.value = String(zoom);
    percent.textContent = `${Math.round(zoom * 100)} %`;
  };
  const zoomTo = (value: number): void => {
    zoom = borner(value, 1, ZOOM_MAX);
    apply();
  };
  const moveTo = (x: number, y: number) => {
    offset = { x, y };
    apply();
  };

  const distance = () => {
    const [a, b] = [...pointers.values()];
    return a && b ? Math.hypot(a.x - b.x, a.y - b.y) : 0;
  };
  /** One finger moves the photo, two change its size; each new number of fingers begins where the last one ended. */
  const restartGesture = () => {
    const [first] = pointers.values();
    drag = pointers.size === 1 ? { from: first!, offset } : null;
    // Restarting from the current zoom and distance avoids a jump. Callers skip the restart at
    // three fingers or more, so a third finger leaves the pinch as it is.
    pinch = pointers.size === 2 ? { distance: distance(), zoom } : null;
    stage.classList.toggle('is-dragging', pointers.size > 0);
  };
  const release = (event: PointerEvent) => {
    // A pointer that went down before the photo was ready was never recorded, and is ignored here.
    if (!pointers.delete(event.pointerId)) return;
    if (stage.hasPointerCapture(event.pointerId)) stage.releasePointerCapture(event.pointerId);
    if (pointers.size < 3) restartGesture();
  };
  const keys: Record<string, () => void> = {
    ArrowLeft: () => moveTo(offset.x - STEP, offset.y),
    ArrowRight: () => moveTo(offset.x + STEP, offset.y),
    ArrowUp: () => moveTo(offset.x, offset.y - STEP),
    ArrowDown: () => moveTo(offset.x, offset.y + STEP),
    '+': () => zoomTo(zoom + ZOOM_STEP),
    '=': () => zoomTo(zoom + ZOOM_STEP),
    '-': () => zoomTo(zoom - ZOOM_STEP),
  };

  const stage = el(
    'div',
    {
      className: 'crop__stage',
      tabIndex: 0,
      role: 'application',
      'aria-label': t('avatar.cropTitle'),
      'aria-describedby': hint.id,
      on: {
        pointerdown: (event: PointerEvent) => {
          if (!photo) return;
          event.preventDefault();
          stage.focus({ preventScroll: true });
          try {
            stage.setPointerCapture(event.pointerId);
          } catch {
            // The pointer has gone already; inside the stage the gesture works without
          }
          pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
          if (pointers.size < 3) restartGesture();
        },
        pointermove: (event: PointerEvent) => {
          if (!pointers.has(event.pointerId)) return;
          pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
          // Fingers 100 apart at zoom 1.5 that spread to 160 give 2.4. The floor of 1 prevents a
          // division by zero when both begin on the same spot.
          if (pinch) zoomTo((pinch.zoom * distance()) / Math.max(1, pinch.distance));
          else if (drag) moveTo(drag.offset.x + event.clientX - drag.from.x, drag.offset.y + event.clientY - drag.from.y);
        },
        pointerup: release,
        pointercancel: release,
        wheel: (event: WheelEvent) => {
          if (!photo) return;
          event.preventDefault();
          // The exponential makes equal turns cancel out: a delta of -100 multiplies the zoom by
          // about 1.16, and +100 divides it by the same.
          zoomTo(zoom * Math.exp(-event.deltaY * 0.0015));
        },
        dblclick: () => {
          offset = { x: 0, y: 0 };
          zoomTo(1);
        },
        keydown: (event: KeyboardEvent) => {
          const act = keys[event.key];
          // Combinations with Ctrl, Meta or Alt stay with the browser, such as its own page zoom.
          if (!photo || !act || event.ctrlKey || event.metaKey || event.altKey) return;
          event.preventDefault();
          act();
        },
      },
    },
    preview,
    loading,
  );

  /** What the stage shows, in the photo's own pixels. */
  const visiblePart = ({ width, height }: ImageBitmap): Square => {
    const scale = baseScale * zoom;
    const side = stageSize / scale;
    // Undoes the drawing: moving the photo right uncovers what lies further left, hence the minus.
    // For 1200 by 600 at zoom 2 on a stage of 300, the scale is 1 and the side 300; an offset of
    // 100, 0 gives x = 600 - 100 - 150 = 350 and y = 300 - 150 = 150.
    const corner = (pixels: number, shift: number) =>
      borner(pixels / 2 - shift / scale - side / 2, 0, Math.max(0, pixels - side));
    return { x: corner(width, offset.x), y: corner(height, offset.y), side };
  };

  const settle = (dataUrl: string | null) => {
    // Confirming settles with the picture and the dialog's closing then asks for null; only the
    // first call counts.
    if (settled) return;
    settled = true;
    URL.revokeObjectURL(preview.src);
    photo?.close();
    photo = null;
    pointers.clear();
    resolve(dataUrl);
  };

  const { close } = openModal({
    title: t('avatar.cropTitle'),
    className: 'crop',
    body: el(
      'div',
      { className: 'crop__body' },
      stage,
      hint,
      warning,
      el('div', { className: 'crop__zoom' }, icon('search'), slider, percent),
    ),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      {
        label: t('avatar.use'),
        className: 'btn--primary',
        onClick: async () => {
          if (photo) return settle(await encodeAvatar(photo, visiblePart(photo)));
          toast(t('avatar.notReady'));
          return false;
        },
      },
    ],
    onClose: () => settle(null),
  });
  stage.focus({ preventScroll: true });
  // Measured only now because the stage has no width before the dialog shows it; 300 stands in for
  // a width of zero. The functions above read this constant, but not before a photo is set, which
  // happens later.
  const stageSize = stage.clientWidth || 300;
  preview.src = URL.createObjectURL(file);

  chargerBitmap(file).then(
    bitmap => {
      // The dialog was closed during decoding, when `settle` had no bitmap to free, so it is freed
      // here.
      if (settled) return bitmap.close();
      photo = bitmap;
      const shorter = Math.min(bitmap.width, bitmap.height);
      baseScale = stageSize / shorter;
      preview.style.width = `${bitmap.width * baseScale}px`;
      preview.style.height = `${bitmap.height * baseScale}px`;
      loading.remove();
      if (shorter < SHARP_FROM) {
        warning.textContent = t('avatar.lowResSource', { size: shorter });
        warning.hidden = false;
      }
      apply();
    },
    () => {
      if (settled) return;
      toast(t('avatar.badImage'), 'error');
      // Closing runs `onClose`, which gives the caller null.
      close();
    },
  );
}
