/*
 * Sets out what plain text the readers for word-processor documents, slides and workbooks give for
 * small pieces of XML. Results carry `texte` and `tronque`, the latter true when the source holds
 * more than is shown. The last cases turn to size: where a long text is cut, and whether malformed
 * input of millions of characters is still read in bounded time.
 */
import { expect, test } from 'vitest';
import { texteDepuisPptx, texteDepuisXlsx, texteDepuisXml } from './office.ts';

/**
 * The argument lands inside an open w:t, so a case that needs markup beside the text closes that
 * element first, as the tracked changes do.
 */
const p = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;

// Three empty paragraphs leave a single blank line. The self-closing moveFrom and the range marker
// must not swallow the text after them. Entities are decoded once, so '&amp;lt;' ends as '&lt;',
// and numbers that are no usable character, such as 0 or x110000, stay as written.
test.each<[string, string, string]>([
  ['a TAB and line ends', `${p('a<w:tab/>b<w:br />c')}\r\n<w:br w:type="page"/>${p('d')}`, 'a\tb\nc\n\nd'],
  ['empty paragraphs', p('a ') + p('') + p('') + p('') + p('b'), 'a\n\nb'],
  ['tracked changes', p('</w:t><w:del w:id="1"><w:delText>lundi</w:delText></w:del><w:ins><w:t>mardi</w:t></w:ins>'), 'mardi'],
  ['moved words', p('a<w:moveFrom w:id="1"><w:t>b</w:t></w:moveFrom><w:moveFromRangeStart w:id="2"/>c<w:moveFrom/>d'), 'acd'],
  ['a field', p('<w:instrText xml:space="preserve"> TOC \\o "1-3" \\h </w:instrText>1'), '1'],
  [
    'a citation',
    p('<w:fldChar><w:fldData xml:space="preserve">PEVuZE5vdGU+</w:fldData></w:fldChar>(Curie, 1903)'),
    '(Curie, 1903)',
  ],
  [
    'a text box',
    `<wp:positionH><wp:align>center</wp:align></wp:positionH><wp14:pctWidth>0</wp14:pctWidth>Titre<w:txbxContent>${p('Cadre')}
    <mc:Fallback><w:pict>${p('Cadre')}<mc:Fallback>x</mc:Fallback>y</w:pict></mc:Fallback>`,
    'Titre\nCadre',
  ],
  [
    'characters by name',
    p('&lt;b&gt; &amp;lt; &#xE9;&#233;&nbsp;&#XE9; &#0; &#x110000; &eacute;'),
    '<b> &lt; éé &#XE9; &#0; &#x110000; &eacute;',
  ],
])('%s of a DOCX read as in its program', (_what, xml, texte) => {
  expect(texteDepuisXml(xml)).toEqual({ texte, tronque: false });
});

test('an ODT gives its text without comments, deletions and templates', () => {
  const xml = `<office:automatic-styles><number:text>/</number:text></office:automatic-styles><office:body><office:text>
    <text:tracked-changes><text:p>lundi</text:p></text:tracked-changes><text:h>Conclusion<draw:text-box fo:min-height="1cm"><text:p>Cadre</text:p></draw:text-box></text:h><text:p>a<text:s text:c="40"/>b<text:s text:c="0"/>c<text:s/>d<text:tab/>e<text:line-break/>f<office:annotation><text:p>Non !</text:p></office:annotation></text:p><text:table-of-content-source><text:index-title-template>Table</text:index-title-template></text:table-of-content-source></office:text>`;
  // A run of 40 spaces is held to 16, and a count of 0 still gives one space. The box inside the
  // heading starts a line of its own.
  expect(texteDepuisXml(xml, { format: 'odt' }).texte).toBe(`Conclusion\nCadre\n\na${' '.repeat(16)}b c d\te\nf`);
});

test('a note of an ODT stands on a line of its own', () => {
  const note =
    '<text:note><text:note-citation>1</text:note-citation><text:note-body><text:p>Thèse</text:p></text:note-body></text:note>';
  const index =
    '<text:illustration-index-source><text:index-title-template>Table</text:index-title-template></text:illustration-index-source>';
  // The note's number stays attached to its word, while its body moves to the next line.
  expect(texteDepuisXml(`<text:p>Curie${note}</text:p>${index}`, { format: 'odt' }).texte).toBe('Curie1\nThèse');
});

test('slides are numbered as they come, and keep their spaces single', () => {
  // a:tbl begins like a:t but must not be taken for a text.
  const slide = '<a:tbl/><a:t>Un</a:t><a:t xml:space="preserve"> &lt;deux&gt;\n</a:t><a:t/>';
  // A slide without text keeps its heading, so the numbers still match the positions.
  expect(texteDepuisPptx([slide, '<a:t></a:t>']).texte).toBe('Diapositive 1\nUn <deux>\n\nDiapositive 2');
});

const row = (...cells: string[]) => `<row>${cells.join('')}</row>`;

// A tab inside a cell becomes a space, because tabs separate the columns. AD is column 30, hence
// 29 tabs; a cell in AE is beyond the width and sets `tronque` even when empty. An empty row at
// the start takes none of the 400 lines, but one after the 400th counts as more to come.
test.each<[string, string, string[], boolean?]>([
  ['cells in their columns', row('<c r="C1" t="s"><v>2</v></c>', '<c r="A1"><v>4.5</v></c>'), ['4.5\t\ttrois']],
  ['cells without a place', row('<c><v>1</v></c>', '<c/>', '<c><v>2</v></c>'), ['1\t2']],
  ['texts of their own', row('<c r="A1" t="inlineStr"><is><r><t>a&amp;</t></r><r><t>\tb</t></r></is></c>'), ['a& b']],
  ['the line ends of Windows', row('<c t="inlineStr"><is><t>a_x000D_\nb_x005F_c</t></is></c>'), ['a\nb_c']],
  ['texts that are not there', row('<c t="s"><v>-1</v></c>', '<c t="s"><v>9</v></c>', '<c t="s"/>'), []],
  ['what is far to the right', row('<c r="AD1"><v>1</v></c>') + row('<c r="AE2" s="1"/>'), [`${'\t'.repeat(29)}1`], true],
  ['400 lines', '<row/>' + row('<c><v>1</v></c>').repeat(400), Array(400).fill('1')],
  ['one row more', row('<c><v>1</v></c>').repeat(400) + '<row/>', Array(400).fill('1'), true],
])('a sheet shows %s', (_what, xml, lines, tronque = false) => {
  // Cells refer to these by position from 0, so the empty si must keep its place for index 2 to
  // reach 'trois', which is joined from two runs.
  const strings = '<sst><si><t>un</t></si><si/><si><r><t xml:space="preserve">tr</t></r><r><t>ois</t></r></si></sst>';
  expect(texteDepuisXlsx([{ nom: 'Notes', xml }], strings)).toEqual({ texte: ['Feuille : Notes', ...lines].join('\n'), tronque });
});

test('of a workbook three sheets are shown', () => {
  // Sheets given as bare XML are named by their position.
  expect(texteDepuisXlsx(Array(5).fill(''))).toEqual({
    texte: 'Feuille : Feuille 1\n\nFeuille : Feuille 2\n\nFeuille : Feuille 3',
    tronque: true,
  });
});

test('of a long document one learns that it goes on, whatever stands where it is cut', () => {
  // The cut falls right after the 300,000th letter, with only ' b' left over, and that is enough
  // to set `tronque`.
  expect(texteDepuisXml(p(`${'a'.repeat(300_000)} b`))).toEqual({ texte: 'a'.repeat(300_000), tronque: true });
});

test('no character is cut where the work on a long document pauses', () => {
  // Each paragraph is 153 characters of XML, about 1.4 million in all, but gives only 21 of text,
  // so the result stays below the cut. An entity split at a pause would show up as a difference.
  expect(texteDepuisXml(p('&#233;'.repeat(20)).repeat(9000)).texte).toBe(`${'é'.repeat(20)}\n`.repeat(9000).trim());
});

/**
 * Many of these open something that never closes. A reader that searched to the end from each
 * opening would need time growing with the square of the length.
 */
const pieces = [
  '<',
  '<w:p',
  '<w:delText>',
  '<w:delText ',
  '</w:p>',
  ' ',
  '\n',
  '<a:t>',
  '<a:t/>',
  '<row>',
  '<row><c r="A1" t="s"><v>0</v></c></row>',
  '<si>',
  '&#1',
];

test.each(pieces)('a document of nothing but "%s" is read at once', piece => {
  // `repeat` drops the fraction of the count: 11 characters give 363,636 copies.
  const xml = piece.repeat(4_000_000 / piece.length);
  const start = performance.now();
  for (const format of ['docx', 'odt'] as const) texteDepuisXml(`a${xml}`, { format });
  texteDepuisPptx([xml]);
  texteDepuisXlsx([xml, `<row>${xml}</row>`], `<si><t>${'\t'.repeat(4_000_000)}</t></si>${xml}`);
  // The minute covers all four calls together.
  expect(performance.now() - start).toBeLessThan(60_000);
});
