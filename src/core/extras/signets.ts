/** Messages marked to be found again: a list of this device alone, which keeps a line of each whatever becomes of the message. */
import type { App } from '../store/store.ts';
import type { Message } from '../store/types.ts';
import { db } from '../transport/db.ts';
import type { ChatId, UserId } from '../transport/protocol.ts';
import { beginningOf, isRecord } from '../transport/reading.ts';
import { uneLigne } from './language.ts';

export const CLE_SIGNETS = 'signets';
/** The longest preview, its ellipsis included. */
export const APERCU_MAX = 120;

export interface Signet {
  chatId: ChatId;
  messageId: string;
  /** When it was marked. */
  ts: number;
  apercu: string;
  auteur: string;
}

export function signetValide(valeur: unknown): valeur is Signet {
  const isText = (text: unknown) => typeof text === 'string' && text !== '';
  return isRecord(valeur) && isText(valeur.chatId) && isText(valeur.messageId);
}

const premierTexte = (...valeurs: unknown[]): string => {
  for (const valeur of valeurs) {
    const ligne = uneLigne(valeur);
    if (ligne) return ligne;
  }
  return '';
};

/** What a message says, in one line. */
export function apercuSignet(message: unknown): string {
  if (!isRecord(message)) return 'Message';
  const { text, attachment, echeance, sondage, quiz, disponibilite, devoir, paquet, position } = message as Partial<Message>;
  const lieu = isRecord(position) ? premierTexte(position.label, position.titre) : '';
  const apercu =
    premierTexte(
      text,
      attachment?.name,
      echeance?.titre,
      sondage?.question,
      quiz?.titre,
      disponibilite?.titre,
      devoir?.titre,
      paquet?.titre,
      lieu,
    ) || (position ? 'Position' : 'Message');
  if (apercu.length <= APERCU_MAX) return apercu;
  return `${beginningOf(apercu, APERCU_MAX - 1).trimEnd()}…`;
}

const nomAuteur = ({ me, contacts }: App, senderId: UserId | null | undefined): string => {
  if (!senderId) return '';
  return senderId === me?.id ? (me.name ?? '') : contacts.get(senderId)?.name || senderId;
};

const timeOf = ({ ts }: Signet): number => (Number.isFinite(ts) ? ts : 0);

/** The valid ones, the newest first. */
const clean = (stored: unknown): Signet[] =>
  Array.isArray(stored) ? stored.filter(signetValide).sort((a, b) => timeOf(b) - timeOf(a)) : [];

const is = (chatId: ChatId, messageId: string) => (signet: Signet) => signet.chatId === chatId && signet.messageId === messageId;

export async function lireSignets(): Promise<Signet[]> {
  return clean(await db.kvGet(CLE_SIGNETS));
}

/** Marks a loaded message, or unmarks it. Resolves with whether it is marked now; null when it is not there. */
export async function basculerSignet(app: App, chatId: ChatId, messageId: string): Promise<boolean | null> {
  if (!chatId || !messageId) return null;
  const message = app.messagesOf(chatId).find(({ id }) => id === messageId);
  if (!message) return null;
  const signet = { chatId, messageId, ts: Date.now(), apercu: apercuSignet(message), auteur: nomAuteur(app, message.senderId) };
  const kept = await db.kvChange<unknown>(CLE_SIGNETS, [], stored => {
    const signets = clean(stored);
    const others = signets.filter(one => !is(chatId, messageId)(one));
    return others.length < signets.length ? others : [signet, ...signets];
  });
  return clean(kept).some(is(chatId, messageId));
}

/** Unmarks a message, which may be gone. Resolves with the number of marks removed. */
export async function retirerSignet(chatId: ChatId, messageId: string): Promise<number> {
  if (!chatId || !messageId) return 0;
  let removed = 0;
  await db.kvChange<unknown>(CLE_SIGNETS, [], stored => {
    const signets = clean(stored);
    const others = signets.filter(one => !is(chatId, messageId)(one));
    removed = signets.length - others.length;
    return removed ? others : undefined;
  });
  return removed;
}
