/*
 * Checks what a report on a message says and how it leaves. The table puts messages of several
 * kinds through `reportDetails`, which tells them as plain text or as a file. The last test sends
 * a report through a fake network that keeps the request body, then compares the signed payload
 * with those same details.
 */
import { expect, test } from 'vitest';
import { generateIdentity, verify } from '../../transport/crypto.ts';
import { App } from '../store.ts';
import type { Account, Message } from '../types.ts';
import { reportDetails } from './report.ts';

const ANA = 'kl-AAAA-AAAA';
const BEN = 'kl-BBBB-BBBB';

/**
 * The text defaults to the id, and `fields` override whatever a case needs.
 */
const message = (id: string, fields: object = {}) => ({ id, senderId: BEN, ts: 1, kind: 'text', text: id, ...fields }) as Message;

async function setUp() {
  const app = new App();
  app.me = { id: ANA, identity: await generateIdentity() } as Account;
  const chatId = app._ensureDmChat(BEN).id;
  return { app, chatId };
}

// An `openAt` of 1 is long past, so the capsule's words are told; 1e15 is far ahead, so only its
// seal is. The file row shows what replaces an empty name, an empty type and a negative size.
test.each([
  [
    { kind: 'contact', text: '', contact: { id: BEN, name: 'Ben' } },
    { kind: 'text', text: 'Contact partagé : Ben' },
  ],
  [
    { kind: 'position', text: '', position: { label: '' } },
    { kind: 'text', text: 'Position partagée' },
  ],
  [
    { kind: 'position', text: '', position: { label: 'Gare' } },
    { kind: 'text', text: 'Position partagée : Gare' },
  ],
  [
    { kind: 'capsule', text: '', capsule: { texte: 'Idiot', openAt: 1 } },
    { kind: 'text', text: 'Idiot' },
  ],
  [
    { kind: 'capsule', text: '', capsule: { texte: 'Idiot', openAt: 1e15 } },
    { kind: 'text', text: 'Capsule scellée' },
  ],
  [
    { kind: 'sondage', text: 'Qui ?' },
    { kind: 'text', text: 'Qui ?' },
  ],
  [
    { kind: 'file', text: null, attachment: { name: '', mime: '', size: -1 } },
    { kind: 'file', text: '', attachment: { name: 'pièce jointe', mime: 'application/octet-stream', size: 0 } },
  ],
])('%j is reported as %j', async (fields, told) => {
  const { app, chatId } = await setUp();
  expect(reportDetails(app, chatId, message('m_1', fields)).message).toEqual({ id: 'm_1', senderId: BEN, ts: 1, ...told });
});

test('what is signed is what the preview shows: the message and the five texts before it', async () => {
  const { app, chatId } = await setUp();
  const texts = Array.from({ length: 7 }, (_, index) => message(`m_${index}`));
  // These stand between the texts and the reported message, so they would take places in the
  // context if they counted.
  const noise = [message('m_a', { deleted: true }), message('m_b', { text: ' ' }), message('m_c', { kind: 'system' })];
  const reported = message('m_bad', { text: 'x'.repeat(5000) });
  app.messages.set(chatId, [...texts, ...noise, reported, message('m_after')]);
  const notices: string[] = [];
  app.addEventListener('toast', ({ detail }) => notices.push(detail.code));
  let body: any;
  let refused = false;
  app._net = () =>
    ({
      api: async (_path: string, request: any) => {
        body = request.body;
        if (refused) throw new Error('HTTP 503');
        return { ok: true };
      },
    }) as any;

  // One space and 600 letters must give exactly 500 letters: trimming after the cut would leave
  // 499.
  const send = () => app.reportMessage({ chatId, msg: reported, reason: 'spam', comment: ` ${'c'.repeat(600)}` });
  expect(await send()).toEqual({ ok: true });
  // The signature is checked against the payload string as sent, before it is parsed.
  expect(await verify(app.me!.identity.sign.public, body.payload, body.signature)).toBe(true);
  const payload = JSON.parse(body.payload);
  expect(payload).toMatchObject({ reporter: ANA, comment: 'c'.repeat(500), chat: { type: 'direct', groupId: null } });
  expect(payload).toMatchObject(reportDetails(app, chatId, reported));
  expect(payload.message.text).toHaveLength(4000);
  expect(payload.context.map(({ id }: Message) => id)).toEqual(['m_2', 'm_3', 'm_4', 'm_5', 'm_6']);

  // A failed request must both reject and raise a notice; the list still holds the one from the
  // success before.
  refused = true;
  await expect(send()).rejects.toThrow('HTTP 503');
  expect(notices).toEqual(['report.sent', 'report.failed']);
});
