/** What a conversation says of the changes of its group. */
import type { UserId } from '../../transport/protocol.ts';
import { nomDe } from '../people/contacts.ts';
import type { App } from '../store.ts';
import type { Chat } from '../types.ts';

export const renamed = (app: App, id: UserId, name: string) => `${nomDe(app, id)} a renommé le groupe en « ${name} »`;
export const joined = (app: App, id: UserId) => `${nomDe(app, id)} a rejoint le groupe`;
export const left = (app: App, id: UserId) => `${nomDe(app, id)} a quitté le groupe`;

/** Says what has become of a member, not without end; behind a crowd of invented people, nobody whom the user knows comes in unseen. */
export function noteMember(app: App, chat: Chat, author: UserId, id: UserId, text: string): void {
  const isSaid =
    author === app.me!.id ||
    app._mail.memberNotes.take(`${chat.id} ${author}`) ||
    (app.findContact(id)?.added && app._groups.acquaintances.take(`${chat.id} ${id}`));
  if (isSaid) app._systemMessage(chat, text);
}
