/*
 * Checks the menu that offers recent files for attaching, first those of the conversations and
 * then the phone's own media. One visitor and her page serve both tests, and the files are sent
 * once beforehand. The helpers read names and tray from the page, open the menu and tick items. In
 * both tests reading is slow or fails on purpose, to show where the chosen files end up.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let ana: Visitor;
let page: Page;
/** Two conversations; the files are in the first. */
let chats: string[];
beforeAll(async () => {
  ana = await Visitor.arrive(browser, server, PHONE);
  const bo = await Visitor.arrive(browser, server);
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  page = ana.page;
  chats = await page.evaluate(
    async id => {
      const { app } = kelvo;
      const [full, archived] = [app._ensureDmChat(id), app._ensureDmChat('KL-WXYZ-6789')];
      // The width of 60 is looked for again in the tile, which proves that the picture itself has
      // been loaded.
      const canvas = new OffscreenCanvas(60, 40);
      canvas.getContext('2d')!.fillRect(0, 0, 60, 40);
      const picture = await canvas.convertToBlob({ type: 'image/png' });
      const send = (name: string, blob: Blob, mime = blob.type) =>
        app.sendAttachment(full.id, blob, { kind: 'file', name, mime });
      // Sent one after the other to fix their order. With 43 pictures there are three more than
      // the menu offers.
      for (let i = 0; i < 43; i++) await send(`${i}.png`, picture);
      // The deleted picture and the document are newer than 42.png, so they would head the list if
      // they were not left out.
      const gone = await send('gone.png', picture);
      await app.deleteMessage(full.id, gone.id, false);
      await send('cours.pdf', new Blob(['%PDF']));
      return [full.id, archived.id];
    },
    await bo.online(),
  );
  await bo.page.close();
});

declare global {
  /** How many files have come into a tray. */
  var added: number;
}

const names = () => page.locator('.recent-item > :first-child').evaluateAll(all => all.map(({ title }: any) => title));
/**
 * Takes the label up to its first space, so the file names used here must not contain one.
 */
const tray = () => page.locator('.tray__piece').evaluateAll(all => all.map(piece => piece.ariaLabel!.split(' ')[0]));
/**
 * Clicks the tick of the item and not its tile, because a tap on the tile opens the preview.
 */
const select = async (name: string) =>
  page
    .locator('.recent-item', { has: page.locator(`[title="${name}"]`) })
    .locator('.recent-item__select')
    .click();
const open = async (chatId = chats[0]!) => {
  await page.evaluate(id => kelvo.ui!.openChat(id), chatId);
  await page.click('#btn-attach');
  await page.locator('.recent-item').first().waitFor();
};

test('files of conversations never opened since the start are offered, and go where they were chosen', async () => {
  // Loading anew forgets which conversations were opened, and then only the second one, which
  // holds no files, is opened.
  await page.reload();
  await ana.online();
  await open(chats[1]);
  // Newest first, from 42.png down to 3.png; 2, 1 and 0 fall outside the forty.
  expect(await names()).toEqual(Array.from({ length: 40 }, (_, i) => `${42 - i}.png`));
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('.recent-tile img')?.naturalWidth === 60);
  await select('40.png');
  await select('42.png');
  // The files take their time, and the reader looks elsewhere meanwhile
  await page.evaluate(() => {
    const { app } = kelvo;
    const read = app.getAttachmentBlob;
    // Each read now waits for an event that the test sends, which keeps the files on their way
    // while the conversation changes.
    app.getAttachmentBlob = async message => {
      await new Promise(resolve => addEventListener('go on', resolve, { once: true }));
      return read.call(app, message);
    };
    const view = kelvo.ui!.chat!;
    // Counts the arrivals at the view of the second conversation, one for each file, and then lets
    // the real method do its work.
    const add = view._ajouterPiecesJointes;
    globalThis.added = 0;
    view._ajouterPiecesJointes = (...pieces) => {
      globalThis.added += 1;
      return add.apply(view, pieces);
    };
  });
  await page.getByText('Ajouter la sélection').click();
  await page.evaluate(id => kelvo.ui!.openChat(id), chats[0]!);
  // The event is sent again on each try, because a read that starts after the first one would
  // otherwise wait for good.
  await page.waitForFunction(() => {
    dispatchEvent(new Event('go on'));
    return globalThis.added === 2;
  });
  expect(await tray()).toEqual([]);
  await page.evaluate(id => kelvo.ui!.openChat(id), chats[1]!);
  // They were ticked as 40, then 42, but they arrive in the order of the list.
  await expect.poll(tray).toEqual(['42.png', '40.png']);
  await page.getByText('Tout retirer').click();
});

test('the phone’s media are offered in its shell; a preview sends nothing, and Escape ends it alone', async () => {
  const photo = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  let late = (_answer: unknown) => {};
  // The id is the length of the name: "a" has 1 and "bb" has 2.
  const media = (nom: string) => ({ id: nom.length, nom, mime: 'image/png', taille: 3 * 1024 ** 2, duree: 65_000, apercu: '' });
  const shell = await Shell.around(page, {
    mediasRecents: ({ categorie }) => {
      // Videos stay unanswered until the test calls late, audio is refused, and photos come at
      // once.
      if (categorie === 'video') return new Promise(resolve => (late = resolve));
      return categorie === 'audio' ? { autorisee: false, medias: [] } : { autorisee: true, medias: ['a', 'bb'].map(media) };
    },
    // Only the first picture has content. The id was a number in the list but is asked for as
    // text.
    lireMediaRecent: ({ id }) => (id === '1' ? { contenu: photo, nom: 'a.png', mime: 'image/png' } : {}),
  });
  await ana.online();
  await open();
  await page.getByRole('tab', { name: 'Cet appareil' }).click();
  await page.locator('.recent-tile[title="bb"]').waitFor();
  expect(await names()).toEqual(['a', 'bb']);

  await page.locator('.recent-tile[title="a"]').click();
  await page.locator('#lightbox').waitFor();
  await page.keyboard.press('Escape');
  // Escape closes the preview and leaves the menu beneath it open.
  expect([await page.isVisible('#lightbox'), await page.isVisible('.attach-menu')]).toEqual([false, true]);

  // What comes too late is not shown among the others
  await page.getByText('Vidéos', { exact: true }).click();
  await page.getByText('Audio', { exact: true }).click();
  await page.getByText('Autorisez l’accès aux médias').waitFor();
  // The videos arrive when another category is already shown.
  late({ autorisee: true, medias: [media('film')] });
  await page.getByText('Photos', { exact: true }).click();
  await page.locator('.recent-tile[title="bb"]').waitFor();

  // One that cannot be read costs the others nothing
  await select('bb');
  await select('a');
  await page.getByText('Ajouter la sélection').click();
  await page.getByText('Impossible de charger ce fichier.').waitFor();
  await page.locator('.attach-menu').waitFor({ state: 'detached' });
  expect(await tray()).toEqual(['a.png']);
  // The first read is the preview of "a"; the other two are the selection, in list order although
  // "bb" was ticked first.
  expect(shell.asked('lireMediaRecent').map(({ id }) => id)).toEqual(['1', '1', '2']);
  // The unreadable file may leave a complaint about reading; no other is accepted.
  expect(ana.complaints.filter(text => !text.includes('lecture du média'))).toEqual([]);
});
