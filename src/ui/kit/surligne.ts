import { el } from './element.ts';

/** Lower case, letter by letter where the whole would change its length: places found in it are places in the text. */
function lower(text: string): string {
  const whole = text.toLowerCase();
  if (whole.length === text.length) return whole;
  return Array.from(text, letter => (letter.toLowerCase().length === letter.length ? letter.toLowerCase() : letter)).join('');
}

/** A text in which every occurrence of the query is marked. */
export function surligne(text: string | null | undefined, query: string): DocumentFragment {
  const whole = text ?? '';
  const searched = lower(whole);
  const wanted = lower(query);
  const pieces = document.createDocumentFragment();
  let end = 0;
  for (let at = wanted ? searched.indexOf(wanted) : -1; at >= 0; at = searched.indexOf(wanted, end)) {
    if (at > end) pieces.append(whole.slice(end, at));
    end = at + wanted.length;
    pieces.append(el('mark', { className: 'search-hit', text: whole.slice(at, end) }));
  }
  if (end < whole.length) pieces.append(whole.slice(end));
  return pieces;
}
