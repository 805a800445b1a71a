/** Quick replies: the window that keeps them, and the one that offers them to the composer. */
import {
  ajouterModele,
  appliquerVariables,
  lireModeles,
  MODELE_TEXTE_MAX,
  MODELE_TITRE_MAX,
  MODELES_MAX,
  type Modele,
  supprimerModele,
} from '../../core/extras/modeles.ts';
import { t } from '../../i18n/index.ts';
import { el, field, icon, type ModalHandle, openModal, redraw, removeButton, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/**
 * Both windows use this when nothing is kept. The management window passes no `way`, since its own
 * button for a new reply already stands above the list; the chooser passes one, as it has no other
 * road to a form.
 */
const empty = (way?: HTMLElement) =>
  el('div', { className: 'kept__empty' }, icon('chat'), el('p', { text: t('modeles.empty') }), way);
const words = ({ titre, texte }: Modele) => [
  el('strong', { dir: 'auto', text: titre }),
  el('span', { className: 'kept__text', dir: 'auto', text: texte }),
];

const newButton = (click: () => void) =>
  el('button', { type: 'button', className: 'btn btn--small', text: t('modeles.new'), on: { click } });

/** The quick replies of this device, to be added and deleted; `isWriting` begins with a new one. */
export function ouvrirGestionModeles(_ui: Ui, isWriting = false): ModalHandle {
  // Empty until `reading` is done. `draw` and `keep` take the count from here, so each change of
  // the array has to be followed by a `draw`.
  let modeles: Modele[] = [];
  const list = el('div', { className: 'kept__list' });
  const title = el('input', { type: 'text', maxLength: MODELE_TITRE_MAX, placeholder: t('modeles.titre'), dir: 'auto' });
  const text = el('textarea', {
    rows: 4,
    maxLength: MODELE_TEXTE_MAX,
    placeholder: t('modeles.textePlaceholder'),
    dir: 'auto',
  });
  const save = el('button', { type: 'button', className: 'btn btn--primary', text: t('modal.save'), on: { click: keep } });
  const form = el(
    'div',
    { className: 'kept__form', hidden: true },
    field(t('modeles.titre'), title),
    field(t('modeles.texte'), text),
    save,
  );
  // The argument is whether to fold, so the present state is passed inverted: with the form
  // hidden, `!form.hidden` is false and the form unfolds.
  const create = newButton(() => fold(!form.hidden));
  create.ariaExpanded = 'false';

  const handle = openModal({
    title: t('modeles.title'),
    body: el(
      'div',
      { className: 'kept' },
      el('p', { className: 'soft', text: t('modeles.localOnly') }),
      el('p', { className: 'soft', text: t('modeles.variables') }),
      create,
      form,
      list,
    ),
  });
  // The promise is kept because `keep` has to wait for it: a reply added before the reading ends
  // would be lost when `modeles = read` replaces the array.
  const reading = lireModeles().then(read => {
    modeles = read;
    draw();
  });
  // Comes after `openModal` because `focus()` has no effect on a field that is not yet in the
  // page.
  if (isWriting) fold(false);
  return handle;

  function fold(isFolded: boolean): void {
    form.hidden = isFolded;
    create.ariaExpanded = String(!isFolded);
    if (!isFolded) title.focus();
  }

  function draw(): void {
    const isFull = modeles.length >= MODELES_MAX;
    // A deletion also ends in `draw`, so going from MODELES_MAX to one less enables both buttons
    // again.
    create.disabled = save.disabled = isFull;
    if (isFull) fold(true);
    redraw(list, modeles.length ? modeles.map(ligneModele) : empty());
  }

  function ligneModele(modele: Modele): HTMLElement {
    const remove = async () => {
      if (!(await supprimerModele(modele.id))) {
        toast(t('modeles.erreur'), 'error');
        return;
      }
      toast(t('modeles.deleted'));
      // Filters the array as it is after the wait, not as it was when the row was drawn, so a
      // reply added in the meantime stays.
      modeles = modeles.filter(({ id }) => id !== modele.id);
      draw();
    };
    return el(
      'div',
      { className: 'kept__row', dataset: { key: modele.id } },
      el('div', { className: 'kept__open' }, words(modele)),
      removeButton(t('modeles.delete'), 'trash', remove),
    );
  }

  async function keep(): Promise<void> {
    if (save.ariaBusy) return;
    await reading;
    const typed = { titre: title.value.trim(), texte: text.value.trim() };
    // The texts are trimmed by now, so one made of spaces alone counts as missing. The limit is
    // tested on the array itself, whatever state the buttons are in.
    if (!typed.titre || !typed.texte || modeles.length >= MODELES_MAX) {
      toast(t('modeles.invalid'), 'error');
      // With the title missing the focus goes there; with a title such as "Merci" and no text it
      // goes to the text.
      (typed.titre ? text : title).focus();
      return;
    }
    save.ariaBusy = 'true';
    const modele = await ajouterModele(typed);
    save.ariaBusy = null;
    // Leaves before the fields are emptied, so what was typed is still there for another try.
    if (!modele) {
      toast(t('modeles.erreur'), 'error');
      return;
    }
    modeles = [...modeles, modele];
    title.value = text.value = '';
    fold(true);
    toast(t('modeles.saved'), 'success');
    draw();
    create.focus();
  }
}

/** Lets the person choose one. Resolves with the text to insert, filled in for the open conversation, or null. */
export async function ouvrirChoixModele(ui: Ui): Promise<string | null> {
  // Read before the wait: the name is that of the conversation open at the call, even if another
  // one opens while the replies are read.
  const nom = ui.app.chats.get(ui.chat?.chatId ?? '')?.name;
  const modeles = await lireModeles();
  return new Promise(resolve => {
    const choice = (modele: Modele) => {
      const choose = () => {
        // Must come before `close`: closing resolves with null through `onClose`, and a promise
        // keeps the first value it gets.
        resolve(appliquerVariables(modele.texte, { nom }));
        close();
      };
      return el('button', { type: 'button', className: 'kept__row kept__open', on: { click: choose } }, words(modele));
    };
    const write = () => {
      close();
      ouvrirGestionModeles(ui, true);
    };
    const { close } = openModal({
      title: t('modeles.title'),
      body: el(
        'div',
        { className: 'kept' },
        modeles.length ? el('div', { className: 'kept__list' }, modeles.map(choice)) : empty(newButton(write)),
      ),
      actions: [{ label: t('modal.cancel'), className: 'btn--ghost' }],
      onClose: () => resolve(null),
    });
    // With nothing to choose the caller gets its null at once, while the window stays open to
    // offer the way to a first reply. A reply written there is stored but not inserted.
    if (!modeles.length) resolve(null);
  });
}
