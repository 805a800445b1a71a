/**
 * Files in their bubbles. What a bubble holds is drawn at once, in its final size; the bytes come into it once it stands in the
 * list. Whatever a peer says of his file, only its bytes decide whether it is shown as a picture.
 */
import { type CategoriePieceJointe, categoriePieceJointe, etiquettePieceJointe } from '../../core/media/attachment-kinds.ts';
import type { Attachment, Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { brancherMiniaturePdf, ouvrirApercuDocument } from '../documents/apercu.ts';
import { $$, addressOf, el, fmtBytes, fmtDuration, icon, isWithinReach, toast } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';

type WithFile = Message & { attachment: Attachment };

export const hasFile = (msg: Message): msg is WithFile => !!msg.attachment && !msg.deleted;

/** Whether the bytes of a file are still on their way, to this device or from it. */
export const isWaiting = ({ _suivisEnvoi }: ChatView, { id, pending }: Attachment) => !!pending || _suivisEnvoi.has(id);

/** The address of a file for as long as the page lives. */
export function _urlFor({ objectUrls }: ChatView, id: string, file: Blob): string {
  let url = objectUrls.get(id);
  if (!url) {
    url = addressOf(file);
    objectUrls.set(id, url);
  }
  return url;
}

/** Gives a picture or a player its bytes. A drawing of which the list took nothing asks for none. */
async function fill(view: ChatView, msg: WithFile, element: HTMLImageElement | HTMLMediaElement, absent: () => HTMLElement) {
  await null;
  if (!element.isConnected || element.src) return;
  const { id } = msg.attachment;
  let url = view.objectUrls.get(id);
  if (!url) {
    const file = await view.app.getAttachmentBlob(msg).catch(() => null); // unreadable is as good as gone
    if (file) url = view._urlFor(id, file);
  }
  if (url) element.src = url;
  else element.replaceWith(absent());
  if (url && element instanceof HTMLImageElement) {
    Object.assign(element, { tabIndex: 0, role: 'button', ariaLabel: element.alt });
  }
}

/** Pictures and players go on in the element that takes the place of theirs, as long as both stand in the list in one step. */
export function keepMedia(list: HTMLElement): () => void {
  const all = $$(MEDIA, list);
  return () => {
    const gone = all.filter(element => !element.isConnected && element.hasAttribute('src'));
    if (!gone.length) return;
    const heirs = new Map($$(MEDIA, list).map(element => [element.dataset.key, element]));
    for (const element of gone) {
      const heir = heirs.get(element.dataset.key);
      if (heir?.nodeName === element.nodeName) heir.replaceWith(element);
    }
  };
}

const MEDIA = '.attach-img, .attach-video, .attach-audio';

/** What stands in the bubble of a message with a file. */
export function _attachmentContent(view: ChatView, msg: Message): HTMLElement {
  if (!hasFile(msg)) return el('span');
  const { kind, attachment } = msg;
  const category = kind === 'voice' ? 'audio' : kind === 'image' ? 'image' : categoriePieceJointe(attachment);
  if (category === 'image' && !view._undrawable.has(attachment.id)) return _imageContent(view, msg);
  if (category === 'video') return _videoContent(view, msg);
  return category === 'audio' ? _audioContent(view, msg) : _documentContent(view, msg);
}

/** Larger PDF files keep their badge, in bytes. */
const PREVIEWED_MAX = 8 * 2 ** 20;

/** The room of a photo, in pixels, whatever size it claims. */
const PHOTO = { width: 280, height: 340, least: 120 };

export function photoRoom({ width, height }: Pick<Attachment, 'width' | 'height'>): { width: number; height: number } {
  if (!width || !height) return { width: PHOTO.width, height: (PHOTO.width * 3) / 4 };
  const scale = Math.min(1, PHOTO.width / width, PHOTO.height / height);
  const side = (length: number) => Math.max(PHOTO.least, Math.round(length * scale));
  return { width: side(width), height: side(height) };
}

/** The frame that a photo or a video fills, before and after its bytes have come. */
function frame(type: 'image' | 'video', { width, height }: Attachment) {
  const room = photoRoom(type === 'image' ? { width, height } : { width: null, height: null });
  const style = `--room: ${room.width}px; --shape: ${room.width} / ${room.height}`;
  return { className: 'attach-media', dataset: { type }, style };
}

function _imageContent(view: ChatView, msg: WithFile): HTMLElement {
  const { attachment } = msg;
  if (isWaiting(view, attachment)) return _attenteMedia(view, msg, 'image');
  const open = () => view._ouvrirMediaDuFil(msg);
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    (event.currentTarget as HTMLElement).click();
  };
  /** It is no picture, or none that this browser knows: it stands there as what it is, a file. */
  const onError = () => {
    view._undrawable.add(attachment.id);
    view.renderMessages();
  };
  const onLoad = (loaded: HTMLImageElement) => {
    if (isWithinReach(loaded)) loaded.classList.add('is-loaded');
    else onError();
  };
  const image = el('img', {
    className: 'attach-img',
    dataset: { key: attachment.id },
    alt: attachment.name || t('chat.photoLabel'),
    loading: 'lazy',
    decoding: 'async',
    draggable: false,
    on: { click: open, keydown: onKey, error: onError, load: (event: Event) => onLoad(event.target as HTMLImageElement) },
  });
  void fill(view, msg, image, () => _pieceJointeAbsente(attachment));
  return el('div', frame('image', attachment), image);
}

function _videoContent(view: ChatView, msg: WithFile): HTMLElement {
  const { attachment } = msg;
  if (isWaiting(view, attachment)) return _attenteMedia(view, msg, 'video');
  const { id, name, duration } = attachment;
  const video = el('video', {
    className: 'attach-video',
    dataset: { key: id },
    'aria-label': name || 'video',
    controls: true,
    playsInline: true,
    preload: 'metadata',
    on: { click: (event: Event) => event.stopPropagation() },
  });
  void fill(view, msg, video, () => _pieceJointeAbsente(attachment));
  const length = !!duration && el('span', { className: 'attach-media__duree', text: fmtDuration(duration) });
  return el('div', frame('video', attachment), video, length);
}

/** A row that a press brings here, or opens; while its bytes travel it only says so. */
function row(view: ChatView, msg: WithFile, category: CategoriePieceJointe, open: (() => unknown) | null): HTMLElement {
  const { attachment } = msg;
  const waits = isWaiting(view, attachment);
  const isDeferred = waits && !!attachment.depot?.economie;
  const press = isDeferred ? () => view.app.demanderTelechargement(msg) : waits ? null : open;
  const props = {
    className: `attach-file${category === 'audio' ? ' attach-file--audio' : ''}`,
    dataset: { type: category, ...(waits && { transfer: attachment.id }) },
  };
  const parts = [_enteteFichier(view, msg, category), waits && !isDeferred && !attachment.depot?.echec && _barreProgression()];
  if (!press) return el('div', props, parts);
  const key = isDeferred ? 'download' : 'open';
  return el('button', { type: 'button', ...props, dataset: { ...props.dataset, key }, on: { click: press } }, parts);
}

function _audioContent(view: ChatView, msg: WithFile): HTMLElement {
  const { attachment } = msg;
  const element = row(view, msg, 'audio', null);
  if (isWaiting(view, attachment)) return element;
  const audio = el('audio', { className: 'attach-audio', dataset: { key: attachment.id }, controls: true, preload: 'metadata' });
  void fill(view, msg, audio, () => el('span', { className: 'attach-file__absent', text: t('chat.fileMissing') }));
  element.append(audio);
  return element;
}

function _documentContent(view: ChatView, msg: WithFile): HTMLElement {
  return row(view, msg, categoriePieceJointe(msg.attachment), () => _ouvrirDocument(view, msg));
}

/** Its name, size and state. */
function _enteteFichier(view: ChatView, msg: WithFile, category: CategoriePieceJointe): HTMLElement {
  const { attachment, kind } = msg;
  const { size, duration, depot } = attachment;
  const waits = isWaiting(view, attachment);
  const isVoice = kind === 'voice';
  const facts = waits
    ? [fmtBytes(size), _pendingText(msg)]
    : [fmtBytes(size), duration && fmtDuration(duration), category !== 'audio' && t('joindre.openFile')];
  const action = waits ? depot?.economie && 'download' : category !== 'audio' && 'eye';
  return el(
    'div',
    { className: 'attach-file__head' },
    _vignetteFichier(view, msg, category),
    nameAndFacts(isVoice ? t('chat.voice') : attachment.name, facts.filter(Boolean).join(' · ')),
    action && el('span', { className: 'attach-file__action' }, icon(action)),
  );
}

/** What a file is, or its first page once that is drawn. */
function _vignetteFichier(view: ChatView, msg: WithFile, category: CategoriePieceJointe): HTMLElement {
  const { attachment } = msg;
  const { id, size } = attachment;
  const mark = badge(attachment, category, msg.kind === 'voice' ? 'mic' : 'file');
  if (category !== 'pdf' || isWaiting(view, attachment) || (size ?? 0) > PREVIEWED_MAX) return mark;
  const title = t('apercu.vignette');
  const room = el('span', { className: 'attach-file__apercu', 'aria-hidden': 'true', dataset: { apercu: id }, title }, mark);
  // Once it stands in the list: a drawing of which the list took nothing needs no page
  queueMicrotask(() => {
    if (!room.isConnected) return;
    brancherMiniaturePdf(room, { id, obtenirBlob: () => view.app.getAttachmentBlob(msg), imgClass: 'attach-file__apercu-img' });
  });
  return room;
}

/** However long a name is, its ending shows: it tells a picture from a program. */
export function nameAndFacts(name: string, facts: string): HTMLElement {
  const [, stem, ending] = /^(.*?)(\.[^.\s]{1,12})?$/s.exec(name)!;
  return el(
    'div',
    { className: 'attach-file__meta' },
    el('strong', { dir: 'auto', title: name }, el('span', { text: stem }), ending),
    el('small', { text: facts }),
  );
}

function badge(attachment: Attachment, category: CategoriePieceJointe, pictogram = 'file'): HTMLElement {
  const label = pictogram === 'file' && etiquettePieceJointe(attachment, category);
  return el(
    'span',
    { className: `attach-file__badge is-${category}`, 'aria-hidden': 'true' },
    label ? el('b', { text: label }) : icon(pictogram),
  );
}

/** The tile of a photo or video that is not here yet, as large as this will be. */
function _attenteMedia(view: ChatView, msg: WithFile, icone: 'image' | 'video'): HTMLElement {
  const { attachment } = msg;
  const isDeferred = !!attachment.depot?.economie;
  const { dataset, style } = frame(icone, attachment);
  const hint = _pendingText(msg);
  const props = {
    className: `attach-media is-waiting${isDeferred ? ' is-economy' : ''}`,
    dataset: { ...dataset, transfer: attachment.id },
    style,
    title: hint,
  };
  const picture = icon(icone, 'attach-media__icon');
  const words = el('span', { className: 'attach-media__hint', text: hint });
  const state = attachment.depot?.echec ? el('b', { text: t('joindre.echecCourt') }) : _barreProgression();
  if (!isDeferred) return el('div', props, picture, state, words);
  const download = () => view.app.demanderTelechargement(msg);
  const mark = icon('download', 'attach-media__action');
  return el('button', { type: 'button', ...props, on: { click: download } }, picture, words, mark);
}

/** Why a file is not here, and what brings it. */
function _pendingText({ attachment, outgoing }: WithFile): string {
  const { depot } = attachment;
  if (depot?.economie) return t('chat.tapToDownload');
  if (!depot) return t('chat.pendingFile');
  if (depot.echec) return t('chat.depotFailed');
  return t(outgoing ? 'chat.depotUpload' : 'chat.depotWait');
}

function _barreProgression(): HTMLElement {
  return el(
    'div',
    { className: 'attach-progress' },
    el('span', { className: 'attach-progress__track' }, el('i')),
    el('b', { text: '0 %' }),
  );
}

async function _ouvrirDocument({ app, ui }: ChatView, msg: WithFile): Promise<void> {
  const { id, name, mime } = msg.attachment;
  const file = await app.getAttachmentBlob(msg).catch(() => null);
  if (file) await ouvrirApercuDocument(ui, { blob: file, nom: name || 'document', mime, attId: id });
  else toast(t('chat.fileMissing'), 'error');
}

/** A file that was freed from the device, or never came into it. */
function _pieceJointeAbsente(attachment: Attachment): HTMLElement {
  const head = [badge({ ...attachment, name: '' }, 'fichier'), nameAndFacts(attachment.name || 'fichier', t('chat.fileMissing'))];
  return el('div', { className: 'attach-file' }, el('div', { className: 'attach-file__head' }, head));
}
