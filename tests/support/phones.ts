import { vi } from 'vitest';
import { App } from '../../src/core/store/store.ts';
import type { Account, Chat, Contact, EmitResult, Settings } from '../../src/core/store/types.ts';
import { chatIdForGroup, dmChatId, type UserId } from '../../src/core/transport/protocol.ts';
import { CallManager } from '../../src/ui/calls/call.ts';
import type { CallLink } from '../../src/ui/calls/types.ts';
import type { Ui } from '../../src/ui/shell/ui.ts';

/** What a phone does beside its signals: it has no screen, no sound and no connections of its own here. */
const SILENT = [
  '_annoncerPreOffre',
  '_broadcastMedia',
  '_afficherNoticeAppel',
  '_arreterPastille',
  '_demarrerServiceAppel',
  '_envoyerReponsesAnticipees',
  '_fermerPreOffres',
  '_libererCandidats',
  '_libererPrechargementAudio',
  '_notifyIncoming',
  '_onOffer',
  '_onAnswer',
  '_onIce',
  '_onRemoteMedia',
  '_preparerAppelEntrant',
  '_prepareIce',
  '_releaseWakeLock',
  '_render',
  '_requestWakeLock',
  '_startMicWatch',
  '_startRingtone',
  '_stopLiveness',
  '_stopMicWatch',
  '_stopRingtone',
  '_unlockAudio',
] as const;

/** What a phone with real connections has beside them. */
const REAL = [
  '_touchPeer',
  '_dropPeer',
  '_onOffer',
  '_onAnswer',
  '_onIce',
  '_libererCandidats',
  '_fermerPreOffres',
  '_annoncerPreOffre',
  '_envoyerReponsesAnticipees',
  '_libererPrechargementAudio',
  '_preparerAppelEntrant',
  '_prepareIce',
] as const;
const SILENT_WHEN_REAL = [
  '_appliquerOrateur',
  '_attachStream',
  '_broadcastMedia',
  '_playAll',
  '_removeTile',
  '_renderTiles',
  '_startLiveness',
  '_startStats',
  '_surveillerNiveauDistant',
  '_surveillerPremierAudio',
] as const;

/**
 * For module tests of who rings, talks and is told what: a device of a person in a network without a server. Two devices are connected
 * as soon as both have linked with each other. Drive it with fake timers.
 */
export class Phone extends CallManager {
  static all: Phone[] = [];
  /** What each call left in a conversation: where, how it ended, under which id. */
  readonly entries: { chatId: string; outcome: string; id: string }[] = [];
  /** What was sent, as "action to person". */
  readonly said: string[] = [];
  /** Opens microphone and camera; a test may hold it up. */
  openMedia: () => Promise<boolean> = async () => true;
  /** How the network takes a signal; a test may hold it up. */
  carry: (to: UserId, payload: any) => Promise<EmitResult> = async () => 'delivered';
  private line: Promise<unknown> = Promise.resolve();

  /** The same, with connections, microphones and cameras of this browser. */
  static real(id: UserId, everybody: UserId[], { camera = true, microphone = true } = {}): Phone {
    const phone = Phone.of(id, everybody);
    for (const name of REAL) (phone as any)[name] = CallManager.prototype[name];
    for (const name of SILENT_WHEN_REAL) (phone as any)[name] = vi.fn(async () => {});
    const open = async (video: boolean) => {
      const wanted = { audio: microphone, video: video && camera };
      phone.localStream = wanted.audio || wanted.video ? await navigator.mediaDevices.getUserMedia(wanted) : new MediaStream();
      return true;
    };
    phone._openMedia = open;
    phone._preparerMediaPourDecrochage = CallManager.prototype._preparerMediaPourDecrochage;
    phone._preouvrirAudio = microphone ? CallManager.prototype._preouvrirAudio : async () => null;
    return phone;
  }

  /** A device of `id`, who is a contact of everybody. */
  static of(id: UserId, everybody: UserId[], device = `${id}-phone`): Phone {
    const app = new App();
    app.me = { id, name: id } as Account;
    app.settings = {} as Settings;
    app.device = { id: device } as never;
    app.chats.set('grp_g', { id: 'grp_g', type: 'group', groupId: 'g', name: 'Classe', members: everybody } as Chat);
    for (const other of everybody) {
      if (other === id) continue;
      app.contacts.set(other, { id: other, name: other, added: true } as Contact);
      const chatId = dmChatId(id, other);
      app.chats.set(chatId, { id: chatId, type: 'dm', peerId: other, name: other, members: [id, other] } as Chat);
    }
    const phone = new Phone({ app, _syncActiveChat() {} } as Ui);
    app.isOnline = () => true;
    app.sendCall = (to, payload) => phone.send(to, payload);
    app.prepareCall = async (to, payload) => () => void phone.send(to, payload);
    app.notifyMyDevices = async body => {
      Phone.bring(phone, id, body);
      return 'delivered';
    };
    app._systemMessage = (chat, _text, options = {}) => {
      phone.entries.push({ chatId: chat.id, outcome: options.call!.outcome, id: options.id! });
      return {} as never;
    };
    for (const name of SILENT) (phone as any)[name] = vi.fn(async () => {});
    Phone.all.push(phone);
    return phone;
  }

  get id(): UserId {
    return this.app.me!.id;
  }

  /** Lets everybody hear a signal that this device sends. */
  private async send(to: UserId, payload: any): Promise<EmitResult> {
    this.said.push(`${payload.action} to ${to}`);
    const status = await this.carry(to, payload);
    if (status !== 'failed') Phone.bring(this, to, payload);
    return status;
  }

  private static bring(from: Phone, to: UserId, payload: object): void {
    for (const phone of Phone.all) if (phone.id === to && phone !== from) phone.hear({ ...payload, from: from.id });
  }

  /** One signal after the other, as the facade hands them over. */
  hear(signal: object): Promise<unknown> {
    const detail = JSON.parse(JSON.stringify({ sentAt: Date.now(), ...signal }));
    this.line = this.line.then(() => this.onSignal(detail));
    return this.line;
  }

  callFriend(friend: Phone, video = false): Promise<void> {
    return this.start(dmChatId(this.id, friend.id), video);
  }

  callGroup(): Promise<void> {
    return this.start(chatIdForGroup('g'));
  }

  override _cablerNoticeAppel(): void {}

  override async _openMedia(_video: boolean): Promise<boolean> {
    const isOpen = await this.openMedia();
    this.localStream = isOpen ? new MediaStream() : null;
    return isOpen;
  }

  override _preparerMediaPourDecrochage(): Promise<boolean> {
    return this._openMedia(this.video);
  }

  override _touchPeer(peerId: UserId): CallLink | null {
    if (!this.localStream) {
      this.pendingPeers.add(peerId);
      return null;
    }
    const link = this.peers.get(peerId) ?? ({ state: 'connecting', pc: { close() {} }, tellClosed() {} } as unknown as CallLink);
    this.peers.set(peerId, link);
    const carries = (one: Phone, other: Phone) => one._repondants.get(other.id) === other._monAppareil();
    const other = Phone.all.find(
      phone =>
        phone.id === peerId &&
        phone.callId === this.callId &&
        phone.peers.has(this.id) &&
        (carries(this, phone) || this.invitedBy === peerId) &&
        (carries(phone, this) || phone.invitedBy === this.id),
    );
    if (!other) return link;
    for (const phone of [this, other]) {
      phone.peers.get(phone === this ? peerId : this.id)!.state = 'connected';
      phone.state = 'connected';
      phone.startedAt ??= Date.now();
      clearTimeout(phone.timeoutId!);
    }
    return link;
  }

  override _dropPeer(peerId: UserId): void {
    this.peers.delete(peerId);
  }
}
