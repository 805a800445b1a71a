/*
 * Covers homework from the form that sets it, through the card with its file chooser, to the list
 * of hand-ins. Sending is replaced by spies, and the tests move a hand-in along by changing the
 * state of its message. The card is drawn anew with draw after such a change, while toasts and the
 * busy button are polled.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import type { Message } from '../../core/store/types.ts';
import { $, $$, closeTopModal } from '../kit/dom.ts';
import { ouvrirDevoirModal } from './devoirs.ts';

const { app, ui, say, draw } = conversationScreen();
const attachment = { id: 'att', name: 'copie.txt', size: 9 };
/**
 * 9e7 milliseconds are 25 hours, so the homework is still open unless a test sets another date.
 */
const devoir = { titre: 'Lecture', consigne: 'Chapitre 2', echeance: Date.now() + 9e7 };
const homework = (fields = {}) => say({ kind: 'devoir', text: 'Lecture', devoir: { ...devoir, ...fields } });
const toasts = () => $$('.toast').map(toast => toast.textContent);
const words = () => $('.devoir')!.textContent;
const button = () => $<HTMLButtonElement>('.devoir [data-key="hand-in"]')!;

// The toasts outlive a test, and several expectations compare the whole list of them.
beforeEach(() => {
  $('#toasts')!.replaceChildren();
  vi.spyOn(console, 'warn').mockReturnValue();
});

/** Chooses a file on the card. */
function choose(): void {
  const chooser = $<HTMLInputElement>('.devoir input[type="file"]')!;
  // A file input accepts nothing but a FileList, which has no constructor; a DataTransfer supplies
  // one.
  const files = new DataTransfer();
  files.items.add(new File(['a'], 'copie.txt', { type: 'text/plain' }));
  chooser.files = files.files;
  // Setting files from a script fires no event, so the change has to be sent by hand.
  chooser.dispatchEvent(new Event('change'));
}

test('a hand-in counts and is told once it has left, not before; one that fails never does', async () => {
  const { id } = homework();
  draw();
  let rendu: Message;
  // The hand-in comes back while still "sending", and the test keeps hold of it to decide later
  // how it ends.
  const handIn = vi.spyOn(app, 'envoyerDevoirRendu').mockImplementation(async (_chat, devoirId, file, meta) => {
    const { name } = file as File;
    rendu = say({ kind: 'devoir-rendu', senderId: ME, devoirId, attachment: { ...attachment, ...meta, name } as never });
    rendu.state = 'sending';
    return rendu;
  });
  choose();
  choose(); // a second press does nothing meanwhile
  await eventually(() => expect(button().ariaDisabled).toBe('true'));
  draw();
  // Two choices, one call: the second found the first still under way.
  expect(handIn.mock.calls).toEqual([['dm', id, expect.any(File), { name: 'copie.txt', mime: 'text/plain' }]]);
  // The message exists by now, but the card neither counts it nor tells of it before it has left.
  expect([$('.devoir')!.dataset.etat === 'a-rendre', words().includes('0 rendu(s)'), toasts()]).toEqual([true, true, []]);
  rendu!.state = 'sent';
  await eventually(() => expect(toasts()).toEqual(['Rendu envoyé']));
  draw();
  expect([words().includes('1 rendu(s)'), $('.devoir')!.dataset.etat, button().ariaDisabled]).toEqual([true, 'rendu', null]);

  choose();
  await eventually(() => expect(handIn).toHaveBeenCalledTimes(2));
  // The second hand-in fails after its message was made. The first one still counts, so the card
  // stays at 1.
  rendu!.state = 'failed';
  await eventually(() => expect(toasts()).toEqual(['Rendu envoyé', 'Envoi du rendu impossible.']));
  // This time sending itself throws, so there is no message to follow. The toast must come all the
  // same and the button be free again.
  handIn.mockRejectedValue(new Error('disque plein'));
  draw();
  expect(words()).toContain('1 rendu(s)');
  choose();
  await eventually(() => expect(toasts()).toHaveLength(3));
  expect(button().ariaDisabled).toBe(null);
});

test('the list names who has handed in, and says of a file that is not here that it is missing', async () => {
  const { id: devoirId } = homework();
  // The message has arrived but its file has not, so it is listed and the download ends in a
  // toast.
  say({ kind: 'devoir-rendu', devoirId, attachment: { ...attachment, inline: false, pending: true } as never });
  draw();
  $('.devoir [data-key="list"]')!.click();
  expect($('.rendu')!.textContent).toMatch(/^Rendu de Ben/);
  $('.rendu .icon-btn')!.click();
  await eventually(() => expect(toasts()).toEqual(['Fichier indisponible']));
});

test('until the last file of a member is here, the one before stands beside it in the list', async () => {
  const { id: devoirId } = homework();
  const handIn = (name: string, pending: boolean, senderId = BEN) =>
    say({
      kind: 'devoir-rendu',
      senderId,
      devoirId,
      attachment: { ...attachment, id: name, name, inline: !pending, pending } as never,
    });
  // Two files of Ben that are here, one of another member, then a last one of Ben that is still on
  // its way.
  handIn('brouillon.txt', false);
  handIn('texte.txt', false);
  handIn('cleo.txt', false, 'kl-CCCC-CCCC');
  const film = handIn('film.mp4', true);
  draw();
  // Opens the list anew for each reading, as it is made from the messages at that moment.
  const listed = () => {
    $('.devoir [data-key="list"]')!.click();
    const names = $$('.rendu bdi').map(({ textContent }) => textContent);
    closeTopModal();
    return names;
  };
  // "film.mp4" is Ben's latest and "texte.txt" his latest that is here; "brouillon.txt" is
  // neither.
  expect(listed()).toEqual(['texte.txt', 'cleo.txt', 'film.mp4']);
  // With the film here, both answers for Ben are the same message, and "texte.txt" drops out.
  film.attachment!.pending = false;
  expect(listed()).toEqual(['cleo.txt', 'film.mp4']);
});

test('a homework that was refused has no buttons; one that is past says so instead of its date', () => {
  say({ kind: 'devoir', text: 'Lecture', devoir: null });
  draw();
  expect([words(), $('.devoir button')]).toEqual(['Devoir invalide.', null]);
  // One millisecond in the past is enough. The refused homework is still on the page, hence the
  // last card below.
  homework({ echeance: Date.now() - 1 });
  draw();
  expect($$('.devoir').at(-1)!.textContent).toContain('Date dépassée');
});

test('a homework is due tomorrow at six unless told otherwise, and a day that does not exist is refused', async () => {
  const send = vi.spyOn(app, 'envoyerDevoir').mockResolvedValue({} as Message);
  const publish = () => $('.modal .btn--primary')!.click();
  ouvrirDevoirModal(ui, 'dm');
  const [title, date] = $$<HTMLInputElement>('.modal :is([type="text"], [type="date"])') as [HTMLInputElement, HTMLInputElement];
  title.value = 'Lecture';
  const tomorrow = date.value;
  // A date input turns a day that does not exist into an empty value, so the form has no date to
  // read.
  date.value = '2026-02-31';
  publish();
  expect(toasts()).toEqual(['Devoir invalide.']);
  date.value = tomorrow;
  publish();
  await eventually(() => expect($('.modal')).toBe(null));
  const now = new Date();
  // A day past the end of the month rolls over: 31 January plus one gives 1 February, at 18:00
  // local time.
  const echeance = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1, 18).getTime();
  // A single call also shows that the refused attempt sent nothing.
  expect(send.mock.calls).toEqual([['dm', { titre: 'Lecture', consigne: '', echeance }]]);
});
