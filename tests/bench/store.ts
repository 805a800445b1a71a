/*
 * Times two pages that run the store alone, as they exchange texts, empty a full mailbox and open
 * a long conversation. `benchStore` takes one pair of people through all of it in a fixed order,
 * and every step builds on the state the last one left: the direct link is measured first and then
 * given up. Times that span both pages are compared by the absolute clock, time origin plus
 * `performance.now()`; the others are taken within a single page.
 */
import type { Lab } from '../support/browser.ts';
import { befriend, Someone } from '../support/people.ts';
import { type Figure, under } from './figure.ts';

const WAITING = 1000;
const LONG = 10_000;
/**
 * Keep this even: `textTime` uses half of it as an index, here 25 of 0 to 49.
 */
const TEXTS = 50;
const TURNS = 3;

/** What the store takes of the time that a person waits: without screens, with everything else as in the application. */
export async function benchStore(lab: Lab): Promise<Figure[]> {
  const [ana, noe] = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé')];
  await befriend(ana, noe);
  // Without this wait the first texts could still go by the server and blur the figure for the
  // direct link.
  await ana.page.waitForFunction(id => app.peers!.isConnected(id), noe.id);
  const direct = await textTime(ana, noe);
  for (const person of [ana, noe]) await person.direct(false);
  const relayed = await textTime(ana, noe);
  const { time, longest } = await waitingTime(ana, noe);
  const opening = await openingTime(noe, ana);
  await Promise.all([ana, noe].map(({ page }) => page.context().close()));
  return [
    under('a text from one store to the other, direct link', direct, 50),
    under('a text from one store to the other, by the server', relayed, 50),
    under(`${WAITING.toLocaleString('en')} waiting messages taken in`, time, 3000),
    under('longest task meanwhile', longest, 50, longest ? `${longest} ms` : 'under 50 ms'),
    under(`a conversation of ${LONG.toLocaleString('en')} messages opened`, opening, 200),
  ];
}

/** From the call of `sendText` to the other page's `message` event, the middle one of many; the pages share one clock. */
async function textTime(from: Someone, to: Someone): Promise<number> {
  // The handle keeps the map alive in the page, where the listener goes on filling it after this
  // call has returned. It has to listen before the first text leaves.
  const arrivals = await to.page.evaluateHandle(() => {
    const times = new Map<string, number>();
    app.addEventListener('message', ({ detail: { message } }) =>
      times.set(message.id, performance.timeOrigin + performance.now()),
    );
    return times;
  });
  const departures = await from.page.evaluate(
    async ([id, texts]) => {
      const chat = app._ensureDmChat(id).id;
      const sent: [string, number][] = [];
      for (let n = 0; n < texts; n++) {
        // Taken before the call, so that the store's own work on the sender's side counts. The id
        // is known only afterwards, hence the pairs that are matched with the arrivals at the end.
        const begin = performance.timeOrigin + performance.now();
        sent.push([(await app.sendText(chat, `text ${n}`))!.id, begin]);
        await new Promise(resolve => setTimeout(resolve, 20));
      }
      return sent;
    },
    [to.id, TEXTS] as const,
  );
  await to.page.waitForFunction(([times, count]) => times.size >= count, [arrivals, TEXTS] as const);
  const arrived = new Map(await arrivals.evaluate(times => [...times]));
  // Numbers need the comparing function, as a plain sort would order them as text.
  return departures.map(([id, begin]) => arrived.get(id)! - begin).sort((a, b) => a - b)[TEXTS / 2]!;
}

/**
 * From the connection of a page that was closed until the last waiting message stands in the list, and the longest task; the best
 * of several turns over the same mailbox. In a group the messages are sent to this one member alone.
 */
export async function waitingTime(
  from: Someone,
  to: Someone,
  group: string | null = null,
): Promise<{ time: number; longest: number }> {
  // The position is read before anything is sent: it marks the place in the mailbox from which
  // each turn starts over.
  const position = await to.page.evaluate(() => {
    app.net!.disconnect();
    return app.mailboxSeq;
  });
  // The sender must have noticed the absence, or the texts would not be sent as to someone who is
  // away.
  await from.page.waitForFunction(id => !app.isOnline(id), to.id);
  await from.page.evaluate(
    async ([id, count, group]) => {
      const { messageId } = await load<typeof import('../../src/core/store/messages.ts')>('/src/core/store/messages.ts');
      const chat = app.chats.get(group ?? '') ?? app._ensureDmChat(id);
      const send = (text: string) => {
        if (!group) return app.sendText(chat.id, text);
        const message = { kind: 'text', text, msgId: messageId(app.me!.id), sentAt: Date.now() };
        return app._emit(id, 'message', app._bodyForChat(chat, message));
      };
      // All are sent at once. `takeIn` recognises them by the first word, so the two must change
      // together.
      await Promise.all(Array.from({ length: count }, (_, n) => send(`waiting ${n} ${'and so on '.repeat(10)}`)));
    },
    [to.id, WAITING, group] as const,
  );
  // The two minima are kept apart and may come from different turns.
  const best = { time: Number.POSITIVE_INFINITY, longest: Number.POSITIVE_INFINITY };
  for (let turn = 0; turn < TURNS; turn++) {
    // Only while nothing arrives: a connected page would move the position on, past what waits.
    await to.reload(false);
    // Each turn thus starts with no messages on the device and with the same ones still to come.
    await to.page.evaluate(async position => {
      const { db } = await load<typeof import('../../src/core/transport/db.ts')>('/src/core/transport/db.ts');
      await db.clear('messages');
      app.mailboxSeq = position;
    }, position);
    const { time, longest } = await takeIn(to);
    // `takeIn` ends with the last message event; the mailbox may have work left, which the next
    // reload would cut off.
    await to.page.waitForFunction(() => app._mail.upToDate);
    best.time = Math.min(best.time, time);
    best.longest = Math.min(best.longest, longest);
  }
  return best;
}

/**
 * Counts the awaited messages down and watches for long tasks meanwhile. Browsers report a task as
 * long only above 50 ms, so a `longest` of 0 means that none was reported, which `benchStore`
 * prints as "under 50 ms".
 */
function takeIn(on: Someone): Promise<{ time: number; longest: number }> {
  return on.page.evaluate(async count => {
    let longest = 0;
    const tasks = new PerformanceObserver(list => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    tasks.observe({ type: 'longtask' });
    const begin = performance.now();
    let left = count;
    const all = new Promise<void>(resolve => {
      app.addEventListener('message', ({ detail }) => {
        // Other messages, and those without a text, do not count; the thousandth that matches
        // brings `left` to 0.
        if (detail.message.text?.startsWith('waiting') && --left === 0) resolve();
      });
    });
    // Connecting is part of the measured time. Both listeners stand before it, so that no early
    // message is missed.
    await app.connect();
    await all;
    const time = performance.now() - begin;
    await new Promise(resolve => setTimeout(resolve, 100)); // tasks are told of after their end
    return { time, longest };
  }, WAITING);
}

/**
 * Writes the conversation straight into the database and reloads, so that `openChat` meets
 * messages which this page has not received itself. The result is a single measurement, not a
 * middle one.
 */
async function openingTime(on: Someone, peer: Someone): Promise<number> {
  await on.page.evaluate(
    async ([id, count]) => {
      const { db } = await load<typeof import('../../src/core/transport/db.ts')>('/src/core/transport/db.ts');
      const chatId = app._ensureDmChat(id).id;
      // Gives every message its own time, in order: the first lies ten seconds back, the last one
      // millisecond.
      const begin = Date.now() - count;
      const message = (n: number) => ({ id: `m_long${n}`, chatId, senderId: id, ts: begin + n, kind: 'text', text: `text ${n}` });
      await db.putMany('messages', Array.from({ length: count }, (_, n) => message(n)) as any[]);
    },
    [peer.id, LONG] as const,
  );
  await on.reload(false);
  return on.page.evaluate(async id => {
    // Looked up before the clock starts, so that only the opening is timed.
    const chat = app._ensureDmChat(id).id;
    const begin = performance.now();
    await app.openChat(chat);
    return performance.now() - begin;
  }, peer.id);
}
