/*
 * Drives real pages of the app against a server that can be killed and restarted, and checks that
 * messages arrive once, in order and with the right receipt state. Each test makes its own people,
 * then cuts a link, a connection, a page or the server at a chosen moment. What they end up with
 * is read from their conversations and from message states. Because delivery is asynchronous,
 * final results are polled with eventually, while waits on page state come before steps whose
 * outcome depends on them. Some tests also record the incoming envelopes in a global list of the
 * page, which has to be set up before the traffic starts.
 */
import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { lab, server } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

const numbered = (prefix: string, count: number) => Array.from({ length: count }, (_, n) => `${prefix} ${n + 1}`);

async function pair(): Promise<[Someone, Someone]> {
  const people: [Someone, Someone] = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé')];
  await befriend(...people);
  return people;
}

test('a text goes by the direct link, by the relay or into the mailbox, and its receipts come back', async () => {
  const [ana, noe] = await pair();
  // Without this wait the first text could leave before the link stands and take another way.
  await ana.page.waitForFunction(id => app.peers!.isConnected(id), noe.id);
  const direct = await ana.send(noe, 'by the direct link');
  await eventually(async () => expect(await noe.conversation(ana)).toEqual(['by the direct link']));
  await eventually(async () => expect(await ana.state(direct)).toBe('delivered'));

  await noe.direct(false);
  const relayed = await noe.send(ana, 'by the relay');
  await eventually(async () => expect(await noe.state(relayed)).toBe('delivered'));
  await ana.page.evaluate(id => app.markRead(app._ensureDmChat(id).id), noe.id);
  await eventually(async () => expect(await noe.state(relayed)).toBe('read'));

  await noe.page.evaluate(() => app.net!.disconnect());
  // Ana must have noticed that Noé is gone; otherwise the text would not be a test of the mailbox.
  await ana.page.waitForFunction(id => !app.isOnline(id), noe.id);
  const kept = await ana.send(noe, 'into the mailbox');
  // With Noé away the state stops at sent. It becomes delivered further down, once his reloaded
  // page has fetched the text.
  expect(await ana.state(kept)).toBe('sent');
  await noe.reload();
  const all = ['by the direct link', 'by the relay', 'into the mailbox'];
  await eventually(async () => expect(await noe.conversation(ana)).toEqual(all));
  expect(await ana.conversation(noe)).toEqual(all);
  await eventually(async () => expect(await ana.state(kept)).toBe('delivered'));
});

test('300 messages that waited arrive once each and in order, with those that come meanwhile behind them', async () => {
  const [ana, noe] = await pair();
  await noe.page.evaluate(() => app.net!.disconnect());
  await ana.page.waitForFunction(id => !app.isOnline(id), noe.id);
  const waiting = numbered('waiting', 300);
  for (const text of waiting) await ana.send(noe, text);
  // Not awaited on purpose: the live texts are sent while Noé's page is coming back, so they mix
  // with the reading of the 300 that waited.
  const reloaded = noe.reload();
  const live = numbered('live', 30);
  for (const text of live) await ana.send(noe, text);
  await reloaded;
  await eventually(async () => expect(await noe.conversation(ana)).toEqual([...waiting, ...live]));

  // The position is behind all of them: another page finds nothing to read again. What took a direct link comes by the server as well.
  await ana.page.waitForFunction(() => !app._livraisons.size && !app._mail.catchingUp.size);
  await eventually(async () => expect(await noe.page.evaluate(() => app._mail.places.length)).toBe(0));
  // Reloading without connecting leaves time to attach the listener. An envelope that came earlier
  // would go unrecorded and the empty list would prove nothing.
  await noe.reload(false);
  await noe.page.evaluate(() => {
    globalThis.seen = [];
    app.addEventListener('envelope-in', ({ detail }) => globalThis.seen.push(detail.type));
  });
  await noe.connect();
  // The list may be judged only after catching up has ended, since before that it is empty in any
  // case.
  await noe.page.waitForFunction(() => app._mail.upToDate);
  expect(await noe.page.evaluate(() => globalThis.seen.filter(type => type === 'message'))).toEqual([]);
});

test('a server killed and a page closed in the middle of a burst lose and double nothing', async () => {
  const [ana, noe] = await pair();
  await ana.direct(false);
  const texts = numbered('burst', 60);
  // The promise is kept rather than awaited, so the steps below run while the page is still
  // sending. The texts are sent concurrently, all 60 at once.
  const burst = ana.page
    .evaluate(
      async ([id, texts]) => {
        const chat = app._ensureDmChat(id as string);
        await Promise.all((texts as string[]).map(text => app.sendText(chat.id, text)));
      },
      [noe.id, texts],
    )
    .catch(() => {}); // its page is closed
  // More than five arrivals show that the burst is under way when the server dies.
  await noe.page.waitForFunction(id => app.messagesOf(app._ensureDmChat(id).id).length > 5, ana.id);
  await server.kill();
  await new Promise(resolve => setTimeout(resolve, 100));
  await ana.reload(false);
  await burst;
  // Read before the server returns, this is what Ana's page had managed to store when it was
  // closed. It may be fewer than 60, and it is exactly what Noé must receive.
  const stored = await ana.conversation(noe);
  await server.start();
  await ana.connect();
  await eventually(async () => expect(await noe.conversation(ana)).toEqual(stored));
  // What was stored has to be an unbroken beginning of the burst: with 42 texts, burst 1 to burst
  // 42, none missing or doubled. Both sides are sorted because this check is about the set, not
  // the order.
  expect(stored.toSorted()).toEqual(texts.slice(0, stored.length).toSorted());
  await eventually(async () => {
    const states = await ana.page.evaluate(id => app.messagesOf(app._ensureDmChat(id).id).map(({ state }) => state), noe.id);
    // The set collapses equal states, so a single message left in another state makes it differ.
    expect(new Set(states)).toEqual(new Set(['delivered']));
  });
});

test('what is written about a message never reaches its reader before it', async () => {
  const [ana, noe] = await pair();
  await ana.direct(false);
  await server.kill();
  const kept = await ana.send(noe, 'kept');
  const deleted = await ana.send(noe, 'sent by mistake');
  expect(await ana.state(kept)).toBe('queued');
  const chatId = await ana.page.evaluate(id => app._ensureDmChat(id).id, noe.id);
  // The deletion happens while the text is still queued, so Noé should receive neither the text
  // nor a trace of it among his messages.
  await ana.page.evaluate(([chat, id]) => app.deleteMessage(chat!, id!, true), [chatId, deleted]);
  // The message waits out its back-off while the reaction to it could leave at once.
  await ana.page.evaluate(async id => {
    const { db } = await load('/src/core/transport/db.ts');
    for (const entry of await db.getAll('outbox')) {
      // Only the entry of the kept message is pushed back, by a minute. A reaction sent now has no
      // such delay of its own, which makes overtaking possible if nothing holds it.
      if (entry.refId === id) await db.put('outbox', { ...entry, attempts: 7, nextAttemptAt: Date.now() + 60_000 });
    }
  }, kept);
  await noe.page.evaluate(() => {
    globalThis.seen = [];
    app.addEventListener('envelope-in', ({ detail }) => globalThis.seen.push(detail.type));
  });
  await server.start();
  await ana.page.waitForFunction(() => app.status === 'online' && app._mail.upToDate); // until then nothing leaves for anybody
  const reaction = await ana.page.evaluate(
    ([chatId, targetId, peer]) =>
      app._emit(peer!, 'reaction', { kind: 'reaction', targetId, emoji: '👍', op: 'add', chatId }, { chatId }),
    [chatId, kept, noe.id],
  );
  // Ana is online at this point, so queued means that the reaction is waiting behind its message
  // and not for a connection.
  expect(reaction).toBe('queued');
  // Forcing the flush spares the test the minute of back-off set above.
  await ana.page.evaluate(() => app._flushOutbox(null, { force: true }));
  await eventually(async () => expect(await noe.page.evaluate(() => globalThis.seen)).toContain('reaction'));
  const seen = await noe.page.evaluate(() => globalThis.seen.filter(type => type === 'message' || type === 'reaction'));
  // Exactly one message, then the reaction. A second message here would be the deleted text.
  expect(seen).toEqual(['message', 'reaction']);
  expect(await noe.conversation(ana)).toEqual(['kept']);
});

test('a text that a dying link swallowed leaves by the server, even after the page was closed', async () => {
  const [ana, noe] = await pair();
  await ana.page.waitForFunction(id => app.peers!.isConnected(id), noe.id);
  await ana.page.evaluate(() => {
    // From now on the link claims success and drops everything, so the app believes that the text
    // has left.
    app.peers!.send = () => true;
  });
  const lost = await ana.send(noe, 'into the void');
  expect(await ana.state(lost)).toBe('sent');
  // The reload throws the replaced function away with the page. The text can then arrive only if
  // it was kept in storage despite the claimed success.
  await ana.reload();
  await eventually(async () => expect(await noe.conversation(ana)).toEqual(['into the void']));
  // An empty outbox shows that the entry is let go once the text has got through, and will not be
  // sent again.
  await eventually(async () => expect(await ana.page.evaluate(() => app.outboxCount)).toBe(0));
});

test('two devices of one account hold the same conversations, groups and contacts', async () => {
  const [phone, noe] = await pair();
  const laptop = await phone.otherDevice();
  await phone.send(noe, 'from the phone');
  await eventually(async () => expect(await laptop.conversation(noe)).toEqual(['from the phone']));

  // Accepted on the phone only; the laptop hears of Lou for the first time by what Lou writes.
  const lou = await Someone.join(lab, 'Lou');
  await phone.page.evaluate(id => app.requestContact(id), lou.id);
  await lou.page.waitForFunction(id => app.contacts.get(id)?.incomingRequest, phone.id);
  await lou.page.evaluate(id => app.acceptContact(id), phone.id);
  await phone.page.waitForFunction(id => app.contacts.get(id)?.added, lou.id);
  await lou.send(phone, 'to both');
  for (const device of [phone, laptop]) {
    await eventually(async () => expect(await device.conversation(lou)).toEqual(['to both']));
  }

  // Noé and Lou do not know each other.
  const group = await phone.page.evaluate(ids => app.createGroupChat({ name: 'Trio', memberIds: ids }).id, [noe.id, lou.id]);
  for (const member of [noe, lou, laptop])
    await member.page.waitForFunction(id => app.chats.get(id)?.members.length === 3, group);
  const copies = await laptop.page.evaluate(() => {
    globalThis.seen = [];
    app.addEventListener('envelope-in', ({ detail }) => globalThis.seen.push(`${detail.from} ${detail.type}`));
  });
  expect(copies).toBeUndefined();
  const sent = await phone.send(group, 'one');
  await eventually(async () => expect(await laptop.conversation(group)).toEqual(['one']));
  // The laptop writes after it has shown "one", and Noé below after he holds two messages. This
  // chain fixes the order that all four pages are compared with.
  await laptop.send(group, 'two');
  await noe.page.waitForFunction(id => app.messagesOf(id).length === 2, group);
  await noe.send(group, 'three');
  for (const member of [phone, laptop, noe, lou]) {
    await eventually(async () => expect(await member.conversation(group)).toEqual(['one', 'two', 'three']));
  }
  await eventually(async () => expect(await phone.state(sent)).toBe('delivered'));
  const own = await laptop.page.evaluate(() => globalThis.seen.filter(seen => seen === `${app.me!.id} message`));
  // The one envelope from the own account is the phone's "one". Two would mean that a copy came
  // twice or that the laptop got its own "two" back.
  expect(own).toHaveLength(1);
});

test('a group that has nobody else in it yet is on all devices of the account, with all that is done there', async () => {
  const laptop = await Someone.join(lab, 'Ana');
  const phone = await laptop.otherDevice();
  const group = await laptop.page.evaluate(() => app.createGroupChat({ name: 'Classe', memberIds: [] }).id);
  const id = await laptop.send(group, 'bienvenu');
  // Nobody else is in the group, so there is no one whose receipt could raise the state beyond
  // sent.
  expect(await laptop.state(id)).toBe('sent');
  await laptop.page.evaluate(([group, id]) => app.editMessage(group!, id!, 'bienvenue'), [group, id]);
  await laptop.page.evaluate(
    group => app.ajouterRessource(group, new File(['x'], 'plan.pdf', { type: 'application/pdf' }), { type: 'td' }),
    group,
  );
  // The phone must show the corrected spelling, which proves that the edit travelled too and not
  // just the first text.
  await eventually(async () => expect(await phone.conversation(group)).toEqual(['bienvenue']));
  const there = () =>
    phone.page.evaluate(group => {
      const { name, members, admins } = app.chats.get(group)!;
      return { name, members, admins, documents: app.bibliothequeDe(group).entries.map(({ name }) => name) };
    }, group);
  const self = [laptop.id];
  await eventually(async () =>
    expect(await there()).toEqual({ name: 'Classe', members: self, admins: self, documents: ['plan.pdf'] }),
  );
});

declare global {
  // It has to be var: TypeScript adds let and const to the global scope but not to the type of
  // globalThis.
  var seen: string[];
}
