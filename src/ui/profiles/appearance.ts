/*
 * Builds the settings dialog from small functions that each return one group of controls. Theme,
 * language and switches pass their change straight to the Ui or the store, so the dialog has no
 * save button, only one to close it. The handle is different: it is asked for in a second dialog,
 * sent to the store and may be refused. Its row is drawn once from `app.me`, so after a success
 * `reopen` replaces the whole dialog to show the new state.
 */
import { formaterPoignee } from '../../core/store/poignee.ts';
import type { Settings } from '../../core/store/types.ts';
import { type Language, t } from '../../i18n/index.ts';
import { $, confirmDialog, el, icon, openModal, pressOne, promptDialog, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openLoaded } from '../shell/waiting.ts';
import { toggle } from './controls.ts';

/**
 * One tile is made per entry in this order, and `paint` finds a tile's theme by its position.
 */
const THEMES: readonly { value: Settings['theme']; icon: string }[] = [
  { value: 'light', icon: 'sun' },
  { value: 'dark', icon: 'moon' },
  { value: 'system', icon: 'settings' },
];
const LANGUAGES: readonly { value: Language; name: string }[] = [
  { value: 'fr', name: '🇫🇷  Français' },
  { value: 'en', name: '🇬🇧  English' },
];
/** The example of `handle.aide`. */
const SAMPLE = 'camille';

/** Opens the appearance dialog: handle, theme, language and comfort. Every choice takes effect at once. */
export function openSettingsModal(ui: Ui, _section = 'appearance'): void {
  // Runs after a request has been answered, when the user may already have closed the settings;
  // then nothing may open again. The button that was pressed vanishes with the old dialog, so the
  // focus is put on the first one of the new handle row.
  const reopen = () => {
    if (!modal.isConnected) return;
    close();
    openSettingsModal(ui);
    $('.handle-row .btn')!.focus();
  };
  const { close, modal } = openModal({
    title: 'Réglages',
    wide: true,
    body: el(
      'div',
      {},
      section(t('handle.section'), handle(ui, reopen)),
      section('Apparence', themes(ui)),
      section('Langue', languages(ui)),
      section(
        'Confort',
        el(
          'div',
          { className: 'settings-card' },
          toggle(ui, 'compact', { label: 'settings.compact', hint: t('settings.compactHint') }),
          toggle(ui, 'sendOnEnter', { label: 'settings.sendOnEnter' }),
          toggle(ui, 'typingIndicators', { label: 'settings.typing' }),
        ),
      ),
      section('Appels', callTools(ui)),
    ),
    actions: [{ label: t('modal.close') }],
  });
}

/** Their windows open above the dialog. */
function callTools(ui: Ui): HTMLElement {
  // Each tool's module is imported only on the click, so opening the settings loads none of them.
  const tool = (name: string, text: string, open: () => unknown) =>
    el('button', { type: 'button', className: 'btn', on: { click: open } }, icon(name), text);
  return el(
    'div',
    { className: 'settings-tools' },
    tool('mic', 'Tester micro, caméra et haut-parleurs', () =>
      openLoaded(import('../calls/media-test.ts'), ({ openMediaTest }) => openMediaTest()),
    ),
    tool('info', 'Diagnostic des appels', () =>
      openLoaded(import('../native/diagnostics.ts'), ({ openCallDiagnostics }) => openCallDiagnostics(ui)),
    ),
    tool('file', 'Journal de diagnostic', () =>
      openLoaded(import('../native/diagnostics.ts'), ({ openLogViewer }) => openLogViewer(ui)),
    ),
  );
}

const section = (caption: string, content: HTMLElement) =>
  el('section', { className: 'settings-group' }, el('h3', { className: 'settings-group__title', text: caption }), content);

function themes(ui: Ui): HTMLElement {
  const tiles = THEMES.map(({ value, icon: name }) =>
    el(
      'button',
      {
        type: 'button',
        className: 'theme-tile',
        on: {
          click: () => {
            // The result is not awaited, and `paint` reads the settings right after. The right
            // tile is marked only because the new theme is in `app.settings` before the saving is
            // done.
            void ui.setSetting('theme', value);
            paint();
          },
        },
      },
      el('span', { className: 'theme-tile__preview', dataset: { preview: value } }, icon(name)),
      el('span', { text: t(`settings.theme.${value}`) }),
    ),
  );
  // Marks the tile whose theme is the stored one, so the display follows the settings and not the
  // click.
  const paint = () => pressOne(tiles, (_tile, at) => THEMES[at]!.value === ui.app.settings.theme);
  paint();
  return el('div', { className: 'theme-tiles', role: 'group', 'aria-label': t('settings.theme') }, tiles);
}

function languages(ui: Ui): HTMLElement {
  const { language } = ui.app.settings;
  // The cast holds because the options are built from LANGUAGES and can have no other value.
  const change = ({ target }: Event) => ui.setLanguage((target as HTMLSelectElement).value as Language);
  const list = el(
    'select',
    { 'aria-label': t('settings.language'), on: { change } },
    LANGUAGES.map(({ value, name }) => el('option', { value, text: name, selected: value === language })),
  );
  return el('div', { className: 'field' }, list);
}

// ---- Public handle

function handle(ui: Ui, reopen: () => void): HTMLElement {
  // Without a handle the row shows a substitute text, the button offers to create one, and the
  // button to release it is left out.
  const current = ui.app.me?.handle;
  return el(
    'div',
    { className: 'settings-card' },
    el(
      'div',
      { className: 'settings-item handle-row' },
      el(
        'div',
        { className: 'settings-item__body' },
        el('strong', { dir: 'auto', text: formaterPoignee(current) || t('handle.aucune') }),
        el('small', { text: t('handle.aide') }),
      ),
      el('button', {
        type: 'button',
        className: 'btn',
        text: t(current ? 'handle.changer' : 'handle.creer'),
        on: { click: () => reserve(ui, reopen) },
      }),
      current &&
        el('button', {
          type: 'button',
          className: 'btn btn--block',
          text: t('handle.liberer'),
          on: { click: () => release(ui, reopen) },
        }),
    ),
  );
}

/**
 * From the message of the error to the key of its text: `handle_pris` gives `handle.pris`. A
 * message not listed here, such as that of a failed connection, falls back to
 * `handle.introuvable`.
 */
const REFUSALS: Partial<Record<string, string>> = { handle_pris: 'handle.pris', handle_invalide: 'handle.invalide' };

async function reserve({ app }: Ui, reopen: () => void): Promise<void> {
  const typed = await promptDialog({
    title: t('handle.titre'),
    label: t('handle.libelle'),
    value: app.me?.handle ?? '',
    placeholder: SAMPLE,
  });
  // Only null means that the prompt was cancelled. An empty entry goes on to the store and comes
  // back as a refusal.
  if (typed === null) return;
  try {
    const reserved = await app.reserverPoignee(typed);
    toast(t('handle.reservee', { handle: formaterPoignee(reserved) }), 'success');
  } catch (error) {
    toast(t(REFUSALS[(error as Error).message] ?? 'handle.introuvable'), 'error');
    // After a refusal the settings stay as they are, since the handle has not changed.
    return;
  }
  reopen();
}

async function release({ app }: Ui, reopen: () => void): Promise<void> {
  const title = t('handle.liberer');
  // The same text serves as title and as confirming button, so the button names what it does.
  if (!(await confirmDialog({ title, message: t('handle.confirmer'), confirmLabel: title, danger: true }))) return;
  try {
    await app.libererPoignee();
  } catch {
    // Every failure gets the same text here, as the reason is not looked at.
    toast(t('handle.introuvable'), 'error');
    return;
  }
  toast(t('handle.liberee'), 'success');
  reopen();
}
