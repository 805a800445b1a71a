// A small menu that stands over the page.
import { $$, el, icon, onEscape, type SheetItem } from '../kit/dom.ts';

interface FloatingMenu {
  className: string;
  label: string;
  items: SheetItem[];
  /** Called when the user leaves the menu or chooses from it; it has to call `release`. */
  dismiss: () => void;
  /** A press on it does not count as one outside. */
  opener?: Element | null;
  /** Opened by a finger that is still down: the click with which it lifts does not close the menu. */
  isPressed?: boolean;
}

/** Builds a menu that a click outside, Escape, Tab and a new window size dismiss. The caller places and focuses it. */
export function floatingMenu({ className, label, items, dismiss, opener, isPressed = false }: FloatingMenu): {
  menu: HTMLElement;
  release: () => void;
} {
  const before = document.activeElement;
  const ended = new AbortController();
  const { signal } = ended;
  const row = ({ icon: iconName, label, hint, danger, onSelect }: SheetItem) =>
    el(
      'button',
      {
        type: 'button',
        role: 'menuitem',
        tabIndex: -1,
        className: danger ? 'is-danger' : null,
        on: {
          click: () => {
            dismiss();
            return onSelect?.();
          },
        },
      },
      iconName && icon(iconName),
      el('span', {}, label, hint && el('small', { text: hint })),
    );
  const menu: HTMLElement = el(
    'div',
    {
      className,
      role: 'menu',
      tabIndex: -1,
      'aria-label': label,
      on: { keydown: (event: KeyboardEvent) => move(menu, event), contextmenu: (event: Event) => event.preventDefault() },
    },
    items.map(row),
  );

  let isLifting = isPressed;
  const onClick = ({ target }: MouseEvent) => {
    if (isLifting) isLifting = false;
    else if (!menu.contains(target as Node) && !opener?.contains(target as Node)) dismiss();
  };
  const onPress = () => {
    isLifting = false;
  };
  const onTab = ({ key }: KeyboardEvent) => {
    if (key === 'Tab') dismiss();
  };
  document.addEventListener('pointerdown', onPress, { signal, capture: true });
  document.addEventListener('keydown', onTab, { signal });
  document.addEventListener('keydown', onEscape(dismiss), { signal });
  window.addEventListener('resize', dismiss, { signal });
  // Not for the click that opens the menu, which is still on its way up
  setTimeout(() => document.addEventListener('click', onClick, { signal }));

  return {
    menu,
    release() {
      ended.abort();
      if (menu.contains(document.activeElement) && before instanceof HTMLElement) before.focus({ preventScroll: true });
      menu.remove();
    },
  };
}

function move(menu: HTMLElement, event: KeyboardEvent): void {
  const rows = $$('button', menu);
  const at = rows.indexOf(document.activeElement as HTMLElement);
  const targets: Partial<Record<string, number>> = { ArrowDown: at + 1, ArrowUp: Math.max(at, 0) - 1, Home: 0, End: -1 };
  const target = targets[event.key];
  if (target === undefined) return;
  event.preventDefault();
  rows.at(target % rows.length)?.focus();
}
