import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const PARIS = { timezoneId: 'Europe/Paris' };
const MONDAY = Date.parse('2026-11-16T09:00+01:00');

test('the week of a class of five, one clock an hour ahead, one phone offline for a day: everybody reads the same', async () => {
  const names = ['Ana', 'Bo', 'Cleo', 'Dan', 'Eve'];
  const people = await Promise.all(
    names.map(name => Visitor.arrive(browser, server, { ...PARIS, ...(name === 'Bo' ? PHONE : {}) })),
  );
  const [ana, bo, cleo, dan, eve] = people as [Visitor, Visitor, Visitor, Visitor, Visitor];
  await Promise.all(
    people.map(async ({ page }, at) => {
      await page.clock.install({ time: MONDAY + (at ? 0 : HOUR) }); // the teacher's is ahead
      await page.reload();
    }),
  );
  const ids = await Promise.all(people.map((visitor, at) => visitor.signUp(names[at]!)));
  for (const pupil of people.slice(1)) await introduce(ana, pupil);
  const group = await ana.page.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Classe', memberIds }).id, ids.slice(1));
  await ana.page.evaluate(id => kelvo.app.sendText(id, 'Bonjour'), group);
  const held = new Map<string, string>();
  await bo.page.waitForFunction(id => globalThis.kelvo?.app.chats.has(id), group);
  await Shell.around(bo.page, {
    planifierRappel: ({ id, titre }) => ({ ok: !!held.set(id, titre.replace(/\s/g, ' ')) }),
    annulerRappel: ({ id }) => ({ ok: held.delete(id) }),
  });
  await bo.online();
  const openGroup = async ({ page }: Visitor) => {
    await page.waitForFunction(id => globalThis.kelvo?.app.chats.has(id), group);
    await page.evaluate(id => kelvo.ui!.openChat(id), group);
  };
  await Promise.all(people.map(openGroup));

  // Monday
  const made = await ana.page.evaluate(
    async ([id, hour]) => {
      const { app } = kelvo;
      const now = Date.now();
      const poll = { options: ['Un', 'Deux'] as never, multiple: false, anonyme: false };
      const day = 24 * hour;
      const deadline = (titre: string) => app.sendEcheance(id, { titre, quand: now + 4 * day, details: '', rappel: true });
      await app.sendSondage(id, { ...poll, question: 'Quel chapitre ?' } as never);
      await app.sendSondage(id, { ...poll, question: 'Trop vite ?', anonyme: true } as never);
      await app.envoyerReunion(id, { titre: 'Conseil', ordreDuJour: ['Notes'], quand: now + 2 * day, dureeMin: 60 });
      const tache = {
        titre: 'Affiche',
        details: '',
        assigneA: null,
        echeance: now + 3 * day,
        priorite: 'normale',
        etat: 'a-faire',
      };
      await app.envoyerTache(id, { ...tache, reunionId: null } as never);
      await app.envoyerDevoir(id, { titre: 'Récit', consigne: '', echeance: now + 3 * day });
      await deadline('Examen');
      return (await deadline('Examen (erreur)')).id;
    },
    [group, HOUR] as const,
  );
  const card = ({ page }: Visitor, title: string) => page.locator('#messages .card', { hasText: title });
  const press = (visitor: Visitor, title: string, name: string) =>
    card(visitor, title).locator('button', { hasText: name }).first().click();
  await Promise.all(people.map(visitor => card(visitor, 'Examen (erreur)').waitFor()));
  await expect
    .poll(() => [...held.values()].sort())
    .toEqual(['Devoir : Récit', 'Réunion : Conseil', 'Tâche : Affiche', 'Échéance : Examen', 'Échéance : Examen (erreur)']);
  for (const visitor of [bo, cleo, dan]) await press(visitor, 'Quel chapitre', 'Un');
  for (const visitor of [bo, cleo, ana]) await press(visitor, 'Trop vite', 'Deux');
  await press(cleo, 'Conseil', 'Je suis présent');

  // Tuesday: Bo's phone has no network, and he goes on
  await bo.page.context().setOffline(true);
  await press(bo, 'Quel chapitre', 'Deux');
  await press(bo, 'Trop vite', 'Un');
  await press(bo, 'Conseil', 'En retard');
  for (const { page } of people) await page.clock.fastForward(DAY);
  await press(eve, 'Quel chapitre', 'Deux');
  await press(eve, 'Trop vite', 'Un');
  await press(dan, 'Conseil', 'Absent');
  await press(eve, 'Affiche', 'À faire');
  await cleo.page.evaluate(
    async ([id, bytes]) => {
      const { app } = kelvo;
      const { id: devoir } = app.messagesOf(id).find(({ kind }) => kind === 'devoir')!;
      await app.envoyerDevoirRendu(id, devoir, new Blob([bytes]), { name: 'recit.txt' });
    },
    [group, randomBytes(90).toString('hex')] as const,
  );
  await ana.page.evaluate(([id, wrong]) => kelvo.app.deleteMessage(id, wrong, true), [group, made] as const);
  await card(eve, 'Examen (erreur)').waitFor({ state: 'detached' });

  // A lively group, on Dan's device: it loads the newest 400 messages alone
  await dan.page.evaluate(
    async ([chatId, senderId]) => {
      const request = indexedDB.open('kelvo');
      await new Promise(resolve => request.addEventListener('success', resolve));
      const writing = request.result.transaction('messages', 'readwrite');
      const first = kelvo.app.messagesOf(chatId).find(({ kind }) => kind === 'sondage')!.ts;
      for (let n = 0; n < 420; n++) {
        const text = { id: `m_more${n}`, chatId, senderId, ts: first - 420 + n, kind: 'text', text: `Et ${n}`, state: 'read' };
        writing.objectStore('messages').put(text);
      }
      await new Promise(resolve => writing.addEventListener('complete', resolve));
      request.result.close();
    },
    [group, ids[2]!] as const,
  );
  await dan.page.reload();
  await dan.online();
  await openGroup(dan);

  // Wednesday
  await bo.page.context().setOffline(false);
  await bo.online();
  const reads = async (visitor: Visitor) => ({
    polls: await visitor.page.locator('#messages .sondage .card-choice__count').allTextContents(),
    meeting: await card(visitor, 'Conseil').textContent(),
    task: await visitor.page.locator('#messages .tache').textContent(),
    homework: await visitor.page.locator('#messages .devoir .card-foot small').textContent(),
    deadlines: await visitor.page.locator('#messages .echeance').allTextContents(),
  });
  await eventually(async () => {
    const [first, ...others] = await Promise.all(people.map(reads));
    expect(first).toMatchObject({
      polls: ['2 · 50%', '2 · 50%', '2 · 50%', '2 · 50%'],
      meeting: expect.stringMatching(/Présents · 1.*En retard · 1.*Absents · 1/),
      task: expect.stringContaining('En cours'),
      homework: '1 rendu(s)',
    });
    expect(others).toEqual(Array(4).fill(first));
  });
  await expect
    .poll(() => [...held.values()].sort())
    .toEqual(['Devoir : Récit', 'Réunion : Conseil', 'Tâche : Affiche', 'Échéance : Examen']);
  const week = async ({ page }: Visitor) => {
    await page.evaluate(() => kelvo.ui!.setNav('discover'));
    const back = page.locator('#btn-back');
    if (await back.isVisible()) await back.click();
    await page.locator('.settings-item').getByText('Échéances et rappels', { exact: true }).click();
    await page.locator('.agenda__event').first().waitFor();
    return page.locator('.agenda__event').allTextContents();
  };
  const weeks = await Promise.all(people.map(week));
  expect(weeks.slice(1)).toEqual(Array(4).fill(weeks[0]));
});
