import type { Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { card, cardHead, el } from '../kit/dom.ts';

const QUOTED = 120;

/** An announcement in its bubble. */
export function annonceCard({ text }: Message): HTMLElement {
  return card('annonce', t('annonce.label'), cardHead('bell', t('annonce.label')), el('p', { dir: 'auto', text }));
}

/** The beginning of an announcement. */
export const annonceQuote = ({ text }: Message) => (text ?? '').slice(0, QUOTED);
