/*
 * Checks how a declared address is tidied, and that values leaving no text bring back the page's
 * own origin.
 */
import { expect, test } from 'vitest';
import { publicOrigin, setPublicOrigin } from './origin.ts';

test('links for others start at the announced address, or at the page’s own', () => {
  setPublicOrigin('  https://kelva.example//  ');
  expect(publicOrigin()).toBe('https://kelva.example');
  for (const nothing of ['', ' / ', null, undefined, 42]) {
    // Declared anew in each round, or clearing it would go unseen.
    setPublicOrigin('https://kelva.example');
    setPublicOrigin(nothing);
    expect(publicOrigin()).toBe(location.origin);
  }
});
