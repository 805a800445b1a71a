import { createHash, createPrivateKey, createPublicKey, verify } from 'node:crypto';
import type { CDPSession, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type * as Passkey from '../src/core/transport/passkey.ts';
import { Lab } from './support/browser.ts';
import { TestServer } from './support/server.ts';

let server: TestServer;
let lab: Lab;
beforeAll(async () => {
  server = await TestServer.start();
  lab = await Lab.open(server);
});
afterAll(async () => {
  await lab?.close();
  await server?.stop();
});

async function device(hasPrf: boolean): Promise<{ page: Page; cdp: CDPSession; authenticatorId: string }> {
  const page = await lab.page();
  const cdp = await page.context().newCDPSession(page);
  await cdp.send('WebAuthn.enable');
  const { authenticatorId } = await cdp.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      ctap2Version: 'ctap2_1',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      automaticPresenceSimulation: true,
      hasPrf,
    },
  });
  return { page, cdp, authenticatorId };
}

const challenge = Buffer.from('a challenge of the server').toString('base64url');

const enrol = (page: Page, excludeCredentials?: string[]) =>
  page.evaluate(
    async ([challenge, excludeCredentials]) => {
      const { creerPasskey } = await load<typeof Passkey>('/src/core/transport/passkey.ts');
      const user = { id: 'a2wtQjNHMi1HRTRW', name: 'kl-B3G2-GE4V', displayName: 'Ana' };
      return creerPasskey({ challenge, rpId: 'localhost', user, excludeCredentials }).catch((error: Error) => error.name);
    },
    [challenge, excludeCredentials] as const,
  );

test('a passkey carries the keys to a device that knows nothing of the account', async () => {
  const { page, cdp, authenticatorId } = await device(true);
  const created = await enrol(page);
  if (typeof created === 'string') throw new Error(created);
  expect(created.prf).toBe(true);
  expect(await enrol(page, [created.credentialId])).toBe('InvalidStateError');

  const result = await page.evaluate(
    async ([challenge, credentialId]) => {
      const passkey = await load<typeof Passkey>('/src/core/transport/passkey.ts');
      const secret = await passkey.evaluerPrf({ credentialId, rpId: 'localhost' });
      const wrap = await passkey.encryptWithPasskey(secret!, { name: 'Ana' });
      const { prf, ...signed } = await passkey.signerPasskey({ challenge, rpId: 'localhost' });
      return {
        support: passkey.passkeySupport(),
        length: prf?.length,
        signed,
        opened: await passkey.decryptWithPasskey(prf!, wrap),
      };
    },
    [challenge, created.credentialId] as const,
  );
  expect(result).toMatchObject({ support: true, length: 32, opened: { name: 'Ana' } });

  // The signature is the enrolled key's own, over the server's challenge.
  const { signed } = result;
  expect(signed.credentialId).toBe(created.credentialId);
  const clientData = Buffer.from(signed.clientDataJSON, 'base64url');
  expect(JSON.parse(clientData.toString())).toMatchObject({ type: 'webauthn.get', challenge });
  const { credentials } = await cdp.send('WebAuthn.getCredentials', { authenticatorId });
  const key = createPrivateKey({ key: Buffer.from(credentials[0]!.privateKey, 'base64'), format: 'der', type: 'pkcs8' });
  const data = Buffer.concat([
    Buffer.from(signed.authenticatorData, 'base64url'),
    createHash('sha256').update(clientData).digest(),
  ]);
  expect(verify('sha256', data, createPublicKey(key), Buffer.from(signed.signature, 'base64url'))).toBe(true);
});

test('an authenticator without a secret still signs in', async () => {
  const { page } = await device(false);
  const created = await enrol(page);
  if (typeof created === 'string') throw new Error(created);
  const secrets = await page.evaluate(
    async ([challenge, credentialId]) => {
      const { evaluerPrf, signerPasskey } = await load<typeof Passkey>('/src/core/transport/passkey.ts');
      const { prf } = await signerPasskey({ challenge, rpId: 'localhost' });
      return [await evaluerPrf({ credentialId, rpId: 'localhost' }), prf];
    },
    [challenge, created.credentialId] as const,
  );
  expect([created.prf, ...secrets]).toEqual([false, null, null]);
});
