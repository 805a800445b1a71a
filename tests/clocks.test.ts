import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { browser, server } from './support/stage.ts';
import { introduce, Visitor } from './support/visitor.ts';

const HOUR = 3_600_000;

/** Somebody whose clock is off by some hours, and who can pass a minute at once. */
async function join(name: string, hours: number): Promise<Visitor> {
  const visitor = await Visitor.arrive(browser, server);
  await visitor.page.addInitScript(off => {
    const { now } = Date;
    let minutes = 0;
    Date.now = () => now() + off + minutes * 60_000;
    addEventListener('minute', () => {
      minutes += 1;
    });
  }, hours * HOUR);
  await visitor.page.reload();
  await visitor.signUp(name);
  return visitor;
}

test.each([5, -5])('two who write to each other read both in their order though one clock is %i hours off', async hours => {
  const people = [await join('Ana', hours), await join('Ben', 0)];
  await introduce(people[0]!, people[1]!);
  const ids = await Promise.all(people.map(person => person.online()));
  const shown = (index: number) =>
    people[index]!.page.evaluate(
      id => {
        const { id: chatId, lastMessage } = kelvo.app._ensureDmChat(id!);
        return [...kelvo.app.messagesOf(chatId), lastMessage].map(message => message?.text);
      },
      ids[1 - index],
    );
  const said: string[] = [];
  for (const text of ['Tu viens ?', 'Où ça ?', 'À la gare', 'J’arrive']) {
    const writer = said.length % 2;
    for (const { page } of people) await page.evaluate(() => dispatchEvent(new Event('minute')));
    const write = ([id, text]: string[]) => kelvo.app.sendText(kelvo.app._ensureDmChat(id!).id, text!);
    await people[writer]!.page.evaluate(write, [ids[1 - writer]!, text]);
    said.push(text);
    for (const index of [0, 1]) await eventually(async () => expect(await shown(index)).toEqual([...said, text]));
  }
});
