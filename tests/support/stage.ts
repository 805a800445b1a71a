import type { Browser } from 'playwright';
import { afterAll, beforeAll } from 'vitest';
import { openBrowser } from './browser.ts';
import { TestServer } from './server.ts';

/** For visitors of the application: whoever imports this has a server and a browser from the first to the last test of the file. */
export let server: TestServer;
export let browser: Browser;

beforeAll(async () => {
  server = await TestServer.start();
  browser = await openBrowser();
});
afterAll(async () => {
  await browser?.close();
  await server?.stop();
});
