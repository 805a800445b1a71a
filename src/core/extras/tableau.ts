/** A drawing: strokes whose points run from 0 to 1, so that it comes out alike on a surface of any size. Nothing here ever throws. */

/** The first is the one to begin with. */
export const TABLEAU_COULEURS = ['#111827', '#16a34a', '#dc2626', '#2563eb', '#f59e0b'] as const;
export const TABLEAU_FOND = '#ffffff';
export const TABLEAU_EPAISSEURS = [2, 4, 8] as const;
export const TABLEAU_MAX_EPAISSEUR = 8;
export const TABLEAU_TRAITS_MAX = 2000;
export const TABLEAU_POINTS_MAX = 4000;

export interface Point {
  x: number;
  y: number;
}

export interface Trait {
  couleur: (typeof TABLEAU_COULEURS)[number];
  epaisseur: (typeof TABLEAU_EPAISSEURS)[number];
  points: Point[];
}

type Operations = 'beginPath' | 'moveTo' | 'lineTo' | 'stroke' | 'arc' | 'fill' | 'strokeRect' | 'fillRect';
type Looks = 'strokeStyle' | 'fillStyle' | 'lineWidth' | 'lineCap' | 'lineJoin';
/** What can be drawn on. An operation that it lacks is left out. */
export type Cible = Partial<Pick<CanvasRenderingContext2D, Operations | Looks>>;

const isShare = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1;

/** The clean form of a stroke, or null: one bad point refuses all of it. */
export function traitValide(valeur: unknown): Trait | null {
  try {
    const trait = valeur as Trait;
    const nom = trait.couleur.trim().toLowerCase();
    const couleur = TABLEAU_COULEURS.find(one => one === nom);
    const epaisseur = TABLEAU_EPAISSEURS.find(one => one === trait.epaisseur);
    if (!couleur || !epaisseur || !Array.isArray(trait.points)) return null;
    if (!trait.points.length || trait.points.length > TABLEAU_POINTS_MAX) return null;
    const points = trait.points.map(({ x, y }) => ({ x, y }));
    return points.every(({ x, y }) => isShare(x) && isShare(y)) ? { couleur, epaisseur, points } : null;
  } catch {
    return null; // no stroke at all, or one that cannot be read
  }
}

const listOf = (historique: unknown): Trait[] => (Array.isArray(historique) ? historique : []);

/** The history with one more stroke; the oldest make room. */
export function ajouterTrait(historique: readonly Trait[], candidat: unknown): Trait[] {
  const trait = traitValide(candidat);
  return [...listOf(historique), ...(trait ? [trait] : [])].slice(-TABLEAU_TRAITS_MAX);
}

export const retirerDernierTrait = (historique: readonly Trait[]): Trait[] => listOf(historique).slice(0, -1);

export const toileVide = (historique: readonly Trait[]): boolean => !listOf(historique).some(traitValide);

export function compterPoints(historique: readonly Trait[]): number {
  try {
    return listOf(historique).reduce((sum, trait) => sum + (Array.isArray(trait?.points) ? trait.points.length : 0), 0);
  } catch {
    return 0; // a stroke that cannot be read
  }
}

const isCadre = (largeur: number, hauteur: number) => [largeur, hauteur].every(side => Number.isFinite(side) && side > 0);

/** Draws a stroke into a frame of that size; its width counts in the same units. */
export function dessinerTrait(cible: Cible, candidat: unknown, largeur: number, hauteur: number): void {
  const trait = isCadre(largeur, hauteur) && traitValide(candidat);
  if (!trait) return;
  try {
    const [first, ...others] = trait.points.map(({ x, y }) => ({ x: x * largeur, y: y * hauteur }));
    cible.strokeStyle = trait.couleur;
    cible.lineWidth = trait.epaisseur;
    if (!others.length) {
      dessinerPoint(cible, trait, first!);
      return;
    }
    cible.lineCap = cible.lineJoin = 'round';
    cible.beginPath?.();
    cible.moveTo?.(first!.x, first!.y);
    for (const { x, y } of others) cible.lineTo?.(x, y);
    cible.stroke?.();
  } catch {
    // A surface that refuses to be drawn on stays as it is
  }
}

/** A dot as wide as the line. */
function dessinerPoint(cible: Cible, { couleur, epaisseur }: Trait, { x, y }: Point): void {
  const radius = epaisseur / 2;
  if (!cible.arc || !cible.fill) {
    cible.strokeRect?.(x - radius, y - radius, epaisseur, epaisseur);
    return;
  }
  cible.fillStyle = couleur;
  cible.beginPath?.();
  cible.arc(x, y, radius, 0, 2 * Math.PI);
  cible.fill();
}

/** Paints the ground, and every stroke on it. */
export function rejouerTraits(cible: Cible, historique: readonly Trait[], largeur: number, hauteur: number): void {
  if (!isCadre(largeur, hauteur)) return;
  try {
    cible.fillStyle = TABLEAU_FOND;
    cible.fillRect?.(0, 0, largeur, hauteur);
  } catch {
    return; // what refuses the ground takes no stroke either
  }
  for (const trait of listOf(historique)) dessinerTrait(cible, trait, largeur, hauteur);
}
