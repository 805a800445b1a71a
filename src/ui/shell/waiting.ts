// Shows that what a press or a link asked for is on its way.
import { $ } from '../kit/dom.ts';

/** What is asked for so soon after a press, in milliseconds, is asked for by it. */
const AT_ONCE = 100;

/** What somebody waits for. */
const asked = new Set<unknown>();
const redraw = () => $('#app')?.classList.toggle('is-fetching', asked.size > 0);

/** For what no press has asked for just now: an answer of the server, a link, a file that may have been on its way already. */
export async function showWaiting<T>(answer: Promise<T>): Promise<T> {
  asked.add(answer);
  redraw();
  try {
    return await answer;
  } finally {
    asked.delete(answer);
    redraw();
  }
}

/** Ends with the next press or key, but neither with the end of a long press nor with the second of a double one, which comes to no click. */
function untilGoneOn(): AbortSignal {
  const next = new AbortController();
  const { signal } = next;
  const abort = () => next.abort();
  const onDown = () => addEventListener('click', abort, { signal, capture: true });
  addEventListener('pointerdown', onDown, { signal, capture: true, once: true });
  addEventListener('keydown', abort, { signal, capture: true });
  return signal;
}

/** Over a slow line the person may have gone on before a sheet or dialog is there: it does not open over something else. */
export async function openLoaded<M>(loading: Promise<M>, open: (module: M) => unknown): Promise<void> {
  const next = untilGoneOn();
  const module = await showWaiting(loading);
  if (!next.aborted) await open(module);
}

/** Watches the files that screens are loaded from: the build announces them when they are asked for. */
export function showDownloads(): void {
  let pressedAt = Number.NEGATIVE_INFINITY;
  addEventListener('fetching', event => {
    const { detail: arrival } = event as CustomEvent<Promise<unknown>>;
    if (performance.now() - pressedAt <= AT_ONCE) showWaiting(arrival).catch(() => {}); // whoever has asked for it hears why
  });
  const onPress = () => {
    pressedAt = performance.now();
  };
  for (const press of ['click', 'contextmenu']) addEventListener(press, onPress, { capture: true });
}
