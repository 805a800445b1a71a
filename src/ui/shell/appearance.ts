// Saves settings and applies those that change the look of everything.
import { reglerEcranAppel } from '../../core/native/native.ts';
import type { Settings } from '../../core/store/types.ts';
import { type Language, t } from '../../i18n/first.ts';
import { $, toast } from '../kit/dom.ts';
import { appliquerAccent } from './themes.ts';
import type { Ui } from './ui.ts';

const root = document.documentElement;

const THEMES: readonly string[] = ['system', 'light', 'dark'] satisfies Settings['theme'][];
const SCALES: Record<string, number> = { small: 0.9, normal: 1, large: 1.12, xlarge: 1.25 } satisfies Record<
  Settings['textScale'],
  number
>;

/** Applies the settings that change more than a redraw shows. */
export function applySettings(ui: Ui): void {
  for (const apply of [applyTheme, applyDensity, applyTextScale, applyChatBackground, applyAccent, applyListWidth]) apply(ui);
  ui.chat?.stayInPlace();
}

/** Saves a setting; its event applies it, in every page of the browser. */
export async function setSetting<K extends keyof Settings>(ui: Ui, key: K, value: Settings[K]): Promise<void> {
  const isRefused = key === 'notifications' && value && !(await mayNotify());
  await ui.app.saveSettings({ [key]: isRefused ? false : value });
  // The Android shell shows the calls that come while no page is open
  if (key === 'incomingCallScreen') await reglerEcranAppel(String(value));
}

/** Has this device woken by pushes, or no more; what was really reached is kept. */
export async function setPush(ui: Ui, value: boolean): Promise<void> {
  const { togglePush } = await import('../native/push.ts');
  await ui.app.saveSettings({ push: await togglePush(ui.app, value) });
}

/** Asks for the system's permission while it is undecided: the switch is the gesture that browsers want for it. */
async function mayNotify(): Promise<boolean> {
  if (!('Notification' in window) || Notification.permission !== 'default') return true;
  try {
    if ((await Notification.requestPermission()) === 'granted') return true;
  } catch {
    return true; // asked again at the first notification
  }
  toast('Notifications refusées par le navigateur : autorisez-les dans les réglages du site.', 'warning');
  return false;
}

/** Changes the language. */
export function setLanguage(ui: Ui, code: Language): void {
  void ui.setSetting('language', code);
}

/** Changes to the other language. */
export function toggleLanguage(ui: Ui): void {
  ui.setLanguage(ui.app.settings.language === 'fr' ? 'en' : 'fr');
}

/** Goes to the next theme. */
export function cycleTheme(ui: Ui): void {
  const next = THEMES[(THEMES.indexOf(ui.app.settings.theme) + 1) % THEMES.length] as Settings['theme'];
  void ui.setSetting('theme', next);
  toast(`${t('settings.theme')} : ${t(`settings.theme.${next}`)}`, 'info', 1400);
}

/** Applies the theme. */
export function applyTheme(ui: Ui): void {
  const chosen = ui.app.settings.theme || 'system';
  const preferred = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  const theme = chosen === 'system' ? preferred : chosen;
  root.dataset.theme = theme;
  $('#btn-theme use')?.setAttribute('href', theme === 'dark' ? '#i-sun' : '#i-moon');
}

/** Applies the list density. */
export function applyDensity(ui: Ui): void {
  root.dataset.density = ui.app.settings.compact ? 'compact' : 'normal';
}

/** Applies the size of message texts. */
export function applyTextScale(ui: Ui): void {
  root.style.setProperty('--text-scale', String(SCALES[ui.app.settings.textScale] ?? 1));
}

/** Applies the conversation background. */
export function applyChatBackground(ui: Ui): void {
  root.dataset.chatbg = ui.app.settings.chatBackground || 'none';
}

/** Applies the accent colour. */
export function applyAccent(ui: Ui): void {
  appliquerAccent(ui.app.settings.accent);
}

// ---- Width of the list

/** Beside the list the conversation keeps at least this. */
const CHAT_MIN = 420;
const DEFAULT_WIDTH = 306;
const STEP = 16;

const bounds = (ui: Ui) => ui.constructor as typeof Ui;

/** Null: the width of the style sheet. */
function writeWidth(width: number | null): void {
  if (width === null) root.style.removeProperty('--list-w');
  else root.style.setProperty('--list-w', `${width}px`);
  $('#list-resizer')?.setAttribute('aria-valuenow', String(width ?? DEFAULT_WIDTH));
}

/** Applies the list's width. */
export function applyListWidth(ui: Ui): void {
  const width = Number(ui.app.settings.listWidth) || 0;
  const { LIST_MIN, LIST_MAX } = bounds(ui);
  writeWidth(width >= LIST_MIN && width <= LIST_MAX ? width : null);
}

/** The widest list that this window has room for. */
export function maxListWidth(ui: Ui): number {
  const { LIST_MIN, LIST_MAX } = bounds(ui);
  const rail = Number.parseFloat(getComputedStyle(root).getPropertyValue('--rail-w')) || 0;
  return Math.max(LIST_MIN, Math.min(LIST_MAX, innerWidth - rail - CHAT_MIN));
}

/** Lets the user drag the list's width. */
export function bindListResizer(ui: Ui): void {
  const handle = $('#list-resizer');
  if (!handle) return;
  const current = () => Math.round($('.list-pane')?.getBoundingClientRect().width ?? 0) || DEFAULT_WIDTH;
  const widen = (width: number) => writeWidth(Math.round(Math.max(bounds(ui).LIST_MIN, Math.min(maxListWidth(ui), width))));
  const save = (width: number) => void ui.app.saveSettings({ listWidth: width });
  let from: { x: number; width: number } | null = null;

  const drop = () => {
    if (!from) return;
    from = null;
    handle.classList.remove('is-dragging');
    save(current());
  };
  const listeners: Partial<{ [K in keyof HTMLElementEventMap]: (event: HTMLElementEventMap[K]) => void }> = {
    pointerdown(event) {
      event.preventDefault();
      from = { x: event.clientX, width: current() };
      handle.classList.add('is-dragging');
      handle.setPointerCapture(event.pointerId);
    },
    pointermove(event) {
      if (from) widen(from.width + event.clientX - from.x);
    },
    pointerup: drop,
    pointercancel: drop,
    dblclick() {
      writeWidth(null);
      save(0);
      toast(t('settings.listWidthReset'), 'info', 1600);
    },
    keydown(event) {
      if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
      event.preventDefault();
      const step = event.shiftKey ? 3 * STEP : STEP;
      widen(current() + (event.key === 'ArrowRight' ? step : -step));
      save(current());
    },
  };
  for (const [type, listener] of Object.entries(listeners)) handle.addEventListener(type, listener as EventListener);
}
