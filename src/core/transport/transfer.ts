import type { UserId } from './protocol.ts';

export type TransferFrame =
  | { t: 'xfer-begin'; id: string; name: string; mime: string; size: number; kind: string; sha256: string | null; ts: number }
  | { t: 'xfer-end'; id: string; size: number }
  | { t: 'xfer-cancel'; id: string };
export interface TransferMeta {
  id?: string;
  name?: string;
  mime?: string;
  kind?: string;
}
export interface TransferEvents {
  progress: { id: string; peerId: UserId; sent: number; total: number; direction: 'in' | 'out'; done?: true };
  complete: { id: string; peerId: UserId; blob: Blob; meta: Extract<TransferFrame, { t: 'xfer-begin' }> };
  error: { id: string; peerId: UserId; reason: string; recu?: number | string; attendu?: number | string; meta?: object };
}
