export interface PageSource {
  /** Drawing operators; Helvetica is `/F`. */
  content: string;
  size?: [width: number, height: number];
  /** More entries of the page's resources. */
  resources?: string;
}

export const stream = (content: string, entries = ''): string =>
  `<< ${entries} /Length ${content.length} >>\nstream\n${content}\nendstream`;

/** A page that says something. */
export const textPage = (...lines: string[]): PageSource => ({
  content: `BT /F 24 Tf 72 700 Td 30 TL ${lines.map(line => `(${line.replace(/[()\\]/g, '\\$&')}) Tj T*`).join(' ')} ET`,
});

/** A PDF file. `objects` are numbered from 10 on, `catalog` is added to the document's own entries. */
export function pdf(pages: PageSource[], objects: string[] = [], catalog = ''): Blob {
  const first = 10 + objects.length;
  const all = new Map<number, string>([
    [1, `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`],
    [2, `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, i) => `${first + 2 * i} 0 R`).join(' ')}] >>`],
    [3, '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>'],
    ...objects.map((object, i): [number, string] => [10 + i, object]),
  ]);
  pages.forEach(({ content, size = [612, 792], resources = '' }, i) => {
    const number = first + 2 * i;
    const box = `/MediaBox [0 0 ${size.join(' ')}]`;
    const used = `/Resources << /Font << /F 3 0 R >> ${resources} >>`;
    all.set(number, `<< /Type /Page /Parent 2 0 R ${box} ${used} /Contents ${number + 1} 0 R >>`);
    all.set(number + 1, stream(content));
  });
  let text = '%PDF-1.7\n';
  const places = new Map<number, number>();
  for (const [number, object] of all) {
    places.set(number, text.length);
    text += `${number} 0 obj\n${object}\nendobj\n`;
  }
  const index = text.length;
  text += 'xref\n0 1\n0000000000 65535 f \n';
  for (const [number, place] of places) text += `${number} 1\n${String(place).padStart(10, '0')} 00000 n \n`;
  text += `trailer\n<< /Size ${first + 2 * pages.length} /Root 1 0 R >>\nstartxref\n${index}\n%%EOF\n`;
  return new Blob([Uint8Array.from(text, letter => letter.charCodeAt(0))], { type: 'application/pdf' });
}

/** A stream that is small in the file and `count` times as long as `content` when it is read. */
export async function repeated(content: string, count: number, entries = ''): Promise<string> {
  const file = new Blob(Array(count).fill(content)).stream().pipeThrough(new CompressionStream('deflate'));
  const packed = new Uint8Array(await new Response(file).arrayBuffer());
  let text = '';
  for (const byte of packed) text += String.fromCharCode(byte);
  return stream(text, `/Filter /FlateDecode ${entries}`);
}
