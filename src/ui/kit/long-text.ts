import { unbroken } from '../../i18n/first.ts';
import { el } from './element.ts';

/** Some scripts take seconds to be broken into lines when a longer run of text is one node. */
const RUN_MAX = 1000;
/** So many lines are laid out together, and only once they come into view: a text of 50,000 lines takes half a second. */
const BLOCK_LINES = 100;
/** About as many characters as a line holds. */
const LINE = 40;

/** Where so much of a text ends: between two words, or at least between two characters. */
export function endOf(text: string, max: number): number {
  if (text.length <= max) return text.length;
  const space = text.lastIndexOf(' ', max);
  if (space > max / 2) return space;
  return /[\uD800-\uDBFF]/.test(text[max - 1] ?? '') ? max - 1 : max;
}

/** Makes someone's words quick to lay out, however long they are, and gives them the direction of their script. */
export function breakable<E extends HTMLElement>(element: E): E {
  for (const node of [...element.childNodes]) if (node instanceof Text) intoBlocks(node);
  const nodes = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  for (let node = nodes.nextNode() as Text | null; node; node = nodes.nextNode() as Text | null) {
    if (node.data !== unbroken(node.data)) node.data = unbroken(node.data);
    if (node.length > RUN_MAX) node.splitText(endOf(node.data, RUN_MAX));
  }
  element.dir = 'auto'; // last: it is worked out anew with each piece that comes
  return element;
}

/**
 * The first and the last lines may go on in what stands beside the text: they stay as they are. A paragraph of many pages is cut:
 * now and then one of its lines ends early.
 */
function intoBlocks(text: Text): void {
  const { data } = text;
  const blocks: { start: number; lines: number }[] = [{ start: 0, lines: 0 }];
  for (let at = 0; at < data.length; ) {
    const end = endOfLine(data, at);
    const lines = Math.ceil((end - at) / LINE);
    const block = blocks.at(-1)!;
    if (block.lines + lines <= BLOCK_LINES) block.lines += lines;
    else blocks.push({ start: at, lines });
    at = end;
  }
  if (blocks.length < 3) return;
  const drawn = blocks.map(({ start, lines }, at) => {
    const words = data.slice(start, blocks[at + 1]?.start);
    const isWithin = at > 0 && at < blocks.length - 1;
    return isWithin ? el('span', { className: 'line-block', style: `--lines: ${lines}`, text: words }) : words;
  });
  text.replaceWith(...drawn);
}

/** Where the line that begins at a place ends, or as much of it as one block holds. */
function endOfLine(text: string, at: number): number {
  const end = text.indexOf('\n', at) + 1 || text.length;
  const max = BLOCK_LINES * LINE;
  if (end - at <= max) return end;
  const cut = at + endOf(text.slice(at, at + max + 1), max);
  return text[cut] === ' ' ? cut + 1 : cut;
}
