// The attach menu and what it leads to.
import { t } from '../../i18n/index.ts';
import { ouvrirCapsuleModal } from '../extras/capsule.ts';
import { $, $$, el, icon, toast } from '../kit/dom.ts';
import { openLoaded } from '../shell/waiting.ts';
import type { ChatView } from './chat.ts';

/** A row of the attach menu. */
interface AttachEntry {
  icone: string;
  /** A key of the dictionary. */
  libelle: string;
  run: (view: ChatView) => unknown;
}

const MEDIA: readonly AttachEntry[] = [
  { icone: 'image', libelle: 'chat.photo', run: ({ nodes }) => nodes.imageInput.click() },
  { icone: 'camera', libelle: 'chat.camera', run: ({ nodes }) => nodes.cameraInput?.click() },
  { icone: 'file', libelle: 'chat.file', run: ({ nodes }) => nodes.fileInput.click() },
];
const TOOLS: readonly AttachEntry[] = [
  { icone: 'user-plus', libelle: 'chat.contact', run: view => view.openContactPicker() },
  { icone: 'lieu', libelle: 'chat.position', run: view => view.openPositionPicker() },
  {
    icone: 'edit',
    libelle: 'tableau.menu',
    run: ({ ui, chatId }) => openLoaded(import('../extras/tableau.ts'), ({ ouvrirTableau }) => ouvrirTableau(ui, chatId!)),
  },
  {
    icone: 'bell',
    libelle: 'statut.attach',
    run: ({ ui, chatId }) =>
      openLoaded(import('../extras/status-form.ts'), ({ ouvrirStatutModal }) => ouvrirStatutModal(ui, chatId!)),
  },
  { icone: 'lock', libelle: 'capsule.menu', run: ({ ui, chatId }) => ouvrirCapsuleModal(ui, chatId!) },
  { icone: 'send', libelle: 'modeles.menu', run: view => view._insererModele() },
];

/** Space between the menu and what stands below it. */
const GAP = 8;
const HEIGHT_MIN = 260;
const HEIGHT_SHARE = 0.8;
const NARROW = '(width <= 720px)';
/** A phone's keyboard takes this long to let go of the focus. */
const FOCUS_AGAIN = 120;

/** Opens the attach menu, or closes the open one. */
export function openAttachMenu(view: ChatView): void {
  const { nodes, chatId } = view;
  if (!chatId) return;
  if (view._menuJoindre) {
    view._menuJoindre.fermer();
    return;
  }
  const section = (titre: string, entries: readonly AttachEntry[]) => ({
    titre: t(titre),
    items: entries.map(({ icone, libelle, run }) => ({ icone, libelle: t(libelle), onSelect: () => run(view) })),
  });
  const room = new ResizeObserver(() => place(view));
  nodes.attach.setAttribute('aria-expanded', 'true');
  const recent = view._blocSourcesPiecesJointes();
  view._menuJoindre = ouvrirMenuJoindre({
    ancre: nodes.chat,
    titre: t('chat.attachTitle'),
    entete: recent,
    sections: [section('chat.attachMedia', MEDIA), section('chat.attachTools', TOOLS)],
    retourFocus: nodes.attach,
    ignorerFermeture: () => $$('#lightbox, .modal-overlay').some(window => window.checkVisibility()),
    surFermeture() {
      view._menuJoindre = null;
      nodes.attach.setAttribute('aria-expanded', 'false');
      room.disconnect();
      for (const url of view._urlsAttachSources.splice(0)) URL.revokeObjectURL(url);
    },
  });
  // However many recent items there are, the actions stand above them
  $('.attach-sources__outils', recent)!.append($('.attach-menu__actions', view._menuJoindre.element)!);
  place(view);
  room.observe(nodes.chat);
}

/** Puts a quick reply in place of what is written, as if it had been typed: it can be undone, and the draft follows. */
export function _insererModele(view: ChatView): Promise<void> {
  const { chatId, nodes } = view;
  return openLoaded(import('../extras/modeles.ts'), async ({ ouvrirChoixModele }) => {
    const text = await ouvrirChoixModele(view.ui);
    if (!text || view.chatId !== chatId) return;
    const { input } = nodes;
    input.focus();
    input.select();
    if (!document.execCommand('insertText', false, text)) {
      input.value = text;
      view._onComposerInput();
    }
    toast(t('modeles.inseree'), 'success');
  });
}

/** Above the tray or the composer; on a phone it takes all the room there is. */
function place({ nodes, _menuJoindre: menu }: ChatView): void {
  const foot = [nodes.brouillon, nodes.composer].find(element => element?.checkVisibility());
  if (!menu || !foot) return;
  const { top, bottom } = nodes.chat.getBoundingClientRect();
  const edge = foot.getBoundingClientRect().top;
  const room = Math.max(HEIGHT_MIN, Math.round(edge - top - 2 * GAP));
  const isNarrow = matchMedia(NARROW).matches;
  Object.assign(menu.element.style, {
    bottom: `${Math.max(GAP, Math.round(bottom - edge + GAP))}px`,
    height: isNarrow ? `calc(${room}px - var(--safe-top))` : '', // clear of a camera in the screen
    maxHeight: `${isNarrow ? room : Math.min(room, Math.round(innerHeight * HEIGHT_SHARE))}px`,
  });
}

interface Item {
  icone: string;
  libelle: string;
  description?: string;
  onSelect: () => unknown;
}

export interface AttachMenuOptions {
  /** It stands in this element. */
  ancre: HTMLElement;
  titre: string;
  /** Stands above the sections. */
  entete?: HTMLElement | null;
  sections: { titre?: string; items: (Item | null | undefined | false)[] }[];
  /** Has the focus again after a choice or Escape. A click on it is its own business. */
  retourFocus?: HTMLElement | null;
  surFermeture?: (() => unknown) | null;
  /** True while a window stands above the menu. */
  ignorerFermeture?: (() => boolean) | null;
}

export interface AttachMenu {
  element: HTMLElement;
  fermer: (options?: { rendreFocus?: boolean }) => void;
}

/** Opens a menu of buttons. It closes by a choice, Escape or a press elsewhere. */
export function ouvrirMenuJoindre(options: AttachMenuOptions): AttachMenu {
  const { ancre, titre, entete, sections, retourFocus } = options;
  const listeners = new AbortController();
  const { signal } = listeners;

  const buttons: HTMLElement[] = [];
  const itemButton = ({ icone, libelle, description, onSelect }: Item) => {
    const choose = () => {
      fermer({ rendreFocus: true }); // a window that opens now gives the focus back there
      onSelect();
    };
    const words = el('span', { text: libelle }, description && el('small', { text: description }));
    const item = el(
      'button',
      { type: 'button', className: 'attach-menu__item', role: 'menuitem', on: { click: choose } },
      icon(icone),
      words,
    );
    buttons.push(item);
    return item;
  };
  const blocks = sections.map(section => {
    const items = section.items.filter(item => !!item);
    if (!items.length) return null;
    const heading = section.titre && el('div', { className: 'attach-menu__title', 'aria-hidden': 'true', text: section.titre });
    return el(
      'div',
      { className: 'attach-menu__section', role: 'group', 'aria-label': section.titre },
      heading,
      el('div', { className: 'attach-menu__items' }, items.map(itemButton)),
    );
  });
  const menu = el('div', { className: 'attach-menu__actions', role: 'menu', 'aria-label': titre }, blocks);
  const element = el('div', { className: 'attach-menu' }, entete, menu);

  function fermer({ rendreFocus = false } = {}): void {
    if (signal.aborted) return;
    listeners.abort();
    element.remove();
    options.surFermeture?.();
    if (rendreFocus) retourFocus?.focus({ preventScroll: true });
  }

  const isCovered = () => options.ignorerFermeture?.() ?? false;
  const onKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing || isCovered()) return;
    if (event.key === 'Escape') fermer({ rendreFocus: true });
    else {
      const next = buttonFor(event.key, buttons);
      if (!next) return;
      next.focus({ preventScroll: true });
      next.scrollIntoView({ block: 'nearest' });
    }
    event.preventDefault();
    event.stopPropagation();
  };
  const onPress = ({ target }: Event) => {
    if (!isCovered() && !element.contains(target as Node) && !retourFocus?.contains(target as Node)) fermer();
  };
  const takeFocus = () => {
    if (!signal.aborted && !element.contains(document.activeElement)) buttons[0]?.focus({ preventScroll: true });
  };
  window.addEventListener('keydown', onKey, { capture: true, signal });
  ancre.append(element);
  setTimeout(() => {
    if (!signal.aborted) window.addEventListener('pointerdown', onPress, { capture: true, signal });
    takeFocus();
  });
  setTimeout(takeFocus, FOCUS_AGAIN);
  return { element, fermer };
}

/** Where a key leads in the ring of buttons; from outside the arrows lead to its ends. */
function buttonFor(key: string, buttons: readonly HTMLElement[]): HTMLElement | undefined {
  const at = buttons.indexOf(document.activeElement as HTMLElement);
  if (key === 'Home') return buttons[0];
  if (key === 'End') return buttons.at(-1);
  if (key === 'ArrowDown') return buttons[(at + 1) % buttons.length];
  if (key === 'ArrowUp') return buttons.at(at < 0 ? -1 : at - 1);
  return undefined;
}
