/**
 * The one door to the Android shell. Its web view puts a bridge on the page's global object before any script runs; a browser
 * has none, and every operation then gives its neutral value, so that callers keep one code path for both. So does a shell too old
 * to know the operation. A refusal is told in the console.
 */
import { b64ToBytes, bytesToB64 } from '../transport/protocol.ts';

type MediaCategory = 'image' | 'video' | 'audio';

/** What the phone holds of one category, newest first. */
export interface RecentMedia {
  /** Whether the person lets the application see it. */
  autorisee: boolean;
  /** `taille` in bytes, `duree` in milliseconds, `apercu` a JPEG in base64. */
  medias: { id: string; nom: string; mime: string; taille: number; duree: number; apercu: string }[];
}

interface KelvoNative {
  notifierMention?(mention: { nom: string; texte: string; chatId: string }): Promise<{ ok?: boolean }>;
  mediasRecents?(request: { categorie: string }): Promise<RecentMedia>;
  lireMediaRecent?(request: { id: string; categorie: string }): Promise<{ contenu?: string; nom?: string; mime?: string }>;
  enregistrerMedia?(media: { base64: string; nom: string; mime: string }): Promise<{ ok?: boolean }>;
  ouvrirFichierDebut?(file: { nom: string; mime: string; taille: number }): Promise<{ token?: string }>;
  ouvrirFichierBloc?(slice: { token: string; index: number; donnees: string }): Promise<{ ok?: boolean }>;
  ouvrirFichierFin?(file: { token: string }): Promise<unknown>;
  ouvrirFichierAnnuler?(file: { token: string }): Promise<unknown>;
}

const plugin =
  (globalThis as { kelvoPont?: { plugins?: { KelvoNative?: KelvoNative } } }).kelvoPont?.plugins?.KelvoNative ?? null;

const UNTYPED = 'application/octet-stream';
/** The bridge carries texts only: more than this at once would stall it. */
const MEDIA_MAX = 96 * 1024 ** 2;
const MORCEAU_OUVERTURE = 1024 ** 2;

/** Whether the application runs in the Android shell. */
export const nativeDisponible = (): boolean => plugin !== null;

const warn = (trouble: string, error: unknown) => console.warn(`[kelvo] ${trouble}`, (error as Error)?.message);

/** Shows a notification for a mention, its text already opened; nothing goes to the network. */
export async function notifierMention({ nom = '', texte = '', chatId = '' } = {}): Promise<boolean> {
  if (!plugin?.notifierMention) return false;
  try {
    return !!(await plugin.notifierMention({ nom, texte, chatId })).ok;
  } catch (error) {
    warn('notification de mention impossible', error);
    return false;
  }
}

/** The phone's latest photos, videos or sounds; null without a shell. A refusal of the shell is the caller's to show. */
export async function mediasRecents(categorie: MediaCategory = 'image'): Promise<RecentMedia | null> {
  if (!plugin?.mediasRecents) return null;
  try {
    return await plugin.mediasRecents({ categorie });
  } catch (error) {
    warn('médias récents indisponibles', error);
    throw error;
  }
}

/** One of them as a file. It goes nowhere by this. */
export async function mediaRecente(id: string, categorie: MediaCategory = 'image'): Promise<File> {
  if (!plugin?.lireMediaRecent) throw new Error('lecture_media_indisponible');
  try {
    const { contenu, nom, mime } = await plugin.lireMediaRecent({ id, categorie });
    if (!contenu || !nom) throw new Error('media_absent');
    return new File([b64ToBytes(contenu)], nom, { type: mime || UNTYPED });
  } catch (error) {
    warn('lecture du média impossible', error);
    throw error;
  }
}

/** Saves to the phone's gallery or its downloads. False: the caller falls back to an ordinary download. */
export async function enregistrerDansGalerie(blob: Blob | null | undefined, nom = '', mime = ''): Promise<boolean> {
  if (!plugin?.enregistrerMedia || !blob?.size || blob.size > MEDIA_MAX) return false;
  try {
    const base64 = bytesToB64(await blob.arrayBuffer());
    const { ok } = await plugin.enregistrerMedia({ base64, nom: nom || 'kelvo-media', mime: mime || blob.type || UNTYPED });
    return !!ok;
  } catch (error) {
    warn('enregistrement natif impossible', error);
    return false;
  }
}

/**
 * Hands a document to an application of the phone, a slice at a time, and says whether it got there. Null without a shell that
 * takes documents.
 */
export async function openInShell(blob: Blob, nom: string, mime: string): Promise<boolean | null> {
  if (!plugin?.ouvrirFichierDebut) return null;
  let token: string | undefined;
  try {
    ({ token } = await plugin.ouvrirFichierDebut({ nom, mime, taille: blob.size }));
    if (!token) return false;
    for (let index = 0, at = 0; index === 0 || at < blob.size; index++, at += MORCEAU_OUVERTURE) {
      const donnees = bytesToB64(await blob.slice(at, at + MORCEAU_OUVERTURE).arrayBuffer());
      if (!(await plugin.ouvrirFichierBloc!({ token, index, donnees })).ok) throw new Error('morceau refusé');
    }
    await plugin.ouvrirFichierFin!({ token });
    return true;
  } catch (error) {
    warn('ouverture du document impossible', error);
    // The shell clears what is left by itself
    if (token) await plugin.ouvrirFichierAnnuler?.({ token }).catch(() => {});
    return false;
  }
}
