// Shows that what a press asked for is still being downloaded.
import { $ } from '../kit/dom.ts';

/** What is asked for so soon after a press, in milliseconds, is asked for by it. */
const AT_ONCE = 100;

/** Watches the files that screens are loaded from: the build announces each in the page's head as it is asked for. */
export function showDownloads(): void {
  const asked = new Set<Node>();
  /** Fetched for later: nobody waits for these until something is pressed. */
  const ahead = new Set<Node>();
  let pressedAt = Number.NEGATIVE_INFINITY;
  const redraw = () => $('#app')!.classList.toggle('is-fetching', asked.size > 0);
  const follow = (link: Node) => {
    if (!(link instanceof HTMLLinkElement)) return;
    (performance.now() - pressedAt < AT_ONCE ? asked : ahead).add(link);
    const end = () => {
      for (const links of [asked, ahead]) links.delete(link);
      redraw();
    };
    for (const outcome of ['load', 'error']) link.addEventListener(outcome, end, { once: true });
  };
  new MutationObserver(changes => {
    for (const { addedNodes } of changes) addedNodes.forEach(follow);
    redraw();
  }).observe(document.head, { childList: true });
  const onPress = () => {
    pressedAt = performance.now();
    for (const link of ahead) asked.add(link);
    redraw();
  };
  for (const press of ['click', 'contextmenu']) addEventListener(press, onPress, { capture: true });
}
