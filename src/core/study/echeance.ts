export interface LibelleEcheance {
  texte: string;
  date: string;
  heure: string;
  relative: string;
  passee: boolean;
}

const DATE = new Intl.DateTimeFormat('fr-FR', { weekday: 'short', day: 'numeric', month: 'short' });
const HOUR = new Intl.DateTimeFormat('fr-FR', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
const JOUR = 86_400_000;

export function echeancePassee(quand: unknown, maintenant = Date.now()): boolean {
  return Number(quand) < maintenant;
}

/** When something is due, in French and in several lengths; empty texts for what is no time. */
export function libelleEcheance(quand: unknown, maintenant = Date.now()): LibelleEcheance {
  const instant = new Date(Number(quand));
  if (!Number.isSafeInteger(Number(quand)) || !(instant.getTime() > 0)) {
    return { texte: '', date: '', heure: '', relative: '', passee: false };
  }
  const [date, heure] = [DATE.format(instant), HOUR.format(instant)];
  const passee = echeancePassee(instant, maintenant);
  const sameDay = (autre: number) => instant.toDateString() === new Date(autre).toDateString();
  let relative = passee ? 'passée' : '';
  if (sameDay(maintenant)) relative = "aujourd'hui";
  else if (sameDay(maintenant + JOUR)) relative = 'demain';
  return { texte: [relative, date, heure].filter(Boolean).join(' · '), date, heure, relative, passee };
}
