/*
 * Follows attachments from the composer's tray to the reader's device, through refusals, a
 * cancelled send, a stopped server and slow mode. The tests share two visitors, one page and two
 * conversations made once at the start, and they must run in order: what the first leaves in the
 * tray is what the second begins with. Files can be held back inside the page by a replacement of
 * the app's sending method and let go one at a time, which fixes the moment at which each thing
 * happens. Results are read from the tray on the sender's side and from the messages held on
 * either device.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { square } from './support/square.ts';
import { browser, server } from './support/stage.ts';
import { introduce, Visitor } from './support/visitor.ts';

let ana: Visitor;
let bo: Visitor;
let page: Page;
let withBo: string;
let alone: string;
beforeAll(async () => {
  [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server)];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  page = ana.page;
  // The conversation with Bo is made sure of by his id, and its own id is kept for all the tests.
  withBo = await page.evaluate(id => kelvo.app._ensureDmChat(id).id, await bo.online());
  // A group without other members: a place to write elsewhere that needs no reader.
  alone = await page.evaluate(() => kelvo.app.createGroupChat({ name: 'Club', memberIds: [] }).id);
  await open(withBo);
});

/**
 * Reads "page" when it is called, so it works only once the setup above has assigned it.
 */
const open = (chatId: string) => page.evaluate(id => kelvo.ui!.openChat(id), chatId);

/** Small pictures, each by its name. */
async function pictures(...names: string[]) {
  // One drawing serves for all the names, so the pieces can be told apart only by name. The bytes
  // leave the page as a plain array of numbers and become a buffer here.
  const bytes = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(40, 30);
    canvas.getContext('2d')!.fillRect(5, 5, 9, 9);
    return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())];
  });
  return names.map(name => ({ name: `${name}.png`, mimeType: 'image/png', buffer: Buffer.from(bytes) }));
}

/**
 * The names in the order of the tiles, each cut at its first dot: "a.png" gives "a".
 */
const inTray = () =>
  page.locator('.tray__piece').evaluateAll(tiles => tiles.map(tile => (tile as HTMLElement).title.split('.')[0]));
/** What a device holds of a conversation: names of files, and texts. */
const held = (by: Page, chatId: string) =>
  by.evaluate(
    async id =>
      (await kelvo.app.openChat(id)).map(({ attachment, text }) =>
        [attachment?.name.split('.')[0], text].filter(Boolean).join(': '),
      ),
    chatId,
  );
/**
 * Uses the sender's id of the conversation on Bo's device too; both sides know their direct chat
 * by the same one.
 */
const reader = (chatId: string) => held(bo.page, chatId);

/** From now on each file leaves only when it is let go; `refused` is refused then. */
async function holdFiles(refused = ''): Promise<void> {
  // The replacement is set on the app object itself and hides the prototype's method, which it
  // still calls in the end. Deleting that property is therefore enough to undo it. Without a name
  // to refuse, "-" is passed, because every name starts with the empty string and all files would
  // be refused.
  await page.evaluate(refused => {
    const { app } = kelvo;
    const send = Object.getPrototypeOf(app).sendAttachment as typeof app.sendAttachment;
    // Only the latest resolver is kept, so this relies on the app sending one file after the
    // other; two waiting at once would leave the first stuck.
    app.sendAttachment = async (chatId, blob, meta) => {
      await new Promise<void>(resolve => {
        globalThis.letGo = resolve;
      });
      // Refused only after being let go, so a refused file takes up one release like any other.
      if (meta?.name?.startsWith(refused)) throw new Error('refused');
      return send.call(app, chatId, blob, meta);
    };
  }, refused || '-');
}

declare global {
  /** Lets the file leave that waits to. */
  var letGo: (() => void) | undefined;
}

/**
 * Lets the given number of files go, one by one, waiting each time until the next one has reached
 * the hold.
 */
async function release(count: number): Promise<void> {
  for (let n = 0; n < count; n++) {
    await page.waitForFunction(() => globalThis.letGo);
    await page.evaluate(() => {
      // Cleared before the file goes, so that the next round waits for a new file and doesn't find
      // the same resolver again.
      const go = globalThis.letGo!;
      globalThis.letGo = undefined;
      go();
    });
  }
}

// The releases below follow the names in order: a and b leave, c is refused, d and e go while the
// server is down, f is caught by the cancelling, and g to j never start.
test('ten photos leave while their sender writes elsewhere and the server falls: each arrives once in its conversation, or is back in its tray', async () => {
  const names = [...'abcdefghij'];
  await holdFiles('c');
  await page.setInputFiles('#image-input', await pictures(...names));
  await eventually(async () => expect(await inTray()).toEqual(names));
  await page.fill('#composer-input', ' La mer ');
  await page.click('#btn-send');
  // Tray and input are empty at once, while the first file is still held.
  expect([await inTray(), await page.inputValue('#composer-input')]).toEqual([[], '']);
  await release(2);

  await open(alone);
  await page.fill('#composer-input', 'Ailleurs');
  await page.keyboard.press('Enter');
  await release(1);
  await server.kill();
  await release(2);
  // The pieces under way belong to the other conversation, so neither they nor the refused one may
  // show up here.
  expect([await inTray(), await page.locator('.local-send').count()]).toEqual([[], 0]);
  await open(withBo);
  // "f" is on its way, not "e" still
  await page.waitForFunction(() => globalThis.letGo);
  await page.getByText('Annuler l’envoi').click();
  await page.getByText('Annulation…').waitFor();
  // Cancelling can't call back "f", which has already begun. It has to be let go before the
  // cancelling is complete.
  await release(1);
  // The four that never started come first and the refused "c" behind them, though it was refused
  // earlier.
  await eventually(async () => expect(await inTray()).toEqual([...'ghijc']));
  expect(await page.inputValue('#composer-input')).toBe('');
  await server.start();
  // "d", "e" and "f" were sent to a stopped server and arrive after its restart, each once. The
  // words, trimmed, went with the first photo alone.
  await eventually(async () => expect(await reader(withBo)).toEqual(['a: La mer', 'b', 'd', 'e', 'f']));
  expect(await held(page, alone)).toEqual(['Ailleurs']);
  // All the messages must carry one group value: neither the refusal nor the outage may split the
  // album.
  const albums = await page.evaluate(
    id => new Set(kelvo.app.messagesOf(id).map(({ attachment }) => attachment?.groupe)).size,
    withBo,
  );
  expect(albums).toBe(1);
});

test('the tray stays with its conversation; of a refused piece the words come back too, before what was written since', async () => {
  await open(alone);
  expect(await inTray()).toEqual([]);
  await open(withBo);
  expect(await inTray()).toEqual([...'ghijc']);
  // Moves the last tile one place to the left: g h i j c becomes g h i c j.
  await page.locator('.tray__piece').last().getByTitle('Déplacer à gauche').click();
  expect(await inTray()).toEqual([...'ghicj']);
  // Three rounds that each remove the first tile: g, then h, then i. The letters serve only as a
  // count.
  for (const _ of 'ghi') await page.locator('.tray__piece').first().getByTitle('Retirer').click();
  expect(await inTray()).toEqual(['c', 'j']);
  // The words travel with the first piece, "c", which the hold still refuses.
  await page.fill('#composer-input', 'Le port');
  await page.keyboard.press('Enter');
  // Written while both files wait, so the words that come back find the input in use and must be
  // put before it on a line of their own.
  await page.fill('#composer-input', 'et la suite');
  await release(2);
  await eventually(async () => expect(await inTray()).toEqual(['c']));
  expect(await page.inputValue('#composer-input')).toBe('Le port\net la suite');
  // "j" arrives without a text: the words of the refused piece don't pass on to the next.
  await eventually(async () => expect((await reader(withBo)).at(-1)).toBe('j'));
  await page.getByText('Tout retirer').click();
  await page.fill('#composer-input', '');
  // Brings back the app's own method; otherwise each file of the later tests would wait for a
  // release that never comes.
  await page.evaluate(() => Reflect.deleteProperty(kelvo.app, 'sendAttachment'));
});

test('a picture is pasted, but not that of copied cells; a text that is dropped stays a text', async () => {
  // Dispatches a made-up event with the given content and tells whether the page took it over.
  // dispatchEvent returns false when a handler has cancelled the default, hence the negation.
  const give = (type: 'paste' | 'drop' | 'dragover', ...content: [type: string, text: string][]) =>
    page.evaluate(
      ([type, content]) => {
        const data = new DataTransfer();
        for (const [mime, text] of content) {
          // Pictures go in as files, named after their text; everything else goes in as a string
          // of its type.
          if (mime.startsWith('image/')) data.items.add(new File([text], `${text}.png`, { type: mime }));
          else data.setData(mime, text);
        }
        const target = document.querySelector(type === 'paste' ? '#composer-input' : '#messages')!;
        const props = { bubbles: true, cancelable: true };
        const event =
          type === 'paste'
            ? new ClipboardEvent(type, { ...props, clipboardData: data })
            : new DragEvent(type, { ...props, dataTransfer: data });
        return !target.dispatchEvent(event);
      },
      [type, content] as const,
    );
  const picture = ['image/png', 'photo'] as [string, string];
  expect(await give('paste', ['text/plain', 'mot'])).toBe(false);
  // Copied cells bring a picture of themselves along. The table beside it decides, and the paste
  // is left to the browser.
  expect(await give('paste', picture, ['text/html', '<table>'], ['text/plain', '1'])).toBe(false);
  expect(await give('paste', picture, ['text/html', '<img>'])).toBe(true);
  expect(await give('dragover', ['text/plain', 'mot'])).toBe(false);
  expect(await page.isVisible('#dropzone')).toBe(false);
  expect(await give('dragover', picture)).toBe(true);
  expect(await page.isVisible('#dropzone')).toBe(true);
  expect(await give('drop', picture)).toBe(true);
  // Two photos, one from the accepted paste and one from the drop; the refused pastes have added
  // nothing.
  expect([await page.isVisible('#dropzone'), await inTray()]).toEqual([false, ['photo', 'photo']]);
  await page.getByText('Tout retirer').click();
});

test('a photo on its way is seen once: as its bubble, then as its message', async () => {
  await open(withBo);
  await page.setInputFiles('#image-input', await pictures('z'));
  await eventually(async () => expect(await inTray()).toEqual(['z']));
  // Started before the click and not awaited yet, so that "before" is counted without the photo
  // and the first frame with its bubble isn't missed.
  const seen = page.evaluate(async () => {
    const count = () => document.querySelectorAll('#messages :is(.msg, .local-send)').length;
    const before = count();
    const counts = new Set<number>();
    while (!document.querySelector('.local-send')) await new Promise(requestAnimationFrame);
    // Over 60 frames the surplus must stay at one. A zero would be a gap between bubble and
    // message, a two would be both at once.
    for (let frames = 0; frames < 60; frames++) {
      counts.add(count() - before);
      await new Promise(requestAnimationFrame);
    }
    return [[...counts], document.querySelectorAll('.local-send').length];
  });
  await page.click('#btn-send');
  expect(await seen).toEqual([[1], 0]);
});

test('a picture with more pixels than a page has memory for leaves as the file that it is', async () => {
  await open(withBo);
  // 810,000 pixels against 144 million: the first can be decoded for a preview, the second is
  // shown as a plain file.
  const files = [900, 12_000].map(side => ({ name: `${side}.png`, mimeType: 'image/png', buffer: square(side) }));
  await page.setInputFiles('#image-input', files);
  await page.locator('.tray__thumb--file', { hasText: '12000.png' }).waitFor();
  await page.locator('.tray__thumb img').waitFor();
  await page.click('#btn-send');
  await eventually(async () => expect((await reader(withBo)).slice(-2)).toEqual(['900', '12000']));
  const kinds = await page.evaluate(
    id =>
      kelvo.app
        .messagesOf(id)
        .slice(-2)
        .map(({ kind, attachment }) => [kind, attachment?.name]),
    withBo,
  );
  // The smaller picture is converted on the way, as its new ending shows; the large one keeps its
  // name and goes as a file.
  expect(kinds).toEqual([
    ['image', '900.jpg'],
    ['file', '12000.png'],
  ]);
});

test('in slow mode an album counts as one message, and what follows too early stays in the tray', async () => {
  await open(alone);
  await page.evaluate(id => {
    const rules: any = { state: { owner: '', roles: {}, members: [] }, permissions: { slowModeSeconds: 60 } };
    Object.assign(kelvo.app.chats.get(id)!, rules);
    // Moves the earlier messages two minutes back, beyond the 60 seconds of the slow mode, so that
    // they don't hold up the album.
    for (const message of kelvo.app.messagesOf(id)) message.ts -= 120_000;
  }, alone);
  await page.setInputFiles('#image-input', await pictures('un', 'deux'));
  await page.click('#btn-send');
  // The second photo follows the first well within 60 seconds and still passes, as both belong to
  // one album.
  await eventually(async () => expect(await held(page, alone)).toEqual(['Ailleurs', 'un', 'deux']));
  await page.setInputFiles('#file-input', await pictures('trois'));
  await page.click('#btn-send');
  await page.getByText(/Mode lent\s: encore \d+ s/).waitFor();
  expect(await inTray()).toEqual(['trois']);
  await page.getByText('Tout retirer').click();
});

test('the attach menu opens, leads and closes by the keyboard alone', async () => {
  await page.focus('#btn-attach');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.textContent === 'Photo');
  expect(await ana.flaws()).toEqual([]);
  // From the first entry upwards the focus wraps to the last. Two steps down then lead over the
  // first to the second.
  await page.keyboard.press('ArrowUp');
  expect(await page.evaluate(() => document.activeElement!.matches('[role=menuitem]:last-child'))).toBe(true);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  expect(await page.evaluate(() => document.activeElement!.textContent)).toBe('Appareil photo');
  await page.keyboard.press('Escape');
  // Closing gives the focus back to the button, which is why the next Enter opens the menu again.
  expect(await page.evaluate(() => [document.activeElement!.id, document.querySelectorAll('.attach-menu').length])).toEqual([
    'btn-attach',
    0,
  ]);
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.activeElement?.textContent === 'Photo');
  // Three steps from the first entry reach the fourth, which opens a dialog. Once that is closed,
  // the focus has to be back on the button too.
  for (let step = 0; step < 3; step++) await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.modal');
  await page.keyboard.press('Escape');
  await page.waitForFunction(() => document.activeElement?.id === 'btn-attach');
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.click('#btn-attach').then(() => page.getByRole('menuitem', { name: 'Fichier' }).click()),
  ]);
  await chooser.setFiles(await pictures('quatre'));
  await eventually(async () => expect(await inTray()).toEqual(['quatre']));
  expect(await ana.flaws()).toEqual([]);
});
