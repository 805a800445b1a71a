// The sealed key backup that an account can leave here.
import { Readable } from 'node:stream';
import type { FastifyInstance } from 'fastify';
import type { UserId } from '../src/core/transport/protocol.ts';
import { isRemoved } from './accounts.ts';
import { fieldsOf, hashOf, isRecord, json, Refusal, text } from './border.ts';
import type { House } from './house.ts';

/** A vault or a key wrap holds every contact with its picture. */
export const KEYS_LIMIT = 64 * 1024 * 1024;

/** The recovery code that opens a vault, and which device has set it. */
interface Code {
  recovery: string | null;
  device: string | null;
}

/** The sealed key backup that an account leaves here; only its password opens it. */
export function vaultRoutes(app: FastifyInstance, { db, turns }: House): void {
  app.put('/vault', { bodyLimit: KEYS_LIMIT, config: { size: 'vast' } }, async ({ body, session }) => {
    const { account } = session;
    const { blob, recoveryHash } = fieldsOf(body);
    if (!isRecord(blob)) throw new Refusal(400, 'bad_request');
    const former = db.get<Code>('SELECT recovery, device FROM vaults WHERE account = ?', account);
    const { recovery, device } = recoveryHash
      ? { recovery: hashOf(text(recoveryHash, 200)), device: session.device }
      : (former ?? { recovery: null, device: null });
    // Whoever has found a device may have set a code that he alone knows
    if (!recovery || (!recoveryHash && isRemoved(db, account, device))) throw new Refusal(400, 'recovery_hash_required');
    // Whoever has seen a code could put a vault of his own in the way of its owner's
    const isTaken = recoveryHash && db.get('SELECT 1 FROM vaults WHERE recovery = ? AND account <> ?', recovery, account);
    if (isTaken) throw new Refusal(409, 'recovery_taken');
    const sealed = json(blob);
    const updatedAt = Date.now();
    db.run(
      'INSERT OR REPLACE INTO vaults (account, recovery, device, sealer, updated, size, blob) VALUES (?, ?, ?, ?, ?, ?, ?)',
      ...[account, recovery, device, session.device, updatedAt, sealed.length, sealed],
    );
    return { updatedAt, size: sealed.length };
  });

  /** The answer that hands a vault out, as the bytes that are kept: every step between would hold 60 MB once more. */
  const vaultOf = (account: UserId): Readable | string => {
    const vault = db.get<{ bytes: ArrayBuffer }>('SELECT CAST(blob AS BLOB) AS bytes FROM vaults WHERE account = ?', account);
    return vault ? Readable.from(['{"blob":', Buffer.from(vault.bytes), '}']) : '{}';
  };

  app.get('/vault', { config: { size: 'vast' } }, async ({ session }, reply) =>
    reply.type('application/json').send(vaultOf(session.account)),
  );

  app.post('/vault/open', { config: { open: true } }, async (request, reply) => {
    const recovery = hashOf(text(fieldsOf(request.body).recoveryHash, 200));
    const vault = db.get<{ account: UserId }>('SELECT account FROM vaults WHERE recovery = ?', recovery);
    if (!vault) throw new Refusal(404, 'vault_unknown');
    await turns.take('vast', recovery, request, reply);
    return reply.type('application/json').send(vaultOf(vault.account));
  });

  app.post('/vault/delete', async ({ session: { account } }) => {
    db.run('DELETE FROM vaults WHERE account = ?', account);
    return {};
  });
}
