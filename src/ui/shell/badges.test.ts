/*
 * Checks that builds compare piece by piece as numbers, with missing pieces as 0 and suffixes
 * ignored.
 */
import { expect, test } from 'vitest';
import { compareBuilds } from './badges.ts';

test.each([
  ['1.203.5', '1.203.6', -1],
  ['1.203.10', '1.203.6', 1],
  ['1.203', '1.203.0', 0],
  ['1.203.6-beta', '1.203.6', 0],
  ['2', '1.999.999', 1],
])('build %s against %s', (a, b, expected) => expect(Math.sign(compareBuilds(a, b))).toBe(expected));
