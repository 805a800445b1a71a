const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]';

/** Gives an element exactly these children. Those that stand there already are not touched, nor is what is selected in them. */
export function arrange(parent: HTMLElement, children: readonly HTMLElement[]): void {
  const wanted = new Set<Node>(children);
  for (const child of [...parent.childNodes]) if (!wanted.has(child)) child.remove();
  let next = parent.firstChild;
  for (const child of children) {
    if (child === next) next = next.nextSibling;
    else parent.insertBefore(child, next);
  }
}

/**
 * Notes the focused control of an area. The function it returns gives the focus back when a redraw has taken it: to the control
 * itself where it still stands, else to the one in its place in the area's successor.
 */
export function followFocus(area: Element, successor: () => Element | null | undefined): () => void {
  const controls = (within?: Element | null) => (within ? [within, ...within.querySelectorAll(CONTROLS)] : []);
  const focused = document.activeElement;
  const at = focused ? controls(area).indexOf(focused) : -1;
  return () => {
    if (at < 0 || document.activeElement === focused) return;
    const control = focused!.isConnected ? focused : controls(successor())[at];
    if (control instanceof HTMLElement) control.focus({ preventScroll: true });
  };
}
