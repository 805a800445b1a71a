import { expect, test, vi } from 'vitest';
import { eventually } from '../../../../tests/support/eventually.ts';
import { agreed, idOf, signedGroup } from '../../../../tests/support/village.ts';
import { ajouterEntree } from '../../groups/bibliotheque.ts';
import type { LibraryEntry } from '../../groups/types.ts';
import { changeLibrary, libraryChat, spread } from './library.ts';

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

test('a newcomer gets a document that is added in the moment in which somebody else lets him in', async () => {
  const { people, village, chatId, founder, moderator } = await signedGroup(4, { outsiders: 1 });
  const entry = {
    ...{ id: 'lib_cours', name: 'Cours', mime: 'application/pdf', size: 10, subject: '', type: 'td', tags: [], pinned: false },
    ...{ blobId: 'ab'.repeat(16), sha256: 'a'.repeat(64), cle: `${'A'.repeat(43)}=`, nbBlocs: 1, tailleBloc: 8_388_608 },
    ...{ author: idOf(moderator), ts: Date.now() },
  } as LibraryEntry;
  village.leave(founder);
  const list = await changeLibrary(moderator, chatId, held => ajouterEntree(held, entry, { par: idOf(moderator) }));
  spread(moderator, libraryChat(moderator, chatId), list);
  await founder.addGroupMembers(chatId, [idOf(people[4]!)]);
  await village.comeBack(founder);
  await eventually(() => expect(people.map(app => app.bibliothequeDe(chatId).entries.length)).toEqual([1, 1, 1, 1, 1]));
});
