import { openInShell } from '../../core/native/native.ts';
import { downloadBlob } from '../kit/dom.ts';

/** What a browser shows without running a script: received files stand at this application's own origin. */
const HARMLESS =
  /^(application\/pdf|text\/plain|image\/(png|jpeg|gif|webp|avif|bmp)|audio\/(mpeg|mp4|ogg|wav|webm|aac|flac)|video\/(mp4|webm|ogg))$/;
/** By then the tab has read it. */
const TAB_LOADED = 60_000;

/** Hands a file to an application that the person chooses; a browser shows it in a tab, or saves it. False when nobody took it. */
export async function ouvrirPieceJointe(
  blob: Blob | null | undefined,
  { nom = 'document', mime = 'application/octet-stream' } = {},
): Promise<boolean> {
  if (!blob) return false;
  const taken = await openInShell(blob, nom, mime);
  if (taken !== null) return taken;
  const [type = ''] = (mime || blob.type).toLowerCase().split(';');
  if (!HARMLESS.test(type.trim()) || !openInTab(blob, type.trim())) downloadBlob(blob, nom);
  return true;
}

function openInTab(blob: Blob, type: string): boolean {
  const tab = window.open('', '_blank'); // asked for without an opener it would not say whether it is there
  if (!tab) return false;
  tab.opener = null;
  // Typed anew: whatever the bytes are, they are read as this and nothing else
  const url = URL.createObjectURL(new Blob([blob], { type: type === 'text/plain' ? 'text/plain;charset=utf-8' : type }));
  tab.location.replace(url);
  setTimeout(() => URL.revokeObjectURL(url), TAB_LOADED);
  return true;
}
