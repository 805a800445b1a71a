/*
 * Exercises the transport modules directly in browser pages, below the level of the app. The first
 * test checks that control messages still pass between two pages when the server is down and after
 * either page reloads. The second uploads a file in encrypted blocks, breaks off both transfers,
 * resumes them, and alters a stored block on disk. Its steps build on each other: job records kept
 * in each page's database carry the progress from one call to the next, and the manifest links the
 * upload to the download.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JSHandle } from 'playwright';
import { expect, test } from 'vitest';
import type { DepositJob, DepositManifest } from '../src/core/transport/depot.ts';
import { lab, server } from './support/lab-stage.ts';
import { joinLines, type Line, openLine } from './support/line.ts';

/** Sends one control message and waits until the other page has it. */
async function speak(from: JSHandle<Line>, to: JSHandle<Line>): Promise<void> {
  // Listening starts before sending. The awaited evaluation of the id on the same page also makes
  // sure that the listener is in place by then.
  const heard = to.evaluate(
    ({ peers }) =>
      new Promise(resolve => peers.addEventListener('message', event => resolve(event.detail.payload), { once: true })),
  );
  const peerId = await to.evaluate(({ id }) => id);
  expect(await from.evaluate(({ peers }, id) => peers.send(id, { t: 'presence' }), peerId)).toBe(true);
  expect(await heard).toEqual({ t: 'presence' });
}

test('a direct link outlives the server, and comes back after a reload of either page', async () => {
  const pages = [await lab.page(), await lab.page()] as const;
  const lines: [JSHandle<Line>, JSHandle<Line>] = [await openLine(pages[0]), await openLine(pages[1])];
  await joinLines(...lines);
  // With the server dead, the two exchanges below have only the direct link to travel on.
  await server.kill();
  await speak(lines[0], lines[1]);
  await speak(lines[1], lines[0]);
  await server.start();
  for (const line of lines) await expect.poll(() => line.evaluate(({ net }) => net.isOnline)).toBe(true);

  for (const index of [0, 1] as const) {
    const account = await lines[index].evaluate(({ id, token }) => ({ id, token }));
    await pages[index].reload();
    // A handle dies with its page, so the line is opened anew. The old id and token let it return
    // as the same peer.
    lines[index] = await openLine(pages[index], account);
    await joinLines(...lines);
    await speak(lines[0], lines[1]);
    await speak(lines[1], lines[0]);
  }
});

test('a deposit interrupted on either way goes on where it stopped, and a block that was tampered with never becomes a file', async () => {
  const [from, to] = [await openLine(await lab.page()), await openLine(await lab.page())];
  const upload = (id?: string) =>
    from.evaluate(async (line, id) => {
      const depot = await load<typeof import('../src/core/transport/depot.ts')>('/src/core/transport/depot.ts');
      const { db } = await load<typeof import('../src/core/transport/db.ts')>('/src/core/transport/db.ts');
      let job: DepositJob;
      // With an id, the stored job is taken up again; without one, the file and a new job are
      // created first.
      if (id) job = (await db.get('depots', id)) as DepositJob;
      else {
        // Two full blocks of the letter A and three bytes more make three blocks, the last one
        // very short.
        const blob = new Blob([new Uint8Array(2 * depot.TAILLE_BLOC).fill(65), 'fin']);
        const name = 'cours.txt';
        await db.putFile('att_1', blob, { name, mime: 'text/plain', size: blob.size });
        job = await depot.creerTravail({ attachmentId: 'att_1', chatId: 'c', msgId: 'm', nom: name, mime: 'text/plain', blob });
      }
      const ratios: number[] = [];
      const onProgress = (ratio: number) => {
        ratios.push(ratio);
        // The connection breaks after the first block.
        if (!id) line.net.brut = () => Promise.reject(new Error('serveur injoignable'));
      };
      const outcome = await depot.deposerBlocs(line, job, { onProgress }).then(
        ({ etat }) => etat,
        error => error.message,
      );
      // Deleting the own property uncovers the method inherited from the class, so the line works
      // again for the next call.
      Reflect.deleteProperty(line.net, 'brut');
      return { outcome, ratios, manifest: depot.manifeste(job) };
    }, id);
  const { manifest, ...first } = await upload();
  expect(first).toEqual({ outcome: 'serveur injoignable', ratios: [1 / 3] });

  const download = (manifest: DepositManifest) =>
    to.evaluate(async (line, manifest) => {
      const depot = await load<typeof import('../src/core/transport/depot.ts')>('/src/core/transport/depot.ts');
      const { db } = await load<typeof import('../src/core/transport/db.ts')>('/src/core/transport/db.ts');
      const fields = { attachmentId: 'att_1', chatId: 'c', msgId: 'm', nom: 'cours.txt', mime: 'text/plain', cree: 1 };
      // The first download builds its job from the manifest. Later ones find the record in the
      // database, with the blocks already fetched.
      const job = ((await db.get('depots', manifest.id)) as DepositJob) ?? { ...manifest, ...fields, etat: 'attente' };
      const ratios: number[] = [];
      const outcome = await depot.telecharger(line, job, { onProgress: ratio => ratios.push(ratio) }).then(
        async file => `${file.size} ${await file.slice(-5).text()}`,
        error => error.name + (error.status ?? ''),
      );
      return { outcome, ratios };
    }, manifest);
  // One block of three is on the server, so the download gets a third of the way and then meets a
  // 404.
  expect(await download(manifest)).toEqual({ outcome: 'Error404', ratios: [1 / 3] });

  await server.kill();
  await server.start();
  // The first ratio is 2/3: the block uploaded before the break is not sent again, and it has
  // survived the restart of the server.
  expect(await upload(manifest.id)).toMatchObject({ outcome: 'pret', ratios: [2 / 3, 1] });

  const folder = join(server.data, 'blobs', manifest.id);
  expect(readdirSync(folder).sort()).toEqual(['0', '1', '2']);
  const path = join(folder, '2');
  const block = readFileSync(path);
  // One flipped bit in the first byte, with the length unchanged, so that nothing but decryption
  // can notice it.
  writeFileSync(path, Buffer.concat([Buffer.from([block[0]! ^ 1]), block.subarray(1)]));
  // The second block is fetched and counted, then the third fails to decrypt, which WebCrypto
  // reports as an OperationError.
  expect(await download(manifest)).toEqual({ outcome: 'OperationError', ratios: [2 / 3] });
  writeFileSync(path, block);
  // Once the block is restored, just that one is missing, hence the single ratio 1. The size is
  // 16777219 bytes, and the last five characters span the border between the second and third
  // blocks.
  expect(await download(manifest)).toEqual({ outcome: `${2 * 8 * 1024 * 1024 + 3} AAfin`, ratios: [1] });
});
