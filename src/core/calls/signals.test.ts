/*
 * Checks what readSignal keeps of a peer's message and when it refuses the whole. A field that is
 * optional or has a fallback is dropped or replaced when malformed, while one the action can't do
 * without makes the result null. The first test covers the former, the table the latter.
 */
import { expect, test } from 'vitest';
import { CANDIDATES_MAX, readSignal } from './signals.ts';

const base = { callId: 'x', from: 'kl-AAAA-2222' };

test('of a signal only what belongs to it is read, each in its measure', () => {
  const candidate = { candidate: 'candidate:1', sdpMid: '0', sdpMLineIndex: 0, usernameFragment: null };
  // The single candidate comes back in a list, without its extra field; sdp goes too, as it is no
  // part of an ice signal.
  expect(readSignal({ ...base, action: 'ice', candidate: { ...candidate, more: 1 }, sdp: 'x', sentAt: 5 })).toEqual({
    ...base,
    action: 'ice',
    candidates: [candidate],
    sentAt: 5,
  });
  // Of 250 the last 200 stay, so the first one kept is number 50.
  const many = Array.from({ length: 250 }, (_, n) => ({ ...candidate, candidate: `candidate:${n}` }));
  const { candidates } = readSignal({ ...base, action: 'ice', candidates: many }) as { candidates: RTCIceCandidateInit[] };
  expect([candidates.length, candidates[0]!.candidate]).toEqual([CANDIDATES_MAX, 'candidate:50']);
  // Only a real true counts for video, so 'yes' reads as false.
  expect(readSignal({ ...base, action: 'invite', members: ['a', 5, null], video: 'yes', groupId: {} })).toEqual({
    ...base,
    action: 'invite',
    chatId: '',
    groupId: null,
    members: ['a'],
    video: false,
    name: '',
    preOffre: false,
  });
  // An older device does not name itself
  expect(readSignal({ ...base, action: 'leave', appareil: '' })).toEqual({ ...base, action: 'leave' });
  expect(readSignal({ ...base, action: 'leave', appareil: 'x' })).toEqual({ ...base, action: 'leave', appareil: 'x' });
});

// 'constructor' is inherited by every plain object, so only an own-property check refuses it. The
// ice row fails because its one candidate is filtered out and an empty list is no signal.
test.each([
  null,
  'leave',
  { ...base, action: 'constructor' },
  { ...base, action: 'leave', callId: undefined },
  { ...base, action: 'leave', callId: 'x'.repeat(200) },
  { ...base, action: 'offer' },
  { ...base, action: 'answer', sdp: 'v'.repeat(1_000_000) },
  { ...base, action: 'ice', candidate: { candidate: 7 } },
  { ...base, action: 'perdu' },
])('%j is no signal', detail => expect(readSignal(detail)).toBeNull());
