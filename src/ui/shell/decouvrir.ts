// The page that gathers the ways to the tools.
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { el, icon, openActionSheet, redraw, toast } from '../kit/dom.ts';
import { scan, showOwnCode } from './compose.ts';
import { groupsOf } from './list-rows.ts';
import {
  GROUP_TOOLS,
  type GroupTool,
  openBookmarks,
  openCalendar,
  openCards,
  openQuickReplies,
  openStatusAudience,
} from './tools.ts';
import type { Ui } from './ui.ts';
import { openLoaded } from './waiting.ts';

/**
 * The most groups offered in the picker; older ones beyond this number don't appear there.
 */
const GROUPS_MAX = 12;

/**
 * One line of the page. The label is a translation key, which also serves as the button's
 * data-key; the result of open is ignored, so it may return a promise or nothing.
 */
interface Entry {
  icon: string;
  label: string;
  open: (ui: Ui) => unknown;
}

/** A tool that belongs to one group. */
const ofGroup = (open: GroupTool['open']) => (ui: Ui) => choisirGroupe(ui, chatId => open(ui, chatId));

/**
 * Returns the handler that leads to one tab of the contacts. The main tab is switched first, then
 * the one inside it.
 */
const contacts = (tab: string) => (ui: Ui) => {
  ui.setNav('contacts');
  ui.setContactsTab(tab);
};

/** The page from top to bottom. */
const SECTIONS: readonly { title: string; entries: readonly Entry[] }[] = [
  {
    title: 'discover.inviteSection',
    entries: [
      { icon: 'qr', label: 'discover.qr', open: showOwnCode },
      { icon: 'camera', label: 'discover.scan', open: scan },
      {
        icon: 'key',
        label: 'discover.pair',
        // The import sits inside the handler, so the module is asked for on the press and not when
        // this table is built.
        open: ui => openLoaded(import('../account/pairing.ts'), ({ openPairDeviceModal }) => openPairDeviceModal(ui)),
      },
      {
        icon: 'clock',
        label: 'discover.session',
        open: ofGroup((ui, chatId) =>
          openLoaded(import('../profiles/invitations.ts'), ({ openGroupInviteModal }) =>
            openGroupInviteModal(ui, chatId, { session: true }),
          ),
        ),
      },
    ],
  },
  {
    title: 'discover.studySection',
    entries: [
      { icon: 'book', label: 'discover.library', open: ofGroup(GROUP_TOOLS.library.open) },
      { icon: 'image', label: 'discover.album', open: ofGroup(GROUP_TOOLS.memories.open) },
      { icon: 'calendar', label: 'discover.planning', open: ofGroup(GROUP_TOOLS.timetable.open) },
      { icon: 'checks', label: 'discover.quiz', open: ofGroup(GROUP_TOOLS.quiz.open) },
      { icon: 'check', label: 'discover.tasks', open: ofGroup(GROUP_TOOLS.tasks.open) },
      { icon: 'archive', label: 'discover.fiches', open: openCards },
      { icon: 'clock', label: 'discover.calendar', open: openCalendar },
      { icon: 'pin', label: 'discover.bookmarks', open: openBookmarks },
      { icon: 'send', label: 'discover.templates', open: openQuickReplies },
    ],
  },
  {
    title: 'discover.followSection',
    entries: [
      {
        icon: 'eye',
        label: 'discover.moments',
        // Loaded on the press, like the other dialogs of this page that have a module of their
        // own.
        open: ui => openLoaded(import('../extras/moments.ts'), ({ ouvrirMoments }) => ouvrirMoments(ui)),
      },
      { icon: 'clock', label: 'discover.deadlines', open: openCalendar },
      { icon: 'bell', label: 'statut.audience.entry', open: openStatusAudience },
      { icon: 'pin', label: 'discover.favorites', open: contacts('favoris') },
      { icon: 'user-plus', label: 'discover.requests', open: contacts('demandes') },
    ],
  },
  {
    title: 'discover.appSection',
    entries: [
      {
        icon: 'info',
        label: 'discover.help',
        // Leads to the log viewer of the diagnostics module.
        open: ui => openLoaded(import('../native/diagnostics.ts'), ({ openLogViewer }) => openLogViewer(ui)),
      },
      { icon: 'settings', label: 'discover.settings', open: ui => ui.setNav('settings') },
    ],
  },
];

/** Draws the page that gathers the ways to the tools. */
export function renderDecouvrir(ui: Ui, body: HTMLElement): void {
  // Builds the button of one entry. The label is translated here, at each drawing, while data-key
  // keeps the untranslated key and so stays the same in every language.
  const row = ({ icon: pictogram, label, open }: Entry) =>
    el(
      'button',
      { type: 'button', className: 'settings-item is-action', dataset: { key: label }, on: { click: () => open(ui) } },
      el('span', { className: 'settings-item__icon' }, icon(pictogram)),
      el('span', { className: 'settings-item__body' }, el('span', { className: 'settings-item__label', text: t(label) })),
      el('span', { className: 'settings-item__chevron' }, icon('chevron-right')),
    );
  // Works like a row: the title's key marks the section, its translation is what is read. The
  // entries keep the order of the table.
  const section = ({ title, entries }: (typeof SECTIONS)[number]) =>
    el(
      'section',
      { className: 'settings-group', dataset: { key: title } },
      el('h3', { className: 'settings-group__title', text: t(title) }),
      el('div', { className: 'settings-card' }, entries.map(row)),
    );
  // The whole page is built anew from SECTIONS and handed to redraw together with the body it
  // belongs in. Nothing in it depends on the store, so groups are looked up only once a tool is
  // pressed.
  redraw(
    body,
    el(
      'div',
      { className: 'settings settings-page' },
      el('div', { className: 'settings-head' }, el('h2', { className: 'settings-page__title', text: t('nav.discover') })),
      SECTIONS.map(section),
    ),
  );
}

/** Asks which group is meant, of those that were active last. */
export function choisirGroupe(ui: Ui, action: (chatId: ChatId) => unknown): void {
  // Sorted before it is cut, so the latest groups are the ones that remain: of 15 groups, the
  // three with the oldest activity drop out. A group without a date counts as 0 and goes to the
  // end.
  const groups = groupsOf(ui.app)
    .sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0))
    .slice(0, GROUPS_MAX);
  // Without a group there is nothing to choose from; a toast says so, no sheet opens and the
  // action never runs.
  if (!groups.length) {
    toast(t('discover.noGroup'), 'error');
    return;
  }
  // The sheet opens even for a single group, so the user sees which one the tool will act on. A
  // group without a name is listed under the general word for groups.
  openActionSheet({
    title: t('discover.groupPickerTitle'),
    items: groups.map(({ id, name, members }) => ({
      icon: 'group',
      label: name || t('nav.groups'),
      hint: t('chat.members', { n: members.length }),
      // The action gets only the id and runs once a group is pressed; closing the sheet without a
      // choice doesn't call it.
      onSelect: () => action(id),
    })),
  });
}
