/*
 * Lets a user write a text that opens at a chosen moment, and shows such a capsule in a
 * conversation. The form checks text and moment in `build` before the capsule goes to
 * `app.sendCapsule`. For display, the core functions decide from the message's capsule whether it
 * is open, and the card and the quote follow them.
 */
import {
  CAPSULE_TEXTE_MAX,
  type Capsule,
  capsuleOuverte,
  libelleRestantCapsule,
  restantCapsule,
  texteOuvert,
} from '../../core/extras/capsule.ts';
import { cleDuree } from '../../core/store/ephemere.ts';
import type { Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { locale, t } from '../../i18n/index.ts';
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
  toast,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const HOUR = 3_600_000;
/**
 * The keys also end the names of the translations, as in `capsule.preset1h`: a new preset needs
 * its text there.
 */
const PRESETS = { '1h': HOUR, '1j': JOUR, '7j': 7 * JOUR, '30j': 30 * JOUR };
/** Where messages disappear, an open capsule can be read for at least so long. */
const READABLE_MIN = HOUR;
const ERROR_TIME = 5000;

/** Lets the user seal a text for a conversation; null without one. */
export function ouvrirCapsuleModal(ui: Ui, chatId: ChatId): ModalHandle | null {
  if (!chatId) return null;
  const { app } = ui;
  const text = el('textarea', { rows: 4, dir: 'auto', maxLength: CAPSULE_TEXTE_MAX, placeholder: t('capsule.placeholder') });
  const when = t('capsule.whenLabel');
  // The fields start one hour from now; `read` gives their moment in milliseconds and `show` sets
  // them.
  const { date, time, read, show } = momentFields(Date.now() + HOUR, [when, when]);
  // The delay counts from the click, not from when the form was opened.
  const preset = ([name, delay]: [string, number]) =>
    el('button', {
      type: 'button',
      className: 'btn btn--small',
      text: t(`capsule.preset${name}`),
      on: { click: () => show(Date.now() + delay) },
    });
  // Returns null so that `build` can report the reason and give up in one statement.
  const refuse = (reason: string) => {
    toast(reason, 'error', ERROR_TIME);
    return null;
  };
  const build = (): Capsule | null => {
    const capsule = { texte: text.value.trim(), openAt: read() };
    const now = Date.now();
    // Blank text is empty after trimming, and a moment that has just passed while the form stood
    // open is refused too.
    if (!capsule.texte || capsule.openAt <= now) return refuse(t('capsule.invalid'));
    const { duree } = app.chats.get(chatId)?.ephemere ?? {};
    // With messages that last 7 days, the latest opening is 6 days and 23 hours away, so even the
    // 7 day preset is refused. Where they last an hour or less, no future moment passes.
    if (duree && capsule.openAt > now + duree - READABLE_MIN) {
      return refuse(t('capsule.tooLate', { duree: t(cleDuree(duree)) }));
    }
    return capsule;
  };
  return openForm({
    title: t('capsule.title'),
    body: el(
      'div',
      { className: 'dialog-form' },
      el('p', { text: t('capsule.lead') }),
      field(t('capsule.textLabel'), text),
      fieldGroup(
        when,
        el('div', { className: 'moment-row' }, date, time),
        el('div', { className: 'capsule-presets' }, Object.entries(PRESETS).map(preset)),
      ),
      el('p', { className: 'field__hint', text: t('capsule.hint') }),
    ),
    submit: t('capsule.seal'),
    build,
    send: capsule => app.sendCapsule(chatId, capsule),
    onSent: () => {
      // The user may have moved to another conversation by now, which must not scroll.
      if (ui.chat?.chatId === chatId) ui.chat.scrollToBottom();
    },
    texts: { sent: t('capsule.sent'), failed: t('capsule.invalid'), time: ERROR_TIME },
  });
}

/** A time capsule in its bubble. While it is sealed nothing of it shows, not even its length. */
export function capsuleCard({ capsule }: Message): HTMLElement {
  const isOpen = capsuleOuverte(capsule);
  // Taken once, when the card is built: nothing here counts down, so a later state needs a new
  // card.
  const restant = restantCapsule(capsule);
  // A function, so that `capsule!` is read only in the branch for an open capsule.
  const date = () => new Date(capsule!.openAt).toLocaleString(locale());
  const title = t(isOpen ? 'capsule.opened' : 'capsule.sealed');
  // The text enters the page only once the capsule is open; hiding it by style would leave it
  // readable in the document.
  return card(
    `capsule-card${isOpen ? '' : ' is-sealed'}`,
    title,
    cardHead(isOpen ? 'eye' : 'lock', title),
    isOpen && el('small', { text: t('capsule.opensAt', { date: date() }) }),
    isOpen && breakable(el('p', { text: capsule?.texte })),
    restant > 0 && el('small', { text: t('capsule.opensIn', { restant: libelleRestantCapsule(restant) }) }),
    !isOpen && el('p', { text: t('capsule.sealedContent') }),
  );
}

/** A capsule in a few words: its text, from its opening on. */
export const capsuleQuote = ({ capsule }: Message) => texteOuvert(capsule) || t('capsule.preview');
