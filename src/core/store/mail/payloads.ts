/** What a message of each kind holds beside its text, and how it is checked when it comes from someone else. */
import { creneauxRecus, disponibiliteValide } from '../../coordination/disponibilite.ts';
import { presenceValide, REUNION_DECISION_MAX, reunionValide } from '../../coordination/reunions.ts';
import { agregatRecu, sondageValide, voteValide } from '../../coordination/sondage.ts';
import { etatValide, tacheValide } from '../../coordination/taches.ts';
import type { Disponibilite, Reunion, Sondage, Tache } from '../../coordination/types.ts';
import { capsuleFuture, capsuleValide } from '../../extras/capsule.ts';
import { statutValide } from '../../extras/status-rule.ts';
import type { Statut } from '../../extras/types.ts';
import { ANNONCE_MAX } from '../../groups/annonce.ts';
import { DUREE_LIVE_MAX, liveValide, positionValide } from '../../media/position.ts';
import type { Live } from '../../media/types.ts';
import { devoirValide } from '../../study/devoirs.ts';
import { echeanceValide } from '../../study/echeance.ts';
import { paquetValide } from '../../study/paquets.ts';
import { planningValide } from '../../study/planning.ts';
import { quizValide, wellFormedAnswers } from '../../study/quiz.ts';
import type { Devoir, Echeance, Paquet, Planning, Quiz } from '../../study/types.ts';
import type { Kind, UserId } from '../../transport/protocol.ts';
import { ID_MAX, PAYLOAD_MAX, TEXT_MAX } from '../limits.ts';
import { ficheContact } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat, Message, MessageBody, MessagePayloads, Received } from '../types.ts';

/** What a check may look at beside the value: an answer is only right beside its question. */
export interface PayloadContext {
  body: Received<MessageBody>;
  /** The conversation's loaded messages. */
  messages: Message[];
}

/** The clean value of what a peer sent, or null; undefined keeps what is stored. */
type Check<F extends keyof MessagePayloads> = (value: unknown, context: PayloadContext) => MessagePayloads[F];

export interface KindRow {
  /** What this kind adds to a message. Fields that several kinds share stand in one of their rows. */
  fields?: { [F in keyof MessagePayloads]?: Check<F> };
  /** Longest text kept, when it is shorter than that of other kinds. */
  textMax?: number;
  /** Who may write it in a conversation; everyone when absent. */
  allowed?: (chat: Chat, senderId: UserId) => boolean;
  /** What a new one from someone else sets going. */
  announces?: readonly ('rappels' | 'echeance')[];
  /** How the user makes one. What is sent passes the field's own check, or a stricter one named here. */
  creation?: {
    field: keyof MessagePayloads;
    check?: (value: unknown) => object | null;
    refusal: [code: string, text: string];
    text: (payload: any) => string;
  };
  /** The kind of message that it answers. */
  answers?: Kind;
  /** It has no words, and shows only in the card of what it answers: nobody is told of it, nobody counts it as new. */
  silent?: true;
  /** Takes the received body over: it never becomes a message, and begins no conversation. */
  takes?: (app: App, chat: Chat, senderId: UserId, body: Received<MessageBody>) => Promise<void>;
}

/**
 * A share as a peer sent it: none runs for longer than a sender can ask for. What comes from the future was dated by a clock that is
 * ahead, and a share by that clock would be called live long after its end.
 */
function liveRecu(value: unknown, { body }: PayloadContext): Live | null {
  const live = liveValide(value);
  const now = Date.now();
  const ahead = Math.max(0, Number(body.sentAt) - now) || 0;
  return live && { ...live, until: Math.min(live.until - ahead, now + DUREE_LIVE_MAX), maj: live.maj - ahead };
}

/** The id of the message that an answer is about. */
const idOf = (value: unknown): string | null => (typeof value === 'string' && value.length <= ID_MAX ? value : null);

/**
 * The one table of message kinds: all that reception asks about a kind stands in its row. Kinds without a row are messages
 * like any other, whose payload is stored as null.
 */
export const KINDS: { [K in Kind | 'vote-prive']?: KindRow } = {
  contact: { fields: { contact: ficheContact } },
  position: { fields: { position: value => positionValide(value), live: liveRecu } },
  annonce: { textMax: ANNONCE_MAX, allowed: (chat, senderId) => chat.admins?.includes(senderId) ?? false },
  sondage: {
    fields: { sondage: value => sondageValide(value), sondageId: idOf },
    creation: {
      field: 'sondage',
      // A poll made here closes when its author says so
      check: value => sondageValide({ ...(value as Sondage), closesAt: null }),
      refusal: ['sondage_invalide', 'sondage invalide'],
      text: ({ question }: Sondage) => question,
    },
  },
  vote: { fields: { vote: value => voteValide(value) }, answers: 'sondage' },
  'sondage-clos': { answers: 'sondage' },
  'sondage-agregat': { fields: { agregat: value => agregatRecu(value) }, answers: 'sondage', silent: true },
  disponibilite: {
    fields: { disponibilite: value => disponibiliteValide(value), disponibiliteId: idOf },
    creation: {
      field: 'disponibilite',
      refusal: ['dispo_invalide', 'sondage invalide'],
      text: ({ titre }: Disponibilite) => titre,
    },
  },
  'disponibilite-reponse': { fields: { creneaux: value => creneauxRecus(value) }, answers: 'disponibilite' },
  statut: {
    fields: { statut: value => statutValide(value) },
    creation: { field: 'statut', refusal: ['statut_invalide', 'statut invalide'], text: ({ texte }: Statut) => texte },
  },
  capsule: {
    fields: { capsule: value => capsuleValide(value) },
    // What is sealed stands in the capsule alone: all else shows a message's text
    textMax: 0,
    creation: {
      field: 'capsule',
      check: value => capsuleFuture(value),
      refusal: ['capsule_invalide', 'capsule invalide'],
      text: () => '',
    },
  },
  echeance: {
    fields: { echeance: echeanceValide },
    announces: ['rappels', 'echeance'],
    creation: { field: 'echeance', refusal: ['echeance_invalide', 'échéance invalide'], text: ({ titre }: Echeance) => titre },
  },
  planning: {
    fields: { planning: planningValide },
    announces: ['rappels'],
    creation: { field: 'planning', refusal: ['planning_invalide', 'planning invalide'], text: ({ titre }: Planning) => titre },
  },
  devoir: {
    // What is handed in speaks for itself: it is a file like any other, and answers nobody in silence
    fields: { devoir: devoirValide, devoirId: idOf },
    announces: ['rappels'],
    creation: { field: 'devoir', refusal: ['devoir_invalide', 'devoir invalide'], text: ({ titre }: Devoir) => titre },
  },
  quiz: {
    fields: { quiz: quizValide, quizId: idOf },
    creation: { field: 'quiz', refusal: ['quiz_invalide', 'quiz invalide'], text: ({ titre }: Quiz) => titre },
  },
  'quiz-reponse': { fields: { reponses: wellFormedAnswers }, answers: 'quiz' },
  'paquet-fiches': {
    fields: { paquet: paquetValide },
    creation: { field: 'paquet', refusal: ['paquet_invalide', 'paquet invalide'], text: ({ titre }: Paquet) => titre },
  },
  tache: {
    fields: { tache: value => tacheValide(value), tacheId: idOf },
    announces: ['rappels'],
    creation: { field: 'tache', refusal: ['tache_invalide', 'tâche invalide'], text: ({ titre }: Tache) => titre },
  },
  'tache-maj': { fields: { etatTache: value => etatValide(value) }, answers: 'tache', silent: true },
  reunion: {
    fields: { reunion: value => reunionValide(value), reunionId: idOf },
    announces: ['rappels'],
    creation: { field: 'reunion', refusal: ['reunion_invalide', 'réunion invalide'], text: ({ titre }: Reunion) => titre },
  },
  'reunion-decision': {
    fields: { decision: value => (typeof value === 'string' ? value.slice(0, REUNION_DECISION_MAX) : null) },
    answers: 'reunion',
  },
  presence: {
    fields: { presence: (presence, { body: { reunionId } }) => presenceValide({ reunionId, presence })?.presence ?? null },
    answers: 'reunion',
    silent: true,
  },
  'vote-prive': { takes: (app, chat, senderId, body) => app._recevoirBulletinPrive(chat, senderId, body) },
};

/** The row of a kind as a peer named it. */
export const kindRow = (kind: string): KindRow => (Object.hasOwn(KINDS, kind) ? KINDS[kind as Kind]! : {});

/** What `isNews` looks at. */
export type Newcomer = Pick<Message, 'senderId' | 'system' | 'kind' | 'statut' | 'deleted'>;

/** Whether a message is one that its reader has yet to see when it comes: someone else's own words or doing. */
export const isNews = (app: App, message: Newcomer): boolean =>
  message.senderId !== app.me?.id && !message.system && !kindRow(message.kind).silent && !isLateStatus(message);

/** A status that had expired when it came is shown nowhere. */
const isLateStatus = ({ kind, statut, deleted }: Newcomer) => kind === 'statut' && !statut && !deleted;

/** The longest text that a message of this kind holds. */
export const textMaxOf = (kind: string): number => kindRow(kind).textMax ?? TEXT_MAX;

/** Every payload field, and whether a deletion clears it: what only refers to another message or answers it stays. */
const FIELDS: Record<keyof MessagePayloads, boolean> = {
  contact: true,
  position: true,
  live: false,
  echeance: true,
  sondage: true,
  sondageId: false,
  vote: false,
  agregat: false,
  quiz: true,
  quizId: false,
  reponses: false,
  disponibilite: true,
  disponibiliteId: false,
  creneaux: false,
  planning: true,
  statut: true,
  capsule: true,
  devoir: true,
  devoirId: false,
  paquet: true,
  tache: true,
  tacheId: false,
  etatTache: false,
  reunion: true,
  reunionId: false,
  decision: true,
  presence: true,
};
const NAMES = Object.keys(FIELDS) as (keyof MessagePayloads)[];

/** Every payload field of a received body, checked; what the body leaves out stays as it is stored. */
export function receivedPayloads(known: Message | null, context: PayloadContext): MessagePayloads {
  const checked = (field: keyof MessagePayloads) => {
    const value = context.body[field];
    const check = value ? Object.values(KINDS).find(row => row.fields?.[field])?.fields?.[field] : undefined;
    // A check looks at all that it is given: it is given no more than an honest value holds.
    const fits = check && JSON.stringify(value).length <= PAYLOAD_MAX;
    const clean = fits ? check(value, context) : value ? null : undefined;
    return clean === undefined ? (known?.[field] ?? null) : clean;
  };
  return Object.fromEntries(NAMES.map(field => [field, checked(field)]));
}

/** Whether a message of a kind that has a card holds nothing of it. */
export function isBlank(message: Message): boolean {
  const fields = Object.keys(kindRow(message.kind).fields ?? {}) as (keyof MessagePayloads)[];
  return fields.length > 0 && fields.every(field => message[field] == null);
}

/** What a deletion changes in a message: nothing of its content stays on the device. */
export function deletedContent(): Partial<Message> {
  const cleared = NAMES.filter(field => FIELDS[field]).map(field => [field, null]);
  return { deleted: true, text: '', attachment: null, ...Object.fromEntries(cleared) };
}
