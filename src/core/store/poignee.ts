/** The rules of public handles; client and server keep the same ones. */
export const POIGNEE_MIN = 3;
export const POIGNEE_MAX = 20;

/** Names of the application or of a role, never of a person. */
export const POIGNEES_RESERVEES: ReadonlySet<string> = new Set([
  'admin',
  'administrateur',
  'aide',
  'contact',
  'kelva',
  'kelvo',
  'help',
  'info',
  'moderateur',
  'moderator',
  'root',
  'securite',
  'security',
  'support',
  'system',
  'systeme',
  'equipe',
  'team',
]);

/** The form in which a handle is stored and compared: without "@", in lower case; empty when it is no text. */
export function normaliserPoignee(valeur: unknown): string {
  return typeof valeur === 'string' ? valeur.trim().replace(/^@+/, '').toLowerCase() : '';
}

/** Letters, digits and single separators between them. */
const SHAPE = /^[a-z0-9]+(?:[._-][a-z0-9]+)*$/;

export function poigneeValide(valeur: unknown): boolean {
  const poignee = normaliserPoignee(valeur);
  return (
    poignee.length >= POIGNEE_MIN && poignee.length <= POIGNEE_MAX && SHAPE.test(poignee) && !POIGNEES_RESERVEES.has(poignee)
  );
}

/** "@name" for display; empty when there is no handle. */
export function formaterPoignee(valeur: unknown): string {
  const poignee = normaliserPoignee(valeur);
  return poignee && `@${poignee}`;
}
