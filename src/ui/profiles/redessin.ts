const keyOf = (node: Node, at: number) => (node instanceof HTMLElement && node.dataset.key) || at;

/**
 * Makes an element that is shown look like one drawn anew, and keeps all that need not change: a press or a transition under way,
 * the focus, what is typed. Kept elements keep their listeners, which may therefore depend on `data-key` alone.
 */
export function redessiner(shown: Element, drawn: Element): void {
  for (const name of shown.getAttributeNames()) if (!drawn.hasAttribute(name)) shown.removeAttribute(name);
  for (const { name, value } of drawn.attributes) {
    if (shown.getAttribute(name) !== value) shown.setAttribute(name, value);
  }
  const known = new Map([...shown.childNodes].map((node, at) => [keyOf(node, at), node]));
  const children = [...drawn.childNodes].map((node, at) => {
    const former = known.get(keyOf(node, at));
    if (former?.nodeName !== node.nodeName) return node;
    if (former instanceof Element) redessiner(former, node as Element);
    else if (former.nodeValue !== node.nodeValue) former.nodeValue = node.nodeValue;
    return former;
  });
  const wanted = new Set<Node>(children);
  for (const node of [...shown.childNodes]) if (!wanted.has(node)) node.remove();
  for (const [at, node] of children.entries()) {
    if (shown.childNodes[at] !== node) shown.insertBefore(node, shown.childNodes[at] ?? null);
  }
}
