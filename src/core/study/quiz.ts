/** Quizzes: multiple choice for a whole conversation. Each member answers once. */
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
export function answersTo({ questions }: Quiz, reponses: unknown): Reponses | null {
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
