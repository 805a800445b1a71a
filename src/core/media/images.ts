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

/** JPEG knows no transparency: what is clear would come out black. */
const PAPER = 'white';

/**
 * A picture as JPEG, its larger side `maxSize` pixels at most. A file that cannot be read as a picture comes back as it is, without
 * dimensions.
 */
export async function compressImage(file: Blob, maxSize = 1600, quality = 0.82): Promise<PreparedImage> {
  if (!file?.type.startsWith('image/')) return { blob: file, width: 0, height: 0 };
  if (decoded === DECODED_MAX) await new Promise<void>(resolve => waiting.push(resolve));
  else decoded += 1;
  try {
    return await draw(file, maxSize, quality);
  } finally {
    const next = waiting.shift();
    if (next) next();
    else decoded -= 1;
  }
}

async function draw(file: Blob, maxSize: number, quality: number): Promise<PreparedImage> {
  const bitmap = await createImageBitmap(file).catch(() => null);
  if (!bitmap) return { blob: file, width: 0, height: 0 };
  const scale = Math.min(1, maxSize / Math.max(bitmap.width, bitmap.height));
  const [width, height] = [bitmap.width, bitmap.height].map(side => Math.max(1, Math.round(side * scale))) as [number, number];
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.fillStyle = PAPER;
  context.fillRect(0, 0, width, height);
  context.drawImage(bitmap, 0, 0, width, height);
  bitmap.close();
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality }).catch(() => null);
  return { blob: blob ?? file, width, height };
}
