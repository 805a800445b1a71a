// Reads an e-book as plain text: its title, its authors and, in reading order, its chapters. A file that is no book gives null, and
// what can't be read of a book is left out.
import { beginningOf } from '../transport/reading.ts';
import { blocsDepuisXhtml, decoderEntites, type EpubBlock } from './xhtml.ts';
import { decoderTexte, extraireEntree, lireArchive, type ZipEntry } from './zip.ts';

export interface EpubChapter {
  /** Its file in the archive. */
  id: string;
  titre: string;
  blocs: EpubBlock[];
}

export interface EpubBook {
  titre: string;
  auteur: string;
  /** As the book says it: perhaps no language tag. */
  langue: string;
  chapitres: EpubChapter[];
  caracteres: number;
  /** The book goes on after its last chapter here. */
  tronque: boolean;
}

export const EPUB_TAILLE_MAX = 80 * 2 ** 20;
export const EPUB_CHAPITRES_MAX = 300;
export const EPUB_CARACTERES_MAX = 800_000;
/** A book of a few kilobytes can hold a paragraph for each of its characters. */
const BLOCS_MAX = 100_000;
/** Of what a book says of itself, markup included: more than anyone is shown. */
const METADATA_MAX = 10_000;
const TAILLE_MAX_CHAPITRE = 8 * 2 ** 20;
const MEDIA_XHTML = 'application/xhtml+xml';
const MEDIA_EPUB = ['application/epub+zip', 'application/x-epub+zip', 'application/epub'];

/** The name of a file without its folders. */
export const fileName = (path: string): string => path.trim().replaceAll('\\', '/').split('/').at(-1)!;

/** What a book is called when only its file's name is known. */
export const titleFromName = (path: string): string =>
  fileName(path)
    .replace(/\.[^.]+$/, '')
    .trim();

export function estEpub(mime?: string | null, nom?: string | null): boolean {
  const [type = ''] = String(mime ?? '').split(';');
  return MEDIA_EPUB.includes(type.trim().toLowerCase()) || /.\.epub$/is.test(fileName(String(nom ?? '')));
}

export async function lireEpub(blob: Blob & { name?: string }): Promise<EpubBook | null> {
  try {
    if (!(blob.size > 0 && blob.size <= EPUB_TAILLE_MAX)) return null;
    return await readBook(new Archive(new Uint8Array(await blob.arrayBuffer())), titleFromName(blob.name ?? ''));
  } catch {
    return null; // whatever is wrong with it, the reader learns that it can't be read
  }
}

async function readBook(archive: Archive, name: string): Promise<EpubBook | null> {
  const path = packagePath(archive, await archive.text('META-INF/container.xml'));
  const pack = await archive.text(path);
  const { chapitres, tronque } = await readChapters(archive, chapterPaths(pack, path.slice(0, path.lastIndexOf('/') + 1)));
  if (!chapitres.length) return null;
  return {
    titre: metadata(pack, 'title')[0] || name,
    auteur: [...new Set(metadata(pack, 'creator'))].filter(Boolean).slice(0, 3).join(', '),
    langue: metadata(pack, 'language')[0] ?? '',
    chapitres,
    caracteres: chapitres.flatMap(({ blocs }) => blocs).reduce((sum, { texte }) => sum + texte.length, 0),
    tronque,
  };
}

/** The files of the book, found whatever the case, the escapes and, at last, the folder under which the book names them. */
class Archive {
  readonly #octets: Uint8Array;
  readonly #byKey = new Map<string, ZipEntry>();
  readonly names: string[];

  constructor(octets: Uint8Array) {
    this.#octets = octets;
    const entries = lireArchive(octets)?.entrees ?? [];
    this.names = entries.map(({ nom }) => nom);
    for (const entry of entries) {
      const key = keyOf(entry.nom);
      if (key && !this.#byKey.has(key)) this.#byKey.set(key, entry);
    }
  }

  find(path: string): ZipEntry | undefined {
    const key = keyOf(path);
    if (!key) return undefined;
    const exact = this.#byKey.get(key);
    if (exact) return exact;
    for (const [other, entry] of this.#byKey) if (other.endsWith(`/${key}`)) return entry;
    return undefined;
  }

  /** Empty when it is not there, can't be read, or is larger than any honest one: the archive may have told another size. */
  async text(file: string | ZipEntry): Promise<string> {
    const entry = typeof file === 'string' ? this.find(file) : file;
    const octets = await extraireEntree(this.#octets, entry);
    return octets && octets.length <= TAILLE_MAX_CHAPITRE ? decoderTexte(octets) : '';
  }
}

/** A path without detours: it never leaves the archive. */
function normalised(path: string): string {
  const kept: string[] = [];
  for (const part of path.replaceAll('\\', '/').split('/')) {
    if (part === '..') kept.pop();
    else if (part && part !== '.') kept.push(part);
  }
  return kept.join('/');
}

function unescaped(path: string): string {
  try {
    return decodeURIComponent(path.trim());
  } catch {
    return path.trim();
  }
}

/** An accent may be written as a character of its own, in the archive and not in the book. */
const keyOf = (path: string) => unescaped(normalised(path)).normalize().toLowerCase();

/** The opening tags of an element, self-closing ones included, whatever its namespace's prefix. */
const tagsOf = (xml: string, name: string): string[] =>
  xml.match(new RegExp(`<(?:[a-z][\\w.-]*:)?${name}(?!\\w)[^>]*>`, 'gi')) ?? [];

function attribute(tag: string, name: string): string {
  const [, double, single] = new RegExp(`(?<!\\w)${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag) ?? [];
  return decoderEntites(double ?? single ?? '');
}

/** The texts of an element, each on one line. */
function metadata(xml: string, name: string): string[] {
  const element = `(?:[a-z][\\w.-]*:)?${name}(?!\\w)`;
  const found = xml.matchAll(new RegExp(`<${element}[^>]*(?<!/)>(.*?)</${element}`, 'gis'));
  return [...found].map(([, content = '']) =>
    decoderEntites(content.slice(0, METADATA_MAX).replace(/<[^>]*>/g, ' '))
      .replace(/\s+/g, ' ')
      .trim(),
  );
}

/** Where the document stands that describes the book. */
function packagePath(archive: Archive, container: string): string {
  for (const tag of tagsOf(container, 'rootfile')) {
    const path = normalised(unescaped(attribute(tag, 'full-path')));
    if (path) return path;
  }
  const candidates = archive.names.map(normalised).filter(name => /\.opf$/i.test(name));
  return candidates.find(name => /(^|\/)content\.opf$/i.test(name)) ?? candidates[0] ?? '';
}

/** The files of the chapters, in reading order. */
function chapterPaths(pack: string, folder: string): string[] {
  const manifest = new Map<string, string | null>();
  for (const tag of tagsOf(pack, 'item')) {
    const id = attribute(tag, 'id');
    const href = unescaped(attribute(tag, 'href').replace(/[#?].*/s, ''));
    const isText = attribute(tag, 'media-type').trim().toLowerCase() === MEDIA_XHTML;
    if (id && href && !manifest.has(id)) manifest.set(id, isText ? (href.startsWith('/') ? href : folder + href) : null);
  }
  return tagsOf(pack, 'itemref').flatMap(tag => manifest.get(attribute(tag, 'idref')) ?? []);
}

async function readChapters(archive: Archive, paths: string[]): Promise<Pick<EpubBook, 'chapitres' | 'tronque'>> {
  const locked = await lockedEntries(archive);
  const chapitres: EpubChapter[] = [];
  let budget = EPUB_CARACTERES_MAX;
  let room = BLOCS_MAX;
  let tronque = false;
  for (const path of paths) {
    if (!budget || chapitres.length === EPUB_CHAPITRES_MAX) {
      tronque = true;
      break;
    }
    const entry = archive.find(path);
    if (!entry || entry.taille > TAILLE_MAX_CHAPITRE || locked.has(entry)) continue;
    const page = await archive.text(entry);
    if (page.includes('\0')) continue; // no text: a copy-protected book would be shown as pages of noise
    const blocs: EpubBlock[] = [];
    for (const bloc of blocsDepuisXhtml(page)) {
      const texte = couperProprement(bloc.texte, budget);
      const isCut = texte.length < bloc.texte.length;
      tronque ||= isCut;
      if (!budget) break;
      if (!texte) continue;
      blocs.push({ ...bloc, texte });
      room--;
      budget = isCut || !room ? 0 : budget - texte.length;
    }
    if (!blocs.length) continue;
    const titre = blocs.find(({ type }) => type === 'titre')?.texte ?? `Chapitre ${chapitres.length + 1}`;
    chapitres.push({ id: entry.nom, titre, blocs });
  }
  return { chapitres, tronque };
}

/** What copy protection has encrypted: short chapters may look like text. */
async function lockedEntries(archive: Archive): Promise<Set<ZipEntry | undefined>> {
  const tags = tagsOf(await archive.text('META-INF/encryption.xml'), 'CipherReference');
  return new Set(tags.map(tag => archive.find(attribute(tag, 'URI'))));
}

/** The beginning of a text, never with half a character at its end. */
function couperProprement(texte: string, max: number): string {
  return texte.length <= max ? texte : beginningOf(texte, max);
}
