/** Statuses on screen: the banner above a conversation, the card in a bubble, and the list in which people withdraw their own. */
import {
  dernierStatutActif,
  libelleRestant,
  prochainLibelle,
  restantMs,
  statutsActifs,
  statutValide,
} from '../../core/extras/statuts.ts';
import type { Statut } from '../../core/extras/types.ts';
import type { App } from '../../core/store/store.ts';
import type { AppEvents, Message } from '../../core/store/types.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { breakable, button, card, cardHead, el, type ModalHandle, openModal, redraw, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

export function nomAuteur({ me, contacts }: App, id: UserId): string {
  return id === me?.id ? t('statut.me') : contacts.get(id)?.name.trim() || id;
}

/** Who says it, and for how much longer. */
const headline = (app: App, auteurId: UserId, statut: Statut) => [
  el('span', { className: 'statut-dot' }),
  el('strong', { dir: 'auto', text: nomAuteur(app, auteurId) }),
  el('small', { text: t('statut.expires', { temps: libelleRestant(restantMs(statut)) }) }),
];

/** As many line breaks of a status are drawn; those after them are spaces. */
const BREAKS_MAX = 10;

/** Its words, without the many lines that would push everything else out of sight. */
const wording = ({ texte }: Statut) => {
  let breaks = 0;
  const text = texte.replace(/\s*\n\s*\n\s*/g, '\n\n').replace(/\n/g, () => (breaks++ < BREAKS_MAX ? '\n' : ' '));
  return breakable(el('p', { text }));
};

/** When a status looks different without anybody writing: its remaining time, at last its end. */
export const statutChange = ({ statut }: Message): number | null => (statut ? prochainLibelle(statut) : null);

/** The newest status of the open conversation; null when none holds. */
export function bandeauStatut({ app, ui, chatId }: ChatView): HTMLElement | null {
  const last = chatId ? dernierStatutActif(app.messagesOf(chatId)) : null;
  if (!last) return null;
  const { message, statut, auteurId } = last;
  return el(
    'button',
    {
      type: 'button',
      className: 'statut-bandeau',
      dataset: { key: message.id, statut: statut.couleur },
      on: { click: () => ouvrirStatutsActifs(ui, message.chatId) },
    },
    el('span', { className: 'statut-bandeau__head' }, headline(app, auteurId, statut)),
    el('span', { className: 'statut-bandeau__text', dir: 'auto', text: statut.texte }),
  );
}

/** A status in its bubble. */
export function carteStatut({ app }: ChatView, msg: Message): HTMLElement {
  const statut = statutValide(msg.statut);
  if (!statut) return card('statut is-expired', t('statut.expiredNotice'), cardHead('bell', t('statut.expiredNotice')));
  const element = card(
    'statut',
    t('statut.menu'),
    el('div', { className: 'statut__head' }, headline(app, msg.senderId, statut)),
    wording(statut),
  );
  element.dataset.statut = statut.couleur;
  return element;
}

/** However many somebody sends, the window opens at once. People's own are all there, to be withdrawn. */
const LISTED = 200;

/** Lists the statuses of a conversation that hold. */
export function ouvrirStatutsActifs({ app, chat }: Ui, chatId: ChatId): ModalHandle {
  const list = el('ul', { className: 'statuts' });
  const body = el('div', {}, list);
  const withdraw = async (id: string, control: HTMLElement) => {
    if (control.ariaDisabled) return;
    control.ariaDisabled = 'true'; // one that is disabled would lose the focus
    try {
      await app.deleteMessage(chatId, id, true);
      toast(t('statut.removed'));
    } catch (error) {
      console.warn('[kelva] statut non retiré', error); // the list shows what has become of it
    }
    control.ariaDisabled = null;
    paint();
  };
  const paint = () => {
    const shown = statutsActifs(app.messagesOf(chatId)).filter(({ auteurId }, at) => at < LISTED || auteurId === app.me?.id);
    const rows = shown.map(({ message: { id }, statut, auteurId }) => {
      const remove = button('close', t('statut.remove'), () => withdraw(id, remove), 'icon-btn icon-btn--small');
      remove.ariaLabel = t('statut.remove');
      return el(
        'li',
        { className: 'statut', dataset: { key: id, statut: statut.couleur } },
        el('div', { className: 'statut__head' }, headline(app, auteurId, statut), auteurId === app.me?.id && remove),
        wording(statut),
      );
    });
    redraw(list, rows);
    redraw(body, rows.length ? list : el('p', { className: 'empty', text: t('statut.none') }));
    if (document.activeElement === document.body) handle?.modal.focus({ preventScroll: true }); // Escape is heard there
  };
  // One that is withdrawn goes at once, on a slow line long before everybody knows
  const onChange = ({ detail: { message } }: { detail: AppEvents['message-update'] }) => {
    if (message.chatId === chatId && message.kind === 'statut') paint();
  };
  let handle: ModalHandle | null = null;
  paint();
  app.addEventListener('message-update', onChange);
  handle = openModal({
    title: t('statut.listTitle'),
    body,
    onClose: () => {
      app.removeEventListener('message-update', onChange);
      // The banner that opened it has gone with the last status. While the window glides away, the focus is still in it.
      const { activeElement } = document;
      const isLost = activeElement === document.body || handle?.modal.contains(activeElement);
      if (isLost) chat?.nodes.messages.focus({ preventScroll: true });
    },
  });
  return handle;
}
