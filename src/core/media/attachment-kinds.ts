// What a file is, from its type and its name. Both are its sender's word.
import type { Attachment } from '../store/types.ts';

type Named = Partial<Pick<Attachment, 'mime' | 'name'>>;

/** How a bubble shows a file. */
export type CategoriePieceJointe =
  'image' | 'video' | 'audio' | 'pdf' | 'document' | 'tableur' | 'presentation' | 'archive' | 'fichier';

/** In this order: the first that fits. */
const RULES: [CategoriePieceJointe, mime: RegExp, extension: RegExp][] = [
  ['image', /^image\//, /^$/],
  ['video', /^video\//, /^$/],
  ['audio', /^audio\//, /^$/],
  ['pdf', /^application\/pdf$/, /^pdf$/],
  ['document', /wordprocessing/, /^(docx?|odt|rtf|pages)$/],
  ['tableur', /spreadsheet/, /^(xlsx?|ods|csv|numbers)$/],
  ['presentation', /presentation/, /^(pptx?|odp|key)$/],
  ['archive', /zip|rar|7z|gzip|x-tar/, /^(zip|rar|7z|tar|gz|tgz)$/],
];

export function categoriePieceJointe({ mime, name }: Named = {}): CategoriePieceJointe {
  const type = (mime ?? '').toLowerCase();
  const extension = /\.([a-z0-9]{1,7})$/.exec((name ?? '').toLowerCase())?.[1];
  const fits = RULES.find(([, ofType, ofName]) => ofType.test(type) || (extension && ofName.test(extension)));
  return fits?.[0] ?? 'fichier';
}

const LABELS: { [K in CategoriePieceJointe]?: string } = {
  pdf: 'PDF',
  document: 'DOC',
  tableur: 'XLS',
  presentation: 'PPT',
  archive: 'ZIP',
};

/** What stands on a file's badge; empty for a pictogram. */
export function etiquettePieceJointe({ name }: Named = {}, categorie: CategoriePieceJointe = 'fichier'): string {
  return LABELS[categorie] ?? /\.([a-z0-9]{1,4})$/i.exec(name ?? '')?.[1]?.toUpperCase() ?? '';
}

const EXTENSIONS = {
  photo: ['jpg', 'jpeg', 'png', 'gif', 'webp', 'avif', 'bmp', 'heic', 'heif', 'tif', 'tiff', 'svg'],
  video: ['mp4', 'm4v', 'webm', 'mov', 'ogv', 'avi', 'mkv', '3gp', 'mpeg', 'mpg'],
  audio: ['mp3', 'wav', 'ogg', 'oga', 'm4a', 'aac', 'opus', 'flac', 'weba', 'mid', 'midi'],
} as const;

type Pile = keyof typeof EXTENSIONS;

/** The pile of a gallery to which a file belongs: its type decides, or else its name. */
export function classerPieceJointe(
  attachment?: { mime?: unknown; type?: unknown; name?: unknown; nom?: unknown } | null,
): Pile | 'document' {
  const { mime, type, name, nom } = attachment ?? {};
  const main = /^\s*(image|video|audio)\//i.exec(String(mime || type || ''))?.[1]?.toLowerCase();
  if (main) return main === 'image' ? 'photo' : (main as Pile);
  const called = [name, nom].find(value => typeof value === 'string') as string | undefined;
  const extension = called?.includes('.') ? called.split('.').at(-1)!.toLowerCase() : '';
  const piles = Object.keys(EXTENSIONS) as Pile[];
  return piles.find(pile => (EXTENSIONS[pile] as readonly string[]).includes(extension)) ?? 'document';
}
