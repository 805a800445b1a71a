// The text of a bubble, with its links, emoji and search marks.
import { segmentsMentions } from '../../core/conversation/mentions.ts';
import { decouperTexteEmojis, estEmojiSegment, estEmojiSeul } from '../../core/media/emoji-texte.ts';
import type { Message } from '../../core/store/types.ts';
import { breakable, el, endOf, surligne } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import { rowOf } from './kinds.ts';

const LINK = /(?:https?:\/\/|www\.)[^\s<>"']+/gi;
/** It belongs to the sentence around the address. Looked for from its beginning alone, or a long row of "!" takes seconds. */
const END_OF_SENTENCE = /(?<![.,;:!?)\]])[.,;:!?)\]]+$/;

/** Links, emoji and names stand out in this much of a text: what follows is read as it is, and no length makes a conversation slow. */
const RICH_MAX = 4000;
/** No emoji is longer. */
const EMOJI_MAX = 64;

/** What stands in a message's bubble. */
export function _bubbleContent(view: ChatView, msg: Message): HTMLElement {
  const { card } = rowOf(msg);
  if (card) return card(view, msg);
  if (msg.kind === 'voice') return view._voiceContent(msg);
  if (msg.attachment) return view._attachmentContent(msg);
  if (msg.mentions?.length) return _mentionContent(view, msg);
  return words(view, 'bubble__texte', msg.text, _richText(view, msg.text || view._quoteText(msg)));
}

/** Someone's text in its pieces, quick to draw however long it is. */
export function words(view: ChatView, className: string, text: string, ...pieces: Node[]): HTMLElement {
  const element = el('span', { className }, pieces);
  view._emojifier(element, text);
  return breakable(element);
}

/** Whether an id is the user's own, however a peer writes it. */
export function cites({ app }: ChatView, id: string): boolean {
  return id.toLowerCase() === app.me?.id.toLowerCase();
}

function _mentionContent(view: ChatView, msg: Message): HTMLElement {
  const { text, mentions = [] } = msg;
  const end = endOf(text, RICH_MAX);
  // Of two people with one name both are meant
  const mine = new Set(mentions.filter(({ id }) => cites(view, id)).map(({ nom }) => nom.toLowerCase()));
  const pieces = segmentsMentions(text.slice(0, end), mentions).map(({ texte, mention }) =>
    mention
      ? el('span', { className: `mention${mine.has(mention.nom.toLowerCase()) ? ' is-me' : ''}`, text: texte })
      : _richText(view, texte),
  );
  return words(view, 'bubble__texte', text, ...pieces, new Text(text.slice(end)));
}

/** The addresses that stand out in a text. */
export function* addresses(text: string): Generator<{ address: string; index: number }> {
  const limit = endOf(text, RICH_MAX);
  for (const { 0: found, index } of text.slice(0, limit).matchAll(LINK)) {
    if (index + found.length === limit && /^\S/.test(text.slice(limit))) return; // half an address leads elsewhere
    const address = found.replace(END_OF_SENTENCE, '');
    if (/[/.][^/.]/.test(address)) yield { address, index }; // a prefix alone leads nowhere
  }
}

/** A text with its links and search marks. */
export function _richText(view: ChatView, text: string): DocumentFragment {
  const fragment = document.createDocumentFragment();
  let end = 0;
  for (const { address, index } of addresses(text)) {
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
  const whole = (text || root.textContent).trim();
  if (whole.length <= EMOJI_MAX && estEmojiSeul(whole)) root.classList.add('bubble__texte--emoji-seul');
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  let left = RICH_MAX;
  for (let node = walker.nextNode() as Text | null; node && left > 0; node = walker.nextNode() as Text | null) {
    const end = endOf(node.data, left);
    left -= node.length;
    if (end < node.length) node.splitText(end);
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
