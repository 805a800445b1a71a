/*
 * Follows one album of five photos through the interface, from sending to deletion. Ana sends it,
 * Bo views it at phone size, likes it, forwards it to Cléo and saves it, and Ana finally takes it
 * back. The steps build on each other and share the same three open pages, so their order matters.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

/** Photos of different colours, as a device has them. */
const photos = (page: Page, count: number) =>
  page.evaluate(async count => {
    const names = Array.from({ length: count }, (_, index) => `IMG_${index + 1}.jpg`);
    return Promise.all(
      names.map(async (name, index) => {
        const canvas = new OffscreenCanvas(400, 300);
        const context = canvas.getContext('2d')!;
        // The hue moves by 60 degrees per photo, so five photos get 0, 60, 120, 180 and 240. A
        // seventh would repeat the first.
        context.fillStyle = `hsl(${index * 60} 70% 50%)`;
        context.fillRect(0, 0, 400, 300);
        const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer());
        // Turned into a plain array of numbers to be carried out of the page; the test makes a
        // Buffer of it again for the upload.
        return { name, mimeType: 'image/jpeg', bytes: Array.from(bytes) };
      }),
    );
  }, count);

test('photos sent together are one album: looked through, liked, passed on, and taken back by who sent them', async () => {
  const [ana, bo, cleo] = [
    await Visitor.arrive(browser, server),
    await Visitor.arrive(browser, server, PHONE),
    await Visitor.arrive(browser, server),
  ];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo'), cleo.signUp('Cléo')]);
  await introduce(ana, bo);
  await introduce(bo, cleo);
  // Both must be online first; the first result is the other person's id, which selects the
  // conversation to open.
  const open = async (visitor: Visitor, other: Visitor) => {
    const [id] = await Promise.all([other.online(), visitor.online()]);
    await visitor.page.evaluate(id => kelvo.ui!.openChatWithContact(id), id);
  };
  await open(ana, bo);
  await open(bo, ana);

  const files = (await photos(ana.page, 5)).map(({ bytes, ...file }) => ({ ...file, buffer: Buffer.from(bytes) }));
  await ana.page.setInputFiles('#image-input', files);
  await ana.page.fill('#composer-input', 'Les vacances');
  await ana.page.click('#btn-send');
  const album = bo.page.locator('.msg--album');
  // Waits for the image to be attached and not visible, as the fifth one is hidden in the phone
  // layout.
  await album.locator('.galerie-item:nth-child(5) .attach-img[src]').waitFor({ state: 'attached' });
  expect(await album.locator('.bubble__caption').textContent()).toBe('Les vacances');
  expect(await bo.flaws()).toEqual([]);

  // The fifth is behind the "+1" of a phone's album
  await album.locator('.galerie-item--quatrieme .attach-img').click();
  const position = (text: string) => bo.page.locator('#lightbox-compteur', { hasText: text }).waitFor();
  await position('4 sur 5');
  await bo.page.keyboard.press('ArrowRight');
  await position('5 sur 5');
  await bo.page.keyboard.press('Escape');

  const choose = async ({ page }: Visitor, label: string) => {
    // The event is dispatched directly, so the button need not be visible or hovered.
    await page.locator('.msg--album .msg__more').dispatchEvent('click');
    await page.locator('.sheet-item', { hasText: label }).click();
  };
  await choose(bo, 'Réagir');
  await bo.page.locator('.sheet-item', { hasText: '❤️' }).click();
  const like = ana.page.locator('.msg--album .reaction');
  await like.waitFor();
  expect(await like.textContent()).toBe('❤️ 1');
  // Clicking one's own reaction takes it back, and it must disappear on Ana's side too.
  await bo.page.locator('.msg--album .reaction').click();
  await like.waitFor({ state: 'detached' });

  await choose(bo, 'Transférer');
  await bo.page.locator('.sheet-item', { hasText: 'Cléo' }).click();
  await open(cleo, bo);
  // Once the fifth image is there, a count of one shows that the photos were passed on together
  // and not as separate messages.
  await cleo.page.locator('.msg--album .galerie-item:nth-child(5) .attach-img[src]').waitFor();
  expect(await cleo.page.locator('.msg--album').count()).toBe(1);

  // The simulated shell accepts every photo but IMG_2.jpg, which forces that one to be saved in
  // another way.
  const shell = await Shell.around(bo.page, { enregistrerMedia: ({ nom }) => ({ ok: nom !== 'IMG_2.jpg' }) });
  await open(bo, ana);
  // The wait is set up before the save is chosen, or the download could start unnoticed.
  const download = bo.page.waitForEvent('download');
  await choose(bo, 'Enregistrer');
  expect((await download).suggestedFilename()).toBe('IMG_2.jpg'); // what the gallery refuses is saved all the same
  await bo.page.locator('.toast', { hasText: '5 média(s) enregistré(s)' }).waitFor();
  // All five were offered to the shell in the order they were sent, including the one it refused.
  expect(shell.asked('enregistrerMedia').map(({ nom, mime }) => `${nom} ${mime}`)).toEqual(
    files.map(({ name }) => `${name} image/jpeg`),
  );

  await choose(ana, 'Supprimer');
  // The dialog counts five photos as Ana's own, and confirming must remove the whole album from
  // Bo's page.
  await ana.page.locator('.modal', { hasText: 'dont 5 envoyé(s) par vous' }).locator('.btn--danger').click();
  await album.waitFor({ state: 'detached' });
  expect([ana, bo, cleo].flatMap(({ complaints }) => complaints)).toEqual([]);
});
