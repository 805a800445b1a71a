/*
 * Runs the poll card and the date card against a real conversation screen: messages go in through
 * `say`, `draw` puts them on the page, and the assertions read the DOM back. Nothing a message
 * says is expected on the card before a drawing, so the order of `say`, `draw` and the press is
 * often the very thing tested. Where a test must know what a press sends, it spies on the app
 * method that the card calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { Message } from '../../core/store/types.ts';
import { $, $$ } from '../kit/dom.ts';

const screen = conversationScreen();
const { app, messages, say, draw } = screen;

/**
 * The id `__proto__` is there on purpose: looked up in a plain object it finds the prototype
 * instead of a count.
 */
const sondage = (fields = {}) => ({
  question: 'Qui ?',
  options: ['o1', 'o2', '__proto__'].map(id => ({ id, texte: id })),
  ...{ multiple: false, closesAt: null, anonyme: false, ...fields },
});
/**
 * BEN is the author unless told otherwise, so the user sees a poll without the button that closes
 * it.
 */
const poll = (fields = {}, author = BEN) => say({ kind: 'sondage', text: 'Qui ?', senderId: author, sondage: sondage(fields) });
const vote = (senderId: string, { id }: Message, ...choix: string[]) =>
  say({ kind: 'vote', senderId, sondageId: id, vote: { sondageId: id, choix } });
const option = (n: number) => $$<HTMLButtonElement>('.sondage__option')[n]!;
/**
 * One string for each option, such as `1 · 20% *`, where the star stands for `aria-pressed`.
 */
const shown = () =>
  $$('.sondage__option').map(
    one => `${one.querySelector('.card-choice__count')!.textContent}${one.ariaPressed === 'true' ? ' *' : ''}`,
  );
const toasts = () => $$('.toast').map(toast => toast.textContent);

beforeEach(() => {
  // Several tests compare the whole list of toasts, so one left from an earlier test would fail
  // them.
  $('#toasts')!.replaceChildren();
  vi.spyOn(console, 'warn').mockReturnValue();
});

test('the card counts what the messages say, and a press answers with what is chosen then', async () => {
  const cast = vi.spyOn(app, 'voterSondage').mockResolvedValue({} as Message);
  const asked = poll({ multiple: true });
  vote(ME, asked, 'o1');
  for (const voter of ['kl-1', 'kl-2', 'kl-3']) vote(voter, asked, 'o2');
  vote('kl-4', asked, 'o2', '__proto__');
  draw();
  // Five people voted, ME and kl-1 to kl-4. The shares are of voters, not of marks: 1, 4 and 1 of
  // 5 make 20, 80 and 20%, which is more than 100 together.
  expect(shown()).toEqual(['1 · 20% *', '4 · 80%', '1 · 20%']);
  option(0).click(); // the last choice cannot be taken back
  // No `draw` follows, so the card still shows o1 alone. The next press must start from this newer
  // ballot, or o2 would be missing from what is sent.
  vote(ME, asked, 'o1', 'o2');
  option(2).click();
  await eventually(() => expect(cast.mock.calls).toEqual([['dm', asked.id, ['o1', 'o2', '__proto__']]]));
});

test('a press during which somebody else votes still counts, and the focus stays', () => {
  const cast = vi.spyOn(app, 'voterSondage').mockResolvedValue({} as Message);
  const asked = poll();
  draw();
  const pressed = option(1);
  pressed.focus();
  vote('kl-1', asked, 'o1');
  draw();
  // It has to be the same element after the redraw, not an equal one; a replaced button would lose
  // the focus and the press begun on it.
  expect([option(1), document.activeElement, shown()[0]]).toEqual([pressed, pressed, '1 · 100%']);
  pressed.click();
  expect(cast).toHaveBeenCalledWith('dm', asked.id, ['o2']);
});

test('what arrives during a press moves nothing away from under the finger', async () => {
  const asked = poll();
  draw();
  const { view } = screen;
  const touch = (type: string) =>
    option(0).dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, pointerId: 1 }));
  touch('pointerdown');
  vote('kl-1', asked, 'o1');
  // Set only after the press has begun, so it sees just the drawings asked for while the pointer
  // is down.
  const drawn = vi.spyOn(view, '_renderMessages');
  view._drawing.restsUntil = 0;
  view.renderMessages();
  // Gives a drawing queued as a microtask the chance to run, which would make the next assertion
  // fail.
  await Promise.resolve();
  expect(drawn).not.toHaveBeenCalled();
  touch('pointerup');
  // No `draw` here: letting go must bring the postponed drawing by itself.
  await eventually(() => expect(shown()[0]).toBe('1 · 100%'));
});

test('only the author sees the way to close, a closed poll takes no presses, and a foreign closing closes nothing', () => {
  const asked = poll({}, ME);
  say({ kind: 'sondage-clos', senderId: BEN, sondageId: asked.id });
  draw();
  expect($('.card-foot button')!.textContent).toBe('Clôturer');
  say({ kind: 'sondage-clos', senderId: ME, sondageId: asked.id });
  draw();
  expect([$('.card-foot button'), option(0).disabled, $('.card-foot .chip')!.textContent]).toEqual([
    null,
    true,
    'Sondage clôturé',
  ]);
});

test('an anonymous poll shows its author’s totals and the own choice, and says why a vote is refused', async () => {
  // A `closesAt` of 5 is long past, yet the options stay enabled because the author's totals say
  // `clos: false`. The refusal thus comes from the press.
  const asked = poll({ anonyme: true, closesAt: 5 });
  const totals = (senderId: string, o1: number) =>
    say({
      kind: 'sondage-agregat',
      senderId,
      sondageId: asked.id,
      agregat: { comptes: { o1 }, total: 4, clos: false, anonyme: true },
    });
  // Only the author's totals count: 3 of 4 gives 75%, where those of ME would give 100%.
  totals(BEN, 3);
  totals(ME, 4);
  // The own choice is kept on the chat, not in a message. It puts the star on o2 but leaves its
  // count at 0.
  app.chats.get('dm')!.votesPrives = { [asked.id]: ['o2'] };
  draw();
  expect([shown(), option(0).disabled]).toEqual([['3 · 75%', '0 · 0% *', '0 · 0%'], false]);
  option(0).click();
  await eventually(() => expect(toasts()).toEqual(['Ce sondage est clôturé']));
});

test('what cannot be read as a poll shows its text', () => {
  say({ kind: 'sondage', text: 'Qui ?', sondage: null });
  say({ kind: 'disponibilite', text: 'Quand ?', disponibilite: null });
  draw();
  expect($$('.bubble').map(({ textContent }) => textContent)).toEqual([
    expect.stringMatching(/^Qui\s\?$/),
    expect.stringMatching(/^Quand\s\?Sondage indisponible$/),
  ]);
});

test('ticked dates outlive every redraw until they are saved, once', async () => {
  const disponibilite = {
    titre: 'Réunion',
    creneaux: [1, 2].map(n => ({ id: `c${n}`, quand: Date.now() + n * 1e6, libelle: `${n}` })),
  };
  const asked = say({ kind: 'disponibilite', text: 'Réunion', disponibilite });
  draw();
  const slot = (n: number) => $$<HTMLButtonElement>('.dispo__creneau')[n]!;
  const answer = { kind: 'disponibilite-reponse' as const, disponibiliteId: asked.id, creneaux: ['c2'] };
  // Only the first save fails; the second gets its own implementation further down.
  const save = vi.spyOn(app, 'repondreDisponibilite').mockRejectedValueOnce(new Error('plein'));
  slot(1).click();
  say({ text: 'bonjour' });
  draw();
  expect(slot(1).ariaPressed).toBe('true');
  const press = () => $<HTMLButtonElement>('.dispo .btn--primary')!.click();
  press();
  await eventually(() => expect(toasts()).toEqual(['Sondage non envoyé']));
  draw();
  // After a failure the tick stays and the slot can still be pressed, so the user can try again.
  expect([slot(1).ariaPressed, slot(1).disabled]).toEqual(['true', false]);
  save.mockImplementationOnce(async () => say({ ...answer, senderId: ME }));
  press();
  // The second press falls while the first is being saved and must send nothing: the two calls
  // counted below are the failed save and the good one.
  press();
  await eventually(() => expect(toasts()).toContain('Disponibilités enregistrées'));
  draw();
  expect(save.mock.calls).toEqual([
    ['dm', asked.id, ['c2']],
    ['dm', asked.id, ['c2']],
  ]);
  expect([slot(1).disabled, $('.dispo .btn--primary'), $('.dispo__creneau.is-best')]).toEqual([true, null, slot(1)]);
  // The question, `bonjour` and one answer.
  expect(messages.length).toBe(3);
});
