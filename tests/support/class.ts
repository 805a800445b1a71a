/*
 * Prepares a group for whichever test file imports it: three pages sign up, and the fourth becomes
 * a second device by restoring the first one's backup. The exported variables are filled in
 * `beforeAll`, so they can be read inside tests but not while a module loads.
 */
import { beforeAll } from 'vitest';
import type {} from '../../src/app.ts';
import { browser, server } from './stage.ts';
import { introduce, PHONE, Visitor } from './visitor.ts';

const PASSWORD = 'trois petits mots';

/** For journeys of a group: Ana has a phone and a laptop, and a group with Bo and Cleo, which is open on all four devices. */
export let phone: Visitor;
export let laptop: Visitor;
export let bo: Visitor;
export let cleo: Visitor;
export let groupId: string;

export async function openGroup({ page }: Visitor): Promise<void> {
  await page.waitForFunction(id => globalThis.kelvo?.app.chats.has(id), groupId);
  await page.evaluate(id => kelvo.ui!.openChat(id), groupId);
}

beforeAll(async () => {
  const devices = [PHONE, {}, {}, {}].map(options => Visitor.arrive(browser, server, options));
  // `Promise.all` keeps the order of its input, so the visitor that arrived with `PHONE` is
  // `phone`.
  [phone, laptop, bo, cleo] = (await Promise.all(devices)) as [Visitor, Visitor, Visitor, Visitor];
  await Promise.all([phone.signUp('Ana'), bo.signUp('Bo'), cleo.signUp('Cleo')]);
  await Promise.all([introduce(phone, bo), introduce(phone, cleo)]);
  // Turned into text within the page, ready to serve as the content of the file uploaded below.
  const backup = await phone.page.evaluate(async password => JSON.stringify(await kelvo.app.exportBackup(password)), PASSWORD);
  const { page } = laptop;
  await page.click('[data-tab=restore]');
  await page.setInputFiles('#restore-file', { name: 'a.kelvo.json', mimeType: 'application/json', buffer: Buffer.from(backup) });
  await page.fill('#restore-password', PASSWORD);
  await page.click('#form-restore [type=submit]');
  // The laptop is connected before the group is made.
  await laptop.online();

  const ids = [await bo.online(), await cleo.online()];
  groupId = await phone.page.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Classe', memberIds }).id, ids);
  await phone.page.evaluate(id => kelvo.app.sendText(id, 'Bonjour'), groupId);
  // Each device waits until the group has reached it, so tests start with the conversation open
  // everywhere.
  await Promise.all([phone, laptop, bo, cleo].map(openGroup));
});
