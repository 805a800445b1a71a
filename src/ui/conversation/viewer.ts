// Photos in full size, and files saved to the device.
import { categoriePieceJointe } from '../../core/media/attachment-kinds.ts';
import { enregistrerDansGalerie } from '../../core/native/native.ts';
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { t } from '../../i18n/index.ts';
import { downloadBlob, type LightboxEntry, openLightbox, toast } from '../kit/dom.ts';
import { hasFile } from './attachments.ts';
import type { ChatView } from './chat.ts';

/** Shows a photo, and leads from it to the others of its album, or of the whole conversation. */
export async function _ouvrirMediaDuFil(view: ChatView, msg: Message, groupe: readonly Message[] | null = null): Promise<void> {
  const { app, chatId, objectUrls, _undrawable } = view;
  if (!chatId || !hasFile(msg)) return;
  const photos = (groupe?.length ? groupe : app.messagesOf(chatId)).filter(hasFile).filter(({ kind, attachment }) => {
    const isImage = kind === 'image' || categoriePieceJointe(attachment) === 'image';
    return isImage && !attachment.pending && !_undrawable.has(attachment.id);
  });
  const unread = photos.map(({ attachment }) => attachment.id).filter(id => !objectUrls.has(id));
  const files = await db.getMany(STORES.FILES, unread).catch(error => {
    console.warn('[kelvo] photos illisibles', error);
    return []; // those that are on the screen can be shown all the same
  });
  for (const file of files) if (file?.blob) view._urlFor(file.id, file.blob);
  if (view.chatId !== chatId) return;
  const entries = photos.flatMap(message => {
    const { id, name: alt } = message.attachment;
    const url = objectUrls.get(id);
    return url ? [{ url, alt, message }] : [];
  });
  const start = entries.find(({ message }) => message.id === msg.id) ?? entries[0];
  if (!start) return;
  const sauvegarder = (entry: LightboxEntry) => view._enregistrerMedia(entry.message as Message);
  openLightbox(start.url, start.alt, false, entries, { sauvegarder });
}

/** Puts the file of a message into the phone's gallery, or among the downloads; false when it is not on this device. */
export async function saveFile(app: App, msg: Message): Promise<boolean> {
  const file = hasFile(msg) && (await app.getAttachmentBlob(msg));
  if (!file) return false;
  const { name, mime } = msg.attachment!;
  const nom = name || 'media';
  if (!(await enregistrerDansGalerie(file, nom, mime || file.type))) downloadBlob(file, nom);
  return true;
}

/** Saves the file of one message, and tells how it went. */
export async function _enregistrerMedia({ app }: ChatView, msg: Message): Promise<void> {
  if (!hasFile(msg)) return;
  try {
    if (await saveFile(app, msg)) toast(t('selection.saved', { n: 1 }), 'success');
    else toast(t('chat.fileMissing'), 'error');
  } catch (error) {
    console.warn('[kelvo] enregistrement impossible', error);
    toast(t('selection.saveFailed'), 'error');
  }
}
