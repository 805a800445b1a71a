import { messageExpire, STATUT_DUREE_DEFAUT, STATUT_MARGE } from '../../extras/statuts.ts';
import { db, STORES } from '../../transport/db.ts';
import { readHistory } from '../history.ts';
import type { App } from '../store.ts';

/** When statuses were last looked through, in the key-value store. */
const SWEPT = 'statutsPurges';
/** Between two pages the database is free: a busy week is a long reading, and a conversation opened meanwhile does not wait for it. */
const PAUSE = 100;

/** The last sweep of the page before: what came in while none ran may be older than any status lives. */
const before = new WeakMap<App, number>();

export async function purgerStatutsExpires(app: App, maintenant = Date.now()): Promise<number> {
  let deleted = 0;
  try {
    if (!before.has(app)) before.set(app, Number(await db.kvGet(SWEPT)) || maintenant);
    const since = Math.min(maintenant, before.get(app)!) - STATUT_DUREE_DEFAUT - STATUT_MARGE;
    await readHistory(null, async page => {
      for (const { id, chatId } of page.filter(message => message.ts >= since && messageExpire(message, maintenant))) {
        deleted += await forget(app, chatId, id);
      }
      if (page.at(-1)!.ts < since) return false;
      return new Promise(resolve => setTimeout(resolve, PAUSE));
    });
  } catch (error) {
    console.warn('[kelvo] statuts expirés illisibles', error); // the next sweep reads them again
    return deleted;
  }
  await db.kvSet(SWEPT, maintenant).catch(() => {}); // the next page then looks further back
  return deleted;
}

/** Deletes a status; gives how many are gone from the disk. */
async function forget(app: App, chatId: string, id: string): Promise<number> {
  const list = app.messagesOf(chatId);
  const at = list.findLastIndex(message => message.id === id);
  if (at >= 0) list.splice(at, 1);
  try {
    await db.del(STORES.MESSAGES, id);
    return 1;
  } catch (error) {
    console.warn('[kelvo] statut expiré non supprimé', id, error); // the next sweep meets it again
    return 0;
  }
}
