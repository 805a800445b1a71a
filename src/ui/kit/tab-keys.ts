/**
 * The arrow keys, Home and End go through a row of tabs and choose the one they reach, as the role of tabs announces. Only the
 * chosen tab stands in the order of the Tab key.
 */
export function moveThroughTabs(event: KeyboardEvent): void {
  const tabs = [...(event.currentTarget as Element).querySelectorAll<HTMLElement>('[role="tab"]:not(:disabled)')];
  const at = tabs.indexOf(event.target as HTMLElement);
  if (at < 0 || event.ctrlKey || event.metaKey || event.altKey) return;
  const places: Record<string, number> = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1 };
  const place = places[event.key];
  if (place === undefined) return;
  event.preventDefault();
  const next = tabs.at(place % tabs.length)!;
  next.focus();
  next.click();
}
