/*
 * Makes a video call between two browsers that may connect only through a relay, then checks that
 * sound and picture flow and that both sides name the relay. The server is given the relay's
 * address at its start, so the relay has to run first.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { openBrowser } from './support/browser.ts';
import { TestServer } from './support/server.ts';
import { hasTurnServer, TurnServer } from './support/turn-server.ts';
import { introduce, Visitor } from './support/visitor.ts';

/**
 * Where CI is set the test is not skipped, so a missing program shows there as a failure.
 */
const isMissing = !hasTurnServer() && !process.env.CI;
if (isMissing) console.warn('Not tried: a call over a relay. It needs the program "turnserver" of the package "coturn".');

test.skipIf(isMissing)('two networks without a way to each other are joined by the relay, and the call says so', async () => {
  const relay = await TurnServer.start();
  const server = await TestServer.start({ KELVA_ICE: relay.ice });
  const browser = await openBrowser();
  try {
    const [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server)];
    for (const { page } of [ana, bo]) {
      // An init script takes effect with the next load, hence the reload. It keeps the
      // application's own settings and overrides only the policy.
      await page.addInitScript(() => {
        const Connection = RTCPeerConnection;
        globalThis.RTCPeerConnection = class extends Connection {
          constructor(settings?: RTCConfiguration) {
            super({ ...settings, iceTransportPolicy: 'relay' });
          }
        };
      });
      await page.reload();
    }
    await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
    await introduce(ana, bo);
    await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await bo.online());
    await ana.page.click('#btn-video');
    await bo.page.getByRole('button', { name: 'Accepter', exact: true }).click();
    for (const { page } of [ana, bo]) {
      await page.waitForFunction(() => {
        const [sound, picture] = document.querySelectorAll<HTMLMediaElement>('.call-tile[data-peer] :is(audio, video)');
        // Both elements must exist and have played for a moment; a connected call without media
        // would not pass.
        return [sound, picture].every(one => one && one.currentTime > 0.2);
      });
      await page.getByRole('img', { name: 'Son et image relayés par un serveur (réseau direct impossible)' }).waitFor();
    }
    expect([...ana.complaints, ...bo.complaints].filter(text => !text.includes('micro silencieux'))).toEqual([]);
  } finally {
    await browser.close();
    await server.stop();
    relay.stop();
  }
});
