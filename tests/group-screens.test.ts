/*
 * Drives groups through the buttons and dialogs that people use, with several browsers on one
 * server. The first test follows a group from its founding through a join by link, a pinned
 * message and a removal, and each stage needs the membership that the one before it left. The
 * second has one account on two devices and checks that leaving on one closes the group for
 * writing on the other. What one person does is checked mostly on the page of another, so the
 * waits cover the way through the server.
 */
import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { browser, server } from './support/stage.ts';
import { introduce, linkDevice, PHONE, Visitor } from './support/visitor.ts';

test('a group gets its roles, a friend follows its link and is let in, and is removed again', async () => {
  const camille = await Visitor.arrive(browser, server);
  const dominique = await Visitor.arrive(browser, server, PHONE);
  await camille.signUp('Camille');
  await dominique.signUp('Dominique');
  await introduce(camille, dominique);
  const { page } = camille;

  // Founded alone, with roles
  await page.evaluate(async () => {
    const { id } = kelvo.app.createGroupChat({ name: 'Promo', memberIds: [] });
    await kelvo.ui!.openChat(id);
  });
  await page.click('#btn-chat-info');
  expect(await camille.flaws()).toEqual([]);
  await page.click('text=Tous les outils…');
  await page.click('.sheet-item >> text=Gérer le groupe');
  await page.click('text=Activer les rôles (v2)');
  // The link and the roles further down build on this signed state, so the test goes on only when
  // its first version is shown.
  await page.waitForSelector('text=État signé, version 1');
  expect(await camille.flaws()).toEqual([]);
  await page.click('.modal__foot >> text=Fermer');

  // The link, as the dialog shows it
  await page.click('#btn-chat-info');
  await page.click('.sheet-actions >> text=Inviter');
  await page.waitForSelector('.pair-link__code > svg');
  expect(await camille.flaws()).toEqual([]);
  // Only path and hash of this link are used below, put behind the test server's own address, so
  // the host that the dialog shows does not matter.
  const link = new URL((await page.textContent('.pair-link__text'))!);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');

  // Into the address bar of the page that is open
  await dominique.page.goto(server.url + link.pathname + link.hash);
  await page.waitForSelector('.rail [data-badge=contacts]:text-is("1")');
  // The invitation must be gone from the address once it has been taken up, or a reload would
  // carry it again.
  expect(dominique.page.url()).not.toContain('join');
  await page.click('.rail [data-nav=groups]');
  await page.click('.row--request >> text=Accepter');
  // Asked on Dominique's page: Camille's acceptance counts only when the new member holds a state
  // with both people in it.
  await eventually(async () =>
    expect(
      await dominique.page.evaluate(() => [...kelvo.app.chats.values()].some(chat => chat.state?.members.length === 2)),
    ).toBe(true),
  );

  // A pin is everybody's: who may not set one sees it, and has no entry for it
  await page.click('.row:has-text("Promo")');
  await page.fill('#composer-input', 'Examen lundi');
  await page.keyboard.press('Enter');
  // Opens the message's menu and returns the entries about pinning without demanding that there
  // are any. The wait for some entry matters, because count() does not wait and would give 0 for a
  // menu that is not open yet. The pattern leaves out the first letter, so capital, accent and the
  // opposite action make no difference.
  const choices = async ({ page }: Visitor) => {
    await page.locator('.msg', { hasText: 'Examen lundi' }).click({ button: 'right' });
    await page.waitForSelector('.sheet-item');
    return page.locator('.sheet-item', { hasText: /pingle/ });
  };
  await (await choices(camille)).click();
  await page.waitForSelector('.pinned-banner__main');
  // This page has one chat with a signed state, which is how the group is found without its id.
  await dominique.page.evaluate(() => kelvo.ui!.openChat([...kelvo.app.chats.values()].find(({ state }) => state)!.id));
  await dominique.page.waitForSelector('.pinned-banner__main:has-text("Examen lundi")');
  expect(await (await choices(dominique)).count()).toBe(0);

  // While he writes
  await dominique.page.keyboard.press('Escape');
  // Key by key, as the other side is to see somebody typing; the text is never sent.
  await dominique.page.locator('#composer-input').pressSequentially('Je');
  await page.waitForSelector('.typing-line:has-text("Dominique")');
  await page.click('#btn-chat-info');
  // Removed while the typing line still names him, so the line has to be emptied although no
  // message from him follows.
  await page.click('.group-row >> [title="Retirer du groupe"]');
  await page.click('.modal__foot >> text=Retirer du groupe');
  // An empty element has no size and would not count as visible, hence the wait for one that is
  // merely attached.
  await page.waitForSelector('.typing-line:empty', { state: 'attached', timeout: 6000 });
  // Only Camille's own row is left.
  await eventually(async () => expect(await page.locator('.group-row').count()).toBe(1));
  await eventually(async () => expect(await page.locator('.group-safety').count()).toBe(0)); // no number of somebody who is not there
  expect([...camille.complaints, ...dominique.complaints]).toEqual([]);
});

test('who has left a group on the phone is told so on the laptop, and cannot write there to nobody', async () => {
  const [ana, bo] = await Promise.all([Visitor.arrive(browser, server), Visitor.arrive(browser, server)]);
  const [, boId] = await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  // The state is switched on before the message is sent, and the chat's id comes back for use on
  // the other pages.
  const group = await ana.page.evaluate(async id => {
    const chat = kelvo.app.createGroupChat({ name: 'Classe', memberIds: [id] });
    await kelvo.app.activerEtatV2(chat.id);
    await kelvo.app.sendText(chat.id, 'Qui vient ?');
    return chat.id;
  }, boId);
  // The second device is linked only when the first one holds the group's state, so that leaving
  // starts from a complete group.
  await bo.page.waitForFunction(id => kelvo.app.chats.get(id)?.state, group);
  const { page } = await linkDevice(browser, server, bo.page);
  await page.evaluate(id => kelvo.ui!.openChat(id), group);
  await page.waitForSelector('.composer');
  await bo.page.evaluate(id => kelvo.app.leaveGroup(id), group);
  await page.getByText('Vous ne faites plus partie de ce groupe.').waitFor();
  // isVisible answers at once, which is sound only because the notice has been waited for in the
  // line above.
  expect(await page.isVisible('.composer')).toBe(false);
  await page.locator('.msg').click({ button: 'right' });
  // A thread has a field of its own, so it is checked separately from the composer of the chat.
  await page.click('.sheet-item >> text=Répondre dans un fil');
  await page.locator('.fil', { hasText: 'Vous ne faites plus partie de ce groupe.' }).waitFor();
  expect(await page.locator('.fil textarea').count()).toBe(0);
  await page.keyboard.press('Escape');
  // The counter-check: in the chat with Ana the same laptop must still offer a composer.
  await page.evaluate(id => kelvo.ui!.openChatWithContact(id), await ana.online());
  await page.waitForSelector('.composer');
});
