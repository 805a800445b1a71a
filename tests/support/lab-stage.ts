import { afterAll, beforeAll } from 'vitest';
import { Lab } from './browser.ts';
import { TestServer } from './server.ts';

/** For journeys below the screens: whoever imports this has a server and a lab from the first to the last test of the file. */
export let server: TestServer;
export let lab: Lab;

beforeAll(async () => {
  server = await TestServer.start();
  lab = await Lab.open(server);
});
afterAll(async () => {
  await lab?.close();
  await server?.stop();
});
