/*
 * Builds a group of checkboxes over one set of chosen ids. A tick changes the set, and `renew`
 * then brings every box in line with it, so the set alone decides what is ticked and what is
 * disabled. The caller reads the choice through `chosen` and empties it through `clear`.
 */
import type { Chat } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { avatar, el, fieldGroup } from '../kit/dom.ts';
import { chatName, faceOf } from '../shell/list-rows.ts';

interface Recipients {
  element: HTMLElement;
  /** In the order in which they were ticked. */
  chosen: () => ChatId[];
  clear: () => void;
}

/** Conversations to tick, `max` at most; what is ticked can always be taken back. */
export function recipients(
  chats: readonly Chat[],
  { label, max, tooMany }: { label: string; max: number; tooMany: () => void },
): Recipients {
  // A set keeps the order of insertion: an id that is unticked and ticked again moves to the end.
  const chosen = new Set<ChatId>();
  const boxes = new Map<ChatId, HTMLInputElement>();
  const renew = () => {
    for (const [id, box] of boxes) {
      box.checked = chosen.has(id);
      // Only boxes without a tick are disabled at the limit; a ticked one stays usable, or a full
      // choice could not be changed.
      box.disabled = chosen.size >= max && !box.checked;
    }
  };
  const row = (chat: Chat) => {
    const { id } = chat;
    const toggle = () => {
      // `delete` tells whether the id was there, so one call both unticks and decides whether to
      // add.
      if (!chosen.delete(id)) chosen.add(id);
      renew();
    };
    const box = el('input', { type: 'checkbox', on: { change: toggle } });
    boxes.set(id, box);
    const picture = avatar(faceOf(chat));
    picture.ariaHidden = 'true';
    // A disabled box raises no `change`, so a refused press is noticed on the label around it.
    return el(
      'label',
      { className: 'choice contact-choice', on: { click: () => box.disabled && tooMany() } },
      box,
      picture,
      el('span', { className: 'contact-choice__text' }, el('span', { dir: 'auto', text: chatName(chat) })),
    );
  };
  const element = fieldGroup(
    label,
    chats.length
      ? el('div', { className: 'contact-choices recipients' }, chats.map(row))
      : el('p', { className: 'note', text: t('paquets.noChats') }),
  );
  const clear = () => {
    chosen.clear();
    renew();
  };
  // A copy, so a caller's list does not change with later ticks.
  return { element, chosen: () => [...chosen], clear };
}
