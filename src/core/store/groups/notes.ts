/** What a conversation says of the changes of its group. */
import type { UserId } from '../../transport/protocol.ts';
import { nomDe } from '../people/contacts.ts';
import type { App } from '../store.ts';

export const renamed = (app: App, id: UserId, name: string) => `${nomDe(app, id)} a renommé le groupe en « ${name} »`;
export const joined = (app: App, id: UserId) => `${nomDe(app, id)} a rejoint le groupe`;
export const left = (app: App, id: UserId) => `${nomDe(app, id)} a quitté le groupe`;
