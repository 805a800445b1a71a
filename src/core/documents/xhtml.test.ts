/*
 * Runs markup through blocsDepuisXhtml and compares the blocks as short strings, so a wrong
 * heading level shows as plainly as wrong text. Entities and the joining of blocks are tested
 * directly. The last cases repeat one fragment over a huge page, where a step that searched to the
 * end again for each fragment would take far too long.
 */
import { expect, test } from 'vitest';
import { blocsDepuisXhtml, decoderEntites, texteDepuisBlocs } from './xhtml.ts';

/** Blocks as short texts: "2 " stands before a heading of level 2. */
const read = (xhtml: unknown) =>
  blocsDepuisXhtml(xhtml).map(bloc => (bloc.type === 'titre' ? `${bloc.niveau} ${bloc.texte}` : bloc.texte));

test.each<[string, unknown, string[]]>([
  ['nothing', null, []],
  ['white space', ' <p>\n</p> ', []],
  [
    'a page',
    `<?xml version="1.0"?><!DOCTYPE html><html><head><title>Roman</title></head>
    <body><h1 class="a">Chapitre <em>1</em></h1>\r\n<p>Il <b>p</b>leut.</p> Fin</body></html>`,
    ['1 Chapitre 1', 'Il pleut.', 'Fin'],
  ],
  ['a line break', '<p>un<br/>deux</p><pre>un<br>deux\n\n\n\n  trois</pre>', ['un deux', 'un\ndeux\n\ntrois']],
  ['a table', '<table><tr><th>a</th><th>b</th></tr><tr><td>c</td><td>d</td></tr></table>', ['ab', 'c', 'd']],
  ['a list', '<ul><li>\n <p>un</p><p>suite</p></li><li></li></ul><p>deux</p>', ['• un', 'suite', 'deux']],
  ['a heading in a list', '<li><h2>un</h2></li>', ['2 • un']],
  ['a heading among others', '<div><h3>un</h3>deux</div>', ['3 un', 'deux']],
  ['elements that nobody closed or opened', '<h2>un</td>deux</h2>trois<pre/>a\nb<li/>c', ['2 un', '2 deux', 'trois', 'a b', 'c']],
  ['elements with a prefix', '<x:p>un</x:p><svg:svg><svg:text>a</svg:text></svg:svg>deux', ['un', 'deux']],
  ['what is no text', 'a<!-- <p> -->b<![CDATA[c]]>d<svg/>e<header>f</header><style>g</style >h', ['a b d ef h']],
  ['a script without an end', 'un<SCRIPT src="a">deux<p>trois</p>', ['un']],
  ['a comment without an end', 'un<!-- deux <p>trois</p>', ['untrois']],
  ['markup that is written out', '<p>&lt;b&gt; a&nbsp;&amp;lt; &Eacute;&#233;&#xE9;</p>', ['<b> a &lt; Ééé']],
])('%s gives its text', (_what, xhtml, blocs) => {
  expect(read(xhtml)).toEqual(blocs);
});

// Zero, half of a surrogate pair and a number above 10FFFF give no character; names need their
// semicolon and exact case.
test.each(['&#0;', '&#xD800;', '&#x110000;', '&eacute', '&inconnu;', '&Amp;', '& '])('%s stays as written', texte => {
  expect(decoderEntites(texte)).toBe(texte);
});

// The codes of nbsp to yuml follow from their place in the list, so one name lost or added before
// yuml would move it off U+00FF.
test('every name of a character is known', () => {
  expect(decoderEntites('&nbsp;&yuml;&apos;&hellip;&rsquo;&oelig;&euro;&Omega;&diams;')).toBe("\u00A0ÿ'…’œ€Ω♦");
});

// Null and blocks of another type are passed over without leaving a blank line.
test('blocks make a plain text', () => {
  expect(texteDepuisBlocs([...blocsDepuisXhtml('<h1>Un</h1><p>deux</p>'), null, { type: 'image', texte: 'non' }])).toBe(
    'Un\n\ndeux',
  );
  expect(texteDepuisBlocs('Un')).toBe('');
});

test.each([
  '<!--',
  '<![CDATA[',
  '<?',
  '<',
  '<p',
  '<p>',
  '<svg',
  '</svg ',
  '<svg/>',
  '<svg></svg>',
  '&#1',
  '<p></td>',
  '<pre> ',
  '<br>',
])('a page of nothing but "%s" is read at once', piece => {
  const start = performance.now();
  // The count is cut to a whole number, so each page has about two million characters: "<!--"
  // stands there 500,000 times.
  blocsDepuisXhtml(piece.repeat(2_000_000 / piece.length));
  // In an open pre, text is cleaned by keepingLines and a br adds a line end, not a space.
  blocsDepuisXhtml(`<pre>${piece.repeat(2_000_000 / piece.length)}`);
  expect(performance.now() - start).toBeLessThan(60_000);
});
