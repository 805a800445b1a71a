/*
 * Shows the text of a document, or the list of files in an archive, in a window that opens before
 * the reading has begun. The extraction then runs in the background, and its result replaces the
 * loading line with text, a list or a failure notice. One abort signal links the two: closing the
 * window aborts the extraction and also keeps late results from being drawn. The failure notice
 * leads to opening the file elsewhere, under the same name and type as the window's own actions.
 */
import { type ArchivePreview, extraireApercuDocument, typeApercu } from '../../core/documents/apercu-docs.ts';
import { withoutUnseen } from '../../core/media/file-name.ts';
import { t } from '../../i18n/index.ts';
import { el, endOf, fmtBytes, icon, type ModalHandle, openModal } from '../kit/dom.ts';
import { documentActions, openElsewhere } from './foot.ts';
import { longText, selectsItself } from './long-text.ts';

export interface DocumentFile {
  /** Decrypted. */
  blob: Blob | null | undefined;
  nom?: string | null;
  mime?: string | null;
  attId?: string;
}

/** More of a name tells nobody more. */
const NAME_SHOWN = 500;
/**
 * For display: the title, the label and the names in an archive. Reading, copying and opening get
 * the whole name.
 */
const short = (name: string) => name.slice(0, endOf(name, NAME_SHOWN));

/** Whether a document can show its text or its files here. */
export const apercuDocumentDisponible = (mime?: string | null, nom?: string | null): boolean => typeApercu(mime, nom) !== 'aucun';

/** Opens the window at once, and fills it when the document has been read. Null when there is nothing to read. */
export function ouvrirApercuDocumentGenere(_ui: unknown, { blob, nom, mime, attId }: DocumentFile): ModalHandle | null {
  // Checks for what a blob can do, not for its class. An empty blob passes, as its size of 0 is
  // still a number.
  if (typeof blob?.size !== 'number' || typeof blob.slice !== 'function') return null;
  const name = nom || t('apercu.vignette');
  const type = mime || 'application/octet-stream';
  // Without a name, the window shows a translated title, while the file to be opened gets this
  // fixed one.
  const openName = nom || 'document';

  const loading = el('div', { className: 'apercu-document__attente', role: 'status' });
  loading.append(el('span', { className: 'spinner' }), t('apercu.chargement'));
  const closing = new AbortController();
  const { close, body, modal } = openModal({
    title: short(name),
    body: loading,
    wide: true,
    className: 'apercu-document apercu-document--genere',
    actions: documentActions(blob, { copy: name, open: openName }, type),
    onClose: () => closing.abort(),
  });
  modal.querySelector('h2')!.dir = 'auto';
  body.role = 'group';
  body.ariaLabel = short(name);
  if (attId) modal.dataset.attId = attId;

  const show = (...parts: (HTMLElement | false)[]) => {
    // A result may arrive after the window was closed; it is dropped here, for failures as well as
    // for content.
    if (closing.signal.aborted) return;
    // Optional parts come in as false and are left out, so callers can write a condition in place
    // of an element.
    body.replaceChildren(...parts.filter(part => !!part));
    // The arrows scroll what has come, unless the person is busy elsewhere
    if (document.activeElement === modal) body.querySelector<HTMLElement>('[tabindex]')?.focus({ preventScroll: true });
  };
  const fail = (message?: string) => show(failure(message, () => openElsewhere(blob, openName, type)));
  extraireApercuDocument(blob, { mime: type, nom: name, signal: closing.signal })
    .then(preview => {
      // A missing preview and a reported error end alike; the message is used if there is one,
      // else failure falls back to a general text.
      if (!preview || preview.type === 'erreur') fail(preview?.message);
      // A letter that was photographed would look like a blank page
      else if (preview.type === 'bureautique' && !preview.texte) fail();
      else if (preview.type === 'archive') show(...archive(preview));
      else show(text(preview.texte), preview.tronque && note('apercu.tronque'));
    })
    .catch(error => {
      // Also catches what goes wrong while the result is being drawn, so the loading line doesn't
      // stay for good.
      console.warn('[kelvo] aperçu impossible', error);
      fail();
    });
  return { close, body, modal };
}

function failure(message: string | undefined, onOpen: () => unknown): HTMLElement {
  return el(
    'div',
    { className: 'apercu-document__erreur empty', role: 'alert' },
    icon('file'),
    el('p', { text: message || t('apercu.erreur') }),
    el('button', { type: 'button', className: 'btn', text: t('apercu.externe'), on: { click: onOpen } }),
  );
}

const note = (key: string) => el('p', { className: 'apercu-document__note', text: t(key) });

/**
 * The tabIndex lets the area take the keyboard, and it is also how show finds the element to
 * focus.
 */
function text(texte: string): HTMLElement {
  const area = longText(texte);
  area.className = 'apercu-document__texte';
  area.tabIndex = 0;
  selectsItself(area);
  return area;
}

/**
 * The summary gives the total of the archive, which needn't equal the number of rows when the list
 * was cut. Names lose their unseen characters, since one that reverses the direction of writing
 * can make a program look like a picture.
 */
function archive({ fichiers, total, tronque }: ArchivePreview): (HTMLElement | false)[] {
  const rows = fichiers.map(({ nom, taille }) =>
    el('li', {}, el('span', { dir: 'auto', text: withoutUnseen(short(nom)) }), el('small', { text: fmtBytes(taille) })),
  );
  return [
    el('p', { className: 'apercu-document__resume', text: t('apercu.archiveResume', { n: total }) }),
    el('ul', { className: 'apercu-document__liste', tabIndex: 0 }, rows),
    tronque && note('apercu.archiveTronquee'),
  ];
}
