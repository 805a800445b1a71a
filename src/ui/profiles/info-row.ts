/*
 * Builds one row of an information card from an icon, a label and an optional value: a plain div,
 * or a button ending in a chevron when a click handler is given.
 */
import { el, icon } from '../kit/dom.ts';

/** A line of an information card; with an action it is one button. */
export function profileInfoRow({
  icon: pictogram,
  label,
  value = null,
  onClick = null,
}: {
  icon: string;
  label: string;
  value?: Node | string | null;
  onClick?: (() => unknown) | null;
}): HTMLElement {
  const children = [
    el('span', { className: 'settings-item__icon' }, icon(pictogram)),
    el('span', { className: 'settings-item__body' }, el('span', { className: 'settings-item__label', text: label })),
    typeof value === 'string' ? el('span', { className: 'settings-item__value', dir: 'auto', text: value }) : value,
  ];
  if (!onClick) return el('div', { className: 'settings-item' }, children);
  const chevron = el('span', { className: 'settings-item__chevron' }, icon('chevron-right'));
  return el('button', { type: 'button', className: 'settings-item is-action', on: { click: onClick } }, children, chevron);
}
