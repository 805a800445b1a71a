import type * as Crypto from '../../src/core/transport/crypto.ts';
import type { Lab } from '../support/browser.ts';
import type { Figure } from './figure.ts';

/** Envelope bodies sealed and opened one after the other, beside bare AES-GCM over the same bytes in the same page. */
export async function benchCrypto(lab: Lab): Promise<Figure[]> {
  const page = await lab.page();
  const rates = await page.evaluate(async () => {
    const { decryptJson, encryptJson, generateIdentity, sharedKey } = await load<typeof Crypto>('/src/core/transport/crypto.ts');
    const [ana, ben] = await Promise.all([generateIdentity(), generateIdentity()]);
    const key = await sharedKey(ana.ecdh.private, ben.ecdh.public, 'kl-AAAA-AAAA', 'kl-BBBB-BBBB');
    const message = {
      from: 'kl-AAAA-AAAA',
      sentAt: Date.now(),
      kind: 'text',
      id: 'm_0123456789abcdef',
      text: 'Bonjour ! '.repeat(20),
    };
    const bytes = new TextEncoder().encode(JSON.stringify(message));

    const envelope = async () => {
      await decryptJson(key, await encryptJson(key, message));
    };
    const bare = async () => {
      const iv = crypto.getRandomValues(new Uint8Array(12));
      await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, bytes));
    };
    const timed = async (work: () => Promise<void>) => {
      const start = performance.now();
      for (let round = 0; round < 1000; round++) await work();
      return performance.now() - start;
    };
    // In turns and the best of each, so that a busy moment of the machine does not fall on one side alone.
    let [ours, platform] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
    for (let turn = 0; turn < 5; turn++) {
      platform = Math.min(platform, await timed(bare));
      ours = Math.min(ours, await timed(envelope));
    }
    return { ours: 1_000_000 / ours, platform: 1_000_000 / platform };
  });
  await page.context().close();
  const figure = (rate: number) => `${Math.round(rate).toLocaleString('en')}/s`;
  const share = Math.round((100 * rates.ours) / rates.platform);
  return [
    {
      label: 'envelopes sealed and opened',
      value: `${figure(rates.ours)}, ${share} % of bare WebCrypto (${figure(rates.platform)})`,
    },
  ];
}
