import type { CallIntent } from '../../core/store/types.ts';
import type { Ui } from './ui.ts';

/** Does what was pressed on a call's notification: its invitation may still be on the way. */
export function answerCall({ app }: Ui, action: CallIntent['action'], callId = ''): void {
  app.setCallIntent(action, callId);
}
