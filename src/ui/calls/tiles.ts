// The pictures of a call, one tile a person.
import { logCall, logError, logMedia } from '../../core/native/log.ts';
import { ajusterFormatCapsule } from '../../core/native/native-calls.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { $, $$, avatar, clear, el, icon, setChildren } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import type { CallLink } from './types.ts';

/** More than this many participants fold on a narrow screen, and so many others stay in sight. */
const UNFOLDED = 4;
const SHOWN = 3;
/** Asking an element to play interrupts its loading: not more often than this. */
const PLAY_PAUSE = 4000;
/** A finger that moves less has tapped. */
const TAP = 6;
/**
 * Width divided by height: the floating picture is at most twice as tall as it is wide, and at
 * most 2.4 times as wide as it is tall.
 */
const RATIO_MIN = 0.5;
const RATIO_MAX = 2.4;

/**
 * Only the tiles of other people carry `data-peer`. One's own tile, the waiting tile and the
 * button for the rest do not, and so stay out of the removal and the count.
 */
const remoteTiles = (grid: HTMLElement) => $$('.call-tile[data-peer]', grid);
const tileOf = (grid: HTMLElement, peerId: UserId) => remoteTiles(grid).find(tile => tile.dataset.peer === peerId);
const ownTile = (grid: HTMLElement) => $('.call-tile.is-self', grid);

/** A muted picture, with `rest` beside it under the placeholder. */
function buildTile(className: string, name: (string | Node)[], audio: HTMLAudioElement | null): HTMLElement {
  // `muted` as a property: the attribute alone is read only when the page is parsed
  const video = el('video', { autoplay: true, muted: true, playsInline: true });
  // One's own tile passes null for `audio`, so it has no element that could play this side's voice
  // back.
  return el(
    'div',
    { className },
    el('div', { className: 'call-tile__media' }, video, audio, el('div', { className: 'call-tile__placeholder' })),
    el('div', { className: 'call-tile__flags' }),
    el('div', { className: 'call-tile__name' }, name),
  );
}

/**
 * Finds the tile or builds it, so it may be called at every drawing. The elements stay the same
 * between drawings, and their playback with them.
 */
function remoteTile({ app, nodes }: CallManager, peerId: UserId): HTMLElement {
  const found = tileOf(nodes!.grid, peerId);
  if (found) return found;
  const name = el('span', { text: app.contacts.get(peerId)?.name || peerId, dir: 'auto' });
  const tile = buildTile('call-tile', [icon('phone'), name], el('audio', { autoplay: true }));
  tile.dataset.peer = peerId;
  nodes!.grid.append(tile);
  return tile;
}

/**
 * `text` is shown and also serves as the label; without it only the icon is seen, and `title` is
 * what a screen reader gets.
 */
function flag(iconName: string | null, title: string, look = '', text = ''): HTMLElement {
  const label = text || title;
  return el(
    'span',
    { className: `call-flag ${look}`, title: label, role: 'img', 'aria-label': label },
    iconName && icon(iconName),
    text,
  );
}

/** Drawn again only when they say something else: tiles are drawn every second and a half. */
function setFlags(tile: HTMLElement, flags: HTMLElement[]): void {
  const box = $('.call-tile__flags', tile)!;
  // The markup stands for the flags: another icon, label, class or set of bars gives another key.
  const key = flags.map(one => one.outerHTML).join('');
  if (box.dataset.shown === key) return;
  box.dataset.shown = key;
  setChildren(box, flags);
}

/**
 * Brings the grid in line with `peers` and may be called at any time. Tiles of those who left go
 * first, the others are drawn, and only then are they arranged, since the stage, the folding and
 * the playback look for tiles that must already be there.
 */
export function _renderTiles(calls: CallManager): void {
  const { grid, audioNote } = calls.nodes ?? {};
  if (!grid || !audioNote) return;
  const { peers, video, screenSharing } = calls;
  for (const tile of remoteTiles(grid)) if (!peers.has(tile.dataset.peer as UserId)) tile.remove();
  const isStage = peers.size === 1;
  grid.classList.toggle('is-single', isStage);
  const isSoundOnly = isStage && !video && !screenSharing;
  calls.root.classList.toggle('call-root--audio-solo', isSoundOnly);
  audioNote.classList.toggle('hidden', !isSoundOnly);

  for (const [peerId, link] of peers) drawRemote(calls, peerId, link);
  drawOwn(calls, grid);
  drawWaiting(calls, grid);
  // Without pictures the swap is ignored but not forgotten: `_videoEchangee` keeps its value and
  // counts again once there is something to see.
  if (isStage) setStage(calls, grid, calls._videoEchangee && !isSoundOnly);
  else for (const tile of $$('.call-tile.is-pip', grid)) tile.classList.remove('is-pip');
  // Has to come after the branch above, which takes `is-pip` off all tiles in a group; the folding
  // gives it back to one's own tile.
  calls._appliquerMasquageGroupe();
  calls._appliquerOrateur();
  calls._renderQuality();
  calls._ensurePlayback();
}

/** One of the two pictures fills the stage, the other floats in its corner. */
function setStage(calls: CallManager, grid: HTMLElement, isSwapped: boolean): void {
  const { haut, gauche } = calls._pipCoin;
  grid.classList.toggle('pip-haut', haut);
  grid.classList.toggle('pip-gauche', gauche);
  for (const tile of $$('.call-tile', grid)) {
    // Exactly one of the two conditions must hold. Unswapped, one's own tile floats; swapped, it
    // is the large one and the other person's floats.
    tile.classList.toggle('is-pip', tile.classList.contains('is-self') !== isSwapped);
    // A finger that got lost midway never leaves it shifted
    if (!tile.classList.contains('is-dragging')) tile.style.transform = '';
  }
  // Last, because it measures the video of whichever tile has just become the floating one.
  calls._ajusterRatioPip();
}

/**
 * The avatar is built only when the placeholder is empty, and cleared when a picture comes. If the
 * picture goes again, the avatar is made anew from the contact as it is by then; an unknown person
 * is shown by id.
 */
function drawRemote(calls: CallManager, peerId: UserId, link: CallLink): void {
  const tile = remoteTile(calls, peerId);
  if (link.stream) calls._routeStream(peerId, link, $<HTMLVideoElement>('video', tile)!, $<HTMLAudioElement>('audio', tile)!);
  const hasPicture = calls._showsPicture(peerId, link);
  tile.classList.toggle('is-audio-only', !hasPicture);
  const placeholder = $('.call-tile__placeholder', tile)!;
  if (hasPicture) clear(placeholder);
  else if (!placeholder.firstChild) {
    placeholder.append(avatar(calls.app.contacts.get(peerId) ?? { id: peerId, name: peerId }, 'avatar--call'));
  }
  calls._decorateTile(tile, peerId, link);
}

function drawOwn(calls: CallManager, grid: HTMLElement): void {
  let tile = ownTile(grid);
  if (!tile) {
    tile = buildTile('call-tile is-self', [el('span', { text: `${calls.app.me!.name} (vous)`, dir: 'auto' })], null);
    grid.append(tile);
  }
  setFlags(
    tile,
    [
      calls.muted && flag('mic-off', t('call.mute'), 'is-red'),
      calls.cameraOff && flag('video', t('call.camera'), 'is-red'),
      calls.screenSharing && flag('screen', 'Partage d’écran'),
    ].filter(one => one !== false),
  );
  calls._attachLocalVideo();
}

/**
 * This tile stands in while there is nobody to draw. It has no `data-peer`, so the clearing in
 * `_renderTiles` passes it by and it has to be removed here.
 */
function drawWaiting({ peers, state, _accepting }: CallManager, grid: HTMLElement): void {
  const found = $('.call-tile.waiting', grid);
  if (peers.size || state === 'connected') {
    found?.remove();
    return;
  }
  const tile = found ?? el('div', { className: 'call-tile waiting is-audio-only' }, icon('phone'), el('span'));
  // Once the call is being accepted it no longer counts as incoming, though `state` still says
  // `ringing`.
  tile.lastElementChild!.textContent = state === 'ringing' && !_accepting ? 'Appel entrant…' : 'En attente…';
  if (!found) grid.append(tile);
}

/**
 * On a narrow screen a group is folded until someone asks for all of it. With three others there
 * are four people and nothing folds; with four others there are five, three stay in sight and the
 * button says +1.
 */
export function _appliquerMasquageGroupe(calls: CallManager): void {
  const { grid } = calls.nodes!;
  const tiles = remoteTiles(grid);
  const own = ownTile(grid);
  const hidden = tiles.length - SHOWN;
  const isFolded = tiles.length > 1 && calls._ecranEtroit && !calls._grilleComplete && tiles.length + 1 > UNFOLDED;
  const more = $('.call-tile--more', grid);
  grid.classList.toggle('is-groupe-replie', isFolded);
  for (const [at, tile] of tiles.entries()) tile.classList.toggle('is-masquee', isFolded && at >= SHOWN);
  // With a single other person `is-pip` belongs to `setStage`, so it is left alone here.
  if (tiles.length > 1) own?.classList.toggle('is-pip', isFolded);
  if (!isFolded) {
    more?.remove();
    return;
  }
  const tile =
    more ??
    el(
      'button',
      {
        type: 'button',
        className: 'call-tile call-tile--more',
        'aria-label': t('call.showAllParticipants'),
        on: {
          click: () => {
            // Set before drawing: the next pass then finds the group unfolded, shows the hidden
            // tiles and removes this button.
            calls._grilleComplete = true;
            calls._renderTiles();
          },
        },
      },
      el('strong'),
      el('span', { text: t('call.moreParticipants') }),
    );
  tile.firstElementChild!.textContent = `+${hidden}`;
  // People who join later are appended after the button, so it is moved back to the end, but only
  // when it is no longer there.
  if (grid.lastElementChild !== tile) grid.append(tile);
}

export function _decorateTile(calls: CallManager, tile: HTMLElement, peerId: UserId, link: CallLink): void {
  const media = calls.remoteMedia.get(peerId);
  // A link that is not connected shows no bars: the last measure would say nothing about its
  // present state.
  const quality = link.state === 'connected' ? calls.quality.get(peerId) : undefined;
  tile.classList.toggle('is-remote-muted', !!media?.muted);
  tile.classList.toggle('is-screen', !!media?.screen);
  const flags = [
    media?.muted && flag('mic-off', 'Micro coupé', 'is-red'),
    media?.screen && flag('screen', 'Partage d’écran'),
    link.state === 'reconnecting' && flag('refresh', '', 'is-amber', 'reconnexion'),
    link.state === 'connecting' && flag(null, '', '', 'connexion…'),
  ].filter(one => !!one);
  if (quality) {
    const bars = flag(null, calls._qualityTitle(quality), `call-flag--quality is-l${quality.level}`);
    // Added before `setFlags` compares the markup, so the bars are part of the key.
    bars.append(qualityBars());
    flags.push(bars);
    if (quality.viaRelais)
      flags.push(flag('globe', 'Son et image relayés par un serveur (réseau direct impossible)', 'is-amber'));
  }
  setFlags(tile, flags);
}

/** Three bars; the class `is-l1` to `is-l3` around them lights as many. */
export const qualityBars = (): HTMLElement =>
  el('span', { className: 'call-bars', 'aria-hidden': 'true' }, el('i'), el('i'), el('i'));

/** What is known of an element's playing: when it was last asked, whether it still waits for the answer, whether it ever played. */
const playing = new WeakMap<HTMLMediaElement, { askedAt: number; isPending: boolean; hasPlayed: boolean }>();

const kindsOf = ({ srcObject }: HTMLMediaElement) =>
  srcObject instanceof MediaStream ? srcObject.getTracks().map(({ kind }) => kind) : [];

/**
 * Asks an element to play, one request at a time. The record in `playing` is shared with
 * `_ensurePlayback`, which reads from it whether and when to ask again.
 */
export function _playRemote(calls: CallManager, element: HTMLMediaElement, peerId: UserId): void {
  const known = playing.get(element) ?? { askedAt: 0, isPending: false, hasPlayed: false };
  playing.set(element, known);
  if (known.isPending) {
    logMedia('lecture déjà en cours de démarrage', { de: peerId });
    return;
  }
  // Old browsers return nothing from `play`. There is then no answer to wait for, and `isPending`
  // must stay false or the element would never be asked again.
  const request = element.play() as Promise<void> | undefined;
  if (!request) {
    logMedia('lecture demandée (API sans promesse)', { de: peerId });
    return;
  }
  known.isPending = true;
  known.askedAt = Date.now();
  const kinds = kindsOf(element);
  logMedia('lecture demandée', {
    de: peerId,
    muet: element.muted,
    audio: kinds.includes('audio'),
    video: kinds.includes('video'),
  });
  request.then(
    () => {
      known.isPending = false;
      // Later restarts succeed in silence; only the first start is logged.
      if (known.hasPlayed) return;
      known.hasPlayed = true;
      logMedia('lecture du flux distant démarrée', {
        de: peerId,
        volume: element.volume,
        muet: element.muted,
        pistes: kindsOf(element),
      });
    },
    (error: Error) => {
      known.isPending = false;
      // The browser gives this error when a new load or a pause cuts the request short. It is no
      // refusal, so the sound is not marked as blocked.
      if (error.name === 'AbortError') {
        logMedia('lecture interrompue par un nouveau chargement (sans conséquence)', { de: peerId });
        return;
      }
      logError('lecture refusée par le navigateur', { de: peerId, nom: error.name, message: error.message });
      // Several elements may be refused one after the other; the first sets the flag and draws the
      // actions, the rest change nothing.
      if (calls.audioBlocked || !calls.active) return;
      calls.audioBlocked = true;
      calls._renderActions();
    },
  );
}

/**
 * Runs at the end of each `_renderTiles`, which makes the regular drawing the retry. After a
 * refusal at 0 s, drawings at 1.5 s and 3 s are too early, and the one at 4.5 s asks again.
 */
export function _ensurePlayback(calls: CallManager): void {
  for (const tile of remoteTiles(calls.nodes!.grid)) {
    for (const element of $$<HTMLMediaElement>('video, audio', tile)) {
      const known = playing.get(element);
      // An element never asked counts as asked at time 0, so it does not have to wait.
      if (!element.srcObject || !element.paused || known?.isPending || Date.now() - (known?.askedAt ?? 0) < PLAY_PAUSE) continue;
      logMedia('élément média en pause : relance', { type: element.localName, muet: element.muted });
      calls._playRemote(element, (tile.dataset.peer as UserId) || '?');
    }
  }
}

export function _ajusterRatioPip(calls: CallManager): void {
  const { grid } = calls.nodes ?? {};
  // No grid, no floating tile and a video whose size is not known yet all end as 0 by 0, and the
  // former ratio stays.
  const { videoWidth = 0, videoHeight = 0 } = (grid && $<HTMLVideoElement>('.call-tile.is-pip video', grid)) || {};
  if (!videoWidth || !videoHeight) return;
  // A picture of 1280 by 720 gives 1.778 after rounding; one of 400 by 1000 would give 0.4 and is
  // held at 0.5.
  const ratio = Math.min(Math.max(videoWidth / videoHeight, RATIO_MIN), RATIO_MAX);
  grid!.style.setProperty('--pip-ratio', String(Math.round(ratio * 1000) / 1000));
}

export function _echangerVideos(calls: CallManager): void {
  if (calls.peers.size !== 1) return;
  calls._videoEchangee = !calls._videoEchangee;
  logCall('échange des vidéos', { echangee: calls._videoEchangee });
  calls._renderTiles();
}

/**
 * Reads the corner back from the classes that the release has just set. `setStage` applies it at
 * every drawing, so without this the picture would jump back.
 */
export function _memoriserCoin(calls: CallManager): void {
  const { classList } = calls.nodes!.grid;
  calls._pipCoin = { haut: classList.contains('pip-haut'), gauche: classList.contains('pip-gauche') };
}

/**
 * May be called again without doubling the listeners. The grid carries its own mark, so a new grid
 * is wired afresh, while the listeners on `root` are added once for this `calls`.
 */
export function _wireCallGestures(calls: CallManager): void {
  const { grid } = calls.nodes!;
  if (grid.dataset.gestes !== 'ok') {
    grid.dataset.gestes = 'ok';
    wirePip(calls, grid);
    const onShape = ({ target }: Event) => {
      calls._renderTiles(); // a picture has come: it takes the avatar's place at once
      const { videoWidth, videoHeight } = target as HTMLVideoElement;
      const isOwn = (target as Element).closest('.is-self');
      // Audio elements report their metadata here too; they have no `videoWidth` and are passed
      // over.
      if (!isOwn && videoWidth && videoHeight) void ajusterFormatCapsule(videoWidth, videoHeight);
    };
    for (const type of ['loadedmetadata', 'resize']) grid.addEventListener(type, onShape, true); // they do not bubble
  }
  if (calls._clicCables) return;
  calls._clicCables = true;
  const { root } = calls;
  root.addEventListener('click', ({ target }) => {
    const isControl = (target as Element).closest(
      '.call-btn, .call-actions, .call-head, .call-unlock, .call-ecrire, .is-pip, .call-ring',
    );
    if (!isControl) calls._toggleCallControls();
  });
  // With the keyboard one cannot tap the picture
  root.addEventListener('focusin', ({ target }) => {
    if ((target as Element).matches(':focus-visible')) calls._montrerCommandes();
  });
}

/** The floating picture is swapped with the large one by a tap, and moves to the corner where it is let go. */
function wirePip(calls: CallManager, grid: HTMLElement): void {
  let grab: { tile: HTMLElement; x: number; y: number; room: DOMRect; box: DOMRect; hasMoved: boolean } | null = null;
  // Where the picture is larger than the grid, `most` is negative; it then counts as 0 and the
  // picture stays at the edge.
  const within = (position: number, most: number) => Math.min(Math.max(position, 0), Math.max(0, most));

  // Kept apart from `grab`, which is already null when the click arrives after the release. It
  // holds until the next press.
  let isGesture = false;
  grid.addEventListener('click', event => {
    // The click that ends the gesture would meet the picture as the large one, and move the bars
    if (isGesture) event.stopPropagation();
  });
  grid.addEventListener('pointerdown', event => {
    const tile = (event.target as Element).closest<HTMLElement>('.call-tile.is-pip');
    isGesture = !!tile;
    if (!tile || event.button !== 0) return;
    const box = tile.getBoundingClientRect();
    // Both boxes are measured once, before any shift, and every move is reckoned from them;
    // measuring a shifted tile would add the shift twice.
    grab = { tile, x: event.clientX, y: event.clientY, room: grid.getBoundingClientRect(), box, hasMoved: false };
    try {
      // From here on the moves reach this tile, and through it the grid, even when the finger
      // leaves the picture.
      tile.setPointerCapture(event.pointerId);
    } catch {
      // the pointer has gone already
    }
  });
  grid.addEventListener('pointermove', event => {
    if (!grab) return;
    const dx = event.clientX - grab.x;
    const dy = event.clientY - grab.y;
    // Five pixels each way is still a tap, six in one direction is a drag. Once dragged it stays a
    // drag, even if the finger returns to where it began.
    if (!grab.hasMoved && Math.abs(dx) < TAP && Math.abs(dy) < TAP) return;
    grab.hasMoved = true;
    const { tile, room, box } = grab;
    tile.classList.add('is-dragging');
    const x0 = box.left - room.left;
    const y0 = box.top - room.top;
    // The place is limited first and turned back into a shift after. In a grid 400 wide, a picture
    // 100 wide at 290 pulled by 50 would stand at 340; it is held at 300, a shift of 10.
    const x = Math.round(within(x0 + dx, room.width - box.width) - x0);
    const y = Math.round(within(y0 + dy, room.height - box.height) - y0);
    tile.style.transform = `translate(${x}px, ${y}px)`;
  });
  const release = (event: PointerEvent) => {
    if (!grab) return;
    const { tile, room, hasMoved } = grab;
    // Cleared first, so that a second end of the same gesture does nothing.
    grab = null;
    tile.classList.remove('is-dragging');
    // The shift goes, and the corner classes alone place the picture again.
    tile.style.transform = '';
    if (!hasMoved) {
      calls._echangerVideos();
      return;
    }
    const { clientX = Number.POSITIVE_INFINITY, clientY = Number.POSITIVE_INFINITY } = event;
    // The half in which the finger lets go decides, not the place of the picture: in a grid 400
    // wide, 150 is left and 250 is right.
    grid.classList.toggle('pip-gauche', clientX - room.left <= room.width / 2);
    grid.classList.toggle('pip-haut', clientY - room.top <= room.height / 2);
    calls._memoriserCoin();
  };
  grid.addEventListener('pointerup', release);
  grid.addEventListener('pointercancel', release);
}

export function _removeTile(calls: CallManager, peerId: UserId): void {
  const { grid } = calls.nodes ?? {};
  if (grid) tileOf(grid, peerId)?.remove();
  if (calls.active) calls._render();
}
