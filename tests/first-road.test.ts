/*
 * Follows two people from their first visit to a lasting conversation, one with a mouse on a
 * French laptop, the other with a finger on a phone in English, and then a third with the keyboard
 * alone. The tests form one story and must run in this order: each goes on with the pages,
 * messages and theme that the one before has left. `ana`, `bo` and `keyFile` carry that state, so
 * a single test cannot be run by itself.
 */
import { readFile } from 'node:fs/promises';
import type { Locator, Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { browser, server } from './support/stage.ts';
import { PHONE, Visitor } from './support/visitor.ts';

const PASSWORD = 'trois petits mots';
/** What is said of a server that is away. */
const EXPECTED = /net::ERR_CONNECTION_REFUSED|Serveur injoignable|^\[kelvo\] connexion impossible/;

let ana: Visitor;
let bo: Visitor;
/**
 * Saved in the first test and handed back when its owner signs in again.
 */
let keyFile: { name: string; mimeType: string; buffer: Buffer };
beforeAll(async () => {
  ana = await Visitor.arrive(browser, server, { viewport: { width: 1280, height: 800 }, colorScheme: 'light' });
  bo = await Visitor.arrive(browser, server, { ...PHONE, colorScheme: 'dark' });
});

/**
 * Looks only at the text of the bubble. An answer also shows the words it quotes, so a search for
 * 'neuf heures' in whole messages would find two.
 */
const message = (page: Page, text: string): Locator =>
  page.locator('#messages .msg', { has: page.locator('.bubble__texte', { hasText: text }) });
/**
 * Without `exact` a name matches as a part of longer ones too, and several hits make the click
 * fail.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** Saves the key file, as its button is pressed. */
async function saveKeys(page: Page, press: () => Promise<void>): Promise<typeof keyFile> {
  // `press` is passed as a function so that it runs only once the download is being waited for.
  const [file] = await Promise.all([page.waitForEvent('download'), press()]);
  return { name: file.suggestedFilename(), mimeType: 'application/json', buffer: await readFile(await file.path()) };
}

/** Holds a finger on a message until its actions are there, and chooses one. */
async function hold(page: Page, text: string, action: string): Promise<void> {
  // Playwright can tap but not hold, so the touch is sent through Chromium's own protocol.
  const fingers = await page.context().newCDPSession(page);
  // Once more when the message has moved under the finger, or was exchanged by a redraw
  await eventually(async () => {
    // Measured anew in each attempt, as the message may have moved. The finger lands a little
    // inside the upper left corner.
    const { x, y } = (await message(page, text).locator('.bubble').boundingBox())!;
    await fingers.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 20, y: y + 12 }] });
    try {
      await page.waitForSelector('.sheet-item', { timeout: 5000 });
    } finally {
      // Lifted after a failure too, or the next attempt would begin with a finger still down.
      await fingers.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    }
  });
  await page.locator('.sheet-item', { hasText: action }).first().tap();
}

test('two newcomers, on a laptop and on a phone, save their keys, add each other by id and are friends', async () => {
  const { page } = bo;
  await page.tap('[data-lang=en]');
  await page.getByLabel('Display name').fill('Bo');
  await page.getByLabel('I am 18 or older').check();
  await page.getByLabel('I accept the terms').check();
  await button(page, 'Create my Kelva account').tap();
  await page.getByLabel('Password to encrypt your keys').fill(PASSWORD);
  keyFile = await saveKeys(page, () => button(page, 'Download backup').tap());
  // Read now, since the screen that shows it is gone after the next tap.
  const boId = await page.innerText('#my-kelvo-id');
  await button(page, 'Enter Kelva').tap();

  const anaId = await ana.signUp('Ana');
  await button(ana.page, 'Ajouter un contact').click();
  await ana.page.getByRole('textbox', { name: 'Identifiant Kelva' }).fill(boId);
  await button(ana.page, 'Envoyer la demande').click();

  await page.locator('#tabbar .nav-badge', { hasText: '1' }).waitFor();
  // Her request is already waiting, so a second one in the other direction must be objected to; he
  // closes the dialogue and accepts hers instead.
  await button(page, 'Add a contact').tap();
  await page.getByRole('textbox', { name: 'Kelva ID' }).fill(anaId);
  await button(page, 'Send request').tap();
  await page.locator('.contact-status.is-danger').waitFor();
  await button(page, 'Cancel').tap();
  await page.tap('#tabbar [data-nav=contacts]');
  await button(page, 'Accept').tap();
  await ana.page.locator('.row', { hasText: 'Bo' }).click();
});

test('what one writes, answers, reacts to, corrects and deletes, the other sees', async () => {
  const { page } = bo;
  // `keyboard.type` writes to whatever has the focus, so opening the conversation must have put it
  // into the text field first.
  await ana.page.waitForSelector('#composer-input:focus');
  await ana.page.keyboard.type('On part à neuf heures de la gare');
  await ana.page.keyboard.press('Enter');
  await page.tap('#tabbar [data-nav=chats]');
  await page.locator('.row', { hasText: 'neuf heures' }).tap();

  await hold(page, 'neuf heures', 'React');
  await button(page, '❤️').tap();
  await button(ana.page, '❤️ 1').waitFor();
  await hold(page, 'neuf heures', 'Reply');
  // Misspelt on purpose. 'le café' is not contained in 'le caffé', so the later wait can only be
  // met by the corrected text.
  await page.fill('#composer-input', 'J’apporte le caffé');
  await page.tap('#btn-send');
  await message(ana.page, 'caffé').locator('.reply-quote', { hasText: 'neuf heures' }).waitFor();
  await hold(page, 'caffé', 'Edit');
  await page.fill('.modal textarea', 'J’apporte le café');
  await button(page, 'Save').tap();
  await message(ana.page, 'le café').waitFor();
  await page.fill('#composer-input', 'Ce n’était pas pour toi');
  await page.tap('#btn-send');
  await message(ana.page, 'pas pour toi').waitFor();
  await hold(page, 'pas pour toi', 'Delete for everyone');
  await page.tap('.modal .btn--danger');
  // A deleted message leaves a line in its place, in the language of whoever reads it.
  await message(ana.page, 'Message supprimé').waitFor();
});

test('from one search into the next, what is typed stays where it was begun', async () => {
  const { page } = ana;
  await page.click('#btn-search-chat');
  await page.keyboard.type('gare');
  await page.locator('.is-current-match').waitFor();
  await page.keyboard.press('Escape');
  await page.click('#list-search-toggle');
  // The pause between letters gives a focus that jumps back time to do harm; a stray letter would
  // then be found in the message field.
  await page.keyboard.type('café', { delay: 30 });
  expect(await page.inputValue('#composer-input')).toBe('');
  // For two seconds; also for those who want less motion, as this visitor does
  const isMarked = page.waitForFunction(() => {
    const bubble = document.querySelector('.msg.is-highlight .bubble');
    return bubble?.textContent.includes('café') && getComputedStyle(bubble).boxShadow.includes('0px 0px 0px 3px');
  });
  await page.locator('#list-body .row', { hasText: 'J’apporte le café' }).click();
  await isMarked;
});

test('a checker finds nothing serious in the list and the conversation, in either theme', async () => {
  expect(await ana.flaws()).toEqual([]);
  expect(await bo.flaws()).toEqual([]);
  // From light to dark takes two presses. The theme stays dark, and the next test checks that a
  // reload keeps it.
  await ana.page.click('#btn-theme');
  await ana.page.click('#btn-theme');
  await ana.page.waitForSelector('html[data-theme=dark]');
  expect(await ana.flaws()).toEqual([]);
});

test('without the server both read on, and what was written meanwhile arrives; a reload keeps it all', async () => {
  await server.kill();
  await ana.page.getByText('hors ligne').first().waitFor();
  await ana.page.fill('#composer-input', 'Tu es encore là ?');
  await ana.page.keyboard.press('Enter');
  // Her own message shows at once, although it cannot be sent yet.
  await message(ana.page, 'encore là').waitFor();
  await ana.page.click('.rail [data-nav=settings]');
  // What this entry opens has not been loaded before and cannot be fetched now, so the page has to
  // say so.
  await ana.page.locator('.settings-item', { hasText: 'Réponses rapides' }).click(); // for the first time
  await ana.page.getByText('Serveur injoignable').first().waitFor();
  await ana.page.click('.rail [data-nav=chats]');
  await server.start();
  // Both must be connected again before the message written in between can be expected on the
  // phone.
  await Promise.all([ana.online(), bo.online()]);
  await message(bo.page, 'encore là').waitFor();

  await ana.page.reload();
  await ana.page.locator('.row', { hasText: 'Tu es encore là ?' }).click();
  await message(ana.page, 'le café').waitFor();
  await ana.page.waitForSelector('html[data-theme=dark]');
});

test('who signs out comes back with the key file, in another language, to the same conversation', async () => {
  const { page } = bo;
  const id = await bo.online();
  await page.tap('#btn-back');
  await page.tap('#tabbar [data-nav=settings]');
  await button(page, 'Sign out').tap();
  await page.tap('.modal .btn--danger');
  // Changes the language on the entry screen, so everything he reads from here on is French.
  await page.tap('[data-lang=fr]');
  await page.getByRole('tab', { name: 'Se connecter' }).tap();
  await page.setInputFiles('#restore-file', keyFile);
  await page.getByLabel('Mot de passe', { exact: true }).fill(PASSWORD);
  // The tab chosen above has the same name; only the role tells the two apart.
  await button(page, 'Se connecter').tap();
  expect(await bo.online()).toBe(id);
  await page.locator('.row', { hasText: 'Ana' }).tap();
  await message(page, 'le café').waitFor();
  await page.fill('#composer-input', 'Me revoilà');
  await page.tap('#btn-send');
  await message(ana.page, 'Me revoilà').waitFor();
  // Covers everything that both pages have complained of since the first test. Only what the
  // killed server explains is left out.
  expect([...ana.complaints, ...bo.complaints].filter(text => !EXPECTED.test(text))).toEqual([]);
});

test('the keyboard alone goes the same way', async () => {
  const chloe = await Visitor.arrive(browser, server);
  const { page } = chloe;
  const choose = async (selector: string, key = 'Enter') => {
    await chloe.tabTo(selector);
    await page.keyboard.press(key);
  };
  /** Goes from the text field to the newest message, and chooses one of its actions by its icon. */
  const act = async (icon: string) => {
    // Going backwards from the text field, the first such button belongs to the newest message.
    // This works only if the focus is in that field again after each action.
    await chloe.tabTo('.msg__more', 'Shift+Tab');
    await page.keyboard.press('Enter');
    await choose(`.sheet-item:has([href="#i-${icon}"])`);
  };
  await chloe.tabTo('#create-name');
  await page.keyboard.type('Chloé');
  await choose('#create-age', 'Space');
  await choose('#create-terms', 'Space');
  await choose('#btn-create');
  await page.waitForSelector('#identity-reveal');
  await chloe.tabTo('#backup-password');
  await page.keyboard.type(PASSWORD);
  // The button is reached and pressed by key even here, while `saveKeys` waits for the file.
  const keys = await saveKeys(page, () => choose('#btn-download-backup'));
  await choose('#btn-start');
  const id = await chloe.online();

  await page.keyboard.press('Control+n');
  await page.waitForSelector('.modal input:focus');
  await page.keyboard.type(await ana.online());
  await page.keyboard.press('Enter');
  await ana.page.locator('.rail .nav-badge', { hasText: '1' }).waitFor();
  await ana.tabTo('.rail [data-nav=contacts]');
  await ana.page.keyboard.press('Enter');
  await ana.tabTo('.row__actions .btn--primary');
  await ana.page.keyboard.press('Enter');

  await page.locator('#list-body .row', { hasText: 'Ana' }).waitFor();
  await choose('#list-body .row__title');
  await page.waitForSelector('#composer-input:focus');
  await page.keyboard.type('Bonjour An');
  await page.keyboard.press('Enter');
  // The friend's device has the message before it is edited.
  await message(page, 'Bonjour').getByLabel('reçu').waitFor();
  await act('edit');
  // One letter is enough if the caret stands at the end of the text: 'Bonjour An' becomes 'Bonjour
  // Ana'.
  await page.keyboard.type('a');
  await choose('.modal .btn--primary');
  await page.locator('#list-body .row', { hasText: 'Bonjour Ana' }).waitFor();
  await act('emoji');
  // The first reaction already has the focus, so Enter alone picks the thumb.
  await page.keyboard.press('Enter');
  await button(page, '👍 1').waitFor();
  await act('trash');
  await choose('.modal .btn--danger');
  await message(page, 'Message supprimé').waitFor();

  await page.keyboard.press('Control+k');
  await page.keyboard.type('ana');
  await page.locator('.search-hit', { hasText: 'Ana' }).waitFor(); // each letter marks its own
  await choose('#list-body .row__title');
  await page.waitForSelector('#composer-input:focus');
  await choose('#btn-theme');
  await page.reload();
  await chloe.online();

  await choose('.rail [data-nav=settings]');
  await page.waitForSelector('.settings');
  await page.keyboard.press('Control+k');
  // In the settings the same shortcut searches the settings, and the entry for signing out is
  // found by its French name.
  await page.keyboard.type('déconnecter');
  await choose('[data-key="settings.logout"]');
  await choose('.modal .btn--danger');
  await page.waitForSelector('#onboarding-lang');
  await choose('[data-lang=en]');
  // The focus goes to the tab for creating an account, and the arrow moves on to the one for
  // restoring.
  await choose('[data-tab=create]', 'ArrowRight');
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), choose('#restore-file', 'Space')]);
  await chooser.setFiles(keys);
  await chloe.tabTo('#restore-password');
  await page.keyboard.type(PASSWORD);
  await page.keyboard.press('Enter');
  // The same id proves that the file saved by keyboard holds the whole account.
  expect(await chloe.online()).toBe(id);
  expect(chloe.complaints.filter(text => !EXPECTED.test(text))).toEqual([]);
});
