/** The store's life with the server: going online, what each new connection begins, and what the server says by itself. */
import { sign, verify } from '../transport/crypto.ts';
import { db, STORES } from '../transport/db.ts';
import { type ApiError, Net, type NetEvents } from '../transport/net.ts';
import type { UserId } from '../transport/protocol.ts';
import { PeerManager } from '../transport/rtc.ts';
import { TransferManager } from '../transport/transfer.ts';
import { isPassing } from './chats.ts';
import { localAccount } from './proprietaire.ts';
import type { App } from './store.ts';
import type { AccessEnd, Contact, IceServerEntry, ServerConfig } from './types.ts';

const ICE_FRESH = 30 * 60_000;
const NEXT_ATTEMPT = 20_000;
/** The kv value that keeps `accessEnded`. */
export const ACCESS_ENDED = 'finAcces';

/** For steps that must not hold up or end what follows them. */
async function withoutBlocking(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.warn('[kelvo] étape de connexion échouée', error);
  }
}

export function _net(app: App): Net {
  if (app.net) return app.net;
  const net = new Net();
  app.net = net;
  // After a logout the closing socket still speaks, but no longer for this account.
  const on = <K extends keyof NetEvents>(type: K, handle: (detail: NetEvents[K]) => void) =>
    net.addEventListener(type, ({ detail }) => {
      if (app.net === net) handle(detail);
    });
  on('suspended', frame => {
    app._setStatus('offline');
    app._announce('suspended', frame);
  });
  on('limited', frame => app._announce('limited', frame));
  on('error', ({ code }) => {
    if (isEnd(code)) endAccess(app, net, code);
  });
  on('ready', frame => void onReady(app, net, frame));
  on('status', ({ status }) => {
    if (status !== 'offline' && status !== 'connecting') return;
    app._mail.endConnection();
    app._setStatus(status);
  });
  let renewal: Promise<string | null> | null = null;
  net.renew = () => {
    renewal ??= authenticateAgain(app, net).finally(() => {
      renewal = null;
    });
    return renewal;
  };
  on('auth-required', () => {
    net.renew?.().catch(error => console.warn('[kelvo] réauthentification impossible', error));
  });
  const seen = new Set<Contact>();
  on('presence', frame => {
    const contact = onPresence(app, frame);
    if (!contact) return;
    // The server answers for all contacts at once: they are written at once too.
    if (!seen.size) queueMicrotask(() => void withoutBlocking(() => keepPresence(app, seen)));
    seen.add(contact);
  });
  on('profile', profile => void withoutBlocking(() => app._applyProfile(profile)));
  on('envelope', ({ env, seq }) => void withoutBlocking(() => app._onEnvelope(env, null, seq)));
  on('call-declined', frame => app._announce('call-declined', frame));
  on('blob', ({ id }) => void withoutBlocking(() => app._continueDownloads(id)));
  on('pair-join', frame => app._announce('pair-join', frame));
  return net;
}

const isEnd = (code: unknown): code is AccessEnd => code === 'device_removed' || code === 'account_deleted';

/**
 * Another device has removed this one, or the account is no more: nothing is tried again until somebody signs in here anew. The keys
 * stay: they may be the only ones, and a server's word must not cost an account.
 */
function endAccess(app: App, net: Net, reason: AccessEnd): void {
  app.accessEnded = reason;
  app.token = null;
  net.token = null;
  app._mail.stop();
  net.disconnect();
  app.peers?.closeAll();
  app.status = 'offline';
  app._announce('state'); // it may have been offline before, for another reason
  app._announce('access-ended');
  // In this order: a device without a token that does not know of its end would sign in as a new one.
  void withoutBlocking(async () => {
    await db.kvSet(ACCESS_ENDED, reason);
    await db.kvDel('token');
    await app._giveUpWaiting();
  });
}

/** Proves the keys to the server; a refusal that no attempt can mend is the last one. */
async function signIn(app: App, net: Net): Promise<void> {
  try {
    await app.login();
  } catch (error) {
    const { message } = error as ApiError;
    if (isEnd(message) && app.net === net) endAccess(app, net, message);
    if (message === 'invite_required') app._announce('invite-required');
    throw error;
  }
}

export async function connect(app: App): Promise<App> {
  localAccount(app);
  void db.persist();
  const net = app._net();
  if (app.accessEnded) {
    endAccess(app, net, app.accessEnded);
    throw new Error(app.accessEnded);
  }
  if (!net.isOnline) app._setStatus('connecting');
  prepareDirectLinks(app, net);
  if (!app.token) await signIn(app, net).catch(error => tryLater(app, net, error));
  if (app.net !== net || !app.me) return app;
  prepareDirectLinks(app, net);
  const started = await net.connect({ token: app.token, id: app.me.id, device: app.device });
  // The socket that is already there announces nothing.
  if (!started && net.isOnline && app.net === net) app._setStatus('online');
  void withoutBlocking(() => app._entretienStockage());
  return app;
}

/** The link comes back by itself once it has a token; until then a server that does not answer is asked again from here. */
function tryLater(app: App, net: Net, error: ApiError): never {
  const mail = app._mail;
  clearTimeout(mail.connectionTimer);
  if (error.offline || (error.status ?? 0) >= 500) {
    mail.connectionTimer = setTimeout(() => {
      if (app.net === net && app.me && !app.token) app.connect().catch(() => {}); // which has planned the next attempt
    }, NEXT_ATTEMPT);
  }
  throw error;
}

/** Makes the managers of direct links and transfers, and makes them anew when a login has given the account another id. */
function prepareDirectLinks(app: App, net: Net): void {
  const selfId = app.me!.id;
  if (app.peers?.selfId === selfId && app.peers.net === net) return;
  app.peers?.closeAll();
  const peers: PeerManager = new PeerManager({
    selfId,
    net,
    iceServers: app.serverConfig?.iceServers,
    accepte: peerId => app.peers === peers && mayBeLinked(app, peerId),
    identity: {
      sign: text => sign(localAccount(app).identity.sign.private, text),
      verify: async (peerId, text, signature) => {
        const key = app.findContact(peerId)?.signPub;
        return !!key && verify(key, text, signature);
      },
    },
  });
  app.peers = peers;
  app.transfers = new TransferManager({ peers });
  app._transfersWired = false;
  app._wireTransfers();
}

/** A direct link shows the user's network addresses: not to strangers, nor to someone who has only asked to be a contact. */
function mayBeLinked(app: App, peerId: UserId): boolean {
  const contact = app.findContact(peerId);
  if (!contact || contact.blocked || isPassing(app, contact)) return false;
  // Nor to whom the user has removed or refused, though both are in a group
  const { parted } = app._mail.serverList;
  return Boolean(contact.added || contact.outgoingRequest || (!contact.incomingRequest && parted && !parted.has(peerId)));
}

/** Answers the next token. Whoever has none was signed out meanwhile, and must not come back as a new device. */
async function authenticateAgain(app: App, net: Net): Promise<string | null> {
  if (app.net !== net || !app.me || !app.token) return null;
  await signIn(app, net);
  if (app.net !== net || !app.me) return null;
  prepareDirectLinks(app, net);
  void net.connect({ token: app.token, id: app.me.id, device: app.device });
  return app.token;
}

async function onReady(app: App, net: Net, frame: ServerConfig): Promise<void> {
  app.serverConfig = frame;
  app._mail.clock.hear(frame.now, net._openedAt);
  app._mail.connectedAt = performance.now();
  if (frame.legal) app.legal = frame.legal;
  if (frame.terms) app.terms = frame.terms;
  app._announce('legal', { legal: app.legal, terms: app.terms });
  if (Array.isArray(frame.iceServers)) app.iceFetchedAt = Date.now();
  app._setStatus('online');
  // The answers warm the direct links: one to each contact who is there, not hundreds to those who are not.
  net.subscribePresence([...app.contacts.keys()]);
  void withoutBlocking(() => app._repeatRemovals());
  void withoutBlocking(() => app._syncBinding());
  void withoutBlocking(() => app.refreshContactKeys());
  await withoutBlocking(() => app.pullMailbox());
  void withoutBlocking(() => app._repeatBlocks()); // another device may have changed its mind since
  void withoutBlocking(() => app._bringPhotos());
  void withoutBlocking(() => app._recogniseAccepted());
  await withoutBlocking(() => app._flushOutbox());
  await withoutBlocking(() => app.reprendreDepots());
}

/** Returns the contact whose record has changed. */
function onPresence(app: App, { id, online, lastSeen, parted }: NetEvents['presence']): Contact | null {
  const present = Boolean(online);
  const former = app.presence.get(id);
  app.presence.set(id, { online: present, lastSeen: lastSeen ?? null, parted });
  const contact = app.contacts.get(id);
  const changed = contact && (contact.online !== present || (lastSeen && contact.lastSeen !== lastSeen));
  if (changed) {
    contact.online = present;
    contact.lastSeen = lastSeen || contact.lastSeen;
  }
  // The link can outlive the peer's page by tens of seconds, and would swallow what is written.
  const isParted = former && 'parted' in former && former.parted !== parted; // a link that has just opened knows of no mark yet
  if (!present || isParted) app.peers?.close(id);
  if (present && contact?.added) app.peers?.warmup(id);
  app._announce('presence', { id, online, lastSeen, isParted });
  return changed ? contact : null;
}

async function keepPresence(app: App, seen: Set<Contact>): Promise<void> {
  const contacts = [...seen].filter(contact => app.contacts.get(contact.id) === contact);
  seen.clear();
  await db.putMany(STORES.CONTACTS, contacts);
}

export async function refreshIceServers(app: App, { maxAge = ICE_FRESH }: { maxAge?: number } = {}): Promise<IceServerEntry[]> {
  const now = Date.now();
  const held = app.serverConfig?.iceServers;
  if (held?.length && now - app.iceFetchedAt < maxAge) return held;
  try {
    if (!app.net) throw new Error('aucune liaison avec le serveur');
    const config = await app.net.api<ServerConfig | null>('/api/config');
    app.serverConfig = { ...app.serverConfig, ...config };
    app.iceFetchedAt = now;
    if (config?.iceServers?.length) app.peers?.setIceServers(config.iceServers);
  } catch (error) {
    console.warn('[kelvo] serveurs ICE non rafraîchis', (error as Error).message);
  }
  return app.serverConfig?.iceServers ?? [];
}
