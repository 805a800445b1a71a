import { context } from './context.ts';

/** Asks for the acceptance of the terms in force when the account has not given it. Never rejects. */
export async function verifierConditions(): Promise<void> {
  const { app } = context;
  try {
    await app.chargerLegal();
    if (!app.consentementAJour()) (await import('./legal.ts')).demanderAcceptation();
  } catch (error) {
    console.warn('[kelva] conditions d’utilisation indisponibles :', (error as Error).message);
  }
}
