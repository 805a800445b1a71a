/*
 * Checks how files are cut into sealed blocks, uploaded, resumed, downloaded and forgotten. The
 * first tests call the sealing, digest and manifest functions directly; the later ones take one
 * path: `plan` stores a file and its job, `deposerBlocs` sends the blocks, `incoming` turns that
 * job into a recipient's, and `telecharger` puts the file together. `depositor` wraps `net.brut`
 * to record block requests, and single tests wrap it again to fake progress or failures. Sender
 * and recipient share one local database, and both jobs have the same id, so storing the second
 * replaces the first.
 */
import { expect, test } from 'vitest';
import { signUp } from '../../../tests/support/sign-up.ts';
import { db, STORES } from './db.ts';
import {
  chiffrerBloc,
  creerTravail,
  type DepositJob,
  dechiffrerBloc,
  deposerBlocs,
  depotValide,
  empreinteSha256,
  manifeste,
  oublierDepot,
  purgeParts,
  TAILLE_BLOC,
  telecharger,
} from './depot.ts';
import { b64ToBytes } from './protocol.ts';

/**
 * 32 bytes, thus 43 base64 characters and one "=", the only form of key that `depotValide`
 * accepts.
 */
const cle = btoa('0123456789abcdef0123456789abcdef');

test('a block is sealed as every client reads it, and opens only under its own index and key', async () => {
  const plaintext = new TextEncoder().encode('bonjour');
  const stored = await chiffrerBloc(cle, 1, plaintext);
  expect(stored).toHaveLength(plaintext.length + 16);
  // Opened with the platform's own calls, not with `dechiffrerBloc`: a change made to sealing and
  // opening alike would still pass a round trip, but no longer open blocks already stored.
  const key = await crypto.subtle.importKey('raw', b64ToBytes(cle), 'AES-GCM', false, ['decrypt']);
  const params = {
    name: 'AES-GCM',
    iv: Uint8Array.of(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1),
    additionalData: Uint8Array.of(0, 0, 0, 1),
    tagLength: 128,
  };
  expect(new Uint8Array(await crypto.subtle.decrypt(params, key, stored))).toEqual(plaintext);
  expect(await dechiffrerBloc(cle, 1, stored)).toEqual(plaintext);
  // The index is in both the IV and the additional data, so a block moved to another place fails
  // its tag check.
  await expect(dechiffrerBloc(cle, 2, stored)).rejects.toThrow();
  await expect(dechiffrerBloc(btoa('x'.repeat(32)), 1, stored)).rejects.toThrow();
});

test('a file too large to be read at once has the digest that it has everywhere', async () => {
  // 64 parts of 1 MiB and one byte more make 67,108,865 bytes, just above `WHOLE_DIGEST_MAX`, so
  // the hash goes in steps and the last step holds a single byte.
  const part = new Blob([new Uint8Array(1024 * 1024).fill(7)]);
  const digest = 'f8ff9812c792647491b2d3d8e1e6f39bbac895736c35c9d6b0e7ad4e7ed32500';
  expect(await empreinteSha256(new Blob([...Array(64).fill(part), '\u0007']))).toBe(digest);
});

const valid = { id: '0'.repeat(32), taille: TAILLE_BLOC + 1, tailleBloc: TAILLE_BLOC, nbBlocs: 2, sha256: 'a'.repeat(64), cle };
// Each row keeps the rest plausible, so that the intended check has to refuse it: the path is 14 +
// 18 = 32 characters long, as an id must be, and 65 blocks do match a size of 65 blocks.
test.each([
  ['another path', { id: `../../handles/${'0'.repeat(18)}` }],
  ['capitals in the id', { id: 'A'.repeat(32) }],
  ['a second line in the id', { id: `${'0'.repeat(32)}\n` }],
  ['a size that is no count', { taille: -1 }],
  ['a size given as text', { taille: '12' }],
  ['more than the server takes', { taille: 65 * TAILLE_BLOC, nbBlocs: 65 }],
  ['other blocks', { tailleBloc: 1024 }],
  ['blocks without end', { nbBlocs: 1e9 }],
  ['a short digest', { sha256: 'a'.repeat(63) }],
  ['a short key', { cle: btoa('short') }],
  ['no key', { cle: undefined }],
])('a manifest with %s is refused', (_, change) => {
  // The additional field is dropped: what a peer adds to a manifest does not get through.
  expect(depotValide({ ...valid, pret: true })).toEqual(valid);
  expect(depotValide({ ...valid, ...change })).toBeNull();
  expect(depotValide(null)).toBeNull();
});

/** An account on the server, with a list of its block requests. */
async function depositor() {
  const app = { ...(await signUp()), requests: [] as string[] };
  const brut = app.net.brut.bind(app.net);
  // `/api/blobs/<id>/<index>` splits into an empty string, "api", "blobs", the id and the index.
  // Without an index the entry is the bare method, as in "HEAD". The POST that enters the deposit
  // goes through `net.api` and is not in these lists.
  app.net.brut = (path, options = {}) => {
    const [, , , , index = ''] = path.split('/');
    app.requests.push(`${options.method ?? 'GET'} ${index}`.trim());
    return brut(path, options);
  };
  return app;
}

async function plan(blob: Blob, fields: object = {}): Promise<DepositJob> {
  const base = { attachmentId: 'att_1', chatId: 'dm_a__b', msgId: 'm_1', nom: 'f', mime: 'text/plain', ...fields };
  // `deposerBlocs` reads the file from the database by the job's `attachmentId`, not from the blob
  // given here.
  await db.putFile('att_1', blob, { name: 'f', mime: 'text/plain', size: blob.size });
  return creerTravail({ ...base, blob });
}
/**
 * `manifeste` leaves out `blocs` and `classe`, so the recipient starts with what a peer would be
 * told and nothing of the sender's progress.
 */
const incoming = (job: DepositJob): DepositJob => ({
  ...manifeste(job),
  ...{ attachmentId: 'att_2', chatId: 'dm_a__b', msgId: 'm_1', nom: 'f', mime: 'text/plain', etat: 'attente', cree: 1 },
});

test('while a block is on its way, it is told how far it has come', async () => {
  const app = await depositor();
  const job = await plan(new Blob([new Uint8Array(TAILLE_BLOC).fill(7), 'end']));
  const { brut } = app.net;
  app.net.brut = (path, options = {}) => {
    if (options.method === 'PUT')
      for (const part of [0.01, 0.5, 1]) options.onMoved?.(part * (options.body as Uint8Array).length);
    // The real request gets no `onMoved`; otherwise its own reports would mix with the three made
    // up here.
    return brut(path, { ...options, onMoved: undefined });
  };
  const moved: number[] = [];
  await deposerBlocs(app, job, { onMoved: ratio => moved.push(ratio) });
  // Of each block only the half is told: 0.01 is below `MOVED_STEP`, and 1 is left to
  // `onProgress`. With two blocks that gives (0 + 0.5) / 2 and (1 + 0.5) / 2.
  expect(moved.map(ratio => ratio.toFixed(2))).toEqual(['0.25', '0.75']);

  moved.length = 0;
  await telecharger(app, incoming(job), { onMoved: ratio => moved.push(ratio) });
  expect(moved.length).toBeGreaterThan(1);
  // Below 0.5 means that only the first block reports; the second has 19 sealed bytes and is told
  // of only if it arrives in pieces.
  expect(moved.every((ratio, at) => ratio > (moved[at - 1] ?? 0) && ratio < 0.5)).toBe(true);
});

test('an upload leaves out what the server holds, or what the job names when the server does not say', async () => {
  const app = await depositor();
  const blob = new Blob([new Uint8Array(TAILLE_BLOC).fill(7), 'end']);
  const job = await plan(blob, { classe: 'bibliotheque' });
  const upload = async () => {
    const ratios: number[] = [];
    app.requests.length = 0;
    const done = await deposerBlocs(app, job, { onProgress: ratio => ratios.push(ratio) });
    expect(done).toMatchObject({ etat: 'pret', erreur: null });
    expect(await db.get(STORES.DEPOTS, job.id)).toEqual(done);
    return { requests: [...app.requests], ratios, blocs: done.blocs!.toSorted() };
  };
  const blocs = [0, 1];
  expect(await upload()).toEqual({ requests: ['HEAD', 'PUT 0', 'PUT 1'], ratios: [0.5, 1], blocs });
  // `onProgress` counts only blocks moved in this run, so a run with nothing to send reports no
  // ratio, not even 1.
  expect(await upload()).toEqual({ requests: ['HEAD'], ratios: [], blocs });

  const { brut } = app.net;
  app.net.brut = async (path, options) => {
    const answer = await brut(path, options);
    // Thrown after the request went out, so the HEAD is still recorded; `blocsDeposes` then
    // returns null and the job's own list decides.
    if (options?.method === 'HEAD') throw new Error('HTTP 405');
    return answer;
  };
  job.blocs = [0];
  expect(await upload()).toEqual({ requests: ['HEAD', 'PUT 1'], ratios: [1], blocs });

  // The last four bytes span the seam: the final 7 of block 0, then the whole of block 1.
  const file = await telecharger(app, incoming(job));
  expect([file.type, file.size, await file.slice(-4).text()]).toEqual(['text/plain', blob.size, '\u0007end']);
});

test('a block that a network’s sign-in page has answered for is sent again', async () => {
  const app = await depositor();
  const { brut } = app.net;
  app.net.brut = async (path, options) => {
    if (options?.method !== 'PUT') return brut(path, options);
    // Only the first PUT gets the page; it never reaches the recording wrapper, which is why one
    // "PUT 0" is expected at the end.
    app.net.brut = brut;
    return new Response('<!doctype html>Bienvenue');
  };
  const job = await plan(new Blob(['end']));
  await expect(deposerBlocs(app, job)).rejects.toMatchObject({ offline: true });
  // An index enters `blocs` only after a proper answer, so the failed block is not taken for sent.
  expect(await db.get(STORES.DEPOTS, job.id)).toMatchObject({ etat: 'envoi', blocs: [] });
  expect(await deposerBlocs(app, job)).toMatchObject({ etat: 'pret', blocs: [0] });
  expect(app.requests).toEqual(['HEAD', 'HEAD', 'PUT 0']);
});

test('received blocks outlive an interruption, beside a job that stays small, and go with it', async () => {
  const app = await depositor();
  const sent = await deposerBlocs(app, await plan(new Blob([new Uint8Array(TAILLE_BLOC).fill(7), 'end'])));
  const fetchUntil = (job: DepositJob, last: number) => {
    app.requests.length = 0;
    const onProgress = (ratio: number) => {
      // Thrown once the block is stored, as if the app closed between two blocks. A `last` of 2 is
      // never reached and lets the download finish.
      if (ratio >= last) throw new Error('closed');
    };
    return telecharger(app, job, { onProgress }).then(
      file => file.size,
      error => error.message,
    );
  };
  const job = incoming(sent);
  expect(await fetchUntil(job, 0.5)).toBe('closed');
  expect(await db.get(STORES.DEPOTS, job.id)).toEqual(job);
  // The job is still on disk, so its first block must survive this purge and only block 1 is
  // fetched next.
  await purgeParts();
  expect([await fetchUntil(job, 2), app.requests]).toEqual([TAILLE_BLOC + 3, ['GET 1']]);

  await db.del(STORES.DEPOTS, job.id);
  await purgeParts();
  // A job of a former version, with its first block inside.
  const former = { ...job, morceaux: { 0: new Uint8Array(TAILLE_BLOC).fill(7) } };
  // Block 0 comes from the job itself. That block 1 is fetched again shows that the purge removed
  // its stored copy.
  expect([await fetchUntil(former, 2), app.requests]).toEqual([TAILLE_BLOC + 3, ['GET 1']]);
});

test('an empty file is one empty block and comes back empty', async () => {
  const app = await depositor();
  const job = await deposerBlocs(app, await plan(new Blob([])));
  expect(app.requests).toEqual(['HEAD', 'PUT 0']);
  expect((await telecharger(app, incoming(job))).size).toBe(0);
});

test('what trying again cannot mend is marked so', async () => {
  const app = await depositor();
  const job = await deposerBlocs(app, await plan(new Blob(['hello'])));
  // The blocks still open under the right key; only the digest of the whole file tells the
  // difference.
  const other = { ...incoming(job), sha256: 'b'.repeat(64) };
  await expect(telecharger(app, other)).rejects.toMatchObject({ message: 'empreinte du fichier différente', definitive: true });
  await db.deleteFile('att_1');
  await expect(deposerBlocs(app, job)).rejects.toMatchObject({ message: 'fichier local introuvable', definitive: true });
  await expect(plan(new Blob(['x']), { classe: 'autre' })).rejects.toThrow('classe de dépôt inconnue');
  await expect(creerTravail({ blob: undefined } as any)).rejects.toThrow('fichier absent');
});

test('a forgotten deposit is gone here and, where the account may, on the server', async () => {
  const [owner, stranger] = [await depositor(), await depositor()];
  const job = await deposerBlocs(owner, await plan(new Blob(['x'])));
  // The stranger's request leaves the server's copy in place, but the local job goes, since both
  // accounts use the same database here.
  await oublierDepot(stranger, job.id);
  expect(await db.get(STORES.DEPOTS, job.id)).toBeUndefined();
  expect(await (await telecharger(stranger, incoming(job))).text()).toBe('x');
  // This must also remove the block that the stranger's download has just stored; otherwise the
  // next download would find it locally and never meet the 404.
  await oublierDepot(owner, job.id);
  await expect(telecharger(stranger, incoming(job))).rejects.toMatchObject({ status: 404 });
});
