import { TestServer } from './server.ts';

/** One server for all module tests; the pages reach it under their own origin. */
export default async function setup() {
  const server = await TestServer.start({}, Number(process.env.KELVA_TEST_PORT));
  return () => server.stop();
}
