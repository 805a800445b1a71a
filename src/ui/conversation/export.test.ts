/*
 * Checks the export from its small pieces up to a finished file. Tables of cases pin down the file
 * name and the one-line reading of a message. A page built from given messages is then parsed
 * again, so the assertions look at real elements rather than at a string. The last test goes
 * through the stored history and catches the file where the browser is asked for its URL.
 */
import { expect, test, vi } from 'vitest';
import { BEN, emptyDevice } from '../../../tests/support/empty-device.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { $, $$ } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { exporterConversation, exporterConversationChat, nomFichierExport, texteMessage } from './export.ts';

const message = (fields: object) => ({ id: 'm', senderId: BEN, kind: 'text', text: '', ts: 0, ...fields }) as Message;

// The last row has 59 letters, a space and 20 more: the space becomes a dash, and the cut at 60
// characters comes after the trimming of dashes, so that dash stays at the end.
test.each([
  ['Famille / Amis', 'Famille-Amis'],
  [' a\u0007\tb ', 'a-b'],
  ['', 'conversation'],
  [' "?*" ', 'conversation'],
  [`${'é'.repeat(59)} ${'x'.repeat(20)}`, `${'é'.repeat(59)}-`],
])('a conversation called %j makes a file that every system can keep', (name, base) => {
  // The date is built from local parts and read back as local parts, so the result is the same in
  // every time zone. Month 2 is March.
  expect(nomFichierExport(name, new Date(2026, 2, 7).getTime())).toBe(`kelvo-${base}-2026-03-07.html`);
});

// The first two rows also fix the precedence: a deleted reply reads as deleted, not as part of a
// thread.
test.each([
  [{ deleted: true, threadId: 'x', text: 'a' }, '[message supprimé]'],
  [{ threadId: 'x', text: 'a' }, '[fil] a'],
  [{ kind: 'image' }, '[photo]'],
  [{ kind: 'image', text: 'Mer' }, '[photo] Mer'],
  [{ kind: 'voice', attachment: { duration: 12.2 } }, '[vocal 12s]'],
  [{ kind: 'voice', attachment: {} }, '[vocal]'],
  [{ kind: 'file', attachment: { name: 'a.pdf' } }, '[fichier] a.pdf'],
  [{ kind: 'echeance', echeance: { titre: 'Partiel' }, text: 'x' }, '[échéance] Partiel'],
  [{ kind: 'sondage', text: 'Quand ?' }, '[sondage] Quand ?'],
  [{ kind: 'capsule', capsule: { texte: 'scellé', openAt: Date.now() + 3_600_000 } }, ''],
  [{ kind: 'capsule', capsule: { texte: 'ouvert', openAt: 1 } }, 'ouvert'],
])('%j reads %j', (fields, line) => {
  expect(texteMessage(message(fields))).toBe(line);
});

test('what people wrote is text in the page, never markup', () => {
  const evil = '<img src=x onerror=alert(1)>';
  const { html, nombre } = exporterConversation({
    chat: { name: evil },
    messages: [
      message({ text: `${evil}\n& fin`, ts: new Date(2026, 2, 7, 8, 9, 10).getTime() }),
      message({ text: 'note', system: true }),
      message({ senderId: 'moi', kind: 'call', text: 'Appel manqué', ts: 1e300 }),
    ],
    nomDe: () => evil,
    moi: 'moi',
  });
  const page = new DOMParser().parseFromString(html, 'text/html');
  expect([nombre, page.images.length, page.scripts.length, page.title]).toEqual([2, 0, 0, `Kelvo — ${evil}`]);
  const [first, own] = $$('article', page);
  expect([$('strong', first)!.textContent, $('time', first)!.textContent]).toEqual([evil, '07/03/2026 08:09:10']);
  expect($('p', first)!.innerHTML).toBe('&lt;img src=x onerror=alert(1)&gt;<br>&amp; fin');
  expect([own!.className, own!.textContent]).toEqual(['msg moi', 'Moi[appel] Appel manqué']);
});

test('the whole stored conversation is exported, oldest first, though it was never opened', async () => {
  const app = await emptyDevice();
  const chatId = 'dm';
  app.chats.set(chatId, { id: chatId, name: 'Ben' } as Chat);
  await db.putMany(
    STORES.MESSAGES,
    Array.from({ length: 1200 }, (_, n) => message({ id: `m${n}`, chatId, ts: n + 1, text: `n° ${n}` })),
  );
  const saved = vi.spyOn(URL, 'createObjectURL');
  expect(await exporterConversationChat({ app } as Ui, chatId)).toBe(true);
  const page = new DOMParser().parseFromString(await (saved.mock.calls[0]![0] as File).text(), 'text/html');
  const lines = $$('article p', page).map(({ textContent }) => textContent);
  expect([lines.length, lines[0], lines.at(-1)]).toEqual([1200, 'n° 0', 'n° 1199']);
  // Exporting leaves the conversation out of the messages held in memory.
  expect(app.messages.has(chatId)).toBe(false);
  expect(await exporterConversationChat({ app } as Ui, 'unknown')).toBe(false);
});
