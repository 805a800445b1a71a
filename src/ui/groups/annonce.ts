/*
 * Draws announcements and their short quotes, and opens the form in which one is written. The
 * right to announce is checked before the form opens, and a refusal that comes when sending is
 * told in the same words.
 */
import { ANNONCE_MAX, annonceValide } from '../../core/groups/annonce.ts';
import { peutAnnoncer } from '../../core/store/groups/announcements.ts';
import type { Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { breakable, card, cardHead, el, field, type ModalHandle, openForm, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/**
 * Counted in UTF-16 units, as slice does; no ellipsis marks the cut.
 */
const QUOTED = 120;

/** An announcement in its bubble. */
export function annonceCard({ text }: Message): HTMLElement {
  return card('annonce', t('annonce.label'), cardHead('bell', t('annonce.label')), breakable(el('p', { text })));
}

/** The beginning of an announcement. */
export const annonceQuote = ({ text }: Message) => (text ?? '').slice(0, QUOTED);

/** Lets an admin write an announcement; null when the user is none. */
export function openAnnonceModal(ui: Ui, chatId: ChatId): ModalHandle | null {
  const { app } = ui;
  // An unknown conversation gives null without a word, while a lack of rights is told in a toast.
  if (!app.chats.has(chatId)) return null;
  if (!peutAnnoncer(app, chatId)) {
    toast(t('annonce.droit'), 'error');
    return null;
  }
  const text = el('textarea', {
    rows: 5,
    maxLength: ANNONCE_MAX,
    dir: 'auto',
    placeholder: t('annonce.placeholder'),
    'aria-label': t('annonce.create'),
  });
  const invalid = t('annonce.invalide', { max: ANNONCE_MAX });
  return openForm({
    title: t('annonce.create'),
    body: el(
      'div',
      { className: 'dialog-form' },
      el('p', { className: 'soft', text: t('annonce.lead') }),
      field(t('annonce.label'), text),
    ),
    submit: t('annonce.send'),
    // send takes `texte` from this result, so what goes out is the checked text and not the raw
    // field.
    build: () => annonceValide(text.value),
    send: ({ texte }) => app.sendAnnonce(chatId, texte),
    onSent: () => {
      // Another conversation may be on screen by now, and that one must not jump.
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: {
      invalid,
      sent: t('annonce.envoyee'),
      failed: ({ message, code }: Error & { code?: string }) =>
        code === 'droit_insuffisant' ? t('annonce.droit') : message || invalid,
    },
  });
}
