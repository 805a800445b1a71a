// The accent colours and their picker.
import { ACCENT_DEFAUT, ACCENTS, type AccentId, accentValide } from '../../core/shell/themes.ts';
import { t } from '../../i18n/first.ts';
import { el, pressOne } from '../kit/dom.ts';
import type { Ui } from './ui.ts';

/** Colours the interface; returns the accent applied, which is the default for an unknown one. */
export function appliquerAccent(id: unknown): AccentId {
  const accent = accentValide(id) ?? ACCENT_DEFAUT;
  if (typeof document !== 'undefined') document.documentElement.dataset.accent = accent;
  return accent;
}

/** The picker of the settings page. */
export function grilleAccents(ui: Ui): HTMLElement {
  const buttons = ACCENTS.map(({ id, green }) => {
    const label = t(`settings.accent.${id}`);
    return el(
      'button',
      {
        type: 'button',
        className: 'accent-swatch',
        dataset: { accent: id },
        title: label,
        'aria-label': label,
        on: {
          click: async () => {
            try {
              await ui.setSetting('accent', id);
            } catch {
              return; // not saved: everything stays as it was
            }
            appliquerAccent(id);
            paint();
          },
        },
      },
      el('span', { className: 'accent-swatch__dot', style: { backgroundColor: green }, 'aria-hidden': 'true' }),
      el('span', { text: label }),
    );
  });
  const paint = () => {
    const current = accentValide(ui.app.settings.accent) ?? ACCENT_DEFAUT;
    pressOne(buttons, button => button.dataset.accent === current);
    return current;
  };
  appliquerAccent(paint());
  return el('div', { className: 'accent-grid', role: 'group', 'aria-label': t('settings.accent') }, buttons);
}
