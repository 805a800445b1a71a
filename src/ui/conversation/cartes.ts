/*
 * Turns messages into the small pieces that the conversation shows: a short quote, the delivery
 * mark, a call's line, and the cards of capsules, deadlines and announcements. The builders work
 * out flags and words from the message first, then return a fresh element, where a false or empty
 * child stands for a part that is left out. They keep no state, so a change shows once the element
 * is built again. The contact picker is the exception: it reads contacts through the view, sends,
 * and scrolls.
 */
import { capsuleOuverte, libelleRestantCapsule, restantCapsule } from '../../core/extras/capsule.ts';
import type { Message, MessageState } from '../../core/store/types.ts';
import { echeancePassee, libelleEcheance } from '../../core/study/echeance.ts';
import { getLanguage, t } from '../../i18n/index.ts';
import { el, fmtDuration, fmtTime, icon, openActionSheet, toast } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';

/**
 * Counted in UTF-16 units, as `slice` counts them.
 */
const QUOTED_ANNOUNCEMENT = 120;

/** What a message without a text of its own comes to, by kind. */
const CITATIONS = new Map<string, (msg: Message) => string | null | undefined>([
  ['contact', () => t('chat.contactShared')],
  ['position', () => t('chat.positionShared')],
  ['echeance', ({ echeance }) => echeance?.titre || t('echeance.title')],
  ['sondage', ({ sondage }) => sondage?.question || t('sondage.title')],
  ['quiz', ({ quiz }) => quiz?.titre || t('quiz.title')],
  ['disponibilite', ({ disponibilite }) => disponibilite?.titre || t('dispo.title')],
  ['planning', ({ planning }) => planning?.titre || t('planning.title')],
  ['statut', ({ statut }) => statut?.texte || t('statut.title')],
  ['devoir', ({ devoir }) => devoir?.titre || t('devoirs.title')],
  ['devoir-rendu', ({ attachment }) => attachment?.name || t('devoirs.renduFait')],
  ['paquet-fiches', ({ paquet }) => paquet?.titre || t('paquets.menu')],
  ['tache', ({ tache }) => tache?.titre || t('taches.menu')],
  ['reunion', ({ reunion }) => reunion?.titre || t('reunions.title')],
  ['quiz-reponse', () => ''],
  ['disponibilite-reponse', () => ''],
  ['vote', () => t('sondage.title')],
  ['sondage-clos', () => t('sondage.title')],
  ['image', () => t('chat.photo')],
  ['file', ({ attachment }) => attachment?.name || t('chat.file')],
]);

/** A message in a few words. */
export function _quoteText(_view: ChatView, msg: Message): string {
  const { kind, text, capsule } = msg;
  // A sealed capsule gives only the general label, so quoting it can't reveal its text early.
  if (kind === 'capsule') return (capsuleOuverte(capsule) && capsule?.texte) || t('capsule.preview');
  // The cut may fall inside an emoji. If one takes places 119 and 120, `slice` keeps its first
  // half alone; the pattern drops that half and 119 units remain.
  if (kind === 'annonce') return (text ?? '').slice(0, QUOTED_ANNOUNCEMENT).replace(/[\uD800-\uDBFF]$/, '');
  // An empty text falls through to the table. There `??` keeps the empty string of 'quiz-reponse'
  // as it is, while a kind without a row gets the voice label.
  return text || (CITATIONS.get(kind)?.(msg) ?? t('chat.voice'));
}

const STATES: Record<MessageState, { icone: string; classe?: string; libelle: string }> = {
  sending: { icone: 'check', libelle: 'envoi…' },
  queued: { icone: 'check', libelle: 'en file' },
  sent: { icone: 'check', libelle: 'envoyé' },
  delivered: { icone: 'checks', libelle: 'reçu' },
  read: { icone: 'checks', classe: 'is-read', libelle: 'lu' },
  failed: { icone: 'close', classe: 'is-failed', libelle: 'échec' },
};

/** A tooltip, with the road that the message took. */
export function withPath(texte: string, { via }: Message): string {
  return via ? `${texte} · ${t(`chat.via.${via}`)}` : texte;
}

/** How far an own message has come. */
export function _statusLine(_view: ChatView, msg: Message): HTMLElement {
  // A state that the table doesn't know is drawn as sent.
  const { icone, classe, libelle } = STATES[msg.state] ?? STATES.sent;
  return el(
    'div',
    { className: 'msg__foot', title: withPath(libelle, msg) },
    el('span', { className: ['msg__state', classe].filter(Boolean).join(' '), role: 'img', 'aria-label': libelle }, icon(icone)),
    fmtTime(msg.ts),
    !!msg.editedAt && ` · ${t('chat.edited')}`,
  );
}

/** A call's line in the list. */
export function _callNode(_view: ChatView, msg: Message): HTMLElement {
  const { id, ts, text, call } = msg;
  // With a call record, any outcome but 'ended' counts as missed, 'busy' included. Without one,
  // the words of the text decide, in French or English.
  const isMissed = call ? call.outcome !== 'ended' : /manqu|missed/i.test(text);
  // `??` respects a recorded false; the text is consulted only when the record doesn't say.
  const isVideo = call?.video ?? /vid[eé]o/i.test(text);
  // The first entry becomes the bold title and the later ones follow it, each after a dot, so the
  // order of the pushes is the order on screen.
  const words = [call ? callTitle(msg) : text || t('call.audio')];
  if (call?.role && !call.group) words.push(t(call.role === 'caller' ? 'call.dirOutgoing' : 'call.dirIncoming'));
  if (call && call.duration > 0) words.push(fmtDuration(call.duration));
  const [main, ...details] = words;
  return el(
    'div',
    { className: `call-log${isMissed ? ' is-missed' : ''}`, dataset: { msg: id }, title: text },
    el('span', { className: 'call-log__badge' }, icon(isVideo ? 'video' : 'phone')),
    el('span', { className: 'call-log__label' }, el('strong', { text: main }), ...details.map(detail => ` · ${detail}`)),
    el('time', { text: fmtTime(ts) }),
  );
}

function callTitle({ call }: Message): string {
  // The assertion rests on `_callNode`, which asks for a title only when there is a call. The
  // outcome is tested before the group, so a missed group call reads as missed.
  const { outcome, group, participants, video } = call!;
  if (outcome === 'missed') return t('call.missed');
  if (outcome === 'busy') return t('call.unanswered');
  if (group) return t('call.group', { n: participants ?? 0 });
  return t(video ? 'call.video' : 'call.audio');
}

/** A time capsule. While it is sealed nothing of it shows, not even its length. */
export function _capsuleContent(_view: ChatView, { capsule }: Message): HTMLElement {
  const isOpen = capsuleOuverte(capsule);
  const restant = restantCapsule(capsule);
  // A function, so that `capsule!` is read only in the branch for an open capsule.
  const date = () => new Date(capsule!.openAt).toLocaleString(getLanguage() === 'en' ? 'en-GB' : 'fr-FR');
  return el(
    'div',
    { className: `capsule-card${isOpen ? '' : ' is-sealed'}` },
    head(isOpen ? 'eye' : 'lock', t(isOpen ? 'capsule.opened' : 'capsule.sealed')),
    isOpen && el('small', { text: t('capsule.opensAt', { date: date() }) }),
    isOpen && el('p', { dir: 'auto', text: capsule?.texte }),
    restant > 0 && el('small', { text: t('capsule.opensIn', { restant: libelleRestantCapsule(restant) }) }),
    !isOpen && el('p', { text: t('capsule.sealedContent') }),
  );
}

const head = (pictogram: string, titre: string) =>
  el('div', { className: 'card-head' }, icon(pictogram), el('strong', { dir: 'auto', text: titre }));

/** A deadline. */
export function _echeanceContent(_view: ChatView, { echeance, text }: Message): HTMLElement {
  // A missing or unreadable date becomes 0, which means no date. Without the test for `quand > 0`
  // below, 0 would be taken for an instant in 1970 and could be marked as past.
  const quand = Number(echeance?.quand) || 0;
  const isPast = quand > 0 && echeancePassee(quand);
  const { texte } = libelleEcheance(quand);
  return el(
    'div',
    { className: `echeance${isPast ? ' is-passee' : ''}` },
    head('clock', echeance?.titre || text),
    texte && el('small', { text: texte }),
    echeance?.details && el('p', { dir: 'auto', text: echeance.details }),
    isPast && el('span', { className: 'chip is-warning', text: t('echeance.passee') }),
  );
}

/** An announcement. */
export function _annonceContent(_view: ChatView, { text }: Message): HTMLElement {
  return el('div', { className: 'annonce' }, head('bell', t('annonce.label')), el('p', { dir: 'auto', text }));
}

/** Lets the user choose a contact whose card to send. */
export function openContactPicker(view: ChatView): void {
  // The conversation is fixed here: the user may open another one before choosing, and the card
  // must still go to this one.
  const { app, chatId } = view;
  if (!chatId) return;
  const contacts = app.contactsList().filter(({ added }) => added);
  if (!contacts.length) {
    toast(t('contacts.emptyTitle'), 'warning');
    return;
  }
  const send = async (contactId: string) => {
    // A failed sending ends in a toast, and the list isn't scrolled.
    try {
      await app.sendContact(chatId, contactId);
    } catch (error) {
      toast((error as Error).message, 'error');
      return;
    }
    // Sending takes time; if another conversation is open by now, its reader must not be moved.
    if (view.chatId === chatId) view.scrollToBottom();
  };
  openActionSheet({
    title: t('chat.contactPick'),
    items: contacts.map(({ id, name }) => ({ icon: 'contacts', label: name || id, hint: id, onSelect: () => send(id) })),
  });
}
