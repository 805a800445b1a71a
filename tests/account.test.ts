/*
 * Runs pages in a browser against a live test server to check what becomes of an account when a
 * device or passkey is removed, the account is deleted, or the server loses its data. People and
 * devices act through code evaluated inside their pages, and the tests then wait or poll until the
 * other side shows the outcome. All tests share one server and one lab. Several kill, restart or
 * replace that server, so each of those has to leave a running one behind for the next test.
 */
import { cpSync, renameSync, rmSync } from 'node:fs';
import type { Route } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type * as Store from '../src/core/store/store.ts';
import { addAuthenticator } from './support/authenticator.ts';
import { Lab } from './support/browser.ts';
import { eventually } from './support/eventually.ts';
import { befriend, Someone } from './support/people.ts';
import { TestServer } from './support/server.ts';

/**
 * Two tests assign a fresh server here, so read the variable at the moment of use; a copy kept
 * from earlier would point at a stopped one.
 */
let server: TestServer;
let lab: Lab;
// The lab is opened on the server, so the server has to be started first.
beforeAll(async () => {
  server = await TestServer.start();
  lab = await Lab.open(server);
});
// Closed in the reverse order of opening. The optional calls keep a failed start from being
// followed by a second error here.
afterAll(async () => {
  await lab?.close();
  await server?.stop();
});

test('a passkey brings the keys back to an empty device', async () => {
  const page = await lab.page();
  await addAuthenticator(page);
  // The function runs inside the page and sees nothing of this module, so it loads the store there
  // itself and hands back plain values for the comparison.
  const result = await page.evaluate(async () => {
    const { App } = await load<typeof Store>('/src/core/store/store.ts');
    const app = new App();
    await app.init();
    const { id } = await app.createAccount({ name: 'Ana', age18: true });
    const { wrap, passkeys } = await app.enrollPasskey({ label: 'Téléphone' });
    // The device itself was removed, and before it one without a name
    const { token } = await app.removeDevice('');
    // The device passes its own id together with the token returned by the first removal, so by
    // the time its data is wiped the server no longer counts it among the account's devices.
    await app._net().api('/api/me/devices/remove', { method: 'POST', body: { deviceId: app.device!.id }, token });
    await app.wipeAll();

    // A second App after the wipe: the keys cannot come from the first one's storage, so the
    // account id has to come back through the passkey.
    const fresh = new App();
    await fresh.init();
    const signedIn = await fresh.loginWithPasskey();
    await fresh.vaultAuthentifie();
    // The backup payload arrives with the passkey sign-in and has to be applied before login,
    // which needs the restored account.
    const restored = await fresh.applyBackupPayload(signedIn.payload!);
    await fresh.login();
    // The id comes from the enrolment made by the first App, so removing it here also shows that
    // the new device may manage passkeys it did not create. The list must then be empty.
    await fresh.removePasskey(passkeys[0]!.id);
    return { same: signedIn.id === id && restored.id === id, wrap, label: passkeys[0]!.label, left: await fresh.listPasskeys() };
  });
  expect(result).toEqual({ same: true, wrap: true, label: 'Téléphone', left: [] });
});

// Phone, laptop and tablet belong to one account. The laptop is removed, tried twice, and then
// signed in anew from its own key file.
test('a removed device stays out until it signs in anew; the others go on', async () => {
  const phone = await Someone.join(lab, 'Ana');
  const laptop = await phone.otherDevice();
  const tablet = await phone.otherDevice();
  const friend = await Someone.join(lab, 'Noé');
  await befriend(friend, phone);
  const deviceId = (device: Someone) => device.page.evaluate(() => app.device!.id);
  /** What the removed device still reaches with the application's own buttons. */
  const attempt = async () => {
    // Waits until the laptop has been told, since a message sent before that could still go out
    // legitimately. The message sent next is not checked here: the friend's exact conversation
    // further down shows that it never arrived.
    await laptop.page.waitForFunction(() => app.accessEnded === 'device_removed' && app.status === 'offline');
    await laptop.send(friend, 'Ana, depuis l’appareil retiré');
    // A removal that goes through gives a boolean, and a rejected one gives 'refused', so a
    // wrongly accepted removal fails the comparison with a readable value.
    const refuse = (id: string) => app.removeDevice(id).then(Boolean, () => 'refused');
    expect(await laptop.page.evaluate(refuse, await deviceId(phone))).toBe('refused');
  };
  await phone.page.evaluate(id => app.removeDevice(id), await deviceId(laptop));
  await attempt();
  // The second attempt follows a reload and an explicit connect, so the end of access must hold
  // beyond the running page. The rejection of connect is swallowed because the attempt below
  // judges the outcome.
  await laptop.reload(false);
  await laptop.page.evaluate(() => app.connect().catch(() => {}));
  await attempt();
  for (const device of [phone, tablet]) await device.page.waitForFunction(() => app.status === 'online');
  await phone.send(friend, 'Ana');
  // The exact list proves two things at once: the phone can still write, and neither message from
  // the removed laptop got through.
  await eventually(async () => expect(await friend.conversation(phone)).toEqual(['Ana']));

  // The key file is made on the removed laptop itself, before its logout, and is what lets it
  // return as a device of the same account.
  const key = await laptop.page.evaluate(() => app.exportBackup('mot de passe'));
  await laptop.page.evaluate(() => app.logout());
  await laptop.reload(false);
  await laptop.page.evaluate(key => app.restoreBackup(key, 'mot de passe'), key);
  await laptop.connect();
  // Phone, tablet and the laptop signed in again make three.
  expect((await phone.page.evaluate(() => app.listDevices())).length).toBe(3);
  // Forces out whatever might still be queued before the new message is sent, so a leftover from
  // the time of the removal would show up in the exact list below.
  await laptop.page.evaluate(() => app._flushOutbox(null, { force: true }));
  await laptop.send(friend, 'Me revoilà');
  await eventually(async () => expect(await friend.conversation(phone)).toEqual(['Ana', 'Me revoilà']));
});

// In the online run the phone knows its access has ended before the finder acts, and the group
// changes must be refused. In the offline run the finder changes things locally first, and the
// phone hears of its removal later. Both runs must end in the same state as before.
test.each(['online', 'offline'])(
  'what a finder does on a removed phone, %s when it was removed, does not count when its owner has it back',
  async state => {
    const home = await Someone.join(lab, 'Ana');
    const [friend, pupil] = [await Someone.join(lab, 'Noé'), await Someone.join(lab, 'Léo')];
    for (const other of [friend, pupil]) await befriend(home, other);
    // The key is exported before any group exists, so it cannot hold the groups that are expected
    // back after the final restore.
    const key = await home.page.evaluate(() => app.exportBackup('mot de passe'));
    const lost = await home.otherDevice();
    await lost.page.evaluate(key => app.restoreBackup(key, 'mot de passe'), key);
    // 'Club' stays as created while 'Classe' is given a state and one document, so both kinds of
    // group go through everything that follows.
    const groups = await home.page.evaluate(
      async memberIds => {
        const [club, classe] = ['Club', 'Classe'].map(name => app.createGroupChat({ name, memberIds }).id);
        await app.activerEtatV2(classe!);
        await app.ajouterRessource(classe!, new File(['x'], 'plan.pdf'), { type: 'td' });
        return [club!, classe!];
      },
      [friend.id, pupil.id],
    );
    // Boils each group down to one string: 'Classe,3,true,1,false' means three members, a state,
    // one library entry and no message lifetime. A group the device does not have is dropped,
    // which makes the list too short to match.
    const shown = (device: Someone) =>
      device.page.evaluate(groups => {
        const chats = groups.flatMap(id => app.chats.get(id) ?? []);
        return chats.map(({ name, members, state, library, ephemere }) =>
          [name, members.length, !!state, library?.entries.length ?? 0, !!ephemere].join(),
        );
      }, groups);
    const sound = ['Club,3,false,0,false', 'Classe,3,true,1,false'];
    for (const device of [lost, friend]) await eventually(async () => expect(await shown(device)).toEqual(sound));
    // This group belongs to the friend and not to home, so the phone is a plain member who can
    // leave it; the offline run does just that.
    const sport = await friend.page.evaluate(async id => {
      const chatId = app.createGroupChat({ name: 'Sport', memberIds: [id] }).id;
      await app.activerEtatV2(chatId);
      return chatId;
    }, home.id);
    await lost.page.waitForFunction(id => app.chats.get(id)?.state, sport);
    const stranger = await Someone.join(lab, 'Eve');
    // The request is left unanswered, which gives the finder something to accept and a pending
    // relation to compare at the end.
    await stranger.page.evaluate(id => app.requestContact(id), home.id);
    await lost.page.waitForFunction(id => app.contacts.get(id)?.incomingRequest, stranger.id);

    const isOffline = state === 'offline';
    // The connection, the direct links and the API are all cut before the removal; otherwise the
    // phone could learn of it and this would become the online run.
    if (isOffline) await lost.page.evaluate(() => [app.net!.disconnect(), app.peers!.closeAll()]);
    if (isOffline) await lost.page.route('**/api/**', route => route.abort());
    await home.page.evaluate(id => app.removeDevice(id), await lost.page.evaluate(() => app.device!.id));
    if (!isOffline) await lost.page.waitForFunction(() => app.accessEnded);
    await lost.page.evaluate(
      async ([friend, pupil, stranger, ...groups]) => {
        await app._giveUpWaiting(); // as the end of its access has begun to
        // One change for each kind of relation: a friend removed, another blocked, a stranger
        // accepted. The loop below then sets a lifetime of 86,400,000 ms, one day, on the pupil's
        // chat and on both groups.
        await Promise.all([app.removeContact(friend!), app.blockContact(pupil!), app.acceptContact(stranger!)]);
        for (const id of [app._ensureDmChat(pupil!).id, ...groups]) await app.reglerEphemere(id, 86_400_000);
      },
      [friend.id, pupil.id, stranger.id, ...groups],
    );
    // Counts rejections among eight changes: rename and member removal for two groups make four,
    // then come the document, the state, the pin and the request to join. The online run expects
    // 8, so a single change that goes through fails the test.
    const change = async ([pupil, groups]: [string, string[]]) => {
      const changes = groups.flatMap(id => [app.renameGroup(id, 'Bah'), app.removeGroupMember(id, pupil)]);
      const [club, classe] = groups;
      changes.push(app.retirerRessource(classe!, app.bibliothequeDe(classe!).entries[0]!.id).then(() => {}));
      changes.push(app.activerEtatV2(club!).then(() => {}));
      changes.push(app.pinMessage(classe!).then(() => {}));
      const results = await Promise.allSettled([...changes, app.requestJoinGroup('autre', pupil)]);
      return results.filter(({ status }) => status === 'rejected').length;
    };
    const removeDocument = (group: string) => app.retirerRessource(group, app.bibliothequeDe(group).entries[0]!.id);
    if (isOffline) await lost.page.evaluate(removeDocument, groups[1]!);
    if (isOffline) await lost.page.evaluate(id => void app.leaveGroup(id), sport);
    // Leaving was started without being awaited, so the group's disappearance is what shows that
    // it has taken effect on the phone.
    if (isOffline) await lost.page.waitForFunction(id => !app.chats.has(id), sport);
    if (!isOffline) expect(await lost.page.evaluate(change, [pupil.id, groups] as [string, string[]])).toBe(8);
    if (isOffline) {
      // The API has to be reachable again before connecting, since this connection is how the
      // phone finds out that its access has ended.
      await lost.page.unroute('**/api/**');
      await lost.page.evaluate(() => void app.connect().catch(() => {}));
      await lost.page.waitForFunction(() => app.accessEnded);
    }

    // The owner's way back: log out, reload, restore from the key file and connect. What the
    // finder changed locally must not survive this.
    await lost.page.evaluate(() => app.logout());
    await lost.reload(false);
    await lost.page.evaluate(key => app.restoreBackup(key, 'mot de passe'), key);
    await lost.connect();
    await lost.page.waitForFunction(() => app._mail.upToDate);
    // The friend writes first: receiving it shows that the phone is in 'Sport' again, even after
    // the offline run in which it left.
    await friend.send(sport, 'À samedi');
    await eventually(async () => expect(await lost.conversation(sport)).toEqual(['À samedi']));
    for (const group of [...groups, sport]) await lost.send(group, 'Me revoilà');
    await eventually(async () => expect(await friend.conversation(sport)).toEqual(['À samedi', 'Me revoilà']));
    for (const group of groups) await eventually(async () => expect(await friend.conversation(group)).toContain('Me revoilà'));
    await eventually(async () => expect(await shown(lost)).toEqual(sound));
    // Read once without polling, because nothing should ever have changed on these devices. By now
    // the phone's later messages have reached the friend, so earlier changes had time to arrive as
    // well.
    for (const device of [home, friend, pupil]) expect(await shown(device)).toEqual(sound);
    // Each contact becomes added, blocked and lifetime in one string. A missing contact would give
    // an empty first part and not 'false', so the stranger's 'false,false,false' also shows that
    // the contact entry is still there.
    const relations = (ids: string[]) =>
      ids.map(id => [app.contacts.get(id)?.added, !!app.contacts.get(id)?.blocked, !!app._ensureDmChat(id).ephemere].join());
    const before = ['true,false,false', 'true,false,false', 'false,false,false'];
    for (const device of [home, lost])
      expect(await device.page.evaluate(relations, [friend.id, pupil.id, stranger.id])).toEqual(before);
  },
);

// The case name steers the test: 'friend' decides how the two come to know each other, and 'away'
// whether the friend is cut off and the server restarted.
test.each(['a friend who is there', 'a friend who is away while the server starts anew', 'a classmate who is no contact'])(
  'a removed phone loses its direct link to %s',
  async other => {
    const [lost, friend] = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé')];
    const isAway = other.includes('away');
    if (other.includes('friend')) await befriend(friend, lost);
    else {
      const teacher = await Someone.join(lab, 'Léa');
      // The classmates each befriend the teacher and not one another, so the shared group is what
      // brings them together.
      for (const pupil of [lost, friend]) await befriend(pupil, teacher);
      const members = [lost.id, friend.id];
      const chatId = await teacher.page.evaluate(memberIds => app.createGroupChat({ name: 'Classe', memberIds }).id, members);
      for (const pupil of [lost, friend]) await pupil.page.waitForFunction(id => app.chats.has(id), chatId);
      for (const pupil of [lost, friend]) await pupil.send(chatId, 'Bonjour');
      // Each side waits for the other's key after the greetings, and both then start the link.
      for (const [pupil, mate] of [
        [lost, friend],
        [friend, lost],
      ] as const)
        await pupil.page.waitForFunction(id => app.contacts.get(id)?.ecdhPub, mate.id);
      // Only one of the two offers, whichever that is
      await lost.page.evaluate(id => app.peers!.warmup(id), friend.id);
      await friend.page.evaluate(id => app.peers!.warmup(id), lost.id);
    }
    // Both ends must be linked first, or the last wait of the test would succeed without anything
    // having been closed.
    for (const [one, other] of [
      [lost, friend],
      [friend, lost],
    ] as const)
      await one.page.waitForFunction(id => app.peers!.isConnected(id), other.id);
    const home = await lost.otherDevice();
    await home.otherPage(); // the account stays online throughout
    // Its finder keeps it from hearing of its removal
    await lost.page.route('**/api/**', route => route.abort());
    // Cuts the server connection and leaves the direct link standing, which is the link under
    // test. As the phone cannot hear of its removal, the other side has to end the link.
    const cut = () => app.net!.disconnect();
    await lost.page.evaluate(cut);
    if (isAway) await friend.page.evaluate(cut);
    await home.page.evaluate(id => app.removeDevice(id), await lost.page.evaluate(() => app.device!.id));
    if (isAway) {
      // The friend was disconnected during the removal and the server has restarted since, so the
      // news cannot depend on a connection that was open at the time.
      await server.kill();
      await server.start();
      await friend.connect();
    }
    await lost.page.waitForFunction(id => !app.peers!.isConnected(id), friend.id);
  },
);

test('whoever has removed a device goes on, in another tab and when the answer was lost too', async () => {
  const home = await Someone.join(lab, 'Ana');
  const ids: string[] = [];
  for (const device of [await home.otherDevice(), await home.otherDevice()]) {
    ids.push(await device.page.evaluate(() => app.device!.id));
  }
  const tab = await home.otherPage();
  // The request does reach the server and is carried out there; the page then sees a reset
  // connection in place of the answer.
  const loseAnswer = async (route: Route) => {
    await route.fetch();
    await route.abort('connectionreset');
  };
  // Applies to the first removal request and no more, so whatever the app sends afterwards gets a
  // normal answer.
  await home.page.route('**/api/me/devices/remove', loseAnswer, { times: 1 });
  const remove = (id: string) =>
    app.removeDevice(id).then(
      () => 'removed',
      (error: Error) => error.message,
    );
  // The answer to the first removal is lost, yet the caller must still see success, and the second
  // removal must work after it.
  expect(await home.page.evaluate(remove, ids[0]!)).toBe('removed');
  expect(await home.page.evaluate(remove, ids[1]!)).toBe('removed');
  // Home and its two other devices made three; with both gone one is left. The count is asked from
  // the other tab, which did not do the removing.
  expect(await tab.page.evaluate(async () => (await app.listDevices()).length)).toBe(1);
});

test('a server put back to an earlier copy of its data hears again of the device that was removed since', async () => {
  const phone = await Someone.join(lab, 'Ana');
  const lost = await phone.otherDevice();
  // Disconnected before the removal, so the device does not hear of it while the server still
  // knows.
  await lost.page.evaluate(() => app.net!.disconnect());
  const copy = `${server.data}-copy`;
  await server.kill();
  // Copied while the server is down, so its files are not changing, and before the removal, so the
  // copy knows nothing of it.
  cpSync(server.data, copy, { recursive: true });
  await server.start();
  await phone.page.waitForFunction(() => app.status === 'online');
  await phone.page.evaluate(id => app.removeDevice(id), await lost.page.evaluate(() => app.device!.id));
  await server.kill();
  // The data is swapped while the server is down. The restored server has forgotten the removal,
  // so the phone has to tell it again before the lost device can be turned away.
  rmSync(server.data, { recursive: true });
  renameSync(copy, server.data);
  await server.start();
  await lost.page.evaluate(() => void app.connect());
  await lost.page.waitForFunction(() => app.accessEnded === 'device_removed');
});

test('a deleted account is told to its other device, and to whoever writes to it; a group goes on without it', async () => {
  const [phone, friend, third] = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé'), await Someone.join(lab, 'Léo')];
  const laptop = await phone.otherDevice();
  for (const other of [phone, third]) await befriend(friend, other);
  const create = (memberIds: string[]) => app.createGroupChat({ name: 'Club', memberIds }).id;
  const group = await friend.page.evaluate(create, [phone.id, third.id]);
  await friend.direct(false);
  // With direct links off and the relay made to fail, the first message stays queued until after
  // the account is deleted.
  await friend.page.evaluate(() => {
    app.net!.relay = async () => 'failed';
  });
  const early = await friend.send(phone, 'Tu viens ?');
  await eventually(async () => expect(await friend.state(early)).toBe('queued'));

  await phone.page.evaluate(() => app.deleteAccount());
  await laptop.page.waitForFunction(() => app.accessEnded === 'account_deleted' && app.status === 'offline');
  // Who asks for it there too, or again because the answer got lost, is left with nothing
  expect(await laptop.page.evaluate(async () => [await app.deleteAccount(), app.me, app.contacts.size])).toEqual([true, null, 0]);
  await friend.page.evaluate(() => {
    delete (app.net as Partial<typeof app.net>)!.relay;
    void app._flushOutbox(null, { force: true });
  });
  // Left unawaited on purpose: it settles at the first toast, and waiting here would hold up the
  // sends below.
  const said = friend.page.evaluate(
    () => new Promise(resolve => app.addEventListener('toast', ({ detail }) => resolve([detail.code, detail.params]))),
  );
  const sent = [early, await friend.send(phone, 'Tu es là ?'), await friend.send(group, 'Bonjour')];
  expect(await said).toEqual(['recipient-deleted', { name: 'Ana' }]);
  // Both direct messages fail, the one queued before the deletion and the one written after it,
  // while the group message still counts as sent because Léo is there.
  await eventually(async () =>
    expect(await Promise.all(sent.map(id => friend.state(id)))).toEqual([
      'failed',
      'failed',
      expect.stringMatching(/sent|delivered/),
    ]),
  );
  // Léo has never written to Ana, and can no longer learn her keys
  await third.page.waitForFunction(id => app.chats.has(id), group);
  const answer = await third.send(group, 'Salut');
  await eventually(async () => expect(await third.state(answer)).toMatch(/sent|delivered/));
});

test('two friends go on writing to each other after the server lost its data', async () => {
  const [ana, noe] = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé')];
  await befriend(ana, noe);
  // The new server takes over the same port, so the open pages find it at the address they already
  // use.
  const { port } = server;
  await server.stop();
  server = await TestServer.start({}, port);
  for (const { page } of [ana, noe]) {
    await page.evaluate(() => app.connect());
    await page.waitForFunction(() => app.status === 'online');
  }
  // Direct links are switched off so that the messages have to pass through the new server.
  for (const someone of [ana, noe]) await someone.direct(false);
  await ana.send(noe, 'still there?');
  await noe.send(ana, 'still here');
  await eventually(async () => {
    // Sorted before comparing, since the two messages are not awaited in turn and may be shown in
    // either order.
    for (const [someone, other] of [
      [ana, noe],
      [noe, ana],
    ] as const)
      expect((await someone.conversation(other)).toSorted()).toEqual(['still here', 'still there?']);
  });
});

test('after the server lost its data, a key file and an invitation open the account again under its id', async () => {
  const page = await lab.page();
  const [former, key] = await page.evaluate(async () => {
    const { App } = await load<typeof Store>('/src/core/store/store.ts');
    const app = new App();
    await app.init();
    const { id } = await app.createAccount({ name: 'Ana', age18: true });
    const key = await app.exportBackup('mot de passe');
    await app.logout();
    return [id, key] as const;
  });
  const { port } = server;
  await server.stop();
  // The replacement server does not know the account and requires an invitation, so the key file
  // alone must be refused.
  server = await TestServer.start({ KELVA_INVITES: 'club' }, port);

  const result = await page.evaluate(async key => {
    const { App } = await load<typeof Store>('/src/core/store/store.ts');
    const app = new App();
    await app.init();
    await app.restoreBackup(key, 'mot de passe');
    const refusal = await app.login().catch((error: Error) => error.message);
    await app.logout();
    // The same key is restored again, this time with the invitation as third argument, after a
    // logout that clears the refused attempt.
    await app.restoreBackup(key, 'mot de passe', 'club');
    await app.login();
    const { id, name } = (await app.chargerLegal()) && app.me!;
    return { refusal, from: app.recreatedFrom, id, name };
  }, key);
  // toEqual treats an undefined property as absent, so leaving `from` out of the expected object
  // requires it to be undefined: the account has kept its former id.
  expect(result).toEqual({ refusal: 'invite_required', id: former, name: 'Ana' });
});
