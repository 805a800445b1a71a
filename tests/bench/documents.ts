/*
 * Measures how long a large PDF, a DOCX and an EPUB take to open in the application, and for the
 * PDF also how long turning a page and searching take. Generated files are first sent into a
 * conversation, since both the application's run and the bare engine's run start from the copy
 * kept there. Bare and own runs then alternate in one page, and their times gather in two sets of
 * lists. A PDF figure with a bare counterpart must come close to the engine's own shortest time
 * besides meeting any goal in milliseconds.
 */
import type { Page } from 'playwright';
import { expect } from 'vitest';
import { openBrowser } from '../support/browser.ts';
import { eventually } from '../support/eventually.ts';
import { pdf, textPage } from '../support/pdf.ts';
import type { TestServer } from '../support/server.ts';
import { Visitor } from '../support/visitor.ts';
import { deflated, zip } from '../support/zip.ts';
import { type Figure, under } from './figure.ts';
import { middle, watchScreen } from './screens.ts';

const PAGES = 500;
const TURNS = 15;
/**
 * Only the first 3 of the 15 turns search, so the search figures rest on three samples and the
 * others on fifteen.
 */
const SEARCHES = 3;
/** How much longer than the bare engine's a time may be. */
const MORE = 1.25;
/** What is seen comes a whole frame earlier or later, in milliseconds. */
const FRAME = 17;

const WORDS = 'le conseil de la classe a lu le compte rendu de la séance et note que chacun a voté'.split(' ');
/** Some 80 characters that no other line has. */
const line = (n: number) =>
  Array.from({ length: 14 }, (_, i) => WORDS[(n * 7 + i * (1 + (n % 5))) % WORDS.length]).join(' ') + ` ${n}`;
const lines = (from: number, count: number) => Array.from({ length: count }, (_, i) => line(from + i));

/** How long documents take to open, in the built application, beside the bare PDF engine. */
export async function benchDocuments(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    const visitor = await Visitor.arrive(browser, server, { viewport: { width: 1280, height: 800 } });
    const { page } = visitor;
    // Init scripts take effect from the next navigation on. The reload after signing up makes sure
    // that both are in the page before anything is measured.
    await page.addInitScript(watchScreen);
    // Passed as text because the test runner rewrites dynamic imports in the modules it loads;
    // here the import must be the browser's own.
    await page.addInitScript('globalThis.load = path => import(path)');
    await visitor.signUp('Ana');
    await page.reload();
    await visitor.online();
    await page.evaluate(() => kelvo.ui!.openChat(kelvo.app.createGroupChat({ name: 'Classe', memberIds: [] }).id));
    await receive(page, 'livre.pdf', pdf(Array.from({ length: PAGES }, (_, n) => textPage(...lines(n * 22, 22)))));
    const text = await deflated(
      `<w:document>${lines(0, 4000)
        .map(text => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`)
        .join('')}</w:document>`,
    );
    await receive(page, 'rapport.docx', zip([{ nom: 'word/document.xml', contenu: text, methode: 8 }]));
    await receive(page, 'roman.epub', await novel());
    // The engine comes when the application is idle
    const kept = () => page.evaluate(async () => (await (await caches.open('kelvo-moteur-pdf-v1')).keys()).length);
    // The bare run takes the engine and its workers from this cache by name, so it cannot start
    // before they are stored.
    await eventually(async () => expect(await kept()).toBeGreaterThanOrEqual(5));

    const [own, bare] = [new Times(), new Times()];
    // In turns: others may need the machine too
    for (let turn = 0; turn < TURNS; turn++) {
      bare.add(await bareTimes(page, turn < SEARCHES));
      own.add(await ownTimes(page, turn < SEARCHES));
    }
    // The shortest times are beside each other: they tell the code from what else the machine does
    const beside = (label: string, times: number[], bareTimes: number[], goal?: number): Figure => {
      const figure = middle(label, times, goal);
      const least = Math.min(...bareTimes);
      // The larger allowance counts. With a bare best of 40 ms, 57 ms is still close, as a frame
      // outweighs a quarter; with 200 ms the limit is 250. The two rules meet at 68 ms.
      const isClose = Math.min(...times) <= Math.max(least * MORE, least + FRAME);
      // An ok left undefined counts as met, so a figure without a goal is judged by closeness
      // alone.
      return { ...figure, value: `${figure.value}, bare engine from ${least.toFixed()} ms`, ok: figure.ok !== false && isClose };
    };
    return [
      beside(`a PDF of ${PAGES} pages, from the click to its first page`, own.first, bare.first, 300),
      beside('a page turned', own.turned, bare.turned, 100),
      beside('a first search through all pages', own.searched, bare.searched),
      middle('a second search', own.again, 300),
      under('its longest task', Math.max(...own.longest), 50),
      middle('a DOCX of 100 pages', await openings(page, 'rapport.docx', '.modal__body', line(0)), 500),
      middle('a novel as EPUB', await openings(page, 'roman.epub', '.book__area', line(0)), 500),
    ];
  } finally {
    // Also reached when a step above throws, so that a failed run leaves no browser behind.
    await browser.close();
  }
}

function novel(): Promise<Uint8Array> {
  const chapters = Array.from({ length: 40 }, (_, n) => `c${n}`);
  const files = chapters.map(async (nom, n) => {
    const text = lines(n * 250, 250).map(text => `<p>${text}</p>`);
    return { nom, contenu: await deflated(`<html><body><h1>Jour ${n}</h1>${text.join('')}</body></html>`), methode: 8 };
  });
  // The id serves as the href too and must equal the name of the chapter's entry in the archive.
  const items = chapters.map(id => `<item id="${id}" href="${id}" media-type="application/xhtml+xml"/><itemref idref="${id}"/>`);
  return Promise.all(files).then(all => zip([{ nom: 'a.opf', contenu: `<dc:title>La mer</dc:title>${items.join('')}` }, ...all]));
}

/** Puts a file into the conversation on show. */
async function receive(page: Page, name: string, file: Blob | Uint8Array): Promise<void> {
  const buffer = Buffer.from(await new Blob([file as BlobPart]).arrayBuffer());
  await page.setInputFiles('#file-input', { name, mimeType: '', buffer });
  await page.click('#btn-send');
  // The later clicks find the file by this same title, so returning before it is there would leave
  // them nothing to press.
  await page.locator('.attach-file').getByTitle(name, { exact: true }).waitFor();
}

/** How long a document takes from the click until its words are there. */
function openings(page: Page, name: string, place: string, words: string): Promise<number[]> {
  // The function runs in the page, where this module's constants do not exist, so the number of
  // turns has to travel with the arguments.
  return page.evaluate(
    async ([name, place, words, turns]) => {
      const times: number[] = [];
      for (let turn = 0; turn < turns; turn++) {
        await new Promise(resolve => setTimeout(resolve, 500)); // as a person clicks
        const begin = performance.now();
        document.querySelector<HTMLElement>(`.attach-file [title="${name}"]`)!.click();
        times.push((await shown(`.modal ${place}`, words)) - begin);
        // Closed again so that the next turn opens the document anew instead of finding its words
        // already on show.
        document.querySelector<HTMLElement>('.modal__foot .btn--ghost')!.click();
      }
      return times;
    },
    [name, place, words, TURNS] as const,
  );
}

/**
 * One list for each measure. The lists may differ in length, since a turn adds only what it
 * measured.
 */
class Times {
  readonly first: number[] = [];
  readonly turned: number[] = [];
  readonly searched: number[] = [];
  readonly again: number[] = [];
  readonly longest: number[] = [];

  add(times: Partial<Record<'first' | 'turned' | 'searched' | 'again' | 'longest', number>>): void {
    // A key that was not measured must be absent, not undefined: an undefined entry would be
    // pushed and turn the minimum or maximum of its list into NaN.
    for (const [name, time] of Object.entries(times)) this[name as keyof typeof times].push(time);
  }
}

/**
 * Goes through the application's own buttons in one visit: open, turn to page 2, search if asked,
 * close. The order matters, as the later steps need the open preview and the next turn needs it
 * closed.
 */
function ownTimes(page: Page, withSearch: boolean) {
  return page.evaluate(async withSearch => {
    const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
    const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time));
    const timed = async (selector: string, ready: string) => {
      const begin = performance.now();
      press(selector);
      return (await shown(ready)) - begin;
    };
    const search = async (word: string) => {
      const field = document.querySelector<HTMLInputElement>('.apercu-pdf__recherche input')!;
      field.value = word;
      const begin = performance.now();
      // Setting the value fires no event, so this key press is what starts the search. It bubbles,
      // which lets a listener further up receive it as well.
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
      return (await shown('.apercu-pdf__resultats', '1 / ')) - begin;
    };
    await pause(1000);
    const first = await timed('.attach-file [title="livre.pdf"]', '.apercu-pdf canvas[data-page="1"]');
    await pause(300);
    const turned = await timed('[data-action="page-suivante"]', '.apercu-pdf canvas[data-page="2"]');
    const searches: { searched?: number; again?: number; longest?: number } = {};
    if (withSearch) {
      press('[data-action="recherche"]');
      searches.searched = await search('conseil');
      // Starts at 0 because the browser reports only tasks of at least 50 ms; a second search
      // without one leaves no entry and gives 0. Observation begins after the first search, so
      // that one does not count.
      searches.longest = 0;
      const tasks = new PerformanceObserver(list => {
        for (const { duration } of list.getEntries()) searches.longest = Math.max(searches.longest!, duration);
      });
      tasks.observe({ type: 'longtask' });
      await pause(300);
      searches.again = await search('séance');
      // Entries reach the observer later than the tasks they describe, and disconnecting drops
      // those still waiting.
      await pause(100);
      tasks.disconnect();
    }
    press('.modal__foot .btn--ghost');
    return { first, turned, ...searches };
  }, withSearch);
}

/** The same with nothing around the engine: its workers stand ready, and the file is read from where the application keeps it. */
function bareTimes(page: Page, withSearch: boolean) {
  return page.evaluate(async withSearch => {
    const names = (await (await caches.open('kelvo-moteur-pdf-v1')).keys()).map(({ url }) => url);
    const named = (ending: string) => names.find(name => name.endsWith(ending))!;
    const engine = await load(named('/pdf.min.mjs'));
    const message = [...kelvo.app.messages.values()].flat().find(({ attachment }) => attachment?.name === 'livre.pdf')!;
    // New workers for every turn, created before the pause of a second so that their start is not
    // timed.
    const [reader, drawer] = ['/pdf.worker.min.mjs', '/pdf.renderer.min.mjs'].map(
      file => new Worker(named(file), { type: 'module' }),
    );
    // A press shows on its button, and the engine draws in the frames after that one
    const pressed = () => {
      // Flipped at each call, so the attribute really changes every time. The time returned begins
      // the measure.
      document.body.ariaBusy = String(document.body.ariaBusy !== 'true');
      return performance.now();
    };
    const draw = async (book: any, number: number) => {
      const sheet = await book.getPage(number);
      const viewport = sheet.getViewport({ scale: 648 / 612 });
      const canvas = document.createElement('canvas');
      Object.assign(canvas, { width: viewport.width, height: viewport.height });
      Object.assign(canvas.style, { position: 'fixed', inset: '0 auto auto 300px', zIndex: 9999 }); // seen, as a page is
      await sheet.render({ canvas, viewport }).promise;
      document.body.append(canvas);
      // A frame callback runs before its frame is painted. The timeout set inside it runs
      // afterwards, so the end includes the frame that shows the canvas.
      const end = await new Promise<number>(resolve => requestAnimationFrame(() => setTimeout(() => resolve(performance.now()))));
      canvas.remove();
      return end;
    };
    await new Promise(resolve => setTimeout(resolve, 1000));
    let begin = pressed();
    const blob = await kelvo.app.getAttachmentBlob(message);
    // The engine is handed the workers already running, so that opening the book need not start
    // its own.
    engine.GlobalWorkerOptions.rendererPorts = [drawer];
    const book = await engine.getDocument({
      data: new Uint8Array(await blob!.arrayBuffer()),
      worker: new engine.PDFWorker({ port: reader }),
      useWorkerFetch: false,
      useWasm: false,
      standardFontDataUrl: named('/pdf.min.mjs').replace('pdf.min.mjs', 'standard_fonts/'),
    }).promise;
    const first = (await draw(book, 1)) - begin;
    await new Promise(resolve => setTimeout(resolve, 300));
    begin = pressed();
    const turned = (await draw(book, 2)) - begin;
    begin = performance.now();
    // Reads the text of all pages one after the other without looking for a word in it. Without a
    // search the loop is skipped, and the meaningless time is left out of the result.
    if (withSearch) for (let number = 1; number <= book.numPages; number++) await (await book.getPage(number)).getTextContent();
    const searched = performance.now() - begin;
    reader!.terminate();
    drawer!.terminate();
    return { first, turned, ...(withSearch && { searched }) };
  }, withSearch);
}
