// What can be done with one message: its menu, quick reactions, the editor and the deletion.
import { TEXT_MAX } from '../../core/store/limits.ts';
import type { Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { traduireMessage } from '../extras/traduction.ts';
import { tellWaiting } from '../groups/errors.ts';
import { copyAndTell, el, holdFocus, onEscape, openModal, toast } from '../kit/dom.ts';
import { deleteMessage } from '../shell/message-actions.ts';
import { openLoaded } from '../shell/waiting.ts';
import { hasFile } from './attachments.ts';
import type { ChatView } from './chat.ts';
import { QUICK_REACTIONS } from './constants.ts';
import { ouvrirFil } from './fil.ts';
import { mayPin } from './header.ts';
import { rowOf } from './kinds.ts';
import { reactToAll } from './selection.ts';
import type { MessageAction } from './types.ts';

/**
 * One row of the action sheet before it is bound to a message. Its functions are handed the view
 * and the message as arguments, so one table serves every message and `_actionsFor` does the
 * binding.
 */
interface Offer {
  icon: string;
  /** A key of the dictionary. */
  label: string | ((view: ChatView, msg: Message) => string);
  danger?: boolean;
  /** Always offered when absent. */
  when?: (view: ChatView, msg: Message) => boolean;
  run: (view: ChatView, msg: Message) => unknown;
}

/**
 * A deleted message counts as nobody's own: it can't be edited, and its trash row falls to the
 * local label and the local deletion.
 */
const isOwn = ({ app }: ChatView, { senderId, deleted }: Message) => senderId === app.me?.id && !deleted;
const isPinned = ({ app }: ChatView, { id, chatId }: Message) => app.pinnedMessagesOf(chatId).some(pinned => pinned.id === id);
const isThere = (_view: ChatView, { deleted }: Message) => !deleted;
/**
 * Forwarding and reporting both hang on this: a kind whose row says `staysHere` is offered
 * neither.
 */
const canTravel = (_view: ChatView, msg: Message) => !msg.deleted && !rowOf(msg).staysHere;

/** Its text is no text to send on, and stays what its author sealed. */
const canForward = (view: ChatView, msg: Message) => canTravel(view, msg) && msg.kind !== 'capsule';

/** Everything that can be done with a message, in the order of the sheet. */
const OFFERS: Offer[] = [
  { icon: 'reply', label: 'chat.reply', when: isThere, run: (view, msg) => view.setReply(msg) },
  {
    icon: 'book',
    label: 'signets.save',
    when: isThere,
    // The module is loaded at the press, so drawing the sheet doesn't wait for it.
    run: async ({ ui }, msg) => {
      const { basculerSignetMessage } = await import('../extras/signets.ts');
      await basculerSignetMessage(ui, msg.chatId, msg);
    },
  },
  {
    icon: 'archive',
    label: 'fiches.fromMessage',
    // Blank text counts as none: three spaces trim to an empty string, and the row is left out.
    when: (_view, { deleted, text }) => !deleted && !!text?.trim(),
    run: ({ ui }, msg) =>
      openLoaded(import('../study/fiches.ts'), ({ creerFicheDepuisMessage }) => creerFicheDepuisMessage(ui, msg)),
  },
  {
    icon: 'chat',
    label: 'fil.repondre',
    when: isThere,
    // A message that already belongs to a thread opens that thread, any other becomes the root of
    // its own. With `threadId` m2, message m7 opens m2; without one it opens m7.
    run: ({ ui }, { chatId, threadId, id }) => ouvrirFil(ui, chatId, threadId ?? id),
  },
  { icon: 'emoji', label: 'chat.react', run: (view, msg) => view._quickReact(msg) },
  {
    icon: 'checks',
    label: 'chat.selectMedia',
    when: (_view, msg) => hasFile(msg),
    run: (view, msg) => view._entrerSelectionMedia(msg),
  },
  {
    icon: 'pin',
    label: (view, msg) => (isPinned(view, msg) ? 'chat.unpin' : 'chat.pin'),
    when: (view, { deleted, chatId }) => !deleted && mayPin(view, chatId),
    run: togglePin,
  },
  {
    icon: 'edit',
    label: 'chat.edit',
    when: (view, msg) => isOwn(view, msg) && msg.kind === 'text',
    run: (view, msg) => view._editMessage(msg),
  },
  {
    icon: 'edit',
    label: 'tableau.drawOn',
    when: (_view, { deleted, kind }) => !deleted && kind === 'image',
    run: (view, msg) =>
      openLoaded(import('../extras/tableau.ts'), ({ dessinerSurMessage }) => dessinerSurMessage(view.ui, view, msg)),
  },
  { icon: 'forward', label: 'chat.forward', when: canForward, run: ({ ui }, msg) => ui.forwardMessage(msg.chatId, msg) },
  { icon: 'flag', label: 'chat.report', when: canTravel, run: ({ ui }, msg) => ui.reportMessage(msg.chatId, msg) },
  {
    icon: 'file',
    label: 'chat.copy',
    // A text message has this row whatever its text holds, hence the fallback to an empty string
    // in `run`. Other kinds need words, such as the caption of a photo.
    when: (_view, { kind, text }) => kind === 'text' || (!!text && kind !== 'capsule'),
    run: (_view, { text }) => copyAndTell(text ?? '', 'Message copié'),
  },
  {
    icon: 'globe',
    label: 'traduction.action',
    when: (_view, { deleted, kind, text }) => !deleted && kind !== 'capsule' && !!text?.trim(),
    run: (view, msg) => traduireMessage(view.ui, view, msg),
  },
  {
    icon: 'refresh',
    label: 'chat.retrySend',
    when: (_view, { state }) => state === 'queued' || state === 'failed',
    run: (view, msg) => retry(view, [msg]),
  },
  {
    icon: 'trash',
    label: (view, msg) => (isOwn(view, msg) ? 'chat.deleteMine' : 'chat.deleteLocal'),
    danger: true,
    // Asks the same question as the label, so that what is done matches what the row says.
    run: (view, msg) => (isOwn(view, msg) ? view._deleteMenu(msg) : deleteMessage(view.ui, msg, false)),
  },
];

/** What can be done with a message. */
export function _actionsFor(view: ChatView, msg: Message): MessageAction[] {
  // A missing `when` yields undefined, which `??` turns into true, while a false stays false. With
  // `||` every refused row would come back.
  return OFFERS.filter(({ when }) => when?.(view, msg) ?? true).map(({ icon, label, danger, run }) => ({
    icon,
    // Read when it is shown: no pin is looked up for every message of a redraw
    get label() {
      return t(typeof label === 'string' ? label : label(view, msg));
    },
    danger,
    run: () => run(view, msg),
  }));
}

/**
 * Refusals that have their own text under `group.err.`; any other code, or an error without one,
 * gets the general message.
 */
const PIN_REFUSALS = ['droit_insuffisant', 'groupe_non_confirme'];
/** Messages whose pin is being set or taken down: a second press would do the opposite of the first. */
const pinning = new Set<string>();

async function togglePin(view: ChatView, { id, chatId }: Message): Promise<void> {
  // The set belongs to the module, so it also holds back a press that comes from another view.
  if (pinning.has(id)) return toast(t('group.changing'));
  pinning.add(id);
  try {
    // The same call pins and unpins; only its result tells which of the two happened.
    const pinned = await tellWaiting(() => view.app.pinMessage(chatId, id));
    toast(t(pinned ? 'toast.pinned' : 'toast.unpinned'), 'success');
  } catch (error) {
    const { code = '' } = error as { code?: string };
    toast(t(PIN_REFUSALS.includes(code) ? `group.err.${code}` : 'chat.pinFailed'), 'error');
    return;
  } finally {
    // Runs after success and after the return in the catch alike. An id left in the set would
    // block this message's pin until the page is loaded again.
    pinning.delete(id);
  }
  view.updateEntete();
  view.renderMessages();
}

/** Sends again what has not left. */
export async function retry(view: ChatView, messages: readonly Message[]): Promise<void> {
  const { app } = view;
  toast(t('toast.retrying'));
  // Failed messages are retried one by one, while queued ones leave with a single flush of the
  // outbox. Of three messages with one failed, one is retried, and as 1 < 3 the flush follows; if
  // all had failed there would be no flush.
  const failed = messages.filter(({ state }) => state === 'failed');
  try {
    // One after the other, in the order of the list. The first that throws ends the loop and skips
    // the flush too.
    for (const { id, chatId } of failed) await app.retryMessage(chatId, id);
    if (failed.length < messages.length) await app._flushOutbox(null, { force: true });
  } catch (error) {
    console.warn('[kelvo] nouvel envoi impossible', error); // its state says so
  }
  // Stands after the catch, so the list shows the new states even when the attempt broke off.
  view.renderMessages(true);
}

/**
 * Closes the panel that was opened last, which keeps two from standing side by side. Does nothing
 * until the first one opens.
 */
let closeReactions = () => {};

/** Offers the quick reactions. */
export function _quickReact(view: ChatView, msg: Message): void {
  closeReactions(); // the button may be pressed twice before a click counts as one outside
  const choice = (emoji: string) =>
    el('button', {
      type: 'button',
      'aria-pressed': String(!!msg.reactions?.[emoji]?.includes(view.app.me!.id)),
      text: emoji,
      on: {
        click() {
          // The panel goes first; the reaction is not waited for.
          close();
          void reactToAll(view, [msg], emoji);
        },
      },
    });
  const panel = el(
    'div',
    { className: 'emoji-panel', role: 'group', 'aria-label': t('chat.react') },
    QUICK_REACTIONS.map(choice),
  );
  panel.addEventListener('keydown', onEscape(close));
  // Presses inside the panel are left to its buttons.
  const onClick = (event: Event) => {
    if (!panel.contains(event.target as Node)) close();
  };
  document.body.append(panel);
  const releaseFocus = holdFocus(panel);
  // Escape is listened for on the panel itself, so the focus has to be inside it for the key to
  // arrive.
  panel.querySelector('button')?.focus();
  // Waits for the next task, when the press that opened the panel is over. A panel closed before
  // then gets no listener, since `close` has already run and nothing would remove it.
  setTimeout(() => panel.isConnected && document.addEventListener('click', onClick, true));
  closeReactions = close;

  // Declared as a function so that the buttons and listeners above can refer to it. The listener
  // comes off only when the same function and the same capture flag are given as when it was
  // added.
  function close(): void {
    document.removeEventListener('click', onClick, true);
    panel.remove();
    releaseFocus();
  }
}

/** Opens the editor of an own message. */
export function _editMessage(view: ChatView, msg: Message): void {
  const field = el('textarea', { value: msg.text, rows: 4, dir: 'auto' });
  // Runs after the editor has gone, so a toast is the only sign of how it ended. A result that is
  // falsy without an error is passed over in silence.
  const save = async (text: string) => {
    try {
      const edited = await view.app.editMessage(msg.chatId, msg.id, text);
      if (edited) toast(t('toast.messageEdited'), 'success');
    } catch (error) {
      console.warn('[kelvo] modification impossible', error);
      toast(t('toast.change-refused'), 'error');
    }
  };
  openModal({
    title: t('chat.edit'),
    body: el('label', { className: 'field' }, el('span', { className: 'field__label', text: 'Nouveau texte' }), field),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      {
        label: t('modal.save'),
        className: 'btn--primary',
        onClick: () => {
          // Only blanks at the end are cut, and the limit applies to what is left. "Salut" with a
          // line break added equals the old text and sends nothing.
          const text = field.value.trimEnd();
          if (text.length > TEXT_MAX) {
            toast(t('chat.tooLong'), 'error');
            return false;
          }
          // An emptied field changes nothing either: it is no way to delete the message.
          if (text && text !== msg.text) void save(text); // closed at once: it still has to reach everyone
        },
      },
    ],
  });
  // Once the modal is open, the caret goes behind the last character, ready to write on.
  field.focus();
  field.setSelectionRange(field.value.length, field.value.length);
}

/** Deletes an own message for everyone, after asking. */
export function _deleteMenu({ ui }: ChatView, msg: Message): void {
  void ui.confirmDeleteMessage(msg.chatId, msg);
}
