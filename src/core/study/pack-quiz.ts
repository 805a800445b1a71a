/** The quiz that a card pack can become. */
import { attempt, beginningOf, isRecord, trimmed } from '../transport/reading.ts';
import { paquetValide } from './paquets.ts';
import {
  QUIZ_INTITULE_MAX,
  QUIZ_INTITULE_MIN,
  QUIZ_OPTION_MAX,
  QUIZ_OPTIONS_MAX,
  QUIZ_QUESTIONS_MAX,
  QUIZ_QUESTIONS_MIN,
} from './quiz.ts';
import type { Paquet } from './types.ts';

/** What stands beside the right answer when a pack knows no other. It is sent, so it is the same in every language. */
export const OPTION_AUCUNE = 'Aucune de ces réponses';

/** A quiz as `quizValide` takes it: its ids are still to be given. */
export interface GeneratedQuiz {
  titre: string;
  description: string;
  questions: { intitule: string; options: string[]; bonne: number }[];
}

/** How many questions are wanted at most; ten when nobody says. */
export function nombreQuestions(options?: unknown): number {
  const asked = attempt(() => (isRecord(options) ? options.maxQuestions : null), null);
  const wanted = typeof asked === 'number' ? Math.trunc(asked) : Number.NaN;
  if (!Number.isSafeInteger(wanted)) return QUIZ_QUESTIONS_MAX;
  return Math.min(QUIZ_QUESTIONS_MAX, Math.max(QUIZ_QUESTIONS_MIN, wanted));
}

/** A text that fits, with an ellipsis where it was cut; never through a character of two units. */
export function tronquer(texte: string, max: number): string {
  return texte.length <= max ? texte : `${beginningOf(texte, max - 1)}…`;
}

/** Answers that differ only in their capitals are one. */
export const cleReponse = (texte: unknown): string => trimmed(texte).toLowerCase();

/**
 * One question: the right answer, and up to three others of the pack. Nothing is drawn by lot, so that whoever makes the quiz makes
 * the same one; `at` places the right answer. Null when the pack knows no other answer and the words for that are its own.
 */
export function construireQuestion(
  { question, reponse }: Paquet['fiches'][number],
  distinct: readonly string[],
  at: number,
): GeneratedQuiz['questions'][number] | null {
  const wanted = Math.min(QUIZ_OPTIONS_MAX, distinct.length) - 1;
  const options: string[] = [];
  const held = new Set([cleReponse(reponse)]);
  for (let step = 1; step <= distinct.length && options.length < wanted; step++) {
    const other = distinct[(at + step) % distinct.length]!;
    if (held.has(cleReponse(other))) continue;
    held.add(cleReponse(other));
    options.push(other);
  }
  if (!options.length) {
    if (held.has(cleReponse(OPTION_AUCUNE))) return null;
    options.push(OPTION_AUCUNE);
  }
  const bonne = at % (options.length + 1);
  options.splice(bonne, 0, reponse);
  return { intitule: question, options, bonne };
}

/** Makes a quiz of a pack: always the same one of the same pack. Null when no card makes a question. */
export function quizDepuisPaquet(paquet: unknown, options?: unknown): GeneratedQuiz | null {
  const valide = paquetValide(paquet);
  if (!valide) return null;
  const cards = valide.fiches.map(({ question, reponse }) => ({
    question: tronquer(question, QUIZ_INTITULE_MAX),
    reponse: tronquer(reponse, QUIZ_OPTION_MAX),
  }));
  const keys = cards.map(({ reponse }) => cleReponse(reponse));
  const distinct = cards.filter((_, at) => keys.indexOf(keys[at]!) === at).map(({ reponse }) => reponse);
  const questions = cards
    .filter(({ question }) => question.length >= QUIZ_INTITULE_MIN)
    .slice(0, nombreQuestions(options))
    .map((card, at) => construireQuestion(card, distinct, at))
    .filter(question => question !== null);
  return questions.length ? { titre: valide.titre, description: '', questions } : null;
}
