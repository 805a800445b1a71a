// The tray of files that wait to be sent.
import { MAX_FILE_SIZE } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { $, button, el, fmtBytes, icon, isWithinReach, openLightbox, redraw } from '../kit/dom.ts';

/** A picture prepared for sending, with its size before (`original`) and after (`taille`). */
export interface ImagePreparee {
  blob: Blob;
  width: number;
  height: number;
  original: number;
  taille: number;
}

/** A chosen file on its way from the tray into the conversation, or back. */
export interface Piece {
  original: File;
  /** "image" has it prepared as one whatever its type says. */
  forceKind: 'image' | 'file' | null;
  precompressee: ImagePreparee | null;
  hd: boolean;
}

interface Entry {
  id: string;
  fichier: File;
  forceKind: Piece['forceKind'];
  isImage: boolean;
  /** What is seen of a picture: the prepared one, for a dozen thumbnails of large photos would fill a phone's memory. */
  url: string | null;
  compressee: ImagePreparee | null;
  /** Its preparation has not begun. */
  waits: boolean;
  /** Raised with each change of quality: an answer for an earlier one comes too late. */
  generation: number;
}

export interface TrayOptions {
  hote: HTMLElement;
  /** Gets all pieces at once. */
  envoyer: (pieces: Piece[]) => unknown;
  notifier?: (code: 'tropVolumineux') => unknown;
  ajouterFichiers?: () => unknown;
  preparerImage?: (fichier: File, hd: boolean) => Promise<ImagePreparee | null>;
  hdInitial?: boolean;
  onHDChange?: (hd: boolean) => unknown;
  /** It was drawn again. */
  onChange?: () => unknown;
}

export type Tray = ReturnType<typeof creerBrouillonPiecesJointes>;

/** The next one is asked for when one of these is ready: what has been sent by then needs no preparation. */
const PREPARED_AT_ONCE = 2;

/** The pieces that wait to be sent, above the composer. It shows and orders them; it sends nothing and knows no conversation. */
export function creerBrouillonPiecesJointes(options: TrayOptions) {
  const { hote, preparerImage } = options;
  let entries: Entry[] = [];
  let count = 0;
  let preparing = 0;
  let hd = options.hdInitial ?? false;

  function entryOf(fichier: File, forceKind: Piece['forceKind'], compressee: ImagePreparee | null = null): Entry {
    const isImage = fichier.type.startsWith('image/');
    const waits = isImage && !compressee && !!preparerImage;
    count += 1;
    const entry = { id: `p${count}`, fichier, forceKind, isImage, url: null, compressee, waits, generation: 0 };
    if (isImage && !waits) picture(entry);
    return entry;
  }

  function picture(entry: Entry): void {
    if (entry.url) URL.revokeObjectURL(entry.url);
    entry.url = URL.createObjectURL(entry.compressee?.blob ?? entry.fichier);
  }

  function add(added: Entry[]): void {
    if (!added.length) return;
    entries.push(...added);
    draw();
    $(`[data-key="${added[0]!.id}"]`, hote)?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    prepare();
  }

  function prepare(): void {
    const next = preparing < PREPARED_AT_ONCE && preparerImage && entries.find(({ waits }) => waits);
    if (!next) return;
    const { generation } = next;
    next.waits = false;
    preparing += 1;
    preparerImage(next.fichier, hd)
      .catch(() => null) // it is prepared when it leaves
      .then(compressee => {
        preparing -= 1;
        if (entries.includes(next) && next.generation === generation) {
          next.compressee = compressee;
          picture(next);
          draw();
        }
        prepare();
      });
    prepare();
  }

  function release(removed: readonly Entry[]): void {
    entries = entries.filter(entry => !removed.includes(entry));
    for (const { url } of removed) if (url) URL.revokeObjectURL(url);
    draw();
  }

  function toggleHD(): void {
    hd = !hd;
    for (const entry of entries) {
      if (entry.isImage) Object.assign(entry, { compressee: null, waits: true, generation: entry.generation + 1 });
    }
    options.onHDChange?.(hd);
    draw();
    prepare();
  }

  function deplacer(id: string, delta: -1 | 1): void {
    const at = entries.findIndex(entry => entry.id === id);
    const [entry, neighbour] = [entries[at], entries[at + delta]];
    if (!entry || !neighbour) return;
    entries[at] = neighbour;
    entries[at + delta] = entry;
    draw();
    const tile = $(`[data-key="${id}"]`, hote);
    tile?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    // At the end of the row its own button is out of use
    if (!entries[at + 2 * delta]) $(`[data-key="${-delta}"]`, tile ?? hote)?.focus({ preventScroll: true });
  }

  function preview(id: string): void {
    const galerie = entries.flatMap(entry => (entry.url ? { id: entry.id, url: entry.url, alt: entry.fichier.name } : []));
    const shown = galerie.find(entry => entry.id === id);
    if (shown) openLightbox(shown.url, shown.alt, false, galerie);
  }

  function draw(): void {
    hote.classList.toggle('hidden', !entries.length);
    redraw(hote, entries.length > 0 && [title(entries), el('ul', { className: 'tray__pieces' }, entries.map(tile)), actions()]);
    options.onChange?.();
  }

  function tile(entry: Entry, at: number): HTMLElement {
    const { id, fichier, isImage, url, compressee } = entry;
    const { name } = fichier;
    const size = compressee ? `${fmtBytes(compressee.original)} → ${fmtBytes(compressee.taille)}` : fmtBytes(fichier.size);
    const tool = (key: string | number, iconName: string, label: string, run: () => unknown, disabled = false) => {
      const control = button(iconName, t(label), run, 'icon-btn icon-btn--small');
      control.dataset.key = String(key);
      control.disabled = disabled;
      return control;
    };
    /** No browser shows every kind of picture, or one of any size: this one leaves as a file. */
    const onError = () => {
      entry.isImage = false;
      draw();
    };
    const onLoad = ({ target }: Event) => isWithinReach(target as HTMLImageElement) || onError();
    const on = { error: onError, load: onLoad };
    const shown = url && { src: url, alt: name, decoding: 'async', draggable: false, on };
    const thumbnail = isImage
      ? el(
          'button',
          { type: 'button', className: 'tray__thumb', title: t('joindre.apercu'), on: { click: () => preview(id) } },
          shown && el('img', shown),
        )
      : el('div', { className: 'tray__thumb tray__thumb--file' }, icon('file'), el('span', { dir: 'auto', text: name }));
    const label = `${name} · ${size}`;
    return el(
      'li',
      { className: 'tray__piece', title: label, 'aria-label': label, dataset: { key: id } },
      thumbnail,
      el(
        'div',
        { className: 'tray__tools' },
        tool(-1, 'chevron-right', 'joindre.gauche', () => deplacer(id, -1), at === 0),
        tool('remove', 'close', 'joindre.retirer', () => release(entries.filter(entry => entry.id === id))),
        tool(1, 'chevron-right', 'joindre.droite', () => deplacer(id, 1), at === entries.length - 1),
      ),
    );
  }

  function actions(): HTMLElement {
    const action = (key: string, text: string, click: () => unknown, props = {}) =>
      el('button', { type: 'button', className: 'btn btn--small', text, dataset: { key }, on: { click }, ...props });
    const quality = {
      title: t('joindre.hdTitre'),
      'aria-pressed': String(hd),
      disabled: !entries.some(({ isImage }) => isImage),
    };
    return el(
      'div',
      { className: 'tray__actions' },
      action('hd', 'HD', toggleHD, quality),
      action('add', t('joindre.ajouter'), () => options.ajouterFichiers?.()),
      action('clear', t('joindre.vider'), vider),
    );
  }

  const vider = () => release(entries);

  /** Takes all pieces out. */
  function prendre(): Piece[] {
    const pieces = entries.map(({ fichier, forceKind, compressee }) => ({
      original: fichier,
      forceKind,
      precompressee: compressee,
      hd,
    }));
    vider();
    return pieces;
  }

  return {
    element: hote,
    /** Returns how many were added. */
    ajouter(fichiers: Iterable<File | null | undefined>, { forceKind = null }: { forceKind?: Piece['forceKind'] } = {}): number {
      const added: Entry[] = [];
      for (const fichier of fichiers) {
        if (!fichier) continue;
        if (fichier.size > MAX_FILE_SIZE) options.notifier?.('tropVolumineux');
        else added.push(entryOf(fichier, forceKind));
      }
      add(added);
      return added.length;
    },
    /** Puts pieces back that were taken out; what was prepared in the present quality stays so. */
    remettre(pieces: readonly Piece[]): void {
      add(
        pieces.map(({ original, forceKind, precompressee, hd: was }) =>
          entryOf(original, forceKind, was === hd ? precompressee : null),
        ),
      );
    },
    prendre,
    vider,
    envoyerTout(): void {
      const pieces = prendre();
      if (pieces.length) queueMicrotask(() => void options.envoyer(pieces));
    },
    taille: () => entries.length,
  };
}

function title(entries: readonly Entry[]): HTMLElement {
  const prepared = entries.flatMap(({ compressee }) => compressee ?? []);
  const sum = (field: 'original' | 'taille') => fmtBytes(prepared.reduce((total, image) => total + image[field], 0));
  const gain = { avant: sum('original'), apres: sum('taille') };
  const text = t(prepared.length ? 'joindre.brouillonGain' : 'joindre.brouillon', { n: entries.length, ...gain });
  return el('p', { className: 'tray__title', role: 'status', text });
}
