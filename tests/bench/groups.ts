import type { Admission } from '../../src/core/transport/answers.ts';
import type { Lab } from '../support/browser.ts';
import { befriend, Someone } from '../support/people.ts';
import { type Figure, under } from './figure.ts';
import { waitingTime } from './store.ts';

const MEMBERS = 100;
const CHANGES = 5;

/** A large class with a photo and a full library: most of its members are accounts that nobody has open. */
export async function benchGroups(lab: Lab): Promise<Figure[]> {
  const [ana, noe] = [await Someone.join(lab, 'Ana'), await Someone.join(lab, 'Noé')];
  await befriend(ana, noe);
  await addAccounts(ana, noe, MEMBERS - 2);
  const chatId = await found(ana, noe);
  await noe.page.waitForFunction(chatId => app.chats.get(chatId)?.state && app.chats.get(chatId)?.library, chatId);
  const { here, there } = await changeTime(ana, noe, chatId);
  const { time, longest } = await waitingTime(ana, noe, chatId);
  await Promise.all([ana, noe].map(({ page }) => page.context().close()));
  return [
    under(`a change in a group of ${MEMBERS} on its maker's screen`, here, 100),
    { label: 'the same on the screen of the last member', value: `${there.toFixed(0)} ms` },
    under('1,000 waiting messages of such a group taken in', time, 3000),
    under('longest task meanwhile', longest, 50, longest ? `${longest} ms` : 'under 50 ms'),
  ];
}

/** Makes accounts that both people know as contacts. */
async function addAccounts(ana: Someone, noe: Someone, count: number): Promise<void> {
  const contacts = await ana.page.evaluate(async count => {
    const { generateIdentity } = await load<typeof import('../../src/core/transport/crypto.ts')>('/src/core/transport/crypto.ts');
    const { registration } = await load<typeof import('../support/correspondent.ts')>('/tests/support/correspondent.ts');
    const contacts = [];
    for (let n = 0; n < count; n++) {
      const keys = await generateIdentity();
      const body = { name: `P${n}`, ...(await registration(keys)) };
      const { id } = await app._net().api<Admission>('/api/accounts', { method: 'POST', body });
      contacts.push({ id, name: `P${n}`, added: true, signPub: keys.sign.public, ecdhPub: keys.ecdh.public });
    }
    return contacts;
  }, count);
  for (const { page } of [ana, noe]) {
    await page.evaluate(async contacts => {
      for (const contact of contacts) await app._putContact(contact as any);
    }, contacts);
  }
}

/** `noe` is the last on the list. */
function found(ana: Someone, noe: Someone): Promise<string> {
  return ana.page.evaluate(async last => {
    const { entreeValide, manifesteSuivant, manifesteVide } = await load<typeof import('../../src/core/groups/bibliotheque.ts')>(
      '/src/core/groups/bibliotheque.ts',
    );
    const memberIds = [...[...app.contacts.keys()].filter(id => id !== last), last];
    const avatar = `data:image/jpeg;base64,${'A'.repeat(150_000)}`;
    const chat = app.createGroupChat({ name: 'Promotion', memberIds, avatar });
    await app.activerEtatV2(chat.id);
    const entries = Array.from({ length: 300 }, (_, n) => ({
      id: `lib_${String(n).padStart(16, '0')}`,
      blobId: 'ab'.repeat(16),
      name: `Analyse, partiel ${n}, avec son corrigé.pdf`,
      mime: 'application/pdf',
      size: 1_000_000,
      sha256: 'cd'.repeat(32),
      cle: `${'A'.repeat(43)}=`,
      nbBlocs: 1,
      tailleBloc: 8 * 1024 * 1024,
      subject: 'Analyse',
      type: 'annales' as const,
      tags: ['probabilités', 'L2'],
      author: app.me!.id,
      ts: Date.now(),
      pinned: false,
    }));
    if (!entries.every(entreeValide)) throw new Error('not documents');
    const manifest = await app._signerManifeste(manifesteSuivant(manifesteVide(chat.groupId!), { entries }, { par: app.me!.id }));
    chat.library = manifest;
    await app._persistChat(chat);
    await app._diffuserBibliotheque(chat, manifest);
    return chat.id;
  }, noe.id);
}

/** From the call until each of the two screens is told, the middle one of several; the pages share one clock. */
async function changeTime(ana: Someone, noe: Someone, chatId: string): Promise<{ here: number; there: number }> {
  const watch = () => {
    const times: number[] = [];
    app.addEventListener('group-state', () => times.push(performance.timeOrigin + performance.now()));
    return times;
  };
  const [shownHere, shownThere] = [await ana.page.evaluateHandle(watch), await noe.page.evaluateHandle(watch)];
  const begun = await ana.page.evaluate(
    async ([chatId, count]) => {
      const begun: number[] = [];
      for (let n = 1; n <= count; n++) {
        begun.push(performance.timeOrigin + performance.now());
        await app.setSlowMode(chatId, n);
      }
      await app.setSlowMode(chatId, 0);
      return begun;
    },
    [chatId, CHANGES] as const,
  );
  await noe.page.waitForFunction(([times, count]) => times.length > count, [shownThere, CHANGES] as const);
  const middle = (shown: number[]) => begun.map((begin, n) => shown[n]! - begin).sort((a, b) => a - b)[Math.floor(CHANGES / 2)]!;
  return { here: middle(await shownHere.jsonValue()), there: middle(await shownThere.jsonValue()) };
}
