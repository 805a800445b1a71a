import { enregistrerDansGalerie, nativeDisponible } from '../../core/native/native.ts';
import { t } from '../../i18n/index.ts';
import { downloadBlob, type ModalAction, toast } from '../kit/dom.ts';
import { ouvrirPieceJointe } from '../native/open-attachment.ts';

/** The ways out of a preview window, which work from the start: a copy, another application, the end. */
export const documentActions = (blob: Blob, names: { copy: string; open: string }, mime: string): ModalAction[] => [
  { label: t('apercu.telecharger'), keepOpen: true, onClick: () => saveCopy(blob, names.copy, mime) },
  { label: t('apercu.externe'), keepOpen: true, onClick: () => openElsewhere(blob, names.open, mime) },
  { label: t('modal.close'), className: 'btn--ghost' },
];

/** Hands the document to another application, and says when none took it. */
export async function openElsewhere(blob: Blob, nom: string, mime: string): Promise<void> {
  try {
    if (!(await ouvrirPieceJointe(blob, { nom, mime }))) toast(t('apercu.erreur'), 'warning');
  } catch (error) {
    console.warn('[kelvo] document non ouvert', error);
    toast(t('apercu.erreur'), 'error');
  }
}

async function saveCopy(blob: Blob, nom: string, mime: string): Promise<void> {
  if (!(await enregistrerDansGalerie(blob, nom, mime))) {
    if (nativeDisponible()) {
      toast(t('apercu.copieEchec'), 'error');
      return;
    }
    downloadBlob(blob, nom);
  }
  toast(t('apercu.copieEnregistree'), 'success');
}
