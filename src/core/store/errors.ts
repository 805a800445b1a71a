import type { StoreError } from './types.ts';

/** An error that screens tell by its code. */
export const refusal = (code: string, text = code): StoreError => Object.assign(new Error(text), { code });
