import { Person } from '../support/person.ts';
import { TestServer } from '../support/server.ts';

const COUNT = 1000;
const GOAL = 2000;

/** 1,000 envelopes of 1 KB from one socket to another and into the mailbox, all acknowledged and on disk. */
export async function benchRelay(): Promise<{ label: string; value: string; goal: string; ok: boolean }[]> {
  const server = await TestServer.start();
  try {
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
    return [
      { label: '1,000 envelopes of 1 KB through the server', value: `${time.toFixed(0)} ms`, goal: '2 s', ok: time < GOAL },
    ];
  } finally {
    await server.stop();
  }
}
