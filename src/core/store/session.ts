/** The beginning and the end of an account's time on this device. */
import { appareil } from '../native/device.ts';
import { db } from '../transport/db.ts';
import { PULL_BEGUN, PULL_COMPLETE } from './clocks.ts';
import { ACCESS_ENDED } from './connection.ts';
import { countLast, recountUnread } from './history.ts';
import { followPages } from './pages.ts';
import { rememberOwner } from './proprietaire.ts';
import { DEFAULT_SETTINGS } from './settings.ts';
import type { App } from './store.ts';
import type { AccessEnd, Account, Settings } from './types.ts';

const PURGE_INTERVAL = 60_000;

export async function init(app: App): Promise<Account | null> {
  const loading = load(app);
  followPages(app, loading);
  await loading;
  // What could not be deleted now is met again by the next purge.
  const purge = () => app._purgerEphemeres().catch(() => {});
  await purge();
  app._minuteurEphemeres ??= setInterval(purge, PURGE_INTERVAL);
  app._announce('state');
  return app.me;
}

async function load(app: App): Promise<void> {
  app.settings = { ...DEFAULT_SETTINGS, ...(await db.kvGet<Partial<Settings>>('settings')) };
  app._surveillerEconomie();
  // Without it the server lists this device under no name; nothing else is lost.
  app.device = await appareil().catch(() => null);
  app.pendingInviteCode = (await db.kvGet<string>('inviteCode')) || '';
  app.mailboxSeq = Number(await db.kvGet('mailboxSeq')) || 0;
  const isHalfRead = (await db.kvGet<number>(PULL_BEGUN, 0)) > (await db.kvGet<number>(PULL_COMPLETE, 0));
  if (isHalfRead) app._mail.behindSince = performance.now();
  const account = await db.kvGet<Account>('identity');
  if (account?.id) {
    app.me = account;
    app.token = await db.kvGet<string>('token');
    app.status = 'idle';
  } else {
    app.status = 'unauthenticated';
  }
  // After the token: another page that ends the access notes this first, and takes the token away last.
  app.accessEnded = await db.kvGet<AccessEnd>(ACCESS_ENDED);
  await app._loadContacts();
  await app._loadChats();
  await recountUnread(app).catch(() => {}); // a count that stays too high is no reason not to start
  await countLast(app).catch(() => {});
}

/** Ends every link of the account; a later connection builds them again. */
function closeLinks(app: App): void {
  app._stopDeliveryWatch();
  app._mail.stop();
  app._groups.stop();
  app.net?.disconnect();
  app.peers?.closeAll();
  app.net = null;
  app.peers = null;
  app.transfers = null;
  app._transfersWired = false;
  app._bindingSynced = false;
  app._keysRefreshedAt = 0;
}

function signedOut(app: App): void {
  app.status = 'unauthenticated';
  app.accessEnded = null;
  app._announce('state');
}

export async function logout(app: App): Promise<void> {
  const { me, accessEnded } = app;
  if (accessEnded) await app._giveUpWaiting(); // what was done since
  closeLinks(app);
  app.me = null;
  app.token = null;
  if (me) await rememberOwner(me.identity.sign.public);
  await db.kvDel('identity');
  await db.kvDel('token');
  await db.kvDel(ACCESS_ENDED);
  if (accessEnded) await db.kvDel('deviceId'); // whoever signs in here again does so on a new device
  signedOut(app);
}

/** The settings that do not speak for an account: neither its notifications nor the lock of the person who leaves. */
function withoutAccount(settings: Settings): Settings {
  const kept = Object.entries(settings).filter(([key]) => key !== 'push' && !key.startsWith('appLock'));
  return Object.fromEntries(kept) as unknown as Settings;
}

export async function wipeAll(app: App): Promise<void> {
  closeLinks(app);
  await db.wipe();
  const { contacts, chats, messages, presence, typing, _deletedGroups } = app;
  for (const records of [contacts, chats, messages, presence, typing, _deletedGroups]) records.clear();
  Object.assign(app, {
    me: null,
    token: null,
    terms: null,
    settings: withoutAccount(app.settings),
    pendingInviteCode: '',
    mailboxSeq: 0,
    outboxCount: 0,
    envelopeDrops: [],
    activeChatId: null,
    pendingCallIntent: null,
    _octetsFichiers: 0,
  } satisfies Partial<App>);
  app._forgetMail();
  signedOut(app);
}
