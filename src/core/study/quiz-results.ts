/** What the members have made of a quiz. Every device counts the same messages. */
import type { Message } from '../store/types.ts';
import type { UserId } from '../transport/protocol.ts';
import { attempt, isRecord } from '../transport/reading.ts';
import { answersTo, quizValide, type Reponses } from './quiz.ts';
import type { Quiz } from './types.ts';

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
