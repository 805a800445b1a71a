// The links and codes by which others find this account, or come into a group.
import { type DureeInvitation, INVITATIONS, parserJetonInvitation } from '../../core/groups/invitations.ts';
import type { App } from '../../core/store/store.ts';
import type { Chat } from '../../core/store/types.ts';
import type { ChatId, UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { qrSvg } from '../account/qr.ts';
import {
  type Child,
  confirmDialog,
  copyAndTell,
  downloadBlob,
  el,
  field,
  icon,
  type ModalAction,
  type ModalHandle,
  openModal,
  toast,
} from '../kit/dom.ts';
import { publicOrigin } from '../shell/origin.ts';
import type { Ui } from '../shell/ui.ts';

/**
 * Side of the code in pixels, in the ordinary dialogs and in the saved files.
 */
const SIZE = 220;
/** Read from a few steps away. */
const SESSION_SIZE = 280;

/** The link that opens, on another person's device, the dialog which adds this account. */
export const inviteLinkFor = (id: UserId): string => `${publicOrigin()}/#add=${id}`;
export { inviteLinkFor as inviteLink };

/** The link to a group. It carries a signed invitation; the inviter is whoever is signed in. */
export async function groupInviteLinkFor(
  app: App,
  groupId: string,
  _inviterId: UserId,
  { duree = '7j' }: { duree?: DureeInvitation } = {},
): Promise<string> {
  // Callers know the group's id, but the store signs by the id of the chat, so the chat is
  // searched for first.
  const chat = [...app.chats.values()].find(one => one.groupId === groupId);
  if (!chat) throw new Error('groupe inconnu');
  return `${publicOrigin()}/#join=${await app.creerJetonInvitation(chat.id, { duree })}`;
}

/**
 * The SVG text is saved as it is, so the file can be enlarged without loss.
 */
const save = (svg: string, name: string) => downloadBlob(new Blob([svg], { type: 'image/svg+xml' }), `${name}.svg`);

/**
 * A function, so each dialog gets an action object of its own, with the label in the language of
 * that moment.
 */
const closing = (): ModalAction => ({ label: t('modal.close'), className: 'btn--primary' });

/** The account's id with a button that copies it. */
export const ownIdBox = (id: UserId): HTMLElement =>
  el(
    'div',
    { className: 'field' },
    el('span', { className: 'field__label', text: t('compose.yourId') }),
    el(
      'div',
      { className: 'code-box' },
      el('span', { className: 'code-box__text', text: id }),
      el(
        'button',
        { type: 'button', className: 'btn btn--small', on: { click: () => copyAndTell(id) } },
        icon('copy'),
        t('chat.copy'),
      ),
    ),
  );

/** Shows the code by which others add this account. */
export function openInviteModal(ui: Ui): void {
  const { id } = ui.app.me!;
  const link = inviteLinkFor(id);
  // Made once and used twice: the same SVG is shown in the body and written by the download
  // button.
  const code = qrSvg(link, { size: SIZE, label: `Invitation ${id}` });
  openModal({
    title: 'Inviter un contact',
    body: el(
      'div',
      { className: 'invitation' },
      el('div', { className: 'pair-link__code', html: code }),
      el('p', {
        className: 'soft',
        text: 'Faites scanner ce code par l’appareil photo du téléphone : Kelvo s’ouvre avec la fenêtre d’ajout déjà remplie.',
      }),
      ownIdBox(id),
      el('p', { className: 'pair-link__text', text: link }),
    ),
    actions: [
      { label: 'Copier le lien', onClick: () => copyAndTell(link) },
      { label: 'Télécharger le QR', onClick: () => save(code, `kelvo-invitation-${id}`) },
      closing(),
    ],
  });
}

// ---- Groups

interface GroupLink {
  code: HTMLElement;
  text: HTMLElement;
  /** Signs a link and shows it; false when there is none, or it is no longer wanted. */
  renew(duree: DureeInvitation): Promise<boolean>;
  /** What is shown; empty before the first one. */
  current(): string;
  /** Does something with the link; without one the dialog stays. */
  use(run: (link: string) => unknown): () => unknown;
  /**
   * Makes an answer that is still on its way count for nothing: neither its link nor its error is
   * shown.
   */
  end(): void;
}

/**
 * Holds the link of one dialog together with the two elements that show it. Signing is
 * asynchronous and may be asked for again before it has answered, so each request takes a turn and
 * only the newest may change what is shown.
 */
function groupLink({ app }: Ui, { groupId, name }: Chat, size: number): GroupLink {
  // The minimum size keeps the square free until the signed link arrives, so the code does not
  // push the rest of the dialog down.
  const code = el('div', { className: 'pair-link__code', style: { minWidth: `${size}px`, minHeight: `${size}px` } });
  const text = el('p', { className: 'pair-link__text' });
  let link = '';
  // The turn of the newest request; null before the first one and after end().
  let last: symbol | null = null;
  const renew = async (duree: DureeInvitation) => {
    // A symbol equals no other, even with the same description, so two requests for the same
    // duration are still told apart.
    const turn = Symbol(duree);
    last = turn;
    try {
      const signed = await groupInviteLinkFor(app, groupId!, app.me!.id, { duree });
      // If 7j is asked for and then 30min before the first answer, the 7j answer finds another
      // turn here and is dropped, in whichever order the two arrive.
      if (last !== turn) return false;
      // Code, text and link change together with no await between them, so the buttons act on the
      // link that can be seen.
      code.innerHTML = qrSvg(signed, { size, label: `Invitation ${name}` });
      text.textContent = signed;
      link = signed;
      return true;
    } catch (error) {
      const isDenied = (error as { code?: string }).code === 'droit_insuffisant';
      // A request that was overtaken, or whose dialog has closed, fails silently.
      if (last === turn) toast(t(isDenied ? 'group.err.droit_insuffisant' : 'group.inviteFailed'), 'error');
      return false;
    }
  };
  const use = (run: (link: string) => unknown) => () => {
    // The link is read at the moment of the press, so actions built before the first signing still
    // get the current one.
    if (link) return run(link);
    toast(t('group.inviteFailed'), 'error');
    return false;
  };
  const end = () => {
    last = null;
  };
  return { code, text, renew, use, end, current: () => link };
}

/**
 * The name sits in a bdi element, so a name written from right to left does not reorder the member
 * count beside it.
 */
const groupLine = (members: string, name: string): Child =>
  el('p', { className: 'soft' }, members, ' · ', el('bdi', { text: name }));

/** Hands out a link to a group; with `session`, for those who are in the room now. Null when the conversation is no group. */
export async function openGroupInviteModal(
  ui: Ui,
  chatId: ChatId,
  { duree = '7j', session = false }: { duree?: DureeInvitation; session?: boolean } = {},
): Promise<ModalHandle | null> {
  const chat = ui.app.chats.get(chatId);
  if (!chat?.groupId) return null;
  return session ? openSession(ui, chat) : openInvitation(ui, chat, duree);
}

/**
 * The dialog opens first and asks for its link afterwards. A change of the validity and a
 * revocation both go through the same renew, which reads the duration from the select each time.
 */
async function openInvitation(ui: Ui, chat: Chat, initial: DureeInvitation): Promise<ModalHandle> {
  const { app } = ui;
  const { id, groupId, name, members } = chat;
  const link = groupLink(ui, chat, SIZE);
  const renew = (): Promise<boolean> => link.renew(validity.value as DureeInvitation);
  // The options are the keys of INVITATIONS, so a new duration there also needs a text under
  // group.inviteDuree.
  const validity: HTMLSelectElement = el(
    'select',
    { on: { change: renew } },
    Object.keys(INVITATIONS).map(key => el('option', { value: key, text: t(`group.inviteDuree.${key}`) })),
  );
  // Setting the value from code fires no change event; the first link is asked for below, once the
  // dialog is open.
  validity.value = initial;

  const revoke = async () => {
    const title = t('group.revokeLinks');
    if (!(await confirmDialog({ title, message: t('group.revokeConfirm'), confirmLabel: title, danger: true }))) return;
    try {
      await app.revoquerInvitations(id);
    } catch {
      toast(t('group.err.droit_insuffisant'), 'error');
      return;
    }
    toast(t('group.linkRevoked'), 'success');
    // The link on show was issued before the revocation, so a new one with the chosen validity
    // takes its place.
    await renew();
  };
  const share = async (url: string) => {
    const text = t('group.inviteShareText', { group: name });
    try {
      await navigator.share({ title: t('group.invite'), text, url });
    } catch {
      await copyAndTell(url); // no share sheet, or nothing chosen there
    }
  };
  const dialog = openModal({
    title: t('group.invite'),
    body: el(
      'div',
      { className: 'invitation' },
      field(t('group.inviteExpire'), validity),
      link.code,
      el('p', { className: 'soft', text: t('group.inviteLead') }),
      groupLine(t('chat.members', { n: members.length }), name),
      link.text,
      app.peutGerer(id, 'roles') &&
        el('button', { type: 'button', className: 'btn btn--danger', text: t('group.revokeLinks'), on: { click: revoke } }),
    ),
    actions: [
      { label: t('group.share'), onClick: link.use(share) },
      { label: t('group.copyLink'), onClick: link.use(url => copyAndTell(url)) },
      { label: t('group.downloadQr'), onClick: link.use(url => save(qrSvg(url, { size: SIZE }), `kelvo-groupe-${groupId}`)) },
      closing(),
    ],
    onClose: link.end,
  });
  // Awaited, so the caller gets the dialog back with its link drawn or the failure already told.
  await renew();
  return dialog;
}

/**
 * Refusals that are told with a text of their own; other codes, or none, are told as inconnue.
 */
const SESSION_REFUSALS = ['droit_insuffisant', 'groupe_non_migre', 'groupe_non_confirme'];

/** An invitation for half an hour, large, with the time that is left. */
async function openSession(ui: Ui, chat: Chat): Promise<ModalHandle> {
  const { app } = ui;
  const { id, name, members } = chat;
  const link = groupLink(ui, chat, SESSION_SIZE);
  const line = el('p', { className: 'invitation__time', role: 'timer' });
  // Stays undefined until a link is there; clearInterval accepts that, so closing or stopping
  // earlier does no harm.
  let timer: ReturnType<typeof setInterval> | undefined;
  let isClosed = false;
  // Set once the session was stopped or ran out; the dialog itself may still be open then, which
  // is why isClosed is kept apart.
  let isOver = false;

  const stop = async () => {
    if (isOver) return;
    // Turned off before the request goes out, so a second press cannot send another one meanwhile.
    end!.disabled = true;
    try {
      await app.revoquerInvitations(id);
    } catch (error) {
      // Usable again after a refusal, unless the time ran out while the answer was awaited: then
      // isOver is true and the button stays off.
      end!.disabled = isOver;
      const { code = '' } = error as { code?: string };
      toast(t(`group.err.${SESSION_REFUSALS.includes(code) ? code : 'inconnue'}`), 'error');
      return;
    }
    // The revocation holds even if the dialog was closed meanwhile, but there is nothing left to
    // update.
    if (isClosed) return;
    expire(t('session.stopped'));
    toast(t('session.stopped'), 'success');
  };
  /** What is shown stays for reference, and leads nowhere any more. */
  const expire = (label: string) => {
    isOver = true;
    clearInterval(timer);
    line.textContent = label;
    body.classList.add('is-over');
    for (const control of [copy, end]) {
      control!.disabled = true;
      control!.title = label;
    }
  };
  const body = el(
    'div',
    { className: 'invitation' },
    el('p', { className: 'soft', text: t('session.hint') }),
    link.code,
    line,
    groupLine(t('session.members', { n: members.length }), name),
    link.text,
    el('p', { className: 'soft', text: t('session.stopHint') }),
  );
  const dialog = openModal({
    title: t('session.title'),
    body,
    actions: [
      { label: t('group.copyLink'), onClick: link.use(url => copyAndTell(url)) },
      { label: t('session.stop'), className: 'btn--danger', keepOpen: true, onClick: stop },
      closing(),
    ],
    onClose: () => {
      isClosed = true;
      clearInterval(timer);
      link.end();
    },
  });
  // Taken by position: copy and stop must remain the first two actions above, or expire and stop
  // would disable the wrong buttons.
  const [copy, end] = dialog.modal.querySelectorAll<HTMLButtonElement>('.modal__foot > .btn');

  // Closing during the signing makes renew return false; stopping during it sets isOver. Neither
  // may start a countdown.
  if (!(await link.renew('30min')) || isOver) return dialog;
  const until = expiryOf(link.current());
  const tick = () => {
    // Worked out from the clock each time, not counted down, so late ticks correct themselves.
    // Rounding up keeps 0.2 seconds at 0:01, and zero comes only when the moment is reached.
    const seconds = Math.ceil((until - Date.now()) / 1000);
    if (seconds <= 0) expire(t('session.expired'));
    else line.textContent = t('session.expire', { restant: clock(seconds) });
  };
  // Started before the first tick, so that expire can clear it if the link has already run out;
  // the direct call fills the line without waiting a second.
  timer = setInterval(tick, 1000);
  tick();
  return dialog;
}

/**
 * Minutes are not padded, seconds are: 65 gives 1:05 and 1800 gives 30:00.
 */
const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

/** The moment at which those who answer will refuse the link. */
function expiryOf(link: string): number {
  const token = parserJetonInvitation(link.split('#join=')[1]);
  // The token counts in seconds, the clock in milliseconds. A link that cannot be parsed, is
  // legacy or has no expiry is given half an hour from now.
  return token && !token.legacy && token.exp ? token.exp * 1000 : Date.now() + INVITATIONS['30min'] * 1000;
}
