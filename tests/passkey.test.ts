/*
 * Checks passkeys from both ends: the first two tests call the transport module's functions inside
 * a lab page, the last two go through the running app and its restore screen. One server, lab and
 * browser are opened for all tests, while each test adds its own virtual authenticator to a fresh
 * page, with or without a PRF secret. With that secret, the passkey alone brings the account back;
 * without it, signing in still works but the vault password is needed as well.
 */
import { createHash, createPrivateKey, createPublicKey, verify } from 'node:crypto';
import type { Browser, CDPSession, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import type * as Passkey from '../src/core/transport/passkey.ts';
import { addAuthenticator } from './support/authenticator.ts';
import { Lab, openBrowser } from './support/browser.ts';
import { TestServer } from './support/server.ts';
import { Visitor } from './support/visitor.ts';

let server: TestServer;
let lab: Lab;
let browser: Browser;
beforeAll(async () => {
  server = await TestServer.start();
  // The server comes first because the lab is opened against it; the lab and the browser do not
  // depend on each other and start together.
  [lab, browser] = await Promise.all([Lab.open(server), openBrowser()]);
});
afterAll(async () => {
  // The optional calls matter when the setup failed halfway and some of these were never assigned.
  // The pages close before the server they talk to.
  await Promise.all([lab?.close(), browser?.close()]);
  await server?.stop();
});

async function device(hasPrf: boolean): Promise<{ page: Page; cdp: CDPSession; authenticatorId: string }> {
  const page = await lab.page();
  return { page, ...(await addAuthenticator(page, hasPrf)) };
}

const challenge = Buffer.from('a challenge of the server').toString('base64url');

/**
 * Resolves to the created credential, or to the error's name as a string, so callers test for a
 * string before using it. The inner function runs in the browser and cannot see this module's
 * variables; hence the challenge and the exclusion list travel as arguments.
 */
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
  // The second enrolment excludes the credential just created, so an authenticator that already
  // holds it has to refuse. WebAuthn reports that as InvalidStateError.
  expect(await enrol(page, [created.credentialId])).toBe('InvalidStateError');

  const result = await page.evaluate(
    async ([challenge, credentialId]) => {
      const passkey = await load<typeof Passkey>('/src/core/transport/passkey.ts');
      // Two separate ceremonies must yield the same secret: this one encrypts the wrap, and the
      // one returned by signerPasskey opens it. Signing gets no credential id, as on a device that
      // does not know the account yet, so the authenticator must find the passkey by itself.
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
  // The key is read from the authenticator through the debugging protocol, so the check does not
  // depend on anything the page reported about it.
  const key = createPrivateKey({ key: Buffer.from(credentials[0]!.privateKey, 'base64'), format: 'der', type: 'pkcs8' });
  // WebAuthn signs the authenticator data followed by the SHA-256 of the client data, in that
  // order. The client data must be hashed from the exact bytes received; serialising the parsed
  // JSON again could change them.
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

const says = (page: Page, text: string) => page.locator('.toast', { hasText: text }).first().waitFor();

/** An account with a passkey, on a device that then forgets everything but the passkey. */
async function forgetful(hasPrf: boolean, before: () => Promise<unknown> = async () => {}) {
  const ana = await Visitor.arrive(browser, server);
  const id = await ana.signUp('Ana');
  await addAuthenticator(ana.page, hasPrf);
  const { wrap } = await ana.page.evaluate(() => kelvo.app.enrollPasskey());
  expect(wrap).toBe(hasPrf);
  // Runs inside the page, so the callback may use the page's globals but nothing from this module.
  // It has to come after the enrolment and before the wipe, while the account still exists there.
  await ana.page.evaluate(before);
  await ana.page.evaluate(() => kelvo.app.wipeAll());
  await ana.page.reload();
  await ana.page.click('[data-tab=restore]');
  return { ana, id };
}

test('a fingerprint is enough to have the account back', async () => {
  const { ana, id } = await forgetful(true);
  await ana.page.click('#btn-passkey-login');
  await says(ana.page, 'Compte restauré');
  // The same id as at sign-up shows that the old account is back, not a new one.
  expect(await ana.online()).toBe(id);
});

test('a passkey without a secret needs the vault and its password', async () => {
  const { ana, id } = await forgetful(false, () =>
    kelvo.app.saveVault('mot de passe', { recoveryCode: '22222-33333-44444-55555-66666' }),
  );
  // The attempts share one page and run in this order, so the form must still work after an empty
  // password and after a wrong one.
  for (const [password, answer] of [
    ['', 'saisissez le mot de passe du coffre'],
    ['mauvais mot', 'Passkey refusée'],
    ['mot de passe', 'Compte restauré'],
  ] as const) {
    await ana.page.fill('#restore-password', password);
    await ana.page.click('#btn-passkey-login');
    await says(ana.page, answer);
  }
  expect(await ana.online()).toBe(id);
});
