// The six digits by which a person makes sure that the right two devices have met: one screen shows them, the other asks for them.
import { t } from '../../i18n/index.ts';
import { el, field } from '../kit/dom.ts';

const spaced = (chiffres: string) => `${chiffres.slice(0, 3)} ${chiffres.slice(3)}`;

/** What the device shows that has scanned the code. */
export const shownDigits = (chiffres: string): HTMLElement =>
  el(
    'p',
    { className: 'pair-digits', role: 'status' },
    `${t('pairProgress.tapezCode')} `,
    // Read out one by one
    el('strong', { className: 'pair-digits__code', role: 'img', 'aria-label': [...chiffres].join(' '), text: spaced(chiffres) }),
  );

export interface DigitsField {
  racine: HTMLElement;
  input: HTMLInputElement;
  /** Whether they are the right ones; else the field says so. */
  check: () => boolean;
}

/** What the device asks for whose code was scanned; `onRight` runs as soon as they are complete. */
export function digitsField(chiffres: string, onRight?: () => void): DigitsField {
  const wrong = el('p', { className: 'pair-digits__wrong', role: 'alert' });
  const input = el('input', {
    className: 'pair-digits__code',
    inputMode: 'numeric',
    autocomplete: 'off',
    maxLength: spaced(chiffres).length,
    on: {
      input: () => {
        const isComplete = typed().length === chiffres.length;
        if (!isComplete) wrong.textContent = '';
        else if (check()) onRight?.();
      },
    },
  });
  const typed = () => input.value.replace(/\D/g, '');
  const check = () => {
    const isRight = typed() === chiffres;
    wrong.textContent = isRight ? '' : t('pairProgress.mauvaisCode');
    if (!isRight) input.focus();
    return isRight;
  };
  return { racine: field(t('pairProgress.codeAffiche'), input, wrong), input, check };
}
