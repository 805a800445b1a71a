// The text of an e-book's pages: headings and paragraphs, never markup. The pages are strangers' files: whatever they hold, each
// step runs over them once.

export type EpubBlock = { type: 'titre'; niveau: number; texte: string } | { type: 'paragraphe'; texte: string };

const TITRES: Record<string, number> = { h1: 1, h2: 2, h3: 3, h4: 4, h5: 5, h6: 6 };
const PARAGRAPHES = ['p', 'div', 'li', 'blockquote', 'figcaption', 'pre', 'td'];

/** Where an element begins that is dropped with all it holds. */
const IGNORES = /<(?:[a-z][\w.-]*:)?(head|script|style|title|noscript|template|svg|math)(?![\w:])/gi;

/** Comments, data sections, instructions and document types are no text; each with its end. */
const ASIDES: [RegExp, end: string][] = [
  [/<!--[\s\S]*?-->/g, '-->'],
  [/<!\[CDATA\[[\s\S]*?\]\]>/g, ']]>'],
  [/<\?[\s\S]*?\?>/g, '?>'],
  [/<!DOCTYPE[^>]*>/gi, '>'],
];

/** The names that HTML gives the characters from U+00A0 to U+00FF, in their order. */
const ENTITES_LATIN1 = `
  nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para
  middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute
  Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute
  THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde
  ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml
`;

/** Other names, and the characters' numbers in hexadecimal. */
const ENTITES_SPECIALES = `
  amp:26 lt:3c gt:3e quot:22 apos:27 OElig:152 oelig:153 Scaron:160 scaron:161 Yuml:178 fnof:192 circ:2c6 tilde:2dc Alpha:391
  Beta:392 Gamma:393 Delta:394 Epsilon:395 Zeta:396 Eta:397 Theta:398 Iota:399 Kappa:39a Lambda:39b Mu:39c Nu:39d Xi:39e
  Omicron:39f Pi:3a0 Rho:3a1 Sigma:3a3 Tau:3a4 Upsilon:3a5 Phi:3a6 Chi:3a7 Psi:3a8 Omega:3a9 alpha:3b1 beta:3b2 gamma:3b3
  delta:3b4 epsilon:3b5 zeta:3b6 eta:3b7 theta:3b8 iota:3b9 kappa:3ba lambda:3bb mu:3bc nu:3bd xi:3be omicron:3bf pi:3c0
  rho:3c1 sigmaf:3c2 sigma:3c3 tau:3c4 upsilon:3c5 phi:3c6 chi:3c7 psi:3c8 omega:3c9 thetasym:3d1 upsih:3d2 piv:3d6 ensp:2002
  emsp:2003 thinsp:2009 zwnj:200c zwj:200d lrm:200e rlm:200f ndash:2013 mdash:2014 lsquo:2018 rsquo:2019 sbquo:201a ldquo:201c
  rdquo:201d bdquo:201e dagger:2020 Dagger:2021 bull:2022 hellip:2026 permil:2030 prime:2032 Prime:2033 lsaquo:2039
  rsaquo:203a oline:203e frasl:2044 euro:20ac image:2111 weierp:2118 real:211c trade:2122 alefsym:2135 larr:2190 uarr:2191
  rarr:2192 darr:2193 harr:2194 crarr:21b5 lArr:21d0 uArr:21d1 rArr:21d2 dArr:21d3 hArr:21d4 forall:2200 part:2202 exist:2203
  empty:2205 nabla:2207 isin:2208 notin:2209 ni:220b prod:220f sum:2211 minus:2212 lowast:2217 radic:221a prop:221d infin:221e
  ang:2220 and:2227 or:2228 cap:2229 cup:222a int:222b there4:2234 sim:223c cong:2245 asymp:2248 ne:2260 equiv:2261 le:2264
  ge:2265 sub:2282 sup:2283 nsub:2284 sube:2286 supe:2287 oplus:2295 otimes:2297 perp:22a5 sdot:22c5 lceil:2308 rceil:2309
  lfloor:230a rfloor:230b lang:2329 rang:232a loz:25ca spades:2660 clubs:2663 hearts:2665 diams:2666
`;

const ENTITES = new Map([
  ...words(ENTITES_LATIN1).map((name, at): [string, number] => [name, 0xa0 + at]),
  ...words(ENTITES_SPECIALES).map((entry): [string, number] => {
    const [name = '', code = ''] = entry.split(':');
    return [name, Number.parseInt(code, 16)];
  }),
]);

function words(text: string): string[] {
  return text.trim().split(/\s+/);
}

/** Writes out the characters that stand in a text by name or number; a name or number that is none stays as written. */
export function decoderEntites<T>(texte: T): T | string {
  if (typeof texte !== 'string' || !texte.includes('&')) return texte;
  return texte.replace(/&(?:#[xX]([\da-fA-F]+)|#(\d+)|([a-zA-Z][a-zA-Z\d]*));/g, (written, hex, decimal, name) => {
    const code = name ? ENTITES.get(name) : Number.parseInt(hex ?? decimal, hex ? 16 : 10);
    return code && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff) ? String.fromCodePoint(code) : written;
  });
}

/** The headings and paragraphs of one page, or of a part of one, in their order. */
export function blocsDepuisXhtml(xhtml: unknown): EpubBlock[] {
  if (typeof xhtml !== 'string') return [];
  const page = withoutIgnored(withoutAsides(xhtml.replace(/\r\n?/g, '\n')));
  const walk = new Walk();
  let at = 0;
  for (let start = page.indexOf('<'); start >= 0; start = page.indexOf('<', at)) {
    const end = page.indexOf('>', start);
    if (end < 0) break;
    walk.append(decoderEntites(page.slice(at, start)));
    walk.tag(page.slice(start + 1, end));
    at = end + 1;
  }
  walk.append(decoderEntites(page.slice(at)));
  walk.publish();
  return walk.blocs;
}

/** An aside without an end stays. Nobody looks for one beyond the last end there is: for each of many beginnings that takes hours. */
function withoutAsides(page: string): string {
  return ASIDES.reduce((text, [aside, end]) => {
    const last = text.lastIndexOf(end) + end.length;
    return text.slice(0, last).replace(aside, ' ') + text.slice(last);
  }, page);
}

/** An element that is never closed takes all that follows with it. */
function withoutIgnored(page: string): string {
  let kept = '';
  let at = 0;
  const openings = new RegExp(IGNORES);
  for (let found = openings.exec(page); found; found = openings.exec(page)) {
    const end = page.indexOf('>', openings.lastIndex);
    if (end < 0) break;
    kept += `${page.slice(at, found.index)} `;
    at = end + 1;
    if (page[end - 1] !== '/') {
      const closing = new RegExp(`</(?:[a-z][\\w.-]*:)?${found[1]}\\s*>`, 'gi');
      closing.lastIndex = at;
      if (!closing.test(page)) return kept;
      at = closing.lastIndex;
    }
    openings.lastIndex = at;
  }
  return kept + page.slice(at);
}

class Walk {
  readonly blocs: EpubBlock[] = [];
  /** For each name the open elements, by the order of their opening. Badly nested ones are closed wherever they stand. */
  private readonly open = new Map([...Object.keys(TITRES), ...PARAGRAPHES].map((name): [string, number[]] => [name, []]));
  private opened = 0;
  /** The next block is the first of a list item. */
  private bullet = false;
  private block: { niveau: number; pre: boolean; texte: string } | null = null;

  tag(inner: string): void {
    const written = /^\/?\s*([a-z][\w:.-]*)/i.exec(inner)?.[1];
    if (!written) return;
    const name = written.slice(written.lastIndexOf(':') + 1).toLowerCase();
    if (name === 'br') this.append(this.isPre() ? '\n' : ' ');
    if (name === 'hr') this.publish();
    const open = this.open.get(name);
    if (!open) return;
    this.publish();
    if (inner.startsWith('/')) {
      open.pop();
      if (name === 'li') this.bullet = false;
    } else if (!inner.trimEnd().endsWith('/')) {
      open.push(++this.opened);
      if (name === 'li') this.bullet = true;
    }
  }

  append(texte: string): void {
    if (!texte) return;
    this.block ??= { niveau: this.niveau(), pre: this.isPre(), texte: '' };
    this.block.texte += texte;
  }

  publish(): void {
    if (!this.block) return;
    const { niveau, pre, texte } = this.block;
    this.block = null;
    const clean = pre ? keepingLines(texte) : texte.replace(/\s+/g, ' ').trim();
    if (!clean) return;
    const shown = this.bullet ? `• ${clean}` : clean;
    this.bullet = false;
    this.blocs.push(niveau ? { type: 'titre', niveau, texte: shown } : { type: 'paragraphe', texte: shown });
  }

  private isPre(): boolean {
    return this.open.get('pre')!.length > 0;
  }

  /** That of the heading that was opened last, or 0 when another element was. */
  private niveau(): number {
    let last = 0;
    let niveau = 0;
    for (const [name, open] of this.open) {
      const opened = open.at(-1) ?? 0;
      if (opened <= last) continue;
      last = opened;
      niveau = TITRES[name] ?? 0;
    }
    return niveau;
  }
}

const keepingLines = (texte: string) =>
  texte
    .replace(/[\t\f\v\u00A0 ]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** The plain text of blocks, with a blank line between them. */
export function texteDepuisBlocs(blocs: unknown): string {
  if (!Array.isArray(blocs)) return '';
  return blocs
    .filter(bloc => ['titre', 'paragraphe'].includes(bloc?.type) && typeof bloc.texte === 'string')
    .map(({ texte }: EpubBlock) => texte.trim())
    .filter(texte => texte)
    .join('\n\n');
}
