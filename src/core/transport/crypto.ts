export interface PublicJwk {
  kty: 'EC';
  crv: 'P-256';
  x: string;
  y: string;
}
export interface PrivateJwk extends PublicJwk {
  d: string;
}
export interface KeyPairJwk {
  public: PublicJwk;
  private: PrivateJwk;
}
export interface IdentityKeys {
  sign: KeyPairJwk;
  ecdh: KeyPairJwk;
}
export interface PasswordSealed<F extends 'kelvo-backup-v1' | 'kelvo-history-v1'> {
  // fields in this order
  format: F;
  kdf: 'PBKDF2-SHA256';
  iterations: number;
  salt: string;
  iv: string;
  data: string;
  createdAt: number;
}
export type SealedBackup = PasswordSealed<'kelvo-backup-v1'>;
export type HistoryArchive = PasswordSealed<'kelvo-history-v1'> & { skippedFiles?: number }; // added by Part 4.120
export interface KeySealed<F extends 'kelvo-passkey-v1' | 'kelvo-pair-v1'> {
  format: F;
  kdf: 'HKDF-SHA256';
  iv: string;
  data: string;
  createdAt: number;
}
export type PasskeyWrap = KeySealed<'kelvo-passkey-v1'>;
export type PairingSeal = KeySealed<'kelvo-pair-v1'>;
