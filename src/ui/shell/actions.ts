// What several screens do to messages and to the account, each after asking, and the notice of a new message.
import type { Chat, Message } from '../../core/store/types.ts';
import type { Kind } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { avatar, avatarGroupe, confirmDialog, copyAndTell, el, fmtBytes, openModal, toast, toldToWait } from '../kit/dom.ts';
import { chatName, faceOf, mosaicOf } from './list-rows.ts';
import { FILE_LABELS } from './message-words.ts';
import { silenceDevice } from './notices.ts';
import type { Ui } from './ui.ts';

/** Lets the user choose another conversation; `none` says that there is no other. */
export function chooseChat(
  ui: Ui,
  fromChatId: string,
  { title, none }: { title: string; none: string },
  onChoice: (chat: Chat) => unknown,
): void {
  const targets = ui.app.chatsList().filter(({ id }) => id !== fromChatId);
  const choose = (chat: Chat) => {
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
      await ui.app.forwardMessage(chat.id, msg);
    } catch (error) {
      if (!toldToWait(error)) toast(`Transfert impossible : ${(error as Error).message}`, 'error');
      return;
    }
    toast(`${t('toast.forwarded')} → ${chatName(chat)}`, 'success');
    await ui.openChat(chat.id);
  });
}

function portrait({ app }: Ui, chat: Chat): HTMLElement {
  const members = mosaicOf(app, chat);
  return members ? avatarGroupe(members) : avatar(faceOf(chat));
}

const REASONS = ['harassment', 'spam', 'scam', 'illegal', 'other'];
const PREVIEW_MAX = 240;
const COMMENT_MAX = 500;

/** What the reported message comes to, in one text. */
function reportPreview(reported: Record<string, unknown>): string {
  const { kind, text, attachment } = reported as {
    kind: Kind;
    text: string;
    attachment?: { name: string; mime: string; size: number };
  };
  const label = FILE_LABELS[kind];
  const file = attachment && `${attachment.name} (${attachment.mime}, ${fmtBytes(attachment.size)})`;
  const preview = [label && `[${t(label)}]`, text, file].filter(Boolean).join(' ').trim();
  if (preview.length > PREVIEW_MAX) return `${preview.slice(0, PREVIEW_MAX)}…`;
  return preview || t('report.emptyMessage');
}

/** Opens the report dialog. */
export function reportMessage(ui: Ui, chatId: string, msg: Message): void {
  const { message, context } = ui.app.reportDetails(chatId, msg);
  const label = (key: string) => el('span', { className: 'field__label', text: t(key) });
  const reason = el(
    'select',
    {},
    REASONS.map(value => el('option', { value, text: t(`report.reason.${value}`) })),
  );
  const comment = el('textarea', { rows: 3, dir: 'auto', maxLength: COMMENT_MAX, placeholder: t('report.commentPlaceholder') });
  const consent = el('input', { type: 'checkbox' });
  let isSending = false;

  const send = async () => {
    if (!consent.checked) {
      toast(t('report.consentRequired'), 'warning');
      consent.focus();
      return false;
    }
    if (isSending) return false;
    isSending = true;
    try {
      await ui.app.reportMessage({ chatId, msg, reason: reason.value, comment: comment.value });
      return true;
    } catch {
      return false; // the store has told it; everything typed is kept for another try
    } finally {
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
  if (confirmed) void deleteMessage(ui, { ...msg, chatId }, true);
}

/** Deletes a message, or says that it is still there. */
export async function deleteMessage({ app }: Ui, { chatId, id }: Message, forEveryone: boolean): Promise<void> {
  try {
    await app.deleteMessage(chatId, id, forEveryone);
  } catch (error) {
    console.warn('[kelvo] suppression impossible', id, error);
    toast(t('toast.change-refused'), 'error');
  }
}

async function endSession({ app }: Ui, title: string, message: string, end: () => Promise<unknown>): Promise<void> {
  if (!(await confirmDialog({ title, message, confirmLabel: title, danger: true }))) return;
  await silenceDevice(app); // while the server still knows who asks
  await end();
  location.reload();
}

/** Signs out after asking. */
export function logout(ui: Ui): Promise<void> {
  const message = 'Vos messages restent stockés localement ; vous devrez restaurer votre sauvegarde pour vous reconnecter.';
  return endSession(ui, t('settings.logout'), message, () => ui.app.logout());
}

/** Erases everything here after asking. */
export function wipeAll(ui: Ui): Promise<void> {
  const message = 'Toutes vos conversations, contacts et clés seront définitivement supprimés de cet appareil.';
  return endSession(ui, t('settings.wipe'), message, () => ui.app.wipeAll());
}

/** Copies the own id. */
export function copyMyId(ui: Ui): Promise<void> {
  return copyAndTell(ui.app.me!.id);
}

/** Opens the key backup dialog. */
export async function exportBackup(ui: Ui): Promise<void> {
  const { openBackupModal } = await import('../account/key-backup.ts');
  openBackupModal(ui);
}

/** Shows a system notification, unless the user is looking at the page. While the application is locked it names nobody. */
export async function notify(
  ui: Ui,
  title: string,
  body: string,
  onClick: (() => void) | null = null,
  data: Record<string, unknown> | null = null,
): Promise<void> {
  if (!ui.app.settings.notifications || !('Notification' in window)) return;
  if (document.visibilityState === 'visible' && document.hasFocus()) return;
  try {
    if (Notification.permission === 'default') await Notification.requestPermission();
    if (Notification.permission !== 'granted') return;
    const chatId = data?.chatId ?? null;
    if (ui.app.isLocked) {
      const isMessage = chatId && !data?.call;
      [title, body] = isMessage ? ['Kelva', 'Nouveau message chiffré'] : [title, ''];
    }
    const options: NotificationOptions & { renotify: boolean } = {
      body,
      icon: '/icon-192.png',
      badge: '/icon-192.png',
      tag: chatId ? `kelvo-chat-${chatId}` : `kelvo-${title}`,
      renotify: true,
      data: { ...data, chatId, url: location.href },
    };
    // On Android only the worker can show one; it also takes the tap
    const worker = await navigator.serviceWorker?.getRegistration();
    if (worker?.active) {
      await worker.showNotification(title, options);
      return;
    }
    const notification = new Notification(title, options);
    notification.onclick = () => {
      window.focus();
      onClick?.();
      notification.close();
    };
  } catch {
    // A missed notification must not break what raised it: the message is in its conversation
  }
}

/** Plays the message tone. */
export function beep(ui: Ui): void {
  // Before the first gesture the platform would only keep the tones, and play them all at once later
  if (!ui.app.settings.sounds || navigator.userActivation?.hasBeenActive === false) return;
  try {
    ui.audioCtx ??= new AudioContext();
    const { audioCtx } = ui;
    const tone = new OscillatorNode(audioCtx, { type: 'sine', frequency: 880 });
    tone.connect(new GainNode(audioCtx, { gain: 0.06 })).connect(audioCtx.destination);
    tone.start();
    tone.stop(audioCtx.currentTime + 0.12);
  } catch {
    // No sound output: the message is on the screen all the same
  }
}
