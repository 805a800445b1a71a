/*
 * Plays one class through real browser pages against a running server: deadlines, homework,
 * timetables and revision cards go from one device to the others. The tests run in order and build
 * on each other, since they share the visitors, the group and whatever has been published in it;
 * the week test, for example, looks for events that four earlier tests made. Homework is set on
 * Ana's page, handed in on a pupil's page through the file chooser, and fetched back on Ana's as
 * downloads to compare the bytes. A test therefore has to leave dialogs closed and the group open
 * for the next one.
 */
import { randomBytes } from 'node:crypto';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { FileChooser, Page, Route } from 'playwright';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

/**
 * Empty until `beforeAll` has run, so the tests read them with `!`. `laptop` comes last, because
 * it joins Bo's account and can't exist before that does.
 */
let [ana, bo, laptop, cleo]: Visitor[] = [];
let groupId: string;

/**
 * Asks for nothing but a page, so that a tab without a Visitor, as in the last test, can be passed
 * as well. The `?.` lets the wait begin while the page is still loading and has no `kelvo` yet.
 */
const openGroup = async ({ page }: Pick<Visitor, 'page'>) => {
  await page.waitForFunction(id => globalThis.kelvo?.app.chats.has(id), groupId);
  await page.evaluate(id => kelvo.ui!.openChat(id), groupId);
};

/** Links a new device to an account by the code that another one shows. */
async function otherDevice({ page }: Visitor): Promise<Visitor> {
  await page.click('[data-nav=settings]:visible');
  await page.click('[data-key="settings.devices"]');
  await page.click('text=Lier un appareil');
  // Only the path and the hash of the shown link are kept; the new device opens them on the test
  // server.
  const { pathname, hash } = new URL(await page.innerText('.pair-link__text'));
  const device = await Visitor.arrive(browser, server, {}, pathname + hash);
  // The digits travel the other way from the link: the new device shows them and the old one has
  // them typed in. The old one must allow the link before `takeAccount` can finish.
  await page.fill('input.pair-digits__code', await device.page.innerText('strong.pair-digits__code'));
  await page.click('text=Autoriser');
  await device.takeAccount();
  return device;
}

/** Ana teaches Bo, who has a phone and a laptop, and Cleo; all have the group of the class open. */
beforeAll(async () => {
  [ana, bo, cleo] = [
    await Visitor.arrive(browser, server),
    await Visitor.arrive(browser, server, PHONE),
    await Visitor.arrive(browser, server),
  ];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo'), cleo.signUp('Cleo')]);
  for (const pupil of [bo, cleo]) await introduce(ana, pupil);
  // What `online()` resolves to serves as the pupil's member id when the group is made.
  const ids = [await bo.online(), await cleo.online()];
  groupId = await ana.page.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Classe', memberIds }).id, ids);
  await ana.page.evaluate(id => kelvo.app.sendText(id, 'Bonjour'), groupId);
  // The group has to be on Bo's phone before the laptop is linked to his account.
  await bo.page.waitForFunction(id => kelvo.app.chats.has(id), groupId);
  laptop = await otherDevice(bo);
  await bo.page.reload();
  for (const visitor of [ana, bo, laptop, cleo]) {
    visitor.page.on('filechooser', () => {}); // from now on: one that opens a moment too early is cancelled
    await openGroup(visitor);
  }
});

/** What the conversation shows under this title. */
const item = (page: Page, title: string) => page.getByRole('group', { name: title, exact: true });

/** Opens a tool of the group from its sheet. */
async function openTool({ page }: Visitor, name: string): Promise<void> {
  await page.click('#btn-chat-info');
  await page.click('text=Tous les outils…');
  await page.locator('.sheet-item').getByText(name, { exact: true }).click();
}

/**
 * Waits until the dialog is gone, as it could otherwise catch the click that opens the next tool.
 * `due` is written year-month-day, the form a date field accepts; without it the field keeps what
 * the dialog put there.
 */
async function setHomework(title: string, due?: string): Promise<void> {
  await openTool(ana!, 'Devoir de groupe');
  await ana!.page.getByLabel('Intitulé').fill(title);
  if (due) await ana!.page.locator('.modal input[type="date"]').fill(due);
  await ana!.page.click('text=Publier le devoir');
  await ana!.page.locator('.modal').waitFor({ state: 'detached' });
}

/** A file on the disk is read by the browser itself; what is given as bytes has to travel there first. */
async function choose(page: Page, title: string, file: Parameters<FileChooser['setFiles']>[0]): Promise<void> {
  // The wait starts before the click, or the chooser could open with nobody listening. The same
  // order holds for downloads below.
  const chooser = page.waitForEvent('filechooser');
  await item(page, title).getByRole('button', { name: 'Rendre un fichier' }).click();
  await (await chooser).setFiles(file);
}
/**
 * Returns once the file is chosen, not once it is sent; a caller that needs it sent has to wait
 * for what the page shows.
 */
const handIn = (page: Page, title: string, name: string, buffer: Buffer) =>
  choose(page, title, { name, mimeType: 'application/octet-stream', buffer });

/** The bytes of each file that the teacher saves from the list of what was handed in. Of `refused` files nothing can come. */
async function collect(title: string, refused = 0): Promise<Map<string, Buffer>> {
  const { page } = ana!;
  // Counts transfers on the whole page, not just on this card, and wants the exact number. A
  // refused file from another homework therefore has to be included: the last test passes 1 for
  // the film refused under "Récit".
  await expect.poll(() => page.locator('[data-transfer]').count()).toBe(refused); // all that is on its way has come
  await item(page, title).getByText('Voir les rendus').click();
  // Keyed by file name, so two rows with the same name would leave one entry, the later. The
  // entries keep the order of the rows.
  const saved = new Map<string, Buffer>();
  for (const row of await page.locator('.rendu').all()) {
    const download = page.waitForEvent('download');
    await row.getByRole('button').click();
    const file = await download;
    saved.set(file.suggestedFilename(), await readFile(await file.path()));
  }
  // Closes the list, so that the conversation behind it can be clicked again.
  await page.keyboard.press('Escape');
  return saved;
}

test('a deadline that the teacher announces stands on every device of the class', async () => {
  await openTool(ana!, 'Échéance');
  await ana!.page.getByLabel('Intitulé').fill('Examen de chimie');
  await ana!.page.click('text=Créer l’échéance');
  // The laptop is in the loop because the card has to reach the second device of an account too.
  for (const { page } of [ana!, bo!, laptop!, cleo!]) await item(page, 'Examen de chimie').waitFor();
});

test('what is handed in, again and late, counts once for each pupil, and every file opens with its own bytes', async () => {
  const everybody = [ana!, bo!, laptop!, cleo!];
  await setHomework('Lecture');
  // The date must lie before the browser's today, since the card is expected to say "Date
  // dépassée" further down.
  await setHomework('Dissertation', '2026-01-05');
  const [draft, final, late] = [900_000, 5000, 70_000].map(size => randomBytes(size)) as [Buffer, Buffer, Buffer];
  await handIn(bo!.page, 'Lecture', 'brouillon.txt', draft);
  // The draft must have left before the second file is chosen, so that there is no doubt which of
  // Bo's two is the last.
  await bo!.page.getByText('Rendu envoyé').waitFor();
  await handIn(bo!.page, 'Lecture', 'copie.txt', final);
  await handIn(cleo!.page, 'Lecture', 'cleo.txt', late);
  await item(cleo!.page, 'Dissertation').getByText('Date dépassée').waitFor();
  await handIn(cleo!.page, 'Dissertation', 'retard.txt', late);
  await item(cleo!.page, 'Dissertation').getByText('Rendu en retard').waitFor();
  for (const { page } of everybody) {
    // Three files have been handed in here, but two of them are Bo's: 3 files, 2 pupils, "2
    // rendu(s)".
    await item(page, 'Lecture').getByText('2 rendu(s)').waitFor();
    await item(page, 'Dissertation').getByText('1 rendu(s)').waitFor();
  }
  // Spread into an array because `toEqual` ignores the order of a Map's entries, and here the
  // order of the rows matters. The draft must be absent.
  const collected = [...(await collect('Lecture'))];
  expect(collected).toEqual([
    ['copie.txt', final],
    ['cleo.txt', late],
  ]);
  expect(await collect('Dissertation')).toEqual(new Map([['retard.txt', late]]));

  // Without its last hand-in, the one before counts again
  await bo!.page.evaluate(async id => {
    const last = kelvo.app.messagesOf(id).findLast(({ attachment }) => attachment?.name === 'copie.txt')!;
    await kelvo.app.deleteMessage(id, last.id, true);
  }, groupId);
  // The deletion starts on Bo's phone; until it has reached Ana's page, her list could still offer
  // the deleted file.
  await ana!.page.locator('.bubble').getByText('copie').waitFor({ state: 'detached' });
  expect((await collect('Lecture')).get('brouillon.txt')).toEqual(draft);
});

test('what is handed in without a connection has left once that is back, and not before', async () => {
  await setHomework('Lexique');
  const { page } = cleo!;
  await page.context().setOffline(true);
  // Waits for the app itself to notice. A file chosen earlier could still be handled as if the
  // connection were there.
  await page.waitForFunction(() => kelvo.app.status !== 'online');
  await handIn(page, 'Lexique', 'mots.txt', randomBytes(900));
  const card = item(page, 'Lexique');
  // Once something is in the outbox, the hand-in has been dealt with, and the two checks below
  // mean something. `count()` doesn't wait, so before this point it would give 0 in any case.
  await page.waitForFunction(() => kelvo.app.outboxCount > 0);
  await card.getByText('À rendre', { exact: true }).waitFor();
  expect(await page.getByText('Rendu envoyé').count()).toBe(0);
  await page.context().setOffline(false);
  await page.getByText('Rendu envoyé').waitFor();
  // `exact` matters: loose matching ignores case and takes parts of words, so "Rendu" would also
  // be found in "1 rendu(s)".
  await card.getByText('Rendu', { exact: true }).waitFor();
  await item(ana!.page, 'Lexique').getByText('1 rendu(s)').waitFor();
});

test('a pupil whose film the server refuses has still handed in the text before it, and the teacher saves that', async () => {
  await setHomework('Récit');
  const text = randomBytes(900);
  await handIn(cleo!.page, 'Récit', 'recit.txt', text);
  await item(cleo!.page, 'Récit').getByText('Rendu', { exact: true }).waitFor();
  const refusal = { status: 413, json: { error: 'blob_too_large' } };
  // Playwright answers these requests itself, so they don't reach the server. The `$` limits this
  // to the path that ends in `/api/blobs`; addresses of single blocks go on below it and don't
  // match.
  await cleo!.page.route(/\/api\/blobs$/, route => route.fulfill(refusal));
  await handIn(cleo!.page, 'Récit', 'film.mp4', randomBytes(700_000));
  await cleo!.page.getByText('Envoi du rendu impossible.').waitFor();
  await cleo!.page.unroute(/\/api\/blobs$/);
  const { page } = ana!;
  await page.locator('.bubble').getByText('film').waitFor();
  // `collect` can't be used here: it expects a download from every row, and the film's row has
  // none to give.
  await item(page, 'Récit').getByText('Voir les rendus').click();
  expect(await page.locator('.rendu bdi').allTextContents()).toEqual(['recit.txt', 'film.mp4']);
  const download = page.waitForEvent('download');
  await page.locator('.rendu').first().getByRole('button').click();
  expect(await readFile(await (await download).path())).toEqual(text);
  await page.keyboard.press('Escape');
});

test('two timetables that overlap become the same week for everybody', async () => {
  const publish = async ({ page }: Visitor, title: string, lessons: [subject: string, room: string][]) => {
    await page.click('#btn-chat-info');
    await page.click('text=Planning de groupe');
    const dialog = page.getByRole('dialog', { name: 'Emploi du temps' });
    await dialog.getByRole('textbox', { name: 'Emploi du temps' }).fill(title);
    for (const [at, [subject, room]] of lessons.entries()) {
      // The first lesson fills the row that the dialog opens with, and only later ones add a row:
      // two lessons, one click.
      if (at) await dialog.getByText('Ajouter un créneau').click();
      await dialog.getByLabel('Matière ou activité').nth(at).fill(subject);
      await dialog.getByLabel('Salle (facultatif)').nth(at).fill(room);
    }
    await dialog.getByText('Publier le planning').click();
    await dialog.waitFor({ state: 'detached' });
    // Looks on Ana's page whoever publishes, so for Cleo's timetable this also shows that it has
    // come across.
    await ana!.page.locator('.planning').getByText(title).waitFor();
  };
  await publish(ana!, 'Semestre 1', [
    ['Analyse', 'B12'],
    ['Chimie', 'Labo'],
  ]);
  await publish(cleo!, 'Groupe C', [
    ['Analyse', 'C3'],
    ['Latin', ''],
  ]);
  for (const { page } of [ana!, cleo!]) {
    // `nth(1)` asks for a second card with this text, so both timetables must show the merged
    // week: 2 + 2 lessons, with "Analyse" in both, make 3.
    await page.locator('.planning').getByText('3 créneau(x)').nth(1).waitFor();
    await page.locator('.planning').last().getByText('Voir la semaine').click();
    // The selector takes the second and third child of a lesson, its subject and room.
    // `arrayContaining` ignores order and extra texts, so the count below is what rules out a
    // fourth lesson.
    await expect
      .poll(() => page.locator('.lesson :nth-child(-n + 3):not(:first-child)').allTextContents())
      .toEqual(expect.arrayContaining(['Analyse', 'B12', 'Chimie', 'Labo', 'Latin']));
    expect(await page.locator('.lesson').count()).toBe(3);
    await page.keyboard.press('Escape');
  }
  // The offline stretch and the 413 answer make the browser log errors of its own; these are set
  // aside, and anything else that Ana's or Cleo's page complained of fails the test.
  const isOfLine = (complaint: string) => /^Failed to load resource|^WebSocket|dépôt non terminé/.test(complaint);
  expect([ana!, cleo!].flatMap(({ complaints }) => complaints).filter(complaint => !isOfLine(complaint))).toEqual([]);
});

test('all of it stands in everybody’s week, which leads to the cards that are due', async () => {
  const discover = async (page: Page, name: string) => {
    const back = page.locator('#btn-back');
    // `isVisible` answers at once without waiting, so a layout that shows no back button goes
    // straight on.
    if (await back.isVisible()) await back.click();
    await page.evaluate(() => kelvo.ui!.setNav('discover'));
    await page.locator('.settings-item').getByText(name, { exact: true }).click();
  };
  const { page } = cleo!;
  // What comes over a direct link reaches the second device a moment later
  for (const device of [bo!, laptop!]) await device.page.locator('.planning').getByText('Semestre 1').waitFor();
  await discover(page, 'Fiches');
  for (const city of ['Oslo', 'Rome']) {
    await page.getByText('Nouvelle fiche').click();
    await page.getByRole('textbox', { name: 'Question' }).fill(`Où est ${city} ?`);
    await page.getByRole('textbox', { name: 'Réponse' }).fill(city);
    await page.getByRole('button', { name: 'Enregistrer' }).click();
    await page.locator('.fiche-list').getByText(`Où est ${city}`).waitFor();
  }
  await page.keyboard.press('Escape');
  for (const device of [ana!, bo!, laptop!, cleo!]) {
    await discover(device.page, 'Échéances et rappels');
    const week = device.page.getByRole('dialog', { name: 'Ma semaine' });
    // `exact` keeps "Chimie" from matching "Examen de chimie" too. As `waitFor` fails on two
    // matches, this also shows that "Analyse", though published twice, stands in the week once.
    for (const name of ['Examen de chimie', 'Lecture', 'Lexique', 'Analyse', 'Chimie', 'Latin']) {
      await week.locator('.agenda__event').getByText(name, { exact: true }).waitFor();
    }
    // Cleo's week stays open, because the steps after the loop start from it.
    if (device !== cleo) await device.page.keyboard.press('Escape');
  }
  await page.locator('.agenda__event').getByText('Où est Oslo').click();
  await page.getByRole('button', { name: 'Réviser' }).click();
  // One grade for each of the two cards, which gives the "2 fiche" of the closing message.
  for (const grade of ['Bien', 'À revoir']) {
    await page.getByText('Voir la réponse').click();
    await page.getByRole('button', { name: grade, exact: true }).click();
  }
  await page.getByText(/Session terminée\s: 2 fiche/).waitFor();
  await page.getByRole('button', { name: 'Fermer' }).last().click();
  // Puts all devices back into the conversation, where the next test begins.
  for (const device of [ana!, bo!, laptop!, cleo!]) await openGroup(device);
});

test('a pupil who closes the page in the middle of handing in a film, and opens it again, has handed in', async () => {
  await setHomework('Exposé');
  const film = randomBytes(20_000_000);
  const folder = await mkdtemp(join(tmpdir(), 'kelva-film-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'oral.bin');
  await writeFile(file, film);
  // Routes set on the context outlive the page and apply to the one opened later; routes set on
  // the page would end with it.
  const context = bo!.page.context();
  // The last of three blocks is held back until the page that goes on shows the conversation
  const held: Route[] = [];
  let ask = () => {};
  const asked = new Promise<void>(resolve => {
    ask = resolve; // how long a machine takes to come to it is its own affair
  });
  let isClosing = false;
  // Blocks count from 0, so `/2` is the third. A held route is neither answered nor passed on,
  // which keeps the upload unfinished for as long as the test wants.
  await context.route(/\/api\/blobs\/\w+\/2$/, async route => {
    if (isClosing) return route.abort();
    held.push(route);
    ask();
  });
  await choose(bo!.page, 'Exposé', file);
  await asked;
  const card = item(bo!.page, 'Exposé');
  const button = card.getByRole('button', { name: 'Rendre un fichier' });
  expect(await button.getAttribute('aria-disabled')).toBe('true');
  // Two matches, "À rendre" and "0 rendu(s)", mean that an unfinished upload doesn't count yet.
  // The anchors keep "10 rendu(s)" from passing as 0.
  expect(await card.getByText(/^(À rendre|0 rendu\(s\))$/).count()).toBe(2);
  isClosing = true; // what is held back when a page closes goes on its way
  // The flag is already set, so if the old page tries again it is aborted too, not held.
  // `splice(0)` empties the list, leaving no route of the closed page in it.
  for (const route of held.splice(0)) await route.abort();
  await bo!.page.close();
  isClosing = false;

  const page = await context.newPage();
  await page.goto(server.url);
  await openGroup({ page });
  // The block is held again, so a disabled button here shows that the new page has taken up the
  // upload without the file being chosen again.
  await item(page, 'Exposé').locator('[aria-disabled=true]').waitFor();
  await context.unroute(/\/api\/blobs\/\w+\/2$/); // it lets go what is held back
  await page.getByText('Rendu envoyé').waitFor();
  for (const device of [page, laptop!.page]) await item(device, 'Exposé').getByText('Rendu', { exact: true }).waitFor();
  // Needed before `collect`: the refused film alone already makes the count 1, so its wait could
  // end before this file has even been announced.
  await ana!.page.locator('.bubble').getByText('oral').waitFor();
  // `equals` compares the 20 MB as raw bytes; a missing file gives `undefined` and fails as well.
  expect((await collect('Exposé', 1)).get('oral.bin')?.equals(film)).toBe(true);
});
