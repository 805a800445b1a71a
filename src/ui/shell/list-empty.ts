// What is shown where there is nothing to list.
import { t } from '../../i18n/first.ts';
import { el, icon } from '../kit/dom.ts';
import { newConversation, showOwnCode } from './compose.ts';
import type { Piece } from './list-drawing.ts';
import type { Ui } from './ui.ts';

interface EmptyPage {
  iconName: string;
  title: string;
  text: string;
  actions?: { icon: string; label: string; primary?: boolean; onClick: () => unknown }[];
}

/**
 * Both the empty pages of lists and the home screen are built here, and they differ in what stands
 * last: buttons, tiles or nothing. An empty text gives no paragraph, and the caller passes false
 * where nothing is to follow.
 */
const block = (iconName: string, title: string, text: string, rest: HTMLElement | false) =>
  el(
    'div',
    { className: 'page-empty' },
    el('span', { className: 'page-empty__icon' }, icon(iconName)),
    el('h2', { className: 'page-empty__title', text: title }),
    text && el('p', null, text),
    rest,
  );

/** What a page shows when it has nothing to list. */
export function pageEmpty({ iconName, title, text, actions = [] }: EmptyPage): HTMLElement {
  const buttons = actions.map(action =>
    el(
      'button',
      {
        type: 'button',
        className: `btn ${action.primary ? 'btn--primary' : 'btn--ghost'}`,
        on: { click: () => action.onClick() },
      },
      icon(action.icon),
      action.label,
    ),
  );
  // Without actions the length test yields false, so no empty box of buttons is made.
  return block(iconName, title, text, buttons.length > 0 && el('div', { className: 'page-empty__actions' }, buttons));
}

/**
 * The title goes into the key and the text into the view. The icon and the actions are in neither,
 * so two pages that differ just in those have equal keys and views.
 */
export const emptyPiece = (page: EmptyPage): Piece => ({
  key: `empty ${page.title}`,
  view: page.text,
  draw: () => pageEmpty(page),
});

/** The home screen of someone who has no conversation yet. */
export function homeEmpty(ui: Ui): HTMLElement {
  const known = hasContacts(ui);
  const tile = (iconName: string, label: string, run: () => unknown) =>
    el('button', { type: 'button', className: 'tile', on: { click: run } }, icon(iconName), el('span', { text: t(label) }));
  const tiles = el(
    'div',
    { className: 'tiles' },
    tile('edit', 'compose.new', () => newConversation(ui)),
    tile('user-plus', 'compose.addContact', () => ui.openAddContact('')),
    tile('qr', 'profile.qr', () => showOwnCode(ui)),
  );
  return block('chat', t('home.welcomeTitle'), t(known ? 'home.welcomeBack' : 'home.welcomeText'), tiles);
}

/**
 * Someone who merely sent or received a request has added false and does not count as known.
 */
const hasContacts = ({ app }: Ui) => [...app.contacts.values()].some(({ added }) => added);

/**
 * The view is the same yes or no that picks the welcome text, so it changes when the first contact
 * is added.
 */
export const homePiece = (ui: Ui): Piece => ({ key: 'home', view: hasContacts(ui), draw: () => homeEmpty(ui) });
