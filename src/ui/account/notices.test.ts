/*
 * Opens real notices and reads their paragraphs back from the document. The module remembers what
 * it has shown, so the second suspension adds nothing.
 */
import { expect, test } from 'vitest';
import { showLimitation, showSuspension } from './notices.ts';

const lines = () => [...document.querySelectorAll('.sanction')].map(notice => [...notice.children].map(line => line.textContent));

test('each measure is told once a page, with the server’s reason as plain text and only a usable date', () => {
  const until = Date.UTC(2030, 0, 2, 3, 4);
  // Number('hier') is NaN, so no date line: body, reason and contact make three.
  showSuspension({ reason: '<b>Spam</b>', since: 'hier' });
  showSuspension({ reason: 'Encore' });
  // A numeric string passes as date; a blank reason becomes the fallback.
  showLimitation({ reason: '  ', until: String(until) });
  const [suspension, limitation] = lines();
  expect(lines()).toHaveLength(2);
  expect(suspension).toHaveLength(3);
  expect(suspension![1]).toBe('Motif : <b>Spam</b>');
  expect(limitation!.slice(1, 3)).toEqual([`Jusqu’au ${new Date(until).toLocaleString()}`, 'Motif : Aucun motif communiqué.']);
});
