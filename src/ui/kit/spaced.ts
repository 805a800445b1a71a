const PAUSE = 100;

/** Runs at once, then at most once in each pause: a thousand arriving messages do not redraw the list a thousand times. */
export function spaced(redraw: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isWaiting = false;
  const run = () => {
    if (timer !== undefined) {
      isWaiting = true;
      return;
    }
    timer = setTimeout(() => {
      timer = undefined;
      if (!isWaiting) return;
      isWaiting = false;
      run();
    }, PAUSE);
    redraw();
  };
  return run;
}
