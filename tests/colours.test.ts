import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { Visitor } from './support/visitor.ts';

let ana: Visitor;
beforeAll(async () => {
  // What is out of sight is not looked at
  ana = await Visitor.arrive(browser, server, { viewport: { width: 1280, height: 7000 } });
  await ana.signUp('Ana');
  await ana.page.evaluate(fill);
});

/** Gives the list and a conversation one of each thing that has a colour of its own, and so the windows that gather them. */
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
  const hour = 3_600_000;
  const options = ['a', 'b'].map(id => ({ id, texte: `Réponse ${id}` }));
  const slots = [0, 1, 2, 3, 4, 5, 6].map(jour => ({ jour, debut: '08:00', fin: '09:30', matiere: 'Chimie', lieu: 'B2' }));
  const task = { titre: 'Relire', details: '', assigneA: me, reunionId: null };
  const cards = [
    {
      kind: 'quiz',
      quiz: { titre: 'Quiz', description: '', questions: [{ id: 'q', intitule: 'Le pH ?', options, bonne: 'a' }] },
    },
    { kind: 'planning', planning: { titre: 'Semestre', entrees: slots } },
    { kind: 'echeance', echeance: { titre: 'Oral', quand: now - hour, details: '', rappel: true } },
    { kind: 'echeance', echeance: { titre: 'Examen', quand: now + hour, details: 'Tout', rappel: true } },
    { kind: 'devoir', devoir: { titre: 'Lecture', consigne: 'Deux pages', echeance: now - hour } },
    { kind: 'paquet-fiches', paquet: { titre: 'Acides', fiches: [{ question: 'pKa ?', reponse: '4,76' }] } },
    { kind: 'sondage', sondage: { question: 'Où ?', options, multiple: false, closesAt: now + hour, anonyme: false } },
    { kind: 'disponibilite', disponibilite: { titre: 'Quand ?', creneaux: [{ id: 'c', quand: now + hour, libelle: '' }] } },
    { kind: 'reunion', reunion: { titre: 'Point', ordreDuJour: ['Avancement'], quand: now + hour, dureeMin: 45 } },
    { kind: 'tache', tache: { ...task, echeance: now - hour, priorite: 'haute', etat: 'a-faire' } },
    { kind: 'tache', tache: { ...task, echeance: now + hour, priorite: 'normale', etat: 'en-cours' } },
    { kind: 'tache', tache: { ...task, echeance: now + hour, priorite: 'basse', etat: 'termine' } },
  ];
  // Each card in a bubble of either colour
  const ofBoth = cards.flatMap(card => [me, peerId].map(senderId => ({ ...card, senderId })));
  const sent = ofBoth.map((card, n) => ({
    id: `k${n}`,
    chatId: id,
    text: 'Carte',
    ts: now - 50_000 + n,
    state: 'read',
    ...card,
  }));
  app.messages.set(id, [...messages, ...sent] as never);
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
  const windows = [
    ['chats', 'text=Voir toutes les tâches'],
    ['discover', '[data-key="discover.calendar"]'],
  ] as const;
  for (const [tab, open] of windows) {
    await page.evaluate(tab => kelvo.ui!.setNav(tab), tab);
    await page.locator(open).first().click();
    await page.locator('.modal .task-row, .modal .agenda__event').first().waitFor();
    faint.push(...(await ana.flaws(['color-contrast'])));
    await page.keyboard.press('Escape');
  }
  expect(faint).toEqual([]);
});
