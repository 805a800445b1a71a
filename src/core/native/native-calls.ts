/** What the Android shell adds to calls: they go on, ring and take the screen where a web view can't. */
import { b64ToBytes } from '../transport/protocol.ts';
import { abonnerAuPlugin, ask, done, nativeDisponible, plugin, surEvenementFenetre, warn } from './native.ts';
import type { Subscription } from './plugin.ts';

/** The system's ringtone, in a loop, or its end. */
export const sonnerieNative = (activer: boolean) =>
  ask(activer ? 'playRingtone' : 'stopRingtone', undefined, () => true, false, '[kelvo] sonnerie native indisponible');

/** Ends the service that keeps a call alive; there may be none. */
export const arreterServiceAppel = () => ask('stopCallService', undefined, done, undefined);

/** Whether a call may take the whole screen; since Android 14 the person decides. */
export const peutPleinEcran = () => ask('peutPleinEcran', undefined, ({ autorise }) => autorise !== false, true);

/** Opens the system's setting for it. */
export const ouvrirReglagesPleinEcran = () =>
  ask('ouvrirReglagesPleinEcran', undefined, done, undefined, '[kelva] réglage du plein écran inaccessible');

// ---- A call that woke the application

/** What the shell knows of an incoming call whose push came before the page; null without a shell. */
export const etatPrechargementAppelEntrant = () =>
  ask('getIncomingCallPreloadState', undefined, readPreload, null, '[kelvo] état de préchargement d’appel illisible');

function readPreload(answer: unknown) {
  if (typeof answer !== 'object' || !answer) return null;
  const { callId, pushTimestamp, ageMs, enAttente, actif, refuse, reveil, audioPrepare } = answer as Record<string, unknown>;
  return {
    callId: typeof callId === 'string' ? callId : '',
    /** When the push came, since the epoch; 0 when unknown. */
    pushTimestamp: Number.isFinite(pushTimestamp) ? (pushTimestamp as number) : 0,
    /** −1 when unknown. */
    ageMs: Number.isFinite(ageMs) ? (ageMs as number) : -1,
    enAttente: !!enAttente,
    /** Only then is there a reason to open anything. */
    actif: !!actif,
    refuse: !!refuse,
    reveil: !!reveil,
    audioPrepare: !!audioPrepare,
  };
}

/** Has the phone ready for a call's sound; it goes back by itself after `dureeMs`. */
export const preparerMaterielAudio = (dureeMs = 60_000) =>
  ask('prepareAudioHardware', { dureeMs }, ({ prepare }) => !!prepare, false, '[kelvo] préchauffage audio indisponible');

/** Has the shell forget what it knows of a call, or a reload would open the microphone for it again. */
export const oublierPrechargementAppel = async (callId: string | null) =>
  !!callId &&
  ask('clearIncomingCallPreload', { callId }, ({ efface }) => !!efface, false, '[kelvo] préchargement d’appel non effacé');

/** Gives the phone's sound back to the system; does no harm when nothing was prepared. */
export const libererMaterielAudio = () =>
  ask('releaseAudioHardware', undefined, () => true, false, '[kelvo] libération audio native impossible');

// ---- The service that keeps a call alive, and its notification

/** `depuis` is when the conversation began, since the epoch: the system counts from there. */
export const demarrerServiceAppel = (titre: string, texte: string, etat: string, depuis = 0) =>
  ask('startCallService', { titre, texte, etat, depuis }, () => true, false, '[kelvo] service d’appel refusé');

export const majNotificationAppel = (etat: string, titre: string, texte: string, depuis = 0) =>
  ask('updateCallNotification', { etat, titre, texte, depuis }, done, undefined, '[kelvo] notification d’appel non mise à jour');

/** Takes away the shell's own notification of an incoming call, and its ringing with it. */
export const masquerNotificationAppel = () =>
  ask('masquerNotificationAppel', undefined, () => true, false, '[kelvo] notification d’appel non retirée');

/** The shell announces this call no more. */
export const marquerAppelTraite = async (callId: string | null) =>
  !!callId && ask('marquerAppelTraite', { callId }, () => true, false, '[kelvo] appel traité non mémorisé');

/** Whether the system's ringtone rings, rather than the page's. */
export const sonnerieNativeUtile = (kind: string): boolean => nativeDisponible() && kind === 'incoming';

/** Buttons of the call's notification. */
export const surRaccrochage = (action: () => void) =>
  abonnerAuPlugin('raccrocher', action, '[kelvo] écoute du raccrochage indisponible');
export const surDecrochage = (action: () => void) =>
  abonnerAuPlugin('decrocher', action, '[kelvo] écoute du décrochage indisponible');
/** The incoming call's own notification was declined; `appel` names the call. */
export const surRefus = (action: (detail: { appel?: string }) => void) =>
  abonnerAuPlugin('refuser', action, '[kelvo] écoute du refus de notification indisponible');

// ---- Sound and picture

/** Loudspeaker or earpiece; answers what the system applied, null where it can't be chosen. */
export const reglerHautParleur = (actif: boolean) =>
  ask(
    'setSpeakerphoneOn',
    { actif },
    (answer): boolean | null => !!answer.actif,
    null,
    '[kelvo] routage haut-parleur impossible',
  );

/** Folds the application into its floating capsule. */
export const entrerEnCapsule = (largeur = 3, hauteur = 4) =>
  ask('enterPip', { largeur, hauteur }, () => true, false, '[kelvo] capsule refusée');

/** The shell folds by itself when the person leaves during a call. */
export const signalerAppelActif = (actif: boolean, largeur = 3, hauteur = 4) =>
  ask('setCallActive', { actif, largeur, hauteur }, done, undefined, '[kelvo] état d’appel non transmis au natif');

export const ajusterFormatCapsule = (largeur: number, hauteur: number) =>
  ask('setPipAspectRatio', { largeur, hauteur }, done, undefined, '[kelvo] format de capsule non transmis');

/** The application has entered its capsule or left it; a small window is none. */
export const surCapsule = async (action: (actif: boolean) => void): Promise<Subscription | null> =>
  nativeDisponible() ? surEvenementFenetre('kelvo:capsule', ({ actif }) => action(!!actif)) : null;

/** A video track made of the phone's screen; null in a browser, or when it is refused. */
export async function creerPisteEcranNative({ largeur = 720, imagesParSeconde = 8, qualite = 55 } = {}): Promise<{
  piste: MediaStreamTrack;
  arreter(): Promise<void>;
} | null> {
  if (!plugin?.startScreenShare) return null;
  // biome-ignore lint/style/noRestrictedGlobals: a canvas off the page is the only source of such a track
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d', { alpha: false });
  const stream = canvas.captureStream(0);
  const [piste] = stream.getVideoTracks() as CanvasCaptureMediaStreamTrack[];
  if (!context || !piste) return null;
  let isRunning = true;

  const draw = async ({ donnees, largeur: width, hauteur: height }: { donnees: string; largeur: number; hauteur: number }) => {
    if (!isRunning) return;
    try {
      const image = await createImageBitmap(new Blob([b64ToBytes(donnees)], { type: 'image/jpeg' }));
      if (isRunning) {
        if (canvas.width !== width) canvas.width = width;
        if (canvas.height !== height) canvas.height = height;
        context.drawImage(image, 0, 0, width, height);
        piste.requestFrame();
      }
      image.close();
    } catch (error) {
      warn('[kelvo] image d’écran illisible', error);
    }
  };
  const subscription = await abonnerAuPlugin('imageEcran', draw, '[kelvo] partage d’écran natif refusé');
  try {
    await plugin.startScreenShare({ largeur, imagesParSeconde, qualite });
  } catch (error) {
    isRunning = false;
    subscription?.remove();
    warn('[kelvo] partage d’écran natif refusé', error);
    return null;
  }
  return {
    piste,
    async arreter() {
      if (!isRunning) return;
      isRunning = false;
      subscription?.remove();
      await ask('stopScreenShare', undefined, done, undefined);
      for (const track of stream.getTracks()) track.stop();
    },
  };
}
