/** Whether passkeys can be used here. It stands apart from the ceremonies, because every start asks it. */
export function passkeySupport(): boolean {
  return (
    globalThis.isSecureContext === true &&
    typeof PublicKeyCredential === 'function' &&
    typeof navigator.credentials?.create === 'function'
  );
}
