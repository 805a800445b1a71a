import type { Message } from '../../core/store/types.ts';
import { echeancePassee, libelleEcheance } from '../../core/study/echeance.ts';
import { t } from '../../i18n/index.ts';
import { breakable, card, cardHead, el, startOfDay } from '../kit/dom.ts';

/** A deadline in its bubble. */
export function echeanceCard({ echeance, text }: Message): HTMLElement {
  const quand = Number(echeance?.quand) || 0;
  const isPast = quand > 0 && echeancePassee(quand);
  const { texte } = libelleEcheance(quand);
  const title = echeance?.titre || text;
  return card(
    `echeance${isPast ? ' is-passee' : ''}`,
    title,
    cardHead('clock', title),
    texte && el('small', { text: texte }),
    echeance?.details && breakable(el('p', { text: echeance.details })),
    isPast && el('span', { className: 'chip is-warning', text: t('echeance.passee') }),
  );
}

/** When a deadline reads differently: as it passes, and at midnight, when "tomorrow" becomes "today". */
export function echeanceChange({ echeance }: Message): number | null {
  const quand = Number(echeance?.quand);
  const now = Date.now();
  if (!(quand >= startOfDay(now))) return null;
  const midnight = new Date(now).setHours(24, 0, 0, 0);
  return quand > now ? Math.min(quand, midnight) : midnight;
}
