import { type Drawn, drawImage } from './image-drawing.ts';
import type { Drawing } from './image-worker.ts';

export interface PreparedImage {
  blob: Blob;
  /** 0 when the file could not be read as a picture. */
  width: number;
  height: number;
}

/** A decoded photo of 12 megapixels takes 48 MB: two together are as quick as more, and a phone has room for them. */
const DECODED_MAX = 2;
let decoded = 0;
const waiting: (() => void)[] = [];

/**
 * A picture as JPEG, its larger side `maxSize` pixels at most. A file that cannot be read as a picture comes back as it is, without
 * dimensions.
 */
export async function compressImage(file: Blob, maxSize = 1600, quality = 0.82): Promise<PreparedImage> {
  if (!file?.type.startsWith('image/')) return { blob: file, width: 0, height: 0 };
  if (decoded === DECODED_MAX) await new Promise<void>(resolve => waiting.push(resolve));
  else decoded += 1;
  try {
    const drawn = await drawAside(file, maxSize, quality);
    return { ...drawn, blob: drawn.blob ?? file };
  } finally {
    const next = waiting.shift();
    if (next) next();
    else decoded -= 1;
  }
}

/** Draws away from the page, which could not answer meanwhile. With the worker goes all the memory that a picture took. */
async function drawAside(...drawing: Drawing): Promise<Drawn> {
  const worker = new Worker(new URL('./image-worker.ts', import.meta.url), { type: 'module' });
  try {
    return await new Promise<Drawn>((resolve, reject) => {
      worker.addEventListener('message', ({ data }) => resolve(data));
      worker.addEventListener('error', reject);
      worker.postMessage(drawing);
    });
  } catch {
    return await drawImage(...drawing); // its script could not be loaded
  } finally {
    worker.terminate();
  }
}
