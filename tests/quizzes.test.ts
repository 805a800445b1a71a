/*
 * Drives the group quiz through the screens of four pages and checks that they end on the same
 * results. Each test brings a quiz into the group, has the phone, Bo and Cleo answer it, and lets
 * `agree` poll the pages until the scores and the group's result are there. The laptop answers
 * nothing and must still show the phone's score, which is why four devices count as three members.
 * The visitors are shared, so the second test goes on with the pages as the first one left them.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { bo, cleo, groupId, laptop, openGroup, phone } from './support/class.ts';
import { eventually } from './support/eventually.ts';
import type { Visitor } from './support/visitor.ts';

const tool = async ({ page }: Visitor, name: string) => {
  await page.click('#btn-chat-info');
  await page.click('text=Tous les outils…');
  await page.getByRole('dialog').last().getByText(name, { exact: true }).click();
};
const quiz = ({ page }: Visitor, title: string) => page.locator('.quiz', { hasText: title });
const choose = async (visitor: Visitor, title: string, ...options: string[]) => {
  for (const name of options) await quiz(visitor, title).getByRole('button', { name, exact: true }).click();
};
const send = (visitor: Visitor, title: string) => quiz(visitor, title).getByText('Valider mes réponses').click();
/** What every device shows of a quiz in the end: its score, and what all have in common. */
const agree = (title: string, scores: string[], ...common: string[]) =>
  eventually(async () => {
    // The order of this list is the order of `scores`: phone, laptop, Bo, Cleo.
    for (const [at, visitor] of [phone!, laptop!, bo!, cleo!].entries()) {
      // `\s` matches non-breaking spaces too, so `50 %` with a plain space is found whichever
      // space the page uses.
      const shown = (await quiz(visitor, title).textContent())!.replace(/\s/g, ' ');
      for (const words of [`Votre score : ${scores[at]}`, ...common]) expect(shown).toContain(words);
    }
  });

test('a quiz is answered while others write, one without network, one after a reload: all devices show the same results', async () => {
  const { page } = bo!;
  await tool(bo!, 'Quiz de groupe');
  await page.getByLabel('Titre du quiz').fill('Capitales');
  for (const [at, [question, ...options]] of [
    ['Norvège ?', 'Oslo', 'Bergen'],
    ['Italie ?', 'Milan', 'Rome', 'Turin'],
  ].entries()) {
    // The form already holds a block for the first question.
    if (at) await page.click('text=Ajouter une question');
    const block = page.getByRole('group', { name: `Question ${at + 1}` });
    await block.getByLabel('Énoncé de la question').fill(question!);
    if (options.length > 2) await block.getByRole('button', { name: 'Réponse 3' }).click();
    for (const [n, option] of options.entries()) await block.getByRole('textbox', { name: `Réponse ${n + 1}` }).fill(option);
    // The index of the question doubles as that of its right answer: Oslo is at 0 in the first,
    // Rome at 1 in the second.
    await block.getByLabel('Bonne réponse').nth(at).check();
  }
  await page.click('text=Créer le quiz');

  await choose(phone!, 'Capitales', 'Oslo');
  await cleo!.page.context().setOffline(true);
  await choose(cleo!, 'Capitales', 'Bergen', 'Milan');
  await send(cleo!, 'Capitales');
  await page.evaluate(id => kelvo.app.sendText(id, 'Alors ?'), groupId);
  // The phone has chosen one answer of two when this message comes in. Waiting for it puts the
  // second choice after the change in the chat, so the first choice has to survive that.
  await phone!.page.getByText('Alors').last().waitFor();
  await choose(phone!, 'Capitales', 'Rome');
  await send(phone!, 'Capitales');
  await page.reload();
  await bo!.online();
  await openGroup(bo!);
  await choose(bo!, 'Capitales', 'Oslo', 'Turin');
  await send(bo!, 'Capitales');
  await cleo!.page.context().setOffline(false);
  // The phone has 2 right, Bo 1 (Oslo, but Turin) and Cleo 0: 3 of 6 answers make 50 %.
  await agree('Capitales', ['2 / 2', '2 / 2', '1 / 2', '0 / 2'], '3 membre(s) ont répondu', 'Réussite du groupe : 50 %');
});

test('cards that came in a pack are shared again, and become a quiz for everybody', async () => {
  const fiches = ['Oslo', 'Rome', 'Paris'].map(reponse => ({ question: `Où est ${reponse} ?`, reponse }));
  await bo!.page.evaluate(([id, fiches]) => kelvo.app.envoyerPaquetFiches(id, { titre: 'Villes', fiches }), [
    groupId,
    fiches,
  ] as const);
  await cleo!.page.getByText('Importer les fiches').click();
  await cleo!.page.getByRole('button', { name: 'Importé' }).waitFor();

  await tool(cleo!, 'Partager des fiches');
  await cleo!.page.getByLabel('Titre du paquet').fill('Encore des villes');
  await cleo!.page.getByLabel('Où est Rome ?').uncheck();
  await cleo!.page.click('text=Envoyer le paquet');
  const pack = laptop!.page.locator('.paquet', { hasText: 'Encore des villes' });
  await pack.getByText('2 fiche(s)').waitFor();
  await pack.getByText('Générer un quiz').click();
  for (const visitor of [phone!, bo!, cleo!]) {
    for (const name of ['Oslo', 'Paris']) {
      // Looking inside one question keeps a name that is offered under both from matching two
      // buttons.
      const question = quiz(visitor, 'Encore des villes').locator('.quiz__question', { hasText: `Où est ${name} ?` });
      await question.getByRole('button', { name, exact: true }).click();
    }
    await send(visitor, 'Encore des villes');
  }
  await agree('Encore des villes', Array(4).fill('2 / 2'), '3 membre(s) ont répondu', 'Réussite du groupe : 100 %');
  expect([phone!, laptop!, bo!].flatMap(({ complaints }) => complaints)).toEqual([]);
});
