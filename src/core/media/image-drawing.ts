export interface Drawn {
  /** Null when nothing could be read or written. */
  blob: Blob | null;
  width: number;
  height: number;
}

/** JPEG knows no transparency: what is clear would come out black. */
const PAPER = 'white';

/** Draws a picture anew as JPEG, its larger side `maxSize` pixels at most. */
export async function drawImage(file: Blob, maxSize: number, quality: number): Promise<Drawn> {
  const bitmap = await createImageBitmap(file).catch(() => null);
  if (!bitmap) return { blob: null, width: 0, height: 0 };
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
  return { blob, width, height };
}
