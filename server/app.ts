// Puts the server together: what every request meets first, all routes, and what expires every hour.
import type { Server } from 'node:http';
import Fastify, { type FastifyInstance, type FastifyReply, type FastifyRequest } from 'fastify';
import { accountRoutes, expireTokens, requireNoSanction, requireNotRemoved, type Session, sessionOf } from './accounts.ts';
import { publishedApk } from './apk.ts';
import { Blobs, blobRoutes } from './blobs.ts';
import { fieldsOf, Refusal } from './border.ts';
import { Database } from './database.ts';
import { fileRoutes, PROTECTION } from './files.ts';
import { configuration, type House } from './house.ts';
import { Links } from './links.ts';
import { Mailbox } from './mailbox.ts';
import { pairingRoutes } from './pairing.ts';
import { passkeyRoutes } from './passkeys.ts';
import { peopleRoutes } from './people.ts';
import { previewRoutes } from './previews.ts';
import { Pushes, pushRoutes } from './push.ts';
import type { Settings } from './settings.ts';
import { openSockets } from './sockets.ts';
import { translationRoutes } from './translation.ts';
import { log } from './trouble.ts';
import { BODY_MAX, type Size, Turns } from './turns.ts';
import { vaultRoutes } from './vault.ts';
import { Wake, wakeRoutes } from './wake.ts';

declare module 'fastify' {
  interface FastifyRequest {
    /** Who asks. Present on every route that is not `open`. */
    session: Session;
  }
  interface FastifyContextConfig {
    /** Needs no token. */
    open?: boolean;
    /** Answers a suspended account too. */
    whenSuspended?: boolean;
    /** Its body or answer can fill the memory: an account has only a few of them at a time. */
    size?: Size;
  }
}

const tokenOf = ({ headers }: FastifyRequest) => headers.authorization?.match(/^Bearer (.+)$/i)?.[1];

function apiRoutes(api: FastifyInstance, house: House): void {
  const { db, mailbox, turns } = house;
  const admit = async (request: FastifyRequest) => {
    const { open, whenSuspended } = request.routeOptions.config;
    if (open) return;
    const session = sessionOf(db, tokenOf(request));
    if (!session) throw new Refusal(401, 'auth_failed');
    if (!whenSuspended) requireNoSanction(db, session.account, false);
    requireNotRemoved(db, session.account, session.device);
    request.session = session;
  };
  api.addHook('onRequest', async (_request, reply) => {
    reply.header('cache-control', 'no-store');
  });
  // Turned away before its body is read, and again after it: a body can be held back until the token has been revoked.
  api.addHook('onRequest', admit);
  api.addHook('preHandler', admit);
  api.addHook('onRequest', async (request, reply) => {
    const { size } = request.routeOptions.config;
    if (size) await turns.take(size, request.session.account, request, reply);
  });
  // Clients announce JSON on every request, also on those without a body.
  api.addContentTypeParser('application/json', { parseAs: 'string' }, (_request, body, done) => {
    try {
      done(null, body ? JSON.parse(body as string) : {});
    } catch {
      done(new Refusal(400, 'bad_json'));
    }
  });

  api.get('/config', { config: { open: true } }, async request => configuration(house, !!sessionOf(db, tokenOf(request))));
  api.get('/apk', { config: { open: true } }, async () => publishedApk(house.settings.data));
  api.post('/relay', { bodyLimit: 8 * 1024 * 1024, config: { size: 'large' } }, async ({ body, session }) => ({
    status: await mailbox.relay(session.account, fieldsOf(body).envelope),
  }));
  api.post('/mailbox/pull', { config: { size: 'mailbox' } }, async ({ body, session }, reply) => {
    const { since = 0 } = fieldsOf(body);
    if (!Number.isSafeInteger(since)) throw new Refusal(400, 'bad_request');
    return reply.type('application/json').send(mailbox.pull(session.account, since as number));
  });
  accountRoutes(api, house);
  peopleRoutes(api, house);
  vaultRoutes(api, house);
  passkeyRoutes(api, house);
  blobRoutes(api, house);
  pairingRoutes(api, house);
  previewRoutes(api);
  translationRoutes(api, house);
  pushRoutes(api, house);
  wakeRoutes(api, house);
}

/** The whole server, ready to listen. */
export async function createServer(settings: Settings): Promise<FastifyInstance> {
  const db = new Database(settings.data);
  const links = new Links(db);
  const pushes = new Pushes(db, settings);
  const wake = new Wake(db, links, pushes);
  const house: House = {
    settings,
    db,
    links,
    mailbox: new Mailbox(db, links, wake),
    blobs: new Blobs(db, settings.data),
    turns: new Turns(),
    pushes,
    wake,
  };

  const app = Fastify({
    https: settings.tls,
    bodyLimit: BODY_MAX,
    forceCloseConnections: true,
    // Whoever stops in the middle of a request, or of reading its answer, would hold the memory of both for ever.
    connectionTimeout: 120_000,
    frameworkErrors: (_error: Error, _request: FastifyRequest, reply: FastifyReply) =>
      reply.code(400).send({ error: 'bad_request' }),
  } as object) as unknown as FastifyInstance;
  app.addHook('onRequest', async (_request, reply) => {
    reply.headers(PROTECTION);
  });
  app.setNotFoundHandler(() => {
    throw new Refusal(404, 'not_found');
  });
  app.setErrorHandler((error: Error & { statusCode?: number }, _request, reply) => {
    if (error instanceof Refusal) return reply.code(error.status).send({ error: error.message, ...error.details });
    const status = error.statusCode ?? 500;
    if (status < 500) return reply.code(status).send({ error: status === 413 ? 'too_large' : 'bad_request' });
    log(error);
    return reply.code(500).send({ error: 'server_error' });
  });
  await app.register(async api => apiRoutes(api, house), { prefix: '/api' });
  await app.register(fileRoutes, settings);

  let expiry: NodeJS.Timeout | undefined;
  const expire = async () => {
    // Files first: on a full disk the others need the room.
    for (const step of [
      () => house.blobs.sweep(),
      () => house.mailbox.expire(),
      () => wake.expire(),
      () => expireTokens(db),
      () => db.emptyJournal(),
    ]) {
      try {
        if (db.isOpen) await step();
      } catch (error) {
        log(error); // The next hour tries again.
      }
    }
    expiry = setTimeout(expire, 3_600_000).unref();
  };
  void expire();
  const closeSockets = openSockets(app.server as Server, house);
  app.addHook('preClose', async () => {
    clearTimeout(expiry);
    closeSockets();
    wake.release();
  });
  app.addHook('onClose', async () => db.close());
  return app;
}
