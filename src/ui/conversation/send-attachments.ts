/**
 * What was chosen on its way into the conversation. Pieces that are sent together are a batch: it keeps its conversation, whichever
 * one is open meanwhile, and what does not leave is in that one's tray again, the caption in its text field.
 */
import { compressImage, type PreparedImage } from '../../core/media/images.ts';
import { Queues } from '../../core/store/queues.ts';
import type { AppEvents, AttachmentMeta, Message, StoreError, ToastLevel } from '../../core/store/types.ts';
import { type ChatId, INLINE_ATTACHMENT_MAX, MAX_FILE_SIZE, randomId, type UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { el, holdPage, icon, isDrawable, isWithinReach, redraw, toast } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import { giveBack, takeText } from './composer.ts';
import type { ImagePreparee, Piece } from './tray.ts';

/** However quickly a batch leaves, its bubbles are seen this long: nothing flashes. */
const SHOWN_MIN = 450;
/** A transfer whose end nobody reports is given up after this, unless files still leave for the same person. */
const SILENCE_MAX = 30_000;
/** A prepared picture is worth keeping below this part of the file's size. */
const GAIN = 0.95;

/** What stands in the list for a piece that has not left yet. */
interface LocalBubble {
  id: string;
  nom: string;
  isImage: boolean;
  /** Its preview, where there is one. */
  url: string | null;
  etat: 'preparation' | 'envoi' | 'echec';
  /** It has left. */
  messageId?: string;
}

export interface Batch {
  chatId: ChatId;
  bubbles: LocalBubble[];
  since: number;
  /** What has not begun goes back to the tray. */
  isCancelled: boolean;
}

/** An attachment that is leaving over direct links. */
export interface Tracking {
  chatId: ChatId;
  /** Those who have not got it yet. */
  left: Set<UserId>;
  timer: number;
}

/** The batches of one conversation leave one after the other. */
const turns = new Queues();
let count = 0;

// The tray and its conversation

/** Puts files into the tray of a conversation: of the open one, unless they were chosen in another. Returns how many. */
export function _ajouterPiecesJointes(
  view: ChatView,
  fichiers: Iterable<File>,
  { forceKind = null, chatId = view.chatId }: { forceKind?: Piece['forceKind']; chatId?: ChatId | null } = {},
): number {
  if (!chatId) return 0;
  if (chatId === view.chatId) return view.piecesJointes.ajouter(fichiers, { forceKind });
  const pieces = Array.from(fichiers, original => ({ original, forceKind, precompressee: null, hd: false }));
  putBack(view, chatId, pieces);
  return pieces.length;
}

function putBack(view: ChatView, chatId: ChatId, pieces: readonly Piece[]): void {
  if (chatId === view.chatId) view.piecesJointes.remettre(pieces);
  else if (pieces.length) view._otherTrays.set(chatId, [...(view._otherTrays.get(chatId) ?? []), ...pieces]);
  holdForFiles(view);
}

/** Files that have not left yet hold the page: nothing else has them. */
export function holdForFiles(view: ChatView): void {
  const isNeeded = view.piecesJointes.taille() + view._otherTrays.size + view._envoisLocaux.length > 0;
  if (isNeeded) view._releasePage ??= holdPage();
  else view._releasePage?.();
  if (!isNeeded) view._releasePage = null;
}

/** The open conversation is left: no other one gets what stands in its tray. */
export function leaveTray(view: ChatView): void {
  const pieces = view.piecesJointes.prendre();
  if (view.chatId && pieces.length && view.app.chats.has(view.chatId)) view._otherTrays.set(view.chatId, pieces);
  holdForFiles(view);
}

/** The conversation is open: its tray is as it was left, with what has come back since. */
export function returnToTray(view: ChatView): void {
  const pieces = view._otherTrays.get(view.chatId!) ?? [];
  view._otherTrays.delete(view.chatId!);
  view.piecesJointes.remettre(pieces);
}

// Pictures

/** The largest side and the quality of a picture that leaves. */
function modeOf({ app }: ChatView, hd: boolean): [side: number, quality: number] {
  if (hd) return [2560, 0.92];
  return app.economieActif() ? [960, 0.65] : [1600, 0.82];
}

/** What became of pictures when they were chosen: one that gained too little is not worked on again when it leaves. */
const worked = new WeakMap<File, { mode: string; image: Promise<PreparedImage> }>();

/** A picture as it leaves; without dimensions, and as it is, when it cannot be read or has more pixels than there is memory for. */
function compressed(view: ChatView, file: File, hd: boolean): Promise<PreparedImage> {
  const [side, quality] = modeOf(view, hd);
  const mode = `${side} ${quality}`;
  const known = worked.get(file);
  if (known?.mode === mode) return known.image;
  const image = compress(file, side, quality);
  worked.set(file, { mode, image });
  image.catch(() => worked.delete(file));
  return image;
}

async function compress(file: File, side: number, quality: number): Promise<PreparedImage> {
  const url = URL.createObjectURL(file);
  const canBeDrawn = await isDrawable(url);
  URL.revokeObjectURL(url);
  return canBeDrawn ? compressImage(file, side, quality) : { blob: file, width: 0, height: 0 };
}

/** Prepares a picture while the user goes on; null when that gains too little. */
export async function _preparerImage(view: ChatView, fichier: File, hd = false): Promise<ImagePreparee | null> {
  const { blob, width, height } = await compressed(view, fichier, hd);
  const taille = blob.size;
  return taille > 0 && taille < GAIN * fichier.size ? { blob, width, height, original: fichier.size, taille } : null;
}

/** The bytes of a piece as they leave, and what is said of them. What cannot be read as a picture is a file like any other. */
async function contentOf(view: ChatView, piece: Piece): Promise<{ blob: Blob; meta: AttachmentMeta }> {
  const { original, forceKind, precompressee, hd } = piece;
  const asItIs = { name: original.name, mime: original.type };
  if (forceKind !== 'image' && !original.type.startsWith('image/')) return { blob: original, meta: { ...asItIs, kind: 'file' } };
  const { blob, width, height } = precompressee ?? (await compressed(view, original, hd));
  if (!width) return { blob: original, meta: { ...asItIs, kind: 'file' } };
  const name = `${original.name.replace(/\.[^.]+$/, '')}.jpg`;
  const named = blob === original ? asItIs : { name, mime: 'image/jpeg' };
  return { blob, meta: { ...named, kind: 'image', width, height } };
}

// Sending

type Result = { message: Message } | { refusal: string; retryAfter?: number };

/** Sends one piece. What refuses it is told as a key of the dictionary. */
async function _envoyerPieceJointe(view: ChatView, chatId: ChatId, piece: Piece, meta: AttachmentMeta): Promise<Result> {
  if (piece.original.size > MAX_FILE_SIZE) return { refusal: 'toast.fileTooBig' };
  try {
    const content = await contentOf(view, piece);
    return { message: await view.app.sendAttachment(chatId, content.blob, { ...content.meta, ...meta }) };
  } catch (error) {
    const { code, retryAfter = 0 } = error as StoreError;
    if (code === 'slow_mode') return { refusal: 'chat.slowMode', retryAfter };
    console.warn('[kelvo] envoi de fichier impossible', error);
    return { refusal: 'joindre.echec' };
  }
}

/** Sends pieces into the open conversation, with what is written there as their caption. Resolves with the places of those that failed. */
export async function _envoyerPiecesJointes(view: ChatView, pieces: readonly Piece[]): Promise<number[]> {
  const { chatId } = view;
  if (!pieces.length || !chatId) return [];
  const caption = takeText(view).trim();
  const batch: Batch = { chatId, bubbles: pieces.map(localBubble), since: Date.now(), isCancelled: false };
  view._envoisLocaux.push(batch);
  holdForFiles(view);
  view._renderMessages(true);
  setTimeout(() => view.renderMessages(), SHOWN_MIN); // what has left by then takes the place of its bubble
  return turns.inOrder(chatId, () => sendBatch(view, batch, pieces, caption));
}

function localBubble({ original, precompressee }: Piece, at: number, { length }: readonly Piece[]): LocalBubble {
  count += 1;
  const isImage = original.type.startsWith('image/');
  // Large photos that are not prepared yet would take too much memory together
  const preview = precompressee?.blob ?? (length === 1 && isImage && original);
  const url = preview ? URL.createObjectURL(preview) : null;
  return { id: `local-${count}`, nom: original.name || `pièce ${at + 1}`, isImage, url, etat: 'preparation' };
}

async function sendBatch(view: ChatView, batch: Batch, pieces: readonly Piece[], caption: string): Promise<number[]> {
  const { app } = view;
  const { chatId, bubbles } = batch;
  const groupe = pieces.length > 1 ? randomId('grp_') : null;
  const failed: number[] = [];
  const refusals = new Map<string, string>();
  let begun = 0;
  // On a slow line a message stands in the conversation long before it has left
  const onMessage = ({ detail: { message } }: CustomEvent<AppEvents['message']>) => {
    if (message.chatId === chatId && message.senderId === app.me?.id && message.attachment)
      bubbles[begun]!.messageId ??= message.id;
  };
  app.addEventListener('message', onMessage);
  for (const [at, piece] of pieces.entries()) {
    if (batch.isCancelled || !app.chats.has(chatId)) break;
    show(view, bubbles[at]!, 'envoi');
    const result = await _envoyerPieceJointe(view, chatId, piece, { caption: at ? '' : caption, groupe });
    if ('message' in result) {
      _demarrerSuiviEnvoi(view, result.message);
      bubbles[at]!.messageId = result.message.id;
    } else {
      refusals.set(result.refusal, t(result.refusal, { s: result.retryAfter ?? 0 }));
      if (result.refusal === 'chat.slowMode') break; // the others would meet with the same
      failed.push(at);
      show(view, bubbles[at]!, 'echec');
    }
    begun = at + 1;
  }
  app.removeEventListener('message', onMessage);
  await new Promise(resolve => setTimeout(resolve, batch.since + SHOWN_MIN - Date.now()));
  _viderEnvoisLocaux(view, batch);
  const chat = app.chats.get(chatId);
  if (!chat) return failed; // deleted meanwhile

  const rest = pieces.slice(begun);
  putBack(view, chatId, [...rest, ...failed.map(at => pieces[at]!)]);
  if (!begun || failed[0] === 0) giveBack(view, chatId, caption);
  const tell = (text: string, level: ToastLevel) => toast(view.chatId === chatId ? text : `${chat.name} : ${text}`, level);
  for (const [refusal, text] of refusals) tell(text, refusal === 'chat.slowMode' ? 'info' : 'error');
  const isLast = !view._envoisLocaux.some(other => other.chatId === chatId && other.isCancelled);
  if (batch.isCancelled && rest.length && isLast) tell(t('joindre.annulation'), 'info');
  if (failed.length) tell(t('joindre.reessayer'), 'warning');
  return failed;
}

// What stands in the list meanwhile

function show(view: ChatView, bubble: LocalBubble, etat: LocalBubble['etat']): void {
  bubble.etat = etat;
  view._zoneEnvoisLocaux();
}

/** Ends what the list shows of a batch. */
function _viderEnvoisLocaux(view: ChatView, batch: Batch): void {
  view._envoisLocaux = view._envoisLocaux.filter(other => other !== batch);
  holdForFiles(view);
  view.renderMessages();
  for (const { url } of batch.bubbles) if (url) URL.revokeObjectURL(url);
}

/** The messages without those that still have their bubble: nobody sees the same photo twice. */
export function shownAlready({ app, chatId, _envoisLocaux }: ChatView, messages: Message[]): Message[] {
  const since = _envoisLocaux.find(batch => batch.chatId === chatId && Date.now() < batch.since + SHOWN_MIN)?.since;
  if (since === undefined) return messages;
  return messages.filter(({ attachment, senderId, ts }) => !attachment || ts < since || senderId !== app.me?.id);
}

/** Draws what the open conversation still has to send; null when that is nothing. */
export function _zoneEnvoisLocaux(view: ChatView): HTMLElement | null {
  const batches = view._envoisLocaux.filter(({ chatId }) => chatId === view.chatId);
  if (!batches.length) return null;
  view._localZone ??= el('div', { className: 'local-sends', 'aria-live': 'polite' });
  const isCancelled = batches.every(batch => batch.isCancelled);
  const cancel = (event: Event) => {
    event.stopPropagation();
    for (const batch of view._envoisLocaux) if (batch.chatId === view.chatId) batch.isCancelled = true;
    view._zoneEnvoisLocaux();
  };
  const text = t(isCancelled ? 'joindre.annulationEnCours' : 'joindre.annuler');
  const dataset = { key: 'cancel' };
  // A bubble gives way to its message in one step
  const isDrawn = ({ messageId }: LocalBubble) => !!messageId && view._drawing.messages.has(messageId);
  const left = batches.flatMap(({ bubbles }) => bubbles.filter(bubble => !isDrawn(bubble)));
  if (!left.length) return null;
  redraw(
    view._localZone,
    el('button', { type: 'button', className: 'btn btn--small', disabled: isCancelled, text, dataset, on: { click: cancel } }),
    el('ul', { className: 'local-sends__list', tabIndex: 0, 'aria-label': t('joindre.envoi') }, left.map(bubbleNode)),
  );
  return view._localZone;
}

const STATES = {
  preparation: 'joindre.preparation',
  envoi: 'joindre.envoi',
  echec: 'joindre.echecCourt',
};

const hideHuge = ({ target }: Event) => {
  const image = target as HTMLImageElement;
  image.hidden = !isWithinReach(image);
};

function bubbleNode({ id, nom, isImage, url, etat }: LocalBubble): HTMLElement {
  return el(
    'li',
    { className: `local-send${etat === 'echec' ? ' is-failed' : ''}`, dataset: { key: id } },
    url
      ? el('img', {
          className: 'local-send__preview',
          src: url,
          alt: '',
          loading: 'lazy',
          decoding: 'async',
          on: { load: hideHuge },
        })
      : icon(isImage ? 'image' : 'file'),
    el('div', { className: 'local-send__words' }, el('span', { dir: 'auto', text: nom }), el('small', { text: t(STATES[etat]) })),
    el('div', { className: 'local-send__track' }, el('i')),
  );
}

// Direct transfers

/** Has a sent attachment shown as waiting while direct links still carry it. The server's deposit keeps its own marks. */
function _demarrerSuiviEnvoi(view: ChatView, { chatId, attachment }: Message): void {
  const { app } = view;
  const chat = app.chats.get(chatId);
  if (!chat || !attachment || attachment.size <= INLINE_ATTACHMENT_MAX || attachment.depot || attachment.pending) return;
  const left = new Set(app._recipients(chat));
  if (![...left].some(id => app.transfers?.isBusy(id))) return;
  view._suivisEnvoi.set(attachment.id, { chatId, left, timer: 0 });
  watchSilence(view, attachment.id);
  if (view.chatId === chatId) view.renderMessages();
}

/** Ends the waiting of a transfer that nobody speaks of any more; a large file takes its time. */
function watchSilence(view: ChatView, attachmentId: string): void {
  const tracking = view._suivisEnvoi.get(attachmentId)!;
  tracking.timer = window.setTimeout(() => {
    if ([...tracking.left].some(id => view.app.transfers?.isBusy(id))) watchSilence(view, attachmentId);
    else _terminerEnvoiSuivi(view, attachmentId);
  }, SILENCE_MAX);
}

/** Follows the store's transfers. */
export function _suivreEnvoi(view: ChatView, { id, phase, peerId, done }: AppEvents['transfer']): void {
  const tracking = view._suivisEnvoi.get(id);
  if (!tracking || !peerId || !(phase === 'error' || done)) return;
  tracking.left.delete(peerId);
  if (!tracking.left.size) _terminerEnvoiSuivi(view, id);
}

function _terminerEnvoiSuivi(view: ChatView, attachmentId: string): void {
  const { chatId, timer } = view._suivisEnvoi.get(attachmentId)!;
  clearTimeout(timer);
  view._suivisEnvoi.delete(attachmentId);
  if (view.chatId === chatId) view.renderMessages();
}
