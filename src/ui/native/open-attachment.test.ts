/*
 * Checks which attachments open in a tab and which are saved, by spying on window.open and on the
 * click of a link instead of letting either happen.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ouvrirPieceJointe } from './open-attachment.ts';

afterEach(() => vi.restoreAllMocks());

// Parameters and capitals in the type must not matter. HTML and SVG can carry scripts, so they are
// saved.
test.each([
  ['application/pdf', 'application/pdf', true],
  ['Text/Plain; charset=x', 'text/plain', true],
  ['text/html', '', false],
  ['image/svg+xml', '', false],
  ['application/octet-stream', '', false],
])('a file called %s is shown in a tab as %s, or saved', async (mime, shownAs, isShown) => {
  const tab = { opener: window, location: { replace: vi.fn() } };
  const open = vi.spyOn(window, 'open').mockReturnValue(tab as never);
  const made = vi.spyOn(URL, 'createObjectURL');
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  // The blob calls itself text/html in each row, so the type of the shown blob must come from
  // mime.
  expect(await ouvrirPieceJointe(new Blob(['<script>1</script>'], { type: 'text/html' }), { nom: 'a', mime })).toBe(true);
  expect([open.mock.calls.length, click.mock.calls.length]).toEqual(isShown ? [1, 0] : [0, 1]);
  if (!isShown) return;
  // The tab must lose its link back to this window.
  expect(tab.opener).toBeNull();
  expect((made.mock.calls[0]![0] as Blob).type).toContain(shownAs);
});

test('where no tab may open the file is saved', async () => {
  // A null return is what a blocked popup gives.
  vi.spyOn(window, 'open').mockReturnValue(null);
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  await ouvrirPieceJointe(new Blob(['%PDF']), { nom: 'a.pdf', mime: 'application/pdf' });
  expect(click).toHaveBeenCalledOnce();
});
