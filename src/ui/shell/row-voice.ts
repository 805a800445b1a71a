// Plays the last voice note of a conversation from its row.
import type { App } from '../../core/store/store.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { toast } from '../kit/dom.ts';
import type { Ui } from './ui.ts';

/** The voice note that plays; a redraw gives the button to another row. */
let playing: Message | null = null;

/** The sign of a row's voice button; null for a row without one. */
export function voiceSign({ id, lastMessage: last }: Chat): 'play' | 'pause' | null {
  if (last?.kind !== 'voice' || !last.attachment || last.deleted) return null;
  return playing?.chatId === id && playing.ts === last.ts ? 'pause' : 'play';
}

/** Plays the voice note that a conversation ends with, or pauses it. */
export async function toggleRowVoice(app: App, ui: Ui, chatId: ChatId): Promise<void> {
  const find = (): Message | undefined => {
    const ts = app.chats.get(chatId)?.lastMessage?.ts;
    return app.messagesOf(chatId).findLast(msg => msg.kind === 'voice' && msg.ts === ts && msg.attachment?.id);
  };
  const show = (now: Message | null) => {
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
  const { id } = note;
  await basculerVocal(app, note, ({ etat }) => {
    if (etat === 'lecture') show(note);
    else if (playing?.id === id) show(null);
  });
}
