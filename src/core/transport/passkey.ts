/**
 * The device side of passkeys: one ceremony that creates, one that signs. The server verifies; nothing here is trusted.
 * Where the authenticator offers PRF, the passkey also yields a stable secret that keys the wrap of the account's keys.
 * Ceremonies that the user cancels or the platform refuses reject with the platform's own error.
 */
import type { PasskeyEnrolment } from './answers.ts';
import { b64url, fromB64url, randomBytes, utf8 } from './octets.ts';

export { passkeySupport } from './passkey-support.ts';
export { decryptWithPasskey, encryptWithPasskey } from './seal.ts';

interface PasskeyCreation {
  credentialId: string;
  clientDataJSON: string;
  attestationObject: string;
  prf: boolean;
}
interface PasskeyAssertion {
  credentialId: string;
  clientDataJSON: string;
  authenticatorData: string;
  signature: string;
  prf: Uint8Array | null;
}

const TIMEOUT = 60_000;

/** One salt for every device and credential, for ever: another one gives another secret, and the wraps stay shut. */
export const prfSalt = (): Uint8Array<ArrayBuffer> => utf8('kelvo/v1/passkey-salt');

const allowed = (id: string): PublicKeyCredentialDescriptor => ({ type: 'public-key', id: fromB64url(id) });

const extensionsOf = (credential: PublicKeyCredential): AuthenticationExtensionsClientOutputs =>
  credential.getClientExtensionResults?.() ?? {};

export async function creerPasskey({
  challenge,
  rpId,
  user,
  excludeCredentials = [],
}: PasskeyEnrolment): Promise<PasskeyCreation> {
  const credential = (await navigator.credentials.create({
    publicKey: {
      challenge: fromB64url(challenge),
      rp: { id: rpId, name: 'Kelvo' },
      user: { id: fromB64url(user.id), name: user.name, displayName: user.displayName },
      // ES256 and nothing else, though the browser warns: the server verifies no other signature
      pubKeyCredParams: [{ type: 'public-key', alg: -7 }],
      authenticatorSelection: { userVerification: 'required', residentKey: 'required', requireResidentKey: true },
      excludeCredentials: excludeCredentials.map(allowed),
      extensions: { prf: {} },
      timeout: TIMEOUT,
      attestation: 'none',
    },
  })) as PublicKeyCredential;
  const response = credential.response as AuthenticatorAttestationResponse;
  const { prf } = extensionsOf(credential);
  return {
    credentialId: b64url(credential.rawId),
    clientDataJSON: b64url(response.clientDataJSON),
    attestationObject: b64url(response.attestationObject),
    // Many authenticators only report the extension here and give its output from the first assertion on.
    prf: prf ? (prf.enabled ?? true) : false,
  };
}

async function assertion(
  options: Pick<PublicKeyCredentialRequestOptions, 'challenge' | 'rpId' | 'allowCredentials'>,
): Promise<{ credential: PublicKeyCredential; prf: Uint8Array<ArrayBuffer> | null }> {
  const credential = (await navigator.credentials.get({
    publicKey: {
      ...options,
      userVerification: 'required',
      extensions: { prf: { eval: { first: prfSalt() } } },
      timeout: TIMEOUT,
    },
  })) as PublicKeyCredential;
  const output = extensionsOf(credential).prf?.results?.first;
  return { credential, prf: output ? new Uint8Array(output as ArrayBuffer).slice() : null };
}

/** The passkey's secret, or null where the authenticator has none to give. */
export async function evaluerPrf({ credentialId, rpId }: { credentialId: string; rpId: string }): Promise<Uint8Array | null> {
  // Nobody checks this signature: only the secret matters.
  const { prf } = await assertion({ challenge: randomBytes(32), rpId, allowCredentials: [allowed(credentialId)] });
  return prf;
}

/** Signs in with whichever passkey the user picks: a new device knows nothing of the account yet. */
export async function signerPasskey({ challenge, rpId }: { challenge: string; rpId: string }): Promise<PasskeyAssertion> {
  const { credential, prf } = await assertion({ challenge: fromB64url(challenge), rpId });
  const response = credential.response as AuthenticatorAssertionResponse;
  return {
    credentialId: b64url(credential.rawId),
    clientDataJSON: b64url(response.clientDataJSON),
    authenticatorData: b64url(response.authenticatorData),
    signature: b64url(response.signature),
    prf,
  };
}
