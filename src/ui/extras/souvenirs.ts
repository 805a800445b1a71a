/** The photos and videos of a conversation, month by month. */
import { classerPieceJointe } from '../../core/media/attachment-kinds.ts';
import { readHistory } from '../../core/store/history.ts';
import type { Attachment, Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { locale, t } from '../../i18n/index.ts';
import { el, icon, longGrid, type ModalHandle, openModal } from '../kit/dom.ts';
import { photoTiles } from '../media/photo-tiles.ts';
import type { Ui } from '../shell/ui.ts';

type Memory = Message & { attachment: Attachment };

/**
 * A time that is no finite number is refused here, because month.format throws a RangeError on it
 * and one such message would end the whole reading.
 */
const isMemory = (msg: Message): msg is Memory =>
  !msg.deleted &&
  !msg.system &&
  !!msg.attachment?.id &&
  Number.isFinite(msg.ts) &&
  ['photo', 'video'].includes(classerPieceJointe(msg.attachment));

const nomSouvenir = ({ attachment }: Memory): string => attachment.name || t('souvenirs.title');

/** Opens the memories of a conversation: at once with what is loaded, then with what only the disk still holds. */
export async function ouvrirSouvenirs(ui: Ui, chatId: ChatId): Promise<ModalHandle | null> {
  const { app } = ui;
  if (!app.chats.has(chatId)) return null;
  const month = new Intl.DateTimeFormat(locale(), { month: 'long', year: 'numeric' });
  // Ids already in the grid. The loaded messages and the pages from disk may overlap, and a
  // message met twice is skipped. Its size is also the number shown, since items counts the titles
  // too.
  const seen = new Set<string>();
  /** What the grid shows: the title of each month before its memories. */
  const items: (string | Memory)[] = [];
  // Lives outside take so that a month running over two pages gets one title: if a page ends in
  // March and the next begins in March, nothing is added between them. This holds only while
  // messages come newest first.
  let lastMonth = '';
  let isClosed = false;
  let isComplete = false;
  const photos = photoTiles(app);

  const count = el('p', { className: 'soft', role: 'status' });
  const grid = el('div', { className: 'gallery__grid memories__grid' });
  const empty = el('p', { className: 'gallery__empty', hidden: true, text: t('souvenirs.empty') });
  // The list is handed over while still empty. take pushes into this same array and then calls
  // more() without arguments, so items must never be replaced by another array.
  const more = longGrid(grid, items, item => (typeof item === 'string' ? el('h3', { text: item }) : tile(item)));

  function tile(msg: Memory): HTMLElement {
    const name = nomSouvenir(msg);
    const isVideo = classerPieceJointe(msg.attachment) === 'video';
    const element = el(
      'button',
      { type: 'button', className: 'gallery__tile is-photo', title: name, 'aria-label': name },
      icon(isVideo ? 'play' : 'image'),
      isVideo && el('span', { className: 'memories__name', dir: 'auto', text: name }),
    );
    if (isVideo) element.addEventListener('click', () => leadTo(msg));
    else photos.add(element, msg, name);
    return element;
  }

  function leadTo(msg: Memory): void {
    // close is assigned further down, after openModal. That is early enough, because tiles are
    // first built by read(), which starts later still.
    close();
    ui.openChat(chatId, msg.id).catch(() => {}); // the conversation may be gone
  }

  /** Takes in messages, newest first, that follow those before. */
  function take(page: readonly Message[]): void {
    for (const msg of page) {
      if (seen.has(msg.id) || !isMemory(msg)) continue;
      seen.add(msg.id);
      const title = month.format(msg.ts);
      if (title !== lastMonth) items.push(title);
      lastMonth = title;
      items.push(msg);
    }
    more();
    showState();
  }

  /** Nothing is called empty before the last message was read. */
  function showState(): void {
    count.textContent = t('souvenirs.monthCount', { n: seen.size });
    // With nothing found, the grid stays visible and busy until reading ends; only then do grid
    // and empty text change places. One of the two is hidden at any time.
    grid.hidden = isComplete && !seen.size;
    empty.hidden = !grid.hidden;
    grid.ariaBusy = String(!isComplete);
  }

  async function read(): Promise<void> {
    try {
      // Copied first, since reverse() works in place and would turn round the array that
      // messagesOf returned. The loaded messages go in before the disk is asked.
      take([...app.messagesOf(chatId)].reverse());
      await readHistory(chatId, page => {
        if (isClosed) return false;
        take(page);
        return true;
      });
    } catch (error) {
      console.warn('[kelva] souvenirs illisibles', error);
    }
    // Reached after a failure as well, so that the grid does not stay busy; what was taken in
    // before the error remains on show.
    isComplete = true;
    if (!isClosed) showState();
  }

  const handle = openModal({
    title: t('souvenirs.title'),
    wide: true,
    className: 'modal--gallery',
    body: el('div', { className: 'memories' }, el('p', { className: 'soft', text: t('souvenirs.lead') }), count, grid, empty),
    onClose: () => {
      isClosed = true;
      photos.release();
    },
  });
  const { close } = handle;
  showState();
  // Not awaited: the caller gets its handle at once, while pages go on arriving in the open
  // window.
  void read();
  return handle;
}
