import { db, STORES } from '../transport/db.ts';
import { type EnvelopeType, T, type UserId } from '../transport/protocol.ts';
import type { App } from './store.ts';

const ORPHELINES_MAX = 500;
const ORPHELINE_TAILLE_MAX = 65_536;

/** An edit, a deletion or a reaction that arrived before its message. */
export interface Orpheline {
  from: UserId;
  type: EnvelopeType;
  body: any;
}

function appliquer(app: App, { from, type, body }: Orpheline): Promise<void> {
  if (type === T.EDIT) return app._receiveEdit(from, body);
  if (type === T.DELETE) return app._receiveDelete(from, body);
  return app._receiveReaction(from, body);
}

/**
 * Applies an edit, a deletion or a reaction, or keeps it until its message is here: a member may react to a group message
 * before its author's copy has reached everyone.
 */
export async function agirSurMessage(app: App, action: Orpheline, taille: number): Promise<void> {
  const { targetId } = action.body;
  if (typeof targetId !== 'string') return;
  const courrier = app._courrier;
  courrier.orphelines.push(action);
  // Known to wait before the database is asked: the message may be on its way into it.
  const present = await db.get(STORES.MESSAGES, targetId);
  const place = courrier.orphelines.indexOf(action);
  if (place < 0) return; // its message came and took it along
  if (present || taille > ORPHELINE_TAILLE_MAX) courrier.orphelines.splice(place, 1);
  else if (courrier.orphelines.length > ORPHELINES_MAX) courrier.orphelines.shift();
  if (present) await appliquer(app, action);
}

/** Applies what waited for this message. */
export async function adopter(app: App, msgId: string): Promise<void> {
  const courrier = app._courrier;
  const siennes = courrier.orphelines.filter(({ body }) => body.targetId === msgId);
  if (!siennes.length) return;
  courrier.orphelines = courrier.orphelines.filter(action => !siennes.includes(action));
  for (const action of siennes) await appliquer(app, action);
}
