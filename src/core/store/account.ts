import type { App } from './store.ts';
import type { Account, NewAccount, ServerConfig, TermsAcceptance } from './types.ts';

/** Makes the keys, registers them with the server and keeps the account. */
export function createAccount(app: App, options: NewAccount): Promise<Account> {
  throw new Error('createAccount: under construction');
}

/** Proves the identity to the server; resolves with the token. */
export function login(app: App): Promise<string> {
  throw new Error('login: under construction');
}

/** Reads the terms in force and the recorded acceptance. */
export function chargerLegal(app: App): Promise<{ legal: ServerConfig['legal'] | null; terms: TermsAcceptance | null }> {
  throw new Error('chargerLegal: under construction');
}

/** Accepts the terms in force. */
export function accepterConditions(app: App, version?: string): Promise<TermsAcceptance> {
  throw new Error('accepterConditions: under construction');
}

/** Whether the recorded acceptance is of the terms in force. */
export function consentementAJour(app: App): boolean {
  throw new Error('consentementAJour: under construction');
}
