/** Deadlines: the form that announces one, and its card. */
import { nativeDisponible } from '../../core/native/native.ts';
import type { Message, StoreError } from '../../core/store/types.ts';
import {
  ECHEANCE_DETAILS_MAX,
  ECHEANCE_TITRE_MAX,
  echeancePassee,
  echeanceValide,
  libelleEcheance,
} from '../../core/study/echeance.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import {
  breakable,
  card,
  cardHead,
  el,
  field,
  fieldGroup,
  JOUR,
  type ModalHandle,
  momentFields,
  openForm,
  startOfDay,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/** Lets the user announce a deadline to a conversation; null when there is no such conversation. */
export function openEcheanceModal(ui: Ui, chatId: ChatId): ModalHandle | null {
  // The conversation is looked up once, as the form opens. A caller gets null instead of a handle
  // and must allow for it.
  const { app } = ui;
  if (!app.chats.has(chatId)) return null;
  const title = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: ECHEANCE_TITRE_MAX,
    placeholder: t('echeance.titreExemple'),
  });
  const details = el('textarea', {
    rows: 3,
    dir: 'auto',
    maxLength: ECHEANCE_DETAILS_MAX,
    placeholder: t('echeance.detailsExemple'),
  });
  const when = t('echeance.quand');
  // The two inputs start one day from now. `read` gives the moment they hold at the time it is
  // called, so it belongs in `build` and not here.
  const { date, time, read } = momentFields(Date.now() + JOUR, [when, when]);
  const reminder = el('input', { type: 'checkbox', checked: true });
  const invalid = t('echeance.invalide');
  return openForm({
    title: t('echeance.create'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('echeance.titre'), title),
      fieldGroup(when, el('div', { className: 'moment-row' }, date, time)),
      field(t('echeance.details'), details),
      el('label', { className: 'choice' }, reminder, el('span', { text: t('echeance.rappel') })),
    ),
    submit: t('echeance.send'),
    // The fields are read at submission, so a corrected value counts on the next press. What is
    // sent is the result of `echeanceValide`, not the raw input.
    build: () => echeanceValide({ titre: title.value, quand: read(), details: details.value, rappel: reminder.checked }),
    send: echeance => app.sendEcheance(chatId, echeance),
    // Sending takes time and the user may have moved to another conversation meanwhile, so the
    // view scrolls only if it still shows the one written to.
    onSent: () => {
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
      remind(ui).catch(() => {}); // the next run, at the latest in ten minutes, hands it over
    },
    texts: {
      invalid,
      sent: t('echeance.envoyee'),
      // A refusal by the store for an invalid deadline reads like the form's own. Other errors
      // show their message, or the same words when that is empty.
      failed: ({ code, message }: StoreError) => (code === 'echeance_invalide' ? invalid : message || invalid),
    },
  });
}

/** The store announces only what others have sent. */
async function remind({ app }: Ui): Promise<void> {
  // The check comes before the import, so without the native side the reminders module is not
  // loaded from here.
  if (!nativeDisponible()) return;
  const { rescheduleReminders } = await import('./rappels.ts');
  await rescheduleReminders(app);
}

/** A deadline in its bubble. */
export function echeanceCard({ echeance, text }: Message): HTMLElement {
  // A missing, null or non-numeric moment becomes 0, and the `quand > 0` test below keeps 0 from
  // being marked as passed.
  const quand = Number(echeance?.quand) || 0;
  const isPast = quand > 0 && echeancePassee(quand);
  const { texte } = libelleEcheance(quand);
  const title = echeance?.titre || text;
  return card(
    `echeance${isPast ? ' is-passee' : ''}`,
    title,
    cardHead('clock', title),
    texte && el('small', { text: texte }),
    echeance?.details && breakable(el('p', { text: echeance.details })),
    isPast && el('span', { className: 'chip is-warning', text: t('echeance.passee') }),
  );
}

/** When a deadline reads differently: as it passes, and at midnight, when "tomorrow" becomes "today". */
export function echeanceChange({ echeance }: Message): number | null {
  // A message without a deadline gives NaN here. Comparisons with NaN are false, so the negated
  // test below returns null for it, which `quand < startOfDay(now)` would not do.
  const quand = Number(echeance?.quand);
  const now = Date.now();
  // A deadline from before today has no further change to wait for.
  if (!(quand >= startOfDay(now))) return null;
  // Hour 24 of today is the next local midnight, also on days that are 23 or 25 hours long.
  const midnight = new Date(now).setHours(24, 0, 0, 0);
  // At 14:00, a deadline at 18:00 today gives 18:00, one at 09:00 tomorrow gives midnight, and one
  // that passed at 10:00 today gives midnight too.
  return quand > now ? Math.min(quand, midnight) : midnight;
}
