/*
 * Plays group conversations through with several people at once and judges them by what the
 * devices hold: the group's version, its members and the texts of the conversation. The tests
 * share the lab and nothing more, since they let new people join at their start. They go the same
 * way at first: make friends, create the group on Ana's page, wait until it is there for the
 * others, then agree on a common state before the next step. That order matters, because a step
 * taken on one page reaches the others later, so nearly every check polls.
 */
import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { lab } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

/**
 * The function runs inside the page, where nothing of this module exists. So the chat id goes in
 * as an argument, and plain data comes back.
 */
const groupOn = ({ page }: Someone, chatId: string) =>
  page.evaluate(chatId => {
    // A device that does not know the group yet gives no version and an empty list instead of
    // throwing, so a poll can simply try again.
    const { state, members = [] } = app.chats.get(chatId) ?? {};
    // Sorted as a copy: sort works in place and would otherwise reorder the app's own list. With
    // both sides sorted, the order of joining does not count.
    return { version: state?.version, members: [...members].sort() };
  }, chatId);

/** Resolves when all these devices hold the version that the first one has, with these members. */
const agree = (devices: Someone[], chatId: string, members: Someone[]): Promise<void> =>
  eventually(async () => {
    // Every attempt asks all devices anew, so a state that one of them held earlier cannot
    // complete the picture.
    const held = await Promise.all(devices.map(one => groupOn(one, chatId)));
    // Only the first device is measured against the expected people, the others against the first.
    // Put the device that made the last change in front, so that its version is the one to reach.
    expect(held[0]!.members).toEqual(members.map(({ id }) => id).sort());
    // Versions are compared here too, not just members. Where no device has a state, they are all
    // undefined and the members alone decide.
    expect(held).toEqual(held.map(() => held[0]));
  });

test('the whole way of a group with roles: four people, two of them with a second device', async () => {
  const names = ['Ana', 'Noé', 'Lou', 'Max'];
  // Promise.all keeps the order of the names, whoever is ready first, so the four variables match
  // them.
  const [ana, noe, lou, max] = (await Promise.all(names.map(name => Someone.join(lab, name)))) as [
    Someone,
    Someone,
    Someone,
    Someone,
  ];
  await befriend(ana, noe);
  await befriend(ana, lou);
  await befriend(lou, max);
  const chatId = await ana.page.evaluate(ids => app.createGroupChat({ name: 'Classe', memberIds: ids }).id, [noe.id, lou.id]);
  // Used before the state is switched and the role is given, so that both find the group on the
  // other pages.
  const isThere = ({ page }: Someone) => page.waitForFunction(id => app.chats.has(id), chatId);
  await Promise.all([noe, lou].map(isThere));
  await ana.page.evaluate(chatId => app.activerEtatV2(chatId), chatId);
  // evaluate passes a single argument, hence the pair. The role shows later: Noé gets to see
  // requests to join, and Lou, who has none, does not.
  await ana.page.evaluate(([chatId, id]) => app.setRole(chatId!, id!, 'moderator'), [chatId, noe.id]);
  await agree([ana, noe, lou], chatId, [ana, noe, lou]);

  // Devices that have the account's keys and nothing else hear of the group by a message.
  const [laptop, tablet] = [await ana.otherDevice(), await noe.otherDevice()];
  await lou.send(chatId, 'bonjour');
  await agree([ana, laptop, tablet], chatId, [ana, noe, lou]);
  await ana.page.evaluate(
    chatId => app.ajouterRessource(chatId, new File(['sujet'], 'partiel.pdf', { type: 'application/pdf' }), { type: 'td' }),
    chatId,
  );

  // The token comes from Lou, a plain member and the one of the three whom Max has befriended.
  const jeton = await lou.page.evaluate(chatId => app.creerJetonInvitation(chatId, { duree: '30min' }), chatId);
  // Called twice with the same token: once to get in, and once more after Max's removal, when the
  // token has been revoked. The group id is the chat id without its first four characters.
  const ask = () =>
    max.page.evaluate(
      ([groupId, inviterId, jeton]) => app.requestJoinGroup(groupId!, inviterId!, jeton!),
      [chatId.slice(4), lou.id, jeton],
    );
  expect(await ask()).toEqual({ state: 'sent' });
  // Exactly one request must be waiting. The second use therefore relies on the first request
  // having been settled by the approval.
  const requested = ({ page }: Someone) => page.waitForFunction(() => app.pendingJoinRequestsCount() === 1);
  await requested(noe);
  // Read after Noé's page has the request, so that the zero is not merely the count before
  // anything was sent.
  expect(await lou.page.evaluate(() => app.pendingJoinRequestsCount())).toBe(0);
  // The error is caught inside the page and its code returned as a plain value, since a rejected
  // evaluate would not carry that property over to the test. So one helper serves the approval
  // that works, which gives true, and the one that is refused.
  const approve = () =>
    noe.page.evaluate(
      chatId =>
        app.approuverAdhesion(chatId, app.pendingJoinRequests()[0]!.requestId).catch((error: { code: string }) => error.code),
      chatId,
    );
  expect(await approve()).toBe(true);
  const everybody = [noe, ana, laptop, tablet, lou, max];
  await agree(everybody, chatId, [ana, noe, lou, max]);
  // Asks whether the text is among the others, not whether the conversations are equal: Max came
  // later and need not have what was said before.
  const heard = async (text: string) => {
    for (const one of everybody) await eventually(async () => expect(await one.conversation(chatId)).toContain(text));
  };
  // The id of this message is kept, because it is the one that Noé pins further down.
  const first = await max.send(chatId, 'me voilà');
  await heard('me voilà');
  // The file was added before Max came in, so its presence here shows that a newcomer gets what
  // the group already had. Waiting for one entry also makes the entries[0] of the next step
  // certain.
  await max.page.waitForFunction(chatId => app.bibliothequeDe(chatId).entries.length === 1, chatId);
  const read = async (chatId: string) =>
    (await app.telechargerRessource(chatId, app.bibliothequeDe(chatId).entries[0]!.id)).text();
  expect(await max.page.evaluate(read, chatId)).toBe('sujet');

  // What rules the group holds for each of them.
  await tablet.page.evaluate(chatId => app.setSlowMode(chatId, 3600), chatId);
  // The tablet made the change, so it stands first and its version is the measure. That it occurs
  // again in the list does no harm.
  await agree([tablet, ...everybody], chatId, [ana, noe, lou, max]);
  // Sends two texts in direct succession and stops at the first refusal, whose code it returns.
  // With an hour between texts, Max is held back, while Ana, who founded the group, gets both
  // through.
  const twice = ({ page }: Someone) =>
    page.evaluate(async chatId => {
      for (const text of ['un', 'deux']) {
        const refused = await app.sendText(chatId, text).then(
          () => null,
          (error: { code: string }) => error.code,
        );
        if (refused) return refused;
      }
      return 'sent';
    }, chatId);
  expect([await twice(max), await twice(ana)]).toEqual(['slow_mode', 'sent']);
  await noe.page.evaluate(([chatId, id]) => app.pinMessage(chatId!, id!), [chatId, first]);
  await noe.page.evaluate(chatId => app.setSlowMode(chatId, 0), chatId);
  // The pins are read just once afterwards, without polling, so the devices must have caught up
  // first. Noé leads this list because the pin and the new interval both came from him.
  await agree(everybody, chatId, [ana, noe, lou, max]);
  const pinned = (chatId: string) => app.chats.get(chatId)!.pins!.map(({ msgId }) => msgId);
  for (const { page } of everybody) expect(await page.evaluate(pinned, chatId)).toEqual([first]);
  await laptop.page.evaluate(chatId => app.sendAnnonce(chatId, 'Examen lundi'), chatId);
  await heard('Examen lundi');

  // Who is removed is heard no more, and the link that he came by leads nowhere.
  await laptop.page.evaluate(([chatId, id]) => app.removeGroupMember(chatId!, id!), [chatId, max.id]);
  await laptop.page.evaluate(chatId => app.revoquerInvitations(chatId), chatId);
  // The laptop comes first, since the removal and the revocation were both made there.
  const inside = [laptop, ana, noe, tablet, lou];
  await agree(inside, chatId, [ana, noe, lou]);
  // Max's own page still lets him write. This is the text that the last loop expects on none of
  // the remaining devices.
  await max.send(chatId, 'encore là');
  // The event leaves a word in the document that can be waited for. The listener has to be there
  // before he asks, or a quick answer would pass unheard.
  await max.page.evaluate(() => app.addEventListener('group-join-denied', () => document.body.append('refused')));
  await ask();
  await requested(noe);
  // The failed approval leaves the request pending, which is why the next step can still take it
  // from the list and refuse it.
  expect(await approve()).toBe('invitation_revoquee');
  await noe.page.evaluate(chatId => app.refuserAdhesion(chatId, app.pendingJoinRequests()[0]!.requestId), chatId);
  await max.page.waitForFunction(() => document.body.textContent!.includes('refused'));
  // Ana has done nothing about the request herself: the refusal on Noé's page must clear it on
  // hers too.
  await ana.page.waitForFunction(() => app.pendingJoinRequestsCount() === 0);

  // With the connection cut first, the departure cannot go out when it is made. It has to outlive
  // the reload and reach the others afterwards.
  await lou.page.evaluate(() => app.net!.disconnect());
  await lou.page.evaluate(chatId => app.leaveGroup(chatId), chatId);
  await lou.reload();
  const rest = [ana.id, noe.id].sort();
  for (const one of [ana, laptop, noe, tablet]) {
    await eventually(async () => expect((await groupOn(one, chatId)).members).toEqual(rest));
    // An absence proves something only once enough has happened since. Here the device has already
    // taken in Lou's departure, which came after Max's text.
    expect(await one.conversation(chatId)).not.toContain('encore là');
  }
  await noe.reload();
  // Read once, without polling: the membership must still be right after a reload.
  expect((await groupOn(noe, chatId)).members).toEqual(rest);
});

test('who has never been told of a removal hears of it by the next message of whoever leads the group', async () => {
  const [ana, noe, max] = (await Promise.all(['Ana', 'Noé', 'Max'].map(name => Someone.join(lab, name)))) as [
    Someone,
    Someone,
    Someone,
  ];
  for (const one of [noe, max]) await befriend(ana, one);
  const chatId = await ana.page.evaluate(ids => app.createGroupChat({ name: 'Classe', memberIds: ids }).id, [noe.id, max.id]);
  await Promise.all([noe, max].map(({ page }) => page.waitForFunction(id => app.chats.has(id), chatId)));
  await ana.page.evaluate(chatId => app.activerEtatV2(chatId), chatId);
  await agree([ana, noe, max], chatId, [ana, noe, max]);
  // Drops whatever group messages come in until one with the action 'state', which is dropped as
  // well, and then puts the real receiver back. Noé so misses the removal, but hears all that
  // follows.
  await noe.page.evaluate(() => {
    const hear = app._receiveGroupSync;
    app._receiveGroupSync = async (_, { action }) => {
      if (action === 'state') app._receiveGroupSync = hear;
    };
  });
  await ana.page.evaluate(([chatId, id]) => app.removeGroupMember(chatId!, id!), [chatId, max.id]);
  await noe.page.waitForFunction(
    () => !Object.hasOwn(app, '_receiveGroupSync') || !String(app._receiveGroupSync).includes('state'),
  );
  // Makes sure that the removal was really missed. Otherwise the agreement below would show
  // nothing about the message that follows.
  expect((await groupOn(noe, chatId)).members).toContain(max.id);
  await ana.send(chatId, 'bonjour');
  await agree([ana, noe], chatId, [ana, noe]);
});

test('people whom somebody has invented and let into a group keep nobody waiting who was there before', async () => {
  const [ana, lou, max] = (await Promise.all(['Ana', 'Lou', 'Max'].map(name => Someone.join(lab, name)))) as [
    Someone,
    Someone,
    Someone,
  ];
  await befriend(ana, lou);
  await befriend(ana, max);
  const chatId = await ana.page.evaluate(ids => app.createGroupChat({ name: 'Classe', memberIds: ids }).id, [lou.id, max.id]);
  await Promise.all([lou, max].map(({ page }) => page.waitForFunction(id => app.chats.has(id), chatId)));
  await ana.page.evaluate(chatId => app.activerEtatV2(chatId), chatId);
  await agree([ana, lou, max], chatId, [ana, lou, max]);
  // Changes Lou's own copy alone: a hundred ids from kl-ZZZZ-1000 to kl-ZZZZ-1099 that belong to
  // nobody. They go in front, so that whoever works through the list in order meets them before
  // Ana and Max.
  await lou.page.evaluate(chatId => {
    const invented = Array.from({ length: 100 }, (_, n) => `kl-ZZZZ-${1000 + n}`);
    app.chats.get(chatId)!.members.unshift(...invented);
  }, chatId);
  await lou.send(chatId, 'bonjour');
  // The whole conversation is compared, so the text must arrive, and once only.
  await eventually(async () => expect(await max.conversation(chatId)).toEqual(['bonjour']));
});

test.each([true, false])('who lets somebody in again reads what he has written meanwhile (roles: %s)', async hasRoles => {
  const people = await Promise.all(['Ana', 'Noé', 'Lou'].map(name => Someone.join(lab, name)));
  const [ana, noe, lou] = people as [Someone, Someone, Someone];
  for (const other of [noe, lou]) await befriend(ana, other);
  const chatId = await ana.page.evaluate(ids => app.createGroupChat({ name: 'Classe', memberIds: ids }).id, [noe.id, lou.id]);
  if (hasRoles) await ana.page.evaluate(chatId => app.activerEtatV2(chatId), chatId);
  await agree(people, chatId, people);
  await ana.page.evaluate(([chatId, id]) => app.removeGroupMember(chatId!, id!), [chatId, noe.id]);
  await agree([ana, lou], chatId, [ana, lou]);
  await noe.send(chatId, 'Bonjour ?');
  // Both must have put the text aside before Noé is let in again. If it came in later, it would be
  // an ordinary message from a member, and the test would show nothing.
  for (const one of [ana, lou]) await one.page.waitForFunction(() => app._mail.unlisted.length === 1);
  await ana.page.evaluate(([chatId, id]) => app.addGroupMembers(chatId!, [id!]), [chatId, noe.id]);
  for (const one of [lou, ana]) await eventually(async () => expect(await one.conversation(chatId)).toContain('Bonjour ?'));
});

test('who asked to be let in by a member who sleeps since reads what the group writes once its founder has accepted him', async () => {
  const people = await Promise.all(['Ana', 'Noé', 'Lou'].map(name => Someone.join(lab, name)));
  const [ana, noe, lou] = people as [Someone, Someone, Someone];
  await befriend(ana, noe);
  // Lou is introduced to Noé and not to Ana, who will nevertheless be the one to accept him.
  await befriend(noe, lou);
  const { id: chatId, groupId } = await ana.page.evaluate(id => app.createGroupChat({ name: 'Classe', memberIds: [id] }), noe.id);
  await ana.page.evaluate(chatId => app.activerEtatV2(chatId), chatId);
  await agree([ana, noe], chatId, [ana, noe]);
  const link = await noe.page.evaluate(chatId => app.creerJetonInvitation(chatId), chatId);
  await lou.page.evaluate(([groupId, id, link]) => app.requestJoinGroup(groupId!, id!, link), [groupId!, noe.id, link]);
  // Lou addressed his request to Noé. Ana must have it before Noé's page is reloaded, because from
  // then on she acts without him.
  await ana.page.waitForFunction(() => app.pendingJoinRequestsCount() === 1);
  await noe.reload(false);
  await ana.page.evaluate(chatId => app.approuverAdhesion(chatId, app.pendingJoinRequests()[0]!.requestId), chatId);
  await ana.send(chatId, 'Bienvenue');
  await eventually(async () => expect(await lou.conversation(chatId)).toEqual(['Bienvenue']));
});
