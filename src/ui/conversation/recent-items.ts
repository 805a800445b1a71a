/**
 * The upper part of the attach menu: files to send again, from the conversations or, in the Android shell, from the phone. Looking
 * at them sends nothing; what is selected goes into the tray.
 */
import { classerPieceJointe } from '../../core/media/attachment-kinds.ts';
import { mediaRecente, mediasRecents, nativeDisponible, type RecentMedia } from '../../core/native/native.ts';
import { readHistory } from '../../core/store/history.ts';
import type { Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { ouvrirApercuDocument } from '../documents/apercu.ts';
import {
  addressOf,
  type Child,
  el,
  fmtBytes,
  fmtDuration,
  fmtTime,
  icon,
  isDrawable,
  moveThroughTabs,
  openLightbox,
  openModal,
  pressOne,
  setChildren,
  toast,
} from '../kit/dom.ts';
import { nameAndFacts } from './attachments.ts';
import type { ChatView } from './chat.ts';

type Category = ReturnType<typeof classerPieceJointe>;
type Source = 'kelva' | 'telephone';

interface RecentItem {
  /**
   * The message's id or the phone's media id as a string. It is the key of the selection and of
   * the select button, and has to be unique only within one list, since each redraw clears the
   * selection.
   */
  id: string;
  nom: string;
  /** Its time or length, and its size. */
  meta: string;
  /** Null when it is not on the device any more. */
  load: () => Promise<File | null>;
  /** What its tile shows; a small picture of the phone's, or the file itself. */
  apercu: string | (() => Promise<Blob | null>);
}

/**
 * Limits the files from the conversations; the phone's answer is shown at the length it comes in.
 */
const SHOWN_MAX = 40;
/** However rare a category is, no more messages are read for it. */
const READ_MAX = 4000;
/** An address outlives its viewer by this. */
const PREVIEWED = 120_000;
const UNTYPED = 'application/octet-stream';

/**
 * The order is that of the tabs: draw finds a tab's source by its position here. The same holds
 * for the categories and their chips.
 */
const SOURCES: [Source, label: string][] = [
  ['kelva', 'chat.sourceKelva'],
  ['telephone', 'chat.sourcePhone'],
];
const CATEGORIES: [Category, label: string][] = [
  ['photo', 'chat.mediaPhotos'],
  ['video', 'chat.mediaVideos'],
  ['document', 'chat.mediaDocuments'],
  ['audio', 'chat.mediaAudio'],
];

/** Draws the recent items with their tabs. They go into the conversation that is open now. */
export function _blocSourcesPiecesJointes(view: ChatView): HTMLElement {
  // The conversation is fixed here and passed along with each file, so files that are slow to load
  // still go to this one if another has been opened meanwhile.
  const { chatId, nodes } = view;
  let [source, category]: [Source, Category] = ['kelva', 'photo'];
  /** The latest redraw: what an earlier one still finds is not shown. */
  let request = 0;
  let items: RecentItem[] = [];
  // Ids, not items, so that a button can look up its own state by its data key.
  const selection = new Set<string>();

  const area = el('div', { className: 'attach-sources__items', role: 'tabpanel' });
  const count = el('strong', { role: 'status' });
  const add = el('button', { type: 'button', className: 'btn btn--small btn--primary', on: { click: () => addSelection() } });
  const none = () => {
    selection.clear();
    paintSelection();
  };
  const bar = el(
    'div',
    { className: 'attach-sources__bar' },
    count,
    el('button', { type: 'button', className: 'btn btn--small btn--ghost', text: t('chat.clearSelection'), on: { click: none } }),
    add,
  );
  const tabs = SOURCES.map(([value, label]) => {
    const choose = () => {
      source = value;
      void draw();
    };
    return el('button', { type: 'button', role: 'tab', text: t(label), on: { click: choose } });
  });
  const chips = CATEGORIES.map(([value, label]) => {
    const choose = () => {
      category = value;
      void draw();
    };
    return el('button', { type: 'button', text: t(label), on: { click: choose } });
  });

  // Brings the buttons, the count and the bar into line with the selection, so it has to follow
  // each change of it. The bar is hidden while nothing is selected.
  function paintSelection(): void {
    pressOne([...area.querySelectorAll<HTMLElement>('.recent-item__select')], ({ dataset }) => selection.has(dataset.key!));
    count.textContent = t('chat.selectionCount', { n: selection.size });
    add.textContent = t('chat.addSelection');
    bar.classList.toggle('hidden', !selection.size);
  }

  function show(heading: string | null, ...content: Child[]): void {
    setChildren(area, heading && el('h3', { text: t(heading) }), ...content);
    area.ariaLabel = t(heading ?? 'chat.attachSources');
  }
  const showEmpty = (text: string, ...action: Child[]) =>
    show(null, el('div', { className: 'attach-sources__empty' }, el('p', { text: t(text) }), ...action));

  async function draw(): Promise<void> {
    request += 1;
    // With photos as request 1 and videos chosen before they arrive as request 2, the photos' draw
    // resumes, finds 2 instead of 1 and stops without touching the list.
    const current = request;
    const [from, of] = [source, category];
    // Only the chosen tab can be reached with the Tab key; the arrow keys are left to the handler
    // on the tab list.
    for (const [at, tab] of tabs.entries()) {
      const isChosen = SOURCES[at]![0] === from;
      tab.classList.toggle('is-active', isChosen);
      Object.assign(tab, { ariaSelected: String(isChosen), tabIndex: isChosen ? 0 : -1 });
    }
    pressOne(chips, (_chip, at) => CATEGORIES[at]![0] === of);
    // Emptied before the wait, so that nothing of the former list can be added while the next one
    // is read.
    items = [];
    none();
    // The phone's documents are not listed but chosen in the system's file picker. Returning here
    // is also what makes the cast to PhoneCategory below hold.
    if (from === 'telephone' && of === 'document') {
      const browse = () => {
        view._menuJoindre?.fermer();
        nodes.fileInput.click();
      };
      const button = { type: 'button', className: 'btn', text: t('chat.phoneDocsPicker'), on: { click: browse } };
      showEmpty('chat.phoneDocsHint', el('button', button));
      return;
    }
    const heading = from === 'kelva' ? 'chat.recentKelva' : 'chat.recentPhone';
    show(heading, el('p', { className: 'attach-sources__wait', text: t('chat.recentPhotosLoading') }));
    const found = await (from === 'kelva' ? recentFiles(view, of) : phoneMedia(of as PhoneCategory));
    if (request !== current) return;
    // A string is the translation key of the reason why there is nothing to list.
    if (typeof found === 'string') {
      showEmpty(found);
      return;
    }
    items = found;
    const isGrid = of === 'photo' || of === 'video';
    // The select button stands beside the preview button and not in it, as a button may not
    // contain another one.
    const item = (recent: RecentItem) =>
      el('li', { className: 'recent-item' }, isGrid ? tile(view, recent, of) : row(view, recent, of), toggle(recent));
    show(heading, el('ul', { className: isGrid ? 'recent-grid' : 'recent-rows' }, items.map(item)));
    paintSelection();
  }

  function toggle({ id }: RecentItem): HTMLElement {
    const choose = () => {
      // Set.delete tells whether the id was there: if it was, it is now deselected, otherwise it
      // is added.
      if (!selection.delete(id)) selection.add(id);
      paintSelection();
    };
    return el('button', {
      type: 'button',
      className: 'recent-item__select',
      title: t('chat.select'),
      'aria-label': t('chat.select'),
      dataset: { key: id },
      text: '✓',
      on: { click: choose },
    });
  }

  async function addSelection(): Promise<void> {
    // Filtering the items gives the files the order of the list, not that in which they were
    // selected. The copy is made before the first wait, so a redraw during loading does not change
    // what is added.
    const chosen = items.filter(({ id }) => selection.has(id));
    const forceKind = category === 'photo' ? 'image' : 'file';
    // Loading can take a while, and a second click would add the same files again.
    add.disabled = true;
    add.textContent = t('joindre.preparation');
    // One file after the other, which keeps their order in the tray. One that cannot be read is
    // passed over, with a toast from fileOf, and the others still go in.
    for (const recent of chosen) {
      const file = await fileOf(recent);
      if (file) view._ajouterPiecesJointes([file], { forceKind, chatId });
    }
    if (!area.isConnected) return; // the menu was closed meanwhile
    view._menuJoindre?.fermer();
    view.focusComposer();
  }

  const block = el(
    'section',
    { className: 'attach-sources' },
    el(
      'div',
      {
        className: 'segment',
        role: 'tablist',
        'aria-label': t('chat.attachSources'),
        on: { keydown: moveThroughTabs },
      },
      tabs,
    ),
    el('div', { className: 'attach-sources__chips' }, chips),
    el('div', { className: 'attach-sources__outils' }),
    bar,
    area,
  );
  // Runs up to its first wait before the block is returned, so the menu never appears without its
  // chosen tab and a waiting line.
  void draw();
  return block;
}

/** The latest files of a category in the conversations of the home list, or why there are none. */
async function recentFiles({ app }: ChatView, category: Category): Promise<RecentItem[] | string> {
  const chats = new Set(app.chatsList().map(({ id }) => id));
  const isOffered = ({ chatId, attachment, deleted, statut }: Message) =>
    !!attachment &&
    !attachment.pending &&
    !deleted &&
    chats.has(chatId) &&
    !(statut && statut.expiresAt <= Date.now()) &&
    classerPieceJointe(attachment) === category;
  const found: Message[] = [];
  let read = 0;
  await readHistory(null, page => {
    // The last page may reach beyond the limit. With 3900 messages read and a page of 200, only
    // its first 100 are looked at; the count then stands at 4100 and the reading ends.
    found.push(...page.slice(0, READ_MAX - read).filter(isOffered));
    read += page.length;
    return found.length < SHOWN_MAX && read < READ_MAX;
  });
  // The page that completes the forty can bring more than are needed, hence the cut.
  return found.length ? found.slice(0, SHOWN_MAX).map(msg => sentItem(app, msg)) : 'chat.recentKelvaEmpty';
}

function sentItem(app: ChatView['app'], msg: Message): RecentItem {
  const { name, mime, size } = msg.attachment!;
  const nom = name || t('chat.mediaDocuments');
  // Shared by the tile and the sending: a tile from a conversation shows the attachment itself,
  // not a smaller picture.
  const read = () => app.getAttachmentBlob(msg);
  const load = async () => {
    const blob = await read();
    // Wrapped as a File to carry a name. The type noted in the message goes before the blob's own,
    // and a missing blob is passed on as null.
    return blob && new File([blob], nom, { type: mime || blob.type || UNTYPED });
  };
  return { id: msg.id, nom, meta: `${fmtTime(msg.ts)} · ${fmtBytes(size)}`, load, apercu: read };
}

type PhoneCategory = Exclude<Category, 'document'>;

/** The phone's latest media, or why there are none. */
async function phoneMedia(category: PhoneCategory): Promise<RecentItem[] | string> {
  if (!nativeDisponible()) return 'chat.recentPhoneUnavailable';
  // The shell calls photos "image"; the other categories keep their names. The same word is needed
  // again to load an item.
  const shellCategory = category === 'photo' ? 'image' : category;
  const item = ({ id, nom = '', taille, duree, apercu }: RecentMedia['medias'][number]): RecentItem => ({
    id: String(id),
    nom,
    meta: [category !== 'photo' && fmtDuration(duree / 1000), fmtBytes(taille)].filter(Boolean).join(' · '),
    load: () => mediaRecente(String(id), shellCategory),
    apercu: apercu && `data:image/jpeg;base64,${apercu}`,
  });
  // A refused permission is told apart from an empty list, so it is tested first. A call that
  // fails and one without an answer give the same reason.
  try {
    const answer = await mediasRecents(shellCategory);
    if (!answer) return 'chat.recentPhoneUnavailable';
    if (!answer.autorisee) return 'chat.recentPhoneDenied';
    return answer.medias?.length ? answer.medias.map(item) : 'chat.recentPhoneEmpty';
  } catch (error) {
    console.warn('[kelvo] récents de l’appareil indisponibles', error);
    return 'chat.recentPhoneUnavailable';
  }
}

/** An item as a file; null, and a word about it, when it cannot be read. */
async function fileOf({ load }: RecentItem): Promise<File | null> {
  // A rejected load and one that finds nothing both end as null, so callers have a single case to
  // handle.
  const file = await load().catch(error => {
    console.warn('[kelvo] lecture du média impossible', error);
    return null;
  });
  if (!file) toast(t('chat.mediaLoadError'), 'error');
  return file;
}

/**
 * The button shared by tiles and rows. The file is loaded only on a click, and fileOf has already
 * told the user if that fails.
 */
function opener(view: ChatView, recent: RecentItem, category: Category, className: string, ...content: Child[]): HTMLElement {
  const { nom } = recent;
  const preview = async () => {
    const file = await fileOf(recent);
    if (file) await view._previsualiserPiece(file, category, nom);
  };
  const label = `${t('chat.preview')} ${nom}`;
  return el('button', { type: 'button', className, title: nom, 'aria-label': label, on: { click: preview } }, ...content);
}

function tile(view: ChatView, recent: RecentItem, category: Category): HTMLElement {
  const { apercu } = recent;
  const isVideo = category === 'video';
  const image = el('img', { alt: '', loading: 'lazy', decoding: 'async', draggable: false });
  const element = opener(
    view,
    recent,
    category,
    'recent-tile',
    image,
    isVideo && el('span', { 'aria-hidden': 'true', text: '▶' }),
  );
  // A string is the phone's small picture and is shown at once; an empty one leaves the tile
  // blank. A function has to read the whole file, which waits until the tile is in sight.
  if (typeof apercu === 'string') {
    if (apercu) image.src = apercu;
    return element;
  }
  const fill = async () => {
    const file = await apercu().catch(() => null); // an empty tile says enough
    // Tested before an address is made, so that a tile replaced during the read does not leave one
    // behind.
    if (!file || !element.isConnected) return;
    const src = addressOf(file);
    // The picture goes on using the address, so it is not revoked here but noted on the view.
    view._urlsAttachSources.push(src);
    if (isVideo) image.replaceWith(el('video', { src, muted: true, playsInline: true, preload: 'metadata' }));
    else if (await isDrawable(src)) image.src = src;
  };
  // Forty films at once are more than a phone can open
  const sight = new IntersectionObserver(([entry]) => {
    // An observer also reports once when it starts, even for a tile out of sight.
    if (!entry!.isIntersecting) return;
    // Without this, each scroll back to the tile would read the file and make an address again.
    sight.disconnect();
    void fill();
  });
  sight.observe(element);
  return element;
}

function row(view: ChatView, recent: RecentItem, category: Category): HTMLElement {
  return opener(
    view,
    recent,
    category,
    'recent-row',
    icon(category === 'audio' ? 'mic' : 'file'),
    nameAndFacts(recent.nom, recent.meta),
  );
}

/** Shows a file without sending it. What cannot be shown here is opened outside. */
export async function _previsualiserPiece(view: ChatView, fichier: File, categorie: string, nom = ''): Promise<void> {
  const label = nom || fichier.name;
  const url = addressOf(fichier);
  // Each way out has its own moment for this: the player's modal when it closes, the lightbox
  // after a delay of two minutes, the document preview before it opens.
  const release = () => URL.revokeObjectURL(url);
  if (categorie === 'video' || categorie === 'audio') {
    const isVideo = categorie === 'video';
    const player = el(isVideo ? 'video' : 'audio', { src: url, controls: true, autoplay: true, playsInline: true });
    openModal({ title: label, body: player, wide: isVideo, className: 'modal--player', onClose: release });
  } else if (categorie === 'photo' && (await isDrawable(url))) {
    openLightbox(url, label);
    setTimeout(release, PREVIEWED);
  } else {
    // The document preview is given the file itself and needs no address. A photo that cannot be
    // drawn ends up here too.
    release();
    await ouvrirApercuDocument(view.ui, { blob: fichier, nom: label, mime: fichier.type || UNTYPED });
  }
}
