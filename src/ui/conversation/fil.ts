import { filDe } from '../../core/conversation/fil.ts';
import type { AppEvents, Message, StoreError } from '../../core/store/types.ts';
import { t, unbroken } from '../../i18n/index.ts';
import { el, fmtTime, icon, type ModalHandle, openModal, redraw, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/** Opens the discussion beside the conversation that begins with a message. */
export function ouvrirFil(ui: Ui, chatId: string, racineId: string): ModalHandle {
  const { app } = ui;
  const list = el('div', { className: 'fil__messages' });
  const label = t('fil.ecrire');
  const field = el('textarea', { rows: 2, dir: 'auto', placeholder: label, 'aria-label': label });

  const draw = (showEnd: boolean) => {
    const isAtEnd = list.scrollTop + list.clientHeight >= list.scrollHeight - 1;
    const { racine, reponses } = filDe(app.messagesOf(chatId), racineId);
    redraw(
      list,
      racine && card(ui, racine, 'fil-msg is-racine'),
      el('div', { className: 'fil__sep', text: t('fil.reponses', { n: reponses.length }) }),
      reponses.map(msg => card(ui, msg, 'fil-msg')),
    );
    if (showEnd || isAtEnd) list.scrollTop = list.scrollHeight;
  };
  const onMessage = ({ detail: { message } }: { detail: AppEvents['message'] }) => {
    if (message.threadId === racineId) draw(message.senderId === app.me?.id);
  };
  const onChange = ({ detail: { message } }: { detail: AppEvents['message-update'] }) => {
    if (message.threadId === racineId || message.id === racineId) draw(false);
  };
  const onPurge = ({ detail }: { detail: AppEvents['messages-purges'] }) => {
    if (detail.chatId === chatId) draw(false);
  };
  const send = async () => {
    const text = field.value.trim();
    if (!text) return;
    field.value = '';
    field.focus();
    try {
      await app.sendText(chatId, text, { threadId: racineId });
    } catch (error) {
      field.value ||= text;
      toast(t((error as StoreError).code === 'fil_introuvable' ? 'fil.introuvable' : 'fil.echec'), 'error');
    }
  };

  const button = el(
    'button',
    { type: 'button', className: 'btn btn--primary', on: { click: send } },
    icon('send'),
    t('fil.envoyer'),
  );
  const dialog = openModal({
    title: t('fil.titre'),
    body: el('div', { className: 'fil' }, list, el('div', { className: 'fil__form field' }, field, button)),
    actions: [{ label: t('modal.close'), className: 'btn--primary' }],
    onClose: () => {
      app.removeEventListener('message', onMessage);
      app.removeEventListener('message-update', onChange);
      app.removeEventListener('messages-purges', onPurge);
    },
  });
  app.addEventListener('message', onMessage);
  app.addEventListener('message-update', onChange);
  app.addEventListener('messages-purges', onPurge);
  draw(true);
  setTimeout(() => field.focus(), 60);
  return dialog;
}

function card({ app }: Ui, { id, senderId, ts, text, deleted }: Message, className: string): HTMLElement {
  const author = senderId === app.me?.id ? app.me.name || t('list.you') : app.contacts.get(senderId)?.name || senderId;
  return el(
    'article',
    { className, dataset: { key: id } },
    el('header', {}, el('strong', { dir: 'auto', text: author }), el('time', { text: fmtTime(ts) })),
    el('p', { dir: 'auto', text: deleted ? t('chat.deleted') : unbroken(text) }),
  );
}
