import { expect, test } from 'vitest';
import type { Message } from '../../core/store/types.ts';
import { isFollowUp, isLastOfGroupAt } from './list.ts';

const at = (time: string, fields: Partial<Message> = {}): Message =>
  ({ senderId: 'KL-AAAA-AAAA', kind: 'text', ts: new Date(`2026-03-${time}`).getTime(), ...fields }) as Message;

test.each<[string, Message, Message, boolean]>([
  ['5 minutes apart', at('10T12:00:00'), at('10T12:05:00'), true],
  ['a moment more', at('10T12:00:00'), at('10T12:05:00.001'), false],
  ['over midnight', at('10T23:58:00'), at('11T00:01:00'), false],
  ['of two people', at('10T12:00:00'), at('10T12:01:00', { senderId: 'KL-BBBB-BBBB' }), false],
  ['a text and a photo', at('10T12:00:00'), at('10T12:00:10', { kind: 'image' }), false],
  ['after an answer in a thread', at('10T12:00:00', { threadId: 'm_1' }), at('10T12:00:10'), false],
  ['after a note of the application', at('10T12:00:00', { system: true }), at('10T12:00:10'), false],
])('messages that stand together: %s', (_name, first, second, together) => {
  expect(isFollowUp(first, second)).toBe(together);
  expect(isLastOfGroupAt([first, second], 0)).toBe(!together);
});
