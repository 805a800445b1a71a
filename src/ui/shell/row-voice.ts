import type { App } from '../../core/store/store.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { toast } from '../kit/dom.ts';
import type { Ui } from './ui.ts';

/** Whose last voice note plays; a redraw gives the button to another row. */
let playing: ChatId | null = null;

/** The sign of a row's voice button; null for a row without one. */
export function voiceSign({ id, lastMessage: last }: Chat): 'play' | 'pause' | null {
  if (last?.kind !== 'voice' || !last.attachment || last.deleted) return null;
  return playing === id ? 'pause' : 'play';
}

/** Plays the voice note that a conversation ends with, or pauses it. */
export async function toggleRowVoice(app: App, ui: Ui, chatId: ChatId): Promise<void> {
  const find = (): Message | undefined => {
    const ts = app.chats.get(chatId)?.lastMessage?.ts;
    return app.messagesOf(chatId).findLast(msg => msg.kind === 'voice' && msg.ts === ts && msg.attachment?.id);
  };
  const show = (now: ChatId | null) => {
    if (playing === now) return;
    playing = now;
    ui.renderList();
  };
  let note = find();
  if (!note) {
    await app.openChat(chatId).catch(() => null); // as if it were not there
    note = find();
  }
  const file = note && (await app.getAttachmentBlob(note).catch(() => null));
  if (!note || !file) {
    toast(t('chat.fileMissing'), 'error');
    return;
  }
  const { basculerVocal } = await import('../media/voix.ts');
  await basculerVocal(app, note, ({ etat }) => {
    if (etat === 'lecture') show(chatId);
    else if (playing === chatId) show(null);
  });
}
