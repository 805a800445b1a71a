/*
 * Drives a whole conversation view in a page: a test writes messages with `say`, has the view
 * draw, and compares what the page then shows. One screen, with its store and view, serves the
 * whole file, which is why tests take away the contacts, conversations and kinds that they added.
 * Changes reach the view by a direct call or through `_announce`, as the store's events do.
 * Redraws may be held back for a while, so tests either set `restsUntil` to 0, move a fake clock,
 * or wait with `eventually`.
 */
import { expect, test, vi } from 'vitest';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { GroupState } from '../../core/groups/types.ts';
import type { Contact, Message } from '../../core/store/types.ts';
import type { Kind } from '../../core/transport/protocol.ts';
import { $, $$, card, el } from '../kit/dom.ts';
import { ouvrirFil } from './fil.ts';
import { KINDS } from './kinds.ts';

const { app, ui, view, messages, say, draw } = conversationScreen();
const element = (msg: Message) => $(`[data-msg="${msg.id}"]`)!;
/** As the store tells of a change; the drawing before it has rested. */
function change(msg: Message, fields: Partial<Message>): void {
  // The object is changed in place, so the store and the view go on sharing the same message.
  Object.assign(msg, fields);
  view._drawing.restsUntil = 0;
  view.updateMessage(msg);
}

test('what one message throws costs that message alone, and its menu can delete it', () => {
  const cause = new Error('no such card');
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Only the first call throws; the second message is drawn by the real method.
  vi.spyOn(view, '_bubbleContent').mockImplementationOnce(() => {
    throw cause;
  });
  const [broken] = [say({ text: 'un' }), say({ text: 'deux' })];
  view._renderMessages();
  // One entry, with the message's id and the very error that was thrown.
  expect(log.mock.calls).toEqual([[expect.stringContaining('m_0'), cause]]);
  expect($$('[data-msg]').map(line => line.textContent)).toEqual([
    'Ce message ne peut pas être affiché',
    expect.stringContaining('deux'),
  ]);
  $('.msg__more', element(broken!))!.click();
  expect($('.modal')!.ariaLabel).toBe('Plus d’actions');
  expect($$('.sheet-item').at(-1)!.textContent).toBe('Supprimer localement');
});

test('a note written before a member’s name was known shows the name as soon as it is', () => {
  say({ kind: 'system', system: true, text: `${BEN} a rejoint le groupe` });
  const ben = app.contacts.get(BEN)!;
  // Without a name the id is what the note shows.
  ben.name = '';
  draw();
  const words = () => $('#messages')!.textContent;
  expect(words()).toContain(`${BEN} a rejoint`);
  ben.name = 'Ben';
  // The message itself hasn't changed, so a drawing kept from before must also depend on the names
  // in it.
  draw();
  expect(words()).toContain('Ben a rejoint le groupe');
});

test('a flood draws no more than a screen needs, whatever its times and lengths; who reads further up stays there', async () => {
  // A thousand messages share this one instant, so time can't tell them apart; the padded numbers
  // make the ids sort in the order of writing.
  const ts = Date.now() - 50_000;
  const drawn = () => $$('#messages .msg').length;
  for (let i = 0; i < 1000; i++) say({ ts, id: `m_${String(i).padStart(4, '0')}` });
  await view.open('dm');
  expect(drawn()).toBe(40);
  // Each text has 50,000 characters, so a single one fills the screen and the number drawn falls
  // from 40 to 1.
  for (let i = 0; i < 300; i++) say({ ts: ts + 1, id: `m_long${String(i).padStart(4, '0')}`, text: 'a '.repeat(25_000) });
  view._renderMessages();
  expect(drawn()).toBe(1);
  view._flashMessage('m_0500', 'instant');
  // Taken before the second flood: what arrives below must neither add to what is drawn here nor
  // push message 500 out.
  const around = drawn();
  for (let i = 0; i < 1000; i++) say({ ts: ts + 2, id: `m_new${String(i).padStart(4, '0')}` });
  view._renderMessages();
  expect([drawn(), !!element(messages[500]!), view._isAtBottom()]).toEqual([around, true, false]);
});

test('what arrives is counted for who reads further up, though a clock that is ahead has dated a card before', async () => {
  for (let i = 0; i < 100; i++) say({});
  // 9e7 milliseconds are 25 hours, so this card is dated later than anything written now.
  say({ kind: 'presence', ts: Date.now() + 9e7 });
  await view.open('dm');
  view._flashMessage(messages[70]!.id, 'instant');
  // The card is lifted off and put back so that the new message stands before it, in the order of
  // their times. A count of what is later than the card would find nothing.
  const card = messages.pop()!;
  say({ ts: Date.now() });
  messages.push(card);
  view._updateScrollDown();
  expect(view.nodes.scrollDownCount!.textContent).toBe('1');
});

test('older messages of the same person move nothing in view, though the name goes from the first message to theirs', async () => {
  // A group, because there the sender's name stands on the first message of a run.
  app.chats.set('choir', { ...app.chats.get('dm')!, id: 'choir', type: 'group' });
  app.messages.set('choir', messages);
  await vi.waitUntil(() => !view._loadingOlder); // for the test before
  for (let i = 0; i < 100; i++) say({ chatId: 'choir', text: `${i}` });
  // Takes the 60 oldest away and leaves 40, as if only the newest page had been loaded.
  const older = messages.splice(0, 60);
  // `unshift` returns the new length, 100; less the 40 that were there, this resolves with 60, the
  // number added.
  vi.spyOn(app, 'loadOlder').mockImplementation(async () => messages.unshift(...older) - 40);
  await view.open('choir');
  const list = $('#messages')!;
  expect(element(messages[0]!).textContent).toContain('Ben');
  list.scrollTop = 20;
  // The second message is measured, not the first: the first loses its name to the older ones and
  // may change its height.
  const next = messages[1]!;
  const { top } = element(next).getBoundingClientRect();
  await view.loadOlder();
  expect(element(older.at(-1)!)).toBeTruthy();
  // Less than a pixel is allowed for, since scroll positions may be rounded.
  expect(Math.abs(element(next).getBoundingClientRect().top - top)).toBeLessThan(1);
});

test('the mark of what is new stands above the first message that has a place, and a decision leads to its meeting', async () => {
  const reunion = { titre: 'Point', ordreDuJour: ['Budget'], quand: 5, dureeMin: 30 };
  const meeting = say({ kind: 'reunion', text: 'Point', reunion });
  const decision = say({ kind: 'reunion-decision', text: 'Oui', decision: 'Oui', reunionId: meeting.id });
  say({ kind: 'presence', reunionId: meeting.id, presence: 'present' });
  const first = say({ text: 'Bonjour' });
  for (let i = 0; i < 59; i++) say({ text: `${i}` });
  view.close();
  // The 61 are the sixty texts and the decision. The decision has no line of its own here, so the
  // marker moves on to the first text.
  app.chats.get('dm')!.unread = 61; // attendance is not news
  await view.open('dm');
  expect($('.unread-sep')!.nextElementSibling).toBe(element(first));
  // Opening at the decision must highlight the meeting that `reunionId` names.
  await view.open('dm', decision.id);
  expect(element(meeting).classList.contains('is-highlight')).toBe(true);
});

test('what was written without a line hours ago, and comes now, is marked as new among what was read', async () => {
  for (let i = 0; i < 100; i++) say({ text: `${i}` });
  await view.open('dm');
  view.close();
  const late = say({ text: 'Je suis au sous-sol', ts: messages[20]!.ts });
  // Moves the late message from the end to just behind message 20, whose time it shares.
  messages.splice(21, 0, messages.pop()!);
  // Counting one back from the end would put the marker above the text "99", which was read long
  // ago.
  app.chats.get('dm')!.unread = 1;
  await view.open('dm');
  expect($('.unread-sep')?.nextElementSibling).toBe(element(late));
});

test('when a status ends, what was answered to it is read in the conversation at once', async () => {
  vi.useFakeTimers();
  const expiresAt = Date.now() + 60_000;
  const status = say({
    kind: 'statut',
    text: 'Au parc',
    statut: { texte: 'Au parc', couleur: 'vert', duree: 3_600_000, expiresAt },
  });
  const answer = say({ text: 'J’arrive', threadId: status.id });
  draw();
  // While the status holds, its answer belongs to the thread and isn't in the list.
  expect([!!element(status), !!element(answer)]).toEqual([true, false]);
  // Five seconds more than the status lasts, which leaves time for the timer and the redraw.
  await vi.advanceTimersByTimeAsync(65_000);
  expect([!!element(status), !!element(answer)]).toEqual([false, true]);
  // Puts the answer back to how it was before the status ended, so that this time the opening has
  // to bring it into the list.
  Object.assign(answer, { threadId: status.id, lostThread: undefined }); // it ended while another conversation was open
  view.close();
  await view.open('dm');
  expect(!!element(answer)).toBe(true);
});

test('whoever is in the thread of a status when it ends goes on there: its words go, the answers stay', async () => {
  vi.useFakeTimers();
  const statut = { texte: 'Au parc', couleur: 'vert', duree: 3_600_000, expiresAt: Date.now() + 60_000 } as const;
  const status = say({ kind: 'statut', text: 'Au parc', statut });
  const answer = say({ text: 'J’arrive', threadId: status.id });
  draw();
  ouvrirFil(ui, 'dm', status.id);
  const shown = () => $$('.fil-msg p').map(({ textContent }) => textContent);
  expect(shown()).toEqual(['Au parc', 'J’arrive']);
  await vi.advanceTimersByTimeAsync(65_000);
  // The thread loses the status's words but keeps the answer, which now also stands in the
  // conversation.
  expect([shown(), !!element(answer)]).toEqual([['J’arrive'], true]);
  // Written into the thread after its status has ended: it must show in both places, like the
  // earlier answer.
  const own = say({ text: 'Moi aussi', threadId: status.id, senderId: ME });
  draw();
  app._announce('message', { chatId: 'dm', message: own });
  await vi.advanceTimersByTimeAsync(5000);
  expect([shown(), !!element(own)]).toEqual([['J’arrive', 'Moi aussi'], true]);
});

test('a text of 25,000 lines has every word, and the height that they will have in view', () => {
  const lines = Array.from({ length: 25_000 }, (_, n) => `${n % 10}`);
  // Returns the height of one line, so that a long text can be compared with a short one.
  const lineHeight = (text: string, count: number) => {
    const msg = say({ text });
    view._renderMessages();
    const shown = $('.bubble__texte', element(msg))!;
    // The whole text must be in the page, including the lines far out of view.
    expect(shown.textContent).toBe(text);
    return shown.getBoundingClientRect().height / count;
  };
  // With 0 digits the two may differ by less than half a pixel a line. Fifty lines serve as the
  // measure for the 25,000.
  expect(lineHeight(lines.join('\n'), 25_000)).toBeCloseTo(lineHeight(lines.slice(0, 50).join('\n'), 50), 0);
});

test('the focus and a press stay on their control while a message changes around it', () => {
  const msg = say({ text: 'Salut', reactions: { '👍': [BEN] } });
  view._renderMessages();
  const chip = $('.reaction', element(msg))!;
  chip.focus();
  // The new reaction comes before the old one, so a redraw that matched chips by position would
  // hand the focus to the wrong one.
  change(msg, { reactions: { '😂': [BEN], '👍': [BEN, ME] } });
  expect([chip.textContent, chip.ariaPressed, document.activeElement]).toEqual(['👍 2', 'true', chip]);
  const react = $('[data-key="emoji"]', element(msg))!;
  react.focus();
  change(msg, { deleted: true, text: '', reactions: {} });
  // An element that is taken out of the page loses the focus, so this also proves that the button
  // itself was kept.
  expect([$$('.msg__tools button', element(msg)).length, document.activeElement]).toEqual([2, react]);
});

test('pressed twice at once, the button for reactions offers them once', () => {
  const msg = say({ text: 'Salut' });
  view._renderMessages();
  const react = $('[data-key="emoji"]', element(msg))!;
  react.click();
  // Comes before anything asynchronous in the first press can finish. One panel means that the
  // second press neither opened another nor closed the first.
  react.click();
  expect($$('.emoji-panel')).toHaveLength(1);
  $('.emoji-panel')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  expect($('.emoji-panel')).toBeNull();
});

test('a thread shows its newest replies, and the earlier ones when asked', async () => {
  const root = say({ text: 'racine' });
  for (let i = 0; i < 100; i++) say({ text: `réponse ${i}`, threadId: root.id });
  const { close } = ouvrirFil(ui, 'dm', root.id);
  const shown = () => $$('.fil-msg p').map(({ textContent }) => textContent);
  // 41 entries are the root and the 40 newest replies, 60 to 99; index 1 is the oldest reply
  // shown.
  expect([shown().length, shown()[1], shown().at(-1)]).toEqual([41, 'réponse 60', 'réponse 99']);
  // Two presses: 80 replies after the first, then all 100, and the button has nothing left to
  // offer.
  for (let pages = 2; pages < 4; pages++) $('.fil [data-key="earlier"]')!.click();
  expect([shown().length, shown()[1], $('.fil [data-key="earlier"]')]).toEqual([101, 'réponse 0', null]);
  for (let i = 0; i < 100; i++) say({ text: 'a '.repeat(25_000), threadId: root.id });
  app._announce('message', { chatId: 'dm', message: app.messagesOf('dm').at(-1)! });
  // Length limits a thread as well as number: with replies of 50,000 characters, 4 entries are
  // drawn where 101 stood.
  await eventually(() => expect(shown().length).toBe(4));
  close();
});

test('of a deleted message no word stays readable, nor of an edited one', async () => {
  vi.spyOn(app, 'setTyping').mockResolvedValue(undefined);
  say({ text: 'avant' });
  view._renderMessages();
  // By the user's phone, whose clock is ahead; a card from there shows in its own place
  const ahead = say({ id: 'm_phone', kind: 'devoir-rendu', senderId: ME, ts: Date.now() + 9e7 });
  view._renderMessages();
  messages.pop();
  const root = say({ text: 'un secret', ts: Date.now() });
  // The cards dated ahead go back behind the new message, so the newest arrival isn't the last
  // entry of the list.
  messages.push(ahead, { ...ahead, id: 'm_card', kind: 'presence', senderId: BEN });
  view._renderMessages();
  view.setReply(root);
  ouvrirFil(ui, 'dm', root.id);
  // The three places that repeat a message's words outside its bubble: the announced arrival, the
  // quote above the text field, and the thread.
  const readable = () => [view.nodes.arrival, view.nodes.replyText!, $('.fil-msg p')!].map(({ textContent }) => textContent);
  expect(readable()).toEqual(['Ben : un secret', 'un secret', 'un secret']);
  const tell = () => {
    view._drawing.restsUntil = 0;
    app._announce('message-update', { chatId: 'dm', message: root });
  };
  Object.assign(root, { text: 'autre chose', editedAt: 1 });
  tell();
  await eventually(() => expect(readable()).toEqual(['Ben : autre chose', 'autre chose', 'autre chose']));
  expect($('.fil-msg time')!.textContent).toContain('modifié');
  Object.assign(root, { text: '', deleted: true });
  tell();
  await eventually(() => expect($('.fil-msg p')!.textContent).toBe('Message supprimé'));
  // Deleting also ends the reply, since there is nothing left to quote.
  expect([view.nodes.arrival.textContent, view.replyTo]).toEqual(['', null]);
  // Searches the whole page, so a copy in a place not named above would be found too.
  expect(document.body.textContent.includes('autre chose')).toBe(false);
});

test('a message that has disappeared is no longer quoted; one that is still there is', () => {
  const [gone, stays] = [say({ text: 'un secret' }), say({ text: 'un plan' })];
  view.setReply(gone!);
  // Taken out of the store first: the event carries only a number, so the view has to look up
  // whether its quoted message is still there.
  messages.splice(messages.indexOf(gone!), 1);
  app._announce('messages-purges', { chatId: 'dm', n: 1 });
  expect([view.replyTo, view.nodes.replyText!.textContent]).toEqual([null, '']);
  view.setReply(stays!);
  app._announce('messages-purges', { chatId: 'dm', n: 1 });
  expect(view.replyTo).toBe(stays);
});

test('a page that was frozen right after a drawing shows what comes afterwards', async () => {
  // Bound before the spy replaces it; otherwise the mock would call itself without end.
  const clock = performance.now.bind(performance);
  view._renderMessages();
  await new Promise(requestAnimationFrame);
  // The page's clock jumps an hour ahead, as after a long freeze. What the last drawing planned
  // must not hold the next one back.
  vi.spyOn(performance, 'now').mockImplementation(() => clock() + 3_600_000);
  await new Promise(resolve => setTimeout(resolve));
  const msg = say({ text: 'Te revoilà' });
  view.renderMessages();
  await eventually(() => expect(element(msg)?.textContent).toContain('Te revoilà'));
});

test('a new kind is one row: its card, its words, the instant at which it changes, and a press that outlives a redraw', async () => {
  await eventually(() => expect(view.renderScheduled).toBe(false)); // by the clock that stops now
  const kind = 'humeur' as Kind;
  const opens = Date.now() + 60_000;
  const pressed = vi.fn();
  const choice = (mood: string) => el('button', { dataset: { key: mood }, text: mood, on: { click: () => pressed(mood) } });
  const isOpen = () => Date.now() >= opens;
  // `KINDS` is shared by the whole page, so the row is deleted at the end of the test.
  Object.assign(KINDS, {
    [kind]: {
      card: (_view, { id }) =>
        card('humeur', 'Humeur', isOpen() ? 'ouvert' : 'fermé', choice('😀'), id === 'm_0000' && choice('😴')),
      quote: () => 'Humeur',
      staysHere: true,
      isKept: true,
      changesAt: () => opens,
    },
  } satisfies { [kind: string]: (typeof KINDS)[Kind] });
  // Names what is faked, so other timing functions, such as `requestAnimationFrame`, stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
  view._drawing.restsUntil = 0;
  const msg = say({ kind });
  view._renderMessages();
  const button = $('.humeur button', element(msg))!;
  expect($('.humeur')!.textContent).toBe('fermé😀😴');
  expect(view._quoteText(msg)).toBe('Humeur');
  // `staysHere` is what takes forwarding out of the menu.
  expect(view._actionsFor(msg).map(({ icon }) => icon)).not.toContain('forward');
  // The capsule-like change comes at 60 seconds; the other 1.5 leave room for the timer and the
  // redraw.
  await vi.advanceTimersByTimeAsync(61_500);
  expect($('.humeur')!.textContent).toBe('ouvert😀😴');
  // The same element as before, found again by its `data-key`, so a press that began before the
  // redraw still lands on it.
  expect($('.humeur button', element(msg))).toBe(button);
  button.click();
  expect(pressed).toHaveBeenCalledWith('😀');
  delete KINDS[kind];
});

test('a shared contact offers the way on from what the two people are to each other', async () => {
  const id = 'kl-CCCC-CCCC';
  const opened = vi.spyOn(ui, 'openChatWithContact').mockResolvedValue(undefined);
  const cancel = vi.spyOn(app, 'cancelContactRequest');
  // The card carries the id in small letters while the store has it in capitals; the button is
  // right only if the two are matched.
  const msg = say({ kind: 'contact', contact: { id: id.toLowerCase(), name: '', bio: '' } });
  $('#toasts')!.replaceChildren();
  const said = () => $$('#toasts > *').map(({ textContent }) => textContent);
  /** Presses the button that is offered, and waits for what comes of it. */
  const press = async (state: Partial<Contact> | null) => {
    if (state) app.contacts.set(id, { id, name: 'Cléo', ...state } as Contact);
    else app.contacts.delete(id);
    view._renderMessages();
    const button = $('.contact-card button', element(msg))!;
    button.click();
    await new Promise(resolve => setTimeout(resolve));
    return button.textContent;
  };
  // An added contact can be written to, even with a request still marked as outgoing.
  expect(await press({ added: true, outgoingRequest: true })).toBe('Écrire');
  expect(opened).toHaveBeenCalledWith(id);
  // The cancelling comes too late here: it leaves an added contact behind, and no toast may claim
  // that the request was cancelled.
  cancel.mockImplementationOnce(async () => void Object.assign(app.contacts.get(id)!, { added: true }));
  expect(await press({ outgoingRequest: true })).toBe('Annuler');
  expect(said()).toEqual([]); // the other one has accepted meanwhile
  cancel.mockImplementationOnce(async () => void app.contacts.delete(id));
  await press({ outgoingRequest: true });
  expect(said()).toEqual(['Demande annulée']);
  // The first request resolves with null and says nothing; the second fails, and its message
  // becomes the toast.
  vi.spyOn(app, 'requestContact').mockResolvedValueOnce(null).mockRejectedValueOnce(new Error('c’est vous'));
  expect(await press(null)).toBe('Ajouter');
  await press(null);
  expect(said()).toEqual(['Demande annulée', 'c’est vous']);
  vi.spyOn(app, 'acceptContact').mockRejectedValueOnce(new Error('hors ligne'));
  expect(await press({ incomingRequest: true })).toBe('Accepter');
  app.contacts.delete(id);
});

test('a text that began as a draft and is called back after it was sent stays in the field', async () => {
  const chat = app.chats.get('dm')!;
  chat.draft = 'J’arrive';
  await view.open('dm');
  vi.spyOn(app, 'sendText').mockImplementation(async (_chat, text) => say({ senderId: ME, text }));
  await view.sendCurrent();
  const { input } = view.nodes;
  // In the empty field, the arrow up calls back the message sent last.
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowUp', cancelable: true }));
  // Redrawing the header also follows the stored draft. The sent draft is gone from there, and the
  // field must not be emptied along with it though its text is the same.
  view.updateEntete(); // as when his message is read
  expect(input.value).toBe('J’arrive');
  // The field is shared with the tests that follow.
  input.value = '';
});

test('who is removed from a group while he writes in one of its threads is told so, and keeps his text', () => {
  const chat = { ...app.chats.get('dm')!, id: 'grp', type: 'group' as const, state: {} as GroupState };
  app.chats.set('grp', chat);
  const sent = vi.spyOn(app, 'sendText').mockResolvedValue(say({}));
  const thread = ouvrirFil(ui, 'grp', say({ chatId: 'grp' }).id);
  const field = $<HTMLTextAreaElement>('textarea', thread.modal)!;
  field.value = 'J’arrive';
  // The user is missing from the members now, while the thread stays open.
  chat.members = [BEN];
  $('.fil .btn--primary', thread.modal)!.click();
  // Nothing is sent, the text stays in the field, and a toast gives the reason.
  expect([sent.mock.calls, field.value, $('#toasts')!.textContent]).toEqual([
    [],
    'J’arrive',
    expect.stringContaining('Vous ne faites plus partie de ce groupe.'),
  ]);
  thread.close();
  app.chats.delete('grp');
});

test('the members of a group are offered after an "@", and the keys are theirs while they are', async () => {
  const people = { 'kl-CCCC-CCCC': 'Nora Vidal', 'kl-DDDD-DDDD': 'Nora', 'kl-EEEE-EEEE': 'Élie' };
  for (const [id, name] of Object.entries(people)) app.contacts.set(id, { id, name } as Contact);
  const members = [ME, ...Object.keys(people)];
  app.chats.set('grp', { ...app.chats.get('dm')!, id: 'grp', type: 'group', members });
  const setTyping = vi.spyOn(app, 'setTyping').mockResolvedValue(undefined);
  const sent = vi.spyOn(view, 'sendCurrent').mockResolvedValue(undefined);
  const { input } = view.nodes;
  // Puts the caret between `text` and `rest`, as when someone types in the middle of a sentence,
  // and returns the suggestions in view.
  const type = (text: string, rest = '') => {
    input.value = text + rest;
    input.setSelectionRange(text.length, text.length);
    input.dispatchEvent(new Event('input'));
    return $$('.mention-panel:not(.hidden) > *').map(({ textContent }) => textContent);
  };
  const press = (key: string) => input.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }));
  expect(type('@no')).toEqual([]); // two people have nobody to choose from
  await view.open('grp');
  expect(type('@')).toEqual(['@Nora Vidal', '@Nora', '@Élie']);
  // Capitals don't matter and a space doesn't end the name, so "nora v" leaves only the one with a
  // surname.
  expect(type('Et @nora v')).toEqual(['@Nora Vidal']);
  // A full stop ends the mention, an "@" inside a word begins none, and no member's name begins
  // with "Ana".
  for (const text of ['@nora.', 'a@nora', '@Ana']) expect(type(text)).toEqual([]);

  type('Bonjour @no', ' suite');
  // From the first of two suggestions the arrow up goes round to the last; the arrow down then
  // comes back to the first.
  press('ArrowUp');
  expect($('.mention-suggestion.is-active')!.textContent).toBe('@Nora');
  press('ArrowDown');
  press('Enter');
  expect([input.value, input.selectionStart]).toEqual(['Bonjour @Nora Vidal suite', 'Bonjour @Nora Vidal '.length]);
  expect([app.chats.get('grp')!.draft, $('.mention-panel:not(.hidden)')]).toEqual([input.value, null]);
  expect(setTyping).toHaveBeenLastCalledWith('grp', true);

  view.setReply(say({ chatId: 'grp' }));
  type('@');
  press('Escape');
  // Escape closes the suggestions alone and leaves the reply. The 0 also shows that the Enter
  // which chose a name sent nothing.
  expect([$('.mention-panel:not(.hidden)'), !!view.replyTo, sent.mock.calls.length]).toEqual([null, true, 0]);
  // With the suggestions hidden, Enter sends again.
  press('Enter');
  expect(sent).toHaveBeenCalledTimes(1);
  for (const id of Object.keys(people)) app.contacts.delete(id);
  app.chats.delete('grp');
});
