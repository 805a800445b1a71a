import { beforeAll, describe, expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { lab } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

/** How someone stands in another's address book. */
const relation = ({ page }: Someone, { id }: Someone) =>
  page.evaluate(id => {
    const contact = app.contacts.get(id);
    if (!contact) return 'none';
    if (contact.added) return 'contact';
    return [contact.outgoingRequest && 'asked', contact.incomingRequest && 'asks'].filter(Boolean).join(' ') || 'none';
  }, id);
const becomes = (person: Someone, other: Someone, state: string) =>
  eventually(async () => expect(await relation(person, other)).toBe(state));
const linked = (person: Someone, { id }: Someone, state: boolean) =>
  eventually(async () => expect(await person.page.evaluate(id => app.peers!.isConnected(id), id)).toBe(state));

/** Listens to the notices that someone is shown from now on; answers with those since the last answer, once there are so many. */
async function noticesOf({ page }: Someone): Promise<(count?: number) => Promise<string[]>> {
  const notices = await page.evaluateHandle(() => {
    const codes: string[] = [];
    app.addEventListener('toast', ({ detail }) => codes.push(detail.code));
    return codes;
  });
  return async (count = 0) => {
    await expect.poll(() => notices.evaluate(codes => codes.length)).toBeGreaterThanOrEqual(count);
    return notices.evaluate(codes => codes.splice(0));
  };
}

describe('two people', () => {
  let camille: Someone;
  let dominique: Someone;
  let camillesNotices: Awaited<ReturnType<typeof noticesOf>>;
  let dominiquesNotices: typeof camillesNotices;
  beforeAll(async () => {
    camille = await Someone.join(lab, 'Camille');
    dominique = await Someone.join(lab, 'Dominique');
    camillesNotices = await noticesOf(camille);
    dominiquesNotices = await noticesOf(dominique);
  });

  test('a request that is declined or withdrawn leaves nothing on either side', async () => {
    await camille.page.evaluate(id => app.requestContact(id), dominique.id);
    await becomes(dominique, camille, 'asks');
    await dominique.page.evaluate(id => app.rejectContact(id), camille.id);
    await becomes(camille, dominique, 'none');
    expect([await relation(dominique, camille), await camillesNotices(1)]).toEqual(['none', ['contact-rejected']]);

    await camille.page.evaluate(id => app.requestContact(id), dominique.id);
    await becomes(dominique, camille, 'asks');
    await camille.page.evaluate(id => app.removeContact(id), dominique.id); // as the contact sheet does
    await becomes(dominique, camille, 'none');
    expect(await dominiquesNotices(1)).toEqual(['contact-rejected']);

    const dropped = () => camille.page.evaluate(() => app.envelopeDrops.map(({ type, reason }) => `${type} ${reason}`));
    await dominique.page.evaluate(async id => {
      await app._putContact({ id, name: 'Camille', avatar: null, bio: '' });
      await app.acceptContact(id);
      await app._deleteContact(id);
    }, camille.id);
    await eventually(async () => expect(await dropped()).toContain('contact-accept expediteur_inconnu'));
    expect(await relation(camille, dominique)).toBe('none');
  });

  test('whoever is accepted gets a conversation and a direct link, and is gone on both sides when removed', async () => {
    await Promise.all([camillesNotices(), dominiquesNotices()]);
    await befriend(camille, dominique);
    await linked(camille, dominique, true);
    expect(await camillesNotices(1)).toEqual(['contact-accepted-you']);
    expect(await camille.page.evaluate(() => app.chatsList().map(({ name }) => name))).toEqual(['Dominique']);

    await camille.page.evaluate(id => app.removeContact(id), dominique.id);
    await becomes(dominique, camille, 'none');
    expect(await dominiquesNotices(2)).toEqual(['contact-accepted', 'contact-removed']);
    await linked(dominique, camille, false);
    expect(await dominique.page.evaluate(() => app.chatsList().length)).toBe(1);
  });

  test('a blocked contact loses the direct link and does not see the other, until unblocked', async () => {
    await befriend(dominique, camille);
    await linked(dominique, camille, true);
    await camille.page.evaluate(id => app.blockContact(id), dominique.id);
    await linked(dominique, camille, false);
    await eventually(async () => expect(await dominique.page.evaluate(id => app.isOnline(id), camille.id)).toBe(false));

    await camille.page.evaluate(id => app.blockContact(id, false), dominique.id);
    await linked(dominique, camille, true);
  });

  test('a changed key is put aside, stops what is sent, and is used once accepted', async () => {
    // To Camille, Dominique's present key is another one than before; Dominique has lost the address book and asks again.
    await camille.page.evaluate(async id => {
      const { generateIdentity } = await load('/src/core/transport/crypto.ts');
      const former = await generateIdentity();
      const contact = app.contacts.get(id)!;
      await app._putContact(Object.assign(contact, { signPub: former.sign.public, ecdhPub: former.ecdh.public }));
    }, dominique.id);
    await camillesNotices();
    await dominique.page.evaluate(async id => {
      await app._deleteContact(id);
      await app.requestContact(id);
    }, camille.id);
    expect(await camillesNotices(1)).toEqual(['keys-changed']);

    const profile = { kind: 'profile', name: 'Camille B.', avatar: null, bio: '' };
    const send = () => camille.page.evaluate(([id, body]) => app._emit(id, 'profile', body), [dominique.id, profile] as const);
    expect(await send()).toBe('blocked');
    const info = await camille.page.evaluate(async id => {
      const before = await app.securityInfo(app._ensureDmChat(id));
      await app.acceptKeyChange(id);
      return [...before, ...(await app.securityInfo(app._ensureDmChat(id)))];
    }, dominique.id);
    expect(info).toMatchObject([{ keyChange: { source: 'contact' } }, { keyChange: null, binding: 'valide', verified: false }]);
    await send();
    await eventually(async () =>
      expect(await dominique.page.evaluate(id => app.contacts.get(id)?.name, camille.id)).toBe('Camille B.'),
    );
    const theirs = await dominique.page.evaluate(id => app.securityInfo(app._ensureDmChat(id)), camille.id);
    expect(theirs[0]?.safetyNumber).toBe(info[1]?.safetyNumber);
  });
});

test('a stranger who accepts himself has only asked, and learns no network address', async () => {
  const camille = await Someone.join(lab, 'Camille');
  const notices = await noticesOf(camille);
  const stranger = await Someone.join(lab, 'Inconnu');
  await stranger.page.evaluate(async id => {
    await app.requestContact(id);
    await app.acceptContact(id);
    await app.setProfile({ name: 'Toujours inconnu' });
  }, camille.id);
  await eventually(async () =>
    expect(await camille.page.evaluate(id => app.contacts.get(id)?.name, stranger.id)).toBe('Toujours inconnu'),
  );
  const links = await camille.page.evaluate(async () => {
    const { serverContacts } = await load('/src/core/store/people/server-contacts.ts');
    await serverContacts(app, 0);
    return app.peers!.states();
  });
  expect([await relation(camille, stranger), links, await notices()]).toEqual(['asks', {}, []]);
});

test('who has withdrawn his request is a stranger again, also where he has named a group and was asked about it', async () => {
  const [camille, stranger] = [await Someone.join(lab, 'Camille'), await Someone.join(lab, 'Inconnu')];
  const groupId = await camille.page.evaluate(async () => {
    const { id, groupId } = app.createGroupChat({ name: 'Classe', memberIds: [] });
    await app.activerEtatV2(id);
    return groupId!;
  });
  const say = (text: string, fields: object = {}) =>
    stranger.page.evaluate(([id, body]) => void app._emit(id, 'message', body), [
      camille.id,
      { kind: 'text', msgId: `m_${text}`, text, ...fields },
    ] as const);
  await stranger.page.evaluate(id => app.requestContact(id), camille.id);
  await becomes(camille, stranger, 'asks');
  await say('un');
  await eventually(async () => expect(await camille.conversation(stranger)).toEqual(['un']));
  await stranger.page.evaluate(id => app.cancelContactRequest(id), camille.id);
  await becomes(camille, stranger, 'none');
  await say('deux', { groupId, chatName: 'Classe' });
  await camille.page.waitForFunction(id => app.contacts.has(id), stranger.id);
  const dropped = () => camille.page.evaluate(() => app.envelopeDrops.length);
  const before = await dropped();
  await say('trois');
  await eventually(async () => expect(await dropped()).toBeGreaterThan(before));
  expect(await camille.conversation(stranger)).toEqual(['un']);
});

test('what a device says by itself makes the leader of a group known, though he is no contact, and no stranger who names it', async () => {
  const names = ['Camille', 'Dominique', 'Elsa', 'Inconnu'];
  const people = await Promise.all(names.map(name => Someone.join(lab, name)));
  const [camille, dominique, elsa, stranger] = people as [Someone, Someone, Someone, Someone];
  await befriend(camille, dominique);
  await befriend(camille, elsa);
  const { id, groupId } = await camille.page.evaluate(
    async ids => {
      const { id, groupId } = app.createGroupChat({ name: 'Classe', memberIds: ids });
      await app.activerEtatV2(id);
      await app.setRole(id, ids[0]!, 'moderator');
      return { id, groupId };
    },
    [dominique.id, elsa.id],
  );
  await elsa.page.waitForFunction(id => app.chats.get(id)?.state, id);
  const body = { kind: 'text', msgId: 'm_1', text: 'salut', groupId, chatName: 'Classe' };
  await stranger.page.evaluate(([id, body]) => void app._emit(id, 'message', body), [elsa.id, body] as const);
  const heard = ({ page }: Someone) =>
    page.evaluate(async from => {
      const { envelopes } = await app._net().pullMailbox(0);
      return envelopes.filter(one => one.from === from && one.type === 'group-sync').map(({ again = false }) => again);
    }, elsa.id);
  await eventually(async () => expect([await heard(dominique), await heard(stranger)]).toEqual([[false], [true]]));
});

test('an acceptance of what another device of the account asked counts here too', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const laptop = await phone.otherDevice();
  const dominique = await Someone.join(lab, 'Dominique');
  await dominique.page.evaluate(id => app.requestContact(id), phone.id);
  await becomes(phone, dominique, 'asks');
  await becomes(laptop, dominique, 'asks');
  await phone.page.evaluate(id => app.requestContact(id), dominique.id);
  await becomes(dominique, phone, 'asked asks');
  await dominique.page.evaluate(id => app.acceptContact(id), phone.id);
  await becomes(phone, dominique, 'contact');
  await becomes(laptop, dominique, 'contact');
});

test('a request accepted on one device is accepted on the others, at once or when they next connect', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const laptop = await phone.otherDevice();
  const tablet = await phone.otherDevice();
  const dominique = await Someone.join(lab, 'Dominique');
  await dominique.page.evaluate(id => app.requestContact(id), phone.id);
  for (const device of [phone, laptop, tablet]) await becomes(device, dominique, 'asks');
  await tablet.page.evaluate(() => app.net!.disconnect());
  await phone.page.evaluate(id => app.acceptContact(id), dominique.id);
  await becomes(laptop, dominique, 'contact');
  await becomes(dominique, phone, 'contact');
  await tablet.reload();
  await becomes(tablet, dominique, 'contact');
});

test('who was blocked and is met anew on one device is no longer blocked on another that alone has kept the block', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const laptop = await phone.otherDevice();
  const [asked, asking] = [await Someone.join(lab, 'Dominique'), await Someone.join(lab, 'Noé')];
  for (const { id } of [asked, asking]) {
    // Blocked here, and removed on the phone before that was known there
    await laptop.page.evaluate(async id => {
      const { contactWithKeys } = await load('/src/core/store/people/directory.ts');
      await app._putContact({ ...(await contactWithKeys(app, id)), blocked: true, blockedAt: 5 });
    }, id);
  }
  await befriend(phone, asked);
  await befriend(asking, phone);
  for (const friend of [asked, asking]) {
    await becomes(laptop, friend, 'contact');
    expect(await laptop.page.evaluate(id => app.contacts.get(id)!.blocked, friend.id)).toBe(false);
  }
});

/** Opens a device that was off for so long that the server has nothing left for it; another one of the account says what that was. */
async function missMailbox(device: Someone, other: Someone, since?: () => Promise<void>): Promise<void> {
  const last = await eventually(() =>
    other.page.evaluate(async () => {
      await app.pullMailbox();
      return app.mailboxSeq;
    }),
  );
  await device.page.evaluate(async last => {
    await app._avancerCurseur(last); // the server no longer has what came before
    const { db } = await load('/src/core/transport/db.ts');
    const { PULL_COMPLETE } = await load('/src/core/store/clocks.ts');
    await db.kvSet(PULL_COMPLETE, Date.now() - 8 * 86_400_000);
  }, last);
  await since?.();
  await device.reload();
}

test('who has accepted while the device that asked was away for longer than the server keeps anything is a contact there too', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const laptop = await phone.otherDevice();
  const dominique = await Someone.join(lab, 'Dominique');
  await laptop.page.evaluate(id => app.requestContact(id), dominique.id);
  await becomes(dominique, laptop, 'asks');
  await laptop.page.evaluate(() => app.net!.disconnect());
  await dominique.page.evaluate(id => app.acceptContact(id), phone.id);
  await becomes(phone, dominique, 'contact');
  await missMailbox(laptop, phone);
  await becomes(laptop, dominique, 'contact');
});

test('who is blocked, freed, refused or removed on one device is so on the others, also on one that was away', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const [laptop, tablet] = [await phone.otherDevice(), await phone.otherDevice()];
  const [dominique, noe] = [await Someone.join(lab, 'Dominique'), await Someone.join(lab, 'Noé')];
  await befriend(dominique, phone);
  await dominique.send(phone, 'Bonjour'); // the others take up the acceptance
  for (const device of [laptop, tablet]) await becomes(device, dominique, 'contact');
  await noe.page.evaluate(id => app.requestContact(id), phone.id);
  for (const device of [phone, laptop, tablet]) await becomes(device, noe, 'asks');
  const block = (device: Someone, blocked: boolean) =>
    device.page.evaluate(([id, blocked]) => app.blockContact(id, blocked), [dominique.id, blocked] as const);
  const blocked = (device: Someone, state: boolean) =>
    eventually(async () => expect(await device.page.evaluate(id => !!app.contacts.get(id)?.blocked, dominique.id)).toBe(state));

  await tablet.page.evaluate(() => app.net!.disconnect());
  await block(phone, true);
  await blocked(laptop, true);
  await block(laptop, false);
  await blocked(phone, false);
  await dominique.send(phone, 'Encore là ?');
  for (const device of [phone, laptop]) {
    await eventually(async () => expect(await device.conversation(dominique)).toEqual(['Bonjour', 'Encore là ?']));
  }
  await block(phone, true);
  await phone.page.evaluate(id => app.rejectContact(id), noe.id);
  await becomes(laptop, noe, 'none');
  await tablet.reload();
  await blocked(tablet, true);
  await becomes(tablet, noe, 'none');
  await tablet.page.evaluate(id => app.removeContact(id), dominique.id);
  for (const device of [phone, laptop, dominique]) await becomes(device, device === dominique ? phone : dominique, 'none');
  // In a group that both are in, he is still to be freed
  for (const device of [phone, laptop, tablet]) await blocked(device, true);
});

test('who is blocked or removed while another device is away for longer than the server keeps anything is so there too once it is back', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const laptop = await phone.otherDevice();
  const [dominique, noe, lea] = [
    await Someone.join(lab, 'Dominique'),
    await Someone.join(lab, 'Noé'),
    await Someone.join(lab, 'Léa'),
  ];
  for (const friend of [dominique, noe, lea]) {
    await befriend(friend, phone);
    await friend.send(phone, 'Bonjour');
    await becomes(laptop, friend, 'contact');
  }
  await laptop.page.evaluate(() => app.net!.disconnect());
  await phone.page.evaluate(id => app.blockContact(id), dominique.id);
  await phone.page.evaluate(id => app.removeContact(id), noe.id);
  for (const friend of [noe, lea]) await friend.direct(false);
  await lea.page.evaluate(id => app.removeContact(id), phone.id);
  await becomes(phone, lea, 'none');
  // With an altered client, as his own keeps to it
  const goOn = (id: string) =>
    app._emit(id, 'message', { kind: 'text', msgId: `m_${Date.now()}`, text: 'Toujours là', sentAt: Date.now() });
  let line: 'dead' | 'slow' | 'good' = 'dead';
  let lost = 0;
  await laptop.page.route('**/api/keys', async route => {
    if (line === 'dead') {
      await route.abort();
      await noe.page.evaluate(goOn, phone.id);
      lost += 1;
      return;
    }
    const response = await route.fetch();
    const { partedAt, ...others } = await response.json();
    for (const id of Object.keys(partedAt)) partedAt[id] -= 8 * 86_400_000;
    if (line === 'slow') {
      line = 'good';
      await noe.page.evaluate(goOn, phone.id);
      await new Promise(resolve => setTimeout(resolve, 2000));
    }
    await route.fulfill({ response, json: { ...others, partedAt } });
  });
  await missMailbox(laptop, phone, () => noe.page.evaluate(goOn, phone.id).then(() => {}));
  await eventually(() => expect(lost).toBeGreaterThan(1));
  line = 'slow';
  await eventually(async () => {
    expect(await laptop.page.evaluate(id => app.contacts.get(id)?.blocked, dominique.id)).toBe(true);
  });
  for (const former of [noe, lea]) await becomes(laptop, former, 'none');
  expect(await laptop.conversation(noe)).toEqual(['Bonjour']);
});

test('what waits on a device that was away for so long does not leave for whom another one has removed and sleeps since', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const dominique = await Someone.join(lab, 'Dominique');
  await befriend(dominique, phone);
  const laptop = await phone.otherDevice();
  await becomes(laptop, dominique, 'contact');
  await laptop.page.route('**/api/**', route => route.abort());
  await laptop.page.evaluate(() => app.net!.disconnect());
  await laptop.direct(false);
  const message = await laptop.send(dominique, 'Écrit dans le train');
  await phone.page.evaluate(id => app.removeContact(id), dominique.id);
  await laptop.page.unroute('**/api/**');
  await missMailbox(laptop, phone, () => phone.page.close());
  await becomes(laptop, dominique, 'none');
  const state = () =>
    laptop.page.evaluate(async id => {
      const { db } = await load('/src/core/transport/db.ts');
      return (await db.get('messages', id)).state;
    }, message);
  await eventually(async () => expect(await state()).toBe('failed'));
});

test('who was removed and asks again is not let in by a device that was away for longer than the server keeps anything', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const dominique = await Someone.join(lab, 'Dominique');
  await befriend(dominique, phone);
  const laptop = await phone.otherDevice();
  await becomes(laptop, dominique, 'contact');
  await laptop.page.evaluate(() => app.net!.disconnect());
  await phone.page.evaluate(id => app.removeContact(id), dominique.id);
  await becomes(dominique, phone, 'none');
  await missMailbox(laptop, phone, async () => {
    await dominique.page.evaluate(id => app.requestContact(id), phone.id);
    await becomes(phone, dominique, 'asks');
  });
  await becomes(laptop, dominique, 'asks');
  expect(await relation(dominique, phone)).toBe('asked');
});

test.each(['removeContact', 'blockContact'] as const)(
  'what waits on one device does not leave after %s on another',
  async end => {
    const phone = await Someone.join(lab, 'Camille');
    const [dominique, noe] = [await Someone.join(lab, 'Dominique'), await Someone.join(lab, 'Noé')];
    await befriend(dominique, phone);
    const laptop = await phone.otherDevice();
    await becomes(laptop, dominique, 'contact');
    await noe.page.evaluate(id => app.requestContact(id), phone.id);
    for (const device of [phone, laptop]) await becomes(device, noe, 'asks');
    await laptop.page.route('**/api/**', route => route.abort());
    await laptop.page.evaluate(() => app.net!.disconnect());
    await laptop.direct(false);
    await laptop.page.evaluate(id => void app.acceptContact(id), noe.id);
    const message = await laptop.send(dominique, 'Écrit dans le train');
    for (const { id } of [noe, dominique]) await phone.page.evaluate(([end, id]) => app[end](id), [end, id] as const);
    if (end === 'removeContact') {
      await becomes(dominique, phone, 'none');
      await dominique.page.evaluate(id => app.requestContact(id), phone.id); // which does not bring it either
      await becomes(phone, dominique, 'asks');
    }
    await laptop.page.unroute('**/api/**');
    await laptop.page.evaluate(() => void app.connect());
    await eventually(async () => expect(await laptop.state(message)).toBe('failed'));
    expect(await dominique.conversation(phone)).toEqual([]);
    await noe.page.evaluate(() => app.pullMailbox());
    expect(await relation(noe, phone)).toBe(end === 'blockContact' ? 'asked' : 'none');
  },
);

test('what one device changes of the profile shows on the other, which leaves it alone when it saves something else', async () => {
  const phone = await Someone.join(lab, 'Camille');
  const laptop = await phone.otherDevice();
  const profile = ({ page }: Someone) => page.evaluate(() => [app.me!.name, app.me!.avatar, app.me!.bio]);
  await phone.page.evaluate(() => app.setProfile({ avatar: '#e64340' }));
  await eventually(async () => expect(await profile(laptop)).toEqual(['Camille', '#e64340', '']));
  await laptop.page.evaluate(() => app.setProfile({ bio: 'Au labo' }));
  await eventually(async () => expect(await profile(phone)).toEqual(['Camille', '#e64340', 'Au labo']));

  await laptop.page.evaluate(() => app.net!.disconnect());
  await phone.page.evaluate(() => app.setProfile({ name: 'Camille B.' }));
  await laptop.reload();
  await laptop.page.evaluate(() => app.chargerLegal());
  expect(await profile(laptop)).toEqual(['Camille B.', '#e64340', 'Au labo']);
});
