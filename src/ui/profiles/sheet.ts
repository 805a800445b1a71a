// What the sheets of the own account, of a contact and of a group are made of.
import type { App } from '../../core/store/store.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { button, type Child, copyAndTell, el, icon, setChildren } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { profileInfoRow } from './info-row.ts';
import { openPhotoGallery, type PhotoTile, photosOf, photoTile } from './photos.ts';

/** Names a button for the eye and for a screen reader. */
export function nameButton(control: HTMLElement, name: string): void {
  control.title = name;
  control.ariaLabel = name;
}

/** The way back at one end, further commands at the other. */
export function sheetTop(
  onBack: () => unknown,
  onMore: () => unknown,
): { top: HTMLElement; back: HTMLElement; more: HTMLElement } {
  const back = button('back', t('modal.close'), onBack);
  const more = button('more', t('profile.more'), onMore);
  nameButton(back, t('modal.close'));
  nameButton(more, t('profile.more'));
  return { top: el('div', { className: 'sheet-top' }, back, more), back, more };
}

export interface SheetAction {
  icon: string;
  label: string;
  run: () => unknown;
}

/** What is done most often, side by side. */
export function sheetActions(actions: (SheetAction | false)[]): HTMLElement {
  // `label` serves as both the tooltip and the visible text, and `run` is itself the click
  // listener.
  const tile = ({ icon: pictogram, label, run }: SheetAction) =>
    el(
      'button',
      { type: 'button', className: 'tile', title: label, on: { click: run } },
      icon(pictogram),
      el('span', { text: label }),
    );
  // Entries that are false are dropped, so a caller can write a condition and an action joined by
  // `&&`.
  return el('div', { className: 'sheet-actions' }, actions.filter(action => !!action).map(tile));
}

/**
 * Looks like a group of the settings page, but takes a title already translated, where that one
 * takes a key.
 */
export function sheetCard(title: string, ...content: Child[]): HTMLElement {
  return el(
    'section',
    { className: 'settings-group' },
    el('h3', { className: 'settings-group__title', text: title }),
    el('div', { className: 'settings-card' }, content),
  );
}

/** An id that a press copies. */
export function idButton(id: string, name: string): HTMLElement {
  return el(
    'button',
    {
      type: 'button',
      className: 'id-button',
      title: name,
      'aria-label': `${name} : ${id}`,
      on: { click: () => copyAndTell(id) },
    },
    el('span', { text: id }),
    icon('copy'),
  );
}

/**
 * Also decides which tile carries the overlay: the last one, at index 3.
 */
const TILES = 4;

/** The newest photos of a conversation. `release` lets them go when the sheet closes. */
export function photoSection(
  ui: Ui,
  chatId: ChatId,
  { title, none }: { title: string; none: string },
): { section: HTMLElement; release: () => void } {
  let tiles: PhotoTile[] = [];
  let closed = false;
  // Serves the row and the tiles alike. The address a tile passes is ignored, so a press on any of
  // them opens the whole gallery rather than that photo.
  const open = () => openPhotoGallery(ui, { chatId, title });
  const count = el('span', { className: 'settings-item__value', text: '…' });
  const head = profileInfoRow({ icon: 'image', label: t('profile.photos'), value: count, onClick: open }) as HTMLButtonElement;
  const mosaic = el('div', { className: 'photo-mosaic' });
  // Needs no handler for a failed load, since `newestPhotos` answers that with an empty result.
  void newestPhotos(ui.app, chatId).then(({ total, photos }) => {
    // `release` has already run and would not see tiles made now, so none are made.
    if (closed) return;
    count.textContent = String(total);
    // An empty conversation has no gallery to open.
    head.disabled = total === 0;
    // With 10 photos this is 6, and the fourth tile shows "+6". With exactly 4 it is 0 and no
    // overlay is drawn; with 3 it is -1, but then no tile has index 3.
    const hidden = total - TILES;
    tiles = photos.map((photo, at) => photoTile(ui.app, photo, { overlay: at === TILES - 1 ? hidden : 0, onOpen: open }));
    mosaic.dataset.count = String(tiles.length);
    setChildren(mosaic, tiles.length > 0 ? tiles : [icon('image'), el('p', { text: none })]);
  });
  return {
    section: el('section', { className: 'settings-card sheet-photos' }, head, mosaic),
    // Sets the flag for a load still under way and releases the tiles already there, so it works
    // at either moment.
    release: () => {
      closed = true;
      for (const tile of tiles) tile._revoke();
    },
  };
}

async function newestPhotos(app: App, chatId: ChatId) {
  try {
    const { total, photos } = await photosOf(app, chatId);
    // `photosOf` puts the newest first, so the start of the list is what is wanted.
    return { total, photos: photos.slice(0, TILES) };
  } catch (error) {
    console.warn('[kelvo] photos non chargées', error);
    // The sheet then shows a count of 0 and the `none` text, and the rest of it stays usable.
    return { total: 0, photos: [] };
  }
}
