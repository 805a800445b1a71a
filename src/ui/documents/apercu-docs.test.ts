/*
 * Opens the preview window on small documents built in memory and checks what fills it: text, the
 * list of an archive, or an error with another way to open the file. The window is there at once
 * with a loading line and the content comes later, so most checks poll the body instead of reading
 * it once. The last tests cover closing during the reading and files that get no preview.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import '../../styles/app.css';
import { zip } from '../../../tests/support/zip.ts';
import { t } from '../../i18n/index.ts';
import { closeTopModal, type ModalHandle } from '../kit/dom.ts';
import { apercuDocumentDisponible, ouvrirApercuDocumentGenere } from './apercu-docs.ts';

afterEach(() => {
  closeTopModal();
  document.body.replaceChildren();
});

/**
 * The cast hides the null that is returned when there is no blob; here there is one each time.
 */
const open = (content: BlobPart, nom: string, more = {}) =>
  ouvrirApercuDocumentGenere(null, { blob: new Blob([content]), nom, ...more }) as ModalHandle;

/**
 * Polls the text of each direct child of the body, so the caller can compare the parts in order
 * once they have replaced the loading line.
 */
const shown = ({ body }: ModalHandle) => expect.poll(() => [...body.children].map(part => part.textContent));

test('a text is there as it was written, and the arrows scroll it', async () => {
  const window = open('<b>a</b>\n\tb', 'notes.txt', { attId: 'piece-1' });
  expect(window.body.textContent).toBe(t('apercu.chargement'));
  const height = window.modal.offsetHeight;
  await shown(window).toEqual(['<b>a</b>\n\tb']);
  // The window must not change its size when the text takes the place of the loading line.
  expect(window.modal.offsetHeight).toBe(height);
  expect(document.activeElement).toBe(window.body.firstElementChild);
  expect(window.modal.dataset.attId).toBe('piece-1');
});

test('whoever copies all of a document copies nothing else', async () => {
  // Text outside the window, which selecting all would pick up if the document's area didn't
  // confine the selection.
  document.body.append('Ana, Bo');
  await shown(open('Bonjour', 'notes.txt')).toEqual(['Bonjour']);
  await userEvent.keyboard('{Control>}a{/Control}');
  expect(getSelection()!.toString()).toBe('Bonjour');
});

test('of a long text one learns that it goes on', async () => {
  // 360,000 characters, enough for the text to be cut and the note about it to follow as the last
  // part.
  const window = open('ligne\n'.repeat(60_000), 'notes.txt');
  await expect.poll(() => window.body.lastElementChild!.textContent).toBe(t('apercu.tronque'));
  const area = window.body.firstElementChild!;
  expect(area.scrollHeight).toBeGreaterThan(area.clientHeight);
  // The text area scrolls and the body around it does not, so the note stays in view.
  expect(window.body.scrollHeight).toBe(window.body.clientHeight);
});

test('an archive shows what it holds', async () => {
  // The folder entry 'a/' is not counted or listed: one file, of 7 bytes.
  await shown(open(zip({ 'a/': '', 'a/b.txt': 'Bonjour' }), 'a.zip')).toEqual([
    t('apercu.archiveResume', { n: 1 }),
    'a/b.txt7 o',
  ]);
  await shown(open(zip({}), 'a.zip')).toEqual([t('apercu.archiveResume', { n: 0 }), '']);
});

test('a program in an archive is not taken for a photo', async () => {
  // U+202E turns the reading direction, so the name would look like 'plageexe.jpg' on screen. With
  // the character removed, its real ending shows.
  await shown(open(zip({ 'plage\u202Egpj.exe': '' }), 'a.zip')).toContain('plagegpj.exe0 o');
});

test.each([
  ['damaged', 'Bonjour', 'a.docx', 'Ce fichier ne peut pas être lu : il est corrompu ou dans un format non pris en charge.'],
  ['no text', new Uint8Array(9), 'a.txt', t('apercu.erreur')],
  ['a photographed letter', zip({ 'word/document.xml': '<w:p><w:drawing/></w:p>' }), 'a.docx', t('apercu.erreur')],
])('a document that is %s says so, and offers another way', async (_what, content, nom, message) => {
  // The message and the button's text run together because both are in the one error element.
  await shown(open(content, nom)).toEqual([`${message}${t('apercu.externe')}`]);
});

test('a window that was closed is filled no more', async () => {
  const warn = vi.spyOn(console, 'warn');
  const window = open('Bonjour', 'a.txt');
  window.close();
  const other = open('Bonjour', 'a.txt');
  // By the time the second window is filled, the same reading begun earlier for the first would
  // have had its chance to show.
  await shown(other).toEqual(['Bonjour']);
  expect(window.body.textContent).toBe(t('apercu.chargement'));
  expect(warn).not.toHaveBeenCalled();
});

test('a document that would never end is read no further than its window is open', async () => {
  const end = vi.spyOn(Worker.prototype, 'terminate');
  vi.stubGlobal(
    'Worker',
    class extends Worker {
      constructor() {
        // A worker that loops for ever can't answer or notice a request to stop; nothing but
        // terminate ends it.
        super('data:text/javascript,for(;;);');
      }
    },
  );
  const { close } = open('Bonjour', 'a.txt');
  // The stub is needed just while the window opens, because the reading starts within that call.
  vi.unstubAllGlobals();
  close();
  await expect.poll(() => end.mock.calls.length, { timeout: 14_000 }).toBe(1);
});

test('only what can be read is opened', () => {
  expect(ouvrirApercuDocumentGenere(null, { blob: null, nom: 'a.txt' })).toBeNull();
  expect(apercuDocumentDisponible('application/x-msdownload', 'a.exe')).toBe(false);
  expect(apercuDocumentDisponible(null, 'a.xlsx')).toBe(true);
});
