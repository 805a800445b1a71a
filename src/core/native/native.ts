/**
 * The one door to the Android shell. Its web view puts a bridge on the page's global object before any script runs; a browser
 * has none, and every operation then gives its neutral value, so that callers keep one code path for both. So does a shell too old
 * to know the operation. A refusal is told in the console.
 */
import { b64ToBytes, bytesToB64 } from '../transport/protocol.ts';
import type { KelvoBridge, KelvoNative, RecentMedia, Subscription } from './plugin.ts';

export type { RecentMedia } from './plugin.ts';

type MediaCategory = 'image' | 'video' | 'audio';

const bridge = (globalThis as { kelvoPont?: KelvoBridge }).kelvoPont;
export const plugin = bridge?.plugins?.KelvoNative ?? null;

const UNTYPED = 'application/octet-stream';
/** The bridge carries texts only: more than this at once would stall it. */
const MEDIA_MAX = 96 * 1024 ** 2;
const MORCEAU_OUVERTURE = 1024 ** 2;

/** Whether the application runs in the Android shell. */
export const nativeDisponible = (): boolean => plugin !== null;

export const warn = (trouble: string, error: unknown) => console.warn(trouble, (error as Error)?.message);

/** Every shell knows these: one that does not is told like any other trouble. */
const COMMON =
  /^(ping|sortirEnArrierePlan|(start|stop)CallService|(play|stop)Ringtone|updateCallNotification|enterPip|setCallActive|setPipAspectRatio)$/;

type Call<O extends keyof KelvoNative> = NonNullable<KelvoNative[O]>;

/** Asks the shell; `neutral` without it, without the operation, and when it refuses. `trouble` is the console's line for that, if any. */
export async function ask<O extends keyof KelvoNative, Result>(
  operation: O,
  request: Parameters<Call<O>>[0],
  read: (answer: Awaited<ReturnType<Call<O>>>) => Result,
  neutral: Result,
  trouble = '',
): Promise<Result> {
  if (!plugin || !(plugin[operation] || COMMON.test(operation))) return neutral;
  try {
    return read(await (plugin as any)[operation](request));
  } catch (error) {
    if (trouble) warn(trouble, error);
    return neutral;
  }
}

/** For answers that go to the caller as they come. */
export const asIs = <Answer>(answer: Answer): Answer => answer;
/** For what only has to be done. */
export const done = (): void => {};

// ---- Events: those of the plugin are heard at the bridge, those of the window carry their fields on themselves

export async function abonnerAuPlugin(nom: string, action: (detail: any) => void, trouble: string): Promise<Subscription | null> {
  if (!plugin || !bridge?.addListener) return null;
  try {
    return await bridge.addListener('KelvoNative', nom, action);
  } catch (error) {
    warn(trouble, error);
    return null;
  }
}

export function surEvenementFenetre(nom: string, action: (event: any) => void): Subscription {
  addEventListener(nom, action);
  return { remove: () => removeEventListener(nom, action) };
}

// ---- Start and notifications

/** What the shell says of itself. */
export const capacites = () => ask('ping', undefined, asIs, null, '[kelvo] capacités natives illisibles');

const NOTHING_ASKED = { appel: '', discussion: '', reponseAppel: '', repondre: false };

/** What a notification that was tapped asked for. The shell forgets it by this. */
export const ouvertureDemandee = () =>
  ask(
    'consumeOuverture',
    undefined,
    ({ appel, discussion, reponseAppel, repondre }) => ({
      appel: appel || '',
      discussion: discussion || '',
      reponseAppel: reponseAppel || '',
      repondre: !!repondre,
    }),
    NOTHING_ASKED,
    '[kelvo] ouverture demandée illisible',
  );

/** A notification is used while the page runs. */
export const surOuvertureNotification = (action: (detail: { repondre?: boolean; appel?: string }) => void) =>
  abonnerAuPlugin('ouverture', action, '[kelvo] écoute de l’ouverture de notification indisponible');

/** The application link that started the shell, which forgets it by this. */
export const consumeLienInvitation = () =>
  ask(
    'consumeLienInvitation',
    undefined,
    ({ lien }) => (typeof lien === 'string' && lien.trim()) || null,
    null,
    '[kelvo] lien d’invitation natif illisible',
  );

/** Takes over the back key. */
export async function surRetour(action: () => void): Promise<Subscription | null> {
  if (!plugin) return null;
  // Listening first: the shell can't see whether anybody hears it, and the key would do nothing
  const subscription = surEvenementFenetre('kelva:retour', () => action());
  try {
    await plugin.activerRetour!();
    return subscription;
  } catch (error) {
    warn('[kelvo] bouton retour indisponible', error);
    return null;
  }
}

/** Leaves the screen; page and server link stay. */
export const sortirEnArrierePlan = () =>
  ask('sortirEnArrierePlan', undefined, done, undefined, '[kelvo] mise en arrière-plan impossible');

/** Whether the person lets the application notify; Android may ask. */
export function demanderNotifications(): Promise<boolean> {
  const trouble = '[kelvo] permission de notifier indisponible';
  if (plugin?.demanderNotifications) {
    return ask('demanderNotifications', undefined, ({ accordee }) => !!accordee, false, trouble);
  }
  const request = { permissions: ['notifications'] };
  return ask('requestPermissions', request, ({ notifications }) => notifications === 'granted', false, trouble);
}

/** The device's address for pushes; empty where there is none. */
export const jetonPush = () =>
  ask('getPushToken', undefined, ({ jeton }) => jeton || '', '', '[kelvo] jeton de notification indisponible');

/** Has the phone remind at `quand`, also when the application is closed. The same `id` replaces; nothing goes to the network. */
export const planifierRappel = (rappel: { id: string; titre: string; corps?: string; chatId?: string; quand: number }) =>
  ask('planifierRappel', { corps: '', chatId: '', ...rappel }, ({ ok }) => !!ok, false, '[kelvo] rappel non programmé');

/** Withdraws a reminder that has not rung yet. */
export const annulerRappel = (id: string): Promise<boolean> =>
  id ? ask('annulerRappel', { id }, ({ ok }) => !!ok, false, '[kelvo] rappel non annulé') : Promise.resolve(false);

/** Shows a notification for a mention, its text already opened; nothing goes to the network. */
export const notifierMention = ({ nom = '', texte = '', chatId = '' } = {}) =>
  ask('notifierMention', { nom, texte, chatId }, ({ ok }) => !!ok, false, '[kelvo] notification de mention impossible');

type CallScreen = 'banniere' | 'plein-ecran';
const screenOf = (mode: unknown): CallScreen => (mode === 'plein-ecran' ? mode : 'banniere');

/** How an incoming call shows itself. The shell keeps it, for calls that come while no page is open; answers what it kept. */
export const reglerEcranAppel = (mode: string) =>
  ask(
    'setCallScreenMode',
    { mode: screenOf(mode) },
    (answer): CallScreen | null => screenOf(answer.mode),
    null,
    '[kelvo] mode d’écran d’appel non transmis',
  );

// ---- Media and files

/** The phone's latest photos, videos or sounds; null without a shell. A refusal of the shell is the caller's to show. */
export async function mediasRecents(categorie: MediaCategory = 'image'): Promise<RecentMedia | null> {
  if (!plugin?.mediasRecents) return null;
  try {
    return await plugin.mediasRecents({ categorie });
  } catch (error) {
    warn('[kelvo] médias récents indisponibles', error);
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
    warn('[kelvo] lecture du média impossible', error);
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
    warn('[kelvo] enregistrement natif impossible', error);
    return false;
  }
}

/** Where the phone is; null when it can't or may not say. */
export const position = () =>
  ask(
    'position',
    undefined,
    ({ lat, lon, precision }) =>
      Number.isFinite(lat) && Number.isFinite(lon)
        ? { lat: lat as number, lon: lon as number, precision: Number.isFinite(precision) ? (precision as number) : null }
        : null,
    null,
    '[kelvo] position indisponible',
  );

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
    warn('[kelvo] ouverture du document impossible', error);
    // The shell clears what is left by itself
    if (token) await plugin.ouvrirFichierAnnuler?.({ token }).catch(() => {});
    return false;
  }
}
