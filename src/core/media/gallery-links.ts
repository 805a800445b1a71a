// The links of a conversation, as its gallery lists them.
import type { Message } from '../store/types.ts';

export interface GalleryLink {
  url: string;
  domaine: string;
  /** The words around it. */
  extrait: string;
  message: Message;
}

/** Of one text. */
const LIENS_MAX = 5;
/** So many finds are looked at: a text of nothing but the same link, or of broken ones, is not read to its end. */
const FINDS_MAX = 100;
const LINK = /(?<![a-z0-9_@])https?:\/\/[^\s<>"']*/gi;
const PONCTUATION_FINALE = '.,;:!?\u2026\u00bb\u201d\u2019';
const FERMANTS: Record<string, string> = { ')': '(', ']': '[', '}': '{' };
const BEFORE = 24;
const AFTER = 56;

/** A link without what the sentence around it has put at its end: marks, and brackets that it did not open. */
export function nettoyerLien(brut: string): string {
  // Counted once: a text of nothing but brackets must not take a pass for each of them
  const count = (sign: string) => brut.split(sign).length;
  const balance = new Map(Object.entries(FERMANTS).map(([closing, opening]) => [closing, count(closing) - count(opening)]));
  let end = brut.length;
  for (; end > 0; end--) {
    const last = brut[end - 1]!;
    const surplus = balance.get(last) ?? 0;
    if (PONCTUATION_FINALE.includes(last)) continue;
    if (!(last in FERMANTS) || surplus <= 0) break;
    balance.set(last, surplus - 1);
  }
  return brut.slice(0, end);
}

/** By which two links are told apart. */
export const cleLien = (url: string): string => (URL.canParse(url) ? new URL(url).href : url);

export const domaineLien = (url: string): string => (URL.canParse(url) ? new URL(url).hostname.replace(/^www\./i, '') : url);

/** The links of a text, each once. */
export function extraireLiens(texte: unknown): string[] {
  const links = new Map<string, string>();
  if (typeof texte !== 'string') return [];
  let finds = 0;
  for (const [raw] of texte.matchAll(LINK)) {
    if (++finds > FINDS_MAX) break;
    const url = nettoyerLien(raw);
    if (!URL.canParse(url) || links.has(cleLien(url))) continue;
    links.set(cleLien(url), url);
    if (links.size === LIENS_MAX) break;
  }
  return [...links.values()];
}

export function extraitLien(texte: string, url: string): string {
  const plain = texte.replace(/\s+/g, ' ').trim();
  const at = plain.indexOf(url);
  if (at < 0) return plain || url;
  const start = Math.max(0, at - BEFORE);
  const end = Math.min(plain.length, at + url.length + AFTER);
  return (start > 0 ? '…' : '') + plain.slice(start, end) + (end < plain.length ? '…' : '');
}

/** The links of messages, each with the first that holds it; `known` remembers them from one call to the next. */
export function collecterLiens(messages: readonly Message[], known = new Set<string>()): GalleryLink[] {
  return messages.flatMap(message =>
    extraireLiens(message.text)
      .filter(url => !known.has(cleLien(url)) && known.add(cleLien(url)))
      .map(url => ({ url, domaine: domaineLien(url), extrait: extraitLien(message.text, url), message })),
  );
}
