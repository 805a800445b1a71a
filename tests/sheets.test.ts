/*
 * Compares the safety numbers that two friends see on each other's contact sheet, before and after
 * a key change. Dominique's number is read first, as the reference. Camille's record of Dominique
 * is then altered in the page so that the number differs, and accepting the pending key has to
 * bring back both the number and the delivery of messages.
 */
import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

test('two friends compare their numbers; a changed key is accepted on the sheet, and messages go again', async () => {
  const camille = await Visitor.arrive(browser, server);
  const dominique = await Visitor.arrive(browser, server, PHONE);
  await camille.signUp('Camille');
  await dominique.signUp('Dominique');
  await introduce(camille, dominique);
  const [camillesId, dominiquesId] = [await camille.online(), await dominique.online()];

  await dominique.page.evaluate(id => kelvo.ui!.openChatWithContact(id), camillesId);
  await dominique.page.tap('#btn-chat-info');
  const number = await dominique.page.textContent('.sheet-safety__number');
  // Six groups of five digits, with a space between them.
  expect(number).toMatch(/^(\d{5} ){5}\d{5}$/);
  expect(await dominique.flaws()).toEqual([]);

  // To Camille, Dominique's present key is another one than before
  await camille.page.evaluate(async id => {
    const { app } = kelvo;
    const contact = app.contacts.get(id)!;
    const { signPub, ecdhPub, ecdhProof = null } = contact;
    // Holds the real keys as the pending ones. They are read out of the contact before the line
    // below overwrites its key, so accepting the change restores what was there.
    const keyChange = {
      signPub,
      ecdhPub,
      ecdhProof,
      at: Date.now(),
      liaison: 'valide',
      raison: 'identite_changee',
      source: 'contact',
    };
    // Camille's own public key stands in the contact's place: well formed, but not Dominique's.
    await app._putContact(Object.assign(contact, { keyChange, ecdhPub: app.me!.identity.ecdh.public }));
    await kelvo.ui!.openChatWithContact(id);
  }, dominiquesId);
  const write = async (text: string) => {
    await camille.page.fill('#composer-input', text);
    await camille.page.press('#composer-input', 'Enter');
  };
  await write('Perdu');
  await camille.page.waitForSelector('#messages >> text=Perdu');
  await camille.page.click('#btn-chat-info');
  expect(await camille.page.textContent('.sheet-safety__number')).not.toBe(number);
  await camille.page.click('text=Accepter la nouvelle clé');
  // The change must be settled before the next message is written, or it could still go out under
  // the wrong key.
  await camille.page.waitForFunction(id => !kelvo.app.contacts.get(id)!.keyChange, dominiquesId);
  await write('Retrouvé');
  await eventually(async () => expect(await dominique.page.textContent('#messages')).toContain('Retrouvé'));
  await camille.page.click('#btn-chat-info');
  // The same number as on Dominique's sheet at the start, so both sides agree again.
  expect(await camille.page.textContent('.sheet-safety__number')).toBe(number);
  expect(camille.complaints).toEqual([]);
});
