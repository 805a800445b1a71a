/** The sheets of the whiteboard: the photo below a drawing, and the picture that leaves. */
import { dessinerTrait, rejouerTraits, type Trait } from '../../core/extras/tableau.ts';
import { INLINE_ATTACHMENT_MAX } from '../../core/transport/protocol.ts';
import { addressOf, el, isDrawable } from '../kit/dom.ts';

/** The frame in which strokes are drawn and their widths measured. */
const LARGEUR_LOGIQUE = 360;
const HAUTEUR_LOGIQUE = 480;
const ECHELLE_TOILE = 2;
/** What arrives has this size, however large the board was shown. */
export const LARGEUR_PIXELS = LARGEUR_LOGIQUE * ECHELLE_TOILE;
export const HAUTEUR_PIXELS = HAUTEUR_LOGIQUE * ECHELLE_TOILE;
const QUALITE_JPEG = 0.82;

export type Sheet = CanvasRenderingContext2D;

/** A white sheet. It fails where the platform has none to give. */
export function newSheet(): Sheet {
  const canvas = el('canvas', { width: LARGEUR_PIXELS, height: HAUTEUR_PIXELS });
  // Kept in memory: what lies on the graphics card is gone once a phone needs that for something else
  const sheet = canvas.getContext('2d', { alpha: false, willReadFrequently: true });
  if (!sheet) throw new Error('aucune surface de dessin');
  sheet.scale(ECHELLE_TOILE, ECHELLE_TOILE);
  clearSheet(sheet);
  return sheet;
}

export const clearSheet = (sheet: Sheet): void => rejouerTraits(sheet, [], LARGEUR_LOGIQUE, HAUTEUR_LOGIQUE);

/** Makes one sheet look like another. */
export const copySheet = (from: Sheet, to: Sheet): void => to.drawImage(from.canvas, 0, 0, LARGEUR_LOGIQUE, HAUTEUR_LOGIQUE);

export const drawStroke = (trait: Trait, sheet: Sheet): void => dessinerTrait(sheet, trait, LARGEUR_LOGIQUE, HAUTEUR_LOGIQUE);

/** A sheet with a photo on it. The photo itself, which may be a hundred times as large, is let go at once. */
export async function chargerFond(photo: Blob): Promise<Sheet> {
  const url = addressOf(photo);
  let image: ImageBitmap | HTMLImageElement | null = null;
  try {
    if (!(await isDrawable(url))) throw new Error('image illisible');
    image = await createImageBitmap(photo).catch(() => loadImage(url)); // some pictures only the page can read
    const sheet = newSheet();
    dessinerFond(sheet, image, LARGEUR_LOGIQUE, HAUTEUR_LOGIQUE);
    return sheet;
  } finally {
    if (image instanceof ImageBitmap) image.close();
    URL.revokeObjectURL(url);
  }
}

async function loadImage(url: string): Promise<HTMLImageElement> {
  const image = el('img', { src: url });
  await image.decode();
  return image;
}

/** Covers the frame with an image: cut at two of its sides where its shape is another, never distorted. */
function dessinerFond(sheet: Sheet, image: ImageBitmap | HTMLImageElement, largeur: number, hauteur: number): void {
  const { width, height } = image;
  const scale = Math.min(width / largeur, height / hauteur);
  const [partWidth, partHeight] = [largeur * scale, hauteur * scale];
  sheet.imageSmoothingQuality = 'high';
  sheet.drawImage(image, (width - partWidth) / 2, (height - partHeight) / 2, partWidth, partHeight, 0, 0, largeur, hauteur);
}

const versBlob = (canvas: HTMLCanvasElement, type: string, quality?: number): Promise<Blob | null> =>
  new Promise(resolve => canvas.toBlob(resolve, type, quality));

/** The picture as it leaves: PNG, or JPEG when that would be too large to travel inside its message. */
export async function exporterDessin(canvas: HTMLCanvasElement): Promise<Blob> {
  const png = await versBlob(canvas, 'image/png');
  if (!png) throw new Error('dessin non encodé');
  if (png.size <= INLINE_ATTACHMENT_MAX) return png;
  return (await versBlob(canvas, 'image/jpeg', QUALITE_JPEG)) ?? png;
}

/** Named by the hour in UTC. */
export function nommerDessin({ type }: Blob): string {
  const stamp = new Date().toISOString().slice(0, 19).replace(/\D/g, '-');
  return `dessin-${stamp}.${type === 'image/jpeg' ? 'jpg' : 'png'}`;
}
