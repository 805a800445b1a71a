/**
 * What the client expects of an Android shell: the contract for whoever builds one. The shell puts `kelvoPont` on the page's global
 * object before any script runs. Every operation takes one object or nothing and resolves with an object; bytes travel as base64. An
 * older shell may lack an operation.
 *
 * Events of the plugin are heard at the bridge, with their detail as argument:
 * `ouverture` {repondre, appel}: a notification was used while the page runs; `raccrocher`, `decrocher`: buttons of the running call's
 * notification; `refuser` {appel}: an incoming call was declined; `imageEcran` {donnees, largeur, hauteur}: a picture of the shared screen.
 *
 * Events of the window carry their fields on the event itself: `kelva:retour` (the back key, once `activerRetour` was called) and
 * `kelvo:capsule` {actif} (picture in picture). A link of the application that is opened while the page runs goes to
 * `kelvo.traiterLienEntrant(fragment)`; when that answers true the shell forgets its copy.
 */
export interface KelvoBridge {
  plugins?: { KelvoNative?: KelvoNative };
  addListener?(plugin: 'KelvoNative', event: string, action: (detail: any) => void): Subscription | Promise<Subscription>;
}

export interface Subscription {
  remove(): unknown;
}

type Operation<Request, Answer = unknown> = (request: Request) => Promise<Answer>;
type Plain<Answer = unknown> = () => Promise<Answer>;

/** What the phone holds of one category, newest first. */
export interface RecentMedia {
  /** Whether the person lets the application see it. */
  autorisee: boolean;
  /** `taille` in bytes, `duree` in milliseconds, `apercu` a JPEG in base64. */
  medias: { id: string; nom: string; mime: string; taille: number; duree: number; apercu: string }[];
}

/** The standby service as the shell measures it. Times in milliseconds; instants since the epoch. */
export interface StandbyState {
  actif?: boolean;
  /** False once the person has stopped it; the shell keeps that in mind. */
  voulue?: boolean;
  serveur?: string;
  jetonPresent?: boolean;
  dernierContact?: number;
  ageMs?: number;
  connexions?: number;
  /** Calls and messages that came this way. */
  evenements?: number;
  dernierAppel?: string;
  /** Duration of the last request that brought something, less `heldMs` of its answer. */
  latenceMs?: number;
  dernierEvenement?: number;
  erreur?: string;
  erreurInstant?: number;
}

/**
 * What the server answers to the standby service's `GET /api/veille?appareil=<device id>`. It holds the request until there is something
 * to say, 50 s at most; then the shell asks again at once.
 */
export interface StandbyAnswer {
  type: 'call' | 'message' | 'none';
  callId?: string;
  video?: boolean;
  /** How long the server has held the request. */
  heldMs: number;
}

/** The package as it is installed. */
export interface InstalledApk {
  paquet?: string;
  versionNom?: string;
  versionCode?: number;
  /** Whether Android lets this application install packages. */
  installationAutorisee?: boolean;
}

interface CallNotice {
  titre: string;
  texte: string;
  etat: string;
  /** When the conversation began, since the epoch; 0 before it. */
  depuis: number;
}

interface Shape {
  largeur: number;
  hauteur: number;
}

export interface KelvoNative {
  // Files
  enregistrerMedia?: Operation<{ base64: string; nom: string; mime: string }, { ok?: boolean }>;
  mediasRecents?: Operation<{ categorie: string }, RecentMedia>;
  lireMediaRecent?: Operation<{ id: string; categorie: string }, { contenu?: string; nom?: string; mime?: string }>;
  /** A document goes over in slices and is opened by `ouvrirFichierFin`. */
  ouvrirFichierDebut?: Operation<{ nom: string; mime: string; taille: number }, { token?: string }>;
  ouvrirFichierBloc?: Operation<{ token: string; index: number; donnees: string }, { ok?: boolean }>;
  ouvrirFichierFin?: Operation<{ token: string }>;
  ouvrirFichierAnnuler?: Operation<{ token: string }>;
  position?: Plain<{ lat?: number; lon?: number; precision?: number }>;

  // Start
  ping?: Plain<{ serviceActif?: boolean }>;
  /** What a tapped notification asked for; forgotten once read. */
  consumeOuverture?: Plain<{ appel?: string; discussion?: string; repondre?: boolean; reponseAppel?: string }>;
  /** The application link that started the shell; forgotten once read. */
  consumeLienInvitation?: Plain<{ lien?: string }>;
  demanderNotifications?: Plain<{ accordee?: boolean }>;
  requestPermissions?: Operation<{ permissions: string[] }, { notifications?: string }>;
  getPushToken?: Plain<{ jeton?: string }>;
  activerRetour?: Plain;
  sortirEnArrierePlan?: Plain;
  /** The same `id` replaces. `quand` since the epoch. */
  planifierRappel?: Operation<{ id: string; titre: string; corps: string; chatId: string; quand: number }, { ok?: boolean }>;
  annulerRappel?: Operation<{ id: string }, { ok?: boolean }>;
  notifierMention?: Operation<{ nom: string; texte: string; chatId: string }, { ok?: boolean }>;

  // Calls
  getIncomingCallPreloadState?: Plain<Record<string, unknown>>;
  /** Undone by itself after `dureeMs`, 5 s to 2 min. */
  prepareAudioHardware?: Operation<{ dureeMs: number }, { prepare?: boolean }>;
  clearIncomingCallPreload?: Operation<{ callId: string }, { efface?: boolean }>;
  releaseAudioHardware?: Plain;
  setSpeakerphoneOn?: Operation<{ actif: boolean }, { actif?: boolean }>;
  startCallService?: Operation<CallNotice>;
  updateCallNotification?: Operation<CallNotice>;
  stopCallService?: Plain;
  playRingtone?: Plain;
  stopRingtone?: Plain;
  masquerNotificationAppel?: Plain;
  marquerAppelTraite?: Operation<{ callId: string }>;
  enterPip?: Operation<Shape>;
  setPipAspectRatio?: Operation<Shape>;
  setCallActive?: Operation<{ actif: boolean } & Shape>;
  setCallScreenMode?: Operation<{ mode: string }, { mode?: string }>;
  peutPleinEcran?: Plain<{ autorise?: boolean }>;
  ouvrirReglagesPleinEcran?: Plain;
  startScreenShare?: Operation<{ largeur: number; imagesParSeconde: number; qualite: number }>;
  stopScreenShare?: Plain;

  // Standby
  /** Holds a request at `url`/api/veille, also after the system has restarted the service. Called again, it takes over the token. */
  demarrerVeille?: Operation<{ url: string; token: string; appareil: string }, StandbyState>;
  arreterVeille?: Plain<StandbyState>;
  etatVeille?: Plain<StandbyState>;
  isBatteryOptimizationIgnored?: Plain<{ ignore?: boolean; versionAndroid?: number }>;
  requestDisableBatteryOptimization?: Plain;

  // Package
  /** "magasin" for a package of a store, which must not renew itself. */
  canalDistribution?: Plain<{ canal?: string }>;
  infosApk?: Plain<InstalledApk>;
  ouvrirReglagesInstallation?: Plain;
  /** Refuses with "installation_non_autorisee" while Android does not allow it. */
  installerApk?: Operation<{ url: string; taille: number }>;
  telechargerApk?: Operation<{ url: string; taille: number }, { octets?: number; dejaPresent?: boolean }>;
  etatApkEnCache?: Operation<{ taille: number }, { present?: boolean; octets?: number; complet?: boolean }>;
  installerApkEnCache?: Operation<{ taille: number }>;
}
