/** The public handle by which others find the account. */
import { answered } from '../../transport/net-traffic.ts';
import { normaliserPoignee } from '../poignee.ts';
import type { App } from '../store.ts';
import type { DirectoryProfile } from '../types.ts';
import { changeAccount } from './account.ts';

/**
 * The held account changes only after the server has answered, so a request that throws leaves the
 * old handle in place. The server's spelling wins over the normalised text.
 */
export async function reserverPoignee(app: App, text: string): Promise<string> {
  const wanted = normaliserPoignee(text);
  const request = { method: 'POST', body: { handle: wanted }, token: app.token };
  const handle = answered(await app._net().api<{ handle?: string }>('/api/handles', request)).handle || wanted;
  await changeAccount(app, { handle });
  app._announce('profile');
  return handle;
}

export async function libererPoignee(app: App): Promise<true> {
  answered(await app._net().api('/api/handles', { method: 'DELETE', token: app.token }));
  // `null` says that there is none; `_applyProfile` takes `undefined` as not said and keeps the
  // held handle.
  await changeAccount(app, { handle: null });
  app._announce('profile');
  return true;
}

export function resoudrePoignee(app: App, text: string): Promise<DirectoryProfile> {
  // Encoded, so that a slash or question mark stays inside the path segment.
  return app._net().api(`/api/handles/${encodeURIComponent(normaliserPoignee(text))}`, { token: app.token });
}
