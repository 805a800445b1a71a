/*
 * Draws the dialog in which a group's members, roles, join requests, slow mode and pins are
 * managed. Every refresh reads the chat anew from the store and hands it to five section
 * functions, whose output goes into one lasting element. Their controls call the store through
 * `agir`, which reports the outcome, refreshes the dialog and, on success, redraws the rest of the
 * interface. The store's `group-state` event triggers the same refresh until the dialog closes.
 */
import { ROLES } from '../../core/groups/groupe.ts';
import type { GroupRole } from '../../core/groups/types.ts';
import { pinsOf } from '../../core/store/conversation/pins.ts';
import { nomDe } from '../../core/store/people/contacts.ts';
import type { App } from '../../core/store/store.ts';
import type { Chat } from '../../core/store/types.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import {
  $$,
  button,
  type Child,
  confirmDialog,
  el,
  type ModalHandle,
  openModal,
  pressOne,
  redraw,
  toast,
  whileBusy,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { changeGroup, settled } from './errors.ts';

/**
 * In seconds, with 0 for off. The chips follow this order, and the pressed one is found by its
 * place here.
 */
const DELAYS = [0, 10, 30, 60, 300];

/** Changes the group, says what came of it and shows what holds now. */
type Agir = (run: () => Promise<unknown>, done: string) => Promise<void>;

interface Group {
  app: App;
  chat: Chat;
  agir: Agir;
}

const libelleRole = (role: GroupRole) => t(`group.role.${role}`);
/**
 * The owner in the group's state comes before the one noted on the chat; null when neither names
 * one.
 */
const ownerOf = (app: App, { id, owner }: Chat) => app.etatDe(id)?.owner ?? owner ?? null;

/** Whether the account may remove this member. Without roles everybody may remove everybody else. */
export function mayRemove(app: App, chat: Chat, id: UserId): boolean {
  if (id === app.me!.id) return false;
  // With a state, two things are needed: the member is not the owner, and the account holds the
  // `removeMembers` right.
  return !chat.state || (id !== ownerOf(app, chat) && app.peutGerer(chat.id, 'removeMembers'));
}

/** The button that removes a member, once the user has said yes. */
export function removeButton(app: App, chatId: ChatId, id: UserId, agir: Agir): HTMLButtonElement {
  const title = t('group.removeMember');
  const remove = async () => {
    // Only the removal itself makes the button busy, not the question before it. A click during
    // the removal does not ask again.
    if (control.ariaBusy) return;
    const message = t('group.removeConfirm', { name: nomDe(app, id) });
    if (!(await confirmDialog({ title, message, confirmLabel: title, danger: true }))) return;
    await whileBusy(control, () => agir(() => app.removeGroupMember(chatId, id), t('group.removed')));
  };
  const control: HTMLButtonElement = button('trash', title, remove, 'icon-btn is-danger');
  control.ariaLabel = `${title} : ${nomDe(app, id)}`;
  return control;
}

/** Opens the dialog in which a group is run; null when the conversation is no group. */
export function openGroupManageModal(ui: Ui, chatId: ChatId): ModalHandle | null {
  const { app } = ui;
  if (!app.chats.get(chatId)?.groupId) {
    toast(t('library.notGroup'), 'error');
    return null;
  }
  const content = el('div', { className: 'group-manage' });
  // `changeGroup` turns a failed change into a toast and false, so the refresh runs either way.
  const agir: Agir = async (run, done) => {
    const isDone = await changeGroup(run, done);
    rafraichir(); // a refused choice goes back to what holds
    if (isDone) ui.renderAll();
  };
  const rafraichir = () => {
    const chat = app.chats.get(chatId);
    // The chat may be gone while the dialog is still open; what was drawn last then stays.
    if (!chat) return;
    const group = { app, chat, agir };
    redraw(
      content,
      [sectionEtat, sectionMembres, sectionDemandes, sectionLent, sectionEpingles].map(draw => draw(group)),
    );
    // What the user has chosen there outlives a redraw; one that waits is set when that ends
    for (const choice of $$<HTMLSelectElement>('select[data-key]:not([aria-busy])', content)) {
      choice.value = app.roleDans(chatId, choice.dataset.key!);
    }
  };
  rafraichir();
  app.addEventListener('group-state', rafraichir);
  return openModal({
    title: t('group.manage'),
    wide: true,
    body: content,
    actions: [{ label: t('modal.close') }],
    // `onClose` may run twice; taking off a listener that is already gone does nothing.
    onClose: () => app.removeEventListener('group-state', rafraichir),
  });
}

const section = (key: string, title: string, ...content: Child[]) =>
  el('section', { className: 'group-manage__section', dataset: { key } }, el('h3', { text: title }), content);

const note = (text: string) => el('p', { className: 'soft', text });

const row = (key: string, ...content: Child[]) => el('div', { className: 'group-row', dataset: { key } }, content);

const rowName = (text: string) => el('span', { className: 'group-row__name', dir: 'auto', text });

/** A button that sends one answer at a time. */
function press(key: string, className: string, run: () => Promise<unknown>): HTMLButtonElement {
  const control: HTMLButtonElement = el('button', {
    type: 'button',
    className: `btn ${className}`,
    dataset: { key },
    text: t(key),
    on: { click: () => whileBusy(control, run) },
  });
  return control;
}

function sectionEtat({ app, chat: { id, state }, agir }: Group): HTMLElement {
  const activate = () => agir(() => app.activerEtatV2(id), t('group.activated'));
  return section(
    'state',
    t('group.sectionEtat'),
    note(state ? t('group.v2Explain', { v: state.version }) : t('group.v1Explain')),
    !state && press('group.activerV2', 'btn--primary', activate),
  );
}

function sectionMembres({ app, chat, agir }: Group): HTMLElement {
  const { id: chatId, state } = chat;
  const owner = ownerOf(app, chat);
  const choice = (id: UserId) => {
    // Sends the chosen role, and goes on while the list shows another than the one just sent. With
    // admin chosen, then moderator during the first call, the first pass sends admin and finds
    // moderator in the list; the second sends moderator and ends. A refusal leaves the loop at
    // once.
    const give = async () => {
      let given: GroupRole;
      do {
        given = roles.value as GroupRole;
        await app.setRole(chatId, id, given);
      } while (roles.value !== given); // another was chosen meanwhile
    };
    const choose = async () => {
      // A choice made while another is being sent needs no run of its own: `give` reads the list
      // again after each call.
      if (roles.ariaBusy) return;
      await whileBusy(roles, () => agir(give, t('group.roleChanged')));
      // The refresh inside `agir` passes over a busy list, so the role that holds is set here once
      // the list is free, also after a refusal.
      roles.value = app.roleDans(chatId, id);
    };
    const roles: HTMLSelectElement = el(
      'select',
      { 'aria-label': t('group.roleOf', { name: nomDe(app, id) }), dataset: { key: id }, on: { change: choose } },
      ROLES.map(role => el('option', { value: role, text: libelleRole(role) })),
    );
    return el('span', { className: 'field' }, roles);
  };
  // The owner's role is plain text for everybody; the other roles become lists only with the
  // `roles` right.
  const member = (id: UserId) =>
    row(
      id,
      rowName(nomDe(app, id)),
      id === owner && el('span', { className: 'chip', text: t('group.owner') }),
      id !== owner && app.peutGerer(chatId, 'roles')
        ? choice(id)
        : el('span', { className: 'soft', text: libelleRole(app.roleDans(chatId, id)) }),
      state && mayRemove(app, chat, id) && removeButton(app, chatId, id, agir),
    );
  return section('members', t('group.sectionRoles'), chat.members.map(member), !state && note(t('group.rolesV1Only')));
}

function sectionDemandes({ app, chat: { id: chatId, state, joinRequests = [] }, agir }: Group): HTMLElement {
  const mayAnswer = !state || app.peutGerer(chatId, 'approve');
  const requests = joinRequests.map(({ id, fromId }) => {
    const name = nomDe(app, fromId);
    // An answer of false means that nothing was changed; `settled` makes an error of it, so that
    // no success is announced.
    const accept = () => agir(() => settled(app.approuverAdhesion(chatId, id)), t('group.joinAccepted', { name }));
    const refuse = () => agir(() => settled(app.refuserAdhesion(chatId, id)), t('group.requestRefused'));
    return row(
      id,
      rowName(name),
      mayAnswer
        ? [press('group.accept', 'btn--small btn--primary', accept), press('group.refuse', 'btn--small', refuse)]
        : el('span', { className: 'soft', text: t('group.requestWaiting') }),
    );
  });
  const title = t('group.sectionRequests', { n: requests.length });
  return section('requests', title, requests.length ? requests : note(t('group.requestsEmpty')));
}

function sectionLent({ app, chat: { id, state }, agir }: Group): HTMLElement {
  const current = state?.permissions.slowModeSeconds ?? 0;
  // The whole row is busy, not the single chip: after a click on 10, a click on 30 is not sent
  // while the first runs. The handler may name `delays` before its declaration because it runs
  // only at a click.
  const chips: HTMLButtonElement[] = DELAYS.map(seconds =>
    el('button', {
      type: 'button',
      dataset: { key: seconds },
      disabled: !app.peutGerer(id, 'slowMode'),
      text: seconds ? `${seconds} s` : t('group.slowOff'),
      on: { click: () => whileBusy(delays, () => agir(() => app.setSlowMode(id, seconds), t('group.slowChanged'))) },
    }),
  );
  // A current delay of 30 matches at index 2, the third chip. A value that `DELAYS` lacks matches
  // none.
  pressOne(chips, (_, at) => DELAYS[at] === current);
  const delays = el('div', { className: 'segment', role: 'group', 'aria-label': t('group.sectionSlow') }, chips);
  return section('slow', t('group.sectionSlow'), note(t('group.slowExplain')), state ? delays : note(t('group.rolesV1Only')));
}

function sectionEpingles({ app, chat, agir }: Group): HTMLElement {
  const { id: chatId } = chat;
  // A pin whose message is not among these still gets a row, with a general text, and can be
  // unpinned like the others.
  const loaded = new Map(app.messagesOf(chatId).map(message => [message.id, message]));
  const mayUnpin = app.peutGerer(chatId, 'pin');
  const pins = pinsOf(app, chat).map(({ msgId }) => {
    const message = loaded.get(msgId);
    const preview = message ? message.text || message.attachment?.name || t('chat.file') : t('group.pinUnknown');
    const unpin = () => agir(() => app.pinMessage(chatId, msgId), t('group.unpinned'));
    const control: HTMLButtonElement = button('close', t('group.unpin'), () => whileBusy(control, unpin));
    control.ariaLabel = t('group.unpin');
    return row(msgId, rowName(preview), mayUnpin && control);
  });
  return section('pins', t('group.sectionPins'), pins.length ? pins : note(t('group.pinsEmpty')));
}
