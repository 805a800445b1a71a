/** What opens over something else, or takes its place. */
const SURFACES = '.modal-overlay, .fab-menu, .list-pane, .chat-pane, .onboarding, .call-root';

/**
 * Many press everything twice. Where the first press has brought another surface under the finger, the second one was not meant for it,
 * and does nothing.
 */
export function ignoreEchoes(): void {
  let former: Element | null = null;
  const onPress = (event: MouseEvent) => {
    const surface = (event.target as Element).closest(SURFACES);
    if (event.detail > 1 && surface !== former) {
      event.preventDefault(); // nor does it select a word there
      event.stopImmediatePropagation();
    }
    if (event.type === 'click') former = surface;
  };
  for (const press of ['mousedown', 'click'] as const) addEventListener(press, onPress, { capture: true });
}
