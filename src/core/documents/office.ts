// The text of DOCX, ODT, PPTX and XLSX documents: enough to recognise one, without its layout. They are strangers' files: whatever
// they hold, each step runs over them once, and no text grows far beyond what is shown.
import { decoderTexte, extraireEntree, type ZipDirectory, type ZipEntry } from './zip.ts';

export interface CappedText {
  texte: string;
  tronque: boolean;
}

export interface OfficePreview extends CappedText {
  type: 'bureautique';
  format: 'docx' | 'odt' | 'pptx' | 'xlsx';
  titre: string;
}

export interface ErrorPreview {
  type: 'erreur';
  titre: string;
  message: string;
}

/** A sheet's markup, with its name or without. */
type Sheet = string | { nom?: string; xml: string };

interface SheetLimits {
  feuillesMax?: number;
  lignesMax?: number;
  colonnesMax?: number;
  plafond?: number;
}

const PLAFOND_TEXTE = 300_000;
const MAX_DIAPOSITIVES = 200;
const XLSX_FEUILLES = 3;
const XLSX_LIGNES = 400;
const XLSX_COLONNES = 30;

export const MESSAGE_ILLISIBLE = 'Ce fichier ne peut pas être lu : il est corrompu ou dans un format non pris en charge.';

const limite = (plafond = PLAFOND_TEXTE) => (Number.isFinite(plafond) && plafond > 0 ? Math.floor(plafond) : PLAFOND_TEXTE);

export function plafonnerTexte(texte: string, plafond?: number): CappedText {
  const own = typeof texte === 'string' ? texte : '';
  const max = limite(plafond);
  return { texte: own.slice(0, max), tronque: own.length > max };
}

export const normaliserFinsLignes = (texte: string): string => (texte ?? '').replace(/\r\n?/g, '\n');

export const resultatErreur = (titre: string, message = ''): ErrorPreview => ({
  type: 'erreur',
  titre,
  message: message || MESSAGE_ILLISIBLE,
});

const ENTITES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' };

function decoderEntites(texte: string): string {
  return texte.replace(/&(?:(amp|lt|gt|quot|apos|nbsp)|#(\d+)|#x([\da-fA-F]+));/g, (written, name, decimal, hex) => {
    if (name) return ENTITES[name]!;
    const code = Number.parseInt(decimal ?? hex, decimal ? 10 : 16);
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : written;
  });
}

/** Nobody looks for the end of a tag beyond the last one there is: for each of many "<" that takes hours. */
function texteSansBalises(xml: string): string {
  const last = xml.lastIndexOf('>') + 1;
  return decoderEntites(xml.slice(0, last).replace(/<[^>]*>/g, '') + xml.slice(last));
}

interface Element {
  attributs: string;
  contenu: string;
}

/** The elements of one name in their order, each up to the first end tag. */
function* elements(xml: string, nom: string): Generator<Element> {
  const opening = `<${nom}`;
  const closing = `</${nom}>`;
  let at = 0;
  for (let found = xml.indexOf(opening); found >= 0; found = xml.indexOf(opening, at)) {
    const start = found + opening.length;
    at = start;
    if (!/[\s/>]/.test(xml.charAt(start))) continue; // a longer name
    const end = xml.indexOf('>', start);
    if (end < 0) return;
    at = end + 1;
    if (xml[end - 1] === '/') {
      yield { attributs: xml.slice(start, end - 1), contenu: '' };
      continue;
    }
    const last = xml.indexOf(closing, at);
    if (last < 0) return;
    yield { attributs: xml.slice(start, end), contenu: xml.slice(at, last) };
    at = last + closing.length;
  }
}

const firstOf = (xml: string, nom: string): string | undefined => elements(xml, nom).next().value?.contenu;

/** The texts of all elements of one name. */
const textsOf = (xml: string, nom: string): string[] => Array.from(elements(xml, nom), ({ contenu }) => decoderEntites(contenu));

const attribut = (attributs: string, nom: string): string => new RegExp(`\\s${nom}="([^"]*)"`).exec(attributs)?.[1] ?? '';

/** Null when it can't be read, empty when it is no XML: an encrypted part would be shown as pages of noise. */
async function lireXml(octets: Uint8Array, entree: ZipEntry | undefined): Promise<string | null> {
  const content = await extraireEntree(octets, entree);
  if (!content) return null;
  const xml = decoderTexte(content);
  return /^\s*</.test(xml) && !xml.includes('\0') ? xml : '';
}

const entreeDe = ({ entrees }: ZipDirectory, chemin: string): ZipEntry | undefined =>
  entrees.find(({ nom }) => nom.toLowerCase() === chemin.toLowerCase());

const lireXmlArchive = (octets: Uint8Array, archive: ZipDirectory, chemin: string): Promise<string | null> =>
  lireXml(octets, entreeDe(archive, chemin));

/** The entries whose name is a number between two texts, by that number. */
function numbered({ entrees }: ZipDirectory, motif: RegExp): { numero: number; entree: ZipEntry }[] {
  return entrees
    .map(entree => ({ numero: Number(motif.exec(entree.nom)?.[1] ?? Number.NaN), entree }))
    .filter(({ numero }) => !Number.isNaN(numero))
    .sort((a, b) => a.numero - b.numero);
}

/** Tags of what a reader does not see: deleted and moved words, field codes and data, places and doubles of drawings, templates. */
const UNSEEN = {
  docx: /<(\/?)(w:(?:delText|moveFrom|instrText|delInstrText|fldData)|mc:Fallback|wp:(?:posOffset|align)|wp14:\w+)(?=[\s/>])([^<>]*)>/g,
  odt: /<(\/?)(text:tracked-changes|office:annotation|text:[\w-]+-source)(?=[\s/>])([^<>]*)>/g,
};

function withoutUnseen(xml: string, tags: RegExp): string {
  let kept = '';
  let at = 0;
  let hidden = '';
  let depth = 0;
  for (const { 0: tag, 1: slash, 2: nom = '', 3: rest = '', index } of xml.matchAll(tags)) {
    if (rest.endsWith('/') || (hidden && nom !== hidden)) continue;
    if (!hidden) {
      if (slash) continue;
      kept += xml.slice(at, index);
      hidden = nom;
    }
    depth += slash ? -1 : 1;
    if (depth) continue;
    hidden = '';
    at = index + tag.length;
  }
  return hidden ? kept : kept + xml.slice(at);
}

const TABS = { docx: /<w:tab\s*\/>/g, odt: /<text:tab\s*\/>/g };
/** Text boxes and notes begin in the middle of a paragraph, often without a space before them. */
const LINE_ENDS = {
  docx: /<w:(?:br|cr)\s*\/>|<\/w:p>|<w:txbxContent>/g,
  odt: /<text:line-break\s*\/>|<\/text:[ph]>|<draw:text-box(?=[\s>])[^<>]*>|<text:note-body>/g,
};
const SPACES = /<text:s(?:\s+text:c="(\d+)")?\s*\/>/g;

/** So much markup is worked on at a time: a whole document at once takes ten times its size. */
const PIECE = 2 ** 20;

/** Each ends with a tag where it can: none is cut, nor a character that is written as several. */
function* pieces(xml: string): Generator<string> {
  for (let at = 0, end = 0; at < xml.length; at = end) {
    end = at + PIECE;
    const piece = xml.slice(at, end);
    const tags = piece.lastIndexOf('>') + 1;
    if (tags) end = at + tags;
    else if (piece.includes('<')) end = xml.indexOf('>', end) + 1 || end;
    yield xml.slice(at, end);
  }
}

/** The text of a DOCX or ODT document's main part. */
export function texteDepuisXml(
  xml: string,
  { format = 'docx', plafond }: { format?: 'docx' | 'odt'; plafond?: number } = {},
): CappedText {
  if (typeof xml !== 'string') return { texte: '', tronque: false };
  const body = format === 'odt' ? xml.slice(Math.max(0, xml.search(/<office:text[\s>]/))) : xml;
  const max = limite(plafond);
  let texte = '';
  for (const piece of pieces(withoutUnseen(body, UNSEEN[format]))) {
    const marked = piece
      .replace(TABS[format], '\t')
      .replace(LINE_ENDS[format], '\n')
      .replace(SPACES, (_tag, count = 1) => ' '.repeat(Math.min(Math.max(count, 1), 16)));
    texte = (texte + normaliserFinsLignes(texteSansBalises(marked)))
      .replace(/(?<![ \t])[ \t]+\n/g, '\n') // looked for once in each run of spaces
      .replace(/\n{3,}/g, '\n\n')
      .trimStart();
    if (texte.trimEnd().length > max) break;
    texte = texte.slice(0, max + 1); // what is beyond it are spaces
  }
  return plafonnerTexte(texte.trimEnd(), max);
}

async function extraireTexteDe(
  [octets, archive, titre]: Container,
  format: 'docx' | 'odt',
  chemin: string,
  absent: string,
): Promise<OfficePreview | ErrorPreview> {
  const xml = await lireXmlArchive(octets, archive, chemin);
  if (!xml) return resultatErreur(titre, xml === null ? absent : MESSAGE_ILLISIBLE);
  return { type: 'bureautique', format, titre, ...texteDepuisXml(xml, { format, plafond: PLAFOND_TEXTE }) };
}

/** A document's bytes, what they hold, and the title that is shown. */
type Container = [octets: Uint8Array, archive: ZipDirectory, titre: string];

/** What the parts of a container say of each other. */
const relationsIn = (xml: string) =>
  Array.from(xml.matchAll(/<Relationship(?=[\s/>])[^<>]*/g), ([tag]) => ({
    id: attribut(tag, 'Id'),
    type: attribut(tag, 'Type'),
    cible: attribut(tag, 'Target'),
  }));

const DOCX_MAIN = 'word/document.xml';

export async function extraireDocx(...container: Container): Promise<OfficePreview | ErrorPreview> {
  const [octets, archive] = container;
  let chemin = DOCX_MAIN;
  if (!entreeDe(archive, chemin)) {
    // Some services call it otherwise
    const relations = relationsIn((await lireXmlArchive(octets, archive, '_rels/.rels')) ?? '');
    chemin = relations.find(({ type }) => type.endsWith('/officeDocument'))?.cible.replace(/^\/+/, '') ?? chemin;
  }
  return extraireTexteDe(container, 'docx', chemin, `Ce document Word est incomplet : ${DOCX_MAIN} est absent.`);
}

export const extraireOdt = (...container: Container) =>
  extraireTexteDe(container, 'odt', 'content.xml', 'Ce document LibreOffice est incomplet : content.xml est absent.');

function slideText(xml: string, position: number): string {
  const texte = textsOf(typeof xml === 'string' ? xml : '', 'a:t')
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim();
  return `Diapositive ${position}${texte && `\n${texte}`}`;
}

const joined = (blocs: string[], plafond?: number) => plafonnerTexte(blocs.join('\n\n').trim(), plafond);

/** The text of slides, in the order given. */
export const texteDepuisPptx = (xmlSlides: string[], { plafond }: { plafond?: number } = {}): CappedText =>
  joined(Array.isArray(xmlSlides) ? xmlSlides.map((xml, at) => slideText(xml, at + 1)) : [], plafond);

export async function extrairePptx(...[octets, archive, titre]: Container): Promise<OfficePreview | ErrorPreview> {
  const slides = numbered(archive, /^ppt\/slides\/slide(\d+)\.xml$/i);
  if (!slides.length) return resultatErreur(titre, 'Cette présentation ne contient aucune diapositive lisible.');
  const blocs: string[] = [];
  let length = 0;
  for (const { entree } of slides.slice(0, MAX_DIAPOSITIVES)) {
    const xml = await lireXml(octets, entree);
    if (!xml) continue;
    const bloc = slideText(xml, blocs.length + 1);
    blocs.push(bloc);
    length += bloc.length;
    if (length > PLAFOND_TEXTE) break; // nobody would see the others
  }
  if (!blocs.length) return resultatErreur(titre);
  const { texte, tronque } = joined(blocs);
  return { type: 'bureautique', format: 'pptx', titre, texte, tronque: tronque || slides.length > MAX_DIAPOSITIVES };
}

function chainesPartagees(sharedStrings: string | string[] | null | undefined): string[] {
  if (Array.isArray(sharedStrings)) return sharedStrings.map(texte => texte ?? '');
  return Array.from(elements(sharedStrings ?? '', 'si'), ({ contenu }) => texteCellule(contenu));
}

/** What XML can't hold stands there by its number, such as the line ends of Windows: "_x000D_". */
const texteCellule = (xml: string): string =>
  normaliserFinsLignes(
    textsOf(xml, 't')
      .join('')
      .replace(/_x([\dA-F]{4})_/gi, (_written, hex) => String.fromCharCode(Number.parseInt(hex, 16))),
  );

/** A is 0, Z 25 and AA 26; -1 without letters. */
function indexColonne(reference: string): number {
  let column = 0;
  for (const letter of /^[a-z]*/i.exec(reference)![0].toUpperCase()) column = column * 26 + letter.charCodeAt(0) - 64;
  return column - 1;
}

function cellText({ attributs, contenu }: Element, strings: string[]): string {
  const type = attribut(attributs, 't');
  if (type === 'inlineStr') return texteCellule(firstOf(contenu, 'is') ?? contenu);
  const value = firstOf(contenu, 'v') ?? '';
  return type === 's' ? (strings[Number.parseInt(value, 10)] ?? '') : decoderEntites(value);
}

/** The text of a workbook's sheets, a line for each row and a TAB between two columns. */
export function texteDepuisXlsx(
  feuilles: Sheet[],
  sharedStrings?: string | string[] | null,
  options: SheetLimits = {},
): CappedText {
  const limit = (value: number | undefined, usual: number) => (Number.isFinite(value) ? value! : usual);
  const feuillesMax = limit(options.feuillesMax, XLSX_FEUILLES);
  const lignesMax = limit(options.lignesMax, XLSX_LIGNES);
  const colonnesMax = limit(options.colonnesMax, XLSX_COLONNES);
  const plafond = limit(options.plafond, PLAFOND_TEXTE);
  const strings = chainesPartagees(sharedStrings);
  let tronque = feuilles.length > feuillesMax;

  /** A row's texts by column. */
  const cellsOf = (row: Element): string[] => {
    const cells: string[] = [];
    let held = 0;
    for (const cell of elements(row.contenu, 'c')) {
      const reference = attribut(cell.attributs, 'r');
      const column = /^[a-z]+\d/i.test(reference) ? indexColonne(reference) : held;
      if (column >= colonnesMax) {
        tronque = true;
        continue;
      }
      const texte = cellText(cell, strings);
      if (!texte) continue;
      if (cells[column] === undefined) held += 1;
      cells[column] = texte;
    }
    return cells;
  };

  const blocs = feuilles.slice(0, feuillesMax).map((feuille, at) => {
    const { nom, xml } = typeof feuille === 'string' ? { nom: '', xml: feuille } : feuille;
    const lines: string[] = [];
    let length = 0;
    for (const row of elements(xml, 'row')) {
      // One long text may stand in every cell
      if (lines.length >= lignesMax || length > plafond) {
        tronque = true;
        break;
      }
      const cells = cellsOf(row);
      if (!cells.length) continue;
      const line = Array.from(cells, texte => (texte ?? '').slice(0, plafond).replaceAll('\t', ' ')).join('\t');
      lines.push(line);
      length += line.length;
    }
    return [`Feuille : ${nom || `Feuille ${at + 1}`}`, ...lines].join('\n');
  });
  const capped = joined(blocs, plafond);
  return { ...capped, tronque: tronque || capped.tronque };
}

/** Where a part of a workbook stands in its container. */
function cheminRelation(cible: string): string {
  const path = cible.replaceAll('\\', '/').trim();
  if (!path) return '';
  const above = /^(?:\/+|(?:\.\.\/)+)/.exec(path)?.[0];
  return above ? path.slice(above.length) : `xl/${path}`;
}

/** A part of a workbook. Some programs write all its tags with a prefix, which the root element shows. */
async function lirePartie(octets: Uint8Array, archive: ZipDirectory, chemin: string): Promise<string> {
  const xml = (await lireXmlArchive(octets, archive, chemin)) ?? '';
  const [, prefix, colon] = /<([^\s<>:/?!]+)(:?)/.exec(xml) ?? [];
  return colon ? xml.replaceAll(`<${prefix}:`, '<').replaceAll(`</${prefix}:`, '</') : xml;
}

async function feuillesDuClasseur(octets: Uint8Array, archive: ZipDirectory): Promise<{ nom: string; chemin: string }[]> {
  const workbook = await lirePartie(octets, archive, 'xl/workbook.xml');
  const relations = await lirePartie(octets, archive, 'xl/_rels/workbook.xml.rels');
  const paths = new Map<string, string>();
  for (const { id, cible } of relationsIn(relations)) if (id && cible) paths.set(id, cheminRelation(cible));
  const feuilles: { nom: string; chemin: string }[] = [];
  for (const [tag] of workbook.matchAll(/<sheet(?=[\s/>])[^<>]*/g)) {
    if (feuilles.length > XLSX_FEUILLES) break; // nobody would see the others
    const chemin = paths.get(attribut(tag, 'r:id'));
    if (chemin) feuilles.push({ nom: decoderEntites(attribut(tag, 'name')) || `Feuille ${feuilles.length + 1}`, chemin });
  }
  if (feuilles.length) return feuilles;
  return numbered(archive, /^xl\/worksheets\/sheet(\d+)\.xml$/i).map(({ numero, entree }) => ({
    nom: `Feuille ${numero}`,
    chemin: entree.nom,
  }));
}

export async function extraireXlsx(...[octets, archive, titre]: Container): Promise<OfficePreview | ErrorPreview> {
  const feuilles = await feuillesDuClasseur(octets, archive);
  if (!feuilles.length) return resultatErreur(titre, 'Ce classeur ne contient aucune feuille lisible.');
  const read: Sheet[] = [];
  for (const { nom, chemin } of feuilles.slice(0, XLSX_FEUILLES)) {
    const xml = await lirePartie(octets, archive, chemin);
    if (xml) read.push({ nom, xml });
  }
  if (!read.length) return resultatErreur(titre);
  const { texte, tronque } = texteDepuisXlsx(read, await lirePartie(octets, archive, 'xl/sharedStrings.xml'));
  return { type: 'bureautique', format: 'xlsx', titre, texte, tronque: tronque || feuilles.length > XLSX_FEUILLES };
}
