/*
 * Builds the form for a new poll and sends the result to a conversation. The fields are read only
 * when the form is submitted: `build` gathers them, `sondageValide` decides whether they make a
 * poll, and `send` passes on what it returns. The same limits shape the inputs and the text shown
 * for an invalid poll.
 */
import {
  SONDAGE_OPTION_MAX,
  SONDAGE_OPTIONS_MAX,
  SONDAGE_OPTIONS_MIN,
  SONDAGE_QUESTION_MAX,
  sondageValide,
} from '../../core/coordination/sondage.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { $$, el, field, fieldGroup, type ModalHandle, openForm, rowList } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/** Lets the user ask a conversation to choose; null when there is none. */
export function openSondageModal(ui: Ui, chatId: ChatId): ModalHandle | null {
  const { app } = ui;
  if (!app.chats.has(chatId)) return null;
  const question = el('input', {
    type: 'text',
    dir: 'auto',
    maxLength: SONDAGE_QUESTION_MAX,
    placeholder: t('sondage.questionExemple'),
  });
  const options = rowList({
    start: SONDAGE_OPTIONS_MIN,
    max: SONDAGE_OPTIONS_MAX,
    add: () => t('sondage.addOption'),
    draw: () => el('input', { type: 'text', dir: 'auto', maxLength: SONDAGE_OPTION_MAX }),
    // Sets the words that depend on a row's position, for the eye and for screen readers.
    number: (row, n) => {
      (row as HTMLInputElement).placeholder = t('sondage.optionExemple', { n });
      row.ariaLabel = `${t('sondage.options')} ${n}`;
    },
  });
  const multiple = el('input', { type: 'checkbox' });
  const anonyme = el('input', { type: 'checkbox' });
  const invalid = t('sondage.invalide', { min: SONDAGE_OPTIONS_MIN });
  return openForm({
    title: t('sondage.create'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('sondage.question'), question),
      fieldGroup(t('sondage.options'), options),
      el(
        'div',
        {},
        el('label', { className: 'choice' }, multiple, t('sondage.multiple')),
        el(
          'label',
          { className: 'choice' },
          anonyme,
          el('span', {}, t('sondage.anonyme'), el('small', { text: t('sondage.anonymeHint') })),
        ),
      ),
    ),
    submit: t('sondage.send'),
    build: () => {
      // A row too many costs nobody the others
      const texts = $$<HTMLInputElement>('input', options).map(({ value }) => value);
      // Blank rows are dropped first: `Oui`, blank, `Non` leaves two options. Whether enough
      // remain is for the check to say.
      return sondageValide({
        question: question.value,
        options: texts.filter(text => text.trim()),
        multiple: multiple.checked,
        anonyme: anonyme.checked,
      });
    },
    send: sondage => app.sendSondage(chatId, sondage),
    onSent: () => {
      // Leaves the view alone if another conversation is open by then.
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: {
      invalid,
      sent: t('sondage.envoye'),
      // A refusal by the app reads like one by the form; other errors show their own message, or
      // this text if they have none.
      failed: ({ message, code }: Error & { code?: string }) => (code === 'sondage_invalide' ? invalid : message || invalid),
    },
  });
}
