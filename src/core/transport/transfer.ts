/** Whole files over direct links. */
import { empreinteSha256 } from './depot.ts';
import { CHUNK_SIZE, MAX_FILE_SIZE, randomId, type UserId } from './protocol.ts';
import type { PeerManager, PeerManagerEvents } from './rtc.ts';
import { TypedEvents } from './typed-events.ts';

interface TransferBegin {
  t: 'xfer-begin';
  id: string;
  name: string;
  mime: string;
  size: number;
  kind: string;
  sha256: string | null;
  ts: number;
}
export type TransferFrame =
  | TransferBegin
  | { t: 'xfer-end'; id: string; size: number }
  | { t: 'xfer-cancel'; id: string }
  /** The receiver keeps the file. Earlier versions neither send nor know it. */
  | { t: 'xfer-stored'; id: string };
interface TransferMeta {
  id?: string;
  name?: string;
  mime?: string;
  kind?: string;
}
export interface TransferEvents {
  progress: { id: string; peerId: UserId; sent: number; total: number; direction: 'in' | 'out'; done?: true };
  complete: { id: string; peerId: UserId; blob: Blob; meta: TransferBegin };
  /** The peer says that it keeps a file it was sent. */
  stored: { id: string; peerId: UserId };
  error: { id: string; peerId: UserId; reason: string; recu?: number | string; attendu?: number | string; meta?: object };
}

/** Queued bytes above which sending pauses, and to which the queue must fall before it goes on. */
const HIGH_WATER = 4 * 1024 * 1024;
const LOW_WATER = 512 * 1024;
const DRAIN_TIMEOUT = 30_000;
const POLL_INTERVAL = 25;
const POLLS_MAX = 600;
/** Bytes between two progress events. The file is read in the same steps: a read for each chunk would take a third of the speed. */
const STEP = 16 * CHUNK_SIZE;

interface TransferJob {
  id: string;
  peerId: UserId;
  blob: Blob;
  meta: TransferMeta;
  resolve: (id: string) => void;
  reject: (error: Error) => void;
}

interface IncomingTransfer {
  meta: TransferBegin;
  chunks: ArrayBuffer[];
  received: number;
}

/** SHA-256 of a whole file in hexadecimal; null where it cannot be computed. */
export function empreinteBlob(blob: Blob): Promise<string | null> {
  return empreinteSha256(blob).catch(() => null);
}

const jobKey = (peerId: UserId, id: string) => `${peerId}:${id}`;

/**
 * Sends and receives whole files over the "bulk" channels: an announcement, chunks, an end frame. One file leaves at a time, for all
 * peers together, and a peer therefore has at most one file on its way to us. A file that is not what was announced is never handed on.
 */
export class TransferManager extends TypedEvents<TransferEvents> {
  readonly peers: PeerManager;
  private readonly outgoing = new Map<string, TransferJob>();
  private readonly queue: TransferJob[] = [];
  private active: TransferJob | null = null;
  private readonly incoming = new Map<UserId, IncomingTransfer>();

  constructor({ peers }: { peers: PeerManager }) {
    super();
    this.peers = peers;
    peers.addEventListener('binary', ({ detail }) => this._onBinary(detail));
    peers.addEventListener('message', ({ detail }) => {
      if (detail.channel === 'bulk') this._onControl(detail.peerId, detail.payload);
    });
    peers.addEventListener('close', ({ detail }) => this._onPeerClose(detail.peerId));
  }

  /** Queues a file; resolves with the transfer id once all of it is in the channel, which does not mean that the peer has it. */
  sendFile(peerId: UserId, blob: Blob, meta: TransferMeta = {}): Promise<string> {
    if (blob.size > MAX_FILE_SIZE) return Promise.reject(new Error('fichier trop volumineux'));
    return new Promise((resolve, reject) => {
      const job: TransferJob = { id: meta.id || randomId('xfer'), peerId, blob, meta, resolve, reject };
      const key = jobKey(peerId, job.id);
      this.outgoing.get(key)?.reject(new Error('connexion perdue'));
      this.outgoing.set(key, job);
      this.queue.push(job);
      void this._pump();
    });
  }

  /** Tells the sender of a file that it is kept here. */
  confirm(peerId: UserId, id: string): void {
    this.peers.sendControl(peerId, { t: 'xfer-stored', id } satisfies TransferFrame);
  }

  /**
   * Resolves with whether the peer says that it keeps a file, at the latest with the end of the link. `timeout` is its time for that
   * once nothing waits in the channel: on a slow line the file itself may take minutes from there.
   */
  async isStored(peerId: UserId, id: string, timeout: number): Promise<boolean> {
    if (!this.peers.bulkConnected(peerId)) return false;
    return new Promise(resolve => {
      const finish = (stored: boolean) => {
        clearTimeout(timer);
        this.removeEventListener('stored', onStored);
        this.peers.removeEventListener('close', onClose);
        resolve(stored);
      };
      const onStored = ({ detail }: { detail: TransferEvents['stored'] }) => {
        if (detail.peerId === peerId && detail.id === id) finish(true);
      };
      const onClose = ({ detail }: { detail: PeerManagerEvents['close'] }) => {
        if (detail.peerId === peerId) finish(false);
      };
      const look = () => {
        if (this.peers.buffered(peerId)) timer = setTimeout(look, timeout);
        else finish(false);
      };
      let timer = setTimeout(look, timeout);
      this.addEventListener('stored', onStored);
      this.peers.addEventListener('close', onClose);
    });
  }

  /** Whether a file for this peer is being sent or waits. */
  isBusy(peerId: UserId): boolean {
    return this.active?.peerId === peerId || this.queue.some(job => job.peerId === peerId && this.isRegistered(job));
  }

  /** Sends what is queued, one file after the other. A second run beside a stale one is harmless: `active` belongs to one job. */
  async _pump(): Promise<void> {
    while (!this.active) {
      const job = this.queue.shift();
      if (!job) return;
      if (!this.isRegistered(job)) continue;
      if (!this.peers.bulkConnected(job.peerId)) {
        this.forget(job);
        job.reject(new Error('pair injoignable en direct'));
        this._announce('error', { id: job.id, peerId: job.peerId, reason: 'no_channel' });
        continue;
      }
      this.active = job;
      await this.send(job);
      this.forget(job);
      if (this.active === job) this.active = null;
    }
  }

  private async send(job: TransferJob): Promise<void> {
    const { id, peerId, blob, meta } = job;
    const { peers } = this;
    const sha256 = await empreinteBlob(blob);
    try {
      if (!this.isRegistered(job)) throw new Error('connexion perdue');
      const begin: TransferFrame = {
        t: 'xfer-begin',
        id,
        name: meta.name || 'fichier',
        mime: meta.mime || blob.type || 'application/octet-stream',
        size: blob.size,
        kind: meta.kind || 'file',
        sha256,
        ts: Date.now(),
      };
      if (!peers.sendControl(peerId, begin)) {
        job.reject(new Error('canal de transfert indisponible'));
        return;
      }
      await this.sendChunks(job, peers.setBufferedThreshold(peerId, LOW_WATER));
      const end: TransferFrame = { t: 'xfer-end', id, size: blob.size };
      peers.sendControl(peerId, end);
      job.resolve(id);
      this._announce('progress', { id, peerId, sent: blob.size, total: blob.size, direction: 'out', done: true });
    } catch (error) {
      job.reject(error as Error);
      this._announce('error', { id, peerId, reason: (error as Error).message });
    } finally {
      // After a closed link the threshold may already serve the next file for this peer.
      if (this.active === job) peers.setBufferedThreshold(peerId, 0);
    }
  }

  private async sendChunks(job: TransferJob, armed: boolean): Promise<void> {
    const { id, peerId, blob } = job;
    const { peers } = this;
    const total = blob.size;
    let step = new ArrayBuffer(0);
    for (let sent = 0; sent < total; ) {
      if (peers.buffered(peerId) > HIGH_WATER) {
        if (armed) await peers.waitDrain(peerId, DRAIN_TIMEOUT);
        else await this.pollDrain(peerId);
        this.proveCurrent(job);
      }
      if (sent % STEP === 0) {
        step = await blob.slice(sent, sent + STEP).arrayBuffer();
        this.proveCurrent(job);
      }
      const chunk = new Uint8Array(step, sent % STEP, Math.min(CHUNK_SIZE, total - sent));
      if (!peers.sendChunk(peerId, chunk)) throw new Error('envoi interrompu');
      sent += chunk.byteLength;
      if (sent % STEP === 0 || sent === total) {
        this._announce('progress', { id, peerId, sent, total, direction: 'out' });
      }
    }
  }

  /** For channels without a low-buffer signal. */
  private async pollDrain(peerId: UserId): Promise<void> {
    for (let polls = 0; polls < POLLS_MAX && this.peers.buffered(peerId) > HIGH_WATER; polls++) {
      await new Promise(resolve => setTimeout(resolve, POLL_INTERVAL));
    }
  }

  /** A link that went down and came back would otherwise carry the rest of a file that was given up. */
  private proveCurrent(job: TransferJob): void {
    if (!this.isRegistered(job) || !this.peers.bulkConnected(job.peerId)) throw new Error('connexion perdue');
  }

  private isRegistered(job: TransferJob): boolean {
    return this.outgoing.get(jobKey(job.peerId, job.id)) === job;
  }

  private forget(job: TransferJob): void {
    if (this.isRegistered(job)) this.outgoing.delete(jobKey(job.peerId, job.id));
  }

  _onControl(peerId: UserId, frame: TransferFrame | null): void {
    const id = frame?.id;
    if (typeof id !== 'string') return;
    if (frame?.t === 'xfer-begin') {
      if (!Number.isSafeInteger(frame.size) || frame.size < 0) return;
      this.incoming.set(peerId, { meta: frame, chunks: [], received: 0 });
      return;
    }
    if (frame?.t === 'xfer-stored') {
      this._announce('stored', { id, peerId });
      return;
    }
    const transfer = this.incoming.get(peerId);
    if (transfer?.meta.id !== id || (frame?.t !== 'xfer-end' && frame?.t !== 'xfer-cancel')) return;
    this.incoming.delete(peerId);
    if (frame.t === 'xfer-end') void this.finish(peerId, transfer);
  }

  _onBinary({ peerId, buffer }: PeerManagerEvents['binary']): void {
    const transfer = this.incoming.get(peerId);
    if (!transfer) return;
    const { chunks, meta } = transfer;
    transfer.received += buffer.byteLength;
    if (transfer.received <= Math.min(meta.size, MAX_FILE_SIZE)) chunks.push(buffer);
    else chunks.length = 0;
    if (transfer.received % STEP === 0 || transfer.received >= meta.size) {
      this._announce('progress', { id: meta.id, peerId, sent: transfer.received, total: meta.size, direction: 'in' });
    }
  }

  private async finish(peerId: UserId, { meta, chunks, received }: IncomingTransfer): Promise<void> {
    const { id } = meta;
    if (received !== meta.size || received > MAX_FILE_SIZE) {
      this._announce('error', { id, peerId, reason: 'taille_reçue_différente', recu: received, attendu: meta.size, meta });
      return;
    }
    const blob = new Blob(chunks, { type: meta.mime || 'application/octet-stream' });
    const recu = meta.sha256 ? await empreinteBlob(blob) : null;
    if (recu && recu !== meta.sha256) {
      this._announce('error', { id, peerId, reason: 'empreinte_différente', recu, attendu: meta.sha256!, meta });
      return;
    }
    this._announce('complete', { id, peerId, blob, meta });
  }

  _onPeerClose(peerId: UserId): void {
    for (const job of [...this.outgoing.values()]) {
      if (job.peerId !== peerId) continue;
      this.forget(job);
      job.reject(new Error('pair déconnecté'));
    }
    this.incoming.delete(peerId);
    if (this.active?.peerId === peerId) this.active = null;
    void this._pump();
  }
}
