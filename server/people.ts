// What accounts can know of and do to each other: directory, contacts, blocks, handles and reports.
import type { FastifyInstance } from 'fastify';
import { normaliserPoignee, poigneeValide } from '../src/core/store/poignee.ts';
import { verify } from '../src/core/transport/crypto.ts';
import type { UserId } from '../src/core/transport/protocol.ts';
import { profileOf, tellProfile } from './accounts.ts';
import { block, confirmParting, free, isBlocked, join } from './acquaintance.ts';
import { canonicalId, fieldsOf, isRecord, Quota, Refusal, text } from './border.ts';
import type { House } from './house.ts';

const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

interface Keys {
  sign_pub: string;
  ecdh_pub: string;
  ecdh_proof: string | null;
}
const keysOf = ({ sign_pub, ecdh_pub, ecdh_proof }: Keys) => ({
  signPub: JSON.parse(sign_pub),
  ecdhPub: JSON.parse(ecdh_pub),
  ecdhProof: ecdh_proof,
});

/** Checks a report that its reporter has signed as one text; answers its id. */
function reportId(payload: string, reporter: UserId): string {
  let parsed: unknown;
  try {
    parsed = JSON.parse(payload);
  } catch {
    // Not JSON: refused below.
  }
  const report = fieldsOf(parsed);
  const { chat, message, context } = report;
  const short = (value: unknown, max: number) => typeof value === 'string' && value.length <= max;
  const said = (value: unknown, max: number) =>
    isRecord(value) && short(value.id, 200) && short(value.senderId, 64) && short(value.kind, 20) && short(value.text, max);
  const attachment = fieldsOf(message).attachment;
  const sound =
    report.v === 1 &&
    short(report.reportId, 36) &&
    UUID_V4.test(report.reportId as string) &&
    report.reporter === reporter &&
    short(report.reason, 40) &&
    short(report.comment, 500) &&
    isRecord(chat) &&
    short(chat.id, 200) &&
    (chat.type === 'group' || chat.type === 'direct') &&
    said(message, 4000) &&
    (attachment == null || (isRecord(attachment) && short(attachment.name, 200) && short(attachment.mime, 100))) &&
    Array.isArray(context) &&
    context.length <= 5 &&
    context.every(earlier => said(earlier, 1000));
  if (!sound) throw new Refusal(400, 'invalid_report');
  return report.reportId as string;
}

export function peopleRoutes(app: FastifyInstance, house: House): void {
  const { db, links } = house;
  const lookups = new Quota(15, 60_000);

  const publicAccount = (id: UserId) => {
    const { createdAt: _, ...profile } = profileOf(db, id);
    return {
      ...profile,
      ...keysOf(db.get<Keys>('SELECT sign_pub, ecdh_pub, ecdh_proof FROM accounts WHERE id = ?', id) as Keys),
    };
  };

  app.get<{ Params: { id: string } }>('/directory/:id', async ({ params, session }) => {
    const retryAfter = lookups.take(session.account);
    // Never a 404 here: that would say that the account does not exist.
    if (retryAfter) throw new Refusal(429, 'rate_limited', { retryAfter });
    return { profile: publicAccount(canonicalId(params.id) ?? '') };
  });

  app.get('/keys', async ({ session }) => {
    // Also whom the account has only asked, and asks no more: to its own devices he is a stranger again
    const partings = db.all<{ id: UserId; at: number | null }>(
      `SELECT id, max(at) AS at FROM (SELECT other AS id, at FROM partings WHERE account = ?
       UNION ALL SELECT account, at FROM partings WHERE other = ?) GROUP BY id`,
      ...[session.account, session.account],
    );
    const contacts = db
      .all<Keys & { id: UserId; at: number | null }>(
        `SELECT id, sign_pub, ecdh_pub, ecdh_proof, contacts.at FROM contacts JOIN accounts ON accounts.id = contacts.contact
         WHERE contacts.account = ? AND deleted IS NULL`,
        session.account,
      )
      .map(row => ({ id: row.id, metAt: row.at ?? 0, ...keysOf(row) }));
    return {
      contacts,
      blocked: db.all<{ id: UserId }>('SELECT blocked AS id FROM blocks WHERE account = ?', session.account).map(({ id }) => id),
      parted: partings.map(({ id }) => id),
      partedAt: Object.fromEntries(partings.map(({ id, at }) => [id, at ?? 0])),
      since: profileOf(db, session.account).createdAt,
    };
  });

  app.post('/contacts', async ({ body, session: { account } }) => {
    const { id, action } = fieldsOf(body);
    const other = canonicalId(id);
    if (!other || other === account || (action !== 'accept' && action !== 'remove')) throw new Refusal(400, 'bad_request');
    db.transaction(() => (action === 'remove' ? confirmParting : join)(db, account, other));
    return {};
  });

  app.post('/block', async ({ body, session: { account } }) => {
    const { id, blocked, at } = fieldsOf(body);
    const other = canonicalId(id);
    if (!other || other === account || typeof blocked !== 'boolean') throw new Refusal(400, 'bad_request');
    (blocked ? block : free)(db, account, other, typeof at === 'number' ? at : Date.now());
    links.announceBetween(account, other);
    const areContacts = db.get('SELECT 1 FROM contacts WHERE account = ? AND contact = ?', other, account);
    if (areContacts) tellProfile(house, other, account);
    return { blocked: isBlocked(db, account, other) };
  });

  app.post('/handles', async ({ body, session: { account } }) => {
    const handle = normaliserPoignee(fieldsOf(body).handle);
    if (!poigneeValide(handle)) throw new Refusal(400, 'handle_invalide');
    if (db.get('SELECT 1 FROM accounts WHERE handle = ? AND id <> ?', handle, account)) throw new Refusal(409, 'handle_pris');
    db.run('UPDATE accounts SET handle = ? WHERE id = ?', handle, account);
    tellProfile(house, account);
    return { handle };
  });

  app.delete('/handles', async ({ session: { account } }) => {
    db.run('UPDATE accounts SET handle = NULL WHERE id = ?', account);
    tellProfile(house, account);
    return {};
  });

  app.get<{ Params: { handle: string } }>('/handles/:handle', async ({ params }) => {
    const holder = db.get<{ id: UserId }>('SELECT id FROM accounts WHERE handle = ?', normaliserPoignee(params.handle));
    if (!holder) throw new Refusal(404, 'handle_unknown');
    return publicAccount(holder.id);
  });

  app.post('/report', { bodyLimit: 1024 * 1024, config: { size: 'large' } }, async ({ body, session: { account } }) => {
    const fields = fieldsOf(body);
    const payload = text(fields.payload, 100_000, 'invalid_report');
    const signature = text(fields.signature, 200, 'invalid_signature');
    const id = reportId(payload, account);
    const { sign_pub } = db.get<Keys>('SELECT sign_pub FROM accounts WHERE id = ?', account) as Keys;
    if (!(await verify(JSON.parse(sign_pub), payload, signature))) throw new Refusal(403, 'invalid_signature');
    db.run(
      'INSERT OR IGNORE INTO reports (id, reporter, received, payload, signature) VALUES (?, ?, ?, ?, ?)',
      ...[id, account, Date.now(), payload, signature],
    );
    return {};
  });
}
