import { db, STORES } from '../../transport/db.ts';
import { type ChatId, type Envelope, type EnvelopeType, T, type UserId } from '../../transport/protocol.ts';
import { idCanonique } from '../people/contacts.ts';
import type { App } from '../store.ts';

/** The key under which they are kept. */
const ORPHELINES = 'orphelines';
const ORPHELINES_MAX = 500;
const ORPHELINE_TAILLE_MAX = 16_384;
/** How much later than a new member’s first words the update that names him may come. */
const RETARD_MAX = 60_000;

/** An edit, a deletion or a reaction that arrived before its message. */
export interface Orpheline {
  from: UserId;
  type: EnvelopeType;
  body: any;
}

/** What makes room in a full list: the oldest of whoever has the most there, so that nobody can push out what others sent. */
function deTrop<A>(attentes: Iterable<A>, auteur: (attente: A) => UserId): A {
  const parAuteur = new Map<UserId, A[]>();
  for (const attente of attentes) {
    const siennes = parAuteur.get(auteur(attente)) ?? [];
    parAuteur.set(auteur(attente), siennes);
    siennes.push(attente);
  }
  return [...parAuteur.values()].reduce((a, b) => (b.length > a.length ? b : a))[0]!;
}

function appliquer(app: App, { from, type, body }: Orpheline): Promise<void> {
  if (type === T.EDIT) return app._receiveEdit(from, body);
  if (type === T.DELETE) return app._receiveDelete(from, body);
  return app._receiveReaction(from, body);
}

/** On the disk too: another device of the account may have got the message directly, and this one gets it much later. */
function enAttente(app: App): Promise<Set<Orpheline>> {
  const courrier = app._courrier;
  courrier.orphelines ??= db.kvGet(ORPHELINES, new Set<Orpheline>()).catch(error => {
    courrier.orphelines = null;
    throw error;
  });
  return courrier.orphelines;
}

/**
 * Applies an edit, a deletion or a reaction, or keeps it until its message is here: a member may react to a group message
 * before its author's copy has reached everyone.
 */
export async function agirSurMessage(app: App, action: Orpheline, taille: number): Promise<void> {
  const { targetId } = action.body;
  if (typeof targetId !== 'string') return;
  await app._courrier.cibles.inOrder(targetId, async () => {
    if (await db.get(STORES.MESSAGES, targetId)) return appliquer(app, action);
    if (taille > ORPHELINE_TAILLE_MAX) return;
    const orphelines = await enAttente(app);
    orphelines.add(action);
    if (orphelines.size > ORPHELINES_MAX) orphelines.delete(deTrop(orphelines, ({ from }) => from));
    await db.kvSet(ORPHELINES, orphelines);
  });
}

/** Applies what waited for this message. */
export function adopter(app: App, msgId: string): Promise<void> {
  return app._courrier.cibles.inOrder(msgId, async () => {
    const orphelines = await enAttente(app);
    const siennes = [...orphelines].filter(({ body }) => body.targetId === msgId);
    if (!siennes.length) return;
    for (const action of siennes) {
      await appliquer(app, action);
      orphelines.delete(action);
    }
    await db.kvSet(ORPHELINES, orphelines);
  });
}

/** What someone wrote to a group whose lists do not name him yet. */
export interface HorsListe {
  env: Envelope;
  chatId: ChatId;
  at: number;
}

const estListe = (app: App, env: Envelope, chatId: ChatId) =>
  app.chats.get(chatId)?.members.includes(idCanonique(env.from)) ?? false;

export function attendreLaListe(app: App, env: Envelope, chatId: ChatId): void {
  const { horsListe } = app._courrier;
  if (env.body.ct.length > ORPHELINE_TAILLE_MAX || estListe(app, env, chatId)) return;
  horsListe.push({ env, chatId, at: Date.now() });
  if (horsListe.length <= ORPHELINES_MAX) return;
  horsListe.splice(horsListe.indexOf(deTrop(horsListe, attente => attente.env.from)), 1);
}

/** Takes in what has just been written by those whom the lists of a group now name. */
export function accueillir(app: App): void {
  const courrier = app._courrier;
  const recentes = courrier.horsListe.filter(({ at }) => Date.now() - at < RETARD_MAX);
  const admises = recentes.filter(({ env, chatId }) => estListe(app, env, chatId));
  courrier.horsListe = recentes.filter(attente => !admises.includes(attente));
  for (const { env } of admises) {
    app._envelopeSeen.delete(env.id);
    app._traiterEnveloppe(env).catch(error => console.warn('[kelvo] message d’un nouveau membre non repris', error));
  }
}
