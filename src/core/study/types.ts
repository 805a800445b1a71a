/**
 * Plain shapes of what is shared for study: deadlines, quizzes, timetables, homework and packs of
 * cards.
 */
export interface Echeance {
  titre: string;
  quand: number;
  details: string;
  rappel: boolean;
}
export interface Quiz {
  titre: string;
  description: string;
  questions: { id: string; intitule: string; options: { id: string; texte: string }[]; bonne: string }[];
}
/**
 * `jour` counts from 0 for Monday to 6 for Sunday.
 */
export interface Planning {
  titre: string;
  entrees: { jour: number; debut: string; fin: string; matiere: string; lieu: string }[];
}
export interface Devoir {
  titre: string;
  consigne: string;
  echeance: number;
}
export interface Paquet {
  titre: string;
  fiches: { question: string; reponse: string }[];
}
