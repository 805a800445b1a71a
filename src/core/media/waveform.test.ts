import { expect, test } from 'vitest';
import { fallbackPeaks, resamplePeaks, voicePeaks } from './waveform.ts';

test('a note without peaks has the same pattern on every device', () => {
  expect(fallbackPeaks('abc').slice(0, 6)).toEqual([0.59, 0.34, 0.45, 0.7, 0.89, 0.75]);
});

test('each bar shows the loudest peak that falls to it', () => {
  const peaks = Array.from({ length: 48 }, (_, i) => i / 100);
  expect(resamplePeaks(peaks, 8)).toEqual([0.05, 0.11, 0.17, 0.23, 0.29, 0.35, 0.41, 0.47]);
  // The last of 30 bars covers peaks 46 and 47, and shows the louder. With more bars than peaks,
  // as below, each peak is repeated.
  expect(resamplePeaks(peaks, 30)[29]).toBe(0.47);
  expect(resamplePeaks([0.4, 0.8], 4)).toEqual([0.4, 0.4, 0.8, 0.8]);
});

test('what cannot be decoded has no peaks', async () => {
  expect(await voicePeaks(new Blob(['no sound']))).toBeNull();
});
