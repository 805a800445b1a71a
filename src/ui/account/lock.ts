// The screen that hides the application until its code is typed, when it comes, and the dialog that sets the code.
import { clearPin, lockEnabled, PIN_LENGTH, setPin, verifyPin } from '../../core/store/people/lock.ts';
import { t } from '../../i18n/index.ts';
import { $$, button, el, field, holdFocus, icon, leave, openModal, openWithin, promptDialog, toast } from '../kit/dom.ts';
import { veilNotices } from '../shell/notices.ts';
import { wipeAll } from '../shell/own-account.ts';
import type { Ui } from '../shell/ui.ts';

/** Lets the last dot be seen. */
const CHECK_DELAY = 120;
const REFUSED = [60, 60, 60];
const MINUTE = 60_000;

/** Hears every key while the application is locked. */
let hear: ((event: KeyboardEvent) => void) | null = null;
// From the start, and so before whatever opens on the page and listens as early
for (const type of ['keydown', 'keypress', 'keyup'] as const) {
  addEventListener(type, event => hear?.(event), { capture: true });
}

/** Covers everything until the code is typed; null when the screen is shown already. */
export function openLockScreen(ui: Ui, { onUnlock }: { onUnlock?: () => unknown } = {}): HTMLDialogElement | null {
  if (ui.app.isLocked) return null;
  let typed = '';
  let attempts = 0;
  let isChecking = false;
  let isOver = false;

  const line = el('p', { className: 'lock__line', role: 'status', text: `${PIN_LENGTH} chiffres` });
  const dots = el(
    'div',
    { className: 'lock__dots', role: 'img' },
    Array.from({ length: PIN_LENGTH }, () => el('span')),
  );
  const paint = () => {
    dots.ariaLabel = `${typed.length} / ${PIN_LENGTH}`;
    for (const [at, dot] of [...dots.children].entries()) dot.classList.toggle('is-typed', at < typed.length);
  };
  const say = (text: string, look = '') => {
    line.textContent = text;
    line.dataset.look = look;
  };

  const type = (digit: string) => {
    if (typed.length === PIN_LENGTH) return;
    typed += digit;
    say('');
    paint();
    if (typed.length === PIN_LENGTH) setTimeout(check, CHECK_DELAY);
  };
  const erase = () => {
    typed = typed.slice(0, -1);
    paint();
  };
  const check = async () => {
    if (isChecking || typed.length < PIN_LENGTH) return;
    isChecking = true;
    const isRight = await verifyPin(ui.app, typed).catch(() => false); // no code fits a digest that can't be read
    isChecking = false;
    typed = '';
    if (isRight) return unlock();
    attempts += 1;
    paint();
    say(`Code incorrect (${attempts})`, 'danger');
    navigator.vibrate?.(REFUSED);
  };

  const digit = (text: string) => el('button', { type: 'button', className: 'lock__key', text, on: { click: () => type(text) } });
  const above = el('div', {
    className: 'modal-root hidden',
    // Tab has to find the way round the confirmation; other keys end here
    on: { keydown: (event: KeyboardEvent) => event.key !== 'Tab' && event.stopPropagation() },
  });
  const screen: HTMLDialogElement = el(
    'dialog',
    {
      className: 'lock',
      tabIndex: -1,
      'aria-labelledby': 'lock-title',
      closedby: 'none',
      // A platform that lets its back gesture close any dialog must not open the application
      on: { cancel: (event: Event) => event.preventDefault(), close: () => isOver || screen.showModal() },
    },
    el(
      'div',
      { className: 'lock__head' },
      el('span', { className: 'lock__icon' }, icon('lock')),
      el('h1', { id: 'lock-title', text: 'Kelva verrouillé' }),
      line,
      dots,
    ),
    el(
      'div',
      { className: 'lock__keys' },
      [...'123456789'].map(digit),
      el('button', { type: 'button', className: 'lock__key', disabled: true, 'aria-hidden': 'true' }),
      digit('0'),
      button('back', 'Effacer', erase, 'lock__key'),
    ),
    el('button', {
      type: 'button',
      className: 'btn btn--ghost lock__forgotten',
      text: 'Code oublié ?',
      on: { click: () => void openWithin(above, () => wipeAll(ui)) },
    }),
    above,
  );

  const unlock = () => {
    isOver = true;
    hear = null;
    ui.app.isLocked = false;
    screen.close();
    releaseFocus();
    leave(screen);
    // A dialog that opened meanwhile could not take the focus
    const dialog = $$('#modal-root > :not(.is-leaving) > .modal').at(-1);
    if (dialog && !dialog.contains(document.activeElement)) dialog.focus({ preventScroll: true });
    ui._syncActiveChat();
    onUnlock?.();
  };

  hear = event => {
    if (above.contains(event.target as Node)) return;
    event.stopImmediatePropagation();
    if (event.key === 'Escape') event.preventDefault();
    if (event.type !== 'keydown' || event.ctrlKey || event.metaKey || event.altKey) return;
    // On some keyboards the row of digits gives them with Shift alone
    const digit = /^\d$/.exec(event.key)?.[0] ?? /^Digit(\d)$/.exec(event.code)?.[1];
    if (digit) type(digit);
    else if (event.key === 'Backspace') erase();
    else if (event.key === 'Enter' && !(document.activeElement instanceof HTMLButtonElement)) void check();
  };
  ui.app.isLocked = true;
  veilNotices().catch(() => {}); // a browser that shows none has none to take back
  paint();
  const releaseFocus = holdFocus(screen, true);
  document.body.append(screen);
  screen.showModal();
  screen.focus({ preventScroll: true }); // not its first key
  ui._syncActiveChat();
  return screen;
}

/** Locks the application if a code is set. */
export function lockNow(ui: Ui): void {
  if (lockEnabled(ui.app)) openLockScreen(ui, { onUnlock: () => toast('Déverrouillé', 'success') });
}

/** Whether the application starts locked. */
export function lockOnStartup(ui: Ui): boolean {
  const isEnabled = lockEnabled(ui.app);
  if (isEnabled) openLockScreen(ui);
  return isEnabled;
}

let isWatching = false;

/** From now on the page locks when it was hidden for long enough. Without a code nothing is installed. */
export function installAutoLock(ui: Ui): void {
  const { app } = ui;
  if (isWatching || !lockEnabled(app)) return;
  isWatching = true;
  let hiddenAt: number | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onChange = () => {
    clearTimeout(timer);
    if (!lockEnabled(app)) return;
    const delay = Math.max(0, app.settings.appLockTimeout ?? 1) * MINUTE;
    if (document.visibilityState === 'hidden') {
      hiddenAt = Date.now();
      if (delay === 0) lockNow(ui);
      else timer = setTimeout(lockNow, delay, ui); // what it announces from then on names nobody
    } else if (hiddenAt !== null) {
      if (Date.now() - hiddenAt >= delay) lockNow(ui);
      hiddenAt = null;
    }
  };
  // Before those who would mark as read what is about to be covered
  addEventListener('visibilitychange', onChange, { capture: true });
  if (document.visibilityState === 'hidden') onChange(); // the code was set in another page
}

const askPin = (title: string, label: string) =>
  promptDialog({ title, label, type: 'password', inputMode: 'numeric', confirmLabel: t('modal.confirm') });

/** Asks for the code in force, if there is one: whoever holds the open device is not always its owner. */
async function isOwner({ app }: Ui): Promise<boolean> {
  if (!lockEnabled(app)) return true;
  const pin = await askPin('Confirmer', 'Saisissez le code actuel');
  if (pin === null) return false;
  const isRight = await verifyPin(app, pin);
  if (!isRight) toast('Code incorrect', 'error');
  return isRight;
}

/** Asks for a new code, twice; whether it was saved. */
export async function promptNewPin({ app }: Ui): Promise<boolean> {
  const pin = await askPin('Nouveau code', `Choisissez ${PIN_LENGTH} chiffres`);
  if (pin === null) return false;
  if (!/^[0-9]+$/.test(pin) || pin.length !== PIN_LENGTH) {
    toast(`Le code doit contenir exactement ${PIN_LENGTH} chiffres`, 'error');
    return false;
  }
  const again = await askPin('Confirmation', 'Saisissez le code une seconde fois');
  if (again === null) return false;
  if (again !== pin) {
    toast('Les deux codes diffèrent', 'error');
    return false;
  }
  await setPin(app, pin);
  toast(t('toast.saved'), 'success');
  return true;
}

const DELAYS: [minutes: number, text: string][] = [
  [0, 'immédiatement (à chaque mise en arrière-plan)'],
  [1, '1 minute'],
  [5, '5 minutes'],
  [30, '30 minutes'],
  [1440, 'jamais automatiquement'],
];

function delayField({ app }: Ui): HTMLElement {
  const current = app.settings.appLockTimeout ?? 1;
  const choice: HTMLSelectElement = el(
    'select',
    { on: { change: () => app.saveSettings({ appLockTimeout: Number(choice.value) }) } },
    DELAYS.map(([value, text]) => el('option', { value, text, selected: value === current })),
  );
  return field('Redemander le code après', choice);
}

/** Opens the dialog that sets, changes and removes the code. It stays as it opened, so each of its buttons asks what is set by now. */
export function openLockSettings(ui: Ui): void {
  const isSet = lockEnabled(ui.app);
  const description = isSet
    ? 'L’application demande ce code à l’ouverture et après une absence prolongée.'
    : 'Le code protège l’accès à vos conversations et à vos clés sur cet appareil. Il n’est jamais stocké : seule une empreinte PBKDF2 est conservée.';
  const delay = isSet && delayField(ui);

  const define = async () => {
    if ((await isOwner(ui)) && (await promptNewPin(ui))) toast('Verrouillage activé', 'success');
  };
  const change = async () => {
    if ((await isOwner(ui)) && (await promptNewPin(ui)) && delay) delay.remove();
  };
  const remove = async () => {
    if (!(await isOwner(ui))) return;
    await clearPin(ui.app);
    toast('Verrouillage désactivé', 'success');
  };
  openModal({
    title: 'Verrouillage de l’application',
    body: el('div', { className: 'dialog-form' }, el('p', { text: description }), delay),
    actions: isSet
      ? [
          { label: 'Désactiver', className: 'btn--danger', keepOpen: true, onClick: remove },
          { label: 'Changer le code', keepOpen: true, onClick: change },
        ]
      : [{ label: 'Définir un code', className: 'btn--primary', keepOpen: true, onClick: define }],
  });
}
