/*
 * Runs the groups of measurements one after another as tests against one server and one lab, both
 * started once beforehand. Each group returns its figures, which are printed and then checked. A
 * group fails when a figure has ok set to false; a figure without a verdict is only reported.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Lab } from '../support/browser.ts';
import { TestServer } from '../support/server.ts';
import { benchBorders } from './borders.ts';
import { benchCalls } from './calls.ts';
import { benchCrypto } from './crypto.ts';
import { benchDatabase } from './database.ts';
import { benchDocuments } from './documents.ts';
import type { Figure } from './figure.ts';
import { benchFiles } from './files.ts';
import { benchGroups } from './groups.ts';
import { benchKept } from './kept.ts';
import { benchLinking } from './linking.ts';
import { benchMedia } from './media.ts';
import { benchPolls } from './polls.ts';
import { benchRelay } from './relay.ts';
import { benchScreens } from './screens.ts';
import { benchStore } from './store.ts';
import { benchWhiteboard } from './whiteboard.ts';

let server: TestServer;
let lab: Lab;

beforeAll(async () => {
  // The lab is opened on the running server, so the server comes first here and goes last below.
  server = await TestServer.start();
  lab = await Lab.open(server);
});
afterAll(async () => {
  await lab.close();
  await server.stop();
});

// Each group measures beside the bare platform where the machine's own speed would tell.
test.each<[string, () => Promise<Figure[]>]>([
  ['the server', () => benchRelay(server)],
  ['envelopes', () => benchCrypto(lab)],
  ['the local database', () => benchDatabase(lab)],
  ['files', () => benchFiles(lab)],
  ['the store', () => benchStore(lab)],
  ['groups', () => benchGroups(lab)],
  ['screens', () => benchScreens(server)],
  ['polls', () => benchPolls(server)],
  ['voice, emoji and gallery', () => benchMedia(server)],
  ['the whiteboard', () => benchWhiteboard(server)],
  ['revision cards, moments and memories', () => benchKept(server)],
  ['documents', () => benchDocuments(server)],
  ['calls', () => benchCalls(server)],
  ['linking a device', () => benchLinking(server)],
  ['what others send', () => benchBorders(server)],
])('%s', async (_name, measure) => {
  const figures = await measure();
  // All lines are printed before the check, so a missed goal does not hide the group's other
  // figures.
  for (const { label, value, goal, ok } of figures) {
    console.log(`${ok === false ? '✗' : '✓'} ${label}: ${value}${goal ? `   (goal: ${goal})` : ''}`);
  }
  // Comparing the missed figures with an empty list makes a failure show their labels and values,
  // not just a count.
  expect(figures.filter(figure => figure.ok === false)).toEqual([]);
});
