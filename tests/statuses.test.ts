/*
 * Follows a status from its publication to its end on three people's pages: once it runs out by
 * itself, and once its author withdraws it. The visitors, the group and the direct conversation
 * are prepared once and shared by both tests, and the complaints of all three are checked at the
 * very end. Driven clocks let hours pass in a moment, separately for each page. Besides the
 * screens, one check searches the stored data, where nothing of the text may remain.
 */
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

const HOUR = 3_600_000;

/**
 * Undefined until beforeAll has filled them, hence the exclamation marks wherever they are used.
 */
let [ana, bo, cleo]: Visitor[] = [];
let [groupId, dmId] = ['', ''];

const openChat = async ({ page }: Visitor, id: string) => {
  // The chats are created on Ana's page and reach the others later, so opening one at once could
  // find nothing.
  await page.waitForFunction(id => kelvo.app.chats.has(id), id);
  await page.evaluate(id => kelvo.ui!.openChat(id), id);
};
const banner = ({ page }: Visitor) => page.locator('.statut-bandeau');
/**
 * Counts within the open conversation alone. Text elsewhere on the page does not matter here.
 */
const said = ({ page }: Visitor, text: string) => page.locator('#chat').getByText(text).count();

/** Ana has a group with Bo and Cléo, and speaks with Bo alone. The clocks of all three can be driven. */
beforeAll(async () => {
  // Only Ana gets the phone's options, which is why her way to the statuses leads through the tab
  // bar.
  [ana, bo, cleo] = await Promise.all([PHONE, {}, {}].map(options => Visitor.arrive(browser, server, options)));
  // Done before the sign-up, so that timers the app sets from then on obey the driven clock.
  await Promise.all([ana, bo, cleo].map(visitor => visitor!.page.clock.install()));
  await Promise.all([ana!.signUp('Ana'), bo!.signUp('Bo'), cleo!.signUp('Cléo')]);
  await Promise.all([introduce(ana!, bo!), introduce(ana!, cleo!)]);
  // The order carries meaning: ids[0] is Bo, with whom Ana also gets a direct conversation.
  const ids = [await bo!.online(), await cleo!.online()];
  [groupId, dmId] = await ana!.page.evaluate(async ids => {
    const { app } = kelvo;
    const chats = [app.createGroupChat({ name: 'Classe', memberIds: ids }).id, app._ensureDmChat(ids[0]!).id];
    for (const id of chats) await app.sendText(id, 'Bonjour');
    return chats as [string, string];
  }, ids);
});

test('a status for several conversations is seen by everybody, and leaves every screen and device at its end', async () => {
  // The two look at different conversations, so the status has to arrive through both of those it
  // is published to.
  await Promise.all([openChat(bo!, dmId), openChat(cleo!, groupId)]);
  const { page } = ana!;
  await page.click('.tabbar [data-nav=discover]');
  await page.click('text=Mes statuts');
  // The text is typed with the keyboard and goes wherever the focus is, so the field must have it
  // first.
  await page.waitForSelector('.modal textarea:focus');
  await page.keyboard.type('Salle 12');
  await page.getByRole('button', { name: '1 heure' }).click();
  await page.getByRole('checkbox', { name: 'Classe' }).check();
  // Without exact, the name would match any label that contains these letters, in either case.
  await page.getByRole('checkbox', { name: 'Bo', exact: true }).check();
  await page.click('text=Publier aux conversations choisies');
  await page.getByText('Statut publié dans 2 conversation(s)').waitFor();
  await Promise.all([bo!, cleo!].map(visitor => banner(visitor).getByText('Salle 12').waitFor()));
  // The reply quotes the status. The search of the stored data below would therefore also find the
  // text if the quote had kept it.
  await bo!.page.locator('.msg', { hasText: 'Salle 12' }).click({ button: 'right' });
  await bo!.page.getByText('Répondre', { exact: true }).click();
  await bo!.page.keyboard.type('Vu !');
  await bo!.page.keyboard.press('Enter');
  await bo!.page.locator('.reply-quote', { hasText: 'Statut' }).waitFor();

  // Five seconds past the hour that was chosen, and on Cléo's page alone: the other clocks have
  // not moved with it.
  await cleo!.page.clock.fastForward(HOUR + 5000);
  await eventually(async () => expect([await banner(cleo!).count(), await said(cleo!, 'Salle 12')]).toEqual([0, 0]));
  // Bo looks elsewhere: his device forgets it with the next sweep, ten minutes later at most
  await bo!.page.clock.fastForward(HOUR + 600_000);
  // Reads every store of every database on the page and looks for the text in all of it, so the
  // test need not know where the app keeps messages.
  const isForgotten = async ({ page }: Visitor) =>
    page.evaluate(async () => {
      const records: unknown[] = [];
      for (const { name } of await indexedDB.databases()) {
        const db = await new Promise<IDBDatabase>((resolve, reject) => {
          const request = indexedDB.open(name!);
          request.onsuccess = () => resolve(request.result);
          request.onerror = reject;
        });
        for (const store of db.objectStoreNames) {
          const request = db.transaction(store).objectStore(store).getAll();
          records.push(await new Promise(resolve => (request.onsuccess = () => resolve(request.result))));
        }
        // An open connection could hold up a later upgrade or deletion of the database, so it is
        // closed after reading.
        db.close();
      }
      return !JSON.stringify(records).includes('Salle 12');
    });
  // Polled, because moving the clock only sets the sweep off, and its work in the database
  // finishes later.
  await eventually(async () => expect([await said(bo!, 'Salle 12'), await isForgotten(bo!)]).toEqual([0, true]));
});

test('a withdrawn status is gone on the others’ screens at once', async () => {
  await Promise.all([openChat(ana!, groupId), openChat(cleo!, groupId)]);
  // The status would last 24 hours and no clock is moved here, so its disappearance can only come
  // from the withdrawal.
  await ana!.page.evaluate(
    id =>
      kelvo.app.envoyerStatut(id, { texte: 'Salle 14', couleur: 'rose', duree: 86_400_000, expiresAt: Date.now() + 86_400_000 }),
    groupId,
  );
  await banner(cleo!).getByText('Salle 14').waitFor();
  await banner(ana!).click();
  await ana!.page.getByRole('button', { name: 'Retirer mon statut' }).first().click();
  await ana!.page.getByText('Statut retiré').waitFor();
  await eventually(async () => expect([await banner(cleo!).count(), await said(cleo!, 'Salle 14')]).toEqual([0, 0]));
  await ana!.page.keyboard.press('Escape');
  expect([...ana!.complaints, ...bo!.complaints, ...cleo!.complaints]).toEqual([]);
});
