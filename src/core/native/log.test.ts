/*
 * Checks the log in memory, its copy in the console, the report made from it, and the summary of a
 * session description. Entries and their numbering live in the module and outlast each test, so
 * the tests clear the log or count from a number they got themselves.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { clearLog, logCall, logEntries, logError, logLine, logReport, sdpDirections } from './log.ts';

const output = vi.spyOn(console, 'log').mockImplementation(() => {});
const errors = vi.spyOn(console, 'error').mockImplementation(() => {});
beforeEach(() => vi.clearAllMocks());

test('the ring keeps the last 600 entries, and clearing it does not restart the numbers', () => {
  const first = logCall('début').n;
  for (let index = 0; index < 600; index++) logCall('suite');
  // The 601st entry pushes out the first, so the numbers run from first + 1 to first + 600.
  expect(logEntries().map(entry => entry.n)).toEqual(Array.from({ length: 600 }, (_, index) => first + 1 + index));
  clearLog();
  expect(logCall('après').n).toBe(first + 601);
});

test('an entry reaches the console and the report with its details', () => {
  clearLog();
  const cycle: { self?: unknown } = {};
  cycle.self = cycle;
  const { at } = logError('panne', null);
  logLine('autre', 'sans détail');
  logCall('boucle', cycle);
  const stamp = new Date(at).toISOString().slice(11, 23);
  // Null counts as a detail and is passed on; only undefined leaves it out.
  expect(errors.mock.calls).toEqual([[`%c[kelvo:error] ${stamp} panne`, 'color:#e64340;font-weight:700', null]]);
  expect(output.mock.calls[0]).toEqual([expect.stringContaining('sans détail'), 'color:#8a8a8a']);
  const report = logReport({ build: '1.2' }).split('\n');
  expect(report[1]).toBe('Version cliente : 1.2 · serveur : ?');
  // Four header lines are skipped, and the empty line after them stays. The time is cut off each
  // entry, as it differs from run to run.
  expect(report.slice(4).map(line => line.replace(/^[\d:.]{12} /, ''))).toEqual([
    '',
    '[error] panne null',
    '[autre] sans détail',
    '[call] boucle [object Object]',
  ]);
});

test('each medium of a description shows which way it flows', () => {
  // The direction before the first medium belongs to none and is ignored. For audio the last valid
  // one wins, trailing spaces included; port 0 means refused, and a medium without a direction
  // flows both ways.
  const sdp =
    'a=inactive\r\nm=audio 9 UDP/TLS\r\na=sendonly\r\na=recvonly  \r\na=sendonlyx\r\nm=video 0 UDP\r\nm=application 9 DTLS';
  expect(sdpDirections(sdp)).toEqual(['audio=recvonly', 'video=rejeté', 'application=sendrecv']);
  expect(sdpDirections()).toEqual([]);
});
