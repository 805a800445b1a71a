/*
 * A bare WebSocket relay, run as a child process, that serves as a yardstick. Each envelope is
 * stored, sent to all other sockets and then acknowledged to its sender. The parent learns the
 * port by a process message, and its disconnecting ends the process and removes the database
 * folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Libsql from 'libsql';
import { type WebSocket, WebSocketServer } from 'ws';

/** What any server must do for a message and nothing else: one insert, safe from a power cut, an answer and a delivery. */
const folder = mkdtempSync(join(tmpdir(), 'kelva-bare-'));
const db = new Libsql(join(folder, 'bare.db'));
// With WAL, FULL syncs the log at each commit, and each insert here is a commit of its own.
db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; CREATE TABLE mail (seq INTEGER PRIMARY KEY, envelope TEXT)');
const insert = db.prepare('INSERT INTO mail (envelope) VALUES (?)');

const clients = new Set<WebSocket>();
const server = new WebSocketServer({ port: 0, host: 'localhost' });
// Port 0 lets the system choose, so the number is known only once the server listens.
server.on('listening', () => process.send?.((server.address() as AddressInfo).port));
server.on('connection', socket => {
  clients.add(socket);
  socket.on('message', data => {
    const { t, env } = JSON.parse(String(data));
    if (t === 'auth') return socket.send('{"t":"ready"}');
    const text = JSON.stringify(env);
    const { lastInsertRowid } = insert.run(text);
    for (const other of clients) if (other !== socket) other.send(`{"t":"envelope","seq":${lastInsertRowid},"env":${text}}`);
    socket.send(JSON.stringify({ t: 'relay:ack', id: env.id, status: 'delivered' }));
  });
});
process.once('disconnect', () => {
  rmSync(folder, { recursive: true, force: true });
  process.exit();
});
