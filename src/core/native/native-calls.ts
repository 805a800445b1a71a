/** What the Android shell adds to calls: they go on, ring and take the screen where a web view can't. */
import { ask, done } from './native.ts';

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
