// biome-ignore-all lint/correctness/noUnusedFunctionParameters: à construire
import type { CallManager } from './call.ts';
import type { CallButtonOptions } from './types.ts';

export function _render(calls: CallManager): void {
  throw new Error('à construire');
}

export function _buildScaffold(calls: CallManager): void {
  throw new Error('à construire');
}

export function _statusText(calls: CallManager): string {
  throw new Error('à construire');
}

export function _renderRing(calls: CallManager): void {
  throw new Error('à construire');
}

export function _cibleSortante(calls: CallManager): { id: string; name: string; avatar: string | null } {
  throw new Error('à construire');
}

export function _openQuickReplies(calls: CallManager): void {
  throw new Error('à construire');
}

export function _repondreParMessage(calls: CallManager, text: string): Promise<void> {
  throw new Error('à construire');
}

export function _renderActions(calls: CallManager): void {
  throw new Error('à construire');
}

export function _callButton(calls: CallManager, options: CallButtonOptions): HTMLButtonElement {
  throw new Error('à construire');
}

export function _openCallOptions(calls: CallManager): Promise<void> {
  throw new Error('à construire');
}

export function _openCallPlus(calls: CallManager): void {
  throw new Error('à construire');
}

export function _toggleCallControls(calls: CallManager, forcer: boolean | null): void {
  throw new Error('à construire');
}

export function _montrerCommandes(calls: CallManager): void {
  throw new Error('à construire');
}

export const isNarrow = (): boolean => matchMedia('(max-width: 820px)').matches;
