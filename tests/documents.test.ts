/*
 * Sends one small document of each supported kind from one visitor to another and checks that the
 * receiver can read it inside the conversation. The table of documents drives both tests: its
 * files are sent in the first, and its expected words are searched in the opened dialog in both.
 * The second test relies on the first, for it opens the same received files again after the server
 * was killed. Ana only sends; whatever is read is read on Bo's page.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { pdf, textPage } from './support/pdf.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';
import { deflated, zip } from './support/zip.ts';

let ana: Visitor;
let bo: Visitor;
beforeAll(async () => {
  // Bo's page allows service workers, without which it could not load again once the server is
  // gone.
  [ana, bo] = await Promise.all([
    Visitor.arrive(browser, server),
    Visitor.arrive(browser, server, { ...PHONE, serviceWorkers: 'allow' }),
  ]);
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  // They have to know each other before either can open the conversation.
  await introduce(ana, bo);
  await talk(ana, bo);
  await talk(bo, ana);
});

const talk = async ({ page }: Visitor, other: Visitor) =>
  page.evaluate(id => kelvo.ui!.openChatWithContact(id), await other.online());

const chapters = [1, 2, 3].map(n => ({ n, item: `<item id="c${n}" href="c${n}" media-type="application/xhtml+xml"/>` }));
const OFFICE = 'application/vnd.openxmlformats-officedocument';

/** What is sent: name, type, content, and some words that stand in it. */
const DOCUMENTS: [name: string, type: string, content: () => Blob | Uint8Array | Promise<Uint8Array>, words: string][] = [
  ['horaire.pdf', 'application/pdf', () => pdf([textPage('Train de 8 h 04')]), 'Train de 8 h 04'],
  [
    'compte rendu.docx',
    `${OFFICE}.wordprocessingml.document`,
    async () => {
      const text = await deflated('<w:document><w:p><w:r><w:t>Le budget est voté.</w:t></w:r></w:p></w:document>');
      // Method 8 is deflate in the ZIP format, so this entry also tests decompression.
      return zip([{ nom: 'word/document.xml', contenu: text, methode: 8 }]);
    },
    'Le budget est voté.',
  ],
  [
    'lettre.odt',
    'application/vnd.oasis.opendocument.text',
    () => zip({ 'content.xml': '<office:text><text:p>Chère Zoé,</text:p></office:text>' }),
    'Chère Zoé,',
  ],
  [
    'exposé.pptx',
    `${OFFICE}.presentationml.presentation`,
    () => zip({ 'ppt/slides/slide1.xml': '<p:sld><a:t>Les volcans</a:t></p:sld>' }),
    'Les volcans',
  ],
  [
    'dépenses.xlsx',
    `${OFFICE}.spreadsheetml.sheet`,
    () => zip({ 'xl/worksheets/sheet1.xml': '<row><c t="inlineStr"><is><t>Pain</t></is></c><c><v>3.20</v></c></row>' }),
    'Pain\t3.20',
  ],
  ['notes.csv', 'text/csv', () => new Blob(['nom;note\nÉlodie;17']), 'Élodie;17'],
  ['photos.zip', 'application/zip', () => zip({ 'été/plage.txt': 'x' }), 'été/plage.txt'],
  [
    'roman.epub',
    'application/epub+zip',
    () =>
      zip({
        'a.opf': `<dc:title>La mer</dc:title>${chapters.map(({ n, item }) => `${item}<itemref idref="c${n}"/>`).join('')}`,
        ...Object.fromEntries(chapters.map(({ n }) => [`c${n}`, `<h1>Jour ${n}</h1><p>Il pleut.</p>`])),
      }),
    'Jour 1',
  ],
];

async function open(page: Page, name: string): Promise<void> {
  await page
    .locator('#messages .msg', { has: page.getByTitle(name, { exact: true }) })
    .getByTitle(name, { exact: true })
    .click();
  await page.getByRole('dialog').waitFor();
}

async function close(page: Page): Promise<void> {
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

/** A page of a PDF that is not drawn after ten seconds is given up, as for a reader. On a busy machine he opens it once more. */
async function read(name: string, words: string): Promise<void> {
  await open(bo.page, name);
  const late = bo.page.locator('.apercu-document.is-erreur');
  // Waits for whichever comes first, the words or the error view, so that a failed drawing is
  // noticed at once and not by a timeout.
  await bo.page.getByRole('dialog').filter({ hasText: words }).or(late).waitFor();
  if (!(await late.count())) return;
  await close(bo.page);
  // Throwing makes eventually call this again. The dialog was closed before, so the next try
  // starts from the conversation.
  throw new Error(`${name} was not drawn`);
}

/** Opens each document, and finds in it what it says. */
async function readAll(): Promise<void> {
  for (const [name, , , words] of DOCUMENTS) {
    await eventually(() => read(name, words));
    // A successful read leaves the dialog open, so the flaws are looked for while the document is
    // still on screen. The name labels the failure.
    expect(await bo.flaws(), name).toEqual([]);
    await close(bo.page);
  }
}

test('each kind of document is read where it was received', async () => {
  const files = DOCUMENTS.map(async ([name, mimeType, content]) => {
    // The content may be a Blob, bytes or a promise of bytes; wrapping it in a Blob gives one way
    // to reach the buffer.
    const buffer = Buffer.from(await new Blob([(await content()) as BlobPart]).arrayBuffer());
    return { name, mimeType, buffer };
  });
  await ana.page.setInputFiles('#file-input', await Promise.all(files));
  await ana.page.click('#btn-send');
  await readAll();
  expect(bo.complaints).toEqual([]);
});

test('the next day all of it opens without a network, and a book at the chapter at which it was left', async () => {
  const { page } = bo;
  const isAt = (title: string) => page.getByRole('dialog').getByRole('heading', { name: title, exact: true }).waitFor();
  await open(page, 'roman.epub');
  await isAt('Jour 1');
  await page.getByRole('dialog').getByRole('button', { name: 'Suivant' }).click();
  await isAt('Jour 2');
  // The worker must control the page before the server dies, or the reload below would find
  // nothing to answer it.
  await page.waitForFunction(() => navigator.serviceWorker.controller);

  await server.kill();
  await page.reload();
  await page.waitForFunction(() => globalThis.kelvo?.ui);
  await page.click('.row');
  await open(page, 'roman.epub');
  // The dialog was last at the second chapter before the reload, so the place has to come from
  // storage.
  await isAt('Jour 2');
  // Going back is also needed for what follows: readAll expects the words "Jour 1" when it opens
  // the book, and the book opens where it was left.
  await page.getByRole('dialog').getByRole('button', { name: 'Précédent' }).click();
  await isAt('Jour 1');
  await close(page);
  await readAll();
});
