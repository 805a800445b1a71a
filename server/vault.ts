import type { FastifyInstance } from 'fastify';
import { fieldsOf, hashOf, isRecord, json, Refusal, text } from './border.ts';
import type { House } from './house.ts';

/** A vault or a key wrap holds every contact with its picture. */
export const KEYS_LIMIT = 64 * 1024 * 1024;

/** The sealed key backup that an account leaves here; only its password opens it. */
export function vaultRoutes(app: FastifyInstance, { db }: House): void {
  app.put('/vault', { bodyLimit: KEYS_LIMIT }, async ({ body, session: { account } }) => {
    const { blob, recoveryHash } = fieldsOf(body);
    if (!isRecord(blob)) throw new Refusal(400, 'bad_request');
    const recovery = recoveryHash
      ? hashOf(text(recoveryHash, 200))
      : db.get<{ recovery: string }>('SELECT recovery FROM vaults WHERE account = ?', account)?.recovery;
    if (!recovery) throw new Refusal(400, 'recovery_hash_required');
    const sealed = json(blob);
    const updatedAt = Date.now();
    db.run('INSERT OR REPLACE INTO vaults VALUES (?, ?, ?, ?, ?)', account, recovery, updatedAt, sealed.length, sealed);
    return { updatedAt, size: sealed.length };
  });

  app.get('/vault', async ({ session: { account } }) => {
    const vault = db.get<{ blob: string }>('SELECT blob FROM vaults WHERE account = ?', account);
    return vault ? { blob: JSON.parse(vault.blob) } : {};
  });

  app.post('/vault/open', { config: { open: true } }, async ({ body }) => {
    const recovery = hashOf(text(fieldsOf(body).recoveryHash, 200));
    const vault = db.get<{ blob: string }>('SELECT blob FROM vaults WHERE recovery = ?', recovery);
    if (!vault) throw new Refusal(404, 'vault_unknown');
    return { blob: JSON.parse(vault.blob) };
  });

  app.post('/vault/delete', async ({ session: { account } }) => {
    db.run('DELETE FROM vaults WHERE account = ?', account);
    return {};
  });
}
