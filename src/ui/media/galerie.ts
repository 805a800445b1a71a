/** All that a conversation has ever held: photos, videos, documents and links, the newest first. */
import { classerPieceJointe } from '../../core/media/attachment-kinds.ts';
import { filtrerGalerie, type GalleryType, normaliserTexte } from '../../core/media/filtres-galerie.ts';
import { collecterLiens, type GalleryLink } from '../../core/media/gallery-links.ts';
import { readHistory } from '../../core/store/history.ts';
import type { Attachment, Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { ouvrirApercuDocument } from '../documents/apercu.ts';
import { clear, el, fmtBytes, icon, longGrid, type ModalHandle, moveThroughTabs, openModal, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { photoTiles } from './photo-tiles.ts';

/**
 * The order of the tabs on screen; draw() pairs each button with its type by its index here.
 */
const ONGLETS: readonly GalleryType[] = ['photos', 'videos', 'documents', 'liens'];
/**
 * A kind that is missing here gives undefined, and take() then puts the message in no pile, though
 * its links and its sender still count.
 */
const PILES: Record<string, Exclude<GalleryType, 'liens'>> = { photo: 'photos', video: 'videos', document: 'documents' };

/** More of a link than a line can show: one of 50,000 characters would hold up the whole grid. */
const LINE_MAX = 400;

type WithFile = Message & { attachment: Attachment };
/**
 * The two are told apart by the "message" property, which only a link is expected to have.
 */
type Item = WithFile | GalleryLink;

/** Opens the gallery of a conversation. It shows what is loaded, and goes on with what only the disk still holds. */
export function ouvrirGalerie(ui: Ui, chatId: ChatId): ModalHandle {
  const { app } = ui;
  const piles: Record<GalleryType, Item[]> = { photos: [], videos: [], documents: [], liens: [] };
  // Ids already taken in: the messages in memory and the pages from disk may overlap, and each
  // message must count once.
  const seen = new Set<string>();
  // Kept for the life of the window and handed to collecterLiens with each page, so that it has
  // one memory across all of them.
  const links = new Set<string>();
  const senders = new Set<string>();
  let active: GalleryType = 'photos';
  let isComplete = false;
  let isClosed = false;
  const photos = photoTiles(app);
  /** What the grid shows of the active pile, and how it goes on when that has grown. */
  let shown: Item[] = [];
  // Does nothing until draw() puts the continuation of the current grid here.
  let more = () => {};

  // No sender gives an empty text; a sender who is neither this user nor a named contact is shown
  // by the bare id.
  const authorOf = ({ senderId }: Message) =>
    !senderId ? '' : senderId === app.me?.id ? app.me.name : app.contacts.get(senderId)?.name || senderId;

  const search = el('input', {
    type: 'search',
    className: 'search-bar__input',
    placeholder: t('galerie.rechercher'),
    'aria-label': t('galerie.rechercher'),
    on: { input: () => draw() },
  });
  const choice = (name: string, options: [value: string, text: string][]) =>
    el(
      'select',
      { 'aria-label': t(name), on: { change: () => draw() } },
      options.map(([value, text]) => el('option', { value, text })),
    );
  // Starts with the empty value, which stands for everyone; take() appends each sender when the
  // first message from them turns up.
  const sender = choice('galerie.expediteur', [['', t('galerie.tous')]]);
  const period = choice('galerie.periode', [
    ['', t('galerie.toutesDates')],
    ['7', t('galerie.7j')],
    ['30', t('galerie.30j')],
    ['365', t('galerie.1an')],
  ]);
  const counts = new Map(ONGLETS.map(tab => [tab, el('span', { className: 'contacts-tab__count' })]));
  const tabs = ONGLETS.map(tab =>
    el(
      'button',
      {
        type: 'button',
        role: 'tab',
        className: 'contacts-tab',
        on: {
          click: () => {
            if (tab === active) return;
            active = tab;
            draw();
          },
        },
      },
      t(`galerie.${tab}`),
      counts.get(tab),
    ),
  );
  const grid = el('div', { className: 'gallery__grid' });
  const emptyText = el('span');
  const empty = el('div', { className: 'gallery__empty hidden' }, icon('image'), emptyText);

  /** Takes in messages, newest first, that follow those before. */
  function take(page: readonly Message[]): void {
    // The add comes last, so only ids of messages that are kept are recorded; it returns the set,
    // which is truthy, and so lets the message through while a second one with the same id fails
    // the test before it.
    const news = page.filter(
      msg => !msg.deleted && !msg.system && msg.kind !== 'system' && !seen.has(msg.id) && seen.add(msg.id),
    );
    // The new items are gathered apart from the piles, so that only they need filtering for the
    // grid and what is already shown stays as it is.
    const added: Record<GalleryType, Item[]> = { photos: [], videos: [], documents: [], liens: collecterLiens(news, links) };
    for (const msg of news) {
      const pile = msg.attachment && PILES[classerPieceJointe(msg.attachment)];
      if (pile) added[pile].push(msg as WithFile);
      // Runs for messages without a file too, so the list can name a sender for whom the active
      // pile has nothing.
      if (!msg.senderId || senders.has(msg.senderId)) continue;
      senders.add(msg.senderId);
      sender.append(el('option', { value: msg.senderId, text: authorOf(msg) }));
    }
    for (const tab of ONGLETS) piles[tab].push(...added[tab]);
    // The array must grow in place: longGrid was given this very one, and more() goes on from it.
    // A new array would leave the grid with the old items.
    shown.push(...filtered(added[active]));
    more();
    showState();
  }

  // Reads the tab and the three controls at the moment of the call, so a page that arrives late is
  // filtered by what is chosen then.
  const filtered = (items: readonly Item[]) =>
    filtrerGalerie(items, { type: active, recherche: search.value, expediteur: sender.value, periode: period.value });

  // Rebuilds the grid from the whole active pile. It runs on a change of tab, search or filter,
  // while new pages only add to the end through take().
  function draw(): void {
    // Comes before the grid is emptied: it revokes the addresses of the photos shown and makes
    // those still being read arrive too late for tiles that are about to go.
    photos.release();
    for (const [at, tab] of tabs.entries()) {
      const isActive = ONGLETS[at] === active;
      tab.classList.toggle('is-active', isActive);
      tab.setAttribute('aria-selected', String(isActive));
      // Only the active tab can be reached with the Tab key; the keydown handler of the tab list
      // deals with the others.
      tab.tabIndex = isActive ? 0 : -1;
    }
    clear(grid);
    grid.scrollTop = 0;
    grid.dataset.type = active;
    // A fresh array for each drawing, so pages that come later no longer feed the grid of the
    // previous tab or filter.
    shown = filtered(piles[active]);
    more = longGrid(grid, shown, tile);
    showState();
  }

  /** No pile is called empty before the last message was read. */
  function showState(): void {
    for (const [tab, chip] of counts) {
      const n = piles[tab].length;
      const label = t('galerie.count', { n });
      Object.assign(chip, { textContent: String(n), title: label, ariaLabel: label });
    }
    const q = search.value.trim();
    // A query of which normaliserTexte leaves nothing counts as no query; the text then speaks of
    // the filters, or of an empty gallery.
    const words = normaliserTexte(q) ? t('galerie.aucunResultat', { q }) : null;
    emptyText.textContent = words ?? t(sender.value || period.value ? 'galerie.aucunFiltre' : 'galerie.empty');
    grid.classList.toggle('hidden', !shown.length);
    grid.setAttribute('aria-busy', String(!isComplete));
    // With nothing to show while reading goes on, both the grid and this text are hidden; only the
    // end of the reading lets the text appear.
    empty.classList.toggle('hidden', shown.length > 0 || !isComplete);
  }

  function tile(item: Item): HTMLElement {
    if ('message' in item) return linkTile(item);
    return active === 'photos' ? photoTile(item) : fileTile(item);
  }

  // Without a press handler the button gets no click listener of its own; photo tiles rely on
  // this, since photos.add() attaches the one that opens the viewer.
  const tileOf = (
    msg: Message,
    className: string,
    name: string | null,
    press: (() => unknown) | null,
    ...children: (Node | string)[]
  ) =>
    el(
      'button',
      {
        type: 'button',
        className: `gallery__tile ${className}`,
        title: t('galerie.auteur', { name: authorOf(msg) }),
        'aria-label': name,
        on: press ? { click: press } : {},
      },
      children,
    );

  function photoTile(msg: WithFile): HTMLElement {
    const name = msg.attachment.name || t('galerie.photos');
    const element = tileOf(msg, 'is-photo', name, null, icon('image'));
    photos.add(element, msg, name);
    return element;
  }

  function fileTile(msg: WithFile): HTMLElement {
    const { name, size } = msg.attachment;
    const label = el('strong', { dir: 'auto', text: name || t(`galerie.${active}`) });
    if (active === 'documents') {
      return tileOf(
        msg,
        'is-row',
        null,
        () => openDocument(msg),
        icon('file'),
        label,
        el('small', { text: fmtBytes(size || 0) }),
      );
    }
    // A video is not played here: the gallery closes and the conversation opens at the message
    // that holds it.
    const open = () => {
      toast(t('galerie.open'));
      close();
      void ui.openChat(chatId, msg.id);
    };
    return tileOf(msg, 'is-row', null, open, icon('video'), label);
  }

  async function openDocument(msg: WithFile): Promise<void> {
    try {
      // No file gives a warning and a failure an error, with the same words; either way the
      // gallery stays open.
      const file = await app.getAttachmentBlob(msg);
      const { id, name, mime } = msg.attachment;
      if (file) await ouvrirApercuDocument(ui, { blob: file, nom: name, mime: mime || file.type, attId: id });
      else toast(t('apercu.erreur'), 'warning');
    } catch (error) {
      console.warn('[kelvo] document illisible', error);
      toast(t('apercu.erreur'), 'error');
    }
  }

  function linkTile({ url, domaine, extrait, message }: GalleryLink): HTMLElement {
    const open = () => window.open(url, '_blank', 'noopener,noreferrer');
    const words = el('small', { dir: 'auto', text: extrait.slice(0, LINE_MAX) });
    const place = el('strong', { text: domaine.slice(0, LINE_MAX) });
    const element = tileOf(message, 'is-row', null, open, icon('globe'), place, words);
    element.title += ` — ${url.slice(0, LINE_MAX)}`;
    return element;
  }

  const modal = openModal({
    title: t('galerie.title'),
    wide: true,
    className: 'modal--gallery',
    body: el(
      'div',
      { className: 'gallery' },
      el(
        'div',
        { className: 'contacts-tabs', role: 'tablist', 'aria-label': t('galerie.title'), on: { keydown: moveThroughTabs } },
        tabs,
      ),
      el(
        'div',
        { className: 'gallery__filters' },
        el('div', { className: 'search-bar' }, icon('search'), search),
        el('div', { className: 'field' }, sender),
        el('div', { className: 'field' }, period),
      ),
      grid,
      empty,
    ),
    // The flag makes the reading in read() refuse its next page, and the release frees the photo
    // addresses that were made.
    onClose: () => {
      isClosed = true;
      photos.release();
    },
  });
  const { close } = modal;

  // First what the conversation has in memory, then the pages from disk, so that the piles grow
  // from the newest message to the oldest.
  async function read(): Promise<void> {
    try {
      await app.openChat(chatId);
      // A copy is turned round, because reverse() works in place and would otherwise reorder the
      // list that messagesOf returned.
      take([...app.messagesOf(chatId)].reverse());
      await readHistory(chatId, page => {
        if (isClosed) return false;
        take(page);
        return true;
      });
    } catch (error) {
      console.warn('[kelvo] messages illisibles', error);
    }
    // Set after a failure as well, or the grid would stay marked as busy and an empty gallery
    // would never say so.
    isComplete = true;
    if (!isClosed) showState();
  }
  // Has to come before the reading, since take() adds to the array and calls the continuation that
  // this sets up.
  draw();
  void read();
  return modal;
}
