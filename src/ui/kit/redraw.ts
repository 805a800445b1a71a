const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]';

/** Gives an element exactly these children. Those that stand there already are not touched, nor is what is selected in them. */
export function arrange(parent: Element, children: readonly Node[]): void {
  const wanted = new Set(children);
  for (const child of [...parent.childNodes]) if (!wanted.has(child)) child.remove();
  let next: Node | null = parent.firstChild;
  for (const child of children) {
    if (child === next) next = next.nextSibling;
    else parent.insertBefore(child, next);
  }
}

const keyOf = (node: Node, at: number) => (node instanceof HTMLElement && node.dataset.key) || at;

/**
 * Makes an element that is shown look like one drawn anew, and keeps all that need not change: a press or a transition under way,
 * the focus, what is typed. Its nodes stay, and with them their listeners, which may therefore depend on nothing but what
 * `data-key` names; without one, a node stands for the one in its place.
 */
export function takeOver(shown: Element, drawn: Element): void {
  for (const name of shown.getAttributeNames()) if (!drawn.hasAttribute(name)) shown.removeAttribute(name);
  for (const { name, value } of drawn.attributes) if (shown.getAttribute(name) !== value) shown.setAttribute(name, value);
  const known = new Map([...shown.childNodes].map((node, at) => [keyOf(node, at), node]));
  const children = [...drawn.childNodes].map((node, at) => {
    const former = known.get(keyOf(node, at));
    if (former?.nodeName !== node.nodeName) return node;
    if (former instanceof Element) takeOver(former, node as Element);
    else if (former.nodeValue !== node.nodeValue) former.nodeValue = node.nodeValue;
    return former;
  });
  arrange(shown, children);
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
