import { db, STORES } from '../../transport/db.ts';
import { type ChatId, type Envelope, type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import { canonicalUserId } from '../people/contacts.ts';
import type { App } from '../store.ts';

/** The key under which they are kept. */
const EARLY_ACTIONS = 'orphelines';
const EARLY_ACTIONS_MAX = 500;
const EARLY_ACTION_SIZE_MAX = 16_384;
/** How much later than a new member’s first words the update that names him may come. */
const RETARD_MAX = 60_000;

/** An edit, a deletion or a reaction that arrived before its message. */
export interface EarlyAction {
  from: UserId;
  type: EnvelopeType;
  body: any;
}

/** What makes room in a full list: the oldest of whoever has the most there, so that nobody can push out what others sent. */
function surplus<A>(waiting: Iterable<A>, auteur: (attente: A) => UserId): A {
  const parAuteur = new Map<UserId, A[]>();
  for (const attente of waiting) {
    const theirs = parAuteur.get(auteur(attente)) ?? [];
    parAuteur.set(auteur(attente), theirs);
    theirs.push(attente);
  }
  return [...parAuteur.values()].reduce((a, b) => (b.length > a.length ? b : a))[0]!;
}

function apply(app: App, { from, type, body }: EarlyAction): Promise<void> {
  if (type === T.EDIT) return app._receiveEdit(from, body);
  if (type === T.DELETE) return app._receiveDelete(from, body);
  return app._receiveReaction(from, body);
}

/** On the disk too: another device of the account may have got the message directly, and this one gets it much later. */
function enAttente(app: App): Promise<Set<EarlyAction>> {
  const mail = app._mail;
  mail.earlyActions ??= db.kvGet(EARLY_ACTIONS, new Set<EarlyAction>()).catch(error => {
    mail.earlyActions = null;
    throw error;
  });
  return mail.earlyActions;
}

/**
 * Applies an edit, a deletion or a reaction, or keeps it until its message is here: a member may react to a group message
 * before its author's copy has reached everyone.
 */
export async function actOnMessage(app: App, action: EarlyAction, taille: number): Promise<void> {
  const { targetId } = action.body;
  if (typeof targetId !== 'string') return;
  await app._mail.targets.inOrder(targetId, async () => {
    if (await db.get(STORES.MESSAGES, targetId)) return apply(app, action);
    if (taille > EARLY_ACTION_SIZE_MAX) return;
    const earlyActions = await enAttente(app);
    earlyActions.add(action);
    if (earlyActions.size > EARLY_ACTIONS_MAX) earlyActions.delete(surplus(earlyActions, ({ from }) => from));
    await db.kvSet(EARLY_ACTIONS, earlyActions);
  });
}

/** Applies what waited for this message. */
export function adopt(app: App, msgId: string): Promise<void> {
  return app._mail.targets.inOrder(msgId, async () => {
    const earlyActions = await enAttente(app);
    const theirs = [...earlyActions].filter(({ body }) => body.targetId === msgId);
    if (!theirs.length) return;
    for (const action of theirs) {
      await apply(app, action);
      earlyActions.delete(action);
    }
    await db.kvSet(EARLY_ACTIONS, earlyActions);
  });
}

/** What someone wrote to a group whose lists do not name him yet. */
export interface Unlisted {
  env: Envelope;
  chatId: ChatId;
  at: number;
}

const isListed = (app: App, env: Envelope, chatId: ChatId) =>
  app.chats.get(chatId)?.members.includes(canonicalUserId(env.from)) ?? false;

export function attendreLaListe(app: App, env: Envelope, chatId: ChatId): void {
  const { unlisted } = app._mail;
  if (env.body.ct.length > EARLY_ACTION_SIZE_MAX || isListed(app, env, chatId)) return;
  unlisted.push({ env, chatId, at: Date.now() });
  if (unlisted.length <= EARLY_ACTIONS_MAX) return;
  unlisted.splice(unlisted.indexOf(surplus(unlisted, attente => attente.env.from)), 1);
}

/** Takes in what has just been written by those whom the lists of a group now name. */
export function accueillir(app: App): void {
  const mail = app._mail;
  const recentOnes = mail.unlisted.filter(({ at }) => Date.now() - at < RETARD_MAX);
  const admitted = recentOnes.filter(({ env, chatId }) => isListed(app, env, chatId));
  mail.unlisted = recentOnes.filter(attente => !admitted.includes(attente));
  for (const { env } of admitted) {
    app._envelopeSeen.delete(env.id);
    app._traiterEnveloppe(env).catch(error => console.warn('[kelvo] message d’un nouveau membre non repris', error));
  }
}
