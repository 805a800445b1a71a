// Starts the server with the settings of its surroundings, and ends it in good order.
import type { AddressInfo } from 'node:net';
import { createServer } from './app.ts';
import { readSettings } from './settings.ts';
import { explain, log } from './trouble.ts';

/** What keeps the server from starting, in a sentence when the operator can mend it. */
function sentence(error: NodeJS.ErrnoException): string | null {
  if (error.code === 'EADDRINUSE')
    return `Port ${process.env.PORT || 8080} is taken: end the other program, or choose another PORT.`;
  if (error.code === 'EACCES' && error.syscall === 'listen') return 'This port is not allowed here: choose a PORT above 1023.';
  if (error.code === 'EADDRNOTAVAIL' || error.code === 'ENOTFOUND')
    return `HOST ${process.env.HOST} is no address of this machine.`;
  if (/^(E[A-Z]+|SQLITE_\w+)$/.test(error.code ?? '')) {
    return `The data folder "${process.env.KELVA_DATA || 'data'}" can't be used: ${error.message}`;
  }
  return explain(error);
}

try {
  const settings = readSettings(process.env);
  const server = await createServer(settings);
  await server.listen({ port: settings.port, host: settings.host });
  console.log(`Kelva is ready: ${settings.tls ? 'https' : 'http'}://localhost:${(server.server.address() as AddressInfo).port}`);
  // A fault in one frame, request or timer is that one's alone: what was acknowledged is on disk, and everybody else goes on.
  process.on('uncaughtException', log);
  // A terminal that is gone can't be told that it is gone.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => server.close().finally(() => process.exit()));
} catch (error) {
  console.error(sentence(error as Error) ?? error);
  process.exit(1);
}
