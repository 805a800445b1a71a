// Answers a call from its notification.
import type { CallIntent } from '../../core/store/types.ts';
import { holdPage } from '../kit/dom.ts';
import type { Ui } from './ui.ts';

/** The store forgets an answer after this, too. */
const ANSWER_MAX = 60_000;

/** Does what was pressed on a call's notification: its invitation may still be on the way. */
export function answerCall({ app, calls }: Ui, action: CallIntent['action'], callId = ''): void {
  if (calls.state === 'ringing') {
    if (!callId || callId === calls.callId) void (action === 'answer' ? calls.accept() : calls.reject());
    return;
  }
  if (calls.active) return;
  app.setCallIntent(action, callId);
  if (action === 'answer') holdUntilCall();
}

/** An update must not load the page anew between an answer and its call; the call then holds it by itself. */
function holdUntilCall(): void {
  const release = holdPage();
  const end = () => {
    clearTimeout(timer);
    watch.disconnect();
    release();
  };
  const timer = setTimeout(end, ANSWER_MAX);
  const watch = new MutationObserver(() => document.body.classList.contains('in-call') && end());
  watch.observe(document.body, { attributeFilter: ['class'] });
}
