/** Hands the phone what it is to remind of. Its alarms ring without the application; a browser has none. */
import { annulerRappel, nativeDisponible, planifierRappel } from '../../core/native/native.ts';
import { agendas } from '../../core/store/conversation/agenda.ts';
import { expire } from '../../core/store/ephemere.ts';
import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { lireFiches } from '../../core/study/fiches.ts';
import { messageDuRappel, type Reminder, rappelFiches, rappelsDepuisFil, rappelsPlanning } from '../../core/study/rappels.ts';
import { db, STORES } from '../../core/transport/db.ts';
import { t } from '../../i18n/index.ts';
import { frenchDate, JOUR } from '../kit/dom.ts';

/** What nobody has written in for so long is not looked at. */
const QUIET = 90 * JOUR;
/** In the key-value store: the alarms that the phone holds, by their ids, with the instants at which they ring. */
const HELD = 'rappelsProgrammes';

type Alarm = Parameters<typeof planifierRappel>[0];

const dateOf = frenchDate({ day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

function textsOf(rappel: Reminder): { titre: string; corps: string } {
  const words = (name: string, about: object, more: object) => ({
    titre: t(`rappel.${name}Titre`, { ...about }),
    corps: t(`rappel.${name}Corps`, { ...more }),
  });
  switch (rappel.type) {
    case 'echeance':
      return { titre: `Échéance : ${rappel.titre}`, corps: rappel.corps || 'C’est bientôt.' };
    case 'creneau':
      return words('creneau', { matiere: rappel.titre }, { heure: rappel.debut, lieu: rappel.lieu && ` · ${rappel.lieu}` });
    case 'fiches':
      return words('fiches', { n: rappel.nombre }, {});
    default:
      return words(rappel.type, { titre: rappel.titre }, { date: dateOf(rappel.quand) });
  }
}

type Store = Pick<App, 'chats' | 'messages' | 'me'> & Partial<Pick<App, 'contacts'>>;

/**
 * Whether a message rings no more at an instant: it was deleted, also with its conversation, or has disappeared by then, or its author
 * is blocked.
 */
const isOverAt = ({ chats, contacts }: Store, message: Message | undefined, instant: number) =>
  !message ||
  !!message.deleted ||
  !!contacts?.get(message.senderId)?.blocked ||
  expire(message, chats.get(message.chatId)?.ephemere, instant);

/** What the phone has taken in the life of this page: when it rings for which item. */
const taken = new WeakMap<object, Map<string, number>>();

/**
 * Hands every reminder to `planifier`; resolves with the number of those that it has taken. One for an item that is close rings soon
 * after it was first handed, and never again.
 */
export async function programmerRappels(
  magasin: Store,
  {
    planifier = planifierRappel,
    maintenant = Date.now(),
  }: { planifier?: (alarm: Alarm) => Promise<boolean>; maintenant?: number } = {},
): Promise<number> {
  const instants = taken.get(magasin) ?? new Map<string, number>();
  taken.set(magasin, instants);
  for (const [item, instant] of instants) if (instant < maintenant - JOUR) instants.delete(item);

  const rappels: Reminder[] = [];
  const agenda = await agendas(magasin, maintenant);
  for (const { id: chatId, updatedAt } of magasin.chats.values()) {
    if ((Number(updatedAt) || 0) < maintenant - QUIET) continue;
    const messages = agenda.get(chatId);
    const source = { chatId, messages, maintenant };
    const found = [...rappelsDepuisFil(source), ...rappelsPlanning(source)];
    // Nobody may be there to withdraw an alarm when its message disappears
    const lasts = ({ messageId, quandRappel }: (typeof found)[number]) =>
      !isOverAt(
        magasin,
        messages?.find(({ id }) => id === messageId),
        quandRappel,
      );
    rappels.push(...found.filter(lasts));
  }
  const cards = magasin.me && rappelFiches({ fiches: await lireFiches(), maintenant });
  if (cards) rappels.push(cards);

  let count = 0;
  for (const rappel of rappels) {
    const { id, quand, quandRappel } = rappel;
    const item = `${id} ${quand}`;
    const instant = instants.get(item) ?? quandRappel;
    if (instant <= maintenant) continue; // it has rung
    const chatId = rappel.type === 'fiches' ? '' : rappel.chatId;
    if (!(await planifier({ id, ...textsOf(rappel), chatId, quand: instant }))) continue;
    instants.set(item, instant);
    count += 1;
  }
  return count;
}

let running: Promise<void> | null = null;
let isAsked = false;
/** The account is leaving this device. */
let isOver = false;

/** Brings the phone's alarms up to date. One run at a time, and one more when it was asked for meanwhile; none outside the shell. */
export function rescheduleReminders(app: App): Promise<void> {
  if (!nativeDisponible()) return Promise.resolve();
  isAsked = true;
  running ??= run(app)
    .catch(error => console.warn('[kelva] rappels non programmés', error)) // the next run hands them all again
    .finally(() => {
      running = null;
    });
  return running;
}

async function run(app: App): Promise<void> {
  while (isAsked && !isOver) {
    isAsked = false;
    const held = await db.kvGet<Record<string, number>>(HELD, {});
    const now = Date.now();
    const kept = Object.fromEntries(Object.entries(held).filter(([, quand]) => quand > now));
    for (const id of await orphans(app, kept)) if (await annulerRappel(id)) delete kept[id];
    const planifier = async (alarm: Alarm) => {
      // A page that slept since then hands over nothing that has rung
      if (isOver || alarm.quand <= Date.now()) return false;
      kept[alarm.id] = alarm.quand;
      return planifierRappel(alarm);
    };
    try {
      await programmerRappels(app, { planifier });
    } finally {
      await db.kvSet(HELD, kept);
    }
  }
}

/** The alarms that are not to ring any more. What cannot be read now is looked for again by the next run. */
async function orphans(app: App, alarms: Readonly<Record<string, number>>): Promise<string[]> {
  const ids = Object.keys(alarms).filter(messageDuRappel);
  const messages = await db.getMany(STORES.MESSAGES, ids.map(messageDuRappel) as string[]).catch(error => {
    console.warn('[kelva] messages des rappels illisibles', error);
    return null;
  });
  return messages ? ids.filter((id, at) => isOverAt(app, messages[at], alarms[id]!)) : [];
}

/** Takes every alarm from the phone: whoever uses it next is not told what its former user had to do. */
export async function withdrawReminders(app: App): Promise<void> {
  isOver = true;
  await running;
  const ids = new Set(Object.keys(await db.kvGet<Record<string, number>>(HELD, {}).catch(() => ({}))));
  // Also what a page that ended too early has not written down
  await programmerRappels(app, { planifier: async ({ id }) => !!ids.add(id) });
  await Promise.all([...ids].map(annulerRappel));
  await db.kvDel(HELD);
}
