/*
 * Puts a wire that can fall silent between two people and the server, and checks that what both
 * write in the meantime arrives. The page clocks are driven by hand, so the order of outage, texts
 * and signs of life is the same in each run.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Lab } from './support/browser.ts';
import { eventually } from './support/eventually.ts';
import { befriend, Someone } from './support/people.ts';
import { TestServer } from './support/server.ts';
import { Wire } from './support/wire.ts';

let server: TestServer;
let wire: Wire;
let lab: Lab;
beforeAll(async () => {
  server = await TestServer.start();
  wire = await Wire.before(server.port);
  lab = await Lab.open(wire);
});
afterAll(async () => {
  await lab?.close();
  await wire?.close();
  await server?.stop();
});

test('what two people write while the network is gone without a word arrives once it is back', async () => {
  const people = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé')] as const;
  const [ana, noe] = people;
  await befriend(ana, noe);
  for (const person of people) await person.direct(false);

  // The signs of life are asked for every 25 s; the texts leave shortly before, and try the server's HTTP side too.
  const pass = (time: number) => Promise.all(people.map(({ page }) => page.clock.runFor(time)));
  for (const { page } of people) {
    // A timer that was set earlier does not follow the installed clock, so the pings are started
    // again under it.
    await page.clock.install();
    await page.evaluate(() => app.net!._startPing());
  }
  // 19 + 4.5 + 1.5 = 25 s: the wire is silent from 19 to 23.5, and the ping falls due at the very
  // end.
  await pass(19_000);
  wire.fallSilent();
  // Not awaited here, since sending may not finish before the wire is back.
  const sent = [ana.send(noe, 'is it you?'), noe.send(ana, 'are you there?')];
  await pass(4_500);
  wire.comeBack();
  await pass(1_500);
  await Promise.all(sent);
  for (const [person, other] of [
    [ana, noe],
    [noe, ana],
  ] as const) {
    // The two texts cross, so their order may differ between the two people.
    await eventually(async () => expect((await person.conversation(other)).toSorted()).toEqual(['are you there?', 'is it you?']));
  }
});
