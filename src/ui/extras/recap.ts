/** The band that sums up what was missed, and the window behind it. */
import { construireRecap, type Recap, recapInteressant } from '../../core/extras/recap.ts';
import { messageExpire } from '../../core/extras/statuts.ts';
import { kindRow } from '../../core/store/mail/payloads.ts';
import { follows } from '../../core/store/messages.ts';
import type { Message } from '../../core/store/types.ts';
import { libelleEcheance } from '../../core/study/echeance.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { breakable, el, fmtTime, icon, type ModalHandle, openModal } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const AUTEURS_MAX = 8;

/** What came from a message on, but for what nobody can see. */
function recapDepuis({ app }: Ui, chatId: ChatId, first: Message): Recap {
  // Drops what the first message comes after, which keeps that message itself along with the later
  // ones. The second filter removes deleted and expired messages and the kinds marked as silent.
  const messages = app
    .messagesOf(chatId)
    .filter(message => !follows(first, message))
    .filter(message => !message.deleted && !messageExpire(message) && !kindRow(message.kind).silent);
  // The number of messages left after filtering serves as the unread count, so the total can be
  // lower than the counter of the conversation.
  return construireRecap({ messages, moi: app.me?.id, unread: messages.length });
}

export function nomAuteur({ app: { me, contacts } }: Ui, id: UserId): string {
  // An empty name falls through as well, because of `||`: one's own becomes the word for "you",
  // and that of a contact becomes the id.
  return id === me?.id ? me.name || t('list.you') : contacts.get(id)?.name || id;
}

/** Sums up a conversation from its first unread message on; null when that is not worth a word. */
export function creerBandeRecap(ui: Ui, chatId: ChatId, firstUnreadId: string): HTMLElement | null {
  const first = ui.app.messagesOf(chatId).find(({ id }) => id === firstUnreadId);
  // The message may not be among those loaded, and without it there is no point to count from.
  if (!first) return null;
  const recap = recapDepuis(ui, chatId, first);
  if (!recapInteressant(recap)) return null;
  const { total, mentions, fichiers, echeances, sondages, annonces, appels } = recap;
  // The keys double as the ends of the translation keys, such as `recap.mentions`, and their order
  // is that of the summary. Lists are reduced to their lengths so that all values are numbers.
  const counts = Object.entries({
    mentions,
    fichiers,
    echeances: echeances.length,
    sondages: sondages.length,
    annonces: annonces.length,
    appels,
  });
  // With 1 mention, 0 files and 1 deadline, two parts remain and are joined as "1 mention(s) · 1
  // échéance(s)".
  const summary = counts.filter(([, n]) => n > 0).map(([key, n]) => t(`recap.${key}`, { n }));
  // The type is written out because the close button refers to `band` inside its own initializer,
  // where TypeScript cannot infer it.
  const band: HTMLElement = el(
    'div',
    { className: 'recap-band', role: 'status' },
    icon('bell'),
    el(
      'div',
      { className: 'recap-band__text' },
      el('strong', { text: t('recap.titre', { n: total }) }),
      summary.length
        ? el('span', { text: summary.join(' · ') })
        : el('span', { className: 'recap-band__hint', text: t('recap.aucunDetail') }),
    ),
    el('button', {
      type: 'button',
      className: 'btn btn--small',
      text: t('recap.voir'),
      on: { click: () => afficherRecap(ui, chatId, first) },
    }),
    el('button', {
      type: 'button',
      className: 'icon-btn icon-btn--small',
      'aria-label': t('modal.close'),
      text: '×',
      on: {
        // Removing the band takes the focused button with it, so the focus is handed to the
        // message list; `preventScroll` keeps the reading position.
        click: () => {
          band.remove();
          ui.chat?.nodes.messages.focus({ preventScroll: true });
        },
      },
    }),
  );
  return band;
}

/** Shows who wrote how much, and what should not be missed. */
export function afficherRecap(ui: Ui, chatId: ChatId, first: Message): ModalHandle {
  // Computed again on opening, not taken from the band: what arrived since then is included, and
  // what was deleted since then is gone.
  const { parAuteur, echeances, sondages, annonces } = recapDepuis(ui, chatId, first);
  // Gives false when there are no rows, which `filter(Boolean)` removes below, so no heading
  // stands over nothing.
  const section = (title: string, rows: HTMLElement[]) =>
    rows.length > 0 && el('section', { className: 'recap__section' }, el('h3', { text: t(title) }), rows);
  const row = (text: string, detail: string) =>
    el('div', { className: 'recap__row' }, el('span', { dir: 'auto', text }), el('small', { text: detail }));
  // Only the authors are cut, to the first AUTEURS_MAX; deadlines, polls and announcements are
  // shown in full, as these are what must not be missed. A deadline without a label of its own
  // falls back to its time.
  const sections = [
    section(
      'recap.auteurs',
      parAuteur.slice(0, AUTEURS_MAX).map(({ id, n }) => row(nomAuteur(ui, id), t('recap.messages', { n }))),
    ),
    section(
      'recap.echeancesTitre',
      echeances.map(({ titre, quand }) => row(titre, libelleEcheance(quand).texte || fmtTime(quand))),
    ),
    section(
      'recap.sondagesTitre',
      sondages.map(({ question, options }) => row(question, t('recap.options', { n: options }))),
    ),
    section(
      'recap.annoncesTitre',
      annonces.map(({ texte }) => breakable(el('p', { className: 'recap__annonce', text: texte }))),
    ),
  ].filter(Boolean);
  // Tests the sections that remain: when all four are empty, a sentence takes their place.
  return openModal({
    title: t('recap.detailTitre'),
    body: el('div', { className: 'recap' }, sections.length ? sections : el('p', { text: t('recap.aucunDetail') })),
    actions: [{ label: t('modal.close'), className: 'btn--ghost' }],
  });
}
