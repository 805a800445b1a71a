/** Quick replies: texts to use again, kept on this device alone. */
import { db } from '../transport/db.ts';
import { attempt, isRecord, trimmed } from '../transport/reading.ts';

export const MODELE_TITRE_MAX = 60;
export const MODELE_TEXTE_MAX = 1000;
export const MODELES_MAX = 50;
export const CLE_MODELES = 'modeles';
const VARIABLE = '{nom}';

export interface Modele {
  id: string;
  titre: string;
  texte: string;
}

/** The clean form of a quick reply, or null. */
export function modeleValide(valeur: unknown): Modele | null {
  return attempt(() => {
    if (!isRecord(valeur)) return null;
    const [id, titre, texte] = [trimmed(valeur.id), trimmed(valeur.titre), trimmed(valeur.texte)];
    if (!id || !titre || titre.length > MODELE_TITRE_MAX || !texte || texte.length > MODELE_TEXTE_MAX) return null;
    return { id, titre, texte };
  }, null);
}

let compteurIdentifiant = 0;

/** A new quick reply, or null when one of its texts does not do. */
export function nouveauModele(valeur: unknown, maintenant = Date.now()): Modele | null {
  if (!isRecord(valeur) || !Number.isFinite(maintenant) || maintenant < 0) return null;
  const id = `mdl_${Math.trunc(maintenant).toString(36)}_${(compteurIdentifiant + 1).toString(36)}`;
  const modele = modeleValide({ id, titre: valeur.titre, texte: valeur.texte });
  if (modele) compteurIdentifiant += 1;
  return modele;
}

const normaliserListe = (stored: unknown): Modele[] =>
  Array.isArray(stored) ? stored.map(modeleValide).filter(modele => modele !== null) : [];

/** The quick replies in the order of their making; none when they cannot be read. */
export async function lireModeles(): Promise<Modele[]> {
  try {
    return normaliserListe(await db.kvGet(CLE_MODELES));
  } catch {
    return []; // a window without replies
  }
}

/** Changes the stored replies in one step. Resolves with whether anything was written. */
async function changeModeles(change: (modeles: Modele[]) => Modele[] | undefined): Promise<boolean> {
  try {
    return !!(await db.kvChange<unknown>(CLE_MODELES, [], stored => change(normaliserListe(stored))));
  } catch (error) {
    console.warn('[kelva] réponses rapides non enregistrées', error);
    return false;
  }
}

/** Keeps a new one; null when it does not do, there are too many, or the disk refuses. */
export async function ajouterModele(valeur: unknown): Promise<Modele | null> {
  const modele = nouveauModele(valeur);
  if (!modele) return null;
  return (await changeModeles(modeles => (modeles.length < MODELES_MAX ? [...modeles, modele] : undefined))) ? modele : null;
}

export async function supprimerModele(id: string): Promise<boolean> {
  if (!id) return false;
  return changeModeles(modeles => {
    const kept = modeles.filter(modele => modele.id !== id);
    return kept.length < modeles.length ? kept : undefined;
  });
}

/** The text with every "{nom}" filled in. What the name holds is never read as anything but a name. */
export function appliquerVariables(texte: unknown, options: { nom?: unknown } = {}): string {
  if (typeof texte !== 'string') return '';
  const nom = typeof options?.nom === 'string' ? options.nom : '';
  return texte.split(VARIABLE).join(nom);
}
