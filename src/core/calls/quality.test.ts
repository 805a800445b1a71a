/*
 * Feeds hand-made WebRTC statistics to measure and checks the level, path, rate and loss that come
 * out. Most cases measure once with nothing before. The last test hands each result to the next
 * call, because rate and windowed loss come from differences between cumulative counters.
 */
import { expect, test } from 'vitest';
import { measure } from './quality.ts';

const report = ({ rtt = 0.1, lost = 0, received = 0, bytes = 0, types = ['host', 'host'] } = {}) => [
  { type: 'transport', id: 'T', selectedCandidatePairId: 'P' },
  { type: 'candidate-pair', id: 'P', currentRoundTripTime: rtt, localCandidateId: 'L', remoteCandidateId: 'R' },
  { type: 'local-candidate', id: 'L', candidateType: types[0] },
  { type: 'remote-candidate', id: 'R', candidateType: types[1] },
  { type: 'inbound-rtp', id: 'I', kind: 'audio', packetsLost: lost, packetsReceived: received, bytesReceived: bytes },
];

// Round trips are in seconds: 0.149 is 149 ms, and 19 of 1000 is 1.9 %, both just under the limits
// of level 3. In the last row undefined brings in the default of 0.1, not an unknown round trip.
test.each([
  [0.149, 19, 3],
  [0.15, 0, 2],
  [0.349, 79, 2],
  [0.35, 0, 1],
  [0.1, 80, 1],
  [undefined, 0, 3],
])('%s s there and back with %i packets of 1000 lost is level %i', (rtt, lost, level) => {
  expect(measure(report({ rtt, lost, received: 1000 - lost }), undefined, 0).quality.level).toBe(level);
});

test.each([
  [['relay', 'host'], 'relais'],
  [['host', 'srflx'], 'nat'],
  [['host', 'prflx'], 'local'],
])('candidates %j take the path %s', (types, path) => {
  expect(measure(report({ types }), undefined, 0).path).toBe(path);
  expect(measure([], undefined, 0)).toMatchObject({ path: 'inconnu', quality: { rtt: null, level: 0 } });
});

test('uneven measurements give the same rate and the loss of the last ten seconds', () => {
  let quality = measure(report({ lost: 50, received: 50 }), undefined, 0).quality;
  expect([quality.loss, quality.kbps]).toEqual([50, 0]);
  for (const at of [250, 500, 3000, 9000]) {
    // Bytes grow by 8 per millisecond, so 64 bits per millisecond whatever the gap.
    ({ quality } = measure(report({ lost: 50, received: 50 + at, bytes: at * 8 }), quality, at));
    expect(quality.kbps).toBe(64);
  }
  // At 10,500 the steps made at 0 and 500 are ten seconds old or more and drop out, and with them
  // the 50 lost packets.
  ({ quality } = measure(report({ lost: 50, received: 20_000, bytes: 1e6 }), quality, 10_500));
  expect(quality.loss).toBe(0);
});
