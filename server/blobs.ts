// Files that people leave for each other, in sealed blocks on the disk, and how much room each account has.
import { createReadStream, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { open, opendir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import type { FastifyInstance } from 'fastify';
import {
  CLASSE_BIBLIOTHEQUE,
  CLASSE_DEPOT,
  LIB_QUOTA_COMPTE,
  MAX_FILE_SIZE,
  type UserId,
} from '../src/core/transport/protocol.ts';
import { fieldsOf, Refusal } from './border.ts';
import { type Database, STEP } from './database.ts';
import type { House } from './house.ts';
import { log } from './trouble.ts';

const BLOCK = 8 * 1024 * 1024;
const TAG = 16;
const PART = '.part';
const DAY = 24 * 3_600_000;
const CLASSES = new Map<string, { kept: number; quota: number }>([
  [CLASSE_DEPOT, { kept: 14 * DAY, quota: 10 * LIB_QUOTA_COMPTE }],
  [CLASSE_BIBLIOTHEQUE, { kept: 365 * DAY, quota: LIB_QUOTA_COMPTE }],
]);

/** What a deleted account has left is gone for everybody, though removing it takes its time. */
const IS_OWNED = 'NOT EXISTS (SELECT 1 FROM accounts WHERE accounts.id = blobs.account AND deleted IS NOT NULL)';
const DELETED_HOLDERS =
  'SELECT id FROM accounts WHERE deleted IS NOT NULL AND EXISTS (SELECT 1 FROM blobs WHERE blobs.account = accounts.id)';

interface Deposit {
  account: UserId;
  size: number;
  blocks: number;
}

/** A deposit can be deleted while its blocks are written or counted. */
const gone = (error: unknown) => ((error as NodeJS.ErrnoException).code === 'ENOENT' ? new Refusal(404, 'blob_unknown') : error);

/** Sealed file blocks: a folder for each deposit, a file for each block. */
export class Blobs {
  private readonly db: Database;
  private readonly folder: string;

  constructor(db: Database, data: string) {
    this.db = db;
    this.folder = join(data, 'blobs');
    mkdirSync(this.folder, { recursive: true });
  }

  /** Removes what has expired, every folder whose deposit is gone, and the parts of blocks that a killed server has left. */
  async sweep(): Promise<void> {
    const now = Date.now();
    for await (const { name: id } of await opendir(this.folder)) {
      await turn();
      if (!this.db.isOpen) return;
      this.tidy(id, now);
    }
    // After their files: a full disk has room for this only now
    await this.strike('expires < ?', now);
    for (const { id } of this.db.all<{ id: UserId }>(DELETED_HOLDERS)) await this.strike('account = ?', id);
  }

  /** Removes what a deleted account has left, the first of it before this returns. If it is interrupted, `sweep` does the rest. */
  async removeAll(account: UserId): Promise<void> {
    await this.clear(await this.strike('account = ?', account));
  }

  /** One account can have hundreds of thousands, as empty ones count against no quota. */
  private async strike(condition: string, value: string | number): Promise<string[]> {
    const some = `DELETE FROM blobs WHERE id IN (SELECT id FROM blobs WHERE ${condition} LIMIT ${STEP}) RETURNING id`;
    const ids: string[] = [];
    for (let count = STEP; count === STEP && this.db.isOpen; await turn()) {
      const struck = this.db.transaction(() => this.db.all<{ id: string }>(some, value));
      ids.push(...struck.map(({ id }) => id));
      count = struck.length;
    }
    return ids;
  }

  /** Removes the folders of deposits that are gone. */
  async clear(ids: string[]): Promise<void> {
    const now = Date.now();
    for (const id of ids) {
      await turn();
      if (!this.db.isOpen) return;
      this.tidy(id, now);
    }
  }

  /** In one step, or a deposit that is opened at this moment would lose its folder. */
  private tidy(id: string, now: number): void {
    const folder = join(this.folder, id);
    try {
      if (!this.db.get(`SELECT 1 FROM blobs WHERE id = ? AND expires >= ? AND ${IS_OWNED}`, id, now)) {
        rmSync(folder, { recursive: true, force: true });
        return;
      }
      for (const name of readdirSync(folder)) {
        const path = join(folder, name);
        if (name.endsWith(PART) && statSync(path).mtimeMs < now - DAY) rmSync(path, { force: true });
      }
    } catch (error) {
      log(error); // The next sweep tries again.
    }
  }

  open(account: UserId, id: string, size: number, blocks: number, name: string): void {
    const kind = CLASSES.get(name);
    if (!kind || !Number.isSafeInteger(size) || size < 0 || blocks !== Math.max(1, Math.ceil(size / BLOCK))) {
      throw new Refusal(400, 'bad_request');
    }
    if (size > MAX_FILE_SIZE) throw new Refusal(413, 'blob_too_large');
    this.db.transaction(() => {
      const held = this.db.get<Deposit>('SELECT account, size, blocks FROM blobs WHERE id = ?', id);
      if (held && (held.account !== account || held.size !== size)) throw new Refusal(409, 'blob_taken');
      const used = this.db.get<{ total: number | null }>(
        'SELECT sum(size) AS total FROM blobs WHERE account = ? AND class = ? AND id <> ?',
        ...[account, name, id],
      );
      if ((used?.total ?? 0) + size > kind.quota) throw new Refusal(413, 'blob_quota');
      this.db.run(
        `INSERT INTO blobs (id, account, size, blocks, class, expires) VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET class = excluded.class, expires = excluded.expires`,
        ...[id, account, size, blocks, name, Date.now() + kind.kept],
      );
    });
    mkdirSync(join(this.folder, id), { recursive: true });
  }

  /** The deposit of a well-formed id; with an account, only when it is that account's own. */
  find(id: string, owner?: UserId): Deposit {
    const deposit = this.db.get<Deposit>(`SELECT account, size, blocks FROM blobs WHERE id = ? AND ${IS_OWNED}`, id);
    if (!deposit) throw new Refusal(404, 'blob_unknown');
    if (owner && deposit.account !== owner) throw new Refusal(403, 'not_owner');
    return deposit;
  }

  async held(id: string): Promise<number[]> {
    const names = await readdir(join(this.folder, id)).catch(error => {
      throw gone(error);
    });
    return names
      .filter(name => /^\d+$/.test(name))
      .map(Number)
      .sort((a, b) => a - b);
  }

  /** A block is there whole or not at all. */
  async write(id: string, { size, blocks }: Deposit, index: number, bytes: Buffer): Promise<void> {
    if (bytes.length !== Math.min(BLOCK, size - index * BLOCK) + TAG || index >= blocks) throw new Refusal(400, 'bad_block');
    const path = join(this.folder, id, String(index));
    const part = `${path}.${process.hrtime.bigint()}${PART}`;
    try {
      const file = await open(part, 'w');
      try {
        await file.writeFile(bytes);
        await file.datasync();
      } finally {
        await file.close();
      }
      await rename(part, path);
    } catch (error) {
      await rm(part, { force: true });
      throw gone(error);
    }
  }

  async read(id: string, index: number) {
    const path = join(this.folder, id, String(index));
    const found = await stat(path).catch(() => null);
    if (!found) throw new Refusal(404, 'block_unknown');
    return { size: found.size, stream: createReadStream(path) };
  }

  forget(id: string): void {
    this.db.run('DELETE FROM blobs WHERE id = ?', id);
    rmSync(join(this.folder, id), { recursive: true, force: true });
  }
}

/** Both name a file here, so nothing but these forms passes. */
function blobId(value: unknown): string {
  if (typeof value !== 'string' || !/^[0-9a-f]{32}$/.test(value)) throw new Refusal(400, 'bad_request');
  return value;
}
function blockIndex(value: string, { blocks }: Deposit): number {
  if (!/^\d{1,6}$/.test(value) || Number(value) >= blocks) throw new Refusal(400, 'bad_request');
  return Number(value);
}

/** How many deposits the server keeps in mind that were asked for too early. */
const EARLY_MAX = 10_000;

export function blobRoutes(app: FastifyInstance, { blobs, links }: House): void {
  /** The message leaves before its file: who has asked for a block that was not there yet is told of the next one. */
  const early = new Map<string, Set<UserId>>();
  const noteEarly = (id: string, account: UserId) => {
    const accounts = early.get(id) ?? new Set();
    if (early.size >= EARLY_MAX) early.delete(early.keys().next().value!);
    early.set(id, accounts.add(account));
  };
  app.addContentTypeParser('application/octet-stream', { parseAs: 'buffer' }, (_request, body, done) => done(null, body));

  app.post('/blobs', async ({ body, session }) => {
    const { id, taille, nbBlocs, classe = CLASSE_DEPOT } = fieldsOf(body);
    blobs.open(session.account, blobId(id), taille as number, nbBlocs as number, classe as string);
    return {};
  });

  app.head<{ Params: { id: string } }>('/blobs/:id', async ({ params, session }, reply) => {
    const id = blobId(params.id);
    blobs.find(id, session.account);
    return reply.header('x-kelvo-blocs', (await blobs.held(id)).join()).send();
  });

  app.put<{ Params: { id: string; index: string }; Body: Buffer }>(
    '/blobs/:id/:index',
    { bodyLimit: BLOCK + TAG, config: { size: 'block' } },
    async ({ params, body, session }) => {
      const id = blobId(params.id);
      const deposit = blobs.find(id, session.account);
      if (!Buffer.isBuffer(body)) throw new Refusal(415, 'bad_request');
      await blobs.write(id, deposit, blockIndex(params.index, deposit), body);
      const accounts = early.get(id) ?? [];
      early.delete(id);
      for (const account of accounts) links.send(account, { t: 'blob', id });
      return {};
    },
  );

  app.get<{ Params: { id: string; index: string } }>('/blobs/:id/:index', async ({ params, session }, reply) => {
    const id = blobId(params.id);
    const read = async () => blobs.read(id, blockIndex(params.index, blobs.find(id)));
    const { size, stream } = await read().catch(error => {
      if (error.status !== 404) throw error;
      noteEarly(id, session.account);
      return read(); // it may have come before the note
    });
    return reply.type('application/octet-stream').header('content-length', size).send(stream);
  });

  app.delete<{ Params: { id: string } }>('/blobs/:id', async ({ params, session }) => {
    const id = blobId(params.id);
    blobs.find(id, session.account);
    blobs.forget(id);
    return {};
  });
}
