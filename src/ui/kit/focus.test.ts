/*
 * Follows focus and visibility while a call covers the page and dialogs open behind and in front
 * of it. The style sheet is loaded because visibility is asked of the browser.
 */
import { expect, test } from 'vitest';
import { closeTopModal, coverPage, el, isDialogOpen, type ModalHandle, openModal } from './dom.ts';
import '../../styles/app.css';

test('a dialog that comes while a call covers the page waits behind it, and has the focus afterwards', () => {
  const opener = el('button');
  const call = el('div', null, el('button', { text: 'Accepter' }));
  document.body.append(opener, call);
  // `coverPage` notes the focused element when called, so this must come first.
  opener.focus();
  const release = coverPage(call);
  call.querySelector('button')!.focus();
  const late = openModal({ title: 'Nouveau groupe' });
  const isSeen = ({ modal }: ModalHandle) => modal.checkVisibility({ visibilityProperty: true });
  expect([isSeen(late), isDialogOpen(), document.activeElement?.textContent]).toEqual([false, false, 'Accepter']);
  const own = openModal({ title: 'Options de l’appel', inFront: true });
  // Closing this one must hand the call's way back to `late` again.
  openModal({ title: 'Encore un' }).close();
  expect([isSeen(own), isSeen(late)]).toEqual([true, false]);
  closeTopModal();
  expect([isSeen(own), isDialogOpen()]).toEqual([false, false]);
  release();
  expect([isSeen(late), document.activeElement]).toEqual([true, late.modal]);
  late.close();
  expect(document.activeElement).toBe(opener);
});
