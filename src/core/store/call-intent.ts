import type { App } from './store.ts';
import type { CallIntent } from './types.ts';

const INTENTION_MAX = 60_000;
/** For notifications that do not say which call they announce. */
const INTENT_WITHOUT_CALL_MAX = 15_000;

/** Keeps the answer chosen on a call notification, which can only open the application, until the invitation arrives. */
export function setCallIntent(app: App, action: string, callId = ''): void {
  if (action !== 'answer' && action !== 'decline') return;
  app.pendingCallIntent = { action, callId: String(callId ?? ''), at: Date.now() };
}

export function takeCallIntent(app: App, callId = ''): CallIntent['action'] | null {
  const intent = app.pendingCallIntent;
  if (!intent) return null;
  const expired = Date.now() - intent.at > (intent.callId ? INTENTION_MAX : INTENT_WITHOUT_CALL_MAX);
  // An invitation of another call, an expired one from the mailbox for instance, leaves the answer to its own call.
  if (!expired && intent.callId && intent.callId !== callId) return null;
  app.pendingCallIntent = null;
  return expired ? null : intent.action;
}
