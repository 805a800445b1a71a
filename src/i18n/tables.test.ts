/*
 * Compares the two halves of every text table, and the tables with the assembled dictionaries.
 * Faults are gathered in one list, so that a failure names all of them at once.
 */
import { expect, test } from 'vitest';
import { ENGLISH } from './english.ts';
import { STRINGS } from './index.ts';

type Table = Record<string, string>;

const tables = import.meta.glob<{ fr: Table; en: Table }>(
  ['./*.ts', '!./index.ts', '!./first.ts', '!./english.ts', '!./*.test.ts'],
  {
    eager: true,
  },
);

/**
 * Order and repetition don't count: `{q}: {n}, {n}` and `{n} {q}` both give `{n} {q}`.
 */
const placeholders = (text = '') => [...new Set(text.match(/\{\w+\}/g))].sort().join(' ');

test('French and English hold the same keys and placeholders, each key in one table', () => {
  const faults: string[] = [];
  const home = new Map<string, string>();
  for (const [file, { fr, en }] of Object.entries(tables)) {
    for (const key of new Set([...Object.keys(fr), ...Object.keys(en)])) {
      if (!fr[key]?.trim() || !en[key]?.trim()) faults.push(`${key}: a language has no text`);
      else if (placeholders(fr[key]) !== placeholders(en[key])) faults.push(`${key}: placeholders differ`);
      if (home.has(key)) faults.push(`${key}: in ${home.get(key)} and ${file}`);
      home.set(key, file);
      // The dictionary imports its tables by name, so a new file that the glob finds can still be
      // absent from it.
      if (!STRINGS.fr.has(key)) faults.push(`${key}: ${file} is not part of the dictionary`);
    }
  }
  expect(faults).toEqual([]);
  expect(new Map(ENGLISH).size).toBe(STRINGS.fr.size);
  expect(home.size).toBeGreaterThan(0);
});
