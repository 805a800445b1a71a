import { expect, test, vi } from 'vitest';
import { agreed, idOf, signedGroup } from '../../../../tests/support/village.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

test('who was let in while he was away hears what has changed before he is back', async () => {
  const group = await signedGroup(4, { outsiders: 1 });
  const { people, village, chatId, founder, moderator } = group;
  const newcomer = people[4]!;
  village.leave(newcomer);
  await founder.addGroupMembers(chatId, [idOf(newcomer)]);
  await village.quiet();
  await founder.setRole(chatId, idOf(moderator), 'member');
  await village.quiet();
  await village.comeBack(newcomer);
  await agreed(group, people, ({ roles }) => expect(roles[idOf(moderator)]).toBe('member'));
});
