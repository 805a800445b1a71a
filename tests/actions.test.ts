/*
 * Checks that changes to messages and conversations end up the same for everybody concerned. Each
 * test performs actions on one device and polls the others, reading their state through code
 * evaluated in the page. The first test covers edits, reactions, deletions and a report among two
 * people with three devices; the second follows the message lifetime past a deleted conversation
 * and a late joiner.
 */
import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { lab } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

test('reactions, edits, deletions and lifetimes are the same on every device of both people', async () => {
  const ana = await Someone.join(lab, 'Ana');
  const noe = await Someone.join(lab, 'Noé');
  await befriend(ana, noe);
  const laptop = await ana.otherDevice();
  for (const device of [ana, laptop, noe]) await device.direct(false); // the server reaches every device at once
  const chatId = await ana.page.evaluate(id => app._ensureDmChat(id).id, noe.id);
  // Leaves out system messages and replaces deleted text with a marker, so devices are compared by
  // what people wrote.
  const view = (device: Someone) =>
    device.page.evaluate(async chatId => {
      const shown = (await app.openChat(chatId)).filter(({ system }) => !system);
      const { duree } = app.chats.get(chatId)?.ephemere ?? {};
      return { duree, messages: shown.map(({ text, deleted, reactions }) => [deleted ? '(deleted)' : text, reactions]) };
    }, chatId);
  // Partial matching lets the first call leave out the lifetime, but the message arrays must still
  // agree in length and order.
  const everywhere = (expected: object) =>
    eventually(async () => {
      for (const device of [ana, laptop, noe]) expect(await view(device)).toMatchObject(expected);
    });

  const first = await ana.send(noe, 'bonjuor');
  const second = await noe.send(ana, 'oups');
  await everywhere({
    messages: [
      ['bonjuor', {}],
      ['oups', {}],
    ],
  });

  // Edited from the laptop although the other device sent it, so the edit must be accepted from
  // any device of the author.
  await laptop.page.evaluate(([chatId, id]) => app.editMessage(chatId!, id!, 'bonjour'), [chatId, first]);
  await noe.page.evaluate(([chatId, id]) => app.react(chatId!, id!, '👍'), [chatId, first]);
  await noe.page.evaluate(([chatId, id]) => app.deleteMessage(chatId!, id!, true), [chatId, second]);
  await noe.page.evaluate(chatId => app.reglerEphemere(chatId, 86_400_000), chatId);
  const reactions = { '👍': [noe.id] };
  await everywhere({
    duree: 86_400_000,
    messages: [
      ['bonjour', reactions],
      ['(deleted)', {}],
    ],
  });

  // What is written and deleted without a connection never reaches anybody.
  await ana.page.context().setOffline(true);
  // Closes the connection at once and does not wait for the browser to notice that it is offline,
  // so the next message is sure to be queued.
  await ana.page.evaluate(() => app.net!.disconnect());
  const regretted = await ana.send(noe, 'regretté');
  expect(await ana.state(regretted)).toBe('queued');
  await ana.page.evaluate(([chatId, id]) => app.deleteMessage(chatId!, id!, true), [chatId, regretted]);
  await ana.page.context().setOffline(false);
  await ana.connect();
  // Sent after the deleted one, so once 'fin' has arrived, the absence of 'regretté' means it was
  // not merely late.
  await ana.send(noe, 'fin');
  await eventually(async () => expect(await noe.conversation(ana)).toEqual(['bonjour', '(deleted)', 'fin']));
  // The deletion must also clear the queue and leave nothing waiting to be sent.
  await ana.page.waitForFunction(() => app.outboxCount === 0);

  // The server takes a report only with its reporter's signature.
  const report = noe.page.evaluate(
    ([chatId, id]) => {
      const msg = app.messagesOf(chatId!).find(message => message.id === id)!;
      return app.reportMessage({ chatId: chatId!, msg, reason: 'spam' });
    },
    [chatId, first],
  );
  await expect(report).resolves.toEqual({});
});

test('whoever has deleted the conversation or joined later follows the present lifetime from the next message on', async () => {
  const [ana, noe, lou] = await Promise.all(['Ana', 'Noé', 'Lou'].map(name => Someone.join(lab, name)));
  await befriend(ana!, noe!);
  await befriend(ana!, lou!);
  const day = 86_400_000;
  const set = (chatId: string, duree: number) =>
    ana!.page.evaluate(([chatId, duree]) => app.reglerEphemere(chatId, duree), [chatId, duree] as const);
  const held = ({ page }: Someone, chatId: string) =>
    page.evaluate(chatId => {
      const { ephemere, setAt } = app.chats.get(chatId) ?? {};
      return { duree: ephemere?.duree, depuis: ephemere?.depuis, at: setAt?.ephemere };
    }, chatId);
  // Sends a message and reads the settings once it is the last one shown, because a lifetime may
  // arrive no earlier than the next message. Ids starting with 'grp_' name a group; otherwise each
  // side names the other person.
  const hears = async (by: Someone, chatId: string, text: string) => {
    await ana!.send(chatId.startsWith('grp_') ? chatId : by, text);
    await eventually(async () => expect((await by.conversation(chatId.startsWith('grp_') ? chatId : ana!)).at(-1)).toBe(text));
    return held(by, chatId);
  };

  const direct = await ana!.page.evaluate(id => app._ensureDmChat(id).id, noe!.id);
  await set(direct, day);
  const first = await hears(noe!, direct, 'un');
  expect(first.duree).toBe(day);
  // A further message must not restart the lifetime: its start and the time it was set stay as
  // they were.
  expect(await hears(noe!, direct, 'deux')).toEqual(first);
  await noe!.page.evaluate(id => app.deleteChat(id), direct);
  // The conversation comes back with its lifetime and the original time of setting. Its start is
  // not compared.
  expect(await hears(noe!, direct, 'trois')).toMatchObject({ duree: day, at: first.at });
  await noe!.page.evaluate(id => app.deleteChat(id), direct);
  // Switched off while Noé has no such conversation, so he must learn it from the next message and
  // not fall back on the old day.
  await set(direct, 0);
  expect((await hears(noe!, direct, 'quatre')).duree).toBeUndefined();

  const group = await ana!.page.evaluate(id => app.createGroupChat({ name: 'Trio', memberIds: [id] }).id, noe!.id);
  await noe!.page.waitForFunction(id => app.chats.has(id), group);
  await set(group, day);
  // Lou joins after the lifetime was set and so never saw the change itself; she has to receive it
  // as part of the group's present state.
  await ana!.page.evaluate(([group, id]) => app.addGroupMembers(group!, [id!]), [group, lou!.id]);
  await lou!.page.waitForFunction(id => app.chats.has(id), group);
  expect((await hears(lou!, group, 'bienvenue')).duree).toBe(day);
});
