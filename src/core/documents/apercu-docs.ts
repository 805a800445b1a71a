// What a document other than a PDF or a book shows: its text, or the files of an archive.
import {
  type CappedText,
  type ErrorPreview,
  extraireDocx,
  extraireOdt,
  extrairePptx,
  extraireXlsx,
  normaliserFinsLignes,
  type OfficePreview,
  plafonnerTexte,
  resultatErreur,
} from './office.ts';
import { readInWorker } from './reading.ts';
import { lireArchive, MAX_ENTREES_LECTURE, type ZipDirectory } from './zip.ts';

export type PreviewKind = 'texte' | 'archive' | 'docx' | 'xlsx' | 'pptx' | 'odt';

export interface TextPreview extends CappedText {
  type: 'texte';
  titre: string;
}

export interface ArchivePreview {
  type: 'archive';
  titre: string;
  fichiers: { nom: string; taille: number }[];
  /** As many as the archive announces, folders left out. */
  total: number;
  tronque: boolean;
}

export type DocumentPreview = TextPreview | OfficePreview | ArchivePreview | ErrorPreview;

const TAILLE_MAX_FICHIER = 20 * 2 ** 20;
const TAILLE_MAX_LECTURE_TEXTE = 2 * 2 ** 20;
/** A text holds no NUL; a program does. */
const RATIO_NULS_BINAIRE = 0.05;
const DELAI_EXTRACTION = 15_000;
const MAX_ENTREES_ARCHIVE = 2000;
const MESSAGE_DELAI = 'La lecture du document a pris trop de temps.';

const TYPES_MIME = new Map<string, PreviewKind>([
  ['text/plain', 'texte'],
  ['text/csv', 'texte'],
  ['text/tab-separated-values', 'texte'],
  ['text/markdown', 'texte'],
  ['text/x-markdown', 'texte'],
  ['application/json', 'texte'],
  ['application/zip', 'archive'],
  ['application/x-zip-compressed', 'archive'],
  ['application/x-zip', 'archive'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'docx'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'xlsx'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'pptx'],
  ['application/vnd.oasis.opendocument.text', 'odt'],
]);

const TYPES_EXTENSION = new Map<string, PreviewKind>([
  ...['txt', 'text', 'log', 'md', 'markdown', 'csv', 'tsv', 'json'].map((extension): [string, PreviewKind] => [
    extension,
    'texte',
  ]),
  ['zip', 'archive'],
  ['docx', 'docx'],
  ['xlsx', 'xlsx'],
  ['pptx', 'pptx'],
  ['odt', 'odt'],
]);

type Text = string | null | undefined;

/** How a document can be shown. A type that is known wins over the name. */
export function typeApercu(mime: Text, nom: Text): PreviewKind | 'aucun' {
  const [type = ''] = (mime ?? '').toLowerCase().split(';');
  return TYPES_MIME.get(type.trim()) ?? TYPES_EXTENSION.get(extensionDe(nom)) ?? 'aucun';
}

function extensionDe(nom: Text): string {
  const name = (nom ?? '').trim().toLowerCase();
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot + 1).replace(/[^a-z\d]/g, '') : '';
}

const titreDocument = (nom: Text): string => (nom ?? '').trim().split(/[/\\]/).at(-1) || 'Document';

/** What a document shows; null when that is nothing, or `signal` gave it up. It never fails, and takes 15 s at most. */
export async function extraireApercuDocument(
  blob: Blob | null | undefined,
  { mime, nom, signal }: { mime?: Text; nom?: Text; signal?: AbortSignal } = {},
): Promise<DocumentPreview | null> {
  const type = typeApercu(mime, nom);
  if (type === 'aucun') return null;
  const titre = titreDocument(nom);
  if (typeof blob?.size !== 'number' || typeof blob.slice !== 'function') return resultatErreur(titre);
  if (blob.size > TAILLE_MAX_FICHIER) return null;
  try {
    return await readInWorker<DocumentPreview | null>('apercu', blob, { type, titre }, DELAI_EXTRACTION, signal);
  } catch (error) {
    return (error as { code?: string }).code === 'delai' ? resultatErreur(titre, MESSAGE_DELAI) : null;
  }
}

const OFFICE = { docx: extraireDocx, odt: extraireOdt, pptx: extrairePptx, xlsx: extraireXlsx };

/** Reads a document on the thread that asks for it, which may take long: only the worker does. */
export async function extraireSelonType(
  blob: Blob,
  { type, titre }: { type: PreviewKind; titre: string },
): Promise<DocumentPreview | null> {
  try {
    if (type === 'texte') return await extraireTexte(blob, titre);
    const octets = new Uint8Array(await blob.arrayBuffer());
    const archive = lireArchive(octets);
    if (!archive) return resultatErreur(titre);
    return type === 'archive' ? extraireArchive(archive, titre) : await OFFICE[type](octets, archive, titre);
  } catch {
    return resultatErreur(titre); // the file is gone, or its text is longer than any can be
  }
}

async function extraireTexte(blob: Blob, titre: string): Promise<TextPreview | null> {
  const octets = new Uint8Array(await blob.slice(0, TAILLE_MAX_LECTURE_TEXTE).arrayBuffer());
  const nuls = octets.reduce((count, octet) => count + (octet ? 0 : 1), 0);
  if (nuls / octets.length > RATIO_NULS_BINAIRE) return null;
  const { texte, tronque } = plafonnerTexte(normaliserFinsLignes(new TextDecoder().decode(octets)));
  return { type: 'texte', titre, texte, tronque: tronque || blob.size > octets.length };
}

function extraireArchive({ entrees, total, tronque }: ZipDirectory, titre: string): ArchivePreview {
  const fichiers: ArchivePreview['fichiers'] = [];
  let dossiers = 0;
  let isPartial = tronque || entrees.length === MAX_ENTREES_LECTURE;
  for (const { nom, taille } of entrees) {
    if (nom.endsWith('/')) dossiers += 1;
    else if (fichiers.length < MAX_ENTREES_ARCHIVE) fichiers.push({ nom, taille });
    else {
      isPartial = true;
      break;
    }
  }
  return { type: 'archive', titre, fichiers, total: Math.max(0, total - dossiers), tronque: isPartial };
}
