// Reads ZIP archives that are held whole in memory. Neither operation fails: what can't be read is null.

/** One file or folder of an archive, as its central directory tells. */
export interface ZipEntry {
  /** As recorded, path included; that of a folder ends with "/". */
  nom: string;
  compresse: number;
  taille: number;
  methode: number;
  /** Where its first byte stands in the archive; -1 when it can't be read. */
  offsetDonnees: number;
  /** As recorded: nothing verifies it. */
  crc32: number;
  drapeaux: number;
  zip64: boolean;
}

export interface ZipDirectory {
  entrees: ZipEntry[];
  /** As many as the archive announces. */
  total: number;
  /** Fewer were read than announced. */
  tronque: boolean;
  commentaire: string;
}

const SIG_EOCD = 0x06054b50;
const SIG_ANNUAIRE = 0x02014b50;
const SIG_LOCAL = 0x04034b50;
const EOCD_BYTES = 22;
const HEADER_BYTES = 46;
const LOCAL_BYTES = 30;

const DRAPEAU_UTF8 = 0x0800;
/** Stands where ZIP64 keeps the true value elsewhere; a comment is no longer than that either. */
const SENTINELLE_16 = 0xffff;
const SENTINELLE_32 = 0xffffffff;

export const MAX_ENTREES_LECTURE = 5000;
const TAILLE_MAX_ENTREE = 64 * 2 ** 20;
/** The platform inflates a whole piece before anyone can stop it, to a thousand times its size. */
const PIECE = 16 * 2 ** 10;

/** What the bytes from 0x80 on mean in names without the UTF-8 flag. */
const CP437 =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0';

const viewOf = (octets: Uint8Array) => new DataView(octets.buffer, octets.byteOffset, octets.byteLength);

export function lireArchive(octets: Uint8Array | null | undefined): ZipDirectory | null {
  if (!octets || octets.length < EOCD_BYTES) return null;
  const view = viewOf(octets);
  const end = endRecord(view);
  if (end < 0) return null;
  const announced = view.getUint16(end + 10, true);
  const size = view.getUint32(end + 12, true);
  const start = view.getUint32(end + 16, true);
  if (announced === SENTINELLE_16 || size === SENTINELLE_32 || start === SENTINELLE_32) return null;
  if (start + size > octets.length) return null;

  const entrees = headersFrom(octets, view, start);
  if (!entrees.length && announced) return null;
  const total = announced || entrees.length;
  const comment = end + EOCD_BYTES;
  return {
    entrees,
    total,
    tronque: entrees.length < total,
    commentaire: decoderNomEntree(octets.subarray(comment, comment + view.getUint16(end + 20, true)), false),
  };
}

/** Where the end record stands, or -1: the last one whose comment fits into the archive, since a comment may hold its signature. */
function endRecord(view: DataView): number {
  const last = view.byteLength - EOCD_BYTES;
  for (let at = last; at >= Math.max(0, last - SENTINELLE_16); at--) {
    if (view.getUint32(at, true) !== SIG_EOCD) continue;
    if (at + EOCD_BYTES + view.getUint16(at + 20, true) <= view.byteLength) return at;
  }
  return -1;
}

function headersFrom(octets: Uint8Array, view: DataView, start: number): ZipEntry[] {
  const entrees: ZipEntry[] = [];
  let at = start;
  while (at + HEADER_BYTES <= octets.length && entrees.length < MAX_ENTREES_LECTURE) {
    if (view.getUint32(at, true) !== SIG_ANNUAIRE) break;
    const nameEnd = at + HEADER_BYTES + view.getUint16(at + 28, true);
    const next = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
    if (next > octets.length) break;
    const drapeaux = view.getUint16(at + 8, true);
    const compresse = view.getUint32(at + 20, true);
    const taille = view.getUint32(at + 24, true);
    const local = view.getUint32(at + 42, true);
    const zip64 = [compresse, taille, local].includes(SENTINELLE_32);
    entrees.push({
      nom: decoderNomEntree(octets.subarray(at + HEADER_BYTES, nameEnd), (drapeaux & DRAPEAU_UTF8) !== 0),
      compresse,
      taille,
      methode: view.getUint16(at + 10, true),
      offsetDonnees: zip64 ? -1 : offsetDonneesLocal(view, local),
      crc32: view.getUint32(at + 16, true),
      drapeaux,
      zip64,
    });
    at = next;
  }
  return entrees;
}

/** The local header has lengths of its own, and they are the ones that count. */
function offsetDonneesLocal(view: DataView, header: number): number {
  if (header + LOCAL_BYTES > view.byteLength || view.getUint32(header, true) !== SIG_LOCAL) return -1;
  const data = header + LOCAL_BYTES + view.getUint16(header + 26, true) + view.getUint16(header + 28, true);
  return data <= view.byteLength ? data : -1;
}

const UTF8_ONLY = new TextDecoder('utf-8', { fatal: true });

function decoderNomEntree(octets: Uint8Array, utf8: boolean): string {
  if (utf8) return new TextDecoder().decode(octets);
  try {
    return UTF8_ONLY.decode(octets); // some systems write it without the flag
  } catch {} // the old way: what it makes of an accent is hardly ever valid
  let nom = '';
  for (const octet of octets) nom += octet < 0x80 ? String.fromCharCode(octet) : CP437[octet - 0x80];
  return nom;
}

/** The content of one entry of an archive; null when it is damaged, too large, or packed in a way that is not read. */
export async function extraireEntree(
  octets: Uint8Array | null | undefined,
  entree: ZipEntry | null | undefined,
): Promise<Uint8Array<ArrayBuffer> | null> {
  if (!entree || entree.zip64 || !octets) return null;
  const { methode, offsetDonnees: start, compresse, taille } = entree;
  if (!isCount(start) || !isCount(compresse) || start + compresse > octets.length || compresse > TAILLE_MAX_ENTREE) return null;
  if (methode === 0) return octets.slice(start, start + (isCount(taille) ? Math.min(taille, compresse) : compresse));
  if (methode !== 8) return null;
  try {
    return await decompresserDeflateBrut(octets.subarray(start, start + compresse));
  } catch {
    return null; // damaged data, or a platform that can't inflate
  }
}

const isCount = (value: number) => Number.isInteger(value) && value >= 0;

async function decompresserDeflateBrut(compresse: Uint8Array): Promise<Uint8Array<ArrayBuffer> | null> {
  let at = 0;
  const pieces = new ReadableStream<BufferSource>(
    {
      pull(controller) {
        if (at < compresse.length) controller.enqueue(compresse.subarray(at, at + PIECE) as Uint8Array<ArrayBuffer>);
        else controller.close();
        at += PIECE;
      },
    },
    { highWaterMark: 0 },
  );
  const reader = pieces.pipeThrough(new DecompressionStream('deflate-raw')).getReader();
  const chunks: Uint8Array[] = [];
  let total = 0;
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    total += read.value.length;
    if (total > TAILLE_MAX_ENTREE) {
      reader.cancel().catch(() => {}); // nobody waits for it
      return null;
    }
    chunks.push(read.value);
  }
  const content = new Uint8Array(total);
  let end = 0;
  for (const chunk of chunks) {
    content.set(chunk, end);
    end += chunk.length;
  }
  return content;
}

/** The text of a document's part: UTF-8, unless it begins with the mark of another form. */
export function decoderTexte(octets: Uint8Array): string {
  const [first, second] = octets;
  const encoding = first === 0xff && second === 0xfe ? 'utf-16le' : first === 0xfe && second === 0xff ? 'utf-16be' : 'utf-8';
  return new TextDecoder(encoding).decode(octets);
}
