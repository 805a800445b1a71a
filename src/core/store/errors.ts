import type { App } from './store.ts';
import type { StoreError } from './types.ts';

/** An error that screens tell by its code. */
export const refusal = (code: string, text = code): StoreError => Object.assign(new Error(text), { code });

/** Nobody would hear of what is changed on a device that was removed, until its owner signs in there anew: then all would. */
export function requireAccess({ accessEnded }: App): void {
  if (accessEnded) throw refusal(accessEnded, '');
}
