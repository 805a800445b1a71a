import { expect, test } from 'vitest';
import type { Message } from '../../core/store/types.ts';
import { capsuleCard } from '../extras/capsule.ts';
import { echeanceCard } from '../study/echeance.ts';
import type { ChatView } from './chat.ts';
import { _callNode, _quoteText } from './lines.ts';

const VIEW = {} as ChatView;
const message = (content: object) => ({ id: 'm_1', ts: 0, text: '', kind: 'text', state: 'sent', ...content }) as Message;
const SEALED = { texte: 'Bravo', openAt: Date.now() + 2 * 86_400_000 + 3_600_000 * 3.5 };
const OPEN = { texte: 'Bravo', openAt: Date.now() - 1000 };

test.each([
  [{ kind: 'capsule', capsule: SEALED, text: 'Bravo' }, '[Capsule]'],
  [{ kind: 'capsule', capsule: OPEN }, 'Bravo'],
  [{ kind: 'capsule', capsule: null }, '[Capsule]'],
  [{ kind: 'annonce', text: `${'a'.repeat(119)}👍` }, 'a'.repeat(119)],
  [{ kind: 'image', text: 'La plage' }, 'La plage'],
  [{ kind: 'image' }, 'Photo'],
  [{ kind: 'file', attachment: { name: 'plan.pdf' } }, 'plan.pdf'],
  [{ kind: 'sondage', sondage: null }, 'Sondage'],
  [{ kind: 'constructor' }, 'Message vocal'],
])('%j is quoted as %j', (content, text) => expect(_quoteText(VIEW, message(content))).toBe(text));

test('a sealed capsule shows when it opens and nothing of its text', () => {
  expect(capsuleCard(message({ capsule: SEALED })).textContent).toBe('Capsule scelléeS’ouvre dans 2 j 3 hContenu scellé');
  expect(capsuleCard(message({ capsule: null })).textContent).toBe('Capsule scelléeContenu scellé');
  expect(capsuleCard(message({ capsule: OPEN })).textContent).toMatch(/^Capsule ouverteS’ouvre le .+Bravo$/);
});

test('a deadline without a time is its title', () => {
  expect(echeanceCard(message({ text: 'Rapport', echeance: null })).textContent).toBe('Rapport');
});

const CALL = { outcome: 'ended', role: 'caller', video: false, group: false, participants: null, duration: 125 };

test.each([
  [{ text: 'Appel vidéo manqué' }, 'Appel vidéo manqué', 'is-missed #i-video'],
  [{ text: '' }, 'Audio', '#i-phone'],
  [{ call: CALL }, 'Audio · sortant · 2:05', '#i-phone'],
  [
    { call: { ...CALL, outcome: 'busy', role: 'callee', duration: 0, video: true } },
    'Appel sans réponse · entrant',
    'is-missed #i-video',
  ],
  [{ call: { ...CALL, group: true, participants: 3, duration: 0 } }, 'Appel de groupe · 3', '#i-phone'],
])('the call %j reads %j', (content, text, look) => {
  const node = _callNode(VIEW, message(content));
  expect(node.querySelector('.call-log__label')!.textContent).toBe(text);
  expect(`${node.className} ${node.querySelector('use')!.getAttribute('href')}`).toBe(`call-log ${look}`);
});
