/*
 * Drives whole App instances through the life of an account: sign-up, login, backup, archive,
 * vault, sign-out, removal of devices and deletion. The instances in a test share one local
 * database, so a new App that has run init stands for a reloaded page, and what it shows has come
 * from disk and not from the memory of the first. The database is wiped before each test. Requests
 * go through the real network code to a server unless a test replaces fetch or the api method, and
 * many cases check the order of steps: the server must agree before anything local is erased or
 * written.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { encryptArchive, encryptBackup, generateIdentity, newRecoveryCode } from '../../transport/crypto.ts';
import { db, STORES } from '../../transport/db.ts';
import { PULL_COMPLETE } from '../clocks.ts';
import { App } from '../store.ts';
import type { Chat, Contact, Message } from '../types.ts';

/**
 * Partial records behind casts, with the fields that the tests compare. The message points to the
 * chat by its id and has the same time, 1000, so that after a restore its text is what the chat
 * shows as last message.
 */
const contact = { id: 'kl-AAAA-2222', name: 'Noé', added: true } as Contact;
const chat = { id: 'dm_a', type: 'dm', name: 'Noé', updatedAt: 1000, unread: 2 } as Chat;
const message = { id: 'm_1', chatId: 'dm_a', ts: 1000, text: 'salut' } as Message;
/**
 * Random content, so that the comparison after a restore proves that the bytes themselves came
 * through. The length also serves as the size limit in the archive test: 3000 fits exactly, 4000
 * does not.
 */
const bytes = crypto.getRandomValues(new Uint8Array(3000));

/** A page that has just loaded on this device. */
async function load(): Promise<App> {
  const app = new App();
  await app.init();
  return app;
}

/**
 * Passes no `effacer`, so it suits a device without another account's records. Where some are
 * left, creation is refused with `autre_compte`; a test that needs a second person wipes or
 * deletes the first one beforehand.
 */
async function signUp(name = 'Ana'): Promise<App> {
  const app = await load();
  await app.createAccount({ name, age18: true });
  return app;
}

/**
 * Leaves one record of each kind, hence the counts of 1 further down. The chat and the message go
 * straight into the stores, so a test that looks at them through an app loads a new one first.
 */
async function keepRecords(app: App): Promise<void> {
  await app._putContact(contact);
  await db.put(STORES.CHATS, chat);
  await db.put(STORES.MESSAGES, message);
  await db.putFile('att_1', new Blob([bytes]), { name: 'a.bin', mime: 'image/png', size: bytes.length });
}

/**
 * For `.catch(code)`: a rejection becomes its code, which can be compared directly. A call that
 * succeeds by mistake yields its own result instead, and the comparison fails.
 */
const code = (error: { code?: string }) => error.code;

// Clears this device and not the server, where the accounts of earlier tests may still exist.
beforeEach(() => db.wipe());

test('a new account is there after a reload and proves itself to the server', async () => {
  const created = await signUp();
  const app = await load();
  expect(app.me).toEqual(created.me);
  expect(app).toMatchObject({ status: 'idle', isReady: true, token: created.token });
  // A login has the key read back from disk sign a fresh challenge, and the server answers with
  // another token. A different token therefore shows that the kept private key still works.
  expect(await app.login()).not.toBe(created.token);

  // After a reload the accepted terms are not known until chargerLegal has fetched them from the
  // server, so consent counts as outdated for that time.
  expect(app.consentementAJour()).toBe(false);
  await app.chargerLegal();
  expect(app.consentementAJour()).toBe(true);

  // Random, because the wipe before each test does not free a handle on the server: a fixed one
  // could still be taken from an earlier run.
  const handle = `ana.${Math.random().toString(36).slice(2, 10)}`;
  expect(await app.reserverPoignee(` @${handle.toUpperCase()} `)).toBe(handle);
  expect(await app.resoudrePoignee(`@${handle}`)).toMatchObject({ id: app.me!.id });
  expect((await load()).me?.handle).toBe(handle);
  await app.libererPoignee();
  await expect(app.resoudrePoignee(handle)).rejects.toMatchObject({ status: 404 });
});

test('what a network’s sign-in page answers for has not been done', async () => {
  const app = await signUp();
  // Object.assign changes app.me itself as well as what goes to disk, so the account has a handle
  // in memory that a wrongly believed release would remove.
  await db.kvSet('identity', Object.assign(app.me!, { handle: 'ana' }));
  const toast = vi.spyOn(app, '_toast');
  const done = [
    () => app.removeDevice('perdu'),
    () => app.revokeOtherDevices(),
    () => app.removePasskey('cle'),
    () => app.deleteVault(),
    () => app.reserverPoignee('autre'),
    () => app.libererPoignee(),
  ];
  // A Response without a status is a 200, so fetch reports success and the body alone gives the
  // page away. A new one is built for each request, since a body can be read just once.
  const network = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('<!doctype html>Bienvenue'));
  for (const change of done) await expect(change()).rejects.toMatchObject({ offline: true });
  network.mockRestore();
  // Neither the handle nor the screen may change: a success message here would tell the person
  // that a device or vault is gone while the server has heard nothing.
  expect([app.me!.handle, toast.mock.calls]).toEqual(['ana', []]);
});

test('a server that forgets the account and names no id for the new one costs nobody the keys', async () => {
  const app = await signUp();
  // The challenge gets a 404, which sends login on to register the same keys again. That answer
  // has a token but no id, and register rejects it before recreate has touched the id, the token
  // or the mailbox position.
  vi.spyOn(app._net(), 'api').mockImplementation(async path => {
    if (path === '/api/accounts') return { token: 'x' };
    throw Object.assign(new Error('account_unknown'), { status: 404 });
  });
  await expect(app.login()).rejects.toThrow('réponse du serveur illisible');
  expect((await load()).me).toEqual(app.me);
});

test('a refused creation leaves nothing behind', async () => {
  const app = await load();
  // The server turns down the version of the terms after the keys have been generated.
  // createAccount stores them after the answer, so a refusal leaves no identity on disk.
  await expect(app.createAccount({ name: 'Ana', termsVersion: '0.1' })).rejects.toThrow('terms_version');
  expect(app).toMatchObject({ me: null, token: null, status: 'unauthenticated' });
  expect(await db.kvGet('identity')).toBeNull();
});

test('an account that the server no longer knows goes on under its new id, with an unread mailbox', async () => {
  const app = await signUp();
  const id = app.me!.id;
  // Changed in memory alone, to an id that the server does not know. The challenge then fails with
  // 404 and the same keys are registered again, for which the server gives the id from the
  // sign-up.
  Object.assign(app, { me: { ...app.me!, id: 'kl-2222-2222' }, mailboxSeq: 500 });
  await app.login();
  // The position must fall back to 0: a new mailbox numbers from 1 again, and with 500 kept, its
  // first 500 entries would count as read.
  expect(app).toMatchObject({ me: { id }, recreatedFrom: 'kl-2222-2222', mailboxSeq: 0 });
  expect(await load()).toMatchObject({ me: { id }, token: app.token, mailboxSeq: 0 });
});

test('the server cannot have a statement of the account signed as a challenge', async () => {
  const app = await signUp();
  // One nonce has the prefix that the account's own statements carry, the other is JSON behind a
  // blank, which shows that leading white space does not get it past the check.
  for (const nonce of ['kelvo/v1/binding:x.y:x.y', ' {"v":1,"reporter":"kl-AAAA-2222"}']) {
    // Spying on a method that is already spied on returns the same spy, so it is reset for the
    // second nonce; otherwise the calls of both rounds would add up.
    const api = vi.spyOn(app._net(), 'api').mockReset().mockResolvedValue({ nonce });
    await expect(app.login()).rejects.toThrow('défi du serveur refusé');
    // One call means that the challenge was fetched and nothing was sent to be verified: the
    // refusal comes before the signature.
    expect(api).toHaveBeenCalledTimes(1);
  }
});

test('who signs out finds everything again; another account finds nothing and must agree to erase it', async () => {
  const app = await signUp();
  await keepRecords(app);
  // Two kinds of settings: the theme belongs to the device and outlives a change of account, while
  // push and the app lock must go with the account that set them.
  await app.saveSettings({ theme: 'dark', push: true, appLock: true, appLockHash: 'secret' });
  await db.kvSet('deviceId', 'this device');
  await db.kvSet('deviceKey', 'its key');
  // Exported before signing out, because the keys leave the device with the logout.
  const key = await app.exportBackup('mot de passe');
  const { me } = app;
  await app.logout();
  expect(app).toMatchObject({ me: null, token: null, net: null, status: 'unauthenticated' });

  const away = await load();
  expect(away.isReady).toBe(false);
  // A spy without a replacement lets requests through and counts them. The question of erasing
  // comes before registration, so a refused creation leaves no unused account on the server.
  const requests = vi.spyOn(globalThis, 'fetch');
  expect(await away.createAccount({ name: 'Léo' }).catch(code)).toBe('autre_compte');
  expect(requests).not.toHaveBeenCalled();
  await expect(away.restoreBackup(key, 'mauvais mot')).rejects.toThrow('mot de passe incorrect ou fichier altéré');

  // No `effacer` is needed here: the file carries the keys of the account whose records are on the
  // device, so nothing has to be erased.
  await away.restoreBackup(key, 'mot de passe');
  expect(away.me).toMatchObject({ id: me!.id, identity: me!.identity });
  // A key file brings back the identity and no session; the login that follows fetches a token.
  expect(away.token).toBeNull();
  await away.login();
  expect(await db.count(STORES.MESSAGES)).toBe(1);
  await away.logout();

  // A creation that the server refuses erases nothing, whatever was agreed to.
  await expect(away.createAccount({ name: 'Léo', termsVersion: '0', effacer: true })).rejects.toThrow('terms_version');
  expect(await db.count(STORES.MESSAGES)).toBe(1);
  // The same consent as in the refused attempt, now with terms that the server takes. The erasure
  // follows the server's answer, which is why the message was still there a moment ago.
  await away.createAccount({ name: 'Léo', effacer: true });
  const leo = await load();
  expect(leo.me?.name).toBe('Léo');
  expect([leo.contacts.size, leo.chats.size]).toEqual([0, 0]);
  expect([await db.count(STORES.MESSAGES), await db.count(STORES.FILES)]).toEqual([0, 0]);
  // What describes the device stays for the next account, namely the theme, the device id and its
  // key. Traces of the former owner's lock or notifications do not.
  expect(leo.settings.theme).toBe('dark');
  expect(Object.keys(leo.settings).filter(name => name === 'push' || name.startsWith('appLock'))).toEqual([]);
  expect([await db.kvGet('deviceId'), await db.kvGet('deviceKey')]).toEqual(['this device', 'its key']);

  // Restoring asks too, and the invitation code given with the file outlives the erasure.
  await leo.logout();
  expect(await leo.restoreBackup(key, 'mot de passe').catch(code)).toBe('autre_compte');
  // The invitation code has to be stored after the erasure, or it would be wiped along with the
  // former account's data and be missing on the next load.
  await leo.restoreBackup(key, 'mot de passe', 'INVITE', { effacer: true });
  expect(await load()).toMatchObject({ me: { id: me!.id }, pendingInviteCode: 'INVITE' });
});

test('whoever signs out leaves no keys behind, though another page hears of a new profile at this moment', async () => {
  const [ana, otherPage] = [await signUp(), await load()];
  await ana.logout();
  // This page still holds Ana's account in memory. Writing it back on a new profile would put her
  // private keys on a device that she has just signed out of.
  await otherPage._applyProfile({ ...otherPage.me!, name: 'Anna' });
  expect(await db.kvGet('identity')).toBeNull();
  await ana.createAccount({ name: 'Léo', effacer: true });
  // Now the disk holds somebody else's identity. An unconditional write would replace Léo's keys
  // with Ana's, and his may exist nowhere else.
  await otherPage._applyProfile({ ...otherPage.me!, name: 'Annie' });
  expect(await db.kvGet('identity')).toMatchObject({ name: 'Léo' });
});

test('the key file of a deleted account costs nobody the records that are here', async () => {
  const ana = await signUp();
  const files = [await ana.exportBackup('mot de passe'), await ana.exportHistory('mot de passe')];
  // The deletion request names no token of its own and uses that of the connection. Sign-up sets
  // app.token alone, so the test hands it over; without it the server answers 401.
  ana._net().token = ana.token;
  await ana.deleteAccount();
  const leo = await signUp('Léo');
  await keepRecords(leo);
  await leo.logout();
  for (const file of files) {
    // Even with consent to erase, the server is asked first whether it lets these keys in. It
    // answers that the account is deleted, and Léo's message must survive that.
    await expect(leo.restoreBackup(file, 'mot de passe', '', { effacer: true })).rejects.toThrow('account_deleted');
  }
  expect([leo.me, await db.count(STORES.MESSAGES)]).toEqual([null, 1]);
});

test('a file older than a removal does not bring the person back, when signing in again or on the signed-in device', async () => {
  const ana = await signUp();
  // Both times lie a second in the past, so the removal below is later than the request and the
  // adding that the files record.
  const met = { requestedAt: Date.now() - 1000, addedAt: Date.now() - 1000 };
  await ana._putContact({ ...contact, ...met });
  const files = [await ana.exportBackup('mot de passe'), await ana.exportHistory('mot de passe')];
  await ana.removeContact(contact.id);
  // The first round restores over the signed-in account, the second after a logout. Each restore
  // brings the keys back, so the second round signs out again before each file.
  for (const signsOut of [false, true]) {
    for (const file of files) {
      if (signsOut) await ana.logout();
      await ana.restoreBackup(file, 'mot de passe');
      expect(ana.contacts.size).toBe(0);
    }
  }
});

test('who has only asked, and was blocked on a phone that is lost, is blocked on the device that an older file brings him back to', async () => {
  const ana = await signUp();
  await ana._putContact({ ...contact, added: false, incomingRequest: true, requestedAt: 8 });
  const file = await ana.exportBackup('mot de passe');
  // Sent straight to the server, as the other phone would do it: nothing on this device learns of
  // the block, and the exported file predates it.
  await ana._net().api('/api/block', { method: 'POST', body: { id: contact.id, blocked: true }, token: ana.token });
  await ana.wipeAll();
  const laptop = await load();
  await laptop.restoreBackup(file, 'mot de passe');
  Object.assign(laptop._net(), { token: await laptop.login() });
  // The file still shows a pending request without a block, so the block can come from the server
  // alone. The line before gives the connection its token, without which this request would not be
  // signed in.
  await laptop._recogniseAccepted(); // as its first connection does
  expect(laptop.contacts.get(contact.id)!.blocked).toBe(true);
});

test('a signed-in account keeps its keys when another one is restored over it', async () => {
  const ana = await signUp();
  const [key, history] = [await ana.exportBackup('mot de passe'), await ana.exportHistory('mot de passe')];
  // Ana's files exist by now; the wipe makes room for Léo, so that the device is his alone when
  // they are brought to it.
  await db.wipe();
  const leo = await signUp('Léo');
  // Made by somebody who knows what everyone knows of Léo.
  const { id, identity } = leo.me!;
  // Ana's private key under Léo's public one, used below with Léo's id. A check that compares just
  // the id and the public key would take this file for his.
  const forged = { ...ana.me!.identity, sign: { ...ana.me!.identity.sign, public: identity.sign.public } };
  const records = [
    key,
    history,
    await encryptBackup({ id, identity: forged, contacts: [contact] }, 'mot de passe'),
    await encryptArchive({ me: { id }, identity: forged, contacts: [contact] }, 'mot de passe'),
  ];
  // Consent to erase does not help here: it covers the records of somebody who has signed out, not
  // an account that is signed in. Léo's keys and his empty contact list must come through all four
  // files.
  for (const record of records) {
    await expect(leo.restoreBackup(record, 'mot de passe', '', { effacer: true })).rejects.toThrow('cette archive appartient à');
  }
  expect(leo.contacts.size).toBe(0);
  expect((await load()).me).toEqual(leo.me);
});

test('the records of somebody who has signed out are not opened for a stranger’s account that bears their public key', async () => {
  const ana = await signUp();
  await keepRecords(ana);
  const owner = ana.me!.identity.sign.public;
  await ana.logout();
  const eve = await generateIdentity();
  // Eve's private key beside Ana's public key. If the public half alone decided whose records
  // these are, they would open for Eve's id without a question.
  const forged = { ...eve, sign: { ...eve.sign, public: owner } };
  // Carries the id twice because the two formats differ: a backup has it at the top, an archive
  // under `me`.
  const payload = { id: 'kl-EVEE-2222', me: { id: 'kl-EVEE-2222' }, identity: forged };
  for (const record of [await encryptBackup(payload, 'mot de passe'), await encryptArchive(payload, 'mot de passe')]) {
    await expect((await load()).restoreBackup(record, 'mot de passe')).rejects.toThrow('incomplète');
    expect((await load()).me).toBeNull();
  }
});

test('an account whose id only looks like one is not offered as the person’s own', async () => {
  const payload = { me: { id: 'kl-АNAA-2222', name: 'Ana' }, identity: await generateIdentity() }; // a Cyrillic А
  const archive = await encryptArchive(payload, 'mot de passe');
  // Stands for the question whether the account found in an archive is one's own. It must not be
  // put at all for such an id, since the two spellings look the same on screen.
  const reconnaitre = vi.fn();
  await expect((await load()).importHistory(archive, 'mot de passe', '', { reconnaitre })).rejects.toThrow('incomplète');
  expect(reconnaitre).not.toHaveBeenCalled();
});

test('an archive brings everything back as it was, and twice changes nothing', async () => {
  const app = await signUp();
  await keepRecords(app);
  // Larger than the limit of 3000 bytes used below, so this file is skipped and counted, while
  // `att_1` with exactly 3000 is still taken.
  await db.putFile('att_0', new Blob([new Uint8Array(4000)]), { size: 4000 });
  await app.saveSettings({ accent: 'rose' });
  // It ran out at 2000, two seconds into 1970, so this message is long expired. It is absent from
  // the restored messages and from their count: three are stored, two come back.
  const statut = { texte: 'Salle 12', couleur: 'vert', duree: 3_600_000, expiresAt: 2000 };
  await db.put(STORES.MESSAGES, { ...message, id: 'm_expired', kind: 'statut', statut } as Message);
  // By a clock that is ahead: until its time it would stand for all that is written
  const card = { id: 'm_ahead', chatId: 'dm_a', kind: 'presence', ts: Date.now() + 9e7, text: '' } as Message;
  await db.put(STORES.MESSAGES, card);
  const archive = await app.exportHistory('mot de passe', { maxBytes: bytes.length });
  expect(archive.skippedFiles).toBe(1);
  // Files left out on request are not reported as skipped; the count is for those that exceed the
  // limit.
  expect((await app.exportHistory('mot de passe', { includeFiles: false })).skippedFiles).toBe(0);

  await app.wipeAll();
  const fresh = await load();
  const counts = { messages: 2, chats: 1, contacts: 1, files: 1, skippedFiles: 1 };
  // The detour through JSON shows that the archive survives being written to a file and read
  // again.
  expect(await fresh.restoreBackup(JSON.parse(JSON.stringify(archive)), 'mot de passe')).toEqual(counts);
  // The second run meets the same chat and contact, so it reports none as added, and the stores
  // below still hold each message once.
  expect(await fresh.importHistory(archive, 'mot de passe')).toEqual({ ...counts, chats: 0, contacts: 0 });
  await fresh.login();

  const reloaded = await load();
  expect(reloaded.settings.accent).toBe('rose');
  // The last message is the written text, not the card, although the card's time is 25 hours ahead
  // and so the highest in the chat.
  expect(reloaded.chats.get(chat.id)).toMatchObject({ ...chat, lastMessage: { text: message.text } });
  expect(await db.getAll(STORES.MESSAGES)).toEqual([message, card]);
  const file = await db.getFile('att_1');
  expect(file).toMatchObject({ name: 'a.bin', mime: 'image/png', size: bytes.length });
  expect(new Uint8Array(await file!.blob.arrayBuffer())).toEqual(bytes);
});

// The second case has no draft: an archive without one removes the draft found here, just as one
// with a draft replaces it.
test.each(['still being written', undefined])('a draft here gives way to that of another device’s archive: %s', async draft => {
  const app = await signUp();
  await app._persistChat({ ...chat, ...(draft && { draft }) });
  const archive = await app.exportHistory('mot de passe');
  await app._persistChat({ ...chat, draft: 'older' });
  await app.importHistory(archive, 'mot de passe');
  const next = await load();
  expect(next.chats.get(chat.id)!.draft).toBe(draft);
  // An emptied draft is dropped when the chat is next saved, here by archiving it, so the next
  // load finds the field missing and not an empty text.
  next.chats.get(chat.id)!.draft = '';
  await next.archiveChat(chat.id);
  expect((await load()).chats.get(chat.id)!.draft).toBeUndefined();
});

test.each(['signed in', 'after signing out'])(
  'an old archive restored %s brings back what is missing and undoes nothing',
  async when => {
    const app = await signUp();
    await keepRecords(app);
    // With `message`, four messages for four fates after the export: `m_1` gets edited, `m_2`
    // loses its file, `m_3` is deleted but leaves an emptied record, and `m_4` vanishes without a
    // trace.
    const photo = { id: 'm_2', chatId: 'dm_a', ts: 900, attachment: { id: 'att_1', pending: false } } as Message;
    const secret = { id: 'm_3', chatId: 'dm_a', ts: 800, text: 'oublie', attachment: { id: 'att_3' } } as Message;
    const later = { id: 'm_4', chatId: 'dm_b', ts: 2000, text: 'perdu' } as Message;
    await db.putMany(STORES.MESSAGES, [photo, secret, later]);
    await db.putFile('att_3', new Blob(['effacé depuis']));
    await db.put(STORES.CHATS, { id: 'dm_b', name: 'Zoé', updatedAt: 2000 } as Chat);
    const lost = { id: 'kl-BBBB-2222', name: 'Zoé' } as Contact;
    await app._putContact(lost);
    await app.saveSettings({ accent: 'rose', appLock: true, appLockHash: 'forgotten' });
    const archive = await app.exportHistory('mot de passe');

    // From here on the device moves ahead of the archive. Whatever was decided since must win over
    // the older copy; whatever is simply gone must come back.
    const blocked = { ...contact, blocked: true, signPub: { x: 'new' } } as unknown as Contact;
    const deleted = { ...secret, text: '', attachment: null, deleted: true } as Message;
    const edited = { ...message, text: 'salut, corrigé' };
    await app._putContact(blocked);
    await app._deleteContact(lost.id);
    await db.putMany(STORES.MESSAGES, [edited, deleted, { ...photo, attachment: { ...photo.attachment!, pending: true } }]);
    await db.del(STORES.MESSAGES, later.id);
    await db.deleteFile('att_1');
    await db.deleteFile('att_3');
    await app.saveSettings({ accent: 'bleu', appLock: false, appLockHash: null });
    await db.kvSet(PULL_COMPLETE, Date.now());
    if (when !== 'signed in') await app.logout();

    const restored = await load();
    // The two messages are `m_2`, whose file is available again, and `m_4`. The contact is Zoé and
    // the file `att_1`. No chat counts, since both are still on the device.
    const counts = { messages: 2, chats: 0, contacts: 1, files: 1, skippedFiles: 0 };
    expect(await restored.restoreBackup(archive, 'mot de passe')).toEqual(counts);
    expect(await db.getAll(STORES.MESSAGES)).toEqual([edited, photo, deleted, later]);
    // The file of the deleted message stays away although the archive contains it: the emptied
    // record no longer refers to it.
    expect([await db.getFile('att_1'), await db.getFile('att_3')]).toEqual([expect.anything(), undefined]);
    expect((await load()).contacts.get(contact.id)).toMatchObject({ blocked: true, signPub: { x: 'new' } });
    expect((await load()).contacts.has(lost.id)).toBe(true);
    expect(restored.chats.get('dm_b')?.lastMessage?.text).toBe('perdu');
    // The accent comes from the archive, the app lock does not: bringing back a lock that has
    // since been turned off would shut the person out with a code that may be forgotten.
    expect(restored.settings).toMatchObject({ accent: 'rose', appLock: false, appLockHash: null });
  },
);

test('the vault opens on another device with the code as someone types it', async () => {
  const app = await signUp();
  await expect(app.saveVault('1234567')).rejects.toThrow('mot de passe trop court');
  // A first vault needs a recovery code. Once it exists, saving under a new password goes without
  // one, and the first code still opens the vault below.
  await expect(app.saveVault('mot de passe')).rejects.toThrow('recovery_hash_required');
  expect(await app.vaultInfo()).toBeNull();
  const recoveryCode = newRecoveryCode();
  const saved = await app.saveVault('mot de passe', { recoveryCode });
  expect(await app.vaultInfo()).toEqual(saved);
  await app.saveVault('nouveau mot');

  await db.wipe();
  const other = await load();
  // Lower case and blanks in place of dashes, as people copy from paper. The code goes with the
  // newest password, not the one that was in force when the code was made.
  await other.restoreFromVault(recoveryCode.toLowerCase().replaceAll('-', ' '), 'nouveau mot');
  expect(other.me?.id).toBe(app.me!.id);
  await other.login();
  await other.deleteVault();
  expect(await other.vaultAuthentifie()).toBeNull();
});

test('revoking the other devices keeps this one signed in, and they sign in again by themselves', async () => {
  const app = await signUp();
  const other = new App();
  // A second device in memory: the same account with a token of its own. It has not run init, yet
  // it writes to the same database as the first.
  Object.assign(other, { me: app.me, token: await app.login() });
  await other.chargerLegal();
  app._net().token = app.token;
  const former = app.token;
  await app.revokeOtherDevices();
  expect(app.token).not.toBe(former);
  await app.chargerLegal();
  app.net!.disconnect();
  await app.removeDevice('lost');
  expect(await app.listDevices()).toMatchObject([{ id: app.device!.id }]);
  // Read before the other instance signs in again: a login stores its token, and both share one
  // store, so later this would find the other's token.
  expect((await load()).token).toBe(app.token);
  const revoked = other.token;
  // Its token is no longer valid, yet the call succeeds: the app signs in again with its keys and
  // repeats the request, which the changed token shows.
  await other.chargerLegal();
  expect(other.token).not.toBe(revoked);
  other.net!.disconnect();
});

test('a device is gone though the answer to its removal gets lost, but not where the server has not heard of it', async () => {
  const app = await signUp();
  // The real fetch is taken first, because the list is evaluated from left to right; after the spy
  // is set, the same name would lead to the spy.
  const [send, network] = [fetch, vi.spyOn(globalThis, 'fetch')];
  network.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const other = { ...app.device!, id: 'lost' };
  // The first request never left, and the list still names the device, so the failure has to be
  // reported as such.
  vi.spyOn(app, 'listDevices').mockResolvedValueOnce([other, app.device!] as never);
  await expect(app.removeDevice('lost')).rejects.toMatchObject({ offline: true });
  // This time the server carries out the removal and just the answer is lost. The real list then
  // shows this device alone, and the removal counts as done.
  network.mockImplementationOnce(async (...request) => {
    await send(...request);
    throw new TypeError('Failed to fetch');
  });
  expect(await app.removeDevice('lost')).toMatchObject({ devices: [{ id: app.device!.id }] });
  expect(await db.kvGet('appareilsRetires')).toEqual(['lost']);
  app.net!.disconnect();
});

test('a deletion that the server refuses deletes nothing here', async () => {
  const app = await signUp();
  await keepRecords(app);
  const toasts = vi.fn();
  app.addEventListener('toast', event => toasts(event.detail.code));
  // The connection has no token yet, so the server answers 401. The local wipe comes after the
  // server's consent, hence the message that is still there.
  await expect(app.deleteAccount()).rejects.toMatchObject({ status: 401 });
  expect(await db.count(STORES.MESSAGES)).toBe(1);
  expect(toasts).not.toHaveBeenCalled();

  // Taken before the deletion, so that the last step can give the keys to a bare App that stands
  // for another device.
  const { me } = app;
  app._net().token = app.token;
  await app.deleteAccount();
  expect(toasts).toHaveBeenCalledExactlyOnceWith('account-deleted');
  expect((await load()).isReady).toBe(false);
  expect(await db.count(STORES.MESSAGES)).toBe(0);
  // Another device of the account must not bring it back.
  await expect(Object.assign(new App(), { me }).login()).rejects.toMatchObject({ status: 410 });
});

test('the code of an invitation is there again when a server that has lost its data asks for it', async () => {
  const app = new App();
  await app.init();
  await app.createAccount({ name: 'Camille', age18: true, inviteCode: 'CLUB', effacer: true });
  // A second instance proves that the code is on disk: a server that has lost its data may ask for
  // it after a reload, when nobody is there to type it.
  const reopened = new App();
  await reopened.init();
  expect([app.pendingInviteCode, reopened.pendingInviteCode]).toEqual(['CLUB', 'CLUB']);
});
