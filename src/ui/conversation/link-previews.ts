// Cards of the addresses in a text, filled with what the server has read there.
import type { Preview } from '../../core/transport/answers.ts';
import { trimmed } from '../../core/transport/reading.ts';
import { t } from '../../i18n/index.ts';
import { $$, el, setChildren } from '../kit/dom.ts';
import { addresses } from './bubble.ts';
import type { ChatView } from './chat.ts';

/** What a page says of itself, as the server has read it. */
export interface LinkPreview {
  titre: string;
  description: string;
  domaine: string;
}

const CARDS_MAX = 2;
const ANSWER_AWAITED = 15_000;

/** What the server is asked for: no secret that the address carries. What follows "#" is meant for the page alone. */
function askedFor(address: string): URL | null {
  if (!/^https?:/i.test(address) || !URL.canParse(address)) return null;
  return Object.assign(new URL(address), { hash: '', username: '', password: '' });
}

/** Puts a card for each of the first two addresses of a text into its bubble. Nothing is fetched from the places they lead to. */
export function _placerApercusLiens(view: ChatView, bulle: HTMLElement | null, texte: string): void {
  if (!bulle || !texte) return;
  const placed = new Set<string>();
  for (const { address } of addresses(texte)) {
    const url = askedFor(address);
    if (!url || placed.has(address)) continue;
    placed.add(address);
    const domain = url.hostname.replace(/^www\./, '');
    const card = el('a', {
      className: 'lien-apercu is-chargement',
      href: address,
      target: '_blank',
      rel: 'noopener noreferrer',
      referrerPolicy: 'no-referrer',
      dataset: { key: address, apercu: url.href },
    });
    write(card, { titre: domain, description: '', domaine: t('chat.lienApercuChargement') }, domain);
    void view._remplirApercuLien(card, url.href, domain);
    bulle.append(card);
    if (placed.size === CARDS_MAX) return;
  }
}

function write(card: HTMLElement, { titre, description, domaine }: LinkPreview, name: string): void {
  const [first = '?'] = name;
  setChildren(
    card,
    el('span', { className: 'lien-apercu__mono', 'aria-hidden': 'true', text: first.toUpperCase() }),
    el(
      'span',
      { className: 'lien-apercu__corps' },
      el('strong', { dir: 'auto', text: titre }),
      description && el('small', { dir: 'auto', text: description }),
      el('span', { className: 'lien-apercu__domaine', text: domaine }),
    ),
  );
}

/** Fills a card from what is known of its address, at once or when the server has answered; never fails. */
export async function _remplirApercuLien(view: ChatView, carte: HTMLElement, url: string, domaine: string): Promise<void> {
  const known = view._apercusLiens.get(url);
  if (known instanceof Promise) return; // its answer fills every card of the address
  if (known) {
    fill(carte, known, domaine);
    return;
  }
  const request = ask(view, url);
  view._apercusLiens.set(url, request);
  const preview = await request;
  // Nothing learnt: the site may be back when the message is drawn again
  if (preview) view._apercusLiens.set(url, preview);
  else view._apercusLiens.delete(url);
  for (const card of $$('.lien-apercu', view.nodes.messages)) {
    if (card.dataset.apercu === url) fill(card, preview, domaine);
  }
}

/** What the server has read there; null without a word. */
async function ask({ app }: ChatView, url: string): Promise<LinkPreview | null> {
  try {
    const request = { method: 'POST', body: { url }, answerWithin: ANSWER_AWAITED };
    const answer = await app._net().api<Preview | null>('/api/lien-apercu', request);
    const { titre, description, domaine } = answer ?? {};
    const preview = { titre: trimmed(titre), description: trimmed(description), domaine: trimmed(domaine) };
    return preview.titre || preview.description ? preview : null;
  } catch {
    return null; // the card is a link all the same
  }
}

function fill(card: HTMLElement, preview: LinkPreview | null, domain: string): void {
  const name = preview?.domaine || domain;
  card.classList.remove('is-chargement');
  card.classList.toggle('is-indisponible', !preview);
  write(card, { titre: preview?.titre || domain, description: preview?.description ?? '', domaine: name }, name);
}
