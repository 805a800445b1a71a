/*
 * Runs followReminders against a simulated phone plugin and compares the reminders it holds with
 * those that should still ring. Each test starts from a cleared map and an empty device, announces
 * deadlines as messages, starts the following and then deletes, expires or blocks. The following
 * does its work in the background, so most expectations are polled until they hold.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BEN, CLEO, DAN, emptyDevice, reloadedDevice } from '../../../tests/support/empty-device.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { App } from '../../core/store/store.ts';
import type { DeleteBody, Message } from '../../core/store/types.ts';
import { db } from '../../core/transport/db.ts';
import { followReminders } from '../native/start-up.ts';

const HOUR = 3_600_000;

/** What the phone holds, by the ids. The modules look for the shell when they load. */
const held = vi.hoisted(() => {
  // Hoisted code runs before the imports of this module, so the bridge is in place by the time
  // start-up.ts loads.
  const held = new Map<string, string>();
  const KelvoNative = {
    // A reminder planned twice under one id replaces the first, so the size of the map counts
    // distinct ids.
    planifierRappel: async ({ id, titre }: { id: string; titre: string }) => ({ ok: !!held.set(id, titre) }),
    annulerRappel: async ({ id }: { id: string }) => ({ ok: held.delete(id) }),
  };
  Object.assign(globalThis, { kelvoPont: { plugins: { KelvoNative } } });
  return held;
});

let app: App;
beforeEach(async () => {
  held.clear();
  app = await emptyDevice();
});

/**
 * The message id is made from the title, so titles within one test must differ.
 */
const announce = async (peerId: string, titre: string, hours = 5) => {
  const { id: chatId } = app._ensureDmChat(peerId);
  const echeance = { titre, quand: Date.now() + hours * HOUR, details: '', rappel: true };
  const message = { id: `m:${titre}`, chatId, senderId: peerId, ts: Date.now(), kind: 'echeance', text: titre, echeance };
  return app._appendMessage({ ...message, state: 'read' } as Message);
};
/**
 * The held titles are sorted and the arguments are not, so callers must name them in sorted order.
 */
const rings = (...titles: string[]) =>
  eventually(() => expect([...held.values()].sort()).toEqual(titles.map(title => `Échéance : ${title}`)));

test('what is deleted, disappears or goes with its conversation no longer rings, and what cannot be read still does', async () => {
  const wrong = await announce(BEN, 'Erreur');
  const late = await announce(BEN, 'Erreur tardive');
  await announce(BEN, 'Examen');
  await announce(CLEO, 'Rendez-vous');
  const secret = await announce(DAN, 'Secret');
  // The conversation keeps messages for 24 hours. "Secret" is due after 5 and may ring; the one
  // due after 48 would outlive its message, so it is not expected below.
  app.chats.get(secret.chatId)!.ephemere = { duree: 86_400_000, depuis: secret.ts };
  await announce(DAN, 'Secret, et trop tard', 48);
  // The reloaded device reads its conversations from storage, so the ephemeral setting has to be
  // written first.
  for (const chat of app.chats.values()) await app._persistChat(chat);
  followReminders(app);
  await rings('Erreur', 'Erreur tardive', 'Examen', 'Rendez-vous', 'Secret');

  // A new page reads of the deletion before it does anything else
  app = reloadedDevice();
  await app._loadChats();
  const remove = ({ id }: Message) => app._receiveDelete(BEN, { kind: 'delete', targetId: id } as DeleteBody);
  await remove(wrong);
  const reading = vi.spyOn(db, 'getMany').mockRejectedValue(new Error('disk'));
  const warning = vi.spyOn(console, 'warn').mockReturnValue();
  followReminders(app);
  await eventually(() => expect(warning).toHaveBeenCalledWith('[kelva] messages des rappels illisibles', expect.anything()));
  // The deleted "Erreur" is still among the five: while messages cannot be read, nothing is
  // cancelled. The next deletion, with reading restored, clears both wrong ones.
  expect(held.size).toBe(5);
  reading.mockRestore();
  await remove(late);
  await rings('Examen', 'Rendez-vous', 'Secret');
  await app.deleteChat(app._ensureDmChat(CLEO).id);
  await rings('Examen', 'Secret');
  // 25 hours on, the 24 hours of "Secret" are over.
  await app._purgerEphemeres(Date.now() + 25 * HOUR);
  await rings('Examen');
});

test('who is blocked makes the phone ring no more, with a class every week either, until he is free again', async () => {
  const { senderId, chatId } = await announce(BEN, 'Je sais où tu habites');
  // One class for each day from 0 to 6, so the result does not depend on the weekday of the run.
  const entrees = [0, 1, 2, 3, 4, 5, 6].map(jour => ({ jour, debut: '03:00', fin: '04:00', matiere: 'Moi', lieu: '' }));
  const planning = { id: 'm_p', chatId, senderId, ts: 1, kind: 'planning', text: '', planning: { entrees }, state: 'read' };
  await app._appendMessage(planning as unknown as Message);
  await announce(CLEO, 'Examen');
  await app._putContact({ id: BEN, name: 'Ben', avatar: null, bio: '', added: true });
  followReminders(app);
  // The two deadlines alone would give 2, so a count above 7 shows that classes ring as well.
  await eventually(() => expect(held.size).toBeGreaterThan(7));
  vi.spyOn(app._net(), 'api').mockResolvedValue({});
  app._emit = async () => 'sent';
  await app.blockContact(BEN);
  await rings('Examen');
  // No message is announced again: the reminders come back from what the device still has.
  await app.blockContact(BEN, false);
  await eventually(() => expect(held.size).toBeGreaterThan(7));
});
