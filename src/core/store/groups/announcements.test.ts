/*
 * Checks sendAnnonce on one device whose sending step is replaced by a recorder, so a refusal can
 * be shown to send nothing. The device belongs to ANA, who is an admin of the first group only.
 */
import { expect, test } from 'vitest';
import { ANA, BEN, emptyDevice } from '../../../../tests/support/empty-device.ts';

test('only an admin of a group publishes, and only a text of 1 to 2,000 characters', async () => {
  const app = await emptyDevice();
  const sent: object[] = [];
  app._dispatchMessage = async (_chat, _message, body) => void sent.push(body);
  const led = app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN], admins: [ANA] }).id;
  const joined = app._ensureGroupChat({ groupId: 'g_2', members: [ANA, BEN], admins: [BEN] }).id;
  const dm = app._ensureDmChat(BEN).id;
  const refused: [chatId: string, texte: string, code: string][] = [
    [led, ' \n', 'annonce_invalide'],
    [led, 'x'.repeat(2001), 'annonce_invalide'],
    [dm, 'Examen lundi', 'groupe_inconnu'],
    ['grp_?', 'Examen lundi', 'groupe_inconnu'],
    [joined, 'Examen lundi', 'droit_insuffisant'],
  ];
  for (const [chatId, texte, code] of refused) await expect(app.sendAnnonce(chatId, texte)).rejects.toMatchObject({ code });
  expect(sent).toEqual([]);

  // The blanks around the text do not count: 2 + 2000 + 1 characters are passed in, and the 2000
  // left after trimming are just within the limit.
  const message = await app.sendAnnonce(led, `  ${'x'.repeat(2000)}\n`);
  expect(message).toMatchObject({ kind: 'annonce', text: 'x'.repeat(2000), senderId: ANA });
  expect(sent).toMatchObject([{ kind: 'annonce', text: message.text, msgId: message.id }]);
});
