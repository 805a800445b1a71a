/** Bookmarks: the window that lists them, and the mark itself. */
import { basculerSignet, lireSignets, retirerSignet, type Signet } from '../../core/extras/signets.ts';
import type { Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { el, icon, type ModalHandle, openModal, redraw, removeButton, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const DAY = new Intl.DateTimeFormat('fr-FR', { day: '2-digit', month: '2-digit', year: '2-digit' });

/** Marks a message or unmarks it, and says which. */
export async function basculerSignetMessage(ui: Ui, chatId: ChatId, message: Message | string): Promise<boolean | null> {
  // Callers may hold the message or its id alone.
  const id = typeof message === 'string' ? message : message?.id;
  // Three outcomes: true for marked, false for unmarked, null for neither. An error leaves the
  // null in place, so it gets the same warning as a message that was not found.
  let isMarked: boolean | null = null;
  try {
    isMarked = await basculerSignet(ui.app, chatId, id);
  } catch (error) {
    console.warn('[kelva] signet non enregistré', error);
  }
  if (isMarked === null) toast(t('signets.notFound'), 'warning');
  else if (isMarked) toast(t('signets.saved'), 'success');
  else toast(t('signets.removed'));
  return isMarked;
}

/** Lists what is marked, the newest first. */
export async function ouvrirSignets(ui: Ui): Promise<ModalHandle> {
  let signets: Signet[] = await lireSignets().catch(() => []); // an empty window
  const body = el('div', { className: 'kept' });
  // Refers to `row`, which is declared below; this works because the first call comes after that
  // declaration.
  const draw = () =>
    redraw(
      body,
      el('p', { className: 'kept__head', role: 'status' }, icon('book'), t('signets.count', { n: signets.length })),
      signets.length
        ? el('div', { className: 'kept__list', dataset: { key: 'list' } }, signets.map(row))
        : el('div', { className: 'kept__empty' }, icon('book'), el('p', { text: t('signets.empty') })),
    );
  const row = (signet: Signet) => {
    const { chatId, messageId, ts, auteur, apercu } = signet;
    const open = () => {
      handle.close();
      ui.openChat(chatId, messageId).catch(() => {}); // the conversation may be gone
    };
    const remove = async () => {
      // A failure is turned into 0, the same as nothing removed: the row stays and no toast claims
      // otherwise.
      const removed = await retirerSignet(chatId, messageId).catch(() => 0); // it stays on view
      if (!removed) return;
      // Compares the objects themselves. Filtering keeps the same objects, so a row drawn earlier
      // still finds its own mark after others have gone.
      signets = signets.filter(one => one !== signet);
      draw();
      toast(t('signets.removed'));
    };
    // The key joins both ids, since one conversation can have several marks.
    return el(
      'div',
      { className: 'kept__row', dataset: { key: `${chatId} ${messageId}` } },
      el(
        'button',
        { type: 'button', className: 'kept__open', dataset: { key: 'open' }, on: { click: open } },
        el(
          'span',
          { className: 'kept__line' },
          el('strong', { dir: 'auto', text: auteur || t('signets.notFound') }),
          el('small', { text: dateSignet(ts) }),
        ),
        el('span', { className: 'kept__text', dir: 'auto', text: apercu || t('signets.notFound') }),
        el(
          'small',
          { className: 'kept__line' },
          icon('chat'),
          el('span', { dir: 'auto', text: ui.app.chats.get(chatId)?.name || chatId }),
          el('b', { text: t('signets.open') }),
        ),
      ),
      removeButton(t('signets.remove'), 'close', remove),
    );
  };
  // Fills the body before the window opens with it. `handle` does not exist yet at this point,
  // which is fine because a row reads it only when pressed.
  draw();
  const handle = openModal({ title: t('signets.title'), body });
  return handle;
}

/**
 * Gives an empty text for a time that cannot be shown, since `format` throws a RangeError on an
 * invalid date and one bad mark would then stop the whole list.
 */
function dateSignet(ts: unknown): string {
  // Anything but a positive number becomes NaN and so an invalid date. The test below also catches
  // numbers beyond the range of `Date`, such as 9e15, whose limit is 8.64e15.
  const date = new Date(typeof ts === 'number' && ts > 0 ? ts : Number.NaN);
  return Number.isNaN(date.getTime()) ? '' : DAY.format(date);
}
