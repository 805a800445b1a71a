/** Sharing a position: where from, a look at it before it leaves, and the live share that this page keeps moving. */
import { analyserPosition, DUREES_LIVE, restantLive } from '../../core/media/position.ts';
import { position as nativePosition } from '../../core/native/native.ts';
import type { Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { el, holdPage, openActionSheet, openModal, promptDialog, setChildren, toast } from '../kit/dom.ts';
import { chatName } from '../shell/list-rows.ts';
import { carteOsm } from './map.ts';
import { _listeActions, MAP_HEIGHT, mapWidth, placeWords } from './position.ts';

/**
 * Milliseconds between two looks at a live share, so also the longest that its end can go
 * unnoticed by the timer.
 */
const REFRESH = 30_000;
const FIX_TIMEOUT = 12_000;
const CACHED_FIX = 60_000;

/**
 * A precision of null means that the uncertainty is unknown; the map then draws an assumed circle.
 */
export interface Fix {
  lat: number;
  lon: number;
  precision: number | null;
}
export interface Place extends Fix {
  /** The device is there; a place that was pasted is somewhere else. */
  isMine: boolean;
}
export interface SendOptions {
  /** The conversation that was open when the picker was: it gets the position, whatever has been opened since. */
  chatId: ChatId;
  /** For a live share. */
  dureeMs?: number;
}
export interface Followed {
  chatId: ChatId;
  msgId: string;
  until: number;
  /** Lets the page be loaded anew again. */
  release: () => void;
}

const labelOf = ({ isMine }: Place) => t(isMine ? 'chat.positionMine' : 'chat.positionTitle');

export function openPositionPicker(view: ChatView): void {
  const { chatId } = view;
  if (!chatId) return;
  // The order matters: the first duration goes to the entry labelled 15 and the second to the one
  // labelled 60.
  const [short, long] = DUREES_LIVE;
  // The hint's key is made from the label's: chat.positionPaste also needs chat.positionPasteHint
  // in the dictionary.
  const row = (icon: string, label: string, onSelect: () => unknown) => ({
    icon,
    label: t(label),
    hint: t(`${label}Hint`),
    onSelect,
  });
  openActionSheet({
    title: t('chat.positionPick'),
    items: [
      row('lieu', 'chat.positionMine', () => view._envoyerMaPosition(chatId)),
      row('play', 'chat.positionLive15', () => view._demarrerLive(chatId, short)),
      row('play', 'chat.positionLive60', () => view._demarrerLive(chatId, long)),
      row('copy', 'chat.positionPaste', () => view._collerPosition(chatId)),
    ],
  });
}

/**
 * Sends nothing yet: the fix goes to the preview, and dureeMs travels along to decide there
 * between a single position and a live share. An older fix will do, as the preview can fetch a new
 * one.
 */
export async function _envoyerMaPosition(view: ChatView, chatId: ChatId, dureeMs?: number): Promise<void> {
  const fix = await search(view, { mayBeOld: true });
  if (fix) view._confirmerPosition({ ...fix, isMine: true }, { chatId, dureeMs });
}

/**
 * Shows that a search is under way and reports its failure, so callers just stop on null.
 */
async function search(view: ChatView, options?: { mayBeOld: boolean }): Promise<Fix | null> {
  toast(t('chat.positionSearching'));
  const fix = await view._positionAppareil(options);
  if (!fix) toast(t('chat.positionUnavailable'), 'error');
  return fix;
}

/** A fix from the cache is quick, but the same for a minute: whatever asks for a newer place must not get it. */
export async function _positionAppareil({ mayBeOld = false } = {}): Promise<Fix | null> {
  // The native source is asked first; the browser is turned to only when that gives nothing, and
  // without geolocation the answer is null.
  const native = await nativePosition();
  if (native || !navigator.geolocation) return native;
  return new Promise(resolve => {
    // A refusal or a timeout resolves to null instead of rejecting, so callers have one case of
    // failure to handle.
    navigator.geolocation.getCurrentPosition(
      ({ coords: { latitude: lat, longitude: lon, accuracy } }) =>
        resolve({ lat, lon, precision: Number.isFinite(accuracy) ? accuracy : null }),
      () => resolve(null),
      { enableHighAccuracy: true, timeout: FIX_TIMEOUT, maximumAge: mayBeOld ? CACHED_FIX : 0 },
    );
  });
}

export async function _collerPosition(view: ChatView, chatId: ChatId): Promise<void> {
  const text = await promptDialog({
    title: t('chat.positionPaste'),
    label: t('chat.positionPrompt'),
    placeholder: '48.8566, 2.3522',
  });
  // Null is a cancelled dialog and ends without a word; text that holds no position gets an error.
  if (text === null) return;
  const place = analyserPosition(text);
  if (place) view._confirmerPosition({ ...place, precision: null, isMine: false }, { chatId });
  else toast(t('chat.positionInvalid'), 'error');
}

export function _confirmerPosition(view: ChatView, place: Place, options: SendOptions): void {
  const { chatId, dureeMs } = options;
  const chat = view.app.chats.get(chatId);
  // The place on view, replaced by each refresh; both the drawing and the sending read it.
  let shown = place;
  const content = el('div', { className: 'position-view' });
  const draw = () => {
    const notes = [t('chat.positionPreviewHint'), dureeMs ? t('chat.positionLiveFor', { n: Math.round(dureeMs / 60_000) }) : ''];
    setChildren(
      content,
      carteOsm({ ...shown, largeur: mapWidth(), hauteur: MAP_HEIGHT, commandes: true }),
      placeWords(labelOf(shown), shown, notes),
    );
  };
  draw();
  // Asks without mayBeOld, so the cache is not used. A failed search leaves the place as it was; a
  // successful one also turns a pasted place into the device's own.
  const refresh = async () => {
    const fix = await search(view);
    if (!fix) return;
    shown = { ...fix, isMine: true };
    draw();
  };
  const { close, body } = openModal({ title: t('chat.positionPreview'), body: content });
  body.append(
    _listeActions(
      [
        {
          icon: 'send',
          label: t('chat.positionSend'),
          hint: chat ? chatName(chat) : '',
          // Reads the place at the time of the press, so what leaves is what the preview shows
          // after any refresh.
          run: () => view._envoyerPosition(shown, options),
        },
        { icon: 'refresh', label: t('chat.positionRefresh'), hint: t('chat.positionRefreshHint'), garder: true, run: refresh },
        { icon: 'close', label: t('chat.positionCancel') },
      ],
      close,
    ),
  );
}

/**
 * With a duration the message starts a live share, which this page then follows; without one, or
 * with 0, a single position is sent.
 */
export async function _envoyerPosition(view: ChatView, place: Place, { chatId, dureeMs }: SendOptions): Promise<void> {
  const { lat, lon, precision } = place;
  const position = { lat, lon, precision, label: labelOf(place) };
  try {
    if (dureeMs) view._suivreLive(await view.app.startLivePosition(chatId, position, dureeMs));
    else await view.app.sendPosition(chatId, position);
    // Another conversation may have been opened in the meantime, and that one must not jump.
    if (view.chatId === chatId) view.scrollToBottom();
  } catch (error) {
    toast((error as Error).message, 'error');
  }
}

/**
 * The page follows one share at a time: following an earlier one ends here, before its timer and
 * its hold on the page are overwritten. Without an end time, until is 0 and the first tick stops
 * the share.
 */
export function _suivreLive(view: ChatView, { chatId, id: msgId, live }: Message): void {
  view._arreterSuiviLive();
  const followed = { chatId, msgId, until: live?.until ?? 0, release: holdPage() };
  view._live = followed;
  view._liveTimer = window.setInterval(() => void follow(view, followed), REFRESH);
}

/**
 * One tick of the timer: ends the share when its time is up, drops it when it no longer runs, and
 * otherwise sends a new fix. The message is looked up anew each time, as its state may have
 * changed since the last.
 */
async function follow(view: ChatView, followed: Followed): Promise<void> {
  const { chatId, msgId, until } = followed;
  const message = view.app.messagesOf(chatId).find(({ id }) => id === msgId);
  // Compares the object itself, so a tick that belongs to an earlier share recognises that another
  // has taken its place.
  const isCurrent = () => view._live === followed;
  if (!isCurrent()) return;
  // Past its time the share is ended in the store too; if the message is gone, the next check just
  // stops the following.
  if (Date.now() >= until && message) {
    await view._arreterLive(message);
    return;
  }
  // Stopped on another device, deleted, or its reader blocked: where this one is, is nobody's business any more
  if (!message || message.deleted || !restantLive(message.live)) {
    view._arreterSuiviLive();
    return;
  }
  // Without mayBeOld, as a fix cached for up to a minute could repeat the same place over two
  // ticks of 30 seconds.
  const fix = await view._positionAppareil();
  // Asked again because the fix can take many seconds, and a share stopped meanwhile must not send
  // one more position.
  if (!fix || !isCurrent()) return;
  // A refresh that fails is made up for by the next
  const moved = await view.app.updateLivePosition(chatId, msgId, { ...fix, label: t('chat.positionMine') }).catch(() => message);
  // A rejected update yields the old message, which is truthy, so the timer goes on; only an
  // update that resolves to nothing ends the following.
  if (!moved && isCurrent()) view._arreterSuiviLive();
}

/**
 * Stops the timer and gives back the hold on the page, but leaves the share itself running in the
 * store. It may be called when nothing is followed.
 */
export function _arreterSuiviLive(view: ChatView): void {
  clearInterval(view._liveTimer ?? undefined);
  view._live?.release();
  view._live = null;
  view._liveTimer = null;
}

/** Another share that this page follows goes on. */
export async function _arreterLive(view: ChatView, { chatId, id }: Message): Promise<void> {
  // Comes before the wait, so that no tick sends a position while the stop is on its way; one
  // already waiting for a fix finds itself out of date.
  if (view._live?.msgId === id) view._arreterSuiviLive();
  await view.app.stopLivePosition(chatId, id).catch(() => {}); // it may be over already
}
