/** Card packs: revision cards that a member gives to a conversation, and the quiz that each pack can become. */
import { attempt, beginningOf, isRecord, trimmed } from '../transport/reading.ts';
import {
  QUIZ_INTITULE_MAX,
  QUIZ_INTITULE_MIN,
  QUIZ_OPTION_MAX,
  QUIZ_OPTIONS_MAX,
  QUIZ_QUESTIONS_MAX,
  QUIZ_QUESTIONS_MIN,
} from './quiz.ts';
import type { Paquet } from './types.ts';

export const PAQUET_TITRE_MIN = 3;
export const PAQUET_TITRE_MAX = 120;
export const PAQUET_FICHES_MIN = 1;
export const PAQUET_FICHES_MAX = 100;
export const PAQUET_QUESTION_MAX = 300;
export const PAQUET_REPONSE_MAX = 2000;
/** What stands beside the right answer when a pack knows no other. It is sent, so it is the same in every language. */
export const OPTION_AUCUNE = 'Aucune de ces réponses';

type PackCard = Paquet['fiches'][number];

/** A quiz as `quizValide` takes it: its ids are still to be given. */
export interface GeneratedQuiz {
  titre: string;
  description: string;
  questions: { intitule: string; options: string[]; bonne: number }[];
}

/** A question and its answer without the white space around them, or null when one is missing. */
function textsOf(valeur: unknown): PackCard | null {
  if (!isRecord(valeur)) return null;
  const [question, reponse] = [trimmed(valeur.question), trimmed(valeur.reponse)];
  return question && reponse ? { question, reponse } : null;
}

/** The clean form of a pack, or null: one bad card spoils it. */
export function paquetValide(valeur: unknown): Paquet | null {
  return attempt(() => {
    if (!isRecord(valeur) || !Array.isArray(valeur.fiches)) return null;
    const titre = trimmed(valeur.titre);
    if (titre.length < PAQUET_TITRE_MIN || titre.length > PAQUET_TITRE_MAX) return null;
    if (valeur.fiches.length < PAQUET_FICHES_MIN || valeur.fiches.length > PAQUET_FICHES_MAX) return null;
    const fiches = Array.from(valeur.fiches, textsOf);
    const fits = (fiche: PackCard | null): fiche is PackCard =>
      !!fiche && fiche.question.length <= PAQUET_QUESTION_MAX && fiche.reponse.length <= PAQUET_REPONSE_MAX;
    return fiches.every(fits) ? { titre, fiches } : null;
  }, null);
}

/** A pack as a form makes it: what passes here is refused by no other device. */
export const creerPaquet = paquetValide;

/** A pack of the cards of this device, of which only the texts leave it; null also when they are too many, since none is left out. */
export function paquetDepuisFiches(titre: unknown, fiches: unknown): Paquet | null {
  if (!Array.isArray(fiches)) return null;
  const kept: PackCard[] = [];
  for (const fiche of fiches) {
    const texts = attempt(() => textsOf(fiche), null);
    if (texts && kept.push(texts) > PAQUET_FICHES_MAX) return null;
  }
  return creerPaquet({ titre, fiches: kept });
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
  { question, reponse }: PackCard,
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
