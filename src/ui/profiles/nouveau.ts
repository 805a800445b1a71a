// The dialogs that begin something: a conversation, a contact, a group.
import { GROUP_NAME_MAX } from '../../core/groups/groupe.ts';
import { canonicalUserId } from '../../core/store/people/contacts.ts';
import { formaterPoignee, poigneeValide } from '../../core/store/poignee.ts';
import type { Contact } from '../../core/store/types.ts';
import { hasAmbiguousIdChars, normalizeKelvoId, type UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { openScanModal } from '../account/scan.ts';
import { avatar, copyAndTell, type ElProps, el, field, fieldGroup, focusSoon, icon, openModal, toast } from '../kit/dom.ts';
import { isThere } from '../shell/presence.ts';
import type { Ui } from '../shell/ui.ts';
import { inviteLink, openInviteModal, ownIdBox } from './invitations.ts';

/**
 * Handed to `focusSoon` by the two dialogs here that begin with a text field; the list of contacts
 * leaves the focus to `openModal`.
 */
const FOCUS_DELAY = 40;

/**
 * The list can also hold people who are not `added`, such as those with a pending request, which
 * `refusal` tells apart. It is read once per dialog, so an open dialog doesn't follow later
 * changes.
 */
const acceptedContacts = (ui: Ui) => ui.app.contactsList().filter(contact => contact.added);

/** A handler of `keydown` in a field: Enter does what the dialog is for. */
const onEnter = (run: () => unknown) => (event: KeyboardEvent) => {
  // While an input method is composing, Enter confirms the characters and must not send the
  // half-written text.
  if (event.key !== 'Enter' || event.isComposing) return;
  event.preventDefault();
  void run();
};

/**
 * Built on each call, so that the label is translated when a dialog opens and not once at loading.
 */
const cancelAction = () => ({ label: t('modal.cancel'), className: 'btn--ghost' });

/** Lets the user choose whom to write to; without a contact yet, how to find one. */
export function openNewConversationModal(ui: Ui): void {
  const contacts = acceptedContacts(ui);
  // Used both when there is no contact at all and by the second action below. The empty prefill is
  // needed to reach the title in third place.
  const addContact = () => openNewChatModal(ui, '', { title: t('compose.addContact') });
  if (!contacts.length) {
    addContact();
    return;
  }

  // A contact without a bio gets the presence instead. It is looked up when the row is drawn and
  // doesn't change while the dialog is open.
  const secondLine = ({ id, bio }: Contact) => bio || t(isThere(ui.app, id) ? 'chat.online' : 'chat.offline');
  const row = (contact: Contact) =>
    el(
      'button',
      {
        type: 'button',
        className: 'sheet-item contact-choice',
        on: {
          // `close` comes from the `openModal` call further down. That works because a click can
          // only come once the rows are in the dialog and the constant is set.
          click: () => {
            close();
            return ui.openChatWithContact(contact.id);
          },
        },
      },
      avatar(contact),
      contactText(contact.name || contact.id, secondLine(contact)),
      icon('chevron-right'),
    );
  const { close } = openModal({
    title: t('compose.new'),
    body: el(
      'div',
      {},
      el('p', { className: 'soft', text: t('compose.pickContact') }),
      el('div', { className: 'contact-choices' }, contacts.map(row)),
    ),
    actions: [
      cancelAction(),
      {
        label: t('compose.addContact'),
        // This `close` is the argument given to the action and hides the outer one. The list goes
        // away first, so that the form doesn't open on top of it.
        onClick: close => {
          close();
          addContact();
        },
      },
    ],
  });
}

/**
 * Each line has its own `dir`, so a name written from right to left doesn't turn the line below
 * it.
 */
const contactText = (name: string, line: string) =>
  el(
    'span',
    { className: 'contact-choice__text' },
    el('span', { dir: 'auto', text: name }),
    el('small', { dir: 'auto', text: line }),
  );

type Look = 'neutral' | 'success' | 'warning';

/** What the text in the id field is, while it is being typed. */
function idHint(text: string): [string, Look] {
  // The cases go from sure to unsure: empty, full id, handle, wrong letters, unfinished. The first
  // that fits wins.
  if (!text.trim()) return [t('compose.idFormat'), 'neutral'];
  const id = normalizeKelvoId(text);
  if (id) return [`Format reconnu : ${id}`, 'success'];
  // Stands before the test for ambiguous letters, so that a valid handle gets no warning about an
  // alphabet that concerns ids only.
  if (poigneeValide(text)) return [`Poignée reconnue : ${formaterPoignee(text)}`, 'success'];
  if (hasAmbiguousIdChars(text)) return ["Attention : l'alphabet Kelvo n'utilise ni 0, ni O, ni 1, ni I, ni L.", 'warning'];
  return ['Identifiant incomplet — 8 caractères attendus après « KL ».', 'neutral'];
}

/**
 * The answer after sending; `idHint` covers the same two cases more gently while the user types.
 */
const invalidId = (text: string) =>
  hasAmbiguousIdChars(text)
    ? "Cet identifiant contient un caractère qui n'existe pas dans l'alphabet Kelvo (0, O, 1, I, L). Vérifiez la saisie, ou copiez l'identifiant depuis l'autre navigateur."
    : 'Identifiant invalide — format attendu : KL-XXXX-XXXX (8 caractères après « KL »).';

/** Why no request can go to this account; null when one can. */
function refusal(ui: Ui, id: UserId): string | null {
  // Expects an id that went through `chosenId` and is canonical, since it is compared with the own
  // id and used as a key of `contacts`. Someone unknown passes all tests and gives null.
  if (id === ui.app.me?.id) return 'C’est votre propre identifiant : utilisez celui de l’autre navigateur.';
  const known = ui.app.contacts.get(id);
  if (known?.added) return t('compose.alreadyContact');
  if (known?.incomingRequest) return t('compose.incomingPending');
  if (known?.outgoingRequest) return t('compose.requestPending');
  return null;
}

function requestFailure(ui: Ui, id: UserId, error: { status?: number; message?: string }): string {
  // Only 404 means that the account doesn't exist; any other failure shows its own message.
  if (error.status !== 404) return `Échec : ${error.message}`;
  // All keys of the map, so people with a pending request are named too, not only accepted
  // contacts.
  const known = [...ui.app.contacts.keys()];
  return (
    `Aucun compte Kelvo « ${id} » sur ce serveur (${location.host}). ` +
    'Vérifiez que les deux navigateurs sont bien ouverts sur cette même adresse — un identifiant créé sur un autre serveur n’existe pas ici.' +
    (known.length ? ` Vos contacts connus : ${known.join(', ')}.` : '')
  );
}

function otherWays(ui: Ui): HTMLElement {
  // `label` and `hint` are translation keys, not finished texts. The add dialog isn't closed by
  // these rows, which is why `opened` exists.
  const row = (iconName: string, label: string, hint: string, run: () => unknown) =>
    el(
      'button',
      { type: 'button', className: 'sheet-item contact-choice', on: { click: run } },
      el('span', { className: 'sheet-item__icon is-green' }, icon(iconName)),
      contactText(t(label), t(hint)),
      icon('chevron-right'),
    );
  return el(
    'div',
    {},
    el('h3', { className: 'field__label', text: t('compose.inviteOther') }),
    el(
      'div',
      { className: 'contact-choices' },
      row('camera', 'scan.open', 'compose.scanHint', () => openScanModal(ui)),
      row('qr', 'compose.myQr', 'compose.myQrHint', () => openInviteModal(ui)),
      row('copy', 'compose.copyInvite', 'compose.copyInviteHint', () =>
        copyAndTell(inviteLink(ui.app.me!.id), 'Lien d’invitation copié — envoyez-le à votre contact'),
      ),
    ),
  );
}

/** The dialog of `openNewChatModal` that is open. Scanning a code above it opens the next, which takes over the message written here. */
let opened: { close: () => void; message: HTMLInputElement } | null = null;

/** Asks someone, by account id or public handle, to become a contact. */
export function openNewChatModal(ui: Ui, prefill = '', { title = t('compose.newChat') }: { title?: string } = {}): void {
  // True from the press until the answer. The button and Enter in both fields end in `send`, so
  // one flag stops a second request from any of them.
  let running = false;

  // The arrow around `send` is needed: the constant is set further down, and naming it directly
  // here would throw.
  const sendOnEnter = { keydown: onEnter(() => send()) };
  const hint = el('span', { className: 'contact-hint' });
  const status = el('span', { className: 'contact-status', role: 'status' });
  const underField = el('p', { className: 'contact-answer', id: 'add-contact-hint' }, hint, status);
  const idField = el('input', {
    value: prefill,
    placeholder: t('compose.kelvoIdHint'),
    autocapitalize: 'characters',
    autocomplete: 'off',
    'aria-describedby': underField.id,
    on: {
      ...sendOnEnter,
      // Typing takes away an old answer and brings the hint back, but leaves the progress line
      // alone while a request runs.
      input: () => {
        if (!running) say('');
      },
    },
  });
  idField.spellcheck = false;
  // Takes the text from the dialog that is still open. This has to happen before `opened?.close()`
  // below, whose `onClose` forgets that dialog.
  const message = el('input', {
    dir: 'auto',
    placeholder: t('compose.message'),
    value: opened?.message.value ?? '',
    on: sendOnEnter,
  });

  /** Says what came of the request, in the place of the hint: what is well written may still be unknown. */
  const say = (text: string, refused = true) => {
    const [advice, look] = idHint(idField.value);
    hint.textContent = advice;
    hint.dataset.look = look;
    status.textContent = '';
    // Drops the height fixed for an earlier answer, so that the measurement below starts from the
    // natural one.
    modal.style.height = '';
    if (!text) return;
    // However long the answer, the dialog keeps its height and the field its place
    modal.style.height = `${modal.offsetHeight - body.clientHeight + body.scrollHeight}px`;
    // The texts are exchanged only after the height was measured with the hint in place. A dialog
    // of 500 px whose body shows 300 of 340 px is set to 500 − 300 + 340 = 540 px, whatever the
    // length of the answer.
    hint.textContent = '';
    status.textContent = text;
    status.classList.toggle('is-danger', refused);
    // With the height fixed, a long answer may lie below the visible part of the body.
    underField.scrollIntoView({ block: 'nearest' });
  };

  const send = async () => {
    if (running) return;
    running = true;
    try {
      const id = await chosenId(idField.value.trim());
      // Resolving a handle takes time. If the dialog was closed meanwhile, `status` is out of the
      // document and no request goes out.
      if (id && status.isConnected) await request(id);
    } finally {
      // Also reached after a refusal or an error, so the user can correct the field and send
      // again.
      running = false;
    }
  };

  /** The account meant by the text; null once the user has been told why there is none. */
  const chosenId = async (text: string): Promise<UserId | null> => {
    let id: UserId | null | undefined = normalizeKelvoId(text);
    // The server is asked only for a text that isn't an id but has the form of a handle.
    if (!id && poigneeValide(text)) {
      try {
        // An empty result leaves `id` undefined and ends in the answer for an invalid id below.
        id = (await ui.app.resoudrePoignee(text))?.id;
      } catch (error) {
        say(t((error as { status?: number }).status === 404 ? 'handle.inconnu' : 'handle.introuvable'));
        return null;
      }
    }
    if (!id) {
      say(invalidId(text));
      return null;
    }
    return canonicalUserId(id);
  };

  const request = async (id: UserId) => {
    // What the local contacts can already tell is answered without calling the server.
    const refused = refusal(ui, id);
    if (refused) return say(refused);
    say(`Recherche de ${id}…`, false);
    try {
      const contact = await ui.app.requestContact(id, message.value.trim());
      // Refused for the quota, which the store has said already
      if (!contact) return say('');
    } catch (error) {
      // The dialog stays open with both fields as they were, for another try.
      return say(requestFailure(ui, id, error as Error));
    }
    toast(t('toast.requestSent'), 'success');
    close();
    ui.renderAll();
  };

  // Closes the dialog below only now that its message has been copied.
  opened?.close();
  // `say` and `request` use these three, so neither may run before this point. The add action has
  // `keepOpen` because the answer appears in this dialog; `request` closes it on success.
  const { close, modal, body } = openModal({
    title,
    body: el(
      'div',
      { className: 'dialog-form' },
      el('p', { className: 'soft', text: t('compose.addLead') }),
      field(t('compose.kelvoId'), idField, underField),
      field(t('compose.message'), message),
      ownIdBox(ui.app.me!.id),
      otherWays(ui),
    ),
    actions: [cancelAction(), { label: t('compose.add'), className: 'btn--primary', keepOpen: true, onClick: send }],
    // Compares the field first: a dialog that closes after a newer one has registered must not
    // wipe that one's entry.
    onClose: () => {
      if (opened?.message === message) opened = null;
    },
  });
  opened = { close, message };
  // Shows the hint for the prefilled text before anything is typed.
  say('');
  focusSoon(idField, FOCUS_DELAY);
}

/** Contacts to tick. `selection` holds the ids in the order in which they were ticked. */
export function contactChoices(contacts: Contact[]): { list: HTMLElement; selection: Set<UserId> } {
  // Unticking and ticking again moves a contact to the end: A, B, then A off and on gives B, A.
  // The caller gets this same set and finds the current ticks in it at any time.
  const selection = new Set<UserId>();
  const row = (contact: Contact) => {
    const onChange: ElProps['on'] = {
      change: ({ target }: { target: HTMLInputElement }) => {
        if (target.checked) selection.add(contact.id);
        else selection.delete(contact.id);
      },
    };
    return el(
      'label',
      { className: 'choice contact-choice' },
      el('input', { type: 'checkbox', on: onChange }),
      avatar(contact),
      contactText(contact.name || contact.id, contact.id),
    );
  };
  return { list: el('div', { className: 'contact-choices' }, contacts.map(row)), selection };
}

/** Creates a group of accepted contacts and opens it. */
export function openNewGroupModal(ui: Ui): void {
  // Shared by the button and Enter, which each pass a way to close. Name and ticks are read at the
  // press, not earlier.
  const create = async (close: () => void) => {
    const chat = ui.app.createGroupChat({ name: name.value.trim() || 'Nouveau groupe', memberIds: [...selection] });
    // Closed before the conversation loads, or a second press would create a second group
    close();
    await ui.openChat(chat.id);
    ui.renderAll();
  };
  const name: HTMLInputElement = el('input', {
    dir: 'auto',
    placeholder: t('compose.groupName'),
    maxLength: GROUP_NAME_MAX,
    on: { keydown: onEnter(() => create(dialog.close)) },
  });
  // Without contacts the empty list isn't shown and a sentence takes its place.
  const contacts = acceptedContacts(ui);
  const { list, selection } = contactChoices(contacts);

  const dialog = openModal({
    title: t('compose.newGroup'),
    body: el(
      'div',
      { className: 'dialog-form' },
      field(t('compose.groupName'), name),
      fieldGroup(
        t('compose.chooseMembers'),
        contacts.length ? list : el('p', { className: 'soft', text: 'Ajoutez d’abord des contacts.' }),
      ),
    ),
    actions: [
      cancelAction(),
      {
        label: t('compose.create'),
        className: 'btn--primary',
        onClick: create,
      },
    ],
  });
  focusSoon(name, FOCUS_DELAY);
}

/**
 * The same function under a second name; a change to it reaches the users of both.
 */
export { openNewGroupModal as openGroupCreate };
