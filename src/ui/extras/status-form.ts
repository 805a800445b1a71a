/*
 * Builds the two forms that post a status, one for a given conversation and one for several that
 * the user picks. Both take their fields from statusFields, whose build reads the current text,
 * colour and lifetime and gives a status or null. openForm receives that build along with a send
 * step. The form for several adds a list of recipients, sends the same status to one conversation
 * after another, and keeps the ids that worked in an array which send fills and onSent reads.
 */
import {
  nouveauStatut,
  STATUT_COULEURS,
  STATUT_DUREE_DEFAUT,
  STATUT_DUREES,
  STATUT_TEXTE_MAX,
} from '../../core/extras/statuts.ts';
import type { Statut } from '../../core/extras/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { el, fieldGroup, icon, type ModalHandle, openForm, pressOne, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { recipients } from './recipients.ts';

const AUDIENCE_MAX = 20;
/** Conversations offered, those that were active last. */
const AUDIENCE_LISTE_MAX = 40;

const HOUR = 3_600_000;

/** One of several values, each with its button. */
function choice<T>(
  legend: string,
  className: string,
  values: readonly T[],
  first: T,
  draw: (value: T) => HTMLButtonElement,
): { element: HTMLElement; value: () => T } {
  // The choice is kept here and not in the buttons; paint only shows it. The first value has to be
  // one of the values, compared with ===, or no button starts out pressed.
  let chosen = first;
  const buttons = values.map(value => {
    const control = draw(value);
    control.addEventListener('click', () => {
      chosen = value;
      paint();
    });
    return control;
  });
  const paint = () => pressOne(buttons, (_button, at) => values[at] === chosen);
  paint();
  const element = fieldGroup(legend, el('div', { className }, buttons));
  return { element, value: () => chosen };
}

/** What both forms ask for: words, a colour, a lifetime. */
function statusFields(): { elements: HTMLElement[]; build: () => Statut | null } {
  const count = el('small', { className: 'field__hint statut-form__count' });
  const showCount = () => {
    // Counts UTF-16 units, as maxLength does, so one emoji may take two. text is declared below,
    // therefore this must not run before that line.
    count.textContent = `${text.value.length} / ${STATUT_TEXTE_MAX}`;
  };
  const text = el('textarea', {
    dir: 'auto',
    rows: 3,
    maxLength: STATUT_TEXTE_MAX,
    placeholder: t('statut.placeholder'),
    'aria-label': t('statut.placeholder'),
    on: { input: showCount },
  });
  showCount();
  const couleur = choice(t('statut.couleur'), 'avatar-picker__swatches', STATUT_COULEURS, STATUT_COULEURS[0], key =>
    el(
      'button',
      {
        type: 'button',
        className: 'avatar-picker__swatch statut-swatch',
        title: key,
        'aria-label': `${t('statut.couleur')} : ${key}`,
        dataset: { statut: key },
      },
      icon('check'),
    ),
  );
  // The lifetime in hours picks the label: 3,600,000 ms / 3,600,000 gives the key
  // "statut.duree.1h". A lifetime added to the list needs whole hours and a translation under such
  // a key.
  const duree = choice(t('statut.duration'), 'segment', STATUT_DUREES, STATUT_DUREE_DEFAUT, ms =>
    el('button', { type: 'button', text: t(`statut.duree.${ms / HOUR}h`) }),
  );
  return {
    elements: [el('div', { className: 'field' }, text, count), couleur.element, duree.element],
    // Reads the fields when it is called, so each attempt gets what stands in them at that moment.
    build: () => nouveauStatut({ texte: text.value, couleur: couleur.value(), duree: duree.value() }),
  };
}

/**
 * Scrolls only if the open conversation is among those that got the status; otherwise the reader's
 * place is left alone.
 */
const showEnd = ({ chat }: Ui, chatIds: readonly ChatId[]) => {
  if (chat?.chatId && chatIds.includes(chat.chatId)) chat.scrollToBottom();
};

/** Lets the user post a status into a conversation; null when there is none. */
export function ouvrirStatutModal(ui: Ui, chatId: ChatId): ModalHandle | null {
  if (!ui.app.chats.has(chatId)) {
    toast(t('statut.invalid'), 'error');
    return null;
  }
  const { elements, build } = statusFields();
  return openForm({
    title: t('statut.title'),
    body: el('div', { className: 'dialog-form' }, elements, el('p', { className: 'soft', text: t('statut.honestLimit') })),
    submit: t('statut.publish'),
    build,
    send: statut => ui.app.envoyerStatut(chatId, statut),
    onSent: () => showEnd(ui, [chatId]),
    texts: { invalid: t('statut.invalid'), sent: t('statut.published'), failed: t('statut.sendFailed') },
  });
}

/** Lets the user post one status into several conversations, where it ends at the same instant. */
export function ouvrirStatutAudience(ui: Ui): ModalHandle {
  const { app } = ui;
  // A conversation without updatedAt counts as 0 and sorts behind those with a later time, so it
  // is the first to fall out when the list is cut.
  const chats = app.chatsList().sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
  const audience = recipients(chats.slice(0, AUDIENCE_LISTE_MAX), {
    label: t('statut.audience.recipients'),
    max: AUDIENCE_MAX,
    tooMany: () => toast(t('statut.audience.max'), 'warning'),
  });
  const { elements, build } = statusFields();
  // Shared by send and onSent. A send that throws leaves it empty, because it throws only when
  // nothing went out, so the next attempt counts from zero.
  const sent: ChatId[] = [];
  return openForm({
    title: t('statut.audience.title'),
    body: el(
      'div',
      { className: 'dialog-form' },
      el('p', { className: 'soft', text: t('statut.audience.lead') }),
      elements,
      audience.element,
      el('p', { className: 'soft', text: t('statut.audience.hint') }),
    ),
    submit: t('statut.audience.send'),
    build: () => {
      // Built once for all recipients, so they share one object and with it one end. The messages
      // are shown here because this form has two reasons to refuse; a bad status is named before
      // missing recipients.
      const statut = build();
      const chatIds = audience.chosen();
      if (!statut) toast(t('statut.invalid'), 'error');
      else if (!chatIds.length) toast(t('statut.audience.noRecipients'), 'warning');
      return statut && chatIds.length ? { statut, chatIds } : null;
    },
    send: async ({ statut, chatIds }) => {
      let failure: unknown;
      // One at a time, and a conversation that fails does not keep the status from the next. Only
      // the last error is kept.
      for (const chatId of chatIds) {
        try {
          await app.envoyerStatut(chatId, statut);
          sent.push(chatId);
        } catch (error) {
          failure = error;
        }
      }
      // A partial success counts as sent and goes on to onSent. chatIds is never empty here, since
      // build gives null in that case, so failure is set whenever this throws.
      if (!sent.length) throw failure;
    },
    onSent: ({ chatIds }) => {
      // With three chosen and one refused, sent holds 2 and echecs is 3 - 2 = 1, which turns the
      // success into a warning.
      const echecs = chatIds.length - sent.length;
      if (echecs) toast(t('statut.audience.partial', { ok: sent.length, echecs }), 'warning');
      else toast(t('statut.audience.sent', { n: sent.length }), 'success');
      showEnd(ui, sent);
    },
    texts: { failed: t('statut.sendFailed') },
  });
}
