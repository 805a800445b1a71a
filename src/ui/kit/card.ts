import { type Child, el, icon } from './element.ts';

/** The frame of what stands in a bubble in place of a text. Its name is what a screen reader says first. */
export function card(className: string, name: string, ...parts: Child[]): HTMLElement {
  return el('div', { className: `${className} card`, role: 'group', 'aria-label': name }, ...parts);
}

/** The first line of a card: its pictogram, and a title in the direction of its own script. */
export function cardHead(pictogram: string, title: string): HTMLElement {
  return el('div', { className: 'card-head' }, icon(pictogram), el('strong', { dir: 'auto', text: title }));
}

/** A share from 0 to 1 as a bar; whatever a peer sent, it never leaves its frame. */
export function gauge(share: number): HTMLElement {
  const width = Math.round(100 * Math.min(1, Math.max(0, share || 0)));
  return el('span', { className: 'gauge', 'aria-hidden': 'true' }, el('i', { style: `width: ${width}%` }));
}

/** French in both languages, as these cards want it; the empty text for what is no date. Made once for each format. */
export function frenchDate(format: Intl.DateTimeFormatOptions): (ts: number) => string {
  let formatter: Intl.DateTimeFormat | undefined;
  return ts => {
    if (Number.isNaN(new Date(ts).getTime())) return '';
    formatter ??= new Intl.DateTimeFormat('fr-FR', format);
    return formatter.format(ts);
  };
}

const beginnings = new Map<string, { value: unknown; busy: boolean }>();

/** What someone has begun on a card and not sent yet, by message id: it outlives every redraw. */
export function begun<T>(msgId: string, start: () => T): { value: T; busy: boolean } {
  const held = beginnings.get(msgId) ?? { value: start(), busy: false };
  beginnings.set(msgId, held);
  return held as { value: T; busy: boolean };
}

export function ended(msgId: string): void {
  beginnings.delete(msgId);
}
