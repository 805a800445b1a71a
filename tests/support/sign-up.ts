import type { Admission } from '../../src/core/transport/answers.ts';
import { generateIdentity } from '../../src/core/transport/crypto.ts';
import { Net } from '../../src/core/transport/net.ts';
import type { UserId } from '../../src/core/transport/protocol.ts';
import { registration } from './correspondent.ts';

/** In a page: a server link with a new account, fit to stand in for the store below the screens. */
export async function signUp(): Promise<{ id: UserId; token: string; net: Net; _net(): Net }> {
  const net = new Net();
  const body = { name: 'Camille', ...(await registration(await generateIdentity())) };
  const { id, token } = await net.api<Admission>('/api/accounts', { method: 'POST', body });
  net.token = token;
  return { id, token, net, _net: () => net };
}
