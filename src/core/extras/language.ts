/** Tells French from English by accents and a few words. The lists share none. */
const MOTS_FR = new Set(
  `le la les un une des du de et est que qui pour pas avec dans sur ce cette je tu il elle nous vous ils elles bonjour salut merci
  oui non cours demain mais ou tres bien etre avoir faire aussi tout tous plus moins au aux mon ton son notre votre leur comment
  pourquoi quand svp stp prof salle examen devoir groupe ami amie travail`.split(/\s+/),
);
const MOTS_EN = new Set(
  `the a an and is are was were to of in on for with not this that you i we they he she it hello hi thanks thank yes no class
  tomorrow today but or very good be have do said also all more less my your his her our their what why when how please sorry okay
  ok meet teacher exam room group friend work homework`.split(/\s+/),
);
const ACCENTS = /[éèêëàâçùûôîïœ]/i;
const TEXT_MIN = 3;

export type Langue = 'fr' | 'en';

/** A text on one line; what is no text is the empty one. */
export const uneLigne = (texte: unknown): string => (typeof texte === 'string' ? texte.replace(/\s+/g, ' ').trim() : '');

/** The language of a text; empty when it could be either. */
export function devinerLangue(texte: unknown): Langue | '' {
  const line = uneLigne(texte);
  if (line.length < TEXT_MIN) return '';
  const words = line.toLowerCase().split(/[^a-zà-öø-ÿ']+/);
  const count = (list: Set<string>) => words.filter(word => list.has(word)).length;
  const french = count(MOTS_FR) + (ACCENTS.test(line) ? 2 : 0);
  const english = count(MOTS_EN);
  if (french === english) return '';
  return french > english ? 'fr' : 'en';
}
