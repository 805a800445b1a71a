/** Handing in homework: a file like any other, but whoever hands one in has to know when it has left. */
import { type ChatId, KIND } from '../../transport/protocol.ts';
import { targetChat } from '../chats.ts';
import { refusal } from '../errors.ts';
import { adoptHeritage, needsThisDevice } from '../mail/waiting.ts';
import { findMessage } from '../messages.ts';
import type { App } from '../store.ts';
import type { AttachmentMeta, Message } from '../types.ts';
import { answered, dateAfter } from './send-features.ts';

const STEP = 300;

export async function envoyerDevoirRendu(
  app: App,
  chatId: ChatId,
  devoirId: string,
  fichier: Blob | null | undefined,
  meta: AttachmentMeta,
): Promise<Message> {
  targetChat(app, chatId);
  const homework = answered(app, chatId, 'devoir', devoirId, ['devoir_introuvable', 'devoir introuvable']);
  if (!fichier) throw refusal('fichier_absent', 'fichier absent');
  const kind = KIND.DEVOIR_RENDU;
  const isFormer = (message: Message) =>
    message.kind === kind && message.devoirId === devoirId && message.senderId === app.me!.id;
  return app.sendAttachment(chatId, fichier, {
    ...meta,
    kind,
    devoirId,
    name: meta.name || (fichier as File).name || 'rendu',
    mime: meta.mime || fichier.type || 'application/octet-stream',
    forcerDepot: true, // an upload goes on after the next start, a direct transfer does not
    ts: dateAfter(homework, app.messagesOf(chatId), isFormer),
  });
}

export type Standing = 'leaving' | 'left' | 'failed';

/** How far a hand-in has come. Of what another device has sent only its own knows; here it counts as it arrives. */
export function standingOf(app: App, message: Message): Standing {
  const { senderId, state, attachment } = message;
  if (senderId !== app.me?.id || attachment?.inline !== undefined) return 'left';
  if (state === 'failed' || attachment?.depot?.echec) return 'failed';
  const { pret, economie } = attachment?.depot ?? {};
  // A device that has come later fetches the file from where it was left
  const isUploading = !!attachment?.depot && !!attachment.pending && !pret && !economie;
  if (state === 'sending' || isUploading) return 'leaving';
  // What a former page left behind is not known yet
  const isUnknown = state === 'queued' && !app._mail.heritage;
  return isUnknown || needsThisDevice(app, message) ? 'leaving' : 'left';
}

/**
 * Waits until a hand-in has left, or cannot. Null: it is gone, or, unless it `isNew`, nothing has held it up. The roads of a message
 * announce no end that would be common to all of them, so it is looked at again and again. Never rejects.
 */
export async function departure(app: App, { chatId, id }: Message, isNew: boolean): Promise<'left' | 'failed' | null> {
  const look = async () => {
    await adoptHeritage(app);
    const message = await findMessage(app, chatId, id);
    return message && !message.deleted ? standingOf(app, message) : null;
  };
  for (let isAwaited = isNew; app.me; isAwaited = true) {
    const standing = await look().catch(() => 'leaving' as const); // a disk that is busy answers the next time
    if (standing !== 'leaving') return isAwaited ? standing : null;
    await new Promise(resolve => setTimeout(resolve, STEP));
  }
  return null;
}
