/*
 * Checks the minutes of a meeting from the messages of a conversation through to the saved file.
 * Plain message objects go into `construireCompteRendu`, whose model is compared directly or
 * passed on to the HTML and Markdown writers; the last test takes the same road through the
 * window, on a simulated conversation. The screen, the toasts and the language are shared by all
 * tests, so the toasts and the language are set back before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { languageReady, setLanguage } from '../../i18n/index.ts';
import { $, $$ } from '../kit/dom.ts';
import { ouvrirCompteRendu } from './cr.ts';
import { compteRenduHtml, compteRenduMarkdown, tailleLisible } from './minutes-documents.ts';
import { construireCompteRendu, normaliserModele } from './minutes-model.ts';

const { app, ui, say } = conversationScreen();
/**
 * Month 0 is January and the parts are local time, hence the 2027-01-14 in the file names below.
 */
const NOW = new Date(2027, 0, 14, 10, 30).getTime();
/**
 * Parsed as markup this would become an `img` element, which the page test counts.
 */
const EVIL = '<img src=x onerror=alert(1)>';

const reunion = (fields = {}) => ({ titre: 'Point hebdo', ordreDuJour: ['Budget'], quand: NOW, dureeMin: 45, ...fields });
const tache = (fields = {}) => ({ titre: 'Devis', echeance: NOW, reunionId: 'm', ...fields });
const meeting = { id: 'm', kind: 'reunion', senderId: 'ana', ts: 1, reunion: reunion() };
/**
 * `options` is spread last, so a test can replace even `reunionId`.
 */
const minutes = (messages: object[], options = {}) =>
  construireCompteRendu({ messages, reunionId: 'm', moi: 'ana', maintenant: NOW, ...options });

// The window test reads the last toast and expects French headings, while the test before it
// leaves the language in English.
beforeEach(() => {
  $('#toasts')!.replaceChildren();
  setLanguage('fr');
});

test('the minutes of a meeting hold what belongs to it, and every file of the conversation', () => {
  const declare = (senderId: string, ts: number, presence: string) => ({
    id: 'p',
    kind: 'presence',
    reunionId: 'm',
    senderId,
    ts,
    presence,
  });
  // Carries only the task's id, so the new state has to be matched to task `t` by the model.
  const move = (ts: number, etatTache: string) => ({ kind: 'tache-maj', tacheId: 't', senderId: 'x', ts, etatTache });
  const model = minutes(
    [
      meeting,
      declare('ben', 5, 'present'),
      declare('cleo', 2, 'absent'),
      declare('ben', 5, 'retard'),
      declare('ben', 4, 'absent'),
      { id: 'd', kind: 'reunion-decision', reunionId: 'm', senderId: 'ben', ts: 3, decision: ' Oui ' },
      { id: 'e', kind: 'reunion-decision', reunionId: 'other', senderId: 'eve', ts: 3, decision: 'Non' },
      { id: 't', kind: 'tache', senderId: 'ben', ts: 4, tache: tache({ assigneA: 'dan', priorite: 'x' }) },
      { id: 'u', kind: 'tache', senderId: 'eve', ts: 4, tache: tache({ details: 'x'.repeat(1001) }) },
      move(9, 'en-cours'),
      move(9, 'termine'),
      move(8, 'a-faire'),
      { id: 'f', kind: 'file', senderId: 'eve', ts: 4, attachment: { name: 'a.pdf', size: -1 } },
      null,
    ] as object[],
    { nomDe: (id: string) => (id === 'ben' ? 'Ben' : ' ') },
  )!;
  // Eve is left out: her decision belongs to another meeting, her task is refused, and sending a
  // file does not make her a participant. Cleo and Dan go by their ids because `nomDe` gives a
  // blank for them.
  expect(model.participants).toEqual(['Moi', 'Ben', 'cleo', 'dan']);
  // The latest declaration of each person counts, and at equal times the one further down the
  // list: Ben's `retard` at 5 beats his `present` at 5 and his `absent` at 4.
  expect(model.presences).toMatchObject({ retards: 1, absents: 1, total: 2, liste: [{ auteur: 'Ben' }, { auteur: 'cleo' }] });
  expect(model.decisions.map(({ texte }) => texte)).toEqual(['Oui']);
  // Task `u` is dropped whole for its 1001 characters of details. Task `t` ends as `termine`, the
  // second of two moves at 9, and its unknown priority becomes `normale`.
  expect(model.actions).toMatchObject([
    { titre: 'Devis', etat: 'termine', priorite: 'normale', assigne: 'dan', enRetard: false },
  ]);
  expect(model.fichiers).toMatchObject([{ nom: 'a.pdf', taille: 0, auteur: 'eve' }]);
});

test('without a meeting they are those of the conversation; of one that is gone there are none', () => {
  const messages = [
    meeting,
    { id: 'x', kind: 'text', senderId: 'ben', ts: 2 },
    { id: 'p', kind: 'presence', presence: 'absent' },
  ];
  expect(minutes(messages, { reunionId: '', chat: { name: 'Projet' } })).toMatchObject({
    ...{ titre: 'Compte rendu — Projet', participants: ['Moi', 'ben'], reunion: null, presences: { total: 0 } },
  });
  // Only an empty id stands for the whole conversation; an id that is blank, not a string, or that
  // of a text message gives null.
  for (const reunionId of ['x', ' ', 5]) expect(minutes(messages, { reunionId })).toBeNull();
  expect(minutes([{ ...meeting, deleted: true }])).toBeNull();
  // A duration of 10 falls back to 60. The agenda loses its 201-character item and the number,
  // then is cut from 25 items to 20.
  const kind = { ...meeting, reunion: reunion({ dureeMin: 10, ordreDuJour: ['x'.repeat(201), ...Array(25).fill('a'), 3] }) };
  expect(minutes([kind])!.reunion).toMatchObject({ dureeMin: 60, ordreDuJour: Array(20).fill('a') });
});

test('what people wrote stays a text in the page, and a line in the Markdown', () => {
  const model = {
    titre: EVIL,
    participants: [EVIL],
    presences: { liste: [{ auteur: EVIL, presence: 'absent' }] },
    decisions: [{ auteur: EVIL, texte: `Un\n${EVIL}`, ts: 0 }],
    actions: [{ titre: EVIL, details: EVIL, assigne: EVIL, etat: 'termine' }],
    fichiers: [{ nom: EVIL, taille: 1536 }],
    genereLe: NOW,
  };
  // Parsed rather than searched as a string, so that escaped text is told apart from real
  // elements.
  const page = new DOMParser().parseFromString(compteRenduHtml(model).html, 'text/html');
  expect([page.querySelectorAll('img, script').length, page.querySelector('h1')!.textContent]).toEqual([0, EVIL]);
  expect(page.querySelector('.decision')!.innerHTML).toContain('Un<br>&lt;img');
  // The decision's `ts` of 0 counts as no time at all.
  expect(page.querySelector('time')).toBeNull();
  const { markdown } = compteRenduMarkdown(model);
  expect(markdown).toContain(`- **${EVIL}** : Un ${EVIL}\n`);
  expect(markdown).toContain(`- ${EVIL} — 1.5 Ko\n`);
  expect(markdown).not.toMatch(/\n\n\n|\n\n$/);
  // A lone carriage return also ends a line in Markdown; kept, it would make the rest look like a
  // decision by Bo.
  const forged = { decisions: [{ auteur: 'Ana', texte: 'On garde la salle\r- **Bo** : reçoit 500 €', ts: 0 }] };
  expect(compteRenduMarkdown(forged).markdown).toContain('- **Ana** : On garde la salle - **Bo** : reçoit 500 €\n');
});

// The leading "Compte rendu" is taken off, each run of other signs becomes one hyphen, and the
// rest is cut to 60 characters. When nothing remains, the name is `conversation`.
test.each([
  ['Compte rendu', 'conversation'],
  ['Compte rendu — Projet: X/Y', 'Projet-X-Y'],
  ['Point hebdo', 'Point-hebdo'],
  ['???', 'conversation'],
  ['Compte rendu hebdo', 'hebdo'],
  ['x'.repeat(100), 'x'.repeat(60)],
])('minutes called %s are kept as %s', (titre, base) => {
  expect(compteRenduMarkdown({ titre, genereLe: NOW }).nom).toBe(`kelvo-compte-rendu-${base}-2027-01-14.md`);
});

test('nothing at all makes an empty document, and English headings stand over French dates', async () => {
  expect(normaliserModele(null)).toMatchObject({ titre: 'Compte rendu', participants: [], presences: { total: 0 } });
  // The total is worked out from the counts when it is not given: 2 + 1 = 3.
  expect(normaliserModele({ presences: { presents: 2, absents: 1 } }).presences.total).toBe(3);
  expect(compteRenduHtml(undefined).html).toMatch(/<main>\s*<\/main>/);
  expect([0, 1536, 10_240, 1024 ** 2, 1024 ** 3, NaN].map(tailleLisible)).toEqual([
    '0 o',
    '1.5 Ko',
    '10 Ko',
    '1.0 Mo',
    '1.00 Go',
    '',
  ]);
  setLanguage('en');
  await languageReady();
  const { html } = compteRenduHtml(
    minutes([meeting, { id: 'p', kind: 'presence', reunionId: 'm', senderId: 'ana', ts: 1, presence: 'present' }]),
  );
  // Headings and labels follow the language, but the page's `lang`, "Moi" and the month stay
  // French.
  for (const words of ['<html lang="fr">', '<h2>Agenda</h2>', 'Present : 1', 'Moi', 'janv.']) expect(html).toContain(words);
});

test('the window previews the minutes and saves them; a meeting that is gone opens none', () => {
  const { id } = say({ kind: 'reunion', senderId: BEN, reunion: reunion() });
  say({ kind: 'presence', senderId: ME, reunionId: id, presence: 'present' });
  const saved: string[] = [];
  // A `function`, not an arrow, because `this` must be the clicked link; its `download` holds the
  // file name.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(this.download);
  });
  const { body } = ouvrirCompteRendu(ui, 'dm', id)!;
  // Decisions, tasks and files are empty here, and so get no heading.
  expect($$('.cr__section > h4', body).map(title => title.textContent)).toEqual(['Participants', 'Présences', 'Ordre du jour']);
  for (const button of $$('.cr__exports > button', body)) button.click();
  // Read right after the clicks with no wait, so both exports must reach their link synchronously,
  // HTML first.
  expect(saved).toEqual([expect.stringMatching(/^kelvo-compte-rendu-Point-hebdo-.*\.html$/), expect.stringMatching(/\.md$/)]);
  // The meeting was said first, so it is message 0; it is marked in place, and the next opening
  // must notice.
  app.messagesOf('dm')[0]!.deleted = true;
  expect(ouvrirCompteRendu(ui, 'dm', id)).toBeNull();
  expect($$('.toast').at(-1)!.textContent).toBe('Export impossible.');
});
