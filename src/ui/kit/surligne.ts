import { el } from './element.ts';

/** Lower case, letter by letter where the whole would change its length: places found in it are places in the text. */
function lower(text: string): string {
  const whole = text.toLowerCase();
  if (whole.length === text.length) return whole;
  return Array.from(text, letter => (letter.toLowerCase().length === letter.length ? letter.toLowerCase() : letter)).join('');
}

/** More marks than this guide nobody, and a long text would take seconds. */
const MARKS_MAX = 500;

/** A text in which the occurrences of the query are marked. */
export function surligne(text: string | null | undefined, query: string): DocumentFragment {
  const whole = text ?? '';
  const searched = lower(whole);
  const wanted = lower(query);
  const pieces = document.createDocumentFragment();
  let end = 0;
  let left = MARKS_MAX;
  for (let at = wanted ? searched.indexOf(wanted) : -1; at >= 0 && left > 0; at = searched.indexOf(wanted, end)) {
    left -= 1;
    if (at > end) pieces.append(whole.slice(end, at));
    end = at + wanted.length;
    pieces.append(el('mark', { className: 'search-hit', text: whole.slice(at, end) }));
  }
  if (end < whole.length) pieces.append(whole.slice(end));
  return pieces;
}
