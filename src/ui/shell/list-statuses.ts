// The statuses that hold, above the conversations. Loaded for those who want to see them there.
import { type StatutsDeConversation, statutsActifsParConversation } from '../../core/extras/statuts.ts';
import type { App } from '../../core/store/store.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { type AvatarEntity, avatar, el, icon } from '../kit/dom.ts';
import type { Piece } from './list-drawing.ts';
import { isGroup } from './list-rows.ts';
import { openStatusAudience } from './tools.ts';
import type { Ui } from './ui.ts';
import { openLoaded } from './waiting.ts';

/** One entry a conversation, of the messages in memory: the rail never reads the disk. */
function statutsPourAccueil(app: App): StatutsDeConversation[] {
  // The set keeps a conversation that is in both lists from giving two entries. Archived
  // conversations take part too.
  const ids = new Set([...app.chatsList(), ...app.archivedChats()].map(({ id }) => id));
  return statutsActifsParConversation(Array.from(ids, chatId => ({ chatId, messages: app.messagesOf(chatId) })));
}

/**
 * The texts are settled before drawing, because the bubbles also serve as the view of the piece: a
 * new name, colour or count shows there.
 */
interface Bubble {
  chatId: ChatId;
  author: AvatarEntity;
  name: string;
  title: string;
  colour: string;
  count: number;
}

/**
 * An author who is neither the user nor a known contact goes by the id. In a group the bubble
 * bears the group's name and the title adds the author, as in "Classe · Ana"; elsewhere both are
 * the author's name. The conversation must still be in the store, since it is read without a
 * check.
 */
function bubbleOf({ me, chats, contacts }: App, { chatId, statut, auteurId, nombre }: StatutsDeConversation): Bubble {
  const { name, avatar } = (auteurId === me?.id ? me : contacts.get(auteurId)) ?? {};
  const author = { id: auteurId, name: name || auteurId, avatar };
  const chat = chats.get(chatId)!;
  const group = isGroup(chat) ? chat.name || t('nav.groups') : '';
  const title = group ? `${group} · ${author.name}` : author.name;
  return { chatId, author, name: group || author.name, title, colour: statut.couleur, count: nombre };
}

/** The rail as a piece of the home list; null while no status holds. */
export function statusRail(ui: Ui): Piece | null {
  const bubbles = statutsPourAccueil(ui.app).map(entry => bubbleOf(ui.app, entry));
  return bubbles.length ? { key: 'statuts', view: bubbles, draw: () => renderStatutsRail(ui, bubbles) } : null;
}

/**
 * The first bubble is for publishing and is no status: it has no colour, which gives its ring the
 * class is-new, and its count stays 0. The module that shows statuses is imported at the press,
 * not with the rail.
 */
function renderStatutsRail(ui: Ui, bubbles: readonly Bubble[]): HTMLElement {
  const show = (chatId: ChatId) =>
    openLoaded(import('../extras/statuts.ts'), ({ ouvrirStatutsActifs }) => ouvrirStatutsActifs(ui, chatId));
  // The count becomes a badge from 2 on, since a single status is already told by the bubble
  // itself.
  const item = (key: string, title: string, name: string, colour: string | null, run: () => unknown, ring: Element, count = 0) =>
    el(
      'li',
      { dataset: { key } },
      el(
        'button',
        {
          type: 'button',
          className: 'statuts-rail__bubble',
          title,
          dataset: colour ? { statut: colour } : {},
          on: { click: run },
        },
        el('span', { className: `statuts-rail__ring${colour ? '' : ' is-new'}`, 'aria-hidden': 'true' }, ring),
        el('span', { className: 'statuts-rail__name', dir: 'auto', text: name }),
        count > 1 && el('span', { className: 'badge', text: count }),
      ),
    );
  const words = t('statut.audience.publishBubble');
  return el(
    'ul',
    { className: 'statuts-rail', 'aria-label': t('list.statutsRail') },
    item('publish', words, words, null, () => openStatusAudience(ui), icon('plus')),
    bubbles.map(({ chatId, title, name, colour, author, count }) =>
      item(chatId, title, name, colour, () => show(chatId), avatar(author), count),
    ),
  );
}
