/**
 * What the conversation shows of a kind of message. A new kind needs its row here, its row in `core/store/mail/payloads.ts`, and
 * its words for the home list in `ui/shell/message-words.ts`. Its card stands beside its form, in the room of its feature, drawn
 * with `card` of the kit.
 *
 * A card is drawn anew whenever the list is, and `ui/kit/redraw.ts` changes only what differs: a card gives each of its controls a
 * `data-key`, keeps no state, and asks the view for `renderMessages()` when something else than its own message has changed.
 */
import { capsuleChange } from '../../core/extras/capsule.ts';
import { withName } from '../../core/store/people/contacts.ts';
import type { Message } from '../../core/store/types.ts';
import type { Kind } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { carteDisponibilite } from '../coordination/disponibilite.ts';
import { carteReunion, reunionChange } from '../coordination/reunions.ts';
import { carteTache, tacheChange } from '../coordination/taches.ts';
import { capsuleQuote } from '../extras/capsule.ts';
import { carteStatut, statutChange } from '../extras/statuts.ts';
import { annonceQuote } from '../groups/annonce.ts';
import { type Child, el } from '../kit/dom.ts';
import { positionChange } from '../media/position.ts';
import { carteDevoir, devoirChange } from '../study/devoirs.ts';
import { echeanceChange } from '../study/echeance.ts';
import { cartePaquet } from '../study/paquets.ts';
import { cartePlanning } from '../study/planning.ts';
import { carteQuiz, quizWeight } from '../study/quiz.ts';
import type { ChatView } from './chat.ts';
import type { Card } from './types.ts';

export interface KindRow {
  /** What stands in its bubble. Without one, its text; without a text, its quote. */
  card?: Card;
  /** A notice in place of a bubble: what it says, or the whole element. `name` is the sender's. */
  line?: (view: ChatView, msg: Message, name: string) => Child;
  /** The message in a few words. Without it, its text. */
  quote?: (msg: Message) => string;
  /** It feeds the cards of other messages, and has no element of its own. */
  isHidden?: true;
  /** It has one, and feeds the cards of others as well: when it changes, so do they. */
  isShared?: true;
  /** Its element shows nothing but the message itself, and is not drawn again while each of the message's fields is the same value. */
  isKept?: true;
  /** How long its card takes to draw, as the characters of a text that takes as long. Without it, the card counts for little. */
  weight?: (msg: Message) => number;
  /** It means nothing elsewhere: it is never forwarded or reported. */
  staysHere?: true;
  /** The next instant at which the clock alone changes its look; the list is drawn then. */
  changesAt?: (msg: Message) => number | null | undefined;
}

/** The text that people gave it, else what its kind is called. */
const textOr = (name: (msg: Message) => string | null | undefined) => (msg: Message) => msg.text || name(msg) || '';

/** A name may be written in the other direction; the words beside it are not. */
const notice =
  (words: string): KindRow['line'] =>
  (_view, _msg, name) => {
    const [before, after] = t(words, { name: '\n' }).split('\n');
    return [before, el('bdi', { text: name }), after];
  };

export const KINDS: { [K in Kind]?: KindRow } = {
  text: { isKept: true },
  system: { line: ({ app }, { text }) => withName(app, text), isKept: true },
  call: { line: (view, msg) => view._callNode(msg), isKept: true },
  image: { quote: textOr(() => t('chat.photo')), isKept: true },
  file: { quote: textOr(({ attachment }) => attachment?.name || t('chat.file')), isKept: true },
  voice: { isKept: true },
  contact: { card: (view, msg) => view._contactContent(msg), quote: textOr(() => t('chat.contactShared')) },
  position: {
    card: (view, msg) => view._positionContent(msg),
    quote: textOr(() => t('chat.positionShared')),
    isKept: true,
    changesAt: positionChange,
  },
  annonce: { card: (view, msg) => view._annonceContent(msg), quote: annonceQuote, isKept: true },
  capsule: {
    card: (view, msg) => view._capsuleContent(msg),
    quote: capsuleQuote,
    isKept: true,
    changesAt: ({ capsule }) => capsuleChange(capsule),
  },
  echeance: {
    card: (view, msg) => view._echeanceContent(msg),
    quote: textOr(({ echeance }) => echeance?.titre || t('echeance.title')),
    isKept: true,
    changesAt: echeanceChange,
  },
  sondage: {
    card: (view, msg) => view._sondageContent(msg),
    quote: textOr(({ sondage }) => sondage?.question || t('sondage.title')),
    staysHere: true,
    changesAt: ({ sondage }) => sondage?.closesAt,
  },
  vote: { line: notice('sondage.voteLine'), quote: textOr(() => t('sondage.title')), staysHere: true },
  'sondage-clos': { line: notice('sondage.closedLine'), quote: textOr(() => t('sondage.title')), staysHere: true },
  'sondage-agregat': { isHidden: true },
  quiz: { card: carteQuiz, quote: textOr(({ quiz }) => quiz?.titre || t('quiz.title')), weight: quizWeight },
  'quiz-reponse': { line: notice('quiz.responseLine'), quote: textOr(() => ''), isShared: true },
  disponibilite: { card: carteDisponibilite, quote: textOr(({ disponibilite }) => disponibilite?.titre || t('dispo.title')) },
  'disponibilite-reponse': { line: notice('dispo.responseLine'), quote: textOr(() => '') },
  planning: {
    card: cartePlanning,
    quote: textOr(({ planning }) => planning?.titre || t('planning.title')),
    isShared: true,
  },
  statut: {
    card: carteStatut,
    quote: textOr(({ statut }) => statut?.texte || t('statut.title')),
    isKept: true,
    isShared: true, // the banner shows it as well
    changesAt: statutChange,
  },
  devoir: {
    card: carteDevoir,
    quote: textOr(({ devoir }) => devoir?.titre || t('devoirs.title')),
    changesAt: devoirChange,
  },
  'devoir-rendu': {
    quote: textOr(({ attachment }) => attachment?.name || t('devoirs.renduFait')),
    isKept: true,
    isShared: true,
  },
  'paquet-fiches': { card: cartePaquet, quote: textOr(({ paquet }) => paquet?.titre || t('paquets.menu')) },
  tache: {
    card: carteTache,
    quote: textOr(({ tache }) => tache?.titre || t('taches.menu')),
    changesAt: tacheChange,
  },
  'tache-maj': { isHidden: true },
  reunion: {
    card: carteReunion,
    quote: textOr(({ reunion }) => reunion?.titre || t('reunions.title')),
    changesAt: reunionChange,
  },
  'reunion-decision': { isHidden: true },
  presence: { isHidden: true },
};

const PLAIN: KindRow = {};

/** The row of a message: a note of the application is one whatever its kind, and so is a kind that nobody knows a plain text. */
export function rowOf({ kind, system }: Pick<Message, 'kind' | 'system'>): KindRow {
  if (system) return KINDS.system!;
  return Object.hasOwn(KINDS, kind) ? KINDS[kind]! : PLAIN;
}

/** When the clock alone will change a message's look; null when nothing is to come. */
export function nextChange(msg: Message): number | null {
  const at = rowOf(msg).changesAt?.(msg);
  return typeof at === 'number' && at > Date.now() ? at : null;
}
