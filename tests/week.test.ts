/*
 * Follows a deadline and a lesson from Ana's group to Bo's phone: into the reminders his device is
 * asked to set, into the week he opens, and out again when he logs out. In between, thousands of
 * later messages are written straight into his database, so that both announcements lie far back
 * in the chat. A `Shell` around his page records the requests for reminders, and the last checks
 * compare which were set and withdrawn, and in what order.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

const MORE = 5000;
const DAY = 86_400_000;

test('an exam announced long ago stands in the week and among the reminders, and none outlives the account', async () => {
  const [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server, PHONE)];
  await ana.signUp('Ana');
  const boId = await bo.signUp('Bo');
  await introduce(ana, bo);
  const groupId = await ana.page.evaluate(id => {
    const { app, ui } = kelvo;
    const group = app.createGroupChat({ name: 'Classe', memberIds: [id] }).id;
    void ui!.openChat(group);
    return group;
  }, boId);

  const { page } = ana;
  await page.click('#btn-chat-info');
  await page.click('text=Tous les outils…');
  await page.locator('.sheet-item').getByText('Échéance', { exact: true }).click();
  await page.click('text=Créer l’échéance');
  // The empty form is sent first: it has to object and stay open, since the next lines fill in the
  // same one.
  await page.getByText('Intitulé et date valides requis').waitFor();
  await page.getByLabel('Intitulé').fill('Contrôle d’analyse');
  const day = new Date(Date.now() + 5 * DAY);
  const pad = (value: number) => String(value).padStart(2, '0');
  // Put together from local parts, because `toISOString` would give the day in UTC, which can be
  // another one around midnight.
  await page.fill('.modal [type=date]', `${day.getFullYear()}-${pad(day.getMonth() + 1)}-${pad(day.getDate())}`);
  await page.fill('.modal [type=time]', '15:00');
  await page.click('text=Créer l’échéance');
  await page.locator('#messages .echeance', { hasText: 'Contrôle d’analyse' }).waitFor();
  // `getDay` counts from Sunday as 0. Counted from Monday as 0, the result is the day before the
  // exam: a Wednesday, 3, gives 8 % 7 = 1, a Tuesday.
  const lesson = { jour: (day.getDay() + 5) % 7, debut: '08:00', fin: '09:00', matiere: 'Droit', lieu: 'B2' };
  await page.evaluate(([id, entree]) => kelvo.app.envoyerPlanning(id, { titre: 'Semestre', entrees: [entree] }), [
    groupId,
    lesson,
  ] as const);

  // Bo must have the timetable before the others are written: their times start at the present
  // moment, which puts them after it.
  await bo.page.waitForFunction(id => globalThis.kelvo.app.messagesOf(id).some(({ kind }) => kind === 'planning'), groupId);
  await bo.page.evaluate(
    async ([chatId, senderId, count]) => {
      const request = indexedDB.open('kelvo');
      await new Promise(resolve => request.addEventListener('success', resolve));
      const writing = request.result.transaction('messages', 'readwrite');
      for (let n = 0; n < count; n++) {
        const text = { id: `m_more${n}`, chatId, senderId, ts: Date.now() + n, kind: 'text', text: `Et ${n}`, state: 'read' };
        writing.objectStore('messages').put(text);
      }
      // All 5000 go into one transaction, and `complete` comes when the last of them is stored.
      await new Promise(resolve => writing.addEventListener('complete', resolve));
      // A connection left open would hold up a later upgrade or deletion of the database.
      request.result.close();
    },
    [groupId, await ana.online(), MORE] as const,
  );

  const ok = () => ({ ok: true });
  const shell = await Shell.around(bo.page, { planifierRappel: ok, annulerRappel: ok });
  await bo.online();
  await expect.poll(() => shell.asked('planifierRappel').length).toBeGreaterThan(1);
  // `\s` also covers the no-break spaces that French sets before a colon. A reminder that is set
  // again under the same title replaces the earlier one here.
  const alarms = new Map(shell.asked('planifierRappel').map(alarm => [alarm.titre.replace(/\s/g, ' '), alarm]));
  expect([...alarms.keys()]).toEqual(['Échéance : Contrôle d’analyse', 'Cours : Droit']);
  const exam = alarms.get('Échéance : Contrôle d’analyse')!;
  // The reminder comes an hour ahead: 15:00 gives 14:00. As strings the dates agree to the second,
  // and `new Date(day)` keeps `setHours` from changing `day`.
  expect([new Date(exam.quand).toString(), exam.chatId]).toEqual([
    new Date(new Date(day).setHours(14, 0, 0, 0)).toString(),
    groupId,
  ]);

  await bo.page.evaluate(() => kelvo.ui!.setNav('discover'));
  await bo.page.tap('text=Échéances et rappels');
  const week = bo.page.getByRole('dialog', { name: 'Ma semaine' });
  await week.getByRole('button', { name: 'Droit' }).waitFor();
  expect(await week.getByRole('button', { name: 'Droit' }).textContent()).toBe('08:00–09:00DroitCours · Classe · B2');
  await week.getByRole('button', { name: 'Échéance', exact: true }).tap();
  expect(await week.locator('.agenda__event').count()).toBe(1);
  await week.getByRole('button', { name: 'Contrôle d’analyse' }).tap();
  // Choosing the entry closes the week and leads to its message, although 5000 newer ones lie on
  // top.
  await week.waitFor({ state: 'detached' });
  await bo.page.locator('#messages .echeance', { hasText: 'Contrôle d’analyse' }).waitFor();

  // `void` keeps `evaluate` from waiting for the logout, whose dialog is only answered on the next
  // line.
  await bo.page.evaluate(() => void kelvo.ui!.logout());
  await bo.page.locator('.modal .btn--danger').tap();
  await bo.page.waitForSelector('#onboarding:not(.hidden)');
  const withdrawn = new Set(shell.asked('annulerRappel').map(({ id }) => id));
  expect(withdrawn).toEqual(new Set(shell.asked('planifierRappel').map(({ id }) => id)));
  // The last reminder was set before the first was withdrawn, so none was set anew while the
  // account was going.
  expect(shell.calls.findLastIndex(([name]) => name === 'planifierRappel')).toBeLessThan(
    shell.calls.findIndex(([name]) => name === 'annulerRappel'),
  );
  expect([...ana.complaints, ...bo.complaints]).toEqual([]);
});
