import { segmentsMentions } from '../../core/conversation/mentions.ts';
import { decouperTexteEmojis, estEmojiSegment, estEmojiSeul } from '../../core/media/emoji-texte.ts';
import type { Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { el, fmtBytes, fmtDuration, icon, surligne } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import { rowOf } from './kinds.ts';

const LIEN = /(?:https?:\/\/|www\.)[^\s<>"']+/gi;
/** It belongs to the sentence around the address. Looked for from its beginning alone, or a long row of "!" takes seconds. */
const FIN_DE_PHRASE = /(?<![.,;:!?)\]])[.,;:!?)\]]+$/;

/** What stands in a message's bubble. */
export function _bubbleContent(view: ChatView, msg: Message): HTMLElement {
  const { card } = rowOf(msg);
  if (card) return card(view, msg);
  if (msg.attachment) return fichier(msg);
  if (msg.mentions?.length) return _mentionContent(view, msg);
  const content = texte(_richText(view, msg.text || view._quoteText(msg)));
  view._emojifier(content, msg.text);
  return content;
}

const texte = (...pieces: Node[]) => el('span', { className: 'bubble__texte', dir: 'auto' }, pieces);

/** A file by its name and size. */
function fichier({ kind, attachment }: Message): HTMLElement {
  const { name, size, duration } = attachment!;
  const isVoice = kind === 'voice';
  const facts = [fmtBytes(size), duration && fmtDuration(duration)].filter(Boolean).join(' · ');
  return el(
    'div',
    { className: 'file-line' },
    icon(isVoice ? 'mic' : kind === 'image' ? 'image' : 'file'),
    el('div', {}, el('strong', { dir: 'auto', text: isVoice ? t('chat.voice') : name }), el('small', { text: facts })),
  );
}

/** Whether an id is the user's own, however a peer writes it. */
export function cite({ app }: ChatView, id: string): boolean {
  return id.toLowerCase() === app.me?.id.toLowerCase();
}

function _mentionContent(view: ChatView, msg: Message): HTMLElement {
  const pieces = segmentsMentions(msg.text, msg.mentions).map(({ texte, mention }) =>
    mention ? el('span', { className: `mention${cite(view, mention.id) ? ' is-me' : ''}`, text: texte }) : _richText(view, texte),
  );
  const content = texte(...pieces);
  view._emojifier(content, msg.text);
  return content;
}

/** A text with its links and search marks. */
export function _richText(view: ChatView, text: string): DocumentFragment {
  const fragment = document.createDocumentFragment();
  let end = 0;
  for (const { 0: found, index } of text.matchAll(LIEN)) {
    const address = found.replace(FIN_DE_PHRASE, '');
    if (!/[/.][^/.]/.test(address)) continue; // a prefix alone leads nowhere
    fragment.append(_textWithMatches(view, text.slice(end, index)), link(address));
    end = index + address.length;
  }
  fragment.append(_textWithMatches(view, text.slice(end)));
  return fragment;
}

function link(address: string): HTMLElement {
  const href = /^www\./i.test(address) ? `https://${address}` : address;
  return el('a', { className: 'bubble__link', href, target: '_blank', rel: 'noopener noreferrer', text: address });
}

function _textWithMatches({ searchQuery }: ChatView, text: string): DocumentFragment {
  return surligne(text, searchQuery);
}

/** Enlarges the emoji of an element, and marks a text that is one emoji alone. */
export function _emojifier(_view: ChatView, root: HTMLElement | null, text = ''): void {
  if (!root) return;
  if (estEmojiSeul(text || root.textContent)) root.classList.add('bubble__texte--emoji-seul');
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    if (estEmojiSegment(node.data) && !node.parentElement?.closest('a, .emoji-txt')) found.push(node);
  }
  for (const node of found) {
    node.replaceWith(
      ...decouperTexteEmojis(node.data).map(({ texte, emoji }) =>
        emoji ? el('span', { className: 'emoji-txt', text: texte }) : texte,
      ),
    );
  }
}
