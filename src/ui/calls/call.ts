// The calls of the page: the fields that outlast a call, and a method for each thing that a call does.
import type { CallLogDetail, CallPayload, CallSignal, OwnDeviceNotice, Signal } from '../../core/calls/types.ts';
import type { Subscription } from '../../core/native/plugin.ts';
import { Allowance } from '../../core/store/limits.ts';
import type { App } from '../../core/store/store.ts';
import type { Chat, EmitResult } from '../../core/store/types.ts';
import type { ChatId, UserId, VideoPath } from '../../core/transport/protocol.ts';
import type { Arbitration } from '../../core/transport/rtc.ts';
import { $ } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import * as answering from './answering.ts';
import * as budget from './budget.ts';
import * as callQualite from './call-qualite.ts';
import * as callSonnerie from './call-sonnerie.ts';
import * as ending from './ending.ts';
import * as incoming from './incoming.ts';
import * as indicator from './indicator.ts';
import * as links from './links.ts';
import * as media from './media.ts';
import * as microphone from './microphone.ts';
import { OneCall } from './one-call.ts';
import * as output from './output.ts';
import * as placing from './placing.ts';
import * as preOffer from './pre-offer.ts';
import * as preparation from './preparation.ts';
import * as recovery from './recovery.ts';
import * as screen from './screen.ts';
import * as service from './service.ts';
import * as sharing from './sharing.ts';
import * as signals from './signals.ts';
import * as switching from './switching.ts';
import * as tiles from './tiles.ts';
import type {
  CallButtonOptions,
  CallLink,
  DeviceKind,
  LatencyMark,
  LevelWatch,
  LinkOptions,
  LinkQuality,
  SettledElsewhere,
  TeardownReason,
  Timer,
  TraceEntry,
} from './types.ts';

/**
 * Runs every call of the page, one at a time: with one person or a group, each pair of participants over a connection of its own. Built
 * by the facade on first need, and kept until the page goes. An end of a call passes through `_teardown`, which leaves it "idle"; what
 * comes back from a wait compares the call id, the state or the link again before it acts.
 */
export class CallManager extends OneCall {
  readonly ui: Ui;
  readonly app: App;
  /** Holds the call screen; stays when a call ends. */
  readonly root: HTMLElement;

  // The call
  role: 'caller' | 'callee' | null = null;
  /** A call is being placed: its media are not open yet. */
  _placing: symbol | null = null;
  ringTimeoutSeconds = 0;
  log: TraceEntry[] = [];

  // Participants
  _livenessTimer: Timer | null = null;
  /** Tells this page from the others of its browser: they share the device's id, and each may answer. */
  readonly _page = Math.random().toString(36).slice(2, 8);
  /** What other devices of the account did with calls, by call id. */
  _traitesAilleurs = new Map<string, SettledElsewhere>();
  /** When each "leave" came that belongs to no call here, as "caller|call id": its invitation may still be on the way. */
  _earlyLeaves = new Map<string, number>();
  /** How often somebody is said to be busy while there is no call. */
  readonly _busyNotices = new Allowance(3, 60_000);
  /** How often somebody's invitation ends a call that others have begun and that nobody has answered yet. */
  readonly _displaced = new Allowance(3, 600_000);
  /** How often somebody who answers a call that is over is told so. */
  readonly _farewells = new Allowance(10, 60_000);
  /** How often a member's offers are read: each costs the page as much as a new connection. */
  readonly _offersRead = new Allowance(30, 60_000);
  /** How often a member's camera is said to be on or off, with a sound. */
  readonly _cameraNotices = new Allowance(10, 60_000);
  /** How the latest calls ended here: their invitations are repeated for a while. */
  _pastCalls = new Map<string, TeardownReason>();
  /** The call that this device has said goodbye to. */
  _leftCall: string | null = null;
  iceServers: RTCIceServer[] | null = null;
  /** The log says once that there is no relay. */
  _relaisManquantSignale = false;

  // Own media
  /** This side sends its camera. */
  video = false;
  _cameraEnCours = false;
  /** Whether the camera of an answered call has opened: the call goes on meanwhile. */
  _cameraAttendue: Promise<boolean> | null = null;
  /** Chosen devices; empty for the system's own. */
  micDeviceId: string;
  cameraDeviceId: string;

  // Sound levels
  micWatch: LevelWatch | null = null;
  micLevel = 0;
  micPeak = 0;
  micTicks = 0;
  micSilent = false;
  micAlerteFaite = false;
  micRecoveryTried = false;

  // Quality
  _statsBusy = false;
  _statsTick = 0;
  _qualiteAffichee: LinkQuality | null = null;

  // Ringing and the device
  ringTimer: Timer | null = null;
  vibrateTimer: Timer | null = null;
  _sonnerieNactive = false;
  /** The one audio context of all calls; never closed. */
  ringCtx: AudioContext | null = null;
  wakeLock: WakeLockSentinel | null = null;
  _capsuleEnCours = false;

  // Call service, notice, capsule
  _etatNotification: string | null = null;
  _abonnementRaccrochage: Subscription | null = null;
  _abonnementDecrochage: Subscription | null = null;
  _abonnementRefus: Subscription | null = null;
  _visibleCable = false;
  _pastilleTimer: Timer | null = null;
  _noticeCablee = false;

  // Getting ready while it rings
  _preparationAppel: Promise<MediaStream | null> | null = null;
  /** Links prepared before the answer, outside the call. */
  _preOffres = new Map<UserId, CallLink>();
  _preOffresEnCours = new Map<UserId, Promise<CallLink | null>>();
  _fluxAudioPrecharge: MediaStream | null = null;
  _ouvertureAudioEnCours: Promise<MediaStream | null> | null = null;
  /** Whether a microphone opened ahead still has a use. */
  _prechargementAutorise = false;
  _prechargementTimer: Timer | null = null;
  _prechauffageMateriel: Promise<MediaStream | null> | null = null;
  /** When the others were last told so, on the same clock. */
  _reponseDiteAt = 0;

  // The screen
  /** Gives the focus back to the application; set while the call screen covers it. */
  _releaseFocus: (() => void) | null = null;
  /** The bars of this call have hidden themselves once. */
  _commandesAmorcees = false;
  _clicCables = false;
  _mqlEtroit: MediaQueryList | null = null;
  /** The own picture is the large one. */
  _videoEchangee = false;
  _pipCoin = { haut: false, gauche: false };
  _grilleComplete = false;

  constructor(ui: Ui) {
    super();
    this.ui = ui;
    this.app = ui.app;
    this.root = $('#call-root')!;
    const { audioInputId, videoInputId, audioOutputId } = this.app.settings;
    this.micDeviceId = audioInputId || '';
    this.cameraDeviceId = videoInputId || '';
    this.outputDeviceId = audioOutputId || '';
    this._cablerNoticeAppel();
    this.app.onCallSignal = detail => this.onSignal(detail);
    this.app.addEventListener('call-declined', ({ detail }) => this.onServerDecline(detail));
    this.app.addEventListener('state', () => this._repeterApresCoupure());
    this.app.addEventListener('chats', () => incoming.followMembers(this));
    this.app.addEventListener('presence', ({ detail }) => detail.isParted && recovery.awaitWord(this, detail.id));
    document.addEventListener('visibilitychange', this._onVisibility);
    window.addEventListener('pagehide', () => this.active && this._closeWithPage());
  }

  readonly _onVisibility = () => {
    if (!this.active) return;
    if (document.visibilityState === 'visible') this._requestWakeLock();
    else this._replierEnCapsule();
  };

  /** Whether there is a call. */
  get active(): boolean {
    return this.state !== 'idle' && this.state !== 'ended';
  }

  get isGroup(): boolean {
    return this.groupId !== null;
  }

  get _ecranEtroit(): boolean {
    return screen.isNarrow();
  }

  /** Whether the bars hide by themselves. */
  get _commandesEscamotables(): boolean {
    return this.video && !this._ecranEtroit;
  }

  // Signals, participants, trace

  /** Sends one signal to one participant. */
  _signal(peerId: UserId, payload: CallPayload): Promise<EmitResult> {
    return signals._signal(this, peerId, payload);
  }

  /** Tells the account's other devices what became of a call. */
  _prevenirMesAppareils(action: OwnDeviceNotice['action'], callId: string | null = this.callId): Promise<void> {
    return signals._prevenirMesAppareils(this, action, callId);
  }

  /** Says goodbye to everyone in the call; waits 1.5 s at most. */
  _announceLeave(callId: string): Promise<void> {
    return signals._announceLeave(this, callId);
  }

  /** Notes what a call sent, received or left aside. */
  _trace(direction: TraceEntry['direction'], peerId: string, action: string, detail = ''): void {
    signals._trace(this, direction, peerId, action, detail);
  }

  /** Lets these people signal, be they contacts or not. */
  _registerCallPeers(ids: Iterable<UserId>): void {
    signals._registerCallPeers(this, ids);
  }

  /** Takes that right back. */
  _clearCallPeers(): void {
    signals._clearCallPeers(this);
  }

  /** Everyone who takes part in a conversation, the own id included. */
  _membersOf(chat: Chat): UserId[] {
    return signals._membersOf(this, chat);
  }

  /** Whom to tell what happens in the call. */
  _peerIds(): UserId[] {
    return signals._peerIds(this);
  }

  // Placing a call

  /** Calls the others of a conversation; resolves when the invitations have left. */
  start(chatId: ChatId, video = false): Promise<void> {
    return placing.start(this, chatId, video);
  }

  /** Sends the invitation of the current call. */
  _invite(peerId: UserId): Promise<EmitResult> {
    return placing._invite(this, peerId);
  }

  /** Seals what tells them that this device leaves, for a page that is closed before they are connected with it. */
  _prepareGoodbyes(peerIds: UserId[]): Promise<void> {
    return placing._prepareGoodbyes(this, peerIds);
  }

  /** Repeats the invitation to those who have not answered. */
  _startInviteRetry(): void {
    placing._startInviteRetry(this);
  }

  /** Gives the call up after so long without an answer. */
  _startTimeout(seconds: number): void {
    placing._startTimeout(this, seconds);
  }

  /** Takes in a refusal that the server reports, from a notification or another page. */
  onServerDecline(detail: { callId: string; from: UserId }): void {
    placing.onServerDecline(this, detail);
  }

  /** Runs the clock of a connected call. */
  _startTimer(): void {
    placing._startTimer(this);
  }

  // Receiving signals

  /** The one entry of every received signal; resolves when it is handled. */
  onSignal(detail: unknown): Promise<void> {
    return incoming.onSignal(this, detail);
  }

  /** Lets the phone ring for an invitation. */
  _onInvite(from: UserId, detail: Signal<'invite'>): Promise<void> {
    return incoming._onInvite(this, from, detail);
  }

  /** Takes somebody out of the call who has declined, is busy or has gone; ends it when nobody is left. */
  _memberGone(from: UserId, how: 'reject' | 'busy' | 'leave'): void {
    incoming._memberGone(this, from, how);
  }

  /** Shows the system notification of the call that rings. */
  _notifyIncoming(video: boolean): void {
    incoming._notifyIncoming(this, video);
  }

  // Answering, declining, hanging up

  /** Answers the call that rings. */
  accept(): Promise<void> {
    return answering.accept(this);
  }

  /** Tells those of them who are not connected with this device again that it has answered. */
  _repeterReponse(peerIds: UserId[]): void {
    answering._repeterReponse(this, peerIds);
  }

  /** Declines the call. */
  reject(): Promise<void> {
    return answering.reject(this);
  }

  /** Leaves the call, or cancels it while it rings out. */
  hangup(): Promise<void> {
    return answering.hangup(this);
  }

  /** Acts on what another device of the account did with a call. */
  _onOwnDeviceSignal(signal: CallSignal): void {
    answering._onOwnDeviceSignal(this, signal);
  }

  /** Remembers a call that another device has dealt with. */
  _memoriserTraiteAilleurs(callId: string, action: SettledElsewhere['action']): void {
    answering._memoriserTraiteAilleurs(this, callId, action);
  }

  /** What another device did with a call, for two minutes. */
  _traiteAilleurs(callId: string): SettledElsewhere['action'] | null {
    return answering._traiteAilleurs(this, callId);
  }

  /** Names this page of this device; empty without a device id. */
  _monAppareil(): string {
    return answering._monAppareil(this);
  }

  /** Whether a participant's device is the one that carries the call; the first to answer does. */
  _appareilRetenu(peerId: UserId, appareil = ''): Arbitration {
    return answering._appareilRetenu(this, peerId, appareil);
  }

  /** Tells a device, once, that another one was faster. */
  _ecarterAppareil(peerId: UserId, appareil: string, callId: string | null): void {
    answering._ecarterAppareil(this, peerId, appareil, callId);
  }

  // The end

  /** Ends the call: releases all it held and writes its entry into the conversation. */
  _teardown(reason: TeardownReason): void {
    ending._teardown(this, reason);
  }

  /** Ends the call of a page that is being closed. */
  _closeWithPage(): void {
    ending._closeWithPage(this);
  }

  /** Writes what became of a call into its conversation; two pages of one browser write one entry. */
  _noterAppel(chatId: ChatId, callId: string, detail: CallLogDetail): void {
    ending._noterAppel(this, chatId, callId, detail);
  }

  // Pre-offer

  /** Tells the caller that this ringing device takes an offer already. */
  _annoncerPreOffre(peerId: UserId, invitation: Signal<'invite'>): void {
    preOffer._annoncerPreOffre(this, peerId, invitation);
  }

  /** Offers to a device that still rings. */
  _preparerOffreAnticipee(peerId: UserId): Promise<unknown> | null {
    return preOffer._preparerOffreAnticipee(this, peerId);
  }

  /** Works out the answer to an offer while ringing, and keeps it. */
  _precalculerReponseAnticipee(peerId: UserId, sdp: string, detail: Signal<'offer'>): Promise<CallLink | null> {
    return preOffer._precalculerReponseAnticipee(this, peerId, sdp, detail);
  }

  /** Takes a link prepared while ringing into the call. */
  _adopterPreOffre(peerId: UserId): CallLink | null {
    return preOffer._adopterPreOffre(this, peerId);
  }

  /** Whether a candidate names no address, and may leave before the answer. */
  _candidatSûrAvantAccept(candidate: RTCIceCandidate | null): boolean {
    return preOffer._candidatSûrAvantAccept(candidate);
  }

  /** The participant has agreed to the call: sends what was held back. */
  _libererCandidats(peerId: UserId): void {
    preOffer._libererCandidats(this, peerId);
  }

  /** Closes the link prepared with a participant. */
  _fermerPreOffre(peerId: UserId): void {
    preOffer._fermerPreOffre(this, peerId);
  }

  /** Closes all of them. */
  _fermerPreOffres(): void {
    preOffer._fermerPreOffres(this);
  }

  /** Sends the answers worked out while ringing. */
  _envoyerReponsesAnticipees(): Promise<void> {
    return preOffer._envoyerReponsesAnticipees(this);
  }

  /** Adds the camera to the links answered without it. */
  _ajouterCameraAuxReponsesAnticipees(): Promise<void> {
    return preOffer._ajouterCameraAuxReponsesAnticipees(this);
  }

  /** Resolves with true once a connection stands, with false when it fails or the milliseconds have passed. */
  _attendreLienEtabli(pc: RTCPeerConnection, bound = Number.POSITIVE_INFINITY): Promise<boolean> {
    return preOffer._attendreLienEtabli(pc, bound);
  }

  /** Offers again to a participant who got no offer. */
  _renvoyerOffre(peerId: UserId): Promise<void> {
    return preOffer._renvoyerOffre(this, peerId);
  }

  // Getting ready while it rings

  /** Opens the microphone for the call that woke the shell, before there is a connection. */
  prechaufferMaterielAppelEntrant(): Promise<MediaStream | null> {
    return preparation.prechaufferMaterielAppelEntrant(this);
  }

  /** Asks for relay credentials once connected, if a call is expected. */
  preparerReseauAppelEntrant(): void {
    void preparation.preparerReseauAppelEntrant(this);
  }

  /** Gets ready for the call that a push announces, without waiting for its invitation. */
  prechargerAppelEntrant(): Promise<MediaStream | null> {
    return preparation.prechargerAppelEntrant(this);
  }

  /** Gets microphone and relays ready for the call that rings; without an invitation for the one that is announced. */
  _preparerAppelEntrant(invitation: Signal<'invite'> | null): Promise<MediaStream | null> {
    return preparation._preparerAppelEntrant(this, invitation);
  }

  /** Opens the microphone, its tracks disabled. */
  _preouvrirAudio(): Promise<MediaStream | null> {
    return preparation._preouvrirAudio(this);
  }

  /** Has the browser load what the call's first connection needs. */
  _prechaufferWebRtc(): void {
    preparation._prechaufferWebRtc(this);
  }

  /** Gets the media of an answered call; false without any. */
  _preparerMediaPourDecrochage(): Promise<boolean> {
    return preparation._preparerMediaPourDecrochage(this);
  }

  /** Makes what was opened while ringing the media of the call. */
  _finaliserMedia(video: boolean): Promise<boolean> {
    return preparation._finaliserMedia(this, video);
  }

  /** Releases what was opened ahead and not used. */
  _libererPrechargementAudio(): void {
    preparation._libererPrechargementAudio(this);
  }

  /** Notes when a step of the answer happened; the first time counts. */
  marquerLatence(step: LatencyMark, at = Date.now()): void {
    preparation.marquerLatence(this, step, at);
  }

  /** Writes the steps of the answer to the log. */
  _journaliserLatence(): void {
    preparation._journaliserLatence(this);
  }

  /** Watches for the first sound to arrive. */
  _surveillerPremierAudio(): void {
    preparation._surveillerPremierAudio(this);
  }

  // Links

  /** The servers that help connections through, asked for once a call. */
  _prepareIce(): Promise<RTCIceServer[]> {
    return links._prepareIce(this);
  }

  /** A participant's link, made when there is none; offers where that falls to this side. */
  _touchPeer(peerId: UserId): CallLink | null {
    return links._touchPeer(this, peerId);
  }

  /** Takes a link into the call, and looks after it from here on. */
  _enterLink(peerId: UserId, link: CallLink): void {
    links._enterLink(this, peerId, link);
  }

  /** Makes a link without taking it into the call. */
  _createPeer(peerId: UserId, options?: LinkOptions): CallLink | null {
    return links._createPeer(this, peerId, options);
  }

  /** The links of the call, and those of people whose phones still ring: whoever answers gets what is sent by then. */
  _tousLesLiens(): [UserId, CallLink][] {
    return [...this.peers, ...this._preOffres];
  }

  /** Makes and sends an offer. */
  _negotiate(peerId: UserId): Promise<void> {
    return links._negotiate(this, peerId);
  }

  /** Sends an offer that stands, for the first time or again. */
  _sendOffer(peerId: UserId, sdp: string): Promise<void> {
    return links._sendOffer(this, peerId, sdp);
  }

  /** Takes in an offer: kept while it rings, answered otherwise. */
  _onOffer(from: UserId, detail: Signal<'offer'>): Promise<void> {
    return links._onOffer(this, from, detail);
  }

  /** Answers an offer. */
  _applyOffer(from: UserId, sdp: string): Promise<void> {
    return links._applyOffer(this, from, sdp);
  }

  /** Takes in the answer to an offer. */
  _onAnswer(from: UserId, detail: Signal<'answer'>): Promise<void> {
    return links._onAnswer(this, from, detail);
  }

  /** Takes in the addresses where a participant can be reached. */
  _onIce(from: UserId, detail: Signal<'ice'>): Promise<void> {
    return links._onIce(this, from, detail);
  }

  /** Sends the local candidates that wait. */
  _flushCallCandidates(peerId: UserId, link: CallLink): void {
    links._flushCallCandidates(this, peerId, link);
  }

  /** Closes a participant's link. */
  _dropPeer(peerId: UserId): void {
    links._dropPeer(this, peerId);
  }

  /** Turns the call "connected" when a link is. */
  _maybeConnected(): void {
    links._maybeConnected(this);
  }

  // Bit rate of the picture

  /** The limit for so many links. */
  _videoCapPour(links: number | null, path?: VideoPath): number {
    return budget._videoCapPour(this, links, path);
  }

  /** Limits what a sender sends. */
  _capSender(sender: RTCRtpSender, maxBitrate: number): void {
    budget._capSender(this, sender, maxBitrate);
  }

  /** Limits a link that is being made. */
  _limitOutgoing(pc: RTCPeerConnection, link: CallLink): void {
    budget._limitOutgoing(this, pc, link);
  }

  /** Shares the budget anew among all links. */
  _refreshVideoCaps(): void {
    budget._refreshVideoCaps(this);
  }

  /** Follows the path that a link was seen to take. */
  _ajusterBudgetVideo(peerId: UserId, link: CallLink, path: VideoPath): void {
    budget._ajusterBudgetVideo(this, peerId, link, path);
  }

  /** Applies the limit of a path. */
  _appliquerBudgetVideo(peerId: UserId, link: CallLink, path: VideoPath): void {
    budget._appliquerBudgetVideo(this, peerId, link, path);
  }

  // Broken links

  /** Looks after a link that does not connect. */
  _scheduleWatchdog(peerId: UserId, link: CallLink, delay = 8000): void {
    recovery._scheduleWatchdog(this, peerId, link, delay);
  }

  /** Restarts a broken link, or gives it up. */
  _attemptRecovery(peerId: UserId, link: CallLink): Promise<void> {
    return recovery._attemptRecovery(this, peerId, link);
  }

  /** Says again what got lost while the server was away. */
  _repeterApresCoupure(): void {
    recovery._repeterApresCoupure(this);
  }

  /** Whether there is a relay for those who cannot reach each other. */
  _turnDisponible(): boolean {
    return recovery._turnDisponible(this);
  }

  /** Keeps the link to the server and the call service alive during the call. */
  _startLiveness(): void {
    recovery._startLiveness(this);
  }

  /** Ends both. */
  _stopLiveness(): void {
    recovery._stopLiveness(this);
  }

  // Quality

  /** Begins to measure the links. */
  _startStats(): void {
    callQualite.demarrerMesures(this);
  }

  /** Measures every link once. */
  _collectStats(): Promise<void> {
    return callQualite.collecterMesures(this);
  }

  // Microphone and camera

  /** What is asked of the microphone. */
  _contraintesMicro(): MediaTrackConstraints {
    return media._contraintesMicro(this);
  }

  /** Opens the camera; otherwise says why not. */
  _ouvrirCamera(): Promise<{ stream: MediaStream | null; raison: string | null }> {
    return media._ouvrirCamera(this);
  }

  /** Opens the call's media; false without any. */
  _openMedia(video: boolean): Promise<boolean> {
    return media._openMedia(this, video);
  }

  /** Adds the camera to an open stream. */
  _ajouterCameraAuFlux(flux: MediaStream): Promise<boolean> {
    return media._ajouterCameraAuFlux(this, flux);
  }

  /** Mutes the microphone or lets it be heard. */
  toggleMute(): void {
    media.toggleMute(this);
  }

  /** Switches the camera on or off. */
  toggleCamera(): Promise<void> {
    return media.toggleCamera(this);
  }

  /** Tells everyone whether this side is muted, seen and sharing. */
  _broadcastMedia(to = this._peerIds()): void {
    media._broadcastMedia(this, to);
  }

  /** Takes in the same from a participant. */
  _onRemoteMedia(from: UserId, detail: Signal<'media'>): void {
    media._onRemoteMedia(this, from, detail);
  }

  /** Why a device did not open, in words. */
  _mediaReason(error: unknown, what: string): string {
    return media._mediaReason(error, what);
  }

  /** A participant's name. */
  _nomDe(peerId: UserId): string {
    return media._nomDe(this, peerId);
  }

  /** A short sound that asks for a look. */
  _bip(): void {
    media._bip(this);
  }

  // Shared screen

  /** Shares the screen, or stops. */
  toggleScreenShare(): Promise<void> {
    return sharing.toggleScreenShare(this);
  }

  /** Stops sharing. */
  _stopScreenShare(): Promise<void> {
    return sharing._stopScreenShare(this);
  }

  /** Sends another picture on every link. */
  _replaceVideoTrack(track: MediaStreamTrack | null): Promise<void> {
    return sharing._replaceVideoTrack(this, track);
  }

  // Sound and devices

  /** Switches between loudspeaker and earpiece, or lets an output be chosen. */
  _toggleSpeaker(): Promise<void> {
    return output._toggleSpeaker(this);
  }

  /** Plays the call on an output; empty for the default. */
  _setSpeakerDevice(deviceId: string): Promise<void> {
    return output._setSpeakerDevice(this, deviceId);
  }

  /** Plays an element on the chosen output. */
  _applyOutput(element: HTMLMediaElement): void {
    output._applyOutput(this, element);
  }

  /** Lets another device be chosen. */
  _openDeviceMenu(kind: DeviceKind): Promise<void> {
    return switching._openDeviceMenu(this, kind);
  }

  /** Changes the microphone. */
  _switchMicrophone(deviceId: string): Promise<boolean> {
    return switching._switchMicrophone(this, deviceId);
  }

  /** Changes the camera. */
  _switchCameraTo(deviceId: string): Promise<boolean> {
    return switching._switchCameraTo(this, deviceId);
  }

  /** Puts what a participant sends on the tile's elements. */
  _routeStream(peerId: UserId, link: CallLink, video: HTMLVideoElement | null, audio: HTMLAudioElement | null): void {
    output._routeStream(this, peerId, link, video, audio);
  }

  /** Shows what a participant has begun to send. */
  _attachStream(peerId: UserId, link: CallLink): void {
    output._attachStream(this, peerId, link);
  }

  /** Shows what this side sends in the own tile. */
  _attachLocalVideo(): void {
    output._attachLocalVideo(this);
  }

  /** Whether a participant is to be seen, or else the avatar. */
  _showsPicture(peerId: UserId, link: CallLink): boolean {
    return output._showsPicture(this, peerId, link);
  }

  /** Whether a stream has a picture worth showing. */
  _hasRealVideo(stream: MediaStream | null): boolean {
    return output._hasRealVideo(stream);
  }

  // Who is heard

  /** Watches the own microphone. */
  _startMicWatch(options: { reinitialiser?: boolean } = {}): void {
    microphone._startMicWatch(this, options);
  }

  /** Stops that. */
  _stopMicWatch(): void {
    microphone._stopMicWatch(this);
  }

  /** Sends another microphone on every link; answers how many took it. */
  _remplacerMicro(track: MediaStreamTrack): Promise<number> {
    return microphone._remplacerMicro(this, track);
  }

  /** Opens a microphone again that hears nothing, then warns. */
  _handleSilentMic(): Promise<void> {
    return microphone._handleSilentMic(this);
  }

  /** Watches how loud a participant is. */
  _surveillerNiveauDistant(peerId: UserId, link: CallLink): void {
    microphone._surveillerNiveauDistant(this, peerId, link);
  }

  /** Finds who speaks. */
  _majOrateurActif(): void {
    microphone._majOrateurActif(this);
  }

  /** Marks the tile of whoever speaks. */
  _appliquerOrateur(): void {
    microphone._appliquerOrateur(this);
  }

  // Call screen

  /** Draws the call screen as the call stands. */
  _render(): void {
    screen._render(this);
  }

  /** Keeps keyboard and reader at the call while its screen covers the application. */
  _followCover(): void {
    screen._followCover(this);
  }

  /** Builds the elements of a new call. */
  _buildScaffold(): void {
    screen._buildScaffold(this);
  }

  /** The status line. */
  _statusText(): string {
    return screen._statusText(this);
  }

  /** Draws who calls or is called. */
  _renderRing(): void {
    screen._renderRing(this);
  }

  /** Who is being called. */
  _cibleSortante(): { id: string; name: string; avatar: string | null } {
    return screen._cibleSortante(this);
  }

  /** Offers to answer a call by a message. */
  _openQuickReplies(): void {
    screen._openQuickReplies(this);
  }

  /** Sends a message, then declines. */
  _repondreParMessage(text: string): Promise<void> {
    return screen._repondreParMessage(this, text);
  }

  /** Draws the buttons. */
  _renderActions(): void {
    screen._renderActions(this);
  }

  /** A round button. */
  _callButton(options: CallButtonOptions): HTMLButtonElement {
    return screen._callButton(this, options);
  }

  /** Opens the sheet of devices. */
  _openCallOptions(): Promise<void> {
    return screen._openCallOptions(this);
  }

  /** Opens the sheet of rare actions. */
  _openCallPlus(): void {
    screen._openCallPlus(this);
  }

  /** Hides the bars or shows them again; `forcer` true hides. */
  _toggleCallControls(forcer: boolean | null = null): void {
    screen._toggleCallControls(this, forcer);
  }

  /** Shows the bars. */
  _montrerCommandes(): void {
    screen._montrerCommandes(this);
  }

  // Tiles

  /** Draws the tiles. */
  _renderTiles(): void {
    tiles._renderTiles(this);
  }

  /** Folds a large group on a small screen. */
  _appliquerMasquageGroupe(): void {
    tiles._appliquerMasquageGroupe(this);
  }

  /** Draws a participant's marks. */
  _decorateTile(tile: HTMLElement, peerId: UserId, link: CallLink): void {
    tiles._decorateTile(this, tile, peerId, link);
  }

  /** Has an element play what a participant sends. */
  _playRemote(element: HTMLMediaElement, peerId: UserId): void {
    tiles._playRemote(this, element, peerId);
  }

  /** Wakes elements that have stopped. */
  _ensurePlayback(): void {
    tiles._ensurePlayback(this);
  }

  /** Gives the small picture its own shape. */
  _ajusterRatioPip(): void {
    tiles._ajusterRatioPip(this);
  }

  /** Swaps the large and the small picture. */
  _echangerVideos(): void {
    tiles._echangerVideos(this);
  }

  /** Keeps the small picture in its corner. */
  _memoriserCoin(): void {
    tiles._memoriserCoin(this);
  }

  /** Installs taps and moves. */
  _wireCallGestures(): void {
    tiles._wireCallGestures(this);
  }

  /** Takes a participant's tile away. */
  _removeTile(peerId: UserId): void {
    tiles._removeTile(this, peerId);
  }

  // Quality indicator

  /** Draws the verdict of the worst link. */
  _renderQuality(): void {
    indicator._renderQuality(this);
  }

  /** Shows the figures behind it. */
  _openQualityDetails(): void {
    indicator._openQualityDetails(this);
  }

  /** The figures in one line. */
  _qualityTitle(record: LinkQuality): string {
    return indicator._qualityTitle(this, record);
  }

  /** A number as the interface's language writes it. */
  _num(value: number, digits = 0): string {
    return indicator._num(this, value, digits);
  }

  /** A rate in words. */
  _rate(kbps: number): string {
    return indicator._rate(this, kbps);
  }

  // Ringing and the device

  /** Rings. */
  _startRingtone(kind: 'incoming' | 'outgoing'): void {
    callSonnerie.demarrerSonnerie(this, kind);
  }

  /** Stops ringing. */
  _stopRingtone(): void {
    callSonnerie.arreterSonnerie(this);
  }

  /** Folds the application into the floating capsule of the shell. */
  _replierEnCapsule(): void {
    callSonnerie.replierEnCapsule(this);
  }

  /** Keeps the screen on. */
  _requestWakeLock(): void {
    callSonnerie.demanderVerrouEcran(this);
  }

  /** Lets it go dark again. */
  _releaseWakeLock(): void {
    callSonnerie.relacherVerrouEcran(this);
  }

  /** Wakes the sound, which browsers hold back until a click. */
  _unlockAudio(): void {
    callSonnerie.debloquerAudio(this);
  }

  /** Has everything play that participants send. */
  _playAll(): void {
    callSonnerie.relancerLecture(this);
  }

  // Call service, notice, capsule

  /** Has the shell keep the call alive and show its notification. */
  _demarrerServiceAppel(): void {
    service._demarrerServiceAppel(this);
  }

  /** Brings that notification up to date. */
  _majNotificationAppel(): void {
    service._majNotificationAppel(this);
  }

  /** Shows the call again to whoever comes back. */
  _rafraichirNotificationAuRetour(): void {
    service._rafraichirNotificationAuRetour(this);
  }

  /** Folds the call away to write, or opens it again. */
  _basculerReduction(): void {
    service._basculerReduction(this);
  }

  /** Shows or hides the notice of a folded call. */
  _afficherNoticeAppel(visible: boolean): void {
    service._afficherNoticeAppel(this, visible);
  }

  /** Runs the notice's clock. */
  _demarrerPastille(): void {
    service._demarrerPastille(this);
  }

  /** Stops it. */
  _arreterPastille(): void {
    service._arreterPastille(this);
  }

  /** Has a tap on the notice open the call. */
  _cablerNoticeAppel(): void {
    service._cablerNoticeAppel(this);
  }

  /** Fits the screen to the capsule. */
  _basculerCapsule(actif: boolean): void {
    service._basculerCapsule(this, actif);
  }

  /** What the notification says. */
  _texteNotification(): string {
    return service._texteNotification(this);
  }

  /** Since when it counts; 0 before the conversation. */
  _depuisNotification(): number {
    return service._depuisNotification(this);
  }

  /** What the notice says. */
  _texteDuree(): string {
    return service._texteDuree(this);
  }
}
