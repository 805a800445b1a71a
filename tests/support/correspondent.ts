import { LEGAL_VERSION } from '../../src/core/account/legal.ts';
import type { App } from '../../src/core/store/store.ts';
import {
  clearSessionCache,
  decryptJson,
  encryptJson,
  generateIdentity,
  type IdentityKeys,
  keyBinding,
  keyThumbprint,
  sharedKey,
  sign,
} from '../../src/core/transport/crypto.ts';
import type { MailboxAnswer } from '../../src/core/transport/net.ts';
import { createEnvelope, type Envelope, type EnvelopeType } from '../../src/core/transport/protocol.ts';

/** What the server wants to know of a new account. */
export async function registration({ sign: signing, ecdh }: IdentityKeys) {
  return {
    age18: true,
    termsVersion: LEGAL_VERSION,
    signPub: signing.public,
    ecdhPub: ecdh.public,
    ecdhProof: await keyBinding(signing.private, signing.public, ecdh.public),
    proof: await sign(signing.private, `kelvo/register/v1:${await keyThumbprint(signing.public)}`),
  };
}

/** For module tests: an account on the page's server that seals by hand whatever the test has it say. */
export class Correspondent {
  readonly app: App;
  readonly keys: IdentityKeys;
  readonly id: string;
  private readonly token: string;

  private constructor(app: App, keys: IdentityKeys, { id, token }: { id: string; token: string }) {
    this.app = app;
    this.keys = keys;
    this.id = id;
    this.token = token;
  }

  /** Someone who writes to the account of `app`. */
  static async of(app: App, name: string): Promise<Correspondent> {
    const keys = await generateIdentity();
    const body = { name, ...(await registration(keys)) };
    return new Correspondent(app, keys, await app._net().api('/api/accounts', { method: 'POST', body }));
  }

  /** Gives `app` an account, which it uses as if it were connected, and people who write to it. */
  static async meet<N extends string[]>(app: App, ...names: N): Promise<{ [K in keyof N]: Correspondent }> {
    await app.createAccount({ name: 'Ana', age18: true });
    Object.assign(app._net(), { token: app.token, id: app.me!.id });
    return (await Promise.all(names.map(name => Correspondent.of(app, name)))) as { [K in keyof N]: Correspondent };
  }

  /** An envelope to the account; `keys` are those of someone who speaks in this name. */
  async seal(type: EnvelopeType, body: object, { ecdh } = this.keys): Promise<Envelope> {
    const { id, identity } = this.app.me!;
    clearSessionCache(); // the test may speak with several keys under one id
    const key = await sharedKey(ecdh.private, identity.ecdh.public, this.id, id);
    const sealed = await encryptJson(key, { sentAt: Date.now(), from: this.id, ...body });
    return { ...createEnvelope({ from: this.id, to: id, type, body: sealed }), pub: ecdh.public };
  }

  /** Sends it by the server. */
  async relay(type: EnvelopeType, body: object): Promise<void> {
    const envelope = await this.seal(type, body);
    await this.app._net().api('/api/relay', { method: 'POST', body: { envelope }, token: this.token });
  }

  /** The bodies in the mailbox, in order. */
  async received(): Promise<any[]> {
    const { token } = this;
    const request = { method: 'POST', body: { since: 0 }, token };
    const { envelopes } = await this.app._net().api<MailboxAnswer>('/api/mailbox/pull', request);
    const open = async ({ from, body, pub }: Envelope) =>
      decryptJson(await sharedKey(this.keys.ecdh.private, pub!, this.id, from), body);
    return Promise.all(envelopes.map(open));
  }
}
