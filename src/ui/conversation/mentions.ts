// Suggests members while a name is written after "@".
import { el, redraw } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';

/** A name that is being written: "@" at the beginning of a word, and what may stand in a name. */
const NAME_BEGUN = /(?<!\S)@([\p{L}\p{N} _'’-]{0,60})$/u;

/** Offers the members whose name begins with what is written after "@". */
export function _majMentions(view: ChatView): void {
  const { app, chatId, nodes, _mentionPanel: panel } = view;
  if (!panel) return;
  const chat = chatId ? app.chats.get(chatId) : undefined;
  const { value, selectionStart } = nodes.input;
  const end = selectionStart ?? value.length;
  const query = chat?.type === 'group' ? NAME_BEGUN.exec(value.slice(0, end))?.[1] : undefined;
  const begins = (nom: string) => nom.toLowerCase().startsWith(query!.toLowerCase());
  const members =
    chat && query !== undefined ? app._membresNommes(chat).filter(({ id, nom }) => id !== app.me?.id && begins(nom)) : [];
  if (!members.length) {
    view._cacherMentions();
    return;
  }
  view._mentionListe = members;
  view._mentionToken = { debut: end - query!.length, fin: end };
  redraw(
    panel,
    members.map(({ id, nom }) =>
      el(
        'button',
        {
          type: 'button',
          id: `mention-${id}`,
          className: 'mention-suggestion',
          role: 'option',
          tabIndex: -1,
          dataset: { key: id },
          on: {
            mousedown: ({ button }: MouseEvent) => {
              if (!button) view._choisirMention(view._mentionListe.findIndex(member => member.id === id));
            },
          },
        },
        el('strong', { dir: 'auto', text: `@${nom}` }),
      ),
    ),
  );
  panel.classList.remove('hidden');
  highlight(view, 0);
}

function highlight(view: ChatView, index: number): void {
  const { input } = view.nodes;
  view._mentionIndex = index;
  for (const [at, option] of [...view._mentionPanel!.children].entries()) {
    const isActive = at === index;
    option.classList.toggle('is-active', isActive);
    option.ariaSelected = String(isActive);
    if (!isActive) continue;
    option.scrollIntoView({ block: 'nearest' });
    input.setAttribute('aria-activedescendant', option.id);
  }
}

/** Goes to the next or previous suggestion, around the ends. */
export function _deplacerMention(view: ChatView, pas: 1 | -1): void {
  const { length } = view._mentionListe;
  if (length) highlight(view, (view._mentionIndex + pas + length) % length);
}

/** Writes the name of a suggestion into the text. */
export function _choisirMention(view: ChatView, index = view._mentionIndex): void {
  const { _mentionListe: members, _mentionToken: token } = view;
  const { input } = view.nodes;
  const member = members[index];
  if (!member || !token) return;
  const end = input.value[token.fin] === ' ' ? token.fin + 1 : token.fin;
  input.setRangeText(`${member.nom} `, token.debut, end, 'end');
  input.focus();
  view._onComposerInput();
  view._cacherMentions(); // the name may begin a longer one
}

/** Hides the suggestions. */
export function _cacherMentions(view: ChatView): void {
  const { _mentionPanel: panel, nodes } = view;
  if (!panel) return;
  panel.classList.add('hidden');
  nodes.input.removeAttribute('aria-activedescendant');
  Object.assign(view, { _mentionListe: [], _mentionIndex: -1, _mentionToken: null });
}

/** The keys of the field that belong to the suggestions while they are shown. */
export function takesKey(view: ChatView, { key }: KeyboardEvent): boolean {
  if (!view._mentionListe.length) return false;
  if (key === 'ArrowDown') view._deplacerMention(1);
  else if (key === 'ArrowUp') view._deplacerMention(-1);
  else if (key === 'Enter' || key === 'Tab') view._choisirMention();
  else if (key === 'Escape') view._cacherMentions();
  else return false;
  return true;
}
