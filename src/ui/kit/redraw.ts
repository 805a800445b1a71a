/**
 * One way to redraw: draw everything anew with `el`, and hand it over.
 *
 *     redraw(panel, head(), rows.map(row)); // the first time and every other time
 *
 * Only what is drawn otherwise than the last time changes. All else is left alone: a press, a selection, what is typed, and what
 * became of it since, such as a picture that came later.
 *
 * `data-key` names an element among its siblings: it stays the same one, whatever it looks like and wherever it goes. Give one to
 * every control that stands beside its like, and to every row. Others are known by their tag and first class, in their order.
 * What stays keeps its listeners: they act on what the key names, and read all else when they run.
 *
 * The focus stays on its control. Where that is gone, the next one has it.
 */
import type { Child } from './element.ts';

/** What a node was drawn as. */
interface Look {
  text: string | null;
  attributes: Map<string, string>;
  children: Node[];
}

const looks = new WeakMap<Node, Look>();

/** Shows exactly these children in an element. */
export function redraw(parent: Element, ...children: Child[]): void {
  const drawn = (children as unknown[])
    .flat(4)
    .filter(child => child !== undefined && child !== null && child !== false && child !== '')
    .map(child => (child instanceof Node ? child : new Text(String(child))));
  const keepFocus = followFocus(parent);
  arrange(parent, merged([...parent.childNodes], drawn));
  keepFocus();
}

/** Makes an element look like one drawn anew, and returns it; without one, the new one is the first. */
export function takeOver<E extends Element>(shown: E | null | undefined, drawn: E): E {
  if (!shown) lookOf(drawn);
  if (!shown || shown === drawn) return drawn;
  const keepFocus = followFocus(shown);
  update(shown, drawn);
  keepFocus();
  return shown;
}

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

function lookOf(node: Node): Look {
  const known = looks.get(node);
  if (known) return known;
  const attributes = node instanceof Element ? Array.from(node.attributes, ({ name, value }) => [name, value] as const) : [];
  const look = { text: node.nodeValue, attributes: new Map(attributes), children: [...node.childNodes] };
  looks.set(node, look);
  look.children.forEach(lookOf);
  return look;
}

/** Nodes by what tells them from their siblings. */
function named(nodes: readonly Node[]): Map<string, Node> {
  const counts = new Map<string, number>();
  return new Map(
    nodes.map(node => {
      const { attributes } = lookOf(node);
      const key = attributes.get('data-key');
      const name = `${node.nodeName} ${key === undefined ? attributes.get('class')?.split(' ', 1) : `= ${key}`}`;
      const count = counts.get(name) ?? 0;
      counts.set(name, count + 1);
      return [`${count} ${name}`, node];
    }),
  );
}

/** The nodes that stand for those drawn: known ones, brought up to date, where there are any. */
function merged(shown: readonly Node[], drawn: readonly Node[]): Node[] {
  const known = named(shown);
  return Array.from(named(drawn), ([name, node]) => {
    const former = known.get(name);
    if (!former || former === node) return node;
    // What has filled the former one since belongs to its old look; the new one will be filled anew
    if (isAltered(former) && !looksAlike(former, node)) return node;
    update(former, node);
    return former;
  });
}

const isSame = (some: ArrayLike<Node>, others: ArrayLike<Node>) =>
  some.length === others.length && Array.prototype.every.call(some, (node, at) => node === others[at]);

const isAltered = (node: Node) => !isSame(node.childNodes, lookOf(node).children);

/** Whether two nodes were drawn with the same content; their own attributes may differ. */
function looksAlike(one: Node, other: Node): boolean {
  const [a, b] = [lookOf(one), lookOf(other)];
  const isAlike = (child: Node, at: number) => {
    const twin = b.children[at]!;
    const [{ attributes }, { attributes: others }] = [lookOf(child), lookOf(twin)];
    if (child.nodeName !== twin.nodeName || attributes.size !== others.size) return false;
    return [...attributes].every(([name, value]) => others.get(name) === value) && looksAlike(child, twin);
  };
  return a.text === b.text && a.children.length === b.children.length && a.children.every(isAlike);
}

function update(shown: Node, drawn: Node): void {
  const [former, look] = [lookOf(shown), lookOf(drawn)];
  if (look.text !== former.text) shown.nodeValue = look.text;
  if (shown instanceof Element) {
    dress(shown, former.attributes, look.attributes);
    if (!isAltered(shown) || !looksAlike(shown, drawn)) {
      const children = merged(former.children, look.children);
      if (!isSame(children, shown.childNodes)) arrange(shown, children);
      looks.set(shown, { ...look, children });
      return;
    }
  }
  looks.set(shown, { ...look, children: former.children });
}

/** Changes the attributes that are drawn otherwise; of the classes, those that somebody else has set stay. */
function dress(element: Element, former: Look['attributes'], attributes: Look['attributes']): void {
  const classes = (value = '') => value.split(/\s+/).filter(Boolean);
  for (const name of new Set([...former.keys(), ...attributes.keys()])) {
    const [before, value] = [former.get(name), attributes.get(name)];
    if (before === value) continue;
    if (name === 'class') {
      element.classList.remove(...classes(before));
      element.classList.add(...classes(value));
    } else if (value === undefined) element.removeAttribute(name);
    else element.setAttribute(name, value);
  }
}

const CONTROLS = 'a[href], button, input, select, textarea, summary, [tabindex]';

const keyChain = (area: Element, control: Element) => {
  const keys: string[] = [];
  for (let at: Element | null = control; at && at !== area; at = at.parentElement) {
    const key = at.getAttribute('data-key');
    if (key !== null) keys.unshift(`[data-key="${CSS.escape(key)}"]`);
  }
  return control.hasAttribute('data-key') ? keys.join(' ') : '';
};

/**
 * Notes the focused control of an area. The function it returns is called once the area is redrawn: where that has taken the
 * focus, it gives it back to the same control, else to its row if that has moved, else to the next control; false when there is none.
 */
export function followFocus(area: Element): () => boolean {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement) || focused === area || !area.contains(focused)) return () => true;
  const controls = [...area.querySelectorAll<HTMLElement>(CONTROLS)];
  const at = controls.indexOf(focused);
  const chain = keyChain(area, focused);
  const keyed = focused.parentElement?.closest<HTMLElement>('[data-key]');
  const row = area.contains(keyed ?? null) && keyed;
  return () => {
    const { activeElement } = document;
    // It stands, or somebody has moved on. One that is disabled loses the focus a moment later
    if (activeElement && activeElement !== document.body && !activeElement.matches(':disabled')) return true;
    const again = chain && area.querySelector<HTMLElement>(chain);
    const moved = row && !area.contains(row) && area.querySelector(`[data-key="${CSS.escape(row.dataset.key!)}"]`);
    const near = moved ? moved.querySelectorAll<HTMLElement>(CONTROLS) : [];
    const others = [...controls.slice(at + 1), ...controls.slice(0, Math.max(0, at)).reverse()];
    for (const control of [focused, again, ...near, ...others]) {
      if (!control || !area.contains(control) || control.matches(':disabled')) continue;
      control.focus({ preventScroll: true });
      if (document.activeElement === control) return true;
    }
    return false;
  };
}
