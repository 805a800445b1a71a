import { Person } from '../support/person.ts';
import type { TestServer } from '../support/server.ts';
import { type Figure, under } from './figure.ts';

const COUNT = 1000;

/** 1,000 envelopes of 1 KB from one socket to another and into the mailbox, all acknowledged and on disk. */
export async function benchRelay(server: TestServer): Promise<Figure[]> {
  const [ada, bob] = [await Person.create(server), await Person.create(server)];
  const [from, to] = [await ada.connect(), await bob.connect()];
  const body = 'x'.repeat(1024);
  const envelopes = Array.from({ length: COUNT }, () => ada.envelope(bob.id, body));
  const begin = performance.now();
  for (const env of envelopes) from.send({ t: 'relay', env });
  const last = envelopes.at(-1)?.id;
  await Promise.all([from.next('relay:ack', frame => frame.id === last), to.next('envelope', frame => frame.env.id === last)]);
  const time = performance.now() - begin;
  if (from.frames.length !== COUNT - 1 || to.frames.length !== COUNT - 1) throw new Error('envelopes were lost');
  await Promise.all([from.close(), to.close()]);
  return [under('1,000 envelopes of 1 KB through the server', time, 2000)];
}
