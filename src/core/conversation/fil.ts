import type { Message } from '../store/types.ts';

/** One root message and the replies that stand beside the conversation, not in it. */
export interface Fil {
  racine: Message | null;
  reponses: Message[];
}

/** Whether a value can name a thread's root: only messages that people send can, no notes of the application. */
export function filValide(valeur: unknown): valeur is string {
  return typeof valeur === 'string' && /^m_[a-z0-9]{4,40}$/i.test(valeur);
}

/** The message whose thread a message belongs to. Threads have one level: the root's own thread is not followed. */
export function racineDe(message: Message | null | undefined, messages?: readonly Message[] | null): Message | null {
  if (!message?.threadId) return message ?? null;
  return liste(messages).find(({ id }) => id === message.threadId) ?? message;
}

export function filDe(messages: readonly Message[] | null | undefined, racineId: string): Fil {
  const tous = liste(messages);
  return {
    racine: tous.find(({ id }) => id === racineId) ?? null,
    reponses: tous.filter(({ threadId, deleted }) => threadId === racineId && !deleted),
  };
}

export function compterReponses(messages: readonly Message[] | null | undefined, racineId: string): number {
  return filDe(messages, racineId).reponses.length;
}

const liste = (messages: readonly Message[] | null | undefined): readonly Message[] => (Array.isArray(messages) ? messages : []);
