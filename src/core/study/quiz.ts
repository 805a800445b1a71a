/** Quizzes: multiple choice for a whole conversation. Each member answers once, and every device counts the same messages. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, isRecord, trimmed } from '../transport/reading.ts';
import type { Quiz } from './types.ts';

export const QUIZ_TITRE_MIN = 3;
export const QUIZ_TITRE_MAX = 120;
export const QUIZ_DESCRIPTION_MAX = 500;
export const QUIZ_QUESTIONS_MIN = 1;
export const QUIZ_QUESTIONS_MAX = 10;
export const QUIZ_INTITULE_MIN = 3;
export const QUIZ_INTITULE_MAX = 200;
export const QUIZ_OPTIONS_MIN = 2;
export const QUIZ_OPTIONS_MAX = 4;
export const QUIZ_OPTION_MAX = 120;

export type QuizQuestion = Quiz['questions'][number];
/** What a member has chosen: question id to option id. */
export type Reponses = Record<string, string>;

export interface NoteQuiz {
  score: number;
  total: number;
  details: { questionId: string; juste: boolean; choix: string; bonne: string }[];
}
export interface StatistiquesQuiz {
  /** Members who have answered. */
  total: number;
  reponses: { questionId: string; options: { optionId: string; compte: number }[]; justes: number; pourcentage: number }[];
}

const isWithin = (text: string, min: number, max: number) => text.length >= min && text.length <= max;
const listOf = (value: unknown, min: number, max: number): unknown[] | null =>
  Array.isArray(value) && value.length >= min && value.length <= max ? Array.from(value) : null;

/** The clean form of a quiz, or null. Positions number its questions and options, so that every device gives them the same ids. */
export function quizValide(valeur: unknown): Quiz | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const [titre, description] = [trimmed(valeur.titre), trimmed(valeur.description)];
    if (!isWithin(titre, QUIZ_TITRE_MIN, QUIZ_TITRE_MAX) || description.length > QUIZ_DESCRIPTION_MAX) return null;
    const given = listOf(valeur.questions, QUIZ_QUESTIONS_MIN, QUIZ_QUESTIONS_MAX);
    const questions = given?.map((question, at) => cleanQuestion(question, `q${at + 1}`));
    return questions?.every(question => question !== null) ? { titre, description, questions } : null;
  }, null);
}

function cleanQuestion(valeur: unknown, id: string): QuizQuestion | null {
  if (!isRecord(valeur)) return null;
  const intitule = trimmed(valeur.intitule);
  const given = listOf(valeur.options, QUIZ_OPTIONS_MIN, QUIZ_OPTIONS_MAX);
  if (!given || !isWithin(intitule, QUIZ_INTITULE_MIN, QUIZ_INTITULE_MAX)) return null;
  const options = given.map((option, at) => ({
    id: `${id}o${at + 1}`,
    texte: trimmed(isRecord(option) ? option.texte : option),
  }));
  if (!options.every(({ texte }) => isWithin(texte, 1, QUIZ_OPTION_MAX))) return null;
  const bonne = options[rightOption(valeur.bonne, given, options)]?.id;
  return bonne ? { id, intitule, options, bonne } : null;
}

/** The position of the right option, which is named by that, by an id of its author's, or by its final id; -1 when there is none. */
function rightOption(bonne: unknown, given: readonly unknown[], options: readonly { id: string }[]): number {
  if (typeof bonne === 'number') return bonne;
  const key = trimmed(bonne);
  if (!key) return -1;
  const own = given.findIndex(option => isRecord(option) && trimmed(option.id) === key);
  if (own >= 0) return own;
  const named = options.findIndex(({ id }) => id === key);
  return named < 0 && /^\d+$/.test(key) ? Number(key) : named;
}

/** A member's answers in the order of a clean quiz, or null: every question has one of its own options. */
function answersTo({ questions }: Quiz, reponses: unknown): Reponses | null {
  if (!isRecord(reponses)) return null;
  const chosen = questions.map(({ id, options }) => [id, options.find(option => option.id === reponses[id])?.id] as const);
  return chosen.every((entry): entry is readonly [string, string] => !!entry[1]) ? Object.fromEntries(chosen) : null;
}

export function reponsesQuizValide(quiz: unknown, reponses: unknown): Reponses | null {
  const valide = quizValide(quiz);
  return valide && attempt(() => answersTo(valide, reponses), null);
}

const QUESTION_IDS = Array.from({ length: QUIZ_QUESTIONS_MAX }, (_, at) => `q${at + 1}`);

/** Answers as they arrive, maybe before their quiz: whether they fit it is asked when they are read. */
export function wellFormedAnswers(value: unknown): Reponses | null {
  return attempt(() => {
    if (!isRecord(value)) return null;
    const answered = QUESTION_IDS.filter(id => Object.hasOwn(value, id)).map(id => [id, value[id]] as const);
    const isOption = ([id, option]: readonly [string, unknown]) =>
      typeof option === 'string' && option.startsWith(`${id}o`) && /^q\d+o[1-4]$/.test(option);
    return answered.length > 0 && answered.every(isOption) ? (Object.fromEntries(answered) as Reponses) : null;
  }, null);
}

/** What a member has got right, or null. */
export function noterQuiz(quiz: unknown, reponses: unknown): NoteQuiz | null {
  const valide = quizValide(quiz);
  const answers = valide && attempt(() => answersTo(valide, reponses), null);
  if (!answers) return null;
  const details = valide.questions.map(({ id, bonne }) => {
    const choix = answers[id]!;
    return { questionId: id, juste: choix === bonne, choix, bonne };
  });
  return { score: details.filter(({ juste }) => juste).length, total: details.length, details };
}

/** The quotient comes first, so that every device rounds the same way. */
const percentage = (part: number, whole: number) => (whole ? Math.round((part / whole) * 100) : 0);

/** Counts what all members have chosen. Of answers that are partly wrong, the rest counts. */
export function statistiquesQuiz(quiz: unknown, reponsesParMembre: unknown): StatistiquesQuiz {
  const valide = quizValide(quiz);
  const nothing: StatistiquesQuiz = { total: 0, reponses: [] };
  if (!valide || !isRecord(reponsesParMembre)) return nothing;
  return attempt(() => {
    const given = reponsesParMembre instanceof Map ? [...reponsesParMembre.values()] : Object.values(reponsesParMembre);
    const counts = valide.questions.map(({ options }) => new Map(options.map(({ id }) => [id, 0])));
    let total = 0;
    for (const reponses of given.filter(isRecord)) {
      const chosen = valide.questions.map(({ id }) => reponses[id] as string);
      if (!chosen.some((option, at) => counts[at]!.has(option))) continue;
      total += 1;
      for (const [at, option] of chosen.entries()) {
        const count = counts[at]!.get(option);
        if (count !== undefined) counts[at]!.set(option, count + 1);
      }
    }
    const reponses = valide.questions.map(({ id, bonne }, at) => {
      const options = [...counts[at]!].map(([optionId, compte]) => ({ optionId, compte }));
      const justes = counts[at]!.get(bonne)!;
      return { questionId: id, options, justes, pourcentage: percentage(justes, sum(options)) };
    });
    return { total, reponses };
  }, nothing);
}

const sum = (options: readonly { compte: number }[]) => options.reduce((all, { compte }) => all + compte, 0);

/** How much of all that was answered is right, in percent. */
export function reussiteGroupe({ reponses }: StatistiquesQuiz): number {
  const right = reponses.reduce((all, { justes }) => all + justes, 0);
  return percentage(right, sum(reponses.flatMap(({ options }) => options)));
}

/** Who has answered a quiz, and what; the last answer of each member holds. */
export function reponsesAuQuiz(messages: readonly Message[], quizId: string, quiz: Quiz): Map<UserId, Reponses> {
  const answers = new Map<UserId, Reponses>();
  for (const { kind, quizId: about, senderId, reponses, deleted } of messages) {
    if (kind !== 'quiz-reponse' || about !== quizId || deleted || !senderId) continue;
    const chosen = answersTo(quiz, reponses);
    if (chosen) answers.set(senderId, chosen);
  }
  return answers;
}
