import { LEGAL_VERSION } from '../../src/core/account/legal.ts';
import { generateIdentity, keyBinding, keyThumbprint, sign } from '../../src/core/transport/crypto.ts';
import { Net } from '../../src/core/transport/net.ts';
import type { UserId } from '../../src/core/transport/protocol.ts';

/** In a page: a server link with a new account, fit to stand in for the store below the screens. */
export async function signUp(): Promise<{ id: UserId; token: string; net: Net; _net(): Net }> {
  const net = new Net();
  const keys = await generateIdentity();
  const body = {
    ...{ name: 'Camille', avatar: null, bio: '', inviteCode: '', age18: true, termsVersion: LEGAL_VERSION },
    signPub: keys.sign.public,
    ecdhPub: keys.ecdh.public,
    ecdhProof: await keyBinding(keys.sign.private, keys.sign.public, keys.ecdh.public),
    proof: await sign(keys.sign.private, `kelvo/register/v1:${await keyThumbprint(keys.sign.public)}`),
  };
  const { id, token } = await net.api('/api/accounts', { method: 'POST', body });
  net.token = token;
  return { id, token, net, _net: () => net };
}
