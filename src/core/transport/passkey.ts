export interface PasskeyCreation {
  credentialId: string;
  clientDataJSON: string;
  attestationObject: string;
  prf: boolean;
}
export interface PasskeyAssertion {
  credentialId: string;
  clientDataJSON: string;
  authenticatorData: string;
  signature: string;
  prf: Uint8Array | null;
}
