import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { Visitor } from './support/visitor.ts';

let ana: Visitor;
beforeAll(async () => {
  ana = await Visitor.arrive(browser, server);
  await ana.signUp('Ana');
  await ana.page.evaluate(fill);
});

/** Gives the list and a conversation one of each thing that has a colour of its own. */
async function fill(): Promise<void> {
  const { app } = kelvo;
  const ui = kelvo.ui!;
  const me = app.me!.id;
  const now = Date.now();
  const chat = (n: number, fields: object, last: object = {}) => {
    const [peerId, name] = [`kl-AAAA-222${n}`, `Personne ${n}`];
    const id = `dm_${[me, peerId].sort().join('__')}`;
    const lastMessage = { id: `m_${n}`, kind: 'text', text: 'Salut', ts: now - n, senderId: me, state: 'read', ...last };
    const members = [me, peerId];
    app.contacts.set(peerId, { id: peerId, name, avatar: null, bio: '', added: true, favorite: n === 1 });
    app.chats.set(id, { id, type: 'dm', peerId, name, members, updatedAt: now - n, unread: 0, lastMessage, ...fields } as never);
    return { id, peerId };
  };
  const { id, peerId } = chat(1, { pinned: true, pins: [{ msgId: 'm0', by: me, ts: now }] });
  chat(2, { unread: 3, etiquette: 'etudes' }, { senderId: 'kl-AAAA-2222' });
  chat(3, { unread: 1, muted: true, etiquette: 'travail' }, { senderId: 'kl-AAAA-2223', mentions: [{ id: me, nom: 'Ana' }] });
  chat(4, { etiquette: 'perso', draft: 'Je voulais' });
  chat(5, { unread: 1 }, { kind: 'call', call: { outcome: 'missed' } });
  const typing = chat(6, {});
  for (const at of [id, typing.id]) app.typing.set(at, new Map([[peerId, now + 3_600_000]]));

  const states = ['read', 'delivered', 'failed', 'read', 'read', 'read'];
  const messages = states.map((state, n) => {
    const senderId = n % 2 ? peerId : me;
    const extra = [
      { reactions: { '👍': [me] } },
      { replyTo: { id: 'm0', senderId: me, text: 'Voir www.a.example' } },
      { deleted: true },
    ][n];
    const text = 'Voir www.a.example';
    return { id: `m${n}`, chatId: id, kind: 'text', text, senderId, ts: now - (9 - n) * 600_000, state, reactions: {}, ...extra };
  });
  app.messages.set(id, messages as never);
  app.presence.set(peerId, { online: true, lastSeen: null });
  ui.renderAll();
  await ui.openChat(id);
  ui.chat!.firstUnreadId = 'm3';
  ui.chat!.setReply(messages[1] as never);
  ui.chat!.renderMessages(true);
}

const ACCENTS = ['vert', 'bleu', 'violet', 'orange', 'rose', 'turquoise'];

test.each(ACCENTS.flatMap(accent => [`${accent} light`, `${accent} dark`]))('with %s, every text can be read', async look => {
  const { page } = ana;
  await page.evaluate(look => {
    const [accent, theme] = look.split(' ');
    Object.assign(document.documentElement.dataset, { accent, theme });
  }, look);
  const faint: string[] = [];
  for (const tab of ['chats', 'settings'] as const) {
    await page.evaluate(tab => kelvo.ui!.setNav(tab), tab);
    faint.push(...(await ana.flaws(['color-contrast'])));
  }
  expect(faint).toEqual([]);
});
