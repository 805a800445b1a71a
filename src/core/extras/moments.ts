/** Moments: the recent photos of all conversations, worked out anew whenever they are looked at. */
import type { Message } from '../store/types.ts';
import type { ChatId, UserId } from '../transport/protocol.ts';

export const MOMENTS_MAX = 60;
export const MOMENTS_FENETRE_JOURS = 90;
export const MOMENTS_DESTINATAIRES_MAX = 10;
export const MOMENTS_DESTINATAIRES_AFFICHES = 40;
export const MOMENTS_LEGENDE_MAX = 300;

const JOUR = 86_400_000;

/**
 * `auteurId` and `ts` repeat fields of the message, which `isPhoto` has checked by then.
 */
export interface Moment {
  message: Message;
  chatId: ChatId;
  auteurId: UserId;
  ts: number;
}

const isRecord = (value: unknown): value is Record<string, any> => typeof value === 'object' && value !== null;
const isName = (value: unknown): value is string => typeof value === 'string' && value !== '';
/**
 * Zero, negative numbers and fractions give the fallback too: 7.5 is not rounded to 7.
 */
const entierPositif = (value: unknown, fallback: number): number =>
  Number.isInteger(value) && (value as number) > 0 ? (value as number) : fallback;

/** The photos among the messages of these conversations, newest first. What cannot be read is left out. */
export function momentsDe(
  conversations: unknown,
  { maintenant, limite, fenetreJours }: { maintenant?: number; limite?: number; fenetreJours?: number } = {},
): Moment[] {
  if (!Array.isArray(conversations)) return [];
  const now = Number.isFinite(maintenant) ? maintenant! : Date.now();
  const since = now - entierPositif(fenetreJours, MOMENTS_FENETRE_JOURS) * JOUR;
  // Keyed by message id across all conversations, so a photo found twice stays with the first one
  // read.
  const found = new Map<string, Moment>();
  for (const conversation of conversations) {
    // The guard is set for each conversation, so one that throws ends only its own reading; photos
    // already found in it remain.
    try {
      // A null conversation yields no name here and is skipped before its `messages` would be
      // read.
      const chatId = isName(conversation?.chatId) ? conversation.chatId : conversation?.id;
      if (!isName(chatId) || !Array.isArray(conversation.messages)) continue;
      for (const message of conversation.messages) {
        if (isPhoto(message) && message.ts >= since && message.ts <= now && !found.has(message.id)) {
          found.set(message.id, { message, chatId, auteurId: message.senderId!, ts: message.ts });
        }
      }
    } catch {
      // A damaged conversation; the others stand
    }
  }
  // Sorting comes before the cut, or the limit would keep the first found instead of the newest.
  // The id settles equal times, so the order doesn't depend on that of the conversations.
  return [...found.values()]
    .sort((a, b) => b.ts - a.ts || a.message.id.localeCompare(b.message.id))
    .slice(0, entierPositif(limite, MOMENTS_MAX));
}

function isPhoto(message: unknown): message is Message {
  if (!isRecord(message) || message.kind !== 'image' || message.deleted || message.system) return false;
  // A time that is not finite would make the sort's subtraction NaN.
  return isName(message.attachment?.id) && isName(message.id) && isName(message.senderId) && Number.isFinite(message.ts);
}
