/*
 * Exports a conversation inside the simulated Android shell and checks how the file is handed
 * over. The app announces the file, passes its content in base64 and closes it, and a toast
 * reports the outcome. The same export is then repeated with a shell that refuses the content.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

test('in the Android shell an exported conversation goes to an application of the phone', async () => {
  const [ana, bo] = [await Visitor.arrive(browser, server, PHONE), await Visitor.arrive(browser, server)];
  const { page } = ana;
  await ana.signUp('Ana');
  const boId = await bo.signUp('Bo');
  await introduce(ana, bo);
  await page.evaluate(id => kelvo.app.sendText(kelvo.app._ensureDmChat(id).id, 'À huit heures'), boId);
  const shell = await Shell.around(page, {
    ouvrirFichierDebut: () => ({ token: 'T' }),
    ouvrirFichierBloc: () => ({ ok: true }),
    ouvrirFichierFin: () => ({}),
  });
  await ana.online();
  // Exports from the menu of the conversation's row and returns once the expected toast is there.
  const exportFrom = async (toast: string) => {
    await page.locator('.row', { hasText: 'Bo' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Exporter la conversation' }).tap();
    await page.locator('.toast', { hasText: toast }).waitFor();
  };
  await exportFrom('1 message(s) exporté(s) — choisissez où envoyer le fichier');
  // This small file fits into one block; the order matters as much as the number.
  expect(shell.calls.map(([operation]) => operation)).toEqual(['ouvrirFichierDebut', 'ouvrirFichierBloc', 'ouvrirFichierFin']);
  const [{ nom, mime, taille }] = shell.asked('ouvrirFichierDebut');
  expect([nom, mime]).toEqual([expect.stringMatching(/^kelvo-Bo-.*\.html$/), 'text/html']);
  const html = Buffer.from(shell.asked('ouvrirFichierBloc')[0].donnees, 'base64');
  // The announced size counts the bytes of the decoded file, not its characters: "À" alone takes
  // two in UTF-8.
  expect([html.length, html.includes('<p>À huit heures</p>')]).toEqual([taille, true]);

  // A block that isn't accepted must end in the failure toast, although the file was opened
  // without trouble.
  shell.answers.ouvrirFichierBloc = () => ({ ok: false });
  await exportFrom('Export impossible');
});
