// Writes the archives that tests read: honest ones from names and texts, others with whatever their fields are to say.

export interface ZipFile {
  nom: string | Uint8Array;
  /** As it stands in the archive: deflated with method 8. */
  contenu?: string | Uint8Array;
  methode?: number;
  drapeaux?: number;
  compresse?: number;
  taille?: number;
  /** Where the directory says that the file begins. */
  local?: number;
  /** Bytes that only the local header has. */
  extra?: number;
}

const UTF8_NAME = 0x0800;

const bytesOf = (value: string | Uint8Array) => (typeof value === 'string' ? new TextEncoder().encode(value) : value);

/** Fields of 2 and 4 bytes, and what follows them. */
function record(fields: [width: 2 | 4, value: number][], ...rest: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const head = new DataView(new ArrayBuffer(fields.reduce((sum, [width]) => sum + width, 0)));
  let at = 0;
  for (const [width, value] of fields) {
    if (width === 2) head.setUint16(at, value, true);
    else head.setUint32(at, value, true);
    at += width;
  }
  return joined([new Uint8Array(head.buffer), ...rest]);
}

function joined(parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}

export function zip(
  files: ZipFile[] | Record<string, string | Uint8Array>,
  end: { total?: number; start?: number; comment?: Uint8Array; commentLength?: number } = {},
): Uint8Array<ArrayBuffer> {
  const list = Array.isArray(files) ? files : Object.entries(files).map(([nom, contenu]): ZipFile => ({ nom, contenu }));
  const data: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let at = 0;
  for (const { nom, contenu = '', methode = 0, drapeaux = UTF8_NAME, extra = 0, ...fields } of list) {
    const [name, content] = [bytesOf(nom), bytesOf(contenu)];
    const { compresse = content.length, taille = content.length, local = at } = fields;
    const shared: [2 | 4, number][] = [
      [2, 20],
      [2, drapeaux],
      [2, methode],
      [4, 0],
      [4, 0],
      [4, compresse],
      [4, taille],
      [2, name.length],
    ];
    const file = record([[4, 0x04034b50], ...shared, [2, extra]], name, new Uint8Array(extra), content);
    const after: [2 | 4, number][] = [
      [2, 0],
      [2, 0],
      [2, 0],
      [2, 0],
      [4, 0],
      [4, local],
    ];
    directory.push(record([[4, 0x02014b50], [2, 20], ...shared, ...after], name));
    data.push(file);
    at += file.length;
  }
  const { total = list.length, start = at, comment = new Uint8Array(), commentLength = comment.length } = end;
  const size = directory.reduce((sum, header) => sum + header.length, 0);
  const last = record(
    [
      [4, 0x06054b50],
      [2, 0],
      [2, 0],
      [2, total],
      [2, total],
      [4, size],
      [4, start],
      [2, commentLength],
    ],
    comment,
  );
  return joined([...data, ...directory, last]);
}

/** A content packed with method 8; `times` over, for one that is larger than memory should hold. */
export async function deflated(content: string | Uint8Array, times = 1): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = bytesOf(content) as Uint8Array<ArrayBuffer>;
  let left = times;
  const pieces = new ReadableStream<BufferSource>({
    pull(controller) {
      if (left > 0) controller.enqueue(bytes);
      else controller.close();
      left -= 1;
    },
  });
  return new Uint8Array(await new Response(pieces.pipeThrough(new CompressionStream('deflate-raw'))).arrayBuffer());
}
