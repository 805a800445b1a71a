import { el } from '../kit/dom.ts';

export type Level = 'ok' | 'warn' | 'bad' | '';

/** One fact of a diagnosis, and how good it is. */
export const statusRow = (label: string, value: string, level: Level = ''): HTMLElement =>
  el(
    'div',
    { className: 'kv' },
    el('span', { text: label }),
    el('strong', { className: `diag-value${level && ` is-${level}`}`, text: value }),
  );

export const yesNo = (value: unknown): string => (value ? 'oui' : 'non');
