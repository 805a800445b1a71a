// The sheet of a group: who is in it, how it is protected, and the ways to its tools.
import type { App } from '../../core/store/store.ts';
import type { Chat, SecurityEntry } from '../../core/store/types.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { changeGroup, tellWaiting } from '../groups/errors.ts';
import { mayRemove, openGroupManageModal, removeButton } from '../groups/groupe-gestion.ts';
import {
  avatar,
  button,
  confirmDialog,
  copyAndTell,
  el,
  icon,
  type ModalHandle,
  openActionSheet,
  openModal,
  promptDialog,
  redraw,
  type SheetItem,
  toast,
  whileBusy,
} from '../kit/dom.ts';
import { GROUP_TOOLS, type GroupTool, openGallery } from '../shell/tools.ts';
import type { Ui } from '../shell/ui.ts';
import { choisirPhoto, compresserAvatarGroupe, createAvatarSlot, messageErreurAvatarGroupe, renderAvatarSlot } from './avatar.ts';
import { keyBinding, openContactInfo } from './contact.ts';
import { profileInfoRow } from './info-row.ts';
import { openGroupInviteModal } from './invitations.ts';
import { contactChoices } from './nouveau.ts';
import { nameButton, photoSection, sheetActions, sheetCard, sheetTop } from './sheet.ts';

const { library, memories, deadline, poll, quiz, availability, timetable, homework, cards, tasks, meeting, announcement } =
  GROUP_TOOLS;
/**
 * Put in the same shape as the other tools so that the menu can list it among them.
 */
const gallery: GroupTool = { icon: 'image', label: 'galerie.menu', open: openGallery };
/** On the sheet itself, and behind "Tous les outils". */
const STUDY: readonly GroupTool[] = [library, timetable, quiz, tasks, memories];
/**
 * A separate list from the one above: some tools stand in both, while the library and the memories
 * are only on the sheet. A tool added to one does not appear in the other.
 */
const MENU: readonly GroupTool[] = [
  deadline,
  poll,
  quiz,
  availability,
  timetable,
  homework,
  cards,
  tasks,
  meeting,
  gallery,
  announcement,
];

/** The first tap is looking at the directory: another one would open a second sheet. */
let isOpening = false;

/**
 * Opens the sheet of a conversation: that of the group, or of the person one is talking with. Who is in the address book no more has none,
 * and can be asked again.
 */
export async function openChatInfo(ui: Ui, chatId: ChatId): Promise<ModalHandle | undefined> {
  const chat = ui.app.chats.get(chatId);
  // A one-to-one conversation is passed on before the flag below is looked at, since the contact
  // sheet keeps a flag of its own.
  if (chat?.type === 'dm') {
    const { peerId = '' } = chat;
    if (ui.app.contacts.has(peerId)) return openContactInfo(ui, peerId);
    ui.openAddContact(peerId);
    return undefined;
  }
  if (!chat || isOpening) return undefined;
  isOpening = true;
  try {
    const security = await ui.app.securityInfo(chat);
    // The group may have been left during the lookup, in which case no sheet opens.
    return ui.app.chats.has(chatId) ? openSheet(ui, chat, security) : undefined;
  } finally {
    // Also cleared when the lookup fails, so that the next tap can try again.
    isOpening = false;
  }
}

export { buildMediaSection } from './media-section.ts';
/**
 * A second name for the same function.
 */
export { openChatInfo as openGroupInfoModal };

/**
 * What the sheet lends to the functions outside `openSheet`: the menu, the camera button and the
 * safety card work on the open sheet through these.
 */
interface GroupSheet {
  ui: Ui;
  chat: Chat;
  close: () => void;
  heading: HTMLElement;
  /** Shows the name, the portrait and the members as they are now. */
  paint: () => void;
}

/**
 * Unlike the contact's sheet, this one stays open through a rename, a new photo or a change of
 * members. It keeps the `chat` object itself and reads it afresh at each `paint`, so it relies on
 * the store updating that same object.
 */
function openSheet(ui: Ui, chat: Chat, security: SecurityEntry[]): ModalHandle {
  const { app } = ui;
  const { id: chatId } = chat;
  // Null until `openModal` returns. `paint` also reads it to tell the first drawing from later
  // ones.
  let sheet: ModalHandle | null = null;
  const photos = photoSection(ui, chatId, { title: t('profile.photosGroup'), none: t('profile.noPhotosGroup') });
  const portrait = createAvatarSlot();
  const heading = el('h2', { dir: 'auto' });
  const facts = el('p', { className: 'sheet-hero__status' });
  const count = el('span', { className: 'soft' });
  const list = el('div', { className: 'group-members' });
  // A change that did not go through ends here, leaving the sheet and the rest as they were.
  // Painting comes before the focus test because it is the redraw that can take away the button
  // just pressed.
  const change = async (run: () => Promise<unknown>, done?: string) => {
    if (!(await changeGroup(run, done))) return;
    paint();
    if (document.activeElement === document.body) sheet?.modal.focus({ preventScroll: true }); // the last button is gone
    ui.renderAll();
  };
  const paint = () => {
    const { name, avatar: picture, members } = chat;
    heading.textContent = name;
    renderAvatarSlot(portrait, { id: chatId, name, avatar: picture });
    facts.textContent = `${t('chat.members', { n: members.length })} · ${t('chat.secure')}`;
    count.textContent = String(members.length);
    redraw(
      list,
      members.map(id => memberRow(app, chat, id, change)),
    );
    // Skipped on the first drawing, for which the caller has already fetched the keys. Later the
    // answer is used only if `chat.members` is still the same array as when it was asked for, so a
    // slow answer for an older list does not overwrite a newer one.
    if (sheet) void app.securityInfo(chat).then(security => members === chat.members && paintKeys(security));
  };
  const keys = el('div', { className: 'sheet-part' });
  // Redraws the whole card from one list: its length is the number of keys shown, and an empty
  // list drops the safety numbers altogether.
  const paintKeys = (security: SecurityEntry[]) =>
    redraw(
      keys,
      sheetCard(
        t('profile.info'),
        profileInfoRow({ icon: 'lock', label: t('info.security'), value: t('chat.secure') }),
        profileInfoRow({ icon: 'check', label: t('profile.keys'), value: String(security.length) }),
      ),
      security.length > 0 && safety(group, security),
    );
  // Has to run before the dialog exists: it fills the heading and the list, and with `sheet` still
  // null it asks for no second lookup.
  paint();

  const close = () => sheet?.close();
  const group: GroupSheet = { ui, chat, close, heading, paint };
  // Gets `paint` as its last step, so the new members appear in the sheet beneath once they are
  // added.
  const add = button('plus', t('info.addMember'), () => openAddMemberModal(ui, chatId, paint));
  nameButton(add, t('info.addMember'));
  paintKeys(security);
  const { top } = sheetTop(close, () => manage(group));
  // Most actions leave the sheet through `leaveTo`. The invitation and the full menu open on top
  // of it instead, and it is still there afterwards.
  sheet = openModal({
    title: t('info.title'),
    headless: true,
    className: 'modal--profile modal--profile--group',
    onClose: photos.release,
    body: el(
      'div',
      { className: 'sheet' },
      top,
      el(
        'div',
        { className: 'sheet-hero' },
        el('div', { className: 'sheet-hero__portrait' }, portrait, mayChangePhoto(app, chat) && camera(group)),
        heading,
        facts,
        el('span', { className: 'chip' }, icon('group'), t('profile.group')),
      ),
      sheetActions([
        { icon: 'phone', label: t('profile.audio'), run: leaveTo(group, () => ui.calls.start(chatId)) },
        { icon: 'video', label: t('profile.video'), run: leaveTo(group, () => ui.calls.start(chatId, true)) },
        { icon: 'chat', label: t('profile.message'), run: leaveTo(group, () => ui.openChat(chatId)) },
        { icon: 'book', label: t('library.title'), run: leaveTo(group, () => GROUP_TOOLS.library.open(ui, chatId)) },
        { icon: 'image', label: t('galerie.menu'), run: leaveTo(group, () => openGallery(ui, chatId)) },
        { icon: 'user-plus', label: t('profile.invite'), run: () => openGroupInviteModal(ui, chatId) },
      ]),
      sheetCard(
        t('profile.groupStudy'),
        STUDY.map(({ icon, label, open }) =>
          profileInfoRow({ icon, label: t(label), onClick: leaveTo(group, () => open(ui, chatId)) }),
        ),
        profileInfoRow({ icon: 'more', label: t('profile.allTools'), onClick: () => manage(group) }),
      ),
      photos.section,
      sheetCard(t('info.members'), el('div', { className: 'group-members__head' }, count, add), list),
      keys,
    ),
  });
  sheet.modal.ariaLabel = chat.name;
  return sheet;
}

/**
 * Gives back a handler instead of acting at once. It closes the sheet first and does not wait for
 * the action's result.
 */
const leaveTo =
  ({ close }: GroupSheet, run: () => unknown) =>
  () => {
    close();
    void run();
  };

// ---- Photo

const mayChangePhoto = (app: App, { id, state, owner, admins }: Chat) =>
  state ? app.peutGerer(id, 'rename') : owner === app.me!.id || !!admins?.includes(app.me!.id);

/**
 * The handlers refer to `control` before it is declared, which works because they run only after a
 * tap.
 */
function camera({ ui, chat, paint }: GroupSheet): HTMLButtonElement {
  const save = (photo: string) => whileBusy(control, () => change(photo));
  const change = async (photo: string) => {
    control.disabled = true;
    try {
      // The picture is compressed before it is saved. A failure in either step skips the repaint
      // and reaches the same message below, so the old portrait stays.
      await ui.app.setGroupAvatar(chat.id, await compresserAvatarGroupe(photo));
      paint();
      ui.renderAll();
      toast(t('toast.saved'), 'success');
    } catch (error) {
      toast(messageErreurAvatarGroupe(error), 'error', 6000);
    } finally {
      // Runs after a failure too, so that another photo can be tried.
      control.disabled = false;
    }
  };
  const control = button('camera', '', () => choisirPhoto(save), 'sheet-hero__camera');
  nameButton(control, t('profile.groupPhoto'));
  return control;
}

// ---- Members

type ChangeMembers = (run: () => Promise<unknown>, done?: string) => Promise<void>;

function memberRow(app: App, chat: Chat, id: UserId, change: ChangeMembers): HTMLElement {
  // The user is not looked for in the address book, and a member who is not a contact is shown
  // with the id as name. The rest of the row can then treat all three alike.
  const person = id === app.me!.id ? app.me! : (app.contacts.get(id) ?? { id, name: id });
  return el(
    'div',
    { className: 'group-row', dataset: { key: id } },
    avatar(person),
    el(
      'span',
      { className: 'contact-choice__text' },
      el('span', { dir: 'auto', text: person.name || id }),
      el('small', { text: id }),
    ),
    chat.admins?.includes(id) && el('span', { className: 'chip', text: t('profile.admin') }),
    mayRemove(app, chat, id) && removeButton(app, chat.id, id, change),
  );
}

/** Lets the user add contacts to a group. */
export function openAddMemberModal(ui: Ui, chatId: ChatId, onDone?: () => unknown): void {
  const { app } = ui;
  // An unknown conversation counts as having no members, so every added contact would be offered.
  const members = app.chats.get(chatId)?.members ?? [];
  // Entries of the address book without the `added` mark are left out, as are people already in
  // the group.
  const candidates = app.contactsList().filter(({ id, added }) => added && !members.includes(id));
  const { list, selection } = contactChoices(candidates);
  const confirm = async () => {
    // Confirming with nobody chosen counts as done, without a request to the group.
    if (!selection.size) return true;
    // The busy mark doubles as a lock: a second tap during the request must not add the same
    // people twice.
    if (modal.ariaBusy) return false;
    modal.ariaBusy = 'true';
    const isAdded = await changeGroup(() => app.addGroupMembers(chatId, [...selection]));
    // Taken off before the answer is looked at, so that after a refusal the same selection can be
    // sent again.
    modal.ariaBusy = null;
    if (!isAdded) return false;
    onDone?.();
    ui.renderAll();
    return true;
  };
  const { modal } = openModal({
    title: t('info.addMember'),
    body: candidates.length ? list : el('p', { className: 'soft', text: 'Tous vos contacts sont déjà membres.' }),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: t('modal.confirm'), className: 'btn--primary', onClick: confirm },
    ],
  });
}

// ---- Safety numbers

function safety({ ui, close }: GroupSheet, security: SecurityEntry[]): HTMLElement {
  // Accepts first and closes afterwards: if the key cannot be accepted, the sheet stays open with
  // its button. The contact's sheet does it the other way round.
  const accept = (id: UserId) => async () => {
    await ui.app.acceptKeyChange(id);
    close();
    ui.renderAll();
  };
  // A changed key hides the usual wording about the binding, and only then does the entry get its
  // button to accept it.
  const member = ({ peerId, name, safetyNumber, binding, keyChange, direct }: SecurityEntry) =>
    el(
      'div',
      { className: 'group-safety', dataset: { key: peerId } },
      el('strong', { dir: 'auto', text: name || '—' }),
      el('span', {
        className: 'soft',
        text: `${t(keyChange ? 'contacts.keysChanged' : keyBinding(binding))} · ${t(direct ? 'info.direct' : 'info.relayed')}`,
      }),
      el('p', { className: 'sheet-safety__number', dir: 'ltr', text: safetyNumber }),
      keyChange &&
        el('button', { type: 'button', className: 'btn btn--primary', text: t('info.acceptKey'), on: { click: accept(peerId) } }),
    );
  return sheetCard(
    t('info.safetyTitle'),
    el('div', { className: 'sheet-safety' }, security.map(member), el('p', { className: 'soft', text: t('info.safetyHint') })),
  );
}

// ---- Menu

function manage(group: GroupSheet): void {
  const { ui, chat, paint } = group;
  const { id, groupId } = chat;
  // Entries that lead elsewhere close the sheet through `leaveTo`. Renaming and adding members
  // keep it open and repaint it, copying needs neither, and leaving closes it only once it has
  // succeeded.
  const items: SheetItem[] = [
    { icon: 'settings', label: t('group.manage'), onSelect: leaveTo(group, () => openGroupManageModal(ui, id)) },
    { icon: 'edit', label: t('info.rename'), onSelect: () => rename(group) },
    { icon: 'user-plus', label: t('info.addMember'), onSelect: () => openAddMemberModal(ui, id, paint) },
    ...MENU.map(({ icon, label, open }) => ({ icon, label: t(label), onSelect: leaveTo(group, () => open(ui, id)) })),
    {
      icon: 'search',
      label: t('profile.search'),
      onSelect: leaveTo(group, async () => {
        await ui.openChat(id);
        // Opening may end after the user has gone to another conversation, whose search must not
        // be toggled.
        if (ui.chat?.chatId === id) ui.chat.toggleSearch();
      }),
    },
    { icon: 'copy', label: t('profile.copyGroupId'), onSelect: () => copyAndTell(groupId || id) },
    { icon: 'trash', label: t('info.leave'), danger: true, onSelect: () => leave(group) },
  ];
  openActionSheet({ title: t('profile.manageGroup'), items });
}

async function rename({ ui, chat, heading, paint }: GroupSheet): Promise<void> {
  // The heading carries the busy mark, so a second rename is turned away while the first is under
  // way, before anything is typed.
  if (heading.ariaBusy) return toast(t('group.changing'));
  const typed = await promptDialog({ title: t('info.rename'), label: t('compose.groupName'), value: chat.name });
  const name = typed?.trim();
  // Giving up and a name made only of spaces both end here, with nothing changed.
  if (!name) return;
  await whileBusy(heading, async () => {
    // Shown ahead of the answer. The `paint` below then writes whatever `chat.name` holds, which
    // brings the old name back if the change was refused.
    heading.textContent = name;
    const isDone = await tellWaiting(() => changeGroup(() => ui.app.renameGroup(chat.id, name)));
    paint();
    // The other views have not seen the provisional name, so a refused change needs no redraw
    // there.
    if (isDone) ui.renderAll();
  });
}

async function leave({ ui, chat, close }: GroupSheet): Promise<void> {
  const title = t('info.leave');
  const message = 'Vous ne recevrez plus les messages de ce groupe, et son historique sera supprimé de cet appareil.';
  // Confirmation comes first, then the departure itself; a no to the one or a failure of the other
  // leaves both the sheet and the conversation open.
  if (!(await confirmDialog({ title, message, confirmLabel: title, danger: true }))) return;
  if (!(await changeGroup(() => ui.app.leaveGroup(chat.id)))) return;
  // Done only once the group has been left: the conversation on screen closes first, then the rest
  // is redrawn without the group, and the sheet goes last.
  ui.chat?.close();
  ui.renderAll();
  close();
}
