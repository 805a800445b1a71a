import { expect, test } from 'vitest';
import { eventually } from './support/eventually.ts';
import { lab, server } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

// Two people with three devices, or a group with five, write while links, pages and the server come and go. For a long run:
// SEEDS=1,2,3 STEPS=300 npx vitest run --project journeys tests/random.test.ts
const SEEDS = (process.env.SEEDS ?? '21').split(',').map(Number);
const STEPS = Number(process.env.STEPS ?? 60);

interface Written {
  device: Someone;
  id: string;
  text: string | null;
}

test.each(SEEDS.flatMap(seed => [[seed, 'two people'] as const, [seed, 'a group'] as const]))(
  'whatever happens on the way, all devices show the same conversation in the end (seed %i, %s)',
  { timeout: 120_000 + STEPS * 4000 },
  async (seed, who) => {
    let state = seed;
    const random = () => {
      state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
      return state / 2 ** 32;
    };
    const pick = <T>(list: T[]) => list[Math.floor(random() * list.length)];

    const phone = await Someone.join(lab, 'Ana');
    const noe = await Someone.join(lab, 'Noé');
    await befriend(phone, noe);
    const devices = [phone, await phone.otherDevice(), noe];
    let group = '';
    if (who === 'a group') {
      const lou = await Someone.join(lab, 'Lou');
      await befriend(phone, lou);
      devices.push(await noe.otherDevice(), lou);
      group = await phone.page.evaluate(memberIds => app.createGroupChat({ memberIds }).id, [noe.id, lou.id]);
      for (const { page } of devices) await page.waitForFunction(id => app.chats.get(id)?.members.length === 3, group);
    }
    /** The conversation as `Someone` names it: the group, or the other person. */
    const chatOn = (device: Someone) => group || (device === noe ? phone : noe).id;
    const written: Written[] = [];
    const steps: string[] = [];
    let up = true;

    const actions: [weight: number, name: string, act: (device: Someone) => Promise<unknown>][] = [
      [
        60,
        'write',
        async device => {
          const message: Written = { device, id: '', text: `text ${written.length + 1}` };
          message.id = await device.send(chatOn(device), message.text!);
          written.push(message);
        },
      ],
      [8, 'edit', () => change(pick(written.filter(({ text }) => text)), random() < 0.5 ? null : `edited ${steps.length}`)],
      [8, 'react', device => react(device, pick(written.filter(({ text }) => text)))],
      [8, 'cut the socket', device => device.page.evaluate(() => app.net!._dropSocket(app.net!.ws, 'test'))],
      [6, 'relay only', device => device.direct(false)],
      [4, 'direct again', device => device.direct(true)],
      [4, 'a link that swallows', device => device.page.evaluate(() => void Object.assign(app.peers!, { send: () => true }))],
      [4, 'everything arrives late and twice', device => device.late()],
      [
        6,
        'reload',
        async device => {
          await device.reload(false);
          await device.page.evaluate(() => void app.connect().catch(() => {}));
        },
      ],
      [
        6,
        'kill or start the server',
        () => {
          up = !up;
          return up ? server.start() : server.kill();
        },
      ],
    ];

    /** Its author's device edits a message, or deletes it for everyone. */
    async function change(message: Written | undefined, text: string | null): Promise<void> {
      if (!message) return;
      const { device, id } = message;
      message.text = text;
      await device.page.evaluate(
        async ([peer, id, text]) => {
          const chat = peer!.startsWith('grp_') ? peer! : app._ensureDmChat(peer!).id;
          await app.openChat(chat);
          const told = text ? app.editMessage(chat, id!, text) : app.deleteMessage(chat, id!, true);
          await Promise.race([told, new Promise(resolve => setTimeout(resolve, 100))]);
        },
        [chatOn(device), id, text],
      );
    }

    /** Each device has an emoji of its own: two that change the same one at once need not agree. */
    async function react(device: Someone, message: Written | undefined): Promise<void> {
      if (!message) return;
      await device.page.evaluate(
        async ([peer, id, emoji]) => {
          const chat = peer!.startsWith('grp_') ? peer! : app._ensureDmChat(peer!).id;
          await app.openChat(chat);
          await Promise.race([app.react(chat, id!, emoji!), new Promise(resolve => setTimeout(resolve, 100))]);
        },
        [chatOn(device), message.id, ['👍', '🎉', '😀', '🐸', '🐻'][devices.indexOf(device)]!],
      );
    }

    /** What a device shows: texts with their reactions. */
    const shownOn = (device: Someone) =>
      device.page.evaluate(async peer => {
        const messages = await app.openChat(peer.startsWith('grp_') ? peer : app._ensureDmChat(peer).id);
        return messages
          .filter(({ system, deleted }) => !system && !deleted)
          .map(({ text, reactions }) => [text, ...Object.keys(reactions ?? {}).toSorted()].join(' '));
      }, chatOn(device));

    const total = actions.reduce((sum, [weight]) => sum + weight, 0);
    for (let step = 0; step < STEPS; step++) {
      let left = random() * total;
      const [, name, act] = actions.find(([weight]) => {
        left -= weight;
        return left < 0;
      })!;
      const device = pick(devices)!;
      steps.push(`${devices.indexOf(device)}: ${name}`);
      await act(device);
      if (random() < 0.3) await new Promise(resolve => setTimeout(resolve, random() * 300));
    }

    if (!up) await server.start();
    await Promise.all(devices.map(device => device.connect()));
    const expected = written.flatMap(({ text }) => text ?? []).toSorted();
    await eventually(async () => {
      for (const device of devices) await device.page.evaluate(() => app._flushOutbox(null, { force: true }));
      const [first, ...others] = await Promise.all(devices.map(shownOn));
      expect(first!.map(line => line.replace(/ \p{Emoji_Presentation}.*/u, '')).toSorted(), steps.join('\n')).toEqual(expected);
      for (const other of others) expect(other).toEqual(first);
      const states = await Promise.all(written.filter(({ text }) => text).map(({ device, id }) => device.state(id)));
      expect(new Set(states)).toEqual(new Set(['delivered']));
    });
    for (const device of devices) await device.page.context().close();
  },
);
