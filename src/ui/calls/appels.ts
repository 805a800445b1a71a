// What the page holds of calls before there is one.
import { logCall, logError } from '../../core/native/log.ts';
import type { App } from '../../core/store/store.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import type { CallManager } from './call.ts';
import type { CallState, LatencyMark, Timer } from './types.ts';

const DUREE_TOAST = 8000;
/** The signals behind one, and the mail with them, wait this long for it. */
const SIGNAL_AWAITED = 5000;
const AUCUN_PAIR: ReadonlyMap<string, unknown> = new Map();
const AUCUN_JOURNAL: readonly never[] = [];
/** What a page without a call answers. */
const DEFAUTS: Record<string, unknown> = {
  state: 'idle',
  active: false,
  callId: null,
  invitedBy: null,
  ringTimer: null,
  _preOffreAttendue: false,
  _accepting: false,
  _grilleComplete: false,
  peers: AUCUN_PAIR,
  _preOffres: AUCUN_PAIR,
  log: AUCUN_JOURNAL,
};

const bound = (owner: object, name: string | symbol): unknown => {
  const value = Reflect.get(owner, name);
  return typeof value === 'function' ? value.bind(owner) : value;
};

/** Its own members come first, then those of the call manager, or without one what an idle page answers. */
const forwarding: ProxyHandler<GestionnaireAppels> = {
  get(facade, name) {
    if (name in facade) return bound(facade, name);
    if (facade.impl) return bound(facade.impl, name);
    return name === '_latence' ? facade._reperes : DEFAUTS[name as string];
  },
  set: (facade, name, value) => Reflect.set(facade.impl ?? facade, name, value),
};

/**
 * All that the rest of the application holds of calls. It is there from the start and small; the call manager is loaded on the first
 * call or signal, and from then on answers for itself. Signals reach it one at a time, in their order, so that the end of a call never
 * overtakes its beginning.
 */
export class GestionnaireAppels {
  declare readonly state: CallState;
  /** Whether there is a call. */
  declare readonly active: boolean;
  declare readonly callId: string | null;
  readonly ui: Ui;
  readonly app: App;
  impl: CallManager | null = null;
  _chargement: Promise<CallManager> | null = null;
  /** The last signal in line. */
  _file: Promise<unknown> = Promise.resolve();
  /** When the steps of an answer happened, until the manager takes them over. */
  _reperes: Partial<Record<LatencyMark, number>> = {};
  _erreurSignalee = false;
  _prechauffageDemande = false;

  constructor(ui: Ui) {
    this.ui = ui;
    this.app = ui.app;
    this._installerCrochet();
    // biome-ignore lint/correctness/noConstructorReturn: whoever holds the facade holds the manager behind it
    return new Proxy(this, forwarding);
  }

  /** Whether the call manager is there. */
  get charge(): boolean {
    return this.impl !== null;
  }

  /** Whether the call screen hides the application. */
  get covers(): boolean {
    return !!this.impl?.active && !this.impl.reduit;
  }

  _installerCrochet(): void {
    this.app.onCallSignal = detail => this._signaler(detail);
  }

  /** The call manager, loaded if need be. */
  charger(): Promise<CallManager> {
    if (this.impl) return Promise.resolve(this.impl);
    this._chargement ??= this._charger().finally(() => {
      this._chargement = null;
    });
    return this._chargement;
  }

  async _charger(): Promise<CallManager> {
    try {
      const { CallManager } = await import('./call.ts');
      const manager = new CallManager(this.ui);
      this._installerCrochet(); // the manager has put its own there, which lets signals overtake each other
      for (const [step, at] of Object.entries(this._reperes)) manager.marquerLatence(step as LatencyMark, at);
      this._reperes = {};
      this.impl = manager;
      this._erreurSignalee = false;
      logCall('gestionnaire d’appel chargé');
      return manager;
    } catch (error) {
      logError('gestionnaire d’appel : chargement impossible', error);
      if (!this._erreurSignalee) toast(t('call.loadError'), 'error', DUREE_TOAST);
      this._erreurSignalee = true;
      throw error;
    }
  }

  /** Null when the manager can't be loaded: the person has been told. */
  async _chargerPuis<Result>(run: (manager: CallManager) => Result): Promise<Awaited<Result> | null> {
    const manager = await this.charger().catch(() => null);
    return manager && (await run(manager));
  }

  /** Hands a signal over behind those that came before; resolves when it is handled, or has taken too long. */
  _signaler(detail: unknown): Promise<unknown> {
    const job = this._file.then(() => {
      let timer: Timer;
      const isLate = new Promise(resolve => {
        timer = setTimeout(resolve, SIGNAL_AWAITED);
      });
      return Promise.race([this._chargerPuis(manager => manager.onSignal(detail)), isLate]).finally(() => clearTimeout(timer));
    });
    this._file = job.catch(() => {}); // whoever sent the signal hears of it; the next one has its turn
    return job;
  }

  /** Calls the others of a conversation. */
  start(chatId: ChatId, video = false): Promise<unknown> {
    return this._chargerPuis(manager => manager.start(chatId, video));
  }

  /** Answers the call that rings. */
  accept(): Promise<unknown> {
    return this._chargerPuis(manager => manager.accept());
  }

  /** Declines the call. */
  reject(): Promise<unknown> {
    return this._chargerPuis(manager => manager.reject());
  }

  /** Leaves the call. */
  hangup(): Promise<unknown> {
    return this._chargerPuis(manager => manager.hangup());
  }

  /** Notes when a step of the answer happened; the first time counts. */
  marquerLatence(step: LatencyMark, at = Date.now()): void {
    if (!step) return;
    if (this.impl) this.impl.marquerLatence(step, at);
    else this._reperes[step] ??= Number.isFinite(at) && at > 0 ? Number(at) : Date.now();
  }

  /** Opens the microphone for a call that woke the Android shell, while the page still connects. */
  prechaufferMaterielAppelEntrant(): Promise<unknown> {
    this._prechauffageDemande = true;
    return this._chargerPuis(manager => manager.prechaufferMaterielAppelEntrant());
  }

  /** Asks for relays once connected, when such a call is expected. */
  preparerReseauAppelEntrant(): void {
    if (this._prechauffageDemande) void this._chargerPuis(manager => manager.preparerReseauAppelEntrant());
  }
}
