/**
 * Who waits for the page to be free, to load it anew for instance, reads the body's class `is-busy`. It stands there while
 * something is going on that nobody could take up again: a code that is shown once, a form, files that wait to be sent.
 */
let holds = 0;

/** Keeps the page from reloading by itself until the returned function is called. */
export function holdPage(): () => void {
  let isHeld = true;
  const change = (by: 1 | -1) => {
    holds += by;
    document.body.classList.toggle('is-busy', holds > 0);
  };
  change(1);
  return () => {
    if (isHeld) change(-1);
    isHeld = false;
  };
}
