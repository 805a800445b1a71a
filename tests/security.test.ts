/*
 * Drives the dialogs of the settings that guard an account: passkeys, the vault with its recovery
 * code, the list of devices and the restoring of a key file. Each test brings its own visitors, so
 * none depends on what another left behind. The helpers open a dialog by its settings row and
 * press buttons in the overlay on top. Failures are staged at the network or at the virtual
 * authenticator, and the tests then check both what the dialog says and what really holds
 * afterwards.
 */
import type { Page, Route } from 'playwright';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { addAuthenticator } from './support/authenticator.ts';
import { browser, server } from './support/stage.ts';
import { Visitor } from './support/visitor.ts';

const PASSWORD = 'trois petits mots';

/** Opens a dialog from its row in the settings. */
async function open(page: Page, row: string): Promise<void> {
  await page.click('[data-nav=settings]:visible');
  await page.click(`[data-key="settings.${row}"]`);
  await page.waitForSelector('.modal');
}

/**
 * Dialogs can lie on top of each other, so the press goes to the last overlay. The quotes ask
 * Playwright for the exact label, so a longer label that contains it doesn't match.
 */
const press = (page: Page, label: string) => page.click(`.modal-overlay:last-child .btn >> text="${label}"`);

test('a passkey is added, enrolled once and removed', async () => {
  const ana = await Visitor.arrive(browser, server);
  const { page } = ana;
  const { cdp, authenticatorId } = await addAuthenticator(page);
  await ana.signUp('Ana');
  const add = async (label: string) => {
    await press(page, 'Ajouter une passkey');
    await page.fill('.modal-overlay:last-child input', label);
    await page.keyboard.press('Enter');
  };
  await open(page, 'passkey');
  await page.waitForSelector('text=Aucune passkey');
  // The spaces around the label must be gone in the list: the row is matched from its very start
  // with "Téléphone".
  await add(' Téléphone ');
  await page.waitForSelector('text=Passkey ajoutée — elle ramène vos clés');
  expect(await page.innerText('.modal .settings-item')).toMatch(/^Téléphone\n.* · ramène les clés/);
  expect(await ana.flaws()).toEqual([]);
  // The authenticator still holds the first passkey, so a second enrolment has to be turned down
  // under whatever label.
  await add('Encore');
  await page.waitForSelector('text=Cette passkey est déjà enregistrée');
  // Removal takes two presses of the same label, the second confirming the first.
  await press(page, 'Retirer');
  await press(page, 'Retirer');
  await page.waitForSelector('text=Passkey retirée.');
  // The earlier passkey is removed by now, so this attempt fails for want of user verification and
  // not as a duplicate. The list must still be empty afterwards.
  await cdp.send('WebAuthn.setUserVerified', { authenticatorId, isUserVerified: false });
  await add('Sans doigt');
  await page.waitForSelector('text=Opération annulée');
  await page.waitForSelector('text=Aucune passkey');
});

test('the vault’s code changes only when asked, also for somebody who was offline when the dialog opened', async () => {
  const ana = await Visitor.arrive(browser, server);
  const { page } = ana;
  await ana.signUp('Ana');
  const deposit = async (label: string) => {
    await page.fill('.modal input', PASSWORD);
    await press(page, label);
  };
  await open(page, 'vault');
  await page.waitForSelector('text=Aucun coffre déposé');
  await deposit('Enregistrer le coffre');
  const code = await page.innerText('.code-box:visible .code-box__text');
  // Five groups of five characters joined by hyphens, 29 characters in all.
  expect(code).toMatch(/^(\w{5}-){4}\w{5}$/);
  await page.waitForSelector('text=Dernier dépôt');
  expect(await ana.flaws()).toEqual([]);
  await page.keyboard.press('Escape');

  // Tells whether a code opens the vault as it stands now. A rejection counts as false, so a wrong
  // code and a deleted vault look the same to the checks below.
  const opens = (code: string) =>
    page.evaluate(
      code =>
        kelvo.app.openVault(code).then(
          ({ blob }) => !!blob,
          () => false,
        ),
      code,
    );
  // With this request cut off the dialog can't learn whether a vault exists. It must say so
  // instead of claiming that there is none, for a deposit made on that belief would replace the
  // code.
  await page.route('**/api/me', route => route.abort());
  await open(page, 'vault');
  await page.waitForSelector('text=Opération impossible : serveur injoignable');
  expect(await page.isVisible('text=Aucun coffre déposé')).toBe(false);
  await page.unroute('**/api/me');
  // Same button as for the first deposit, but now a vault exists: the code noted down at the start
  // must go on opening it.
  await deposit('Enregistrer le coffre');
  await page.waitForSelector('text=le code de récupération ne change pas');
  expect(await opens(code)).toBe(true);

  // Only the answer gets lost, on the line or at a proxy: the code on the paper opens nothing any more
  let paper = code;
  for (const lose of [(route: Route) => route.abort(), (route: Route) => route.fulfill({ status: 504 })]) {
    await page.route('**/api/vault', async route => {
      // The request is carried to the server in full before its answer is dropped, so the vault
      // has changed there while the page sees only a failure.
      await route.fetch();
      await lose(route);
    });
    await deposit('Nouveau code');
    await page.waitForSelector('text=gardez l’ancien');
    const unsure = await page.innerText('.code-box:visible .code-box__text');
    // The dialog tells the user to keep the old code and shows the new one too, since it can't
    // know which one holds. In the first round "paper" is the original code, in the second the one
    // shown in the first round; each time only the newest opens.
    expect([await opens(paper), await opens(unsure)]).toEqual([false, true]);
    // Left in place, the route would also swallow the answers to the deposits after the loop.
    await page.unroute('**/api/vault');
    paper = unsure;
    await page.keyboard.press('Escape');
    await open(page, 'vault');
  }

  // Closed before the answer is there: the new code is shown all the same
  await deposit('Nouveau code');
  await page.keyboard.press('Escape');
  await page.waitForSelector('.code-box:visible');
  const renewed = await page.innerText('.code-box:visible .code-box__text');
  expect([renewed === code, await opens(code), await opens(renewed)]).toEqual([false, false, true]);
  await page.keyboard.press('Escape');

  await open(page, 'vault');
  await press(page, 'Supprimer le coffre');
  await press(page, 'Supprimer le coffre');
  await page.waitForSelector('text=Coffre supprimé');
  expect(await opens(renewed)).toBe(false);
});

test('a device is removed from another one, and a key file restored beside a living account brings lost contacts', async () => {
  const laptop = await Visitor.arrive(browser, server);
  const { page } = laptop;
  const id = await laptop.signUp('Ana');
  // Put straight into the app, so that the key file exported next contains a contact that can be
  // lost later on. Only the fields needed here are given, hence the cast.
  await page.evaluate(() => kelvo.app._putContact({ id: 'kl-AAAA-2222', name: 'Zoé', added: true } as never));

  await open(page, 'exportKeys');
  await page.fill('.modal input', PASSWORD);
  // The wait for the download starts together with the click; begun afterwards, it could miss the
  // event.
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('.modal .btn--primary')]);
  const keys = await download.path();

  const phone = await Visitor.arrive(browser, server);
  await phone.page.click('[data-tab=restore]');
  await phone.page.setInputFiles('#restore-file', keys);
  await phone.page.fill('#restore-password', PASSWORD);
  await phone.page.click('#form-restore [type=submit]');
  // A restored key file gives the same account on a second device, not a new one.
  expect(await phone.online()).toBe(id);

  await open(page, 'devices');
  // Waits for the second row, so that the list is complete before it is examined.
  await page.waitForSelector('.modal .settings-item >> nth=1');
  // The device in use is the one row without a button. The locator is strict, so the check also
  // fails if two rows lack one.
  expect(await page.locator('.modal .settings-item:not(:has(button))').innerText()).toContain('cet appareil');
  expect(await laptop.flaws()).toEqual([]);
  await press(page, 'Retirer');
  await press(page, 'Retirer');
  await page.waitForSelector('text=Appareil retiré et déconnecté');
  expect(await page.locator('.modal .settings-item').count()).toBe(1);
  // The phone learns of its removal while its page stays open, without a reload.
  await phone.page.waitForSelector('.sanction:has-text("retiré celui-ci")');
  await phone.page.keyboard.press('Escape');
  await open(phone.page, 'devices');
  // The removed phone can still open its settings, but its linking dialog sends it to sign out
  // first.
  await press(phone.page, 'Lier un appareil');
  await phone.page.waitForSelector('.pairing__line:has-text("déconnectez-vous dans les réglages")');
  await page.keyboard.press('Escape');

  // Takes the contact out of the app's collection, so that the restore below has exactly one to
  // bring back.
  await page.evaluate(async () => {
    kelvo.app.contacts.delete('kl-AAAA-2222');
  });
  await open(page, 'importHistory');
  await press(page, 'Restaurer');
  await page.waitForSelector('text=Choisissez une archive.');
  expect(await laptop.flaws()).toEqual([]);
  // Valid JSON of the right type, yet not an archive: the refusal must come from the content.
  await page.setInputFiles('.modal input[type=file]', {
    name: 'a.json',
    mimeType: 'application/json',
    buffer: Buffer.from('{}'),
  });
  await press(page, 'Restaurer');
  await page.waitForSelector('text=Ce fichier n’est pas une archive Kelvo.');
  // The dialog stays open after both refusals, and the history import takes a key file as well.
  // That file brings no messages, so the count names the one lost contact alone.
  await page.setInputFiles('.modal input[type=file]', keys);
  await page.fill('.modal input[type=password]', PASSWORD);
  await press(page, 'Restaurer');
  await page.waitForSelector('text=Restauré : 0 message(s), 0 conversation(s), 1 contact(s), 0 fichier(s).');
  await page.waitForSelector('.modal', { state: 'detached' });
});
