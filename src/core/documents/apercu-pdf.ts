/** What can be said about PDF files without drawing them. */

/** A fragment of a page's text. Numbers are page units at scale 1, from the top left corner. */
export interface FragmentTexte {
  texte: string;
  gauche: number;
  haut: number;
  /** How far the fragment advances, whatever the font that shows it. */
  largeur: number;
  hauteur: number;
}

export interface TextePage {
  largeurVue: number;
  hauteurVue: number;
  items: FragmentTexte[];
}

/** Indexes into the searched text; `fin` is exclusive. */
export interface Occurrence {
  debut: number;
  fin: number;
}

export interface IndexRecherche {
  normalise: string;
  /** For each unit of `normalise`, the index of the unit that it comes from. */
  carte: number[];
}

export interface ErreurPdf extends Error {
  code: 'pdf_invalide' | 'pdf_indisponible' | 'pdf_render';
}

/** As much of another failure's text as a message repeats. */
const CAUSE_MAX = 160;
const DIACRITIQUES = /[\u0300-\u036f]/g;

export const arrondi2 = (valeur: number): number => Math.round(valeur * 100) / 100;

export const erreurCode = (code: ErreurPdf['code'], message: string, cause?: unknown): ErreurPdf =>
  Object.assign(new Error(message, cause === undefined ? undefined : { cause }), { code });

function texteErreur(erreur: unknown): string {
  try {
    return String((erreur as Error | null)?.message ?? erreur ?? '');
  } catch {
    return '';
  }
}

/** The failure under a code of ours, with the beginning of its own text; one that has the code already stays as it is. */
export function erreurAvecCode(erreur: unknown, code: ErreurPdf['code'], message: string): ErreurPdf {
  if ((erreur as ErreurPdf | null)?.code === code) return erreur as ErreurPdf;
  const texte = texteErreur(erreur).slice(0, CAUSE_MAX);
  return erreurCode(code, texte ? `${message} (${texte})` : message, erreur);
}

/** Whether an opening failed for want of the engine, so that another try may succeed; otherwise the file is unreadable. */
export function estErreurMoteurPdf(erreur: unknown): boolean {
  const texte = texteErreur(erreur);
  if (/invalid pdf|missing pdf|password/i.test(texte)) return false;
  return /fake worker|worker failed|worker was destroyed|worker has been disabled|no "GlobalWorkerOptions\.\w+" specified/i.test(
    texte,
  );
}

export function estPdf(mime: unknown, nom: unknown): boolean {
  const propre = (valeur: unknown) => (typeof valeur === 'string' ? valeur.trim().toLowerCase() : '');
  return propre(mime) === 'application/pdf' || propre(nom).endsWith('.pdf');
}

/** The page that exists and lies nearest to the one asked for. */
export function pageBornee(numero: number, pages: number): number {
  const max = Number.isFinite(pages) && pages >= 1 ? Math.floor(pages) : 1;
  const page = Number.isFinite(numero) ? Math.round(numero) : 1;
  return Math.min(Math.max(page, 1), max);
}

/** The size that fits into a frame, never larger than it is. */
export function tailleAjustee(largeur: number, hauteur: number, largeurMax: number, hauteurMax: number) {
  if (!(largeur > 0 && hauteur > 0)) return { largeur: 1, hauteur: 1 };
  const facteur = Math.min(1, largeurMax > 0 ? largeurMax / largeur : 1, hauteurMax > 0 ? hauteurMax / hauteur : 1);
  const cote = (valeur: number) => Math.max(1, Math.round(valeur * facteur));
  return { largeur: cote(largeur), hauteur: cote(hauteur) };
}

/** A text without accents and capitals, and where each of its letters comes from. */
export function indexRecherche(texte: unknown): IndexRecherche {
  const source = String(texte ?? '');
  const carte: number[] = [];
  let normalise = '';
  for (let i = 0; i < source.length; i++) {
    const unite = source[i]!;
    const reste = unite < '\u0080' ? unite.toLowerCase() : unite.normalize('NFD').replace(DIACRITIQUES, '').toLowerCase();
    for (let j = 0; j < reste.length; j++) carte.push(i);
    normalise += reste;
  }
  return { normalise, carte };
}

/** Where a text holds what is looked for, from left to right and never overlapping. */
export function trouverOccurrences(texte: unknown, requete: unknown): Occurrence[] {
  const cherche = indexRecherche(requete).normalise;
  if (!cherche) return [];
  const { normalise, carte } = indexRecherche(texte);
  const trouvees: Occurrence[] = [];
  for (let p = normalise.indexOf(cherche); p >= 0; p = normalise.indexOf(cherche, p + cherche.length))
    trouvees.push({ debut: carte[p]!, fin: carte[p + cherche.length - 1]! + 1 });
  return trouvees;
}
