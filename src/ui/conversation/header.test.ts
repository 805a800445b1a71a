/*
 * Pins down the wording and order of the subtitle by calling _subtitle with a real App and a view
 * that holds nothing else. Typing marks are put straight into the app's map with an end time, so
 * no message has to arrive. French is set before each test because the expected texts are French.
 */
import { beforeEach, expect, test } from 'vitest';
import { App } from '../../core/store/store.ts';
import type { Chat, Contact } from '../../core/store/types.ts';
import { setLanguage } from '../../i18n/index.ts';
import type { ChatView } from './chat.ts';
import { _subtitle } from './header.ts';

const BO = 'KL-BBBB-BBBB';
const direct = { id: 'dm', type: 'dm', peerId: BO, members: [BO] } as unknown as Chat;
/**
 * 604,800,000 ms are seven days, hence the "7 jours" below.
 */
const week = { ephemere: { duree: 604_800_000, depuis: 0 } } as const;
const group = {
  id: 'grp',
  type: 'group',
  members: ['a', 'b', 'c', 'd', 'e'],
  permissions: { slowModeSeconds: 30 },
} as unknown as Chat;

let app: App;
beforeEach(() => {
  setLanguage('fr');
  app = new App();
  app.contacts.set(BO, { id: BO, name: 'Bo' } as Contact);
});
const subtitle = (chat: Chat) => _subtitle({ app } as ChatView, chat);

test('a group says how many it is and what holds in it; only a signed group has a slow mode', () => {
  expect(subtitle({ ...group, ...week, state: {} } as Chat)).toBe(
    '5 membres · Chiffré de bout en bout · mode lent 30 s · éphémères\u00a0: 7 jours',
  );
  expect(subtitle(group)).toBe('5 membres · Chiffré de bout en bout');
});

test('who types is told in place of the presence, until the mark ends; vanishing messages are always told', () => {
  app.typing.set('dm', new Map([[BO, Date.now() + 1000]]));
  expect(subtitle({ ...direct, ...week })).toBe('Bo est en train d’écrire… · éphémères\u00a0: 7 jours');
  // The mark is still in the map but ended a millisecond ago, which is enough for the presence to
  // return.
  app.typing.set('dm', new Map([[BO, Date.now() - 1]]));
  expect(subtitle(direct)).toBe('hors ligne · Chiffré de bout en bout');
});
