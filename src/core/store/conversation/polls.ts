/**
 * Voting, and closing a poll. The ballots of an anonymous poll go to its author alone, whose devices publish what they come to.
 */
import {
  type Agregat,
  type Bulletin,
  compterBulletins,
  entryOf,
  estClos,
  totalsOf,
  voteValide,
} from '../../coordination/sondage.ts';
import { type ChatId, KIND, T, type UserId } from '../../transport/protocol.ts';
import { keepChat, targetChat } from '../chats.ts';
import { refusal } from '../errors.ts';
import { noteForEach } from '../mail/delivery.ts';
import { isHandedOver } from '../mail/handover.ts';
import { mayWrite } from '../mail/receive-message.ts';
import {
  adoptHeritage,
  allWaiting,
  countWaiting,
  forgetWhenKept,
  instant,
  laneOf,
  notedDeliveries,
  removeWaiting,
} from '../mail/waiting.ts';
import { findMessage } from '../messages.ts';
import { Queues } from '../queues.ts';
import type { App } from '../store.ts';
import type { Chat, EmitResult, Message, MessageBody, OutboxEntry, Received } from '../types.ts';
import { withStored } from './agenda.ts';
import { answer, answered, dateAfter, isQuestion } from './send-features.ts';
import { postMessage } from './send-text.ts';

/** What became of a ballot that only the author of the poll sees. */
export interface PrivateVote {
  id: string;
  state: EmitResult;
}

/** The totals of one poll leave one after the other; ballots that come meanwhile are counted in the next. */
const publications = new Queues();
/** When the next ones may leave, by poll: whoever changes his mind without end does not have the author write to everybody as often. */
const restsUntil = new Map<string, number>();
const REST = 500;

const withPublished = withStored(({ kind, outgoing }) => kind === 'sondage-agregat' && !!outgoing);

/** The messages that say how one of the user's polls stands, also when the poll is older than those loaded. */
const aboutPoll = async (app: App, { id, chatId }: Message): Promise<Message[]> => {
  const loaded = app.messagesOf(chatId);
  return loaded.some(message => message.id === id) ? loaded : withPublished(app, chatId);
};

const POLL_GONE: [string, string] = ['sondage_introuvable', 'sondage introuvable'];

/** Whether a ballot names only options of the poll. */
const fits = ({ sondage }: Message, { choix }: Bulletin) => choix.every(id => sondage!.options.some(option => option.id === id));

export async function voterSondage(
  app: App,
  chatId: ChatId,
  sondageId: string,
  choix: readonly string[],
): Promise<Message | PrivateVote> {
  const chat = targetChat(app, chatId);
  const creation = answered(app, chatId, 'sondage', sondageId, POLL_GONE);
  const vote = voteValide({ sondageId, choix });
  if (!vote || !fits(creation, vote)) throw refusal('vote_invalide', 'vote invalide');
  if (estClos(app.messagesOf(chatId), creation)) throw refusal('sondage_clos', 'sondage clos');
  if (creation.sondage!.anonyme) {
    // Whoever has been removed counts no ballot, and is not to learn of any
    if (!mayWrite(chat, creation.senderId)) throw refusal('sondage_clos', 'sondage clos');
    return app._voterSondageAnonyme(chat, creation, vote);
  }
  const isFormer = (message: Message) => message.senderId === app.me!.id && message.sondageId === sondageId;
  return answer(app, chat, creation, { kind: KIND.VOTE, text: creation.text, sondageId, vote }, isFormer);
}

/** Notes the user's own choice in an anonymous poll; without one, there is none any more. */
function markChoice(app: App, chat: Chat, creation: Message, choix: string[] | undefined): void {
  const { [creation.id]: _former, ...others } = chat.votesPrives ?? {};
  chat.votesPrives = choix ? { ...others, [creation.id]: choix } : others;
  app._announce('message-update', { chatId: chat.id, message: creation }); // its card shows the choice
}

/** Keeps the latest ballot of a voter, on a device of the poll's author. */
function keepBallot(chat: Chat, { id }: Message, voterId: UserId, choix: string[]): void {
  chat.ballotsPrives = { ...chat.ballotsPrives, [id]: { ...entryOf(chat.ballotsPrives, id), [voterId]: choix } };
}

export async function _voterSondageAnonyme(
  app: App,
  chat: Chat,
  creation: Message,
  { choix }: Pick<Bulletin, 'choix'>,
): Promise<PrivateVote> {
  const { id, senderId } = creation;
  const self = app.me!.id;
  const former = entryOf(chat.votesPrives, id);
  const chosen = [...choix];
  markChoice(app, chat, creation, chosen);
  const ballot = { kind: 'vote-prive', sondageId: id, choix: chosen, sentAt: instant(app) } satisfies MessageBody;
  const body = app._bodyForChat(chat, ballot);
  if (senderId === self) {
    keepBallot(chat, creation, self, chosen);
    await app._persistChat(chat);
    app
      ._diffuserVersMesAppareils(T.MESSAGE, { ...body, chatId: chat.id })
      .catch(error => console.warn('[kelvo] bulletin non copié vers mes autres appareils', error));
    publishSoon(app, chat, creation);
    return { id: `prive:${id}`, state: 'sent' };
  }
  // Noted before the choice is kept: what this device goes on showing must count, even if the page is closed now
  const copy = { ...body, chatId: chat.id };
  const noted = await noteForEach(app, [senderId, self], id => [{ type: T.MESSAGE, body: id === self ? copy : body }]);
  await keepChat(app, chat);
  // Each device of the author counts, and a direct link reaches one
  const state = await app._emit(senderId, T.MESSAGE, body, { chatId: chat.id, mirror: true });
  void Promise.resolve(app._mail.copies.get(body)).then(() => noted.flat().map(entry => forgetWhenKept(app, entry)));
  if (state === 'p2p' || state === 'queued' || isHandedOver(state)) return { id: `prive:${id}`, state };
  // Nothing has left: the former choice still counts, unless the user has pressed again since
  if (entryOf(chat.votesPrives, id) === chosen) {
    markChoice(app, chat, creation, former);
    await app._persistChat(chat);
  }
  throw refusal('vote_invalide', 'envoi du bulletin impossible');
}

/**
 * Whether the user's choice on another device holds beside those that wait here or are on their way. Of what waits, the choices made
 * before it leave no more: the author counts the ballot that comes last.
 */
async function replacesWaiting(app: App, { id: sondageId, senderId }: Message, sentAt = Date.now()): Promise<boolean> {
  const lanes = [senderId, app.me!.id].map(peerId => laneOf({ peerId, refId: sondageId }));
  await adoptHeritage(app);
  const isBallot = (entry: OutboxEntry) => entry.type === T.MESSAGE && lanes.includes(laneOf(entry));
  const ballots = (await allWaiting(app)).filter(isBallot);
  const sent = (await notedDeliveries()).filter(isBallot);
  if ([...ballots, ...sent].some(({ createdAt }) => createdAt > sentAt)) return false;
  for (const { id } of ballots) await removeWaiting(app, id);
  if (ballots.length) await countWaiting(app);
  return true;
}

/**
 * Takes in a ballot that only its voter and the author of the poll see: someone else's, on the author's devices, and the user's own
 * from another device. What cannot be used is dropped in silence.
 */
export async function _recevoirBulletinPrive(
  app: App,
  { id: chatId }: Chat,
  fromId: UserId,
  body: Received<MessageBody>,
): Promise<void> {
  const ballot = voteValide({ sondageId: body.sondageId, choix: body.choix });
  const creation = ballot && (await findMessage(app, chatId, ballot.sondageId));
  if (!ballot || !creation || creation.chatId !== chatId || !isQuestion(creation, 'sondage')) return;
  const self = app.me!.id;
  const isAuthor = creation.senderId === self;
  if (!creation.sondage!.anonyme || !fits(creation, ballot) || !(isAuthor || fromId === self)) return;
  if (fromId === self && !(await replacesWaiting(app, creation, body.sentAt))) return;
  const isOpen = isAuthor && !estClos(await aboutPoll(app, creation), creation);

  const chat = app.chats.get(chatId);
  if (!chat) return; // deleted meanwhile
  if (fromId === self) markChoice(app, chat, creation, ballot.choix);
  if (isOpen) keepBallot(chat, creation, fromId, ballot.choix);
  await app._persistChat(chat);
  if (isOpen) publishSoon(app, chat, creation);
}

function publishSoon(app: App, chat: Chat, creation: Message): void {
  app
    ._publierAgregatSondage(chat, creation)
    .catch(error => console.error('[kelvo] résultats du sondage non publiés', creation.id, error));
}

/** Sends everyone the totals of an anonymous poll; null when they would change no card. */
export function _publierAgregatSondage(
  app: App,
  chat: Chat,
  creation: Message,
  { clos = false }: { clos?: boolean } = {},
): Promise<Message | null> {
  const { id: sondageId, text } = creation;
  return publications.inOrder(sondageId, async () => {
    const wait = (restsUntil.get(sondageId) ?? 0) - performance.now();
    if (wait > 0 && !clos) await new Promise(resolve => setTimeout(resolve, wait));
    const messages = await aboutPoll(app, creation);
    const held = app.chats.get(chat.id);
    if (!held || creation.deleted) return null;
    const agregat = compterBulletins(entryOf(held.ballotsPrives, sondageId), creation.sondage!, clos);
    if (!bringsNews(agregat, totalsOf(messages, creation))) return null;
    const isFormer = ({ kind, senderId, sondageId: about }: Message) =>
      kind === 'sondage-agregat' && about === sondageId && senderId === creation.senderId;
    const message = await postMessage(
      app,
      held,
      { kind: KIND.SONDAGE_AGREGAT, text, sondageId, agregat },
      dateAfter(creation, messages, isFormer),
    );
    restsUntil.set(sondageId, performance.now() + REST);
    return message;
  });
}

function bringsNews(next: Agregat, shown: Agregat): boolean {
  if (shown.clos || next.clos) return !shown.clos; // final totals stay final
  if (next.total !== shown.total) return next.total > shown.total;
  return Object.entries(next.comptes).some(([id, count]) => entryOf(shown.comptes, id) !== count);
}

export async function cloturerSondage(app: App, chatId: ChatId, sondageId: string): Promise<Message> {
  const chat = targetChat(app, chatId);
  const creation = answered(app, chatId, 'sondage', sondageId, POLL_GONE);
  if (creation.senderId !== app.me!.id) throw refusal('droit_insuffisant', 'droit insuffisant');
  if (creation.sondage!.anonyme) await app._publierAgregatSondage(chat, creation, { clos: true });
  else if (!estClos(app.messagesOf(chatId), { ...creation, sondage: null })) {
    await answer(app, chat, creation, { kind: KIND.SONDAGE_CLOS, text: creation.text, sondageId });
  }
  return creation;
}
