// How a voice note is drawn: by its loudest moments, worked out once by whoever sends it.

/** As many peaks as a note carries. */
const PEAKS = 48;
/** Below this a clip is silent, and is not made louder. */
const QUIET = 0.01;

/** The loudest sample of each of `count` equal parts, from 0 to 1; null when the clip cannot be decoded. */
export async function voicePeaks(blob: Blob, count = PEAKS): Promise<number[] | null> {
  if (!('OfflineAudioContext' in globalThis)) return null;
  try {
    const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(await blob.arrayBuffer());
    const samples = sound.getChannelData(0);
    const length = Math.max(1, Math.floor(samples.length / count));
    const peaks = Array.from({ length: count }, (_, i) => {
      let most = 0;
      for (let at = i * length; at < Math.min((i + 1) * length, samples.length); at++)
        most = Math.max(most, Math.abs(samples[at]!));
      return most;
    });
    const loudest = Math.max(...peaks);
    return loudest > QUIET ? peaks.map(peak => Math.min(1, peak / loudest)) : peaks;
  } catch {
    return null; // the note is drawn with a pattern of its own
  }
}

/** The same peaks as `count` bars: each shows the loudest that falls to it. */
export function resamplePeaks(peaks: readonly number[], count: number): number[] {
  if (peaks.length === count) return [...peaks];
  return Array.from({ length: count }, (_, i) => {
    const start = Math.floor((i * peaks.length) / count);
    const end = Math.max(start + 1, Math.floor(((i + 1) * peaks.length) / count));
    return Math.max(0, ...peaks.slice(start, end));
  });
}

/** What stands in for peaks that a note lacks: always the same for the same seed, on every device. */
export function fallbackPeaks(seed: string): number[] {
  let hash = 0;
  for (const character of seed) hash = (hash * 31 + character.charCodeAt(0)) >>> 0;
  return Array.from({ length: PEAKS }, () => {
    hash = (hash * 1_103_515_245 + 12_345) >>> 0; // the rounding of the large product is part of the pattern
    return (30 + ((hash >>> 16) % 65)) / 100;
  });
}
