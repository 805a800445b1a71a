// Where a transfer between two devices stands: a bar, the steps and a line of text.
import { t } from '../../i18n/index.ts';
import { el, type ModalHandle, openModal } from '../kit/dom.ts';

export interface Tracker {
  racine: HTMLElement;
  /** Makes a step the current one; an empty text leaves the line as it is. */
  maj: (index: number, text?: string) => void;
  terminer: (text: string) => void;
  /** Says what failed; the steps go on showing how far it came. */
  echec: (text: string) => void;
}

export function creerSuivi({ etapes, depart = 0 }: { etapes: string[]; depart?: number }): Tracker {
  const last = etapes.length - 1;
  const bar = el(
    'div',
    {
      className: 'suivi__bar',
      role: 'progressbar',
      'aria-label': t('pairProgress.title'),
      ariaValueMin: '0',
      ariaValueMax: '100',
    },
    el('span'),
  );
  const steps = etapes.map(label => {
    const mark = el('span', { className: 'suivi__mark', 'aria-hidden': 'true' });
    return { mark, item: el('li', {}, mark, el('span', { text: label })) };
  });
  const line = el('p', { className: 'suivi__line', role: 'status' });

  const show = (current: number, percent: number) => {
    for (const [index, { mark, item }] of steps.entries()) {
      item.classList.toggle('is-done', index < current);
      item.ariaCurrent = index === current ? 'step' : null;
      mark.textContent = index < current ? '✓' : '';
    }
    bar.ariaValueNow = String(percent);
    bar.style.setProperty('--done', `${percent}%`);
  };
  const say = (text: string, look = '') => {
    line.dataset.look = look;
    // A screen reader says each change
    if (text && line.textContent !== text) line.textContent = text;
  };

  const maj = (index: number, text = '') => {
    const current = Math.min(Math.max(index, 0), last);
    show(current, last > 0 ? Math.round((100 * current) / last) : 100);
    say(text);
  };
  maj(depart, t('pairProgress.waiting'));
  return {
    racine: el(
      'div',
      { className: 'suivi' },
      bar,
      el(
        'ol',
        { className: 'suivi__steps' },
        steps.map(({ item }) => item),
      ),
      line,
    ),
    maj,
    terminer: text => {
      show(etapes.length, 100);
      say(text, 'success');
    },
    echec: text => say(text, 'danger'),
  };
}

/** The same in a dialog of its own. */
export function openSuivi({
  title,
  etapes,
  onClose,
}: {
  title: string;
  etapes: string[];
  onClose?: () => void;
}): Tracker & { modal: ModalHandle; fermer: () => void } {
  const tracker = creerSuivi({ etapes });
  const actions = [{ label: t('modal.close'), className: 'btn--ghost' }];
  const modal = openModal({ title, body: tracker.racine, actions, onClose });
  return { ...tracker, modal, fermer: () => modal.close() };
}
