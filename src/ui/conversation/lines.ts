// The short texts of the list: quotes, the state of an own message, the line of a call.
import { statutLot } from '../../core/conversation/album-state.ts';
import { QUOTE_MAX } from '../../core/store/limits.ts';
import type { Message, MessageState } from '../../core/store/types.ts';
import { beginningOf } from '../../core/transport/reading.ts';
import { t } from '../../i18n/index.ts';
import { el, fmtDuration, fmtTime, icon, openActionSheet, toast } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import { rowOf } from './kinds.ts';

/** A message in a few words. */
export function _quoteText(_view: ChatView, msg: Message): string {
  const { quote } = rowOf(msg);
  try {
    return beginningOf(quote ? quote(msg) : msg.text || t('chat.voice'), QUOTE_MAX);
  } catch (error) {
    console.error(`[kelvo] message ${msg.id} (${msg.kind}) impossible à citer`, error);
    return t('chat.unshowable');
  }
}

/** What an answer quotes of it. A status is gone at its end: no quote keeps its words. */
export const quotedText = (view: ChatView, msg: Message): string =>
  msg.kind === 'statut' ? t('statut.menu') : view._quoteText(msg);

const STATES: Record<MessageState, { pictogram: string; className?: string; label: string }> = {
  sending: { pictogram: 'clock', label: 'envoi…' },
  queued: { pictogram: 'clock', label: 'en file' },
  sent: { pictogram: 'check', label: 'envoyé' },
  delivered: { pictogram: 'checks', label: 'reçu' },
  read: { pictogram: 'checks', className: 'is-read', label: 'lu' },
  failed: { pictogram: 'close', className: 'is-failed', label: 'échec' },
};

/** A tooltip, with the road that the message took. */
export function withPath(text: string, { via }: Message): string {
  return via ? `${text} · ${t(`chat.via.${via}`)}` : text;
}

/** Says that the words are no longer those that were sent; false where they are. */
export const editedMark = ({ kind, editedAt }: Message): string | false =>
  kind === 'text' && !!editedAt && ` · ${t('chat.edited')}`;

/** How far an own message has come, or the album that ends with it. */
export function _statusLine(_view: ChatView, msg: Message, album: readonly Message[] = [msg]): HTMLElement {
  const { pictogram, className, label } = STATES[statutLot(album)];
  return el(
    'div',
    { className: 'msg__foot', title: withPath(label, msg) },
    el(
      'span',
      { className: ['msg__state', className].filter(Boolean).join(' '), role: 'img', 'aria-label': label },
      icon(pictogram),
    ),
    fmtTime(msg.ts),
    editedMark(msg),
  );
}

/** A call's line in the list. */
export function _callNode(_view: ChatView, msg: Message): HTMLElement {
  const { id, ts, text, call } = msg;
  const isMissed = call ? call.outcome !== 'ended' : /manqu|missed/i.test(text);
  const isVideo = call?.video ?? /vid[eé]o/i.test(text);
  const words = [call ? callTitle(msg) : text || t('call.audio')];
  if (call?.role && !call.group) words.push(t(call.role === 'caller' ? 'call.dirOutgoing' : 'call.dirIncoming'));
  if (call && call.duration > 0) words.push(fmtDuration(call.duration));
  const [main, ...details] = words;
  return el(
    'div',
    { className: `call-log${isMissed ? ' is-missed' : ''}`, dataset: { msg: id }, title: text },
    el('span', { className: 'call-log__badge' }, icon(isVideo ? 'video' : 'phone')),
    el('span', { className: 'call-log__label' }, el('strong', { text: main }), ...details.map(detail => ` · ${detail}`)),
    el('time', { text: fmtTime(ts) }),
  );
}

function callTitle({ call }: Message): string {
  const { outcome, group, participants, video } = call!;
  if (outcome === 'missed') return t('call.missed');
  if (outcome === 'busy') return t('call.unanswered');
  if (group) return t('call.group', { n: participants ?? 0 });
  return t(video ? 'call.video' : 'call.audio');
}

/** Lets the user choose a contact whose card to send. */
export function openContactPicker(view: ChatView): void {
  const { app, chatId } = view;
  if (!chatId) return;
  const contacts = app.contactsList().filter(({ added }) => added);
  if (!contacts.length) {
    toast(t('contacts.emptyTitle'), 'warning');
    return;
  }
  const send = async (contactId: string) => {
    try {
      await app.sendContact(chatId, contactId);
    } catch (error) {
      toast((error as Error).message, 'error');
      return;
    }
    if (view.chatId === chatId) view.scrollToBottom();
  };
  openActionSheet({
    title: t('chat.contactPick'),
    items: contacts.map(({ id, name }) => ({
      icon: 'contacts',
      label: name || id,
      hint: id.toUpperCase(),
      onSelect: () => send(id),
    })),
  });
}
