/*
 * Checks the tools of a group, which are polls, dates, meetings and tasks, on four devices: a
 * phone and a laptop of the same person, and one device each for Bo and Cleo. One device acts
 * through the visible interface, then the others are watched until they show the same, since
 * messages take time to spread. The tests run in order in one group and leave their cards there;
 * the last one compares all of them and reads each device's database to see who holds secret
 * ballots.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { bo, cleo, groupId, laptop, openGroup, phone } from './support/class.ts';
import { eventually } from './support/eventually.ts';
import type { Visitor } from './support/visitor.ts';

/** Opens a tool of the group as its menu offers it. */
async function tool(page: Page, name: string): Promise<void> {
  await page.click('#btn-chat-info');
  await page.click('text=Tous les outils…');
  // The match is exact because one name contains another: "Sondage" alone would also find "Sondage
  // de disponibilité".
  await page.getByRole('dialog').getByText(name, { exact: true }).click();
}

async function ask({ page }: Visitor, question: string, options: string[], isAnonymous = false): Promise<void> {
  await tool(page, 'Sondage');
  await page.getByLabel('Question').fill(question);
  for (const [at, option] of options.entries()) {
    // The form starts with two fields, at 0 and 1, which are reached by their labels. For "Un",
    // "Deux", "Trois" only the third needs the button.
    if (at > 1) await page.click('text=Ajouter une option');
    else await page.getByLabel(`Options ${at + 1}`).focus();
    await page.keyboard.type(option); // a new one has the focus
  }
  if (isAnonymous) await page.getByLabel('Sondage anonyme').check();
  await page.click('text=Créer le sondage');
}

/**
 * A function, because the imported visitors can be undefined until they are set up and are thus
 * read at each call. The order, the author's two devices first, is what the lists of expected
 * numbers rely on.
 */
const everybody = () => [phone!, laptop!, bo!, cleo!];
/**
 * A part of the title is enough, but it must fit one card only, since a click on several matches
 * fails. The same goes for the options of a card.
 */
const cardOf = ({ page }: Visitor, title: string) => page.locator('.card', { hasText: title });
const choose = (visitor: Visitor, title: string, option: string) =>
  cardOf(visitor, title).locator('button', { hasText: option }).click();
/** What every device shows of a card's options in the end. */
const agree = (title: string, counts: string[]) =>
  eventually(async () => {
    // Read anew at each attempt: `allTextContents` does not wait and gives an empty list as long
    // as a device has no such card.
    const shown = everybody().map(visitor => cardOf(visitor, title).locator('.card-choice__count').allTextContents());
    expect(await Promise.all(shown)).toEqual(Array(4).fill(counts));
  });

test('a public poll: everybody votes, changes, one without network, and all devices count the same', async () => {
  await ask(bo!, 'Quel chapitre ?', ['Un', 'Deux', 'Trois']);
  await choose(phone!, 'Quel chapitre', 'Un');
  await choose(bo!, 'Quel chapitre', 'Un');
  await agree('Quel chapitre', ['2 · 100%', '0 · 0%', '0 · 0%']);
  await cleo!.page.context().setOffline(true);
  await choose(cleo!, 'Quel chapitre', 'Deux');
  // Cleo's own device counts her vote without network: two for "Un" and hers for "Deux" make 1 of
  // 3, 33%. Waiting for it proves that the vote was cast before the connection returns.
  await cardOf(cleo!, 'Quel chapitre').getByText('1 · 33%').waitFor();
  // The laptop votes for the same person as the phone, so this moves a vote instead of adding one.
  // Bo stays with "Un", the other two have "Deux": 1 and 2 of 3 people, though there are four
  // devices.
  await choose(laptop!, 'Quel chapitre', 'Deux');
  await cleo!.page.context().setOffline(false);
  await agree('Quel chapitre', ['1 · 33%', '2 · 67%', '0 · 0%']);
  await cardOf(bo!, 'Quel chapitre').getByText('Clôturer').click();
  for (const visitor of [phone!, laptop!, cleo!]) await cardOf(visitor, 'Quel chapitre').getByText('Sondage clôturé').waitFor();
});

test('an anonymous poll: two devices of its author publish one result, and nobody else holds a ballot', async () => {
  await ask(phone!, 'Qui vient ?', ['Moi', 'Personne', ''], true); // a row too many is left out
  await choose(phone!, 'Qui vient', 'Moi');
  await choose(bo!, 'Qui vient', 'Moi');
  await choose(cleo!, 'Qui vient', 'Moi');
  await agree('Qui vient', ['3 · 100%', '0 · 0%']);
  await choose(laptop!, 'Qui vient', 'Personne');
  await choose(bo!, 'Qui vient', 'Personne');
  // Ballots leave in the order in which they were cast
  await cleo!.page.context().setOffline(true);
  // Only the last of the two may count. In the right order Cleo ends with "Moi", giving 1 and 2;
  // swapped, it would be 0 and 3. Each choice has to show as pressed before the next is made.
  for (const option of ['Personne', 'Moi']) {
    await choose(cleo!, 'Qui vient', option);
    await cardOf(cleo!, 'Qui vient').locator('button[aria-pressed=true]', { hasText: option }).waitFor();
  }
  await cleo!.page.context().setOffline(false);
  await agree('Qui vient', ['1 · 33%', '2 · 67%']);
  const held = ({ page }: Visitor) =>
    page.evaluate(
      id => Object.values(kelvo.app.chats.get(id)!.ballotsPrives ?? {}).map(ballots => Object.keys(ballots).length),
      groupId,
    );
  // Seven ballots were cast, but a newer one replaces its voter's former one, so three remain for
  // the single secret poll. Both devices of the author hold them, while Bo and Cleo have no entry
  // at all.
  await eventually(async () => expect(await Promise.all(everybody().map(held))).toEqual([[3], [3], [], []]));
  // Closed where it was not asked
  await cardOf(laptop!, 'Qui vient').getByText('Clôturer').click();
  for (const visitor of [phone!, bo!, cleo!]) await cardOf(visitor, 'Qui vient').getByText('Sondage clôturé').waitFor();
  await agree('Qui vient', ['1 · 33%', '2 · 67%']);
});

test('a date: proposed, ticked while others write, saved once, and the same after a reload', async () => {
  await tool(bo!.page, 'Sondage de disponibilité');
  await bo!.page.getByLabel('Titre').fill('Réunion');
  await bo!.page.click('text=Créer le sondage');
  const slot = (visitor: Visitor, n: number) => cardOf(visitor, 'Réunion').locator('.dispo__creneau').nth(n);
  // Ticked but not saved yet. Bo's message then arrives and is drawn, and the tick must survive
  // this, or "Enregistrer" would send an empty answer.
  await slot(phone!, 1).click();
  await bo!.page.evaluate(id => kelvo.app.sendText(id, 'Alors ?'), groupId);
  await phone!.page.getByText('Alors').last().waitFor();
  await cardOf(phone!, 'Réunion').getByText('Enregistrer').click();
  await agree('Réunion', ['0 disponible(s)', '1 disponible(s)']);
  await bo!.page.reload();
  await bo!.online();
  await openGroup(bo!);
  await slot(bo!, 0).click();
  await slot(bo!, 1).click();
  await cardOf(bo!, 'Réunion').getByText('Enregistrer').click();
  await slot(cleo!, 1).click();
  await cardOf(cleo!, 'Réunion').getByText('Enregistrer').click();
  // The first slot has Bo alone, the second has the phone's owner, Bo and Cleo. The form was sent
  // with the slots it offers by itself, two of them.
  await agree('Réunion', ['1 disponible(s)', '3 disponible(s)']);
  expect(await cardOf(laptop!, 'Réunion').locator('button.btn').count()).toBe(0); // answered on the phone
});

const meeting = ({ page }: Visitor) => page.locator('.reunion');
const task = ({ page }: Visitor) => page.locator('.tache');

test('a meeting is called, attended and written down, and its task is done; who comes late reads the same', async () => {
  // Leaving the app keeps Bo from seeing the meeting take place. The address is kept so that he
  // can return later and has to catch up on all of it.
  const away = bo!.page.url();
  await bo!.page.goto('about:blank');
  await tool(phone!.page, 'Réunion');
  await phone!.page.getByLabel('Intitulé').fill('Point hebdo');
  await phone!.page.getByLabel('Ordre du jour').fill('Budget\n\nSalle');
  await phone!.page.click('text=Créer la réunion');
  await meeting(cleo!).getByRole('button', { name: 'Je suis présent' }).click();
  await meeting(cleo!).getByText('Ajouter une décision').click();
  // The tags must come out as plain text. The checks below look for them literally and would fail
  // if they were taken as markup.
  await cleo!.page.getByLabel('Décision', { exact: true }).last().fill('On garde <b>la salle</b>');
  await cleo!.page.keyboard.press('Enter');
  await meeting(laptop!).getByText('Créer une action').click();
  await laptop!.page.getByLabel('Intitulé').fill('Préparer le devis');
  await laptop!.page.click('text=Créer la tâche');

  // Cleo's clock is an hour ahead when she changes the task: the next press counts all the same
  const shiftClock = (by: number) =>
    cleo!.page.evaluate(by => {
      // Each call wraps the clock it finds, so shifts add up: an hour forward and then an hour
      // back gives the real time again.
      const now = Date.now;
      Date.now = () => now() + by;
    }, by);
  await task(cleo!).getByRole('button', { name: 'À faire' }).waitFor();
  await shiftClock(3_600_000);
  await task(cleo!).getByRole('button', { name: 'À faire' }).click();
  await task(cleo!).getByRole('button', { name: 'En cours' }).waitFor();
  await shiftClock(-3_600_000);
  // This press bears a time almost an hour before Cleo's change, yet it follows on it. Going by
  // the later clock time alone would drop it and leave the task at "En cours".
  await task(phone!).getByRole('button', { name: 'En cours' }).click();

  await bo!.page.goto(away);
  await bo!.online();
  await openGroup(bo!);
  await meeting(bo!).getByRole('button', { name: 'En retard' }).click();
  for (const visitor of everybody()) {
    await task(visitor).getByRole('button', { name: 'Terminé' }).waitFor();
    for (const words of ['Présents · 1', 'En retard · 1', 'On garde <b>la salle</b>', 'Préparer le devis']) {
      await meeting(visitor).getByText(words).waitFor();
    }
  }
  await task(bo!).getByText('Voir toutes les tâches').click();
  await bo!.page.locator('.task-column[data-etat="termine"]').getByText('Préparer le devis').waitFor();
  await bo!.page.keyboard.press('Escape');
  await meeting(bo!).getByText('Compte rendu').click();
  const minutes = bo!.page.getByRole('dialog', { name: 'Compte rendu' });
  // Order and further entries are left open here. The minutes are read on Bo's device, where he
  // appears as "Moi".
  await eventually(async () =>
    expect(await minutes.locator('li, article p').allTextContents()).toEqual(
      expect.arrayContaining(['Ana', 'Cleo', 'Moi', 'Budget', 'Salle', 'On garde <b>la salle</b>']),
    ),
  );
  await bo!.page.keyboard.press('Escape');
});

test('attendance and the steps of a task ring nowhere and are no news; a decision is, and has its meeting to be found in', async () => {
  const { page } = bo!;
  await page.evaluate(() => {
    const told: string[] = [];
    kelvo.app.addEventListener('notify', ({ detail }) => told.push(detail.message.kind));
    Object.assign(globalThis, { told });
    // With the chat closed, `unread` can count what arrives from here on, while the listener above
    // notes the kind of each message that is announced.
    kelvo.ui!.chat!.close();
  });
  const news = () => page.evaluate(id => [kelvo.app.chats.get(id)!.unread, (globalThis as any).told], groupId);
  await meeting(cleo!).getByRole('button', { name: 'Absent' }).click();
  // The button bears the present state and a press moves on to the next: "À faire", "En cours",
  // "Terminé", then "À faire" again, which the wait below looks for.
  await task(phone!).getByRole('button', { name: 'Terminé' }).click();
  // Both messages must have reached Bo first. Without this wait the check for no news would also
  // pass if they were merely still on their way.
  await page.waitForFunction(id => {
    const messages = kelvo.app.messagesOf(id);
    return messages.some(({ presence }) => presence === 'absent') && messages.some(({ etatTache }) => etatTache === 'a-faire');
  }, groupId);
  expect(await news()).toEqual([0, []]);
  await laptop!.page.evaluate(async id => {
    const { app } = kelvo;
    const { id: reunionId } = app.messagesOf(id).find(({ kind }) => kind === 'reunion')!;
    await app.envoyerDecisionReunion(id, reunionId, 'Budget adopté');
    await app.sendText(id, 'À lundi');
  }, groupId);
  await eventually(async () => expect(await news()).toEqual([2, ['reunion-decision', 'text']]));
  await openGroup(bo!);
  // Two messages are unread, yet the marker stands right before the second. The decision has no
  // line of its own to put it at, since it is shown within its meeting, where the search below
  // leads.
  await page.locator('.unread-sep + *', { hasText: 'À lundi' }).waitFor();
  await page.click('#list-search-toggle');
  await page.fill('#search-input', 'Budget adopté');
  await page.locator('#list-body').getByText('Budget adopté').click();
  await page.locator('.is-highlight .reunion').waitFor();
});

test('in the end every card says the same on all devices, and only the author’s disks hold the ballots of others', async () => {
  const said = ({ page }: Visitor) => page.locator('#messages .card').allTextContents();
  await eventually(async () => {
    const [first, ...others] = await Promise.all(everybody().map(said));
    // Two polls, the date, the meeting and its task. The number guards against devices that agree
    // because they all show too little.
    expect(first!.length).toBe(5);
    expect(others).toEqual([first, first, first]);
  });
  /** Whose secret ballots the records of conversations hold, and any message that gives one away. */
  const kept = ({ page }: Visitor) =>
    page.evaluate(async () => {
      // Without a version, `open` takes the database as it is, so reading it does not start an
      // upgrade.
      const request = indexedDB.open('kelvo');
      await new Promise(resolve => request.addEventListener('success', resolve));
      const read = async (store: string): Promise<any[]> => {
        const reading = request.result.transaction(store).objectStore(store).getAll();
        await new Promise(resolve => reading.addEventListener('success', resolve));
        return reading.result;
      };
      const [chats, messages] = [await read('chats'), await read('messages')];
      request.result.close();
      // The secret poll is found by its own message, which every device stores. A stored vote that
      // names its id would reveal a voter's choice, so such votes are added to the number of
      // ballots.
      const secret = messages.find(({ sondage }) => sondage?.anonyme).id;
      return [
        ...chats.flatMap(({ ballotsPrives = {} }) => Object.values<object>(ballotsPrives).flatMap(Object.keys)),
        ...messages.filter(({ vote }) => vote?.sondageId === secret),
      ].length;
    });
  // Three ballots and no revealing vote on each of the author's devices, 3 + 0, and nothing on the
  // others, not even their own choice. Disks are polled because writing may lag behind what is
  // shown.
  await eventually(async () => expect(await Promise.all(everybody().map(kept))).toEqual([3, 3, 0, 0]));
  expect([phone!, laptop!, bo!].flatMap(({ complaints }) => complaints)).toEqual([]);
});
