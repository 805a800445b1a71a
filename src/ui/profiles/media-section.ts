/*
 * Collects the messages of a conversation that carry an attachment and lays them out as a grid of
 * images and a list of files. Nothing is opened or saved until a press, which fetches the stored
 * file and either hands it on or tells that it is missing. What has to be released on closing
 * gathers in one list, which _revoke empties.
 */
import { fileNameOf } from '../../core/media/file-name.ts';
import type { Attachment, Message } from '../../core/store/types.ts';
import { type ChatId, KIND } from '../../core/transport/protocol.ts';
import { addressOf, downloadBlob, el, fmtBytes, icon, isDrawable, openLightbox, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { photoTile } from './photos.ts';

const SHOWN = 24;

type WithFile = Message & { attachment: Attachment };

/** `_revoke` releases the pictures; whoever shows the section calls it when the window closes. */
export type MediaSection = HTMLDivElement & { _revoke: () => void };

/** The newest images and files among the loaded messages of a conversation. */
export function buildMediaSection({ app }: Ui, chatId: ChatId): MediaSection {
  const media = app.messagesOf(chatId).filter((msg): msg is WithFile => !!msg.attachment && !msg.deleted);
  const releases: (() => void)[] = [];
  const nameOf = ({ attachment }: WithFile) => fileNameOf(attachment.name);
  const titleOf = (msg: WithFile) => `${nameOf(msg)} · ${fmtBytes(msg.attachment.size)}`;
  /** Hands over the stored file of a message, or says that there is none. */
  const use = async (msg: WithFile, missing: string, run: (file: Blob) => unknown) => {
    // A failed read is treated like a missing file, so the press always ends in an action or a
    // toast.
    const file = await app.getAttachmentBlob(msg).catch(() => null);
    if (file) run(file);
    else toast(missing, 'error');
  };

  const image = (msg: WithFile) => {
    const show = async (file: Blob) => {
      const url = addressOf(file);
      // Noted before the check below, so the address is released even when the picture cannot be
      // drawn.
      releases.push(() => URL.revokeObjectURL(url));
      if (await isDrawable(url)) openLightbox(url, nameOf(msg));
      else toast('Image indisponible sur cet appareil', 'error');
    };
    const tile = photoTile(app, msg, { onOpen: () => use(msg, 'Image indisponible sur cet appareil', show) });
    // The tile holds a picture of its own, released along with those opened in the lightbox.
    releases.push(tile._revoke);
    tile.title = titleOf(msg);
    return tile;
  };
  const file = (msg: WithFile) => {
    const save = () => use(msg, 'Fichier indisponible sur cet appareil', file => downloadBlob(file, nameOf(msg)));
    return el(
      'button',
      { type: 'button', className: 'sheet-item', title: titleOf(msg), on: { click: save } },
      icon('file'),
      el('span', { className: 'sheet-media__name', dir: 'auto', text: nameOf(msg) }),
    );
  };
  const group = (title: string, kind: string, className: string, draw: (msg: WithFile) => HTMLElement) => {
    // The heading counts all of a kind, although only the last SHOWN are drawn.
    const all = media.filter(msg => msg.kind === kind);
    if (!all.length) return null;
    return [
      el('h3', { className: 'field__label', text: `${title} (${all.length})` }),
      el('div', { className }, all.slice(-SHOWN).reverse().map(draw)),
    ];
  };
  const section = el(
    'div',
    { className: 'sheet-media' },
    media.length
      ? [group('Images', KIND.IMAGE, 'photo-grid', image), group('Fichiers', KIND.FILE, 'sheet-media__files', file)]
      : el('p', { className: 'soft', text: 'Aucun média dans cette conversation.' }),
  );
  const _revoke = () => {
    // splice empties the list while handing it over, so a second call releases nothing twice.
    for (const release of releases.splice(0)) release();
  };
  return Object.assign(section, { _revoke });
}
