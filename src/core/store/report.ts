import type { ChatId } from '../transport/protocol.ts';
import type { App } from './store.ts';
import type { Message, ReportDetails } from './types.ts';

/** Exactly what a report of this message would carry. */
export function reportDetails(app: App, chatId: ChatId, message: Message): ReportDetails {
  throw new Error('reportDetails: under construction');
}

/** Signs and sends an abuse report. */
export function reportMessage(
  app: App,
  report: { chatId: ChatId; msg: Message; reason: string; comment?: string },
): Promise<unknown> {
  throw new Error('reportMessage: under construction');
}
