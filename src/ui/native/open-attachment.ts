import { openInShell } from '../../core/native/native.ts';
import { downloadBlob } from '../kit/dom.ts';

/** Hands a file to an application that the person chooses; a browser saves it. False when nobody took it. */
export async function ouvrirPieceJointe(
  blob: Blob | null | undefined,
  { nom = 'document', mime = 'application/octet-stream' } = {},
): Promise<boolean> {
  if (!blob) return false;
  const taken = await openInShell(blob, nom, mime);
  if (taken !== null) return taken;
  downloadBlob(blob, nom);
  return true;
}
