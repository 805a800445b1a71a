import { estPdf } from '../../core/documents/apercu-pdf.ts';
import { t } from '../../i18n/index.ts';
import type { ModalHandle } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openElsewhere } from './foot.ts';

export { brancherMiniaturePdf, prechargerApercuDocument } from './thumbnails.ts';

interface DocumentRecu {
  blob: Blob;
  nom?: string;
  mime?: string;
  attId?: string;
}

/** The document opened last: the second press of a double click comes before its window, which is not kept beyond its end. */
let dernier: { cle: string; ouverture: Promise<WeakRef<HTMLElement> | null> } | null = null;
const fenetres = new WeakMap<HTMLElement, ModalHandle>();

/** Shows a document in the window made for it. What none can show goes to the system, and gives no window. */
export async function ouvrirApercuDocument(ui: Ui | null, recu: DocumentRecu): Promise<ModalHandle | null> {
  const cle = recu.attId || `${recu.nom} ${recu.blob.size}`;
  const ouvert = dernier?.cle === cle ? (await dernier.ouverture)?.deref() : null;
  if (ouvert?.isConnected && !ouvert.closest('[inert]')) return fenetres.get(ouvert)!; // a closed one still glides away
  const ouverture = ouvrir(ui, recu);
  dernier = { cle, ouverture: ouverture.then(keep, () => null) };
  return ouverture;
}

function keep(fenetre: ModalHandle | null): WeakRef<HTMLElement> | null {
  if (!fenetre) return null;
  fenetres.set(fenetre.modal, fenetre);
  return new WeakRef(fenetre.modal);
}

async function ouvrir(ui: Ui | null, recu: DocumentRecu): Promise<ModalHandle | null> {
  const { blob, nom = '', attId = '' } = recu;
  const titre = nom || t('apercu.vignette');
  const mime = recu.mime || 'application/octet-stream';
  if (!estPdf(mime, nom)) return ouvrirDocumentNonPdf(ui, { blob, nom: titre, mime, attId });
  const fenetre = await import('./pdf-window.ts').catch(() => null);
  if (fenetre) return fenetre.ouvrirFenetrePdf({ blob, nom, titre, mime });
  await openElsewhere(blob, titre, mime);
  return null;
}

/** A viewer that can't be had, or fails, leaves the document to the next. */
async function ouvrirDocumentNonPdf(ui: Ui | null, recu: Required<DocumentRecu>): Promise<ModalHandle | null> {
  const { blob, nom, mime } = recu;
  try {
    const [{ estEpub }, { ouvrirEpub }] = await Promise.all([import('../../core/documents/epub.ts'), import('./epub.ts')]);
    if (estEpub(mime, nom)) return await ouvrirEpub(ui, { blob, nom, mime });
  } catch (erreur) {
    console.warn('[kelvo] livre non ouvert', erreur);
  }
  try {
    const { apercuDocumentDisponible, ouvrirApercuDocumentGenere } = await import('./apercu-docs.ts');
    if (apercuDocumentDisponible(mime, nom)) return await ouvrirApercuDocumentGenere(ui, recu);
  } catch (erreur) {
    console.warn('[kelvo] aperçu non ouvert', erreur);
  }
  await openElsewhere(blob, nom, mime);
  return null;
}
