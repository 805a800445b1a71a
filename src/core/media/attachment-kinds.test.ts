/*
 * Pins how a file's declared type and its name together decide its category, badge and gallery
 * pile, and how a sent name is cleaned before use.
 */
import { expect, test } from 'vitest';
import { categoriePieceJointe, classerPieceJointe, etiquettePieceJointe } from './attachment-kinds.ts';
import { fileNameOf } from './file-name.ts';

// Category rules run in order and either type or extension may fit: image/png with a.pdf stops at
// the image rule, but images have no fixed label, so the badge falls back to the extension, PDF.
test.each([
  ['image/png', 'a.pdf', 'image', 'PDF'],
  ['application/octet-stream', 'COURS.PDF', 'pdf', 'PDF'],
  ['', 'notes.numbers', 'tableur', 'XLS'],
  ['', 'exposé.key', 'presentation', 'PPT'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', '', 'document', 'DOC'],
  ['', 'sources.tar.gz', 'archive', 'ZIP'],
  ['audio/mpeg', 'chant.mp3', 'audio', 'MP3'],
  ['text/html', 'page.html', 'fichier', 'HTML'],
  ['', 'Makefile', 'fichier', ''],
  [undefined, undefined, 'fichier', ''],
])('%s "%s" is shown as %s, "%s" on its badge', (mime, name, category, label) => {
  expect(categoriePieceJointe({ mime, name })).toBe(category);
  expect(etiquettePieceJointe({ mime, name }, categoriePieceJointe({ mime, name }))).toBe(label);
});

// An image, video or audio type outranks the name; application/pdf does not, so scan.jpg decides.
// Without a dot, "jpg" is no extension.
test.each([
  [{ mime: 'IMAGE/JPEG; q=1', name: 'x.mov' }, 'photo'],
  [{ mime: 'application/octet-stream', name: 'film.MOV' }, 'video'],
  [{ type: 'application/pdf', nom: 'scan.jpg' }, 'photo'],
  [{ mime: 'audio/webm;codecs=opus' }, 'audio'],
  [{ name: 'jpg' }, 'document'],
  [null, 'document'],
])('%j belongs to the pile "%s"', (attachment, pile) => expect(classerPieceJointe(attachment)).toBe(pile));

// The long name keeps only its last extension: 252 + 3 = 255 characters.
test.each([
  ['facture\u202Egpj.exe', 'facturegpj.exe'],
  ['a\n\u0000b\u2067.pdf', 'ab.pdf'],
  [`${'é'.repeat(300)}.tar.gz`, `${'é'.repeat(252)}.gz`],
  ['\u200F', 'fichier'],
  [7, 'fichier'],
])('a file that comes as %j is called "%s"', (given, name) => expect(fileNameOf(given)).toBe(name));
