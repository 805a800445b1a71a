/** Attachments over direct links: what arrives is matched with the message that announced it. */
import { formatBytes, MAX_FILE_SIZE, type UserId } from '../../transport/protocol.ts';
import type { TransferEvents } from '../../transport/transfer.ts';
import { Queues } from '../queues.ts';
import type { App } from '../store.ts';
import type { Attachment } from '../types.ts';
import { acceptsFile, awaitsFile, hasFile } from './attachments.ts';
import { arrivals, keepFile, MAX_FICHIERS_OCTETS, makeRoom } from './storage.ts';

/** How long a file that was quicker than its message waits for it. */
const MESSAGE_AWAITED = 30_000;

/** How long the sender waits, while data is saved, to hear that a file is stored which has left the channel. */
const ANSWER_AWAITED = 120_000;

/** Each received file is weighed against the budget after the one before it is counted. */
const receptions = new Queues();
/** Bytes of the files that wait for their messages. */
let ahead = 0;
/** How many of them each person has: every message that arrives looks for all of them. */
const filesAhead = new Map<UserId, number>();
const FILES_AHEAD_MAX = 20;

/** Failed sends whose notice was shown: the end of the link and the end of the send both tell of one interruption. */
const reported = new Set<string>();

export function _wireTransfers(app: App): void {
  const { peers, transfers } = app;
  if (app._transfersWired || !peers || !transfers) return;
  app._transfersWired = true;

  peers.addEventListener('message', ({ detail: { peerId, payload } }) => {
    if (payload?.t === 'env') {
      app._onEnvelope(payload.env, peerId).catch(error => console.error('[kelvo] enveloppe directe non traitée', peerId, error));
    } else if (payload?.t === 'presence') notePresence(app, peerId);
  });
  peers.addEventListener('open', ({ detail: { peerId } }) => {
    if (!app.presence.has(peerId)) app.net?.subscribePresence([peerId]); // else nobody says when the link has to end
    notePresence(app, peerId);
    app._announce('presence', { id: peerId, online: true });
    app._flushOutbox(peerId).catch(error => console.warn('[kelvo] boîte d’envoi non vidée', error));
  });
  peers.addEventListener('close', ({ detail }) => app._announce('link', detail));
  peers.addEventListener('state', ({ detail }) => app._announce('link', detail));

  transfers.addEventListener('progress', ({ detail }) => app._announce('transfer', { ...detail, phase: 'progress' }));
  transfers.addEventListener('error', ({ detail }) => {
    app._announce('transfer', { ...detail, phase: 'error' });
    if (detail.reason === 'empreinte_différente' || detail.reason === 'taille_reçue_différente') {
      if (app._mail.transferNotices.take(detail.peerId)) app._toast('error', 'transfer-corrupted');
    } else reportFailure(app, detail.peerId, detail.id);
  });
  transfers.addEventListener('complete', async ({ detail }) => {
    if (hasFile(app, detail.peerId, detail.id)) return transfers.confirm(detail.peerId, detail.id);
    if (!(await receivedMessage(app, detail))) return;
    await receptions.inOrder('', async () => {
      if (app.transfers === transfers) await receive(app, detail);
    });
  });
}

function notePresence(app: App, peerId: UserId): void {
  app.presence.set(peerId, { ...app.presence.get(peerId), online: true, lastSeen: Date.now() });
}

function reportFailure(app: App, peerId: UserId, id: string): void {
  const sending = `${peerId}:${id}`;
  if (reported.has(sending)) return;
  reported.add(sending);
  if (app._mail.transferNotices.take(peerId)) app._toast('error', 'transfer-failed');
}

/** Whether this peer announced the file in a message. The message takes another road, so it may arrive a little later. */
async function receivedMessage(app: App, { id, peerId, blob }: TransferEvents['complete']): Promise<boolean> {
  const expected = () => awaitsFile(app, peerId, id).length > 0;
  const others = filesAhead.get(peerId) ?? 0;
  if (expected() || others >= FILES_AHEAD_MAX || ahead + blob.size > MAX_FILE_SIZE) return expected();
  filesAhead.set(peerId, others + 1);
  ahead += blob.size;
  await new Promise<void>(resolve => {
    const finish = () => {
      clearTimeout(timer);
      app.removeEventListener('message', verifyFile);
      resolve();
    };
    const verifyFile = () => {
      if (expected()) finish();
    };
    const timer = setTimeout(finish, MESSAGE_AWAITED);
    app.addEventListener('message', verifyFile);
  });
  filesAhead.set(peerId, filesAhead.get(peerId)! - 1);
  ahead -= blob.size;
  return expected();
}

async function receive(app: App, { id, peerId, blob, meta }: TransferEvents['complete']): Promise<void> {
  const [message] = awaitsFile(app, peerId, id);
  if (!message) return;
  if (!(await makeRoom(app, blob.size))) {
    const [taille, limite] = [formatBytes(app._octetsFichiers), formatBytes(MAX_FICHIERS_OCTETS)];
    app._toast('error', 'transfer-quota', { taille, limite });
    app._announce('transfer', { id, peerId, phase: 'error', reason: 'quota' });
    return;
  }
  // The announcement is unchecked; the message has been.
  const { name, mime } = message.attachment!;
  const announced = { ...meta, name: textOf(meta.name) ?? name, mime: textOf(meta.mime) ?? mime };
  try {
    await arrivals.inOrder(id, async () => {
      if (!awaitsFile(app, peerId, id).length) return; // the server's copy was quicker
      const place = await keepFile(app, id, blob, announced);
      await app._attachBlobToMessage(peerId, id, { id: place, size: blob.size });
    });
  } catch (error) {
    const cause = error as Error;
    const isFull = cause.name === 'QuotaExceededError' || /quota/i.test(cause.message);
    app._toast('error', isFull ? 'transfer-quota' : 'transfer-failed');
    console.warn('[kelvo] fichier reçu non enregistré', id, blob.size, cause.name, cause.message);
    return;
  }
  app.transfers?.confirm(peerId, id);
  app._announce('transfer', { id, peerId, phase: 'complete', meta: announced });
}

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null);

/** True once the file has left; while data is saved, and nothing else brings it, once the peer has said that it is stored. */
export async function _sendBlobToPeer(
  app: App,
  peerId: UserId,
  attachment: Attachment,
  blob: Blob,
  kind: string,
): Promise<boolean> {
  const { id, name, mime } = attachment;
  const mustArrive = app.economieActif();
  if (!acceptsFile(app, peerId) || !app.transfers) {
    app.peers?.warmup(peerId);
    app._toast('warning', 'attachment-needs-p2p');
    return false;
  }
  reported.delete(`${peerId}:${id}`);
  try {
    const { transfers } = app;
    await transfers.sendFile(peerId, blob, { id, name, mime, kind });
    return !mustArrive || (await transfers.isStored(peerId, id, ANSWER_AWAITED));
  } catch (error) {
    console.warn('[kelvo] transfert échoué', (error as Error).message);
    reportFailure(app, peerId, id);
    return false;
  }
}
