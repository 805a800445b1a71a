// Elements, icons and avatars: what every screen is drawn with.
import { isWithinReach } from './picture.ts';

export type Child = Node | string | number | boolean | null | undefined | Child[];

/** Entries that are absent, null or false are skipped. */
export interface ElProps {
  className?: string | null;
  /** Never parsed as markup. */
  text?: unknown;
  /** Parsed as markup: never a text that a person wrote. */
  html?: string | null;
  style?: Record<string, string> | string | null;
  dataset?: Record<string, string | number>;
  on?: Record<string, (event: any) => unknown>;
  [propertyOrAttribute: string]: unknown;
}

export interface AvatarEntity {
  id?: string;
  name?: string;
  avatar?: string | null;
  type?: string;
}

const isSkipped = (value: unknown) => value === undefined || value === null || value === false;

function append(element: Element, children: unknown[], skipsEmptyText: boolean): void {
  for (const child of children.flat(4)) {
    if (isSkipped(child) || (skipsEmptyText && child === '')) continue;
    element.append(child instanceof Node ? child : String(child));
  }
}

/** Builds an element with its properties, listeners and children. */
export function el<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  props?: ElProps | null,
  ...children: Child[]
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  for (const [key, value] of Object.entries(props ?? {})) {
    if (!isSkipped(value)) apply(element, key, value);
  }
  append(element, children, false);
  return element;
}

function apply(element: HTMLElement, key: string, value: any): void {
  if (key === 'text') element.textContent = String(value);
  else if (key === 'html') element.innerHTML = value;
  else if (key === 'style' && typeof value === 'object') Object.assign(element.style, value);
  else if (key === 'dataset') Object.assign(element.dataset, value);
  else if (key === 'on') {
    for (const [event, listener] of Object.entries<(event: Event) => unknown>(value)) element.addEventListener(event, listener);
  } else {
    // A property that only reads (`list`, `form`) refuses the value and becomes an attribute
    const assigned = key in element && typeof value !== 'object' && Reflect.set(element, key, value);
    if (!assigned) element.setAttribute(key, String(value));
  }
}

export function $<E extends Element = HTMLElement>(selector: string, root: ParentNode = document): E | null {
  return root.querySelector<E>(selector);
}

export function $$<E extends Element = HTMLElement>(selector: string, root: ParentNode = document): E[] {
  return [...root.querySelectorAll<E>(selector)];
}

export function clear<E extends Element>(element: E): E {
  while (element.firstChild) element.firstChild.remove();
  return element;
}

export function appendAll<E extends Element>(element: E, ...children: Child[]): E {
  append(element, children, true);
  return element;
}

export function setChildren<E extends Element>(element: E, ...children: Child[]): E {
  element.replaceChildren();
  return appendAll(element, ...children);
}

const SVG = 'http://www.w3.org/2000/svg';

/** A pictogram of the page's sprite; the sheet gives it size and colour. */
export function icon(name: string, cls = ''): SVGSVGElement {
  const svg = document.createElementNS(SVG, 'svg');
  if (cls) svg.setAttribute('class', cls);
  const use = document.createElementNS(SVG, 'use');
  use.setAttribute('href', `#i-${name}`);
  svg.append(use);
  return svg;
}

export function button(
  iconName: string,
  title: string,
  onClick: (event: MouseEvent) => unknown,
  cls = 'icon-btn',
): HTMLButtonElement {
  return el('button', { type: 'button', className: cls, title, on: { click: onClick } }, icon(iconName));
}

/** What is done by then does not blink. */
export const SOON = 500;

/** Runs what a control does, once at a time. The control shows that it waits when that takes longer. */
export async function whileBusy(control: HTMLElement, run: () => Promise<unknown>): Promise<void> {
  if (control.ariaBusy) return;
  control.ariaBusy = 'true';
  const timer = setTimeout(() => control.classList.add('is-waiting'), SOON);
  await run().finally(() => {
    clearTimeout(timer);
    control.classList.remove('is-waiting');
    control.ariaBusy = null;
  });
}

/** A small button that takes its row away; one press acts once. */
export function removeButton(label: string, picture: string, remove: () => Promise<unknown>): HTMLButtonElement {
  const control = button(picture, label, () => whileBusy(control, remove));
  control.ariaLabel = label;
  control.dataset.key = 'remove';
  return control;
}

/** Of the buttons of a choice, shows the one in force. */
export function pressOne(buttons: readonly HTMLElement[], isInForce: (button: HTMLElement, at: number) => boolean): void {
  for (const [at, button] of buttons.entries()) {
    const isActive = isInForce(button, at);
    button.classList.toggle('is-active', isActive);
    button.setAttribute('aria-pressed', String(isActive));
  }
}

export const PALETTE = [
  '#07c160',
  '#1e90ff',
  '#e64340',
  '#f0a020',
  '#8e44ad',
  '#16a085',
  '#d35400',
  '#2c3e50',
  '#c0392b',
  '#2980b9',
  '#27ae60',
  '#e67e22',
] as const;

/** The colour that an id keeps wherever it is shown. */
export function colorFor(seed = ''): string {
  let hash = 0;
  for (let i = 0; i < seed.length; i++) hash = (Math.imul(hash, 31) + seed.charCodeAt(i)) >>> 0;
  return PALETTE[hash % PALETTE.length]!;
}

/** One or two letters that stand for a name. */
export function initials(name: string = '?'): string {
  const pieces = String(name)
    .trim()
    .split(/[\s_-]+/)
    .filter(Boolean)
    .map(piece => [...piece]);
  const [first, second] = pieces;
  if (!first) return '?';
  return (second ? first[0]! + second[0]! : first.slice(0, 2).join('')).toUpperCase();
}

function isColour(avatar: unknown): avatar is string {
  return typeof avatar === 'string' && /^(#[0-9a-f]{3,8}$|(rgb|hsl)a?\()/i.test(avatar);
}

/**
 * Only a picture that came with the profile is shown: fetching an address would tell its owner who is looking, and from where. Of the
 * others too only those that are drawn from their own pixels: an SVG can calculate for minutes.
 */
export function estPhoto(avatar: unknown): avatar is string {
  return typeof avatar === 'string' && /^data:image\/(png|jpeg|webp|gif|avif)[;,]/i.test(avatar);
}

const seedOf = (entity: AvatarEntity) => entity.id || entity.name || '?';

/** Paints the entity's colour; an unreadable one leaves the palette's. */
function paint(element: HTMLElement, entity: AvatarEntity): void {
  element.style.backgroundColor = colorFor(seedOf(entity));
  if (isColour(entity.avatar)) element.style.backgroundColor = entity.avatar;
}

/** A list shows fifty avatars at once. Own ones have 1,024 × 1,024 pixels at most. */
const AVATAR_PIXELS = 2048 * 2048;
const REMEMBERED = 300;

/** The photos drawn of late, and which of them can be, as far as that is known: a row that is drawn again shows its own at once. */
const photos = new Map<string, { key: number; isGood?: boolean }>();
let drawnPhotos = 0;

function acquainted(photo: string) {
  const known = photos.get(photo) ?? { key: ++drawnPhotos };
  photos.delete(photo); // the one drawn last goes last
  photos.set(photo, known);
  if (photos.size > REMEMBERED) photos.delete(photos.keys().next().value!);
  return known;
}

/** An avatar's photo, or its letters where it has none that can be drawn. Nobody sees a photo before its size is known. */
function face({ avatar: photo }: AvatarEntity, letters: string): HTMLImageElement | string {
  if (!estPhoto(photo)) return letters;
  const known = acquainted(photo);
  if (known.isGood === false) return letters;
  const judge = ({ currentTarget, type }: Event) => {
    const image = currentTarget as HTMLImageElement;
    known.isGood = type === 'load' && isWithinReach(image, AVATAR_PIXELS);
    if (known.isGood) image.removeAttribute('data-unseen');
    else image.replaceWith(letters);
  };
  return el('img', {
    alt: '',
    loading: 'lazy',
    decoding: 'async',
    // A redraw that brings another photo brings another element, which is judged anew
    dataset: { key: known.key, ...(!known.isGood && { unseen: '' }) },
    on: { load: judge, error: judge },
    src: photo,
  });
}

/** A person or a group as a photo, or as initials on a colour. */
export function avatar(entity?: AvatarEntity | null, sizeClass = 'avatar--row'): HTMLSpanElement {
  const who = entity ?? {};
  const span = el('span', { className: `avatar ${sizeClass}` });
  paint(span, who);
  span.append(face(who, initials(who.name || seedOf(who))));
  return span;
}

/** A group without a photo of its own: up to four of its members, and how many they are. */
export function avatarGroupe(membres?: (AvatarEntity | null | undefined)[] | null, sizeClass = 'avatar--row'): HTMLSpanElement {
  const kept = Array.isArray(membres) ? membres.filter(member => !!member) : [];
  if (!kept.length) return avatar({ name: '?' }, sizeClass);
  const cells = kept.slice(0, 4).map(member => {
    const cell = el('span', { className: 'avatar__cell' });
    paint(cell, member);
    cell.append(face(member, initials(member.name || seedOf(member))));
    return cell;
  });
  return el(
    'span',
    { className: `avatar avatar--group ${sizeClass}` },
    el('span', { className: 'avatar__cells' }, cells),
    el('span', { className: 'avatar__count', text: kept.length }),
  );
}
