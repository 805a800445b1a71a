/*
 * Drives traduireMessage on a conversation screen whose network is a stub, and checks when a text
 * may go out and what remains of its translation. Before each test the browser's translator, the
 * cached translations and the recorded consent are taken away, so an answer has to come from the
 * stub. What went out is read from the stub's list of calls.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { conversationScreen } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { CLE_CACHE, CLE_CONSENTEMENT, enregistrerConsentement } from '../../core/extras/traduction.ts';
import { db } from '../../core/transport/db.ts';
import type { Net } from '../../core/transport/net.ts';
import { $, $$ } from '../kit/dom.ts';
import { traduireMessage } from './traduction.ts';

const { app, ui, view, say, draw } = conversationScreen();
/**
 * A request with a body is a text to translate; one without asks whether the server can translate
 * at all, and is told yes.
 */
const api = vi.fn(async (_path: string, request: { body?: object } = {}) =>
  request.body ? { texte: 'À demain' } : { disponible: true },
);

beforeEach(async () => {
  vi.stubGlobal('Translator', undefined);
  app.net = { api } as unknown as Net;
  await db.kvDel(CLE_CACHE);
  await db.kvDel(CLE_CONSENTEMENT);
});
afterEach(() => {
  vi.unstubAllGlobals();
  api.mockClear();
});

const sent = () => api.mock.calls.filter(([, request]) => request?.body).length;

test('a capsule is neither copied, translated nor forwarded, whatever text a peer gave it', () => {
  const icons = view._actionsFor(say({ kind: 'capsule', text: 'Bravo' })).map(({ icon }) => icon);
  expect(icons.filter(icon => ['file', 'globe', 'forward'].includes(icon))).toEqual([]);
  expect(view._actionsFor(say({ text: ' ' })).map(({ icon }) => icon)).not.toContain('globe');
});

test.each([
  ['another conversation is open', () => view.close()],
  ['the message was deleted', () => Object.assign(app.messagesOf('dm')[0]!, { deleted: true, text: '' })],
])('nobody is asked for a yes once %s', async (_case, change) => {
  // Not awaited yet: the change has to fall while the call is still loading its module, before it
  // checks that the message is current.
  const translated = traduireMessage(ui, view, say({ text: 'See you tomorrow' }));
  change();
  await translated;
  expect([$$('.modal').length, sent()]).toEqual([0, 0]);
});

test('where messages disappear, their translations are not kept', async () => {
  await enregistrerConsentement();
  app.chats.get('dm')!.ephemere = { duree: 86_400_000, depuis: 1 };
  const message = say({ text: 'See you tomorrow' });
  await traduireMessage(ui, view, message);
  await eventually(() => expect($('.traduction p')?.textContent).toBe('À demain'));
  expect([sent(), await db.kvGet(CLE_CACHE)]).toEqual([1, null]);
  // No one removes the line by hand: ligneTraduction drops it when the deleted message is next
  // drawn.
  Object.assign(message, { deleted: true, text: '' });
  draw();
  expect($('.traduction')).toBeNull();
});
