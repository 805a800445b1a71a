/*
 * Checks in a real browser that closed connections can be freed from memory. Two connections in
 * one page are joined directly, brought to rest, disturbed by a `Change` and then closed; only a
 * weak reference to the first leaves the helper.
 */
import { expect, test } from 'vitest';
import { isFreed, lag } from '../../../tests/support/memory.ts';
import { closeConnection } from './closing.ts';

type Change = (own: RTCPeerConnection, other: RTCPeerConnection) => Promise<unknown>;

/**
 * `own` answers an offer from `other`. The answer is not handed back here: the first set-up does
 * that itself, and a later round leaves `other` waiting.
 */
const answer: Change = async (own, other) => {
  await other.setLocalDescription();
  await own.setRemoteDescription(other.localDescription!);
  await own.setLocalDescription();
};
const next = (pc: RTCPeerConnection, event: string) =>
  new Promise(resolve => pc.addEventListener(event, resolve, { once: true }));

async function closedAfter(change: Change): Promise<WeakRef<object>> {
  const [own, other] = [new RTCPeerConnection(), new RTCPeerConnection()];
  own.onicecandidate = ({ candidate }) => void other.addIceCandidate(candidate!);
  other.onicecandidate = ({ candidate }) => void own.addIceCandidate(candidate!);
  other.createDataChannel('words');
  await answer(own, other);
  await other.setRemoteDescription(own.localDescription!);
  while (own.connectionState !== 'connected') await next(own, 'connectionstatechange');
  while (own.iceGatheringState !== 'complete') await next(own, 'icegatheringstatechange');
  other.onicecandidate = null; // the other one may stay in memory, and must not hold this one
  await change(own, other);
  await lag();
  expect([own.connectionState, own.iceGatheringState]).toEqual(['connected', 'complete']); // as far as it has told
  closeConnection(own);
  other.close();
  return new WeakRef(own);
}

test.each<[string, Change]>([
  [
    'seeks another path',
    (own, other) => {
      // Makes the next offer ask for a new path, while `own` still reports itself connected.
      other.restartIce();
      return answer(own, other);
    },
  ],
  [
    'has lost its path',
    (own, other) => {
      other.close();
      return next(own, 'iceconnectionstatechange');
    },
  ],
])('a connection that is closed just when it %s does not stay in memory', async (_, change) => {
  await isFreed('the connection', await closedAfter(change));
});

test('a connection also closes at once where the browser does not tell of its path', async () => {
  let closed!: RTCPeerConnection;
  await closedAfter(async own => {
    // Hides the real transport behind one without `iceTransport`. Its gathering state is then
    // undefined, which counts as settled, so closing must not wait for an event.
    closed = Object.defineProperty(own, 'sctp', { value: { transport: {} } });
  });
  expect(closed.connectionState).toBe('closed');
});
