import type { App } from '../../core/store/store.ts';
import type { Ui } from '../shell/ui.ts';

/**
 * What the entry screen needs of the start module, which opens it: the page's one store, and the sequence that starts the
 * signed-in application once an account is there. The start module fills it before anything else runs.
 */
export const context = {} as { app: App; boot: () => Promise<Ui> };
