/** How the tools of a conversation leave: polls, dates, meetings, tasks. What makes each kind different stands in its row of `KINDS`. */
import { choixCreneauxValide } from '../../coordination/disponibilite.ts';
import { decisionValide, presenceValide } from '../../coordination/reunions.ts';
import { etatValide } from '../../coordination/taches.ts';
import type { EtatTache } from '../../coordination/types.ts';
import { reponsesQuizValide } from '../../study/quiz.ts';
import { type ChatId, KIND, type Kind } from '../../transport/protocol.ts';
import { targetChat } from '../chats.ts';
import { refusal } from '../errors.ts';
import { kindRow } from '../mail/payloads.ts';
import { findMessage } from '../messages.ts';
import type { App } from '../store.ts';
import type { Chat, Message } from '../types.ts';
import { type MessageContent, storeMessage } from './send-text.ts';

type Refusal = [code: string, text: string];

/** A creating sender, whole: check, conversation, slow mode, storing. It resolves then: no form waits until everyone is served. */
export async function create(app: App, chatId: ChatId, kind: Kind, value: unknown): Promise<Message> {
  const row = kindRow(kind);
  const { field, check = row.fields![field]!, refusal: refused, text } = row.creation!;
  const payload = (check as (value: unknown, context: object) => object | null)(value, { body: { kind }, messages: [] });
  if (!payload) throw refusal(...refused);
  const chat = targetChat(app, chatId);
  app._verifierModeLent(chat);
  return storeMessage(app, chat, { kind, text: text(payload), [field]: payload });
}

/** The loaded, not deleted message, with its payload, that an answer is about; else the refusal. */
export function answered(app: App, chatId: ChatId, kind: Kind, id: string, refused: Refusal): Message {
  const question = app.messagesOf(chatId).findLast(message => message.id === id);
  if (!isQuestion(question, kind)) throw refusal(...refused);
  return question;
}

/** Whether answers to a message of this kind can be about this one. */
export function isQuestion(message: Message | undefined, kind: Kind): message is Message {
  return !!message && message.kind === kind && !message.deleted && !!message[kindRow(kind).creation!.field];
}

/**
 * The instant of an answer: now, or later than its question and than what it replaces. Whichever clocks have dated those, the last
 * press holds, and who has loaded the question has loaded its answers, and counts them all.
 */
export function dateAfter(question: Message, messages: readonly Message[], isReplaced: (message: Message) => boolean): number {
  let ts = Math.max(Date.now(), question.ts + 1);
  for (const message of messages) if (message.ts >= ts && isReplaced(message)) ts = message.ts + 1;
  return ts;
}

/** Sends an answer, dated after its question and the loaded answers that it replaces or follows. It resolves once it is stored. */
export function answer(
  app: App,
  chat: Chat,
  question: Message,
  content: MessageContent,
  isBefore: (message: Message) => boolean = () => false,
): Promise<Message> {
  const isFormer = (message: Message) => message.kind === content.kind && isBefore(message);
  return storeMessage(app, chat, content, dateAfter(question, app.messagesOf(chat.id), isFormer));
}

/** Sends an answer that each member gives once to the message that the field `about` names. */
async function answerOnce(
  app: App,
  chat: Chat,
  question: Message,
  content: MessageContent,
  about: 'disponibiliteId' | 'quizId',
  refused: Refusal,
): Promise<Message> {
  const isOwnAnswer = (message: Message) =>
    message.kind === content.kind && message[about] === question.id && message.senderId === app.me!.id && !message.deleted;
  if (app.messagesOf(chat.id).some(isOwnAnswer)) throw refusal(...refused);
  return answer(app, chat, question, content);
}

/** Says which slots suit the user: once. */
export async function repondreDisponibilite(
  app: App,
  chatId: ChatId,
  disponibiliteId: string,
  creneaux: readonly string[],
): Promise<Message> {
  const chat = targetChat(app, chatId);
  const poll = answered(app, chatId, 'disponibilite', disponibiliteId, ['dispo_introuvable', 'sondage introuvable']);
  const choix = choixCreneauxValide(poll.disponibilite, creneaux);
  if (!choix) throw refusal('creneaux_invalides', 'créneaux invalides');
  const content = { kind: KIND.DISPONIBILITE_REPONSE, text: poll.text, disponibiliteId, creneaux: choix };
  return answerOnce(app, chat, poll, content, 'disponibiliteId', ['dispo_deja_repondu', 'déjà répondu']);
}

/** Hands in the user's answers to a quiz: once. */
export async function repondreQuiz(
  app: App,
  chatId: ChatId,
  quizId: string,
  reponses: Readonly<Record<string, string>>,
): Promise<Message> {
  const chat = targetChat(app, chatId);
  const question = answered(app, chatId, 'quiz', quizId, ['quiz_introuvable', 'quiz introuvable']);
  const valides = reponsesQuizValide(question.quiz, reponses);
  if (!valides) throw refusal('reponses_invalides', 'réponses invalides');
  const content = { kind: KIND.QUIZ_REPONSE, text: question.text, quizId, reponses: valides };
  return answerOnce(app, chat, question, content, 'quizId', ['quiz_deja_repondu', 'quiz déjà répondu']);
}

/** Moves a task on, whoever made it and however long ago. */
export async function changerEtatTache(app: App, chatId: ChatId, tacheId: string, etat: EtatTache): Promise<Message> {
  if (!etatValide(etat)) throw refusal('etat_invalide', 'état invalide');
  const chat = targetChat(app, chatId);
  const task = await findMessage(app, chatId, tacheId);
  if (!isQuestion(task, 'tache') || task.chatId !== chatId) throw refusal('tache_introuvable', 'tâche introuvable');
  const content = { kind: KIND.TACHE_MAJ, text: '', tacheId, etatTache: etat };
  return answer(app, chat, task, content, message => message.tacheId === tacheId);
}

const MEETING: Refusal = ['reunion_introuvable', 'réunion introuvable'];

/** Writes down what a meeting has decided. */
export async function envoyerDecisionReunion(app: App, chatId: ChatId, reunionId: string, texte: string): Promise<Message> {
  const valid = decisionValide({ reunionId, decision: texte });
  if (!valid) throw refusal('decision_invalide', 'décision invalide');
  const chat = targetChat(app, chatId);
  const meeting = answered(app, chatId, 'reunion', reunionId, MEETING);
  const content = { kind: KIND.REUNION_DECISION, text: valid.decision, reunionId, decision: valid.decision };
  return answer(app, chat, meeting, content, message => message.reunionId === reunionId); // they are read in their order
}

/** Declares the user's own attendance, in place of what was declared before. */
export async function envoyerPresence(app: App, chatId: ChatId, reunionId: string, presence: string): Promise<Message> {
  const valid = presenceValide({ reunionId, presence });
  if (!valid) throw refusal('presence_invalide', 'présence invalide');
  const chat = targetChat(app, chatId);
  const meeting = answered(app, chatId, 'reunion', reunionId, MEETING);
  const content = { kind: KIND.PRESENCE, text: '', reunionId, presence: valid.presence };
  return answer(app, chat, meeting, content, message => message.reunionId === reunionId && message.senderId === app.me!.id);
}
