import { type Child, el, icon } from './element.ts';

/** The frame of what stands in a bubble in place of a text. Its name is what a screen reader says first. */
export function card(className: string, name: string, ...parts: Child[]): HTMLElement {
  return el('div', { className: `${className} card`, role: 'group', 'aria-label': name }, ...parts);
}

/** The first line of a card: its pictogram, and a title in the direction of its own script. */
export function cardHead(pictogram: string, title: string): HTMLElement {
  return el('div', { className: 'card-head' }, icon(pictogram), el('strong', { dir: 'auto', text: title }));
}
