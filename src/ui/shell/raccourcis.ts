// The list of the keyboard shortcuts.
import { t } from '../../i18n/index.ts';
import { el, type ModalHandle, openModal } from '../kit/dom.ts';
import type { Ui } from './ui.ts';

/** Whether the device's modifier is the command key. */
export function plateformeApple(): boolean {
  try {
    return /mac|iphone|ipad|ipod/i.test(navigator.platform || navigator.userAgent || '');
  } catch {
    return false; // a device that hides what it is has the usual keyboard
  }
}

/** What the keys are called on this device, in this language. */
export function libellesTouches(): { modifier: string; enter: string; shift: string; escape: string } {
  const modifier = plateformeApple() ? '⌘' : 'Ctrl';
  return /^en/i.test(document.documentElement.lang)
    ? { modifier, enter: 'Enter', shift: 'Shift', escape: 'Esc' }
    : { modifier, enter: 'Entrée', shift: 'Maj', escape: 'Échap' };
}

/** Opens the list of the keyboard shortcuts. */
export function ouvrirRaccourcis(_ui: Ui): ModalHandle {
  const { modifier, enter, shift, escape: leave } = libellesTouches();
  const rows = [
    [`${modifier} + K`, 'shortcuts.search'],
    [`${modifier} + N`, 'shortcuts.compose'],
    [enter, 'shortcuts.send'],
    [`${shift} + ${enter}`, 'shortcuts.newline'],
    [leave, 'shortcuts.close'],
  ] as const;
  return openModal({
    title: t('shortcuts.title'),
    body: el(
      'div',
      {},
      el('p', { className: 'soft', text: t('shortcuts.lead') }),
      el(
        'ul',
        { className: 'shortcuts' },
        rows.map(([keys, action]) => el('li', {}, el('kbd', { text: keys }), el('span', { text: t(action) }))),
      ),
    ),
  });
}
