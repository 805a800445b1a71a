interface Layer {
  element: HTMLElement;
  /** What had the focus before the layer opened. */
  before: Element | null;
}

const layers: Layer[] = [];

/** What covers the whole page, as a call does. */
let cover: Layer | null = null;

const FOCUSABLE =
  'a[href], button, input, select, textarea, summary, iframe, audio[controls], video[controls], [contenteditable], [tabindex]';

/** How high the layer lies: a lock screen opened before a dialog still covers it. */
const height = ({ element }: Layer) => Number(getComputedStyle(element.closest('body > *') ?? element).zIndex) || 0;

function isStop(element: HTMLElement): boolean {
  return element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility({ visibilityProperty: true });
}

/** Radio buttons of one name are one stop. */
function sameStop(one: Element | null, other: Element | undefined): boolean {
  if (one === other) return true;
  const radios = [one, other].filter(element => element instanceof HTMLInputElement && element.type === 'radio');
  return radios.length === 2 && (one as HTMLInputElement).name === (other as HTMLInputElement).name;
}

/** A long text without a control in it has to take the focus itself to be scrolled from the keyboard. */
function reachLongText(layer: HTMLElement): void {
  for (const text of layer.querySelectorAll('.modal__body')) {
    if (text.scrollHeight > text.clientHeight && !text.querySelector(FOCUSABLE)) text.setAttribute('tabindex', '0');
    else text.removeAttribute('tabindex');
  }
}

const isShown = ({ element }: Layer) => element.checkVisibility({ visibilityProperty: true });

const topLayer = () =>
  layers
    .filter(isShown)
    .toSorted((one, other) => height(one) - height(other))
    .at(-1);

/** Whether nothing covers the layer in which an element stands: keys are meant for it. */
export const isOnTop = (element: HTMLElement): boolean => topLayer()?.element.contains(element) ?? true;

function onTab(event: KeyboardEvent): void {
  const top = topLayer();
  if (event.key !== 'Tab' || event.defaultPrevented || !top) return;
  reachLongText(top.element);
  const stops = [...top.element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(isStop);
  if (event.shiftKey) stops.reverse();
  const active = document.activeElement;
  const isInside = top.element.contains(active) && !active?.matches('[role=dialog]');
  if (isInside && !sameStop(active, stops.at(-1))) return;
  event.preventDefault();
  stops[0]?.focus();
}

/** A button that a press has redrawn is gone, and the focus with it: Escape is still meant for the layer on top. */
function onLostEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.isComposing || event.target !== document.body) return;
  const again = new KeyboardEvent('keydown', { key: event.key, bubbles: true, cancelable: true });
  if (topLayer()?.element.dispatchEvent(again) === false) event.preventDefault();
}

/**
 * Keeps Tab inside a layer that covers the page, as long as none lies above it. Moves no focus by itself.
 * The function it returns is called once the layer is gone: it gives the focus back, unless somebody has moved it.
 * What opens while `coverPage` holds lies behind that, as if it had been there before, unless it is meant to be `inFront`.
 */
export function holdFocus(element: HTMLElement, inFront = false): () => void {
  const layer: Layer = { element, before: document.activeElement };
  if (!layers.length) {
    document.addEventListener('keydown', onTab);
    window.addEventListener('keydown', onLostEscape, true); // before anyone who would close what lies below
  }
  if (cover && !inFront) {
    element.classList.add('is-covered');
    layers.splice(layers.indexOf(cover), 0, layer);
    layer.before = cover.before;
    cover.before = element.querySelector('[role=dialog]') ?? element;
  } else layers.push(layer);
  reachLongText(element);
  return () => {
    const index = layers.indexOf(layer);
    if (index < 0) return;
    layers.splice(index, 1);
    if (!layers.length) {
      document.removeEventListener('keydown', onTab);
      window.removeEventListener('keydown', onLostEscape, true);
    }
    // A layer opened from this one gives the focus back to where this one would have
    for (const other of layers) if (element.contains(other.before)) other.before = layer.before;
    const active = document.activeElement;
    const isLost = !active || active === document.body || element.contains(active);
    if (index === layers.length && isLost && layer.before instanceof HTMLElement) layer.before.focus({ preventScroll: true });
  };
}

/**
 * The same for what covers the whole page: all else that is open stays hidden until then, and comes back as it was. Only what lies in the
 * browser's top layer, as the lock screen does, goes on covering it.
 */
export function coverPage(element: HTMLElement): () => void {
  if (document.fullscreenElement) void document.exitFullscreen(); // a film would hide it
  const releaseFocus = holdFocus(element);
  cover = layers.at(-1)!;
  for (const { element: one } of layers) if (one !== element && !one.closest(':modal')) one.classList.add('is-covered');
  return () => {
    cover = null;
    for (const one of document.querySelectorAll('.is-covered')) one.classList.remove('is-covered');
    releaseFocus();
  };
}

/** Puts the caret into a field after a moment, unless the focus has gone elsewhere meanwhile: nobody's words change their field. */
export function focusSoon(field: HTMLElement, delay: number): void {
  const former = document.activeElement;
  setTimeout(() => {
    const focused = document.activeElement;
    if (focused === former || focused === document.body) field.focus({ preventScroll: true });
  }, delay);
}
