import type { Settings } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { el, icon, pressOne } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/** The settings that are on or off. */
type SwitchKey = { [K in keyof Settings]-?: Settings[K] extends boolean | undefined ? K : never }[keyof Settings];

/**
 * A switch for one setting. It shows the setting as it stands after the change, which the platform or the server may have refused.
 */
export function switchControl<K extends SwitchKey>(
  ui: Ui,
  key: K,
  setter: ((next: boolean) => unknown) | null = null,
): HTMLButtonElement {
  const control = el('button', {
    type: 'button',
    role: 'switch',
    on: {
      click: async () => {
        const next = !ui.app.settings[key];
        try {
          await (setter ? setter(next) : ui.setSetting(key, next as Settings[K]));
        } finally {
          paint();
        }
      },
    },
  });
  const paint = () => control.setAttribute('aria-checked', String(!!ui.app.settings[key]));
  paint();
  return control;
}

/** One button for each value of a setting. */
export function segmentedControl<K extends keyof Settings>(
  ui: Ui,
  key: K,
  options: { value: Settings[K]; label: string }[],
): HTMLElement {
  const buttons = options.map(({ value, label }) =>
    el('button', {
      type: 'button',
      text: label,
      on: {
        click: async () => {
          try {
            await ui.setSetting(key, value);
          } finally {
            paint();
          }
        },
      },
    }),
  );
  const paint = () => pressOne(buttons, (_button, at) => options[at]!.value === ui.app.settings[key]);
  paint();
  return el('div', { className: `segment${options.length > 3 ? ' segment--columns' : ''}`, role: 'group' }, buttons);
}

export interface Row {
  icon?: string;
  /** The dictionary key of the label; it also names the row from one drawing to the next. */
  label: string;
  hint?: string;
  value?: string;
  danger?: boolean;
}

/** What every row shares. The search looks for what it shows. */
function frame({ icon: name, label, hint, value, danger }: Row, className = '') {
  const words = [t(label), hint, value].filter(Boolean).join(' ');
  return {
    props: {
      className: `settings-item${className}${danger ? ' is-danger' : ''}`,
      dataset: { key: label, search: words.toLowerCase() },
    },
    pictogram: name && el('span', { className: 'settings-item__icon' }, icon(name)),
    body: (...below: (HTMLElement | '' | undefined)[]) =>
      el('span', { className: 'settings-item__body' }, el('span', { className: 'settings-item__label', text: t(label) }), below),
  };
}

/** A row that shows something; with an action it is one button, which the action gets. */
export function row(content: Row, onClick?: (row: HTMLElement) => unknown): HTMLElement {
  const { props, pictogram, body } = frame(content, onClick ? ' is-action' : '');
  const { hint, value } = content;
  const children = [
    pictogram,
    body(hint && el('small', { text: hint })),
    value && el('span', { className: 'settings-item__value', dir: 'auto', text: value }),
  ];
  if (!onClick) return el('div', props, children);
  const click = (event: Event) => onClick(event.currentTarget as HTMLElement);
  const chevron = el('span', { className: 'settings-item__chevron' }, icon('chevron-right'));
  return el('button', { type: 'button', ...props, on: { click } }, children, chevron);
}

/** A row with a choice under it, across the full width. */
export function choiceRow(content: Row, control: HTMLElement): HTMLElement {
  const { props, pictogram, body } = frame(content, ' settings-item--choice');
  control.setAttribute('aria-label', t(content.label));
  return el('div', props, pictogram, body(content.hint && el('small', { text: content.hint })), control);
}

/** A row that switches one setting; a tap anywhere on it counts. */
export function toggle(ui: Ui, key: SwitchKey, content: Row, setter?: (next: boolean) => unknown): HTMLElement {
  const { props, pictogram, body } = frame(content);
  const control = switchControl(ui, key, setter);
  control.setAttribute('aria-label', t(content.label));
  if (content.hint) control.setAttribute('aria-description', content.hint);
  const hint = content.hint && el('small', { className: 'settings-item__hint', text: content.hint });
  return el('label', props, pictogram, body(), control, hint);
}
