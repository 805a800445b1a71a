/*
 * Checks that the documents of a group reach all its members, whether they add at the same moment
 * or were away, and that a broken download resumes. Three people with real pages share one group.
 * The last part uses the large file that was added while Ben was disconnected, so it relies on the
 * steps before it.
 */
import { expect, test } from 'vitest';
import { lab } from './support/lab-stage.ts';
import { befriend, Someone } from './support/people.ts';

/**
 * Adds a file of the given size, filled with one repeated byte, and returns the id under which it
 * can be downloaded.
 */
const add = (someone: Someone, chatId: string, name: string, size = 10) =>
  someone.page.evaluate(
    async ([chatId, name, size]) => {
      const file = new File([new Uint8Array(size).fill(7)], name, { type: 'application/pdf' });
      return (await app.ajouterRessource(chatId, file, { type: 'td' })).id;
    },
    [chatId, name, size] as const,
  );
/**
 * Sorted, because documents added at once may arrive in a different order on each page.
 */
const library = (someone: Someone, chatId: string) =>
  someone.page.evaluate(
    chatId =>
      app
        .bibliothequeDe(chatId)
        .entries.map(({ name }) => name)
        .sort(),
    chatId,
  );

test('a group keeps every document, also of those who add at the same time, and for whoever was away', async () => {
  const [ana, ben, cleo] = await Promise.all(['Ana', 'Ben', 'Cléo'].map(name => Someone.join(lab, name)));
  await Promise.all([befriend(ana!, ben!), befriend(ana!, cleo!), befriend(ben!, cleo!)]);
  const chatId = await ana!.page.evaluate(ids => app.createGroupChat({ name: 'L2', memberIds: ids }).id, [ben!.id, cleo!.id]);
  // Nobody can add to a chat that has not reached their page yet.
  for (const someone of [ben!, cleo!]) await someone.page.waitForFunction(chatId => app.chats.has(chatId), chatId);

  await Promise.all([add(ana!, chatId, 'a'), add(ben!, chatId, 'b'), add(cleo!, chatId, 'c')]);
  for (const someone of [ana!, ben!, cleo!]) await expect.poll(() => library(someone, chatId)).toEqual(['a', 'b', 'c']);

  await ben!.page.evaluate(() => app.net!.disconnect());
  await add(cleo!, chatId, 'd');
  const large = await add(ana!, chatId, 'e', 9 * 1024 * 1024);
  await ben!.reload();
  for (const someone of [ana!, ben!, cleo!]) await expect.poll(() => library(someone, chatId)).toEqual(['a', 'b', 'c', 'd', 'e']);

  // A download that was cut goes on where it stopped, and is then there without network.
  const fetched = await ben!.page.evaluate(
    async ([chatId, id]) => {
      const { brut } = app.net!;
      const asked: string[] = [];
      // Notes the last part of each path, which is the piece's number, and fails the second
      // request. The original is called with its own object, as it was taken off it.
      app.net!.brut = (path, options) => {
        asked.push(path.split('/').at(-1)!);
        if (asked.length === 2) throw new Error('coupure');
        return brut.call(app.net, path, options);
      };
      const first = await app.telechargerRessource(chatId!, id!).catch((error: Error) => error.message);
      const { size } = await app.telechargerRessource(chatId!, id!);
      app.net!.disconnect();
      // The list is read after the third download, so a request by that one would show up in it as
      // well.
      return [first, size, asked, (await app.telechargerRessource(chatId!, id!)).size];
    },
    [chatId, large],
  );
  const size = 9 * 1024 * 1024;
  // The first try gets piece 0 and fails at 1; the second asks for 1 alone, and the third asks for
  // nothing.
  expect(fetched).toEqual(['coupure', size, ['0', '1', '1'], size]);
});
