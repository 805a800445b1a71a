const SLICE = 160;
/** So close to the end of what is drawn, in pixels, the next slice is. */
const NEAR = 80;

/** Draws a long grid as it is scrolled: 160 items at first, 160 more near its end. Call the result when `items` has grown. */
export function longGrid<E>(grid: HTMLElement, items: readonly E[], draw: (item: E) => HTMLElement): () => void {
  let drawn = 0;
  const isNearEnd = () => grid.scrollTop + grid.clientHeight >= grid.scrollHeight - NEAR;
  const more = () => {
    if (drawn >= items.length || (drawn >= SLICE && !isNearEnd())) return;
    const slice = items.slice(drawn, drawn < SLICE ? SLICE : drawn + SLICE);
    drawn += slice.length;
    grid.append(...slice.map(draw));
  };
  grid.onscroll = more; // a new list in the same grid takes the place of the former
  more();
  return more;
}
