import { el } from '../kit/dom.ts';

/** A letter under thousands of accents, or a page of Thai without a space, takes seconds when more of it is one piece. */
const PIECE_MAX = 2000;
/** About as many characters as a line holds. */
const LINE = 60;
/** So far back a piece looks for the beginning of the character that it would cut in two. */
const CHARACTER = 32;

const characters = new Intl.Segmenter();

/**
 * Shows a text of any length and kind; only what is in sight is laid out. A paragraph longer than a piece is cut: now and then one
 * of its lines ends early.
 */
export function longText(text: string, tag: 'div' | 'p' | 'h2' | 'h3' = 'div'): HTMLElement {
  const element = el(tag, { text: text.length > PIECE_MAX ? '' : text });
  for (let at = 0; text.length > PIECE_MAX && at < text.length; ) {
    const end = at + pieceLength(text.slice(at, at + PIECE_MAX + CHARACTER));
    const piece = text.slice(at, end);
    element.append(el('span', { className: 'line-block', style: `--lines: ${linesOf(piece)}`, text: piece }));
    at = end;
  }
  element.dir = 'auto'; // last: it is worked out anew with each piece that comes
  return element;
}

/** How much of a text stands in its first piece: whole lines, else whole words, and whole characters in any case. */
function pieceLength(text: string): number {
  if (text.length <= PIECE_MAX) return text.length;
  const line = text.lastIndexOf('\n', PIECE_MAX - 1) + 1;
  if (line) return line;
  const word = text.lastIndexOf(' ', PIECE_MAX - 1) + 1;
  if (word > PIECE_MAX / 2) return word;
  const from = PIECE_MAX - CHARACTER;
  const start = characters.segment(text.slice(from)).containing(CHARACTER)!.index;
  if (start) return from + start;
  return /[\uDC00-\uDFFF]/.test(text[PIECE_MAX]!) ? PIECE_MAX - 1 : PIECE_MAX;
}

const linesOf = (text: string): number =>
  text
    .replace(/\n$/, '')
    .split('\n')
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / LINE)), 0);

/** "Select all" means what this part shows: the browser would take the conversations behind the window too. */
export function selectsItself(area: HTMLElement): void {
  area.addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey || event.key.toLowerCase() !== 'a') return;
    event.preventDefault();
    getSelection()?.selectAllChildren(area);
  });
}
