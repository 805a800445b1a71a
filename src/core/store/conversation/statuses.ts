import { messageExpire, STATUT_DUREE_DEFAUT, STATUT_MARGE } from '../../extras/statuts.ts';
import { db, STORES } from '../../transport/db.ts';
import type { App } from '../store.ts';
import type { Message } from '../types.ts';

/** When statuses were last looked through, in the key-value store. */
const SWEPT = 'statutsPurges';

/** The last sweep of the page before: what came in while none ran may be older than any status lives. */
const before = new WeakMap<App, number>();

export async function purgerStatutsExpires(app: App, maintenant = Date.now()): Promise<number> {
  let expired: Message[];
  try {
    if (!before.has(app)) before.set(app, Number(await db.kvGet(SWEPT)) || maintenant);
    const since = Math.min(maintenant, before.get(app)!) - STATUT_DUREE_DEFAUT - STATUT_MARGE;
    const recent = await db.range(STORES.MESSAGES, 'ts', IDBKeyRange.lowerBound(since));
    expired = recent.filter(message => messageExpire(message, maintenant));
  } catch (error) {
    console.warn('[kelvo] statuts expirés illisibles', error); // the next sweep reads them again
    return 0;
  }
  let deleted = 0;
  for (const { id, chatId } of expired) {
    try {
      await db.del(STORES.MESSAGES, id);
      deleted += 1;
    } catch (error) {
      console.warn('[kelvo] statut expiré non supprimé', id, error); // nor is this one forgotten
    }
    const list = app.messagesOf(chatId);
    const at = list.findLastIndex(message => message.id === id);
    if (at >= 0) list.splice(at, 1);
  }
  await db.kvSet(SWEPT, maintenant).catch(() => {}); // the next page then looks further back
  return deleted;
}
