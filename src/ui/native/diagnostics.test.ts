/*
 * Checks the pure parts of the diagnosis, verdict and report text, on made-up candidates, then
 * gathers once with the real WebRTC of the test environment.
 */
import { expect, test } from 'vitest';
import { environmentReport, gatherCandidates, reportText, summarizeCandidates, verdict } from './diagnostics.ts';

const at = (type: string, protocol = 'udp') => ({ type, protocol, address: '192.0.2.1', port: 4000 });
/**
 * Secure and webrtc are forced to true so that a verdict does not depend on where the tests run;
 * env comes last and can override both.
 */
const measured = (types: string[], env = {}, servers: RTCIceServer[] = []) => {
  const candidates = types.map(type => at(type));
  return {
    env: { ...environmentReport(), secure: true, webrtc: true, ...env },
    candidates,
    summary: summarizeCandidates(candidates),
    servers,
  };
};

// The rows also fix the precedence: an insecure page outweighs a relay that was found.
test.each([
  [['relay', 'host'], { secure: false }, 'Page non sécurisée'],
  [['relay'], { webrtc: false }, 'WebRTC indisponible'],
  [[], {}, 'Aucune route réseau trouvée'],
  [['host', 'host', 'srflx', 'relay'], {}, 'Relais TURN disponible'],
  [['host', 'prflx'], {}, 'Réseau local uniquement'],
  [['host', 'srflx'], {}, 'Appel direct possible — mais sans filet'],
  [['prflx'], {}, 'Appel direct possible — mais sans filet'],
])('what was found (%j, %j) means: %s', (types, env, title) => {
  expect(verdict(measured(types, env)).title).toBe(title);
});

test('the report counts a server as a relay by any of its addresses, and says so when there is none', () => {
  // The relay is the second address and in capitals, so neither position nor case may matter.
  const relay = { urls: ['stun:a.example', 'TURN:a.example'], username: 'u' };
  expect(reportText(measured(['host'], {}, [relay]))).toContain(
    'Relais TURN    : configuré (1)\nCandidats      : 1 (host 1, srflx 0, prflx 0, relay 0; udp 1, tcp 0)\n\n  host   udp 192.0.2.1:4000\n',
  );
  expect(reportText(measured([]))).toContain('tcp 0)\n\n\nNavigateur');
});

test('a measurement finds this machine, and names an address that cannot be used', async () => {
  expect((await gatherCandidates()).candidates.length).toBeGreaterThan(0);
  // The constructor of the connection throws on this address, which has to come back as an error
  // text, not as a rejection.
  expect(await gatherCandidates([{ urls: 'nonsense' }])).toMatchObject({ candidates: [], error: expect.any(String) });
});
