import { capsuleOuverte, libelleRestantCapsule, restantCapsule } from '../../core/extras/capsule.ts';
import type { Message } from '../../core/store/types.ts';
import { getLanguage, t } from '../../i18n/index.ts';
import { breakable, card, cardHead, el } from '../kit/dom.ts';

/** A time capsule in its bubble. While it is sealed nothing of it shows, not even its length. */
export function capsuleCard({ capsule }: Message): HTMLElement {
  const isOpen = capsuleOuverte(capsule);
  const restant = restantCapsule(capsule);
  const date = () => new Date(capsule!.openAt).toLocaleString(getLanguage() === 'en' ? 'en-GB' : 'fr-FR');
  const title = t(isOpen ? 'capsule.opened' : 'capsule.sealed');
  return card(
    `capsule-card${isOpen ? '' : ' is-sealed'}`,
    title,
    cardHead(isOpen ? 'eye' : 'lock', title),
    isOpen && el('small', { text: t('capsule.opensAt', { date: date() }) }),
    isOpen && breakable(el('p', { text: capsule?.texte })),
    restant > 0 && el('small', { text: t('capsule.opensIn', { restant: libelleRestantCapsule(restant) }) }),
    !isOpen && el('p', { text: t('capsule.sealedContent') }),
  );
}

/** A capsule in a few words: its text, from its opening on. */
export const capsuleQuote = ({ capsule }: Message) => (capsuleOuverte(capsule) && capsule?.texte) || t('capsule.preview');
