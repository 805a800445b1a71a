// How a photo becomes an avatar: a square picture, written as a text short enough for where it is kept.

/** Largest and smallest side of an avatar, in pixels. */
const AVATAR_OUTPUT = 1024;
const AVATAR_SIDE_MIN = 128;
/** The server takes 400,000 characters. */
const AVATAR_MAX_CHARS = 360_000;
/** A group's photo travels in its state, which takes 200,000. */
const AVATAR_GROUPE_MAX_CHARS = 190_000;

export const borner = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

const sideFor = (pixels: number) => borner(Math.round(pixels), AVATAR_SIDE_MIN, AVATAR_OUTPUT);

/** A square part of a picture, in its pixels. */
export interface Square {
  x: number;
  y: number;
  side: number;
}

type Drawable = ImageBitmap | HTMLCanvasElement | HTMLImageElement;

function square(image: Drawable, side: number, part?: Square): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = side;
  const context = canvas.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  // A transparent picture would turn black where only JPEG can be written
  context.fillStyle = '#ffffff';
  context.fillRect(0, 0, side, side);
  if (part) context.drawImage(image, part.x, part.y, part.side, part.side, 0, 0, side, side);
  else context.drawImage(image, 0, 0, side, side);
  return canvas;
}

let writesWebp = true;

/** The canvas as a data URL: WebP, or JPEG where the platform cannot write WebP. */
async function encoderCanevas(canvas: HTMLCanvasElement, quality: number): Promise<string> {
  const type = writesWebp ? 'image/webp' : 'image/jpeg';
  const blob = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, type, quality));
  if (!blob) throw new Error('canvas not encoded');
  if (writesWebp && blob.type !== type) {
    writesWebp = false;
    return encoderCanevas(canvas, quality);
  }
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

async function encodeShort(canvas: HTMLCanvasElement): Promise<string> {
  let quality = 0.92;
  let dataUrl = await encoderCanevas(canvas, quality);
  while (dataUrl.length > AVATAR_MAX_CHARS && quality > 0.6) {
    quality -= 0.06;
    dataUrl = await encoderCanevas(canvas, quality);
  }
  return dataUrl;
}

/** The avatar cut out of a photo. The photo may be released as soon as this has been called. */
export async function encodeAvatar(photo: ImageBitmap, part: Square): Promise<string> {
  const canvas = square(photo, sideFor(part.side), part);
  const dataUrl = await encodeShort(canvas);
  if (dataUrl.length <= AVATAR_MAX_CHARS) return dataUrl;
  return encodeShort(square(canvas, sideFor(canvas.width * 0.75)));
}

/** Brings a group's photo under its limit, where that can be done; what stays too long is refused by the store. */
export async function compresserAvatarGroupe(dataUrl: string): Promise<string> {
  if (typeof dataUrl !== 'string' || dataUrl.length <= AVATAR_GROUPE_MAX_CHARS) return dataUrl;
  const image = new Image();
  image.src = dataUrl;
  try {
    await image.decode();
  } catch {
    return dataUrl;
  }
  let side = sideFor(Math.min(image.naturalWidth, image.naturalHeight) || AVATAR_OUTPUT);
  let quality = 0.9;
  while (true) {
    const shorter = await encoderCanevas(square(image, side), quality);
    if (shorter.length <= AVATAR_GROUPE_MAX_CHARS) return shorter;
    if (quality > 0.62) quality = Math.max(0.62, quality - 0.08);
    else if (side > AVATAR_SIDE_MIN) side = sideFor(side * 0.8);
    else return shorter;
  }
}
