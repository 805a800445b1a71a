import { normaliserPoignee } from '../poignee.ts';
import type { App } from '../store.ts';
import type { DirectoryProfile } from '../types.ts';
import { changeAccount } from './account.ts';

export async function reserverPoignee(app: App, valeur: string): Promise<string> {
  const voulue = normaliserPoignee(valeur);
  const answer = await app._net().api('/api/handles', { method: 'POST', body: { handle: voulue }, token: app.token });
  const handle: string = answer?.handle || voulue;
  await changeAccount(app, { handle });
  app._announce('profile');
  return handle;
}

export async function libererPoignee(app: App): Promise<true> {
  await app._net().api('/api/handles', { method: 'DELETE', token: app.token });
  await changeAccount(app, { handle: null });
  app._announce('profile');
  return true;
}

export function resoudrePoignee(app: App, valeur: string): Promise<DirectoryProfile> {
  return app._net().api(`/api/handles/${encodeURIComponent(normaliserPoignee(valeur))}`, { token: app.token });
}
