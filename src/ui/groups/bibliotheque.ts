/*
 * Shows a group's documents in a dialog with a search, filters and actions on each row. The dialog
 * holds just the chosen filter and the search field; the entries are read from the app at each
 * painting. Typing, choosing a filter and the app's "library" event all ask for the same refresh,
 * which lets no two paintings overlap. Opening a document takes the copy on the device if there is
 * one, and otherwise downloads it through the helper that the download action uses.
 */
import { estPdf } from '../../core/documents/apercu-pdf.ts';
import { quotaLocal, rechercher } from '../../core/groups/library-search.ts';
import type { LibraryEntry } from '../../core/groups/types.ts';
import { fileNameOf } from '../../core/media/file-name.ts';
import { nomDe } from '../../core/store/people/contacts.ts';
import type { App } from '../../core/store/store.ts';
import { type ChatId, LIB_TYPES, type UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { brancherMiniaturePdf, ouvrirApercuDocument, prechargerApercuDocument } from '../documents/apercu.ts';
import {
  $,
  button,
  confirmDialog,
  el,
  fade,
  fmtBytes,
  icon,
  type ModalHandle,
  openModal,
  pressOne,
  redraw,
  toast,
} from '../kit/dom.ts';
import { pageEmpty } from '../shell/list-empty.ts';
import type { Ui } from '../shell/ui.ts';
import { libelleType, openAddResourceModal } from './add-document.ts';

/**
 * This and OFFLINE are filters but no document types, so paint handles them apart from LIB_TYPES.
 */
const ALL = 'tout';
const OFFLINE = 'hors-ligne';
const PROGRESS_SHOWN = 1200;
/** Longer than any download: what tells how far one has come stays until its end. */
const WHOLE_WAY = 86_400_000;

export const nomAuteur = (app: App, id?: UserId | null): string => (id ? nomDe(app, id) : '');

/** Opens the documents of a group; null when the conversation is none. */
export function openLibraryModal(ui: Ui, chatId: ChatId): ModalHandle | null {
  const { app } = ui;
  if (!app.chats.get(chatId)?.groupId) {
    toast(t('library.notGroup'), 'error');
    return null;
  }
  let filter = ALL;

  const search = el('input', {
    type: 'search',
    className: 'search-bar__input',
    placeholder: t('library.search'),
    'aria-label': t('library.search'),
    on: { input: () => refresh() },
  });
  const keys = [ALL, OFFLINE, ...LIB_TYPES];
  const label = (key: string) =>
    key === ALL ? t('library.filter.all') : key === OFFLINE ? t('library.filter.offline') : libelleType(key);
  const chips = keys.map(key => {
    const choose = () => {
      filter = key;
      showFilter();
      return refresh();
    };
    return el('button', { type: 'button', text: label(key), on: { click: choose } });
  });
  // Chips were made from keys in the same order, so the position of a chip leads to its key.
  const showFilter = () => pressOne(chips, (_, at) => keys[at] === filter);
  const summary = el('p', { className: 'soft' });
  const list = el('div', { className: 'library__list' });

  const paint = async () => {
    const manifest = app.bibliothequeDe(chatId);
    const { entrees, octets, quota } = quotaLocal(manifest);
    // These figures describe the whole library; neither the search nor the filter changes them.
    summary.textContent = t('library.summary', { n: entrees, taille: fmtBytes(octets), quota: fmtBytes(quota) });
    const type = filter === ALL || filter === OFFLINE ? '' : filter;
    const found = rechercher(manifest, { texte: search.value, type });
    // Promise.all keeps the order, so here[at] tells about found[at]. During this wait the search,
    // the filter or the library can change, which is why paint is run through oneAtATime.
    const here = await Promise.all(found.map(({ id, sha256 }) => app.estRessourceTelechargee(id, sha256)));
    const rows = found.flatMap((entry, at) =>
      filter === OFFLINE && !here[at] ? [] : [rendreEntree(app, chatId, entry, here[at]!)],
    );
    // The count before any search tells a library with nothing in it from a search without a
    // match.
    redraw(list, rows.length ? rows : emptyLibrary(entrees > 0));
  };
  const refresh = oneAtATime(paint);

  const onLibrary = () => void refresh();
  // onClose takes this same function off again; otherwise the app would hold on to a closed dialog
  // and go on painting its list.
  app.addEventListener('library', onLibrary);
  showFilter();
  void refresh();
  return openModal({
    title: t('library.title'),
    wide: true,
    className: 'modal--library',
    body: el(
      'div',
      { className: 'library' },
      el('label', { className: 'search-bar' }, icon('search'), search),
      el('div', { className: 'segment' }, chips),
      summary,
      list,
    ),
    actions: [
      { label: t('modal.close'), className: 'btn--ghost' },
      {
        label: t('library.add'),
        className: 'btn--primary',
        keepOpen: true,
        onClick: () => void openAddResourceModal(ui, chatId, { onAjoute: onLibrary }),
      },
    ],
    onClose: () => app.removeEventListener('library', onLibrary),
  });
}

/** Runs `paint`, and once more when it was asked for meanwhile. */
function oneAtATime(paint: () => Promise<void>): () => Promise<void> {
  let running = false;
  let again = false;
  return async () => {
    // Set before the check below, so that a call made during a painting leaves its mark and
    // returns at once. Three such calls lead to one further painting, not three.
    again = true;
    if (running) return;
    running = true;
    while (again) {
      // Cleared before painting: done afterwards, it would wipe out a request that came in
      // meanwhile.
      again = false;
      // Caught inside the loop, since an error leaving it would keep `running` true and no later
      // call would paint.
      await paint().catch(error => console.warn('[kelva] bibliothèque illisible', error)); // the list stays as it was
    }
    running = false;
  };
}

const emptyLibrary = (isSearch: boolean) =>
  pageEmpty({
    iconName: 'book',
    title: t(isSearch ? 'library.searchEmpty' : 'library.emptyTitle'),
    text: isSearch ? '' : t('library.emptyText'),
  });

/**
 * Builds one row. Whether the file is here decides on the first-page picture, the offline chip and
 * the download button.
 */
function rendreEntree(app: App, chatId: ChatId, entry: LibraryEntry, isHere: boolean): HTMLElement {
  const { id, subject, type, size, author, hearsay } = entry;
  const self = app.me!.id;
  // This decides just whether the button is shown; the app can still refuse the removal, which
  // retirerDocument then explains.
  const mayRemove = author === self || app.chats.get(chatId)?.admins?.includes(self);
  // An entry known by hearsay shows no author, as he has not said himself that it is his. Blank
  // details are dropped so that no separator stands beside nothing.
  const details = [subject, libelleType(type), fmtBytes(size), nomAuteur(app, hearsay ? null : author)].filter(Boolean);
  const action = (pictogram: string, key: string, run: (app: App, chatId: ChatId, entry: LibraryEntry) => unknown, cls = '') => {
    // The row may have come to show a newer entry of the same id
    const onClick = () => run(app, chatId, app.bibliothequeDe(chatId).entries.find(known => known.id === id) ?? entry);
    const control = button(pictogram, t(key), onClick, `icon-btn ${cls}`);
    control.ariaLabel = t(key);
    control.dataset.key = key;
    return control;
  };
  return el(
    'div',
    { className: 'library__row', dataset: { key: id } },
    vignetteEntree(app, entry, isHere),
    el(
      'div',
      { className: 'library__text' },
      el('strong', { dir: 'auto', text: fileNameOf(entry.name) }),
      el(
        'small',
        {},
        details.flatMap((text, at) => [at > 0 && ' · ', el('bdi', { text })]),
      ),
      isHere && el('span', { className: 'chip is-success', text: t('library.offline') }),
    ),
    el(
      'div',
      { className: 'library__actions' },
      action('file', 'library.open', ouvrirDocument),
      !isHere && action('download', 'library.download', telechargerDocument),
      mayRemove && action('trash', 'library.remove', retirerDocument, 'is-danger'),
    ),
  );
}

/** A file, or the first page of a PDF that is on the device. */
function vignetteEntree(app: App, { id, mime, name, sha256 }: LibraryEntry, isHere: boolean): HTMLElement {
  const isShown = isHere && estPdf(mime, name);
  const picture = el('span', { className: 'library__picture', title: isShown && t('apercu.vignette') }, icon('file'));
  // Handed on as a function, so no file is read for a picture that did not end up in the page.
  const obtenirBlob = () => app.fichierRessource(id, sha256);
  // Once it stands in the list: a drawing of which the list took nothing needs no page
  if (isShown) queueMicrotask(() => picture.isConnected && brancherMiniaturePdf(picture, { id: `lib:${id}`, obtenirBlob }));
  return picture;
}

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const ENDINGS: Record<string, string> = {
  'application/pdf': '.pdf',
  'application/zip': '.zip',
  'application/x-zip-compressed': '.zip',
  'application/msword': '.doc',
  'application/vnd.ms-powerpoint': '.ppt',
  'application/vnd.ms-excel': '.xls',
  [`${OFFICE}.wordprocessingml.document`]: '.docx',
  [`${OFFICE}.presentationml.presentation`]: '.pptx',
  [`${OFFICE}.spreadsheetml.sheet`]: '.xlsx',
  'application/vnd.oasis.opendocument.text': '.odt',
  'application/vnd.oasis.opendocument.presentation': '.odp',
  'application/epub+zip': '.epub',
  'text/csv': '.csv',
  'text/plain': '.txt',
};

/** A document's title has lost the ending by which the system knows what opens it. */
function savedName({ name, mime }: LibraryEntry): string {
  const title = fileNameOf(name);
  // The media type comes with the entry, so just the table's own keys count; a plain lookup of
  // "constructor" would find an inherited function.
  const ending = Object.hasOwn(ENDINGS, mime) ? ENDINGS[mime]! : '';
  // Case is ignored when comparing: for a PDF, "Sujet.PDF" stays as it is, while "partiel.2025"
  // becomes "partiel.2025.pdf".
  return title.toLowerCase().endsWith(ending) ? title : title + ending;
}

/** Downloads a document; null when it cannot be had now. */
async function fetchFile(app: App, chatId: ChatId, { id }: LibraryEntry): Promise<Blob | null> {
  const textAt = (ratio: number) => t('library.downloading', { p: Math.round(ratio * 100) });
  toast(textAt(0), 'info', WHOLE_WAY);
  // The toast just shown is the last in its container, so this has to follow at once, before
  // another one can be added.
  const said = $('#toasts')!.lastElementChild as HTMLElement;
  const onProgress = (ratio: number) => {
    said.textContent = textAt(ratio);
  };
  try {
    // However the download ends, its toast stays PROGRESS_SHOWN milliseconds longer and then
    // fades; without this it would stand for the whole day that WHOLE_WAY lasts.
    return await app.telechargerRessource(chatId, id, { onProgress }).finally(() => setTimeout(fade, PROGRESS_SHOWN, said));
  } catch (error) {
    console.warn('[kelva] document non téléchargé', (error as Error).message);
    toast(t('chat.fileMissing'), 'error');
    // The failure has been told here, so callers just stop on null and show no second toast.
    return null;
  }
}

async function ouvrirDocument(app: App, chatId: ChatId, entry: LibraryEntry): Promise<void> {
  try {
    // A failed download gives null and ends quietly; the catch below is for a local copy that
    // cannot be read or a preview that cannot be opened.
    const file = (await app.fichierRessource(entry.id, entry.sha256)) ?? (await fetchFile(app, chatId, entry));
    if (file) await ouvrirApercuDocument(null, { blob: file, nom: savedName(entry), mime: entry.mime, attId: entry.id });
  } catch (error) {
    console.warn('[kelva] ouverture de document impossible', (error as Error).message);
    toast(t('library.openFailed'), 'error');
  }
}

async function telechargerDocument(app: App, chatId: ChatId, entry: LibraryEntry): Promise<void> {
  // The file itself is not used here: anything but null means that the download went well.
  if (!(await fetchFile(app, chatId, entry))) return;
  // Not awaited, so the success toast does not wait for the preview to load.
  if (estPdf(entry.mime, entry.name)) void prechargerApercuDocument();
  toast(t('library.downloaded'), 'success');
}

async function retirerDocument(app: App, chatId: ChatId, { id, name }: LibraryEntry): Promise<void> {
  const title = t('library.remove');
  const message = t('library.removeConfirm', { nom: fileNameOf(name) });
  if (!(await confirmDialog({ title, message, confirmLabel: title, danger: true }))) return;
  try {
    // The row is not taken out here: the open dialog paints its list again on the app's "library"
    // event.
    await app.retirerRessource(chatId, id);
    toast(t('library.removed'), 'success');
  } catch (error) {
    // Recognised by the error's message, not by a code as in the announcement form.
    const isDenied = (error as Error).message === 'droit_insuffisant';
    toast(t(isDenied ? 'library.manageDenied' : 'library.removeFailed'), 'error');
  }
}
