/**
 * The one door to the Android shell. Its web view puts a bridge on the page's global object before any script runs; a browser
 * has none, and every operation then gives its neutral value, so that callers keep one code path for both.
 */
interface KelvoNative {
  notifierMention?(mention: { nom: string; texte: string; chatId: string }): Promise<{ ok?: boolean }>;
}

const plugin =
  (globalThis as { kelvoPont?: { plugins?: { KelvoNative?: KelvoNative } } }).kelvoPont?.plugins?.KelvoNative ?? null;

/** Whether the application runs in the Android shell. */
export const nativeDisponible = (): boolean => plugin !== null;

/** Shows a notification for a mention, its text already opened; nothing goes to the network. */
export async function notifierMention({ nom = '', texte = '', chatId = '' } = {}): Promise<boolean> {
  if (!plugin?.notifierMention) return false;
  try {
    return !!(await plugin.notifierMention({ nom, texte, chatId })).ok;
  } catch (error) {
    console.warn('[kelvo] notification de mention impossible', (error as Error)?.message);
    return false;
  }
}
