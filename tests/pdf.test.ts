/*
 * Sends hand-built PDF files from one visitor to another and looks at how the receiver's app
 * previews and draws them. The first test needs the viewer's files in the cache and a controlling
 * service worker before it cuts the network. The second gives the viewer a page too costly to
 * draw, along with actions that run by themselves, and expects the rest of the app to stay
 * responsive.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { type PageSource, pdf, repeated, stream, textPage } from './support/pdf.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

/**
 * Counts timer ticks inside the page. It takes var to type a property of globalThis.
 */
declare global {
  var turns: number;
}

async function pair(): Promise<[Visitor, Visitor]> {
  // Ana's context lets service workers run, which the offline reload depends on.
  const ana = await Visitor.arrive(browser, server, { ...PHONE, serviceWorkers: 'allow' });
  const bo = await Visitor.arrive(browser, server);
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  return [ana, bo];
}

async function send(from: Visitor, to: Visitor, name: string, file: Blob): Promise<void> {
  // Arguments of evaluate are serialised and a Blob does not survive that, so the bytes cross as
  // base64 and become a Blob again in the page.
  const bytes = Buffer.from(await file.arrayBuffer()).toString('base64');
  await from.page.evaluate(
    async ([id, name, bytes]) => {
      const blob = new Blob([Uint8Array.from(atob(bytes), letter => letter.charCodeAt(0))], { type: 'application/pdf' });
      await kelvo.app.sendAttachment(kelvo.app._ensureDmChat(id).id, blob, { kind: 'file', name, mime: blob.type });
    },
    [await to.online(), name, bytes] as const,
  );
}

const openChat = async ({ page }: Visitor, peer: string) => {
  await page.evaluate(id => kelvo.ui!.openChat(kelvo.app._ensureDmChat(id).id), peer);
};

/** The share of the page on show that is dark. */
const ink = ({ page }: Visitor) =>
  page.locator('.apercu-pdf canvas').evaluate((canvas: any) => {
    const { data } = canvas.getContext('2d').getImageData(0, 0, canvas.width, canvas.height);
    let dark = 0;
    // Each pixel takes four bytes, so the step is four and only the red value is compared with
    // 100, which is enough for black on white.
    for (let i = 0; i < data.length; i += 4) if (data[i] < 100) dark++;
    return dark / (data.length / 4);
  });

/** A square of 64 black lines, coded as a fax machine does. */
const fax: PageSource = { content: '300 0 0 300 100 300 cm /I Do', resources: '/XObject << /I 10 0 R >>' };
/**
 * The same four bytes code each of the 64 rows. Byte alignment lets every row start on a fresh
 * byte, and without an end-of-block mark /Rows tells the decoder where to stop.
 */
const faxed = stream(
  '\x35\x03\xc3\x70'.repeat(64),
  `/Type /XObject /Subtype /Image /Width 64 /Height 64 /ColorSpace /DeviceGray /BitsPerComponent 1 /Filter /CCITTFaxDecode
    /DecodeParms << /K 0 /Columns 64 /Rows 64 /EncodedByteAlign true /EndOfBlock false >>`,
);

test('after one visit a PDF opens without a network, a scan too', async () => {
  const [ana, bo] = await pair();
  const { page } = ana;
  await send(bo, ana, 'scan.pdf', pdf([fax, textPage('Au dos')], [faxed]));
  const peer = await bo.online();
  const kept = () => page.evaluate(async () => (await (await caches.open('kelvo-moteur-pdf-v1')).keys()).length);
  // Going offline earlier could leave the cache without some of the five entries. The worker must
  // also control the page, or the reload would go to the network.
  await eventually(async () => expect(await kept()).toBe(5));
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await page.context().setOffline(true);
  await page.reload();
  await page.waitForFunction(() => globalThis.kelvo?.ui);
  await openChat(ana, peer);
  await page.locator('.attach-file__apercu > img').waitFor();
  await page.locator('.attach-file').click();
  await page.locator('.apercu-pdf canvas').waitFor();
  // The black square covers 90,000 of the page's 484,704 square points, about 0.186; two digits of
  // precision leave room for blurred edges.
  expect(await ink(ana)).toBeCloseTo((300 * 300) / (612 * 792), 2);
  await page.context().close();
});

test('a file that asks for everything costs its reader nothing but that file', async () => {
  const [ana, bo] = await pair();
  const { page } = ana;
  const foreign: string[] = [];
  page.context().on('request', request => {
    if (!request.url().startsWith(server.url) && !/^(data|blob):/.test(request.url())) foreign.push(request.url());
  });
  // One glyph strokes about 3,764 units of line in dashes of 0.1 with gaps of 0.1, some 18,800
  // dashes, and repeats that 15,000 times: over 280 million dashes for a single letter.
  const letter = [
    `<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1000 1000] /FontMatrix [.001 0 0 .001 0 0] /CharProcs << /a 11 0 R >>
      /Encoding << /Differences [97 /a] >> /FirstChar 97 /LastChar 97 /Widths [1000] /Resources << >> >>`,
    await repeated('1000 0 d0 1 w [.1 .1] 0 d 0 0 m 1000 1000 l 0 900 l 1000 0 l S\n', 15_000),
  ];
  const endless = { content: 'BT /T 500 Tf 50 100 Td (a) Tj ET', resources: '/Font << /T 10 0 R >>' };
  // Actions to be run on opening and on closing the document. Had they any effect on the network,
  // the address would turn up in foreign.
  const alive = `/OpenAction << /S /JavaScript /JS (app.alert\\(1\\); this.submitForm\\('https://example.org/'\\)) >>
    /AA << /WC << /S /URI /URI (https://example.org/) >> >>`;
  await openChat(ana, await bo.online());
  await send(bo, ana, 'piège.pdf', pdf([endless, textPage('Suite')], letter, alive));
  // How often the page comes to do something else while this one is drawn, which is given up after ten seconds
  await page.evaluate(() => {
    globalThis.turns = 0;
    setInterval(() => (globalThis.turns += 1), 10);
  });
  await page.locator('.attach-file').click();
  await page.locator('.apercu-pdf').waitFor();
  await bo.page.evaluate(id => kelvo.app.sendText(kelvo.app._ensureDmChat(id).id, 'Tu es là ?'), await ana.online());
  await page.locator('.bubble', { hasText: 'Tu es là ?' }).waitFor();
  await page.locator('.apercu-document.is-erreur').waitFor();
  // A timer only fires when the main thread is free. A tick every 10 ms gives at most about 1,000
  // in ten seconds, and a page blocked by the drawing would stay far below that.
  expect(await page.evaluate(() => globalThis.turns)).toBeGreaterThan(50);
  // Giving up on the first page must not take the second one with it.
  await page.locator('[data-action="page-suivante"]').click();
  await eventually(async () => expect(await ink(ana)).toBeGreaterThan(0));
  expect([foreign, ana.complaints]).toEqual([[], []]);
  await page.context().close();
});
