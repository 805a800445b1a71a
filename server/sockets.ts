// Takes in the sockets: signs them in, reads their frames and hands each to whom it concerns.
import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import { type ServerOptions, type WebSocket, WebSocketServer } from 'ws';
import { listDevice, namedDevice, requireNoSanction, requireNotRemoved, sessionOf, termsOf } from './accounts.ts';
import { canonicalId, type Fields, fieldsOf, Refusal } from './border.ts';
import { configuration, type House } from './house.ts';
import { type Link, WATCHED_MAX, write } from './links.ts';
import { log } from './trouble.ts';

const FRAME_MAX = 8 * 1024 * 1024;
/** What a stranger may send: a token and the name of a device. */
const GREETING_MAX = 16 * 1024;
const AUTH_TIMEOUT = 8_000;
/** For the other side to say goodbye too. */
const CLOSE_TIMEOUT = 2_000;
const HEARTBEAT = 30_000;
/** By less than this a clock is off without anybody noticing. */
const CLOCK_SET = 10 * 60_000;

const errorFrame = (error: unknown, envId?: string): object => {
  if (!(error instanceof Refusal)) log(error);
  const refusal = error instanceof Refusal ? error : new Refusal(500, 'server_error');
  return { t: 'error', code: refusal.message, envId, ...refusal.details };
};

/** The frames of one socket, from its authentication to its end. */
function serve(house: House, socket: WebSocket, connection: Socket): void {
  const { db, links, mailbox, wake } = house;
  let link: Link | null = null;
  const send = (frame: object) => write(socket, frame);
  const refuse = (error: unknown) => {
    send(errorFrame(error));
    socket.close();
  };
  const timer = setTimeout(() => refuse(new Refusal(401, 'auth_timeout')), AUTH_TIMEOUT);
  // The socket itself knows one limit for all frames, and keeps what has arrived of them.
  let greeted = 0;
  const listen = (bytes: Buffer) => {
    greeted += bytes.length;
    if (!link && greeted > GREETING_MAX) socket.terminate();
  };
  connection.on('data', listen);

  const authenticate = (frame: Fields) => {
    const session = sessionOf(db, frame.token);
    if (!session) return refuse(new Refusal(401, 'auth_failed'));
    const { account, token } = session;
    const named = namedDevice(db, account, frame, session.device);
    try {
      requireNoSanction(db, account, false);
      requireNotRemoved(db, account, named || session.device);
    } catch (refusal) {
      // An older page did not say which device it is when it signed in.
      if ((refusal as Refusal).message === 'device_removed') db.run('DELETE FROM tokens WHERE hash = ?', token);
      return refuse(refusal);
    }
    clearTimeout(timer);
    connection.off('data', listen);
    send({ t: 'ready', ...configuration(house, true), terms: termsOf(db, account), now: Date.now() });
    if (named) {
      listDevice(db, account, named, frame, 'note');
      // An earlier version says only here whose token this is; it counts as nobody's until the line above stands.
      const listed = !session.device && db.get('SELECT 1 FROM devices WHERE account = ? AND id = ?', account, named);
      if (listed) db.note('UPDATE tokens SET device = ? WHERE hash = ?', named, token);
    }
    link = links.open({ socket, connection, account, token, device: named || session.device });
    try {
      requireNoSanction(db, account);
    } catch (limitation) {
      send(errorFrame(limitation));
    }
  };

  const handle = (frame: Fields, { account }: Link) => {
    if (frame.t === 'ping') return send({ t: 'pong' });
    if (frame.t === 'relay') {
      const { id: named } = fieldsOf(frame.env);
      const id = typeof named === 'string' ? named : undefined;
      return mailbox.relay(account, frame.env).then(
        status => send({ t: 'relay:ack', id, status }),
        error => {
          send(errorFrame(error, id));
          if (['account_suspended', 'auth_failed'].includes(error.message)) socket.close();
        },
      );
    }
    if (frame.t === 'signal') {
      const to = canonicalId(frame.to);
      if (to) links.signal(link as Link, to, frame.data);
    } else if (frame.t === 'presence:sub' && Array.isArray(frame.ids)) {
      const ids = frame.ids.slice(0, WATCHED_MAX).flatMap(id => canonicalId(id) ?? []);
      links.watch(link as Link, ids);
    }
  };

  socket.on('message', data => {
    if (socket.readyState !== socket.OPEN) return; // It was told to go.
    if (link) link.heard = performance.now();
    let frame: Fields;
    try {
      frame = fieldsOf(JSON.parse(String(data)));
    } catch {
      return; // Not a frame.
    }
    try {
      if (link) handle(frame, link);
      else if (frame.t === 'auth') authenticate(frame);
    } catch (error) {
      send(errorFrame(error));
    }
  });
  socket.on('close', () => {
    clearTimeout(timer);
    if (!link) return;
    links.close(link);
    wake.left(link);
  });
  // The close that follows does all there is to do.
  socket.on('error', () => {});
}

export function openSockets(server: Server, house: House): () => void {
  const sockets = new WebSocketServer({
    server,
    path: '/ws',
    maxPayload: FRAME_MAX,
    closeTimeout: CLOSE_TIMEOUT,
  } as ServerOptions);
  // A port that can't be had is repeated here; whoever called `listen` hears of it.
  sockets.on('error', () => {});
  sockets.on('connection', (socket, { socket: connection }) => serve(house, socket, connection));
  const clock = () => Date.now() - performance.now();
  let before = clock();
  const heartbeat = setInterval(() => {
    house.links.probeAll();
    // A device dates its messages by the time that "ready" has told it: it comes back, and hears the right one
    const isSet = Math.abs(clock() - before) > CLOCK_SET;
    before = clock();
    if (isSet) for (const { socket } of house.links.all()) socket.close(1012);
    // The operator suspends and deletes in the same database, past this process.
    for (const { socket, account } of house.links.all()) {
      try {
        requireNoSanction(house.db, account, false);
      } catch (refusal) {
        write(socket, errorFrame(refusal));
        socket.close();
      }
    }
  }, HEARTBEAT);
  return () => {
    clearInterval(heartbeat);
    for (const socket of sockets.clients) socket.close(1001);
    sockets.close();
  };
}
