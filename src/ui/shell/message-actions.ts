// What several screens do to a message, each after asking. It comes with the first conversation.
import { reportDetails } from '../../core/store/conversation/report.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import type { Kind } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { avatar, avatarGroupe, confirmDialog, el, fmtBytes, openModal, toast, toldToWait } from '../kit/dom.ts';
import { chatName, faceOf, mosaicOf } from './list-rows.ts';
import { FILE_LABELS } from './message-words.ts';
import type { Ui } from './ui.ts';

/** Lets the user choose another conversation; `none` says that there is no other. */
export function chooseChat(
  ui: Ui,
  fromChatId: string,
  { title, none }: { title: string; none: string },
  onChoice: (chat: Chat) => unknown,
): void {
  // The source conversation is no target for its own message. If it was the only one, `targets` is
  // empty and the dialog shows `none` instead of rows.
  const targets = ui.app.chatsList().filter(({ id }) => id !== fromChatId);
  const choose = (chat: Chat) => {
    // `close` is declared further down, which works because a row can be clicked only after
    // `openModal` has returned. The choice is not awaited, so `onChoice` has to deal with its own
    // failures.
    close();
    void onChoice(chat);
  };
  const row = (chat: Chat) =>
    el(
      'button',
      { type: 'button', className: 'sheet-item', on: { click: () => choose(chat) } },
      portrait(ui, chat),
      el('span', { className: 'sheet-item__label' }, el('strong', { dir: 'auto', text: chatName(chat) })),
    );
  const { close } = openModal({
    title,
    body: targets.length ? el('div', { className: 'sheet-list' }, targets.map(row)) : el('p', { className: 'soft', text: none }),
    actions: [{ label: t('modal.cancel'), className: 'btn--ghost' }],
  });
}

/** Lets the user choose where a message goes. */
export function forwardMessage(ui: Ui, fromChatId: string, msg: Message): void {
  const texts = { title: t('chat.forwardTo'), none: 'Aucune autre conversation pour l’instant.' };
  chooseChat(ui, fromChatId, texts, async chat => {
    try {
      // Awaited, so the success toast and the opening of the target come only once the store has
      // accepted the message.
      await ui.app.forwardMessage(chat.id, msg);
    } catch (error) {
      // `toldToWait` handles the refusal of a slow-mode group with a toast of its own; the general
      // one must not follow it, or the user would be told twice.
      if (!toldToWait(error)) toast(`Transfert impossible : ${(error as Error).message}`, 'error');
      return;
    }
    toast(`${t('toast.forwarded')} → ${chatName(chat)}`, 'success');
    // Outside the `try`, so that trouble in opening the conversation is not announced as a failed
    // forward.
    await ui.openChat(chat.id);
  });
}

/**
 * The members that `mosaicOf` returns make a group portrait; without them the conversation's
 * single face is drawn.
 */
function portrait({ app }: Ui, chat: Chat): HTMLElement {
  const members = mosaicOf(app, chat);
  return members ? avatarGroupe(members) : avatar(faceOf(chat));
}

/**
 * Each value goes to the store as it is and also completes a translation key, such as
 * `report.reason.spam`, so a new reason needs its text too. The first one is preselected.
 */
const REASONS = ['harassment', 'spam', 'scam', 'illegal', 'other'];
/**
 * Counts string units without the ellipsis, so a shortened preview is 241 long.
 */
const PREVIEW_MAX = 240;
/**
 * The textarea applies this to what the user types, not to a value set by a script.
 */
const COMMENT_MAX = 500;

/** What the reported message comes to, in one text. */
function reportPreview(reported: Record<string, unknown>): string {
  const { kind, text, attachment } = reported as {
    kind: Kind;
    text: string;
    attachment?: { name: string; mime: string; size: number };
  };
  // Kinds without a file label give undefined here, and the preview then has no bracketed part.
  const label = FILE_LABELS[kind];
  const file = attachment && `${attachment.name} (${attachment.mime}, ${fmtBytes(attachment.size)})`;
  // Absent and empty parts are dropped before joining, so no double spaces appear. A photo named
  // vue.jpg with the text « Regarde » gives `[Photo] Regarde vue.jpg (image/jpeg, 2.0 Ko)`.
  const preview = [label && `[${t(label)}]`, text, file].filter(Boolean).join(' ').trim();
  if (preview.length > PREVIEW_MAX) return `${preview.slice(0, PREVIEW_MAX)}…`;
  return preview || t('report.emptyMessage');
}

/** Opens the report dialog. */
export function reportMessage(ui: Ui, chatId: string, msg: Message): void {
  // The preview is built from the prepared `message`, not from `msg`; of the context the dialog
  // tells only the number of messages.
  const { message, context } = reportDetails(ui.app, chatId, msg);
  const label = (key: string) => el('span', { className: 'field__label', text: t(key) });
  const reason = el(
    'select',
    {},
    REASONS.map(value => el('option', { value, text: t(`report.reason.${value}`) })),
  );
  const comment = el('textarea', { rows: 3, dir: 'auto', maxLength: COMMENT_MAX, placeholder: t('report.commentPlaceholder') });
  const consent = el('input', { type: 'checkbox' });
  // Belongs to this one dialog and is shared by all clicks on its send button.
  let isSending = false;

  // The result decides about the dialog: true lets it close, false keeps it open with its fields
  // untouched.
  const send = async () => {
    if (!consent.checked) {
      toast(t('report.consentRequired'), 'warning');
      consent.focus();
      return false;
    }
    if (isSending) return false;
    // Set before the first `await`; a second click could otherwise pass the check above and send
    // the report twice.
    isSending = true;
    try {
      await ui.app.reportMessage({ chatId, msg, reason: reason.value, comment: comment.value });
      return true;
    } catch {
      return false; // the store has told it; everything typed is kept for another try
    } finally {
      // Cleared after a failure as well, or the button would stay dead for another try.
      isSending = false;
    }
  };
  openModal({
    title: t('report.title'),
    body: el(
      'div',
      { className: 'dialog-form' },
      el('p', { text: t('report.intro') }),
      el(
        'div',
        { className: 'field' },
        label('report.message'),
        el('p', { className: 'note', dir: 'auto', style: { whiteSpace: 'pre-line' }, text: reportPreview(message) }),
        el('span', { className: 'field__hint', text: t('report.contextCount', { n: context.length }) }),
      ),
      el('label', { className: 'field' }, label('report.reason'), reason),
      el('label', { className: 'field' }, label('report.comment'), comment),
      el('label', { className: 'choice' }, consent, el('span', { text: t('report.consent') })),
    ),
    actions: [
      { label: t('report.cancel'), className: 'btn--ghost' },
      { label: t('report.send'), className: 'btn--primary', onClick: send },
    ],
  });
}

/** Deletes a message for everyone after asking. */
export async function confirmDeleteMessage(ui: Ui, chatId: string, msg: Message): Promise<void> {
  const confirmed = await confirmDialog({
    title: t('chat.deleteMine'),
    message: 'Ce message sera supprimé pour tout le monde.',
    confirmLabel: t('modal.delete'),
    danger: true,
  });
  // `chatId` comes after the spread, so the argument wins over the message's own field, and
  // `deleteMessage` reads it from there. Nothing is awaited: `deleteMessage` catches the store's
  // refusal itself.
  if (confirmed) void deleteMessage(ui, { ...msg, chatId }, true);
}

/** Deletes a message, or says that it is still there. */
export async function deleteMessage({ app }: Ui, { chatId, id }: Message, forEveryone: boolean): Promise<void> {
  try {
    // The `await` keeps a rejected promise inside the `try`; returning it directly would bypass
    // the toast.
    await app.deleteMessage(chatId, id, forEveryone);
  } catch (error) {
    console.warn('[kelvo] suppression impossible', id, error);
    toast(t('toast.change-refused'), 'error');
  }
}
