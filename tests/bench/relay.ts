/*
 * Compares the throughput of the server with that of a bare one started as a child process. The
 * same two people connect to both, and the servers take turns with the same load, so a slow spell
 * of the machine is less likely to hit just one. The best turn of each gives the figures.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { type Device, Person } from '../support/person.ts';
import type { TestServer } from '../support/server.ts';
import { type Figure, under } from './figure.ts';

const COUNT = 1000;
const TURNS = 5;

/** 1,000 envelopes of 1 KB from one socket to another and onto the disk, beside a bare server with one insert for each. */
export async function benchRelay(server: TestServer): Promise<Figure[]> {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  const bare = fork(join(import.meta.dirname, 'bare-server.ts'), { execArgv: ['--import', 'tsx'] });
  // The child's first message is its port, so nothing connects before the child has reported it.
  const [port] = await once(bare, 'message');
  // The derived object keeps the person's identity and shadows `server` alone, so one person can
  // connect to two servers while the original stays unchanged.
  const at = (person: Person, url: string) => Object.assign(Object.create(person) as Person, { server: { url } }).connect();
  const roads = await Promise.all([server.url, `http://localhost:${port}`].map(url => Promise.all([at(ada, url), at(bob, url)])));
  const best = [Infinity, Infinity];
  for (let turn = 0; turn < TURNS; turn++) {
    for (const [road, [from, to]] of roads.entries()) best[road] = Math.min(best[road]!, await send(ada, bob, from, to));
  }
  await Promise.all(roads.flat().map(device => device.close()));
  bare.disconnect();
  // Turns milliseconds for 1000 envelopes into a rate: 500 ms gives 2000 a second.
  const [ours, theirs] = best.map(time => Math.round((1000 * COUNT) / time)) as [number, number];
  return [
    under('1,000 envelopes of 1 KB through the server', best[0]!, 2000),
    {
      label: 'envelopes a second',
      value: `${ours}, ${(ours / theirs).toFixed(1)} times a bare server with one insert each (${theirs})`,
      goal: 'as fast',
      ok: ours >= theirs,
    },
  ];
}

async function send(ada: Person, bob: Person, from: Device, to: Device): Promise<number> {
  // Built before the clock starts, so making envelopes is not part of the time.
  const envelopes = Array.from({ length: COUNT }, () => ada.envelope(bob.id, 'x'.repeat(1024)));
  const last = envelopes.at(-1)?.id;
  const begin = performance.now();
  for (const env of envelopes) from.send({ t: 'relay', env });
  // Waits for both ends, as the sender's last acknowledgement and the receiver's last envelope may
  // come in either order.
  await Promise.all([from.next('relay:ack', frame => frame.id === last), to.next('envelope', frame => frame.env.id === last)]);
  const time = performance.now() - begin;
  // The awaited last frame is not expected among the rest, which leaves 999 on each side. Any
  // other number stops the benchmark.
  if (from.frames.length !== COUNT - 1 || to.frames.length !== COUNT - 1) throw new Error('envelopes were lost');
  // Both devices are used again next turn, and leftover frames would upset its count.
  from.frames.length = to.frames.length = 0;
  return time;
}
