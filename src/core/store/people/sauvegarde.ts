/**
 * The account's two exports, sealed with a password: the key backup (profile, keys, contacts) and the history archive
 * (everything). A key backup installs an account, an archive is merged into what the device holds; neither deletes anything, and an
 * old file undoes nothing.
 */
import { messageExpire } from '../../extras/status-rule.ts';
import {
  decryptArchive,
  decryptBackup,
  encryptArchive,
  encryptBackup,
  type HistoryArchive,
  type IdentityKeys,
  type SealedBackup,
  sign,
  verify,
} from '../../transport/crypto.ts';

import { db, STORES, type StoredFile } from '../../transport/db.ts';
import { b64ToBytes, bytesToB64, canonicalId } from '../../transport/protocol.ts';
import { readChats, replaceChats } from '../chat-records.ts';
import { ARCHIVE_READ, DEPOSIT_KEPT, isAhead, PULL_COMPLETE } from '../clocks.ts';
import { nameDated } from '../dated.ts';
import { previewOf } from '../messages.ts';
import { eraseFormerAccount, localAccount, mustErase, rememberOwner } from '../proprietaire.ts';
import { checkQuotes } from '../quotes.ts';
import type { App } from '../store.ts';
import type { Account, AccountFace, BackupPayload, Chat, Contact, ImportCounts, Message, Settings } from '../types.ts';
import { requireOpening } from './account.ts';
import { readPartings } from './contact-requests.ts';
import { adoptPartings, stillKnown } from './old-files.ts';

const FILES_MAX = 25 * 1024 * 1024;
/** Messages written at once: one by one, a long history would take minutes. */
const BATCH = 500;

interface HistoryPayload {
  format: 'kelvo-history-v1';
  exportedAt: number;
  me: Pick<Account, 'id' | 'name' | 'avatar' | 'bio' | 'createdAt'>;
  identity: IdentityKeys;
  settings: Settings;
  contacts: Contact[];
  chats: Chat[];
  messages: Message[];
  files: { id: string; name: string; mime: string; size: number; data: string }[];
  skippedFiles: number;
  /** The mailbox up to here is in these records. Read anew, it would bring back what was deleted since. */
  mailboxSeq?: number;
  partings?: BackupPayload['partings'];
}
export interface Accord {
  /** The person agrees that another account's records on this device are erased. */
  effacer?: boolean;
  /** Told whose account it is before anything of it is installed; fails where the person does not want it. */
  reconnaitre?: (account: AccountFace) => Promise<void>;
}

/** The key backup before it is sealed. */
export async function chargeUtileSauvegarde(app: App): Promise<BackupPayload> {
  const { id, name, avatar, bio, identity, createdAt } = localAccount(app);
  return {
    id,
    name,
    avatar,
    bio,
    identity,
    createdAt,
    exportedAt: Date.now(),
    contacts: [...app.contacts.values()],
    partings: await readPartings(),
  };
}

export async function exporterSauvegarde(app: App, password: string): Promise<SealedBackup> {
  return encryptBackup(await chargeUtileSauvegarde(app), password);
}

export async function exporterHistorique(
  app: App,
  password: string,
  { includeFiles = true, maxBytes = FILES_MAX }: { includeFiles?: boolean; maxBytes?: number } = {},
): Promise<HistoryArchive> {
  const { id, name, avatar, bio, identity, createdAt } = localAccount(app);
  const { mailboxSeq } = app; // before the records are read: what comes meanwhile is read again
  const [chats, messages, contacts] = await Promise.all([readChats(), db.getAll(STORES.MESSAGES), db.getAll(STORES.CONTACTS)]);
  await checkQuotes(app, messages); // also those that no screen has loaded since
  const { files, skippedFiles } = includeFiles ? await chooseFiles(maxBytes) : { files: [], skippedFiles: 0 };
  const payload: HistoryPayload = {
    format: 'kelvo-history-v1',
    exportedAt: Date.now(),
    me: { id, name, avatar, bio, createdAt },
    identity,
    settings: app.settings,
    contacts,
    chats,
    messages,
    files: await Promise.all(files.map(wrap)),
    skippedFiles,
    mailboxSeq,
    partings: await readPartings(),
  };
  return { ...(await encryptArchive(payload, password)), skippedFiles };
}

/** The files that fit, in key order: after one that is too large, a smaller one may still find room. */
async function chooseFiles(maxBytes: number): Promise<{ files: StoredFile[]; skippedFiles: number }> {
  const files: StoredFile[] = [];
  let total = 0;
  let skippedFiles = 0;
  await db.scan(STORES.FILES, file => {
    const weight = file.blob?.size ?? file.size ?? 0;
    if (total + weight > maxBytes) {
      skippedFiles += 1;
    } else {
      total += weight;
      files.push(file);
    }
  });
  return { files, skippedFiles };
}

async function wrap({ id, name, mime, size, blob }: StoredFile): Promise<HistoryPayload['files'][number]> {
  return { id, name, mime, size, data: bytesToB64(await blob.arrayBuffer()) };
}

/** An invitation code for the server that has to make the account anew; it stays whatever becomes of the restore. */
async function keepInvite(app: App, inviteCode: string): Promise<void> {
  if (!inviteCode) return;
  app.pendingInviteCode = inviteCode;
  await db.kvSet('inviteCode', inviteCode);
}

/** Opens the account again on a server that no longer knows it, and wants an invitation. */
export async function reopenAccount(app: App, inviteCode: string): Promise<void> {
  await keepInvite(app, inviteCode);
  await app.login();
  await app.connect();
}

/** Whether a file is the signed-in account's own. Only the private key proves it: others know the rest. */
const isOwn = (account: Account, identity: IdentityKeys) => identity.sign.private.d === account.identity.sign.private.d;

const PROOF = 'kelvo/own-keys/v1';

/**
 * Whether the private signing key is that of the public one. Everybody knows the public key of a person, and a device gives the records of
 * whoever has signed out to the account that bears it.
 */
const isPair = async ({ sign: keys }: IdentityKeys) =>
  verify(keys.public, PROOF, await sign(keys.private, PROOF).catch(() => ''));

const belongsTo = (archive: string, local: string) =>
  Object.assign(
    new Error(
      `cette archive appartient à ${archive} alors que cet appareil utilise ${local} — utilisez l’onglet « Restaurer » de l’écran d’accueil`,
    ),
    { code: 'autre_compte' },
  );

/** Makes `account` the one of this device; without a token, the next login proves its keys to the server. */
async function install(app: App, account: Account): Promise<void> {
  await db.kvDel('token');
  await db.kvSet('identity', account);
  app.me = account;
  app.token = null;
  app.status = 'idle';
}

/** Merges another device's archive: everything in it is newer than what this device holds. */
export async function importerHistorique(
  app: App,
  archive: HistoryArchive,
  password: string,
  inviteCode = '',
  accord: Accord = {},
): Promise<ImportCounts> {
  const payload: HistoryPayload = await decryptArchive(archive, password);
  return adopt(app, payload, inviteCode, accord, () => takeOver(app, payload, payload.settings));
}

/** Merges an archive that was kept as a file. What came later than it stays as it is, and so does the lock of this device. */
async function restoreFile(
  app: App,
  archive: HistoryArchive,
  password: string,
  inviteCode: string,
  accord: Accord,
): Promise<ImportCounts> {
  const payload: HistoryPayload = await decryptArchive(archive, password);
  const isSignedIn = app.isReady && app.token !== null;
  return adopt(app, payload, inviteCode, accord, async () => {
    payload.contacts = await stillKnown(payload.contacts ?? []); // now: another account's partings are erased
    const settings = withoutLock(payload.settings);
    if (isSignedIn || (await isOutdated(payload))) return merge(app, payload, { ...(await missing(app, payload)), settings });
    return takeOver(app, payload, settings);
  });
}

/** Takes every record as the archive has it, and goes on where its device was in the mailbox. */
async function takeOver(app: App, payload: HistoryPayload, settings: Partial<Settings>): Promise<ImportCounts> {
  const counts = await merge(app, payload, { ...payload, settings });
  const seq = Number(payload.mailboxSeq) || 0;
  if (seq > app.mailboxSeq) {
    app.mailboxSeq = seq;
    await db.kvSet('mailboxSeq', seq);
  }
  return counts;
}

/** Whether this device has read its mailbox since the export was made: then its own records are the newer ones. */
async function isOutdated({ exportedAt }: { exportedAt?: number }): Promise<boolean> {
  return (exportedAt ?? 0) < (await db.kvGet<number>(PULL_COMPLETE, 0));
}

/**
 * Brings an archive's records onto the device of its account. Where none is signed in, the archive's account comes last: a page that is
 * closed before opens on the entry screen, and not with a part of the messages.
 */
async function adopt(
  app: App,
  { me, identity }: HistoryPayload,
  inviteCode: string,
  { effacer, reconnaitre }: Accord,
  bring: () => Promise<ImportCounts>,
): Promise<ImportCounts> {
  if (!identity?.sign?.private) throw new Error('archive incomplète');
  if (reconnaitre) {
    const id = canonicalId(me?.id); // one that only looks like the person's own is unknown to the server, which then goes by the keys
    if (!id) throw new Error('archive incomplète');
    await reconnaitre({ id, name: me.name, avatar: me.avatar });
  }
  await keepInvite(app, inviteCode);
  if (app.me) {
    if ((me?.id && me.id !== app.me.id) || !isOwn(app.me, identity)) throw belongsTo(me?.id || 'un autre compte', app.me.id);
    const counts = await bring();
    if (app.net?.isOnline) void app.pullMailbox(); // what the archive brought may be out of date
    checkContacts(app);
    return counts;
  }
  if (!(await isPair(identity))) throw new Error('archive incomplète');
  if (await mustErase(app, identity.sign.public, effacer)) {
    await requireOpening(app, { ...me, identity });
    await eraseFormerAccount(app);
    await keepInvite(app, inviteCode);
  }
  await rememberOwner(identity.sign.public);
  const counts = await bring();
  await install(app, {
    id: me?.id,
    name: me?.name || 'Utilisateur Kelvo',
    avatar: me?.avatar || null,
    bio: me?.bio || '',
    identity,
    createdAt: me?.createdAt || Date.now(),
    restoredAt: Date.now(),
  });
  app._announce('state');
  return counts;
}

/** Whom an old file has brought back may be blocked or removed: otherwise the next connection asks. */
function checkContacts(app: App): void {
  if (app.net?.isOnline) app._recogniseAccepted().catch(error => console.warn('[kelvo] contacts non vérifiés', error));
}

type Records = Partial<Pick<HistoryPayload, 'contacts' | 'chats' | 'messages' | 'files'>> & { settings?: Partial<Settings> };

const withoutLock = (settings: Settings): Partial<Settings> =>
  Object.fromEntries(Object.entries(settings ?? {}).filter(([key]) => !key.startsWith('appLock')));

/** The records of an archive that this device does not hold. A message that still waits for its file takes the archive's. */
async function missing(app: App, { contacts = [], chats = [], messages = [], files = [] }: HistoryPayload): Promise<Records> {
  const absent: Message[] = [];
  const unnamed = new Set<string>();
  const carried = new Set(files.map(({ id }) => id));
  for (const batch of batches(messages)) {
    const held = await db.getMany(
      STORES.MESSAGES,
      batch.map(({ id }) => id),
    );
    for (const [index, message] of batch.entries()) {
      const here = held[index];
      const { attachment } = message;
      if (!here) absent.push(message);
      else if (here.attachment?.pending && attachment && carried.has(attachment.id)) absent.push({ ...here, attachment });
      else if (attachment && attachment.id !== here.attachment?.id) unnamed.add(attachment.id);
    }
  }
  const stored = await db.getMany(STORES.FILES, [...carried]);
  const kept = new Set(stored.map(file => file?.id));
  return {
    contacts: contacts.filter(({ id }) => !app.contacts.has(id)),
    chats: chats.filter(({ id }) => !app.chats.has(id)),
    messages: absent,
    // A file whose message was deleted since is not brought back
    files: files.filter(({ id }) => !kept.has(id) && !unnamed.has(id)),
  };
}

function* batches<T>(records: T[]): Generator<T[]> {
  for (let at = 0; at < records.length; at += BATCH) yield records.slice(at, at + BATCH);
}

/** Writes records over those held. A status that has expired stays gone; one that was withdrawn takes the place of what it said. */
async function merge(
  app: App,
  { skippedFiles = 0, partings }: HistoryPayload,
  { contacts = [], chats = [], messages: all = [], files = [], settings }: Records,
): Promise<ImportCounts> {
  const messages = all.filter(message => message.deleted || !messageExpire(message));
  const counts: ImportCounts = {
    messages: messages.length,
    chats: chats.filter(({ id }) => !app.chats.has(id)).length,
    contacts: contacts.filter(({ id }) => !app.contacts.has(id)).length,
    files: files.length,
    skippedFiles,
  };
  await adoptPartings(partings);
  await db.putMany(STORES.CONTACTS, contacts);
  for (const contact of contacts) app.contacts.set(contact.id, contact);
  if (chats.length) await db.kvSet(ARCHIVE_READ, true);
  await replaceChats(chats);
  for (const chat of chats) app.chats.set(chat.id, chat);
  for (const { id, name, mime, size, data } of files) {
    await db.putFile(id, new Blob([b64ToBytes(data)], { type: mime || 'application/octet-stream' }), { name, mime, size });
  }
  const wanted = await fetchable(messages);
  for (const batch of batches(messages)) {
    await nameDated(batch);
    await db.putMany(
      STORES.MESSAGES,
      batch.map(message =>
        wanted.has(message) ? { ...message, attachment: { ...message.attachment!, pending: true } } : message,
      ),
    );
  }
  await renewPreviews(app, messages);
  if (settings) await app.saveSettings(settings);

  app.messages.clear();
  app._announce('contacts');
  app._announce('chats');
  app._announce('state');
  return counts;
}

/** The messages whose file did not come along, and which the server may still have: the next connection fetches it. */
async function fetchable(messages: Message[]): Promise<Set<Message>> {
  const since = Date.now() - DEPOSIT_KEPT;
  const deposited = messages.filter(({ ts, attachment }) => ts > since && attachment?.depot && !attachment.pending);
  const files = await db.getMany(
    STORES.FILES,
    deposited.map(({ attachment }) => attachment!.id),
  );
  return new Set(deposited.filter((_, index) => !files[index]));
}

/** A conversation that was here with less in it shows the newest message that it has now. */
async function renewPreviews(app: App, messages: Message[]): Promise<void> {
  const renewed = new Set<Chat>();
  for (const message of messages) {
    const chat = app.chats.get(message.chatId);
    if (!chat || message.system || isAhead(message.ts) || message.ts <= (chat.lastMessage?.ts ?? 0)) continue;
    chat.lastMessage = previewOf(message);
    chat.updatedAt = Math.max(chat.updatedAt ?? 0, message.ts);
    renewed.add(chat);
  }
  await db.putMany(STORES.CHATS, renewed);
}

/** Takes either kind of sealed record. */
export async function restaurerSauvegarde(
  app: App,
  backup: SealedBackup | HistoryArchive,
  password: string,
  inviteCode = '',
  accord: Accord = {},
): Promise<Account | ImportCounts> {
  await keepInvite(app, inviteCode);
  if (backup?.format === 'kelvo-history-v1') return restoreFile(app, backup, password, inviteCode, accord);
  const account = await appliquerSauvegarde(app, await decryptBackup(backup, password), accord);
  // Erasing another account's records takes the code along.
  await keepInvite(app, inviteCode);
  return account;
}

/**
 * Installs the account of an opened key backup. On a device that is signed in the account stays as it is; another account's backup
 * is refused there. Contacts held here may have newer keys: a backup that is not newer itself only brings lost ones back.
 */
export async function appliquerSauvegarde(app: App, payload: BackupPayload, { effacer }: Accord = {}): Promise<Account> {
  const { id, name, avatar, bio, identity, createdAt, contacts = [], partings } = payload ?? {};
  if (!identity?.sign?.private || !identity.ecdh?.private) throw new Error('sauvegarde incomplète');
  const isOpen = app.me !== null;
  if (app.me) {
    if (!isOwn(app.me, identity)) throw belongsTo(id, app.me.id);
  } else {
    if (!(await isPair(identity))) throw new Error('sauvegarde incomplète');
    if (await mustErase(app, identity.sign.public, effacer)) {
      await requireOpening(app, payload);
      await eraseFormerAccount(app);
    }
    await rememberOwner(identity.sign.public);
  }
  const lostOnly = isOpen || (await isOutdated(payload));
  const brought = (await stillKnown(contacts)).filter(({ id }) => !lostOnly || !app.contacts.has(id));
  if (brought.length) await db.kvSet(ARCHIVE_READ, true);
  await adoptPartings(partings);
  for (const contact of brought) await app._putContact(contact);
  if (isOpen) checkContacts(app);
  else {
    await install(app, {
      id,
      name,
      avatar: avatar || null,
      bio: bio || '',
      identity,
      createdAt,
      restoredAt: Date.now(),
    });
  }
  app._announce('contacts');
  app._announce('state');
  return localAccount(app);
}
