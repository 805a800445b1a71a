/*
 * Runs `programmerRappels` at chosen instants against a device made anew for each test, with a
 * fake in place of the phone. Messages are written through the app, `handed` returns the alarms
 * offered at one instant, and the tests compare their texts and their minutes after `NOON`. The
 * new app matters also because the scheduler remembers, for each store, what was taken.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BEN, emptyDevice } from '../../../tests/support/empty-device.ts';
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { ajouterFiche } from '../../core/study/fiches.ts';
import { setLanguage } from '../../i18n/index.ts';
import { programmerRappels } from './rappels.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/** A Monday. */
const NOON = new Date(2026, 10, 16, 12).getTime();

let app: App;
let chatId: string;
beforeEach(async () => {
  setLanguage('fr');
  app = await emptyDevice();
  chatId = app._ensureDmChat(BEN).id;
  // A conversation quiet for more than 90 days is passed over, so its last activity is tied to the
  // clock of the tests.
  app.chats.get(chatId)!.updatedAt = NOON;
});

/**
 * The kind is also the name of the field that holds the payload. A second message of the same kind
 * needs an `id` of its own.
 */
const write = (kind: Message['kind'], payload: object, id = `m_${kind}`) =>
  app._appendMessage({ id, chatId, senderId: BEN, ts: NOON - DAY, kind, text: '', state: 'read', [kind]: payload } as Message);

/** What the phone is handed at an instant. */
async function handed(maintenant: number, accepts = true) {
  const planifier = vi.fn().mockResolvedValue(accepts);
  const count = await programmerRappels(app, { planifier, maintenant });
  const alarms = planifier.mock.calls.map(([alarm]) => alarm);
  // Refused alarms are offered but not counted.
  expect(count).toBe(accepts ? alarms.length : 0);
  return alarms;
}

test('each reminder says what is to come and when; what only the disk holds is reminded of as well', async () => {
  // 15:00. The alarms below come 60 minutes before deadlines and tasks, and 30 before meetings and
  // lessons: 180 - 60 = 120 and 180 - 30 = 150.
  const quand = NOON + 3 * HOUR;
  await write('echeance', { titre: 'Partiel', quand, details: '' });
  await write('devoir', { titre: 'Exercices', consigne: 'p. 4', echeance: quand });
  await write('reunion', { titre: 'Bilan', quand, ordreDuJour: [] });
  await write('tache', { titre: 'Affiche', echeance: quand, etat: 'a-faire' });
  const entree = { jour: 0, debut: '16:00', fin: '17:00', matiere: 'Droit' };
  await write('planning', {
    entrees: [
      { ...entree, lieu: 'B2' },
      { ...entree, debut: '17:00' },
    ],
  });
  await ajouterFiche({ question: 'Capitale ?', reponse: 'Oslo' }, NOON);
  // Leaves the messages on the disk only; the last check on `messages` shows that reading them
  // there does not load them again.
  app.messages.clear();
  const alarms = await handed(NOON);
  const texts = alarms.map(({ titre, corps, quand: at }) => [`${titre}|${corps}`.replace(/\s/g, ' '), (at - NOON) / MINUTE]);
  expect(texts).toEqual([
    ['Devoir : Exercices|À rendre 16 nov., 15:00', 120],
    ['Échéance : Partiel|C’est bientôt.', 120],
    ['Tâche : Affiche|Échéance 16 nov., 15:00', 120],
    ['Réunion : Bilan|Commence à 16 nov., 15:00', 150],
    ['Cours : Droit|Commence à 16:00 · B2', 210],
    ['Cours : Droit|Commence à 17:00', 270],
    ['Réviser : 1 fiche(s)|Tes fiches t’attendent — quelques minutes suffisent.', 360],
  ]);
  expect(alarms.map(alarm => alarm.chatId)).toEqual([...Array(6).fill(chatId), '']);
  expect(app.messages.size).toBe(0);

  // Without an account there is no reminder of cards, and after 91 days the conversation is too
  // quiet.
  app.me = null;
  app.chats.get(chatId)!.updatedAt = NOON - 91 * DAY;
  expect(await handed(NOON)).toEqual([]);
});

test('over two days, with a run every few minutes, everything rings once and at its time', async () => {
  const exam = NOON + 27 * HOUR;
  await write('echeance', { titre: 'Partiel', quand: exam });
  await write('planning', { entrees: [{ jour: 1, debut: '08:00', fin: '09:00', matiere: 'Droit' }] });
  // Due at minute 320, but written at 308, when the usual hour before has passed; it rings two
  // minutes later, at 310.
  const late = { titre: 'Oral', quand: NOON + 5 * HOUR + 20 * MINUTE };
  const pending = new Map<string, number>();
  const rung: [string, number][] = [];
  for (let now = NOON; now < NOON + 2 * DAY; now += 7 * MINUTE) {
    // Due alarms ring before new ones are handed over, for the same id would overwrite them.
    for (const [id, at] of pending) {
      if (at > now) continue;
      pending.delete(id);
      rung.push([id.split(':')[0]!, (at - NOON) / MINUTE]);
    }
    if (now === NOON + 308 * MINUTE) await write('echeance', late, 'm_late');
    for (const { id, quand } of await handed(now)) pending.set(id, quand);
  }
  expect(rung).toEqual([
    ['echeance', 310],
    ['planning', 19.5 * 60],
    ['echeance', 26 * 60],
  ]);
  // What is left is the lesson of the following week, under the same id.
  expect([...pending.keys()]).toEqual(['planning:m_planning:1:08:00']);
});

test('a reminder that the phone has refused is handed again', async () => {
  await write('echeance', { titre: 'Partiel', quand: NOON + 30 * MINUTE });
  const at = async (now: number, accepts: boolean) => (await handed(now, accepts)).map(({ quand }) => (quand - NOON) / MINUTE);
  // A refused instant is not kept: the first try offers minute 2, the next one 5 + 2 = 7. Once
  // taken, 7 stays, though a new count at minute 6 would give 8.
  expect([await at(NOON, false), await at(NOON + 5 * MINUTE, true), await at(NOON + 6 * MINUTE, true)]).toEqual([[2], [7], [7]]);
  expect(await at(NOON + 7 * MINUTE, true)).toEqual([]);
});
