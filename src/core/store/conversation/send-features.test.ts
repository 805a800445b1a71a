/*
 * Exercises the tools of a group conversation, such as polls, tasks, meetings, quizzes and
 * capsules, from the side of ANA, whose device starts empty before each test. Her own actions go
 * through the app's methods, while `receive` plays what BEN sends, often with a clock that is
 * ahead. Sending is stubbed, so the assertions look at what the device holds: the order of
 * answers, the payloads kept after checking, and the refusals by their codes.
 */
import { beforeEach, expect, test } from 'vitest';
import { ANA, BEN, emptyDevice } from '../../../../tests/support/empty-device.ts';
import { bilanPresence, decisionsDe, presencesDe } from '../../coordination/meeting-records.ts';
import { etatCourant } from '../../coordination/task-list.ts';
import { reponsesAuQuiz } from '../../study/quiz-results.ts';
import { db, STORES } from '../../transport/db.ts';
import { createEnvelope } from '../../transport/protocol.ts';
import type { App } from '../store.ts';
import type { EditBody, Message, MessageBody } from '../types.ts';

/**
 * Has to match the conversation that `_ensureGroupChat` makes for the group `g_1` below.
 */
const GROUP = 'grp_g_1';
const HOUR = 3_600_000;

let app: App;
beforeEach(async () => {
  app = await emptyDevice();
  // Nothing leaves the device: storing is what these tests look at, so dispatch and receipts do
  // nothing.
  app._dispatchMessage = async () => {};
  app._sendReceipt = async () => {};
  app._ensureGroupChat({ groupId: 'g_1', members: [ANA, BEN] });
  await app.openChat(GROUP);
});

const envelope = createEnvelope({ from: BEN, to: ANA, type: 'message', body: { iv: '', ct: '' } });
/**
 * `body` is spread last, so a test can replace the default `sentAt` or `text`.
 */
const receive = (body: object) =>
  app._receiveMessage(BEN, { groupId: 'g_1', sentAt: Date.now(), text: '', ...body } as MessageBody, envelope);
const tache = {
  titre: 'Devis',
  details: '',
  assigneA: null,
  echeance: Date.now(),
  priorite: 'normale',
  etat: 'a-faire',
  reunionId: null,
} as const;
const reunion = { titre: 'Point', ordreDuJour: ['Budget'], quand: 5, dureeMin: 30 };

test('a change counts though somebody whose clock is ahead has made the one before', async () => {
  const task = await app.envoyerTache(GROUP, tache);
  const meeting = await app.envoyerReunion(GROUP, reunion);
  const sentAt = Date.now() + HOUR;
  // This change is dated an hour ahead. If the next one were dated by the local clock, it would
  // sort before this one and "en-cours" would stay the current state; `dateAfter` gives it `sentAt
  // + 1` instead.
  await receive({ kind: 'tache-maj', msgId: 'm_1', tacheId: task.id, etatTache: 'en-cours', sentAt });
  await app.envoyerPresence(GROUP, meeting.id, 'present');
  app.messagesOf(GROUP).at(-1)!.ts = sentAt; // as another device of the account had dated it
  for (const { kind, senderId, id } of app.messagesOf(GROUP)) {
    if (kind === 'presence' && senderId === ANA) await app._patchMessage(GROUP, id, { ts: sentAt });
  }
  await app.changerEtatTache(GROUP, task.id, 'termine');
  await app.envoyerPresence(GROUP, meeting.id, 'absent');
  expect(etatCourant(task, app.messagesOf(GROUP))).toBe('termine');
  // A total of 1 shows that the second declaration has replaced the first instead of being counted
  // beside it.
  expect(bilanPresence(presencesDe(app.messagesOf(GROUP), meeting.id))).toMatchObject({ absents: 1, total: 1 });
});

test('every answer comes after its question, whose clock is minutes ahead: who has loaded the one has the other', async () => {
  const sentAt = Date.now() + 9 * 60_000;
  const options = ['A', 'B'];
  const poll = { question: 'Qui ?', options, multiple: false, anonyme: false };
  await receive({ kind: 'sondage', msgId: 'm_poll', text: 'Qui ?', sondage: poll, sentAt });
  await receive({ kind: 'tache', msgId: 'm_task', text: 'Devis', tache, sentAt });
  await receive({ kind: 'reunion', msgId: 'm_meeting', text: 'Point', reunion, sentAt });
  const devoir = { titre: 'Lecture', consigne: '', echeance: sentAt + HOUR };
  await receive({ kind: 'devoir', msgId: 'm_homework', text: 'Lecture', devoir, sentAt });
  const own = {
    public: await app.sendSondage(GROUP, poll as never),
    secret: await app.sendSondage(GROUP, { ...poll, anonyme: true } as never),
  };
  // The user's own polls get the same date ahead as the received questions, so that closing them
  // is put to the same test.
  for (const { id } of Object.values(own)) await app._patchMessage(GROUP, id, { ts: sentAt }); // made on another device

  await app.cloturerSondage(GROUP, own.public.id);
  await app.cloturerSondage(GROUP, own.secret.id);
  await app.voterSondage(GROUP, 'm_poll', ['o1']);
  await app.changerEtatTache(GROUP, 'm_task', 'termine');
  await app.envoyerPresence(GROUP, 'm_meeting', 'present');
  const decided = ['a', 'b', 'c', 'd', 'e', 'f'];
  // Each decision has to be dated after the one before, not just after the meeting: the first gets
  // `sentAt + 1`, the sixth `sentAt + 6`. With one date for all, their order would not be fixed.
  for (const words of decided) await app.envoyerDecisionReunion(GROUP, 'm_meeting', words);
  await app.envoyerDevoirRendu(GROUP, 'm_homework', new Blob(['a']), { name: 'copie.txt' });
  // An answer dated by the local clock, nine minutes behind, would drop out here and its kind
  // would be missing from the list below. The set reduces the six decisions to one entry.
  const answers = app.messagesOf(GROUP).filter(({ ts }) => ts > sentAt);
  expect(decisionsDe(app.messagesOf(GROUP), 'm_meeting').map(({ texte }) => texte)).toEqual(decided);
  expect([...new Set(answers.map(({ kind }) => kind))].sort()).toEqual([
    'devoir-rendu',
    'presence',
    'reunion-decision',
    'sondage-agregat',
    'sondage-clos',
    'tache-maj',
    'vote',
  ]);
});

test('a task that only the disk still holds is moved on as well, one of another conversation is not', async () => {
  const old = { id: 'm_old', chatId: GROUP, senderId: BEN, ts: 1, kind: 'tache', text: 'Devis', tache } as unknown as Message;
  // Written straight to the store after the conversation was opened, so `messagesOf` does not hold
  // them and `findMessage` has to reach the disk. The second differs by its `chatId`, which is
  // what gets it refused.
  await db.putMany(STORES.MESSAGES, [old, { ...old, id: 'm_other', chatId: 'dm' }]);
  await expect(app.changerEtatTache(GROUP, 'm_old', 'termine')).resolves.toMatchObject({
    tacheId: 'm_old',
    etatTache: 'termine',
  });
  await expect(app.changerEtatTache(GROUP, 'm_other', 'termine')).rejects.toMatchObject({ code: 'tache_introuvable' });
});

// A payload that fails its check does not cost the message its place: it stays in the conversation
// with the field set to null. A decision that is too long is cut, here from 600 characters to 500.
test('what other members send of meetings and tasks is checked, whichever comes first', async () => {
  await receive({ kind: 'presence', msgId: 'm_1', reunionId: 'm_9', presence: 'late' });
  await receive({ kind: 'presence', msgId: 'm_2', reunionId: 'm_9', presence: 'retard' });
  await receive({ kind: 'reunion-decision', msgId: 'm_3', reunionId: 'm_9', decision: 'x'.repeat(600) });
  await receive({ kind: 'tache-maj', msgId: 'm_4', tacheId: 'm_8', etatTache: 'fini' });
  await receive({ kind: 'reunion', msgId: 'm_9', text: 'Point', reunion: { ...reunion, dureeMin: 5 } });
  const [wrong, late, decision, state, meeting] = app.messagesOf(GROUP);
  expect([wrong!.presence, late!.presence, decision!.decision!.length, state!.etatTache, meeting!.reunion]).toEqual([
    null,
    'retard',
    500,
    null,
    null,
  ]);
  // The meeting is loaded, but its payload is null after the check, and `isQuestion` accepts no
  // message without one.
  await expect(app.envoyerPresence(GROUP, 'm_9', 'present')).rejects.toMatchObject({ code: 'reunion_introuvable' });
});

test('answers to a quiz count whichever comes first, and each member gives them once', async () => {
  const questions = [{ intitule: 'Combien ?', options: ['un', 'deux'], bonne: 1 }];
  const early = { kind: 'quiz-reponse', text: 'Quiz', quizId: 'm_quiz' };
  await receive({ ...early, msgId: 'm_1', reponses: { q1: 'q1o2' } });
  // `JSON.parse` makes `__proto__` an own key, where an object literal would set the prototype.
  // The answer must neither count nor disturb the one before it.
  await receive({ ...early, msgId: 'm_2', reponses: JSON.parse('{"__proto__": {"q1": "q1o1"}}') });
  const sentAt = Date.now() + HOUR;
  await receive({ kind: 'quiz', msgId: 'm_quiz', text: 'Quiz', quiz: { titre: 'Quiz', questions }, sentAt });
  const quiz = app.messagesOf(GROUP).find(({ id }) => id === 'm_quiz')!.quiz!;
  expect([...reponsesAuQuiz(app.messagesOf(GROUP), 'm_quiz', quiz)]).toEqual([[BEN, { q1: 'q1o2' }]]);

  // `m_1` exists, but it is an answer and not a quiz. In the next line the question has two
  // options, so `q1o3` names none of them.
  await expect(app.repondreQuiz(GROUP, 'm_1', { q1: 'q1o1' })).rejects.toMatchObject({ code: 'quiz_introuvable' });
  await expect(app.repondreQuiz(GROUP, 'm_quiz', { q1: 'q1o3' })).rejects.toMatchObject({ code: 'reponses_invalides' });
  const answer = () => app.repondreQuiz(GROUP, 'm_quiz', { q1: 'q1o1', q2: 'q2o1' });
  // Both calls start before either has settled. `answerOnce` looks at the loaded messages, so the
  // first answer must already stand there when the second call checks. The quiz has one question,
  // which is why `q2` is gone from the stored answer.
  const [first, second] = await Promise.allSettled([answer(), answer()]);
  expect([first, second]).toMatchObject([
    { value: { text: 'Quiz', quizId: 'm_quiz', reponses: { q1: 'q1o1' } } },
    { reason: { code: 'quiz_deja_repondu' } },
  ]);
  expect(app.messagesOf(GROUP).at(-1)!.quizId).toBe('m_quiz'); // below its quiz, though that comes from a clock ahead
  // `isOwnAnswer` skips deleted messages, so deleting the answer lets the user give another.
  await app._patchMessage(GROUP, (first as PromiseFulfilledResult<Message>).value.id, { deleted: true });
  await expect(answer()).resolves.toMatchObject({ kind: 'quiz-reponse' });
});

test('the fullest pack that a form makes is taken in', async () => {
  // Quotes and line breaks take two characters each in JSON, so a card of 2,300 characters grows
  // to about 4,600, and the pack to some 460,000. The letters at both ends keep trimming from
  // shortening the answer.
  const fiches = Array(100).fill({ question: '"'.repeat(300), reponse: `a${'\n'.repeat(1998)}b` });
  await receive({ kind: 'paquet-fiches', msgId: 'm_1', text: 'Fiches', paquet: { titre: 'Fiches', fiches } });
  expect(app.messagesOf(GROUP)[0]!.paquet?.fiches).toHaveLength(100);
});

test('a sealed text stands in its capsule alone, whoever sends it, and in whatever form', async () => {
  const capsule = { texte: ' Bravo ', openAt: Date.now() + 5 * HOUR };
  await expect(app.sendCapsule(GROUP, { ...capsule, openAt: Date.now() })).rejects.toMatchObject({ code: 'capsule_invalide' });
  await expect(app.sendCapsule(GROUP, capsule)).resolves.toMatchObject({ text: '', capsule: { ...capsule, texte: 'Bravo' } });

  await receive({ kind: 'capsule', msgId: 'm_1', text: 'Bravo', capsule });
  // An opening time long past makes the capsule null, and the text sent beside it is dropped all
  // the same: nothing may show the words outside a capsule. The edit that follows must not bring
  // them in either.
  await receive({ kind: 'capsule', msgId: 'm_2', text: 'Bravo', capsule: { texte: 'Bravo', openAt: 1 } });
  await app._receiveEdit(BEN, { kind: 'edit', targetId: 'm_1', text: 'Bravo' } as EditBody);
  expect(app.messagesOf(GROUP).slice(-2)).toMatchObject([
    { text: '', capsule: { texte: 'Bravo' } },
    { text: '', capsule: null },
  ]);
  await expect(app.search('bravo')).resolves.toEqual([]);
  // Once the opening time has passed, the words can be found; the sealed capsules above still give
  // no hit.
  await receive({ kind: 'capsule', msgId: 'm_open', capsule: { ...capsule, openAt: Date.now() - 1 } });
  await expect(app.search('bravo')).resolves.toMatchObject([{ message: { id: 'm_open' } }]);
});
