/*
 * Turns photo messages into square buttons and shows the newest of them in a modal. `photosOf`
 * picks the messages, `photoTile` draws each one and asks the app for its file, and the object URL
 * made from that file stays reserved until `_revoke` is called. Loading can outlast the window, so
 * both the tile and the gallery keep a `closed` flag and check it once their data arrives.
 */
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { KIND } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { addressOf, el, icon, isWithinReach, openLightbox, openModal, setChildren } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const GALLERY_MAX = 80;

/** `_revoke` releases the photo; whoever shows the tile calls it when the window closes. */
export type PhotoTile = HTMLButtonElement & { _revoke: () => void };

/** A photo of a conversation as a square button. `onOpen` gets its address, or null while it is not there. */
export function photoTile(
  app: App,
  msg: Message,
  { overlay = 0, onOpen = null }: { overlay?: number; onOpen?: ((url: string | null) => unknown) | null } = {},
): PhotoTile {
  // `file` is set as soon as an address exists, `url` only after the image has loaded. A click
  // therefore passes null until then, while `_revoke` can still release an address whose image
  // never loaded.
  let url: string | null = null;
  let closed = false;
  const placeholder = icon('image');
  let file: string | null = null;
  /** Only a photo that can be drawn is offered. */
  const onLoad = () => {
    if (!isWithinReach(image)) return;
    url = file;
    tile.classList.add('is-ready');
    placeholder.remove();
  };
  const image = el('img', { alt: '', loading: 'lazy', decoding: 'async', on: { load: onLoad } });
  const chat = app.chats.get(msg.chatId)?.name;
  const tile = el(
    'button',
    {
      type: 'button',
      className: 'photo-tile',
      title: chat ? t('profile.photoShared', { chat }) : msg.attachment?.name || t('profile.openPhoto'),
      'aria-label': [t('profile.openPhoto'), overlay > 0 && `+${overlay}`].filter(Boolean).join(' '),
      on: { click: () => onOpen?.(url) },
    },
    placeholder,
    image,
    overlay > 0 && el('span', { className: 'photo-tile__more', text: `+${overlay}` }),
  );
  const show = (blob: Blob | null) => {
    // An address made after `_revoke` has run would have nobody left to release it.
    if (!blob || closed) return;
    file = addressOf(blob);
    image.src = file;
  };
  // Without its file the photo stays a placeholder
  app.getAttachmentBlob(msg).then(show, () => {});
  return Object.assign(tile, {
    _revoke: () => {
      closed = true;
      if (file) URL.revokeObjectURL(file);
      // Cleared so that a click does not hand over an address already released.
      url = null;
    },
  });
}

/** How many photos a conversation or the device has, and the newest of them. */
export async function photosOf(app: App, chatId: string | null): Promise<{ total: number; photos: Message[] }> {
  if (!chatId) return app.recentPhotos(GALLERY_MAX);
  // Awaited first, because the messages are read synchronously right after.
  await app.openChat(chatId);
  const photos = app
    .messagesOf(chatId)
    .filter(({ kind, attachment, deleted }) => kind === KIND.IMAGE && attachment?.id && !attachment.pending && !deleted);
  // The total counts all that passed the filter, the list is cut. With 100 photos it holds indexes
  // 99 down to 20, and `reverse` touches only the copy made by `slice`.
  return { total: photos.length, photos: photos.slice(-GALLERY_MAX).reverse() };
}

/**
 * 80 shown of 200 gives "80 sur 200 photos"; 1 of 1 gives "1 photo".
 */
const countLine = (shown: number, total: number) =>
  total > shown ? `${shown} sur ${total} photos` : `${total} photo${total > 1 ? 's' : ''}`;

/** Shows the photos of one conversation, or of the whole device. */
export async function openPhotoGallery(
  ui: Ui,
  { chatId = null, title = null }: { chatId?: string | null; title?: string | null } = {},
): Promise<void> {
  // `onClose` reads this variable when it runs, so it finds the tiles put here after loading.
  let tiles: PhotoTile[] = [];
  let closed = false;
  const content = el('div', {}, el('p', { className: 'empty', role: 'status', text: 'Chargement…' }));
  openModal({
    title: title ?? t('profile.allPhotos'),
    wide: true,
    body: content,
    onClose: () => {
      closed = true;
      for (const tile of tiles) tile._revoke();
    },
  });
  try {
    const { total, photos } = await photosOf(ui.app, chatId);
    // `onClose` has already run by now and could not release tiles made later.
    if (closed) return;
    if (!photos.length) {
      const text = t(chatId ? 'profile.noPhotosContact' : 'profile.noPhotos');
      setChildren(content, el('div', { className: 'empty' }, icon('image'), el('p', { text })));
      return;
    }
    // A photo not yet loaded comes as null, and the press then does nothing.
    const open = (url: string | null) => url && openLightbox(url, t('profile.photos'));
    tiles = photos.map(photo => photoTile(ui.app, photo, { onOpen: open }));
    setChildren(
      content,
      el('p', { className: 'soft photo-count', text: countLine(photos.length, total) }),
      el('div', { className: 'photo-grid' }, tiles),
    );
  } catch (error) {
    console.warn('[kelvo] photos non chargées', error);
    setChildren(content, el('p', { className: 'empty', text: 'Les photos n’ont pas pu être chargées.' }));
  }
}
