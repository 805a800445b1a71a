/** A text that its sender seals until an hour. The seal is kept by the screens; it is no lock. */
export interface Capsule {
  texte: string;
  openAt: number;
}

export const CAPSULE_TEXTE_MAX = 2000;
const JOUR = 86_400_000;
const HOUR = 3_600_000;
const MINUTE = 60_000;
/** A capsule is sealed for longer than this. */
const CAPSULE_DELAI_MIN = MINUTE;
/** How long after its opening a capsule may still arrive. */
const CAPSULE_MARGE_RECEPTION = 365 * JOUR;
const CAPSULE_HORIZON_MAX = 3650 * JOUR;

/** A reference time that is none gives way to the clock. */
const horloge = (maintenant?: number): number => (Number.isFinite(maintenant) ? maintenant! : Date.now());

/** A capsule whose text and time can be read, whenever that is. */
function lisible(valeur: unknown): Capsule | null {
  const { texte, openAt } = (valeur ?? {}) as Partial<Capsule>;
  const own = typeof texte === 'string' ? texte.trim() : '';
  if (!own || own.length > CAPSULE_TEXTE_MAX) return null;
  return typeof openAt === 'number' && Number.isFinite(openAt) ? { texte: own, openAt } : null;
}

/** The clean form of a capsule that comes now, or null. */
export function capsuleValide(valeur: unknown, maintenant?: number): Capsule | null {
  const capsule = lisible(valeur);
  if (!capsule) return null;
  const attente = capsule.openAt - horloge(maintenant);
  return attente < -CAPSULE_MARGE_RECEPTION || attente > CAPSULE_HORIZON_MAX ? null : capsule;
}

/** The clean form of a capsule that is sealed now, or null. */
export function capsuleFuture(valeur: unknown, maintenant?: number): Capsule | null {
  const instant = horloge(maintenant);
  const capsule = capsuleValide(valeur, instant);
  return capsule && capsule.openAt > instant + CAPSULE_DELAI_MIN ? capsule : null;
}

/** Once open it stays so: the year is a rule for what arrives. */
export function capsuleOuverte(capsule: unknown, maintenant?: number): boolean {
  const readable = lisible(capsule);
  return !!readable && horloge(maintenant) >= readable.openAt;
}

/** What a capsule lets be read: nothing before its opening. */
export const texteOuvert = (capsule: Partial<Capsule> | null | undefined): string =>
  (capsuleOuverte(capsule) && capsule?.texte) || '';

/** Milliseconds until the opening. */
export function restantCapsule(capsule: Partial<Capsule> | null | undefined, maintenant?: number): number {
  const openAt = capsule?.openAt;
  return typeof openAt === 'number' && Number.isFinite(openAt) ? Math.max(0, openAt - horloge(maintenant)) : 0;
}

/** A remaining time in its two largest units. Rounded up: nothing is announced before its time. */
export function libelleRestantCapsule(ms: number): string {
  if (!Number.isFinite(ms) || ms <= 0) return '0 min';
  const jours = Math.floor(ms / JOUR);
  const heures = Math.floor((ms % JOUR) / HOUR);
  if (jours) return heures ? `${jours} j ${heures} h` : `${jours} j`;
  const minutes = Math.ceil((ms % HOUR) / MINUTE);
  if (!heures) return `${minutes} min`;
  if (minutes === 60) return `${heures + 1} h`;
  return minutes ? `${heures} h ${minutes} min` : `${heures} h`;
}

/** When a capsule looks different: its time left reads otherwise, at last it opens. Null once it has. */
export function capsuleChange(capsule: Partial<Capsule> | null | undefined, maintenant?: number): number | null {
  const restant = restantCapsule(capsule, maintenant);
  if (!restant) return null;
  const openAt = capsule!.openAt!;
  // Days and hours are rounded down, minutes up
  return restant >= JOUR ? openAt - Math.floor(restant / HOUR) * HOUR + 1 : openAt - (Math.ceil(restant / MINUTE) - 1) * MINUTE;
}
