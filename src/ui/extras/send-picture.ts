import type { App } from '../../core/store/store.ts';
import type { AttachmentMeta } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { holdPage } from '../kit/dom.ts';

/** Sends a picture. Resolves when it stands in the conversation; on a slow line it leaves much later, and the page is held until then. */
export function sendPicture(app: App, chatId: ChatId, picture: Blob, meta: AttachmentMeta): Promise<void> {
  const releasePage = holdPage();
  return new Promise((onStored, refuse) => {
    const sent = app.sendAttachment(chatId, picture, { ...meta, kind: 'image', mime: picture.type, onStored });
    sent.then(() => onStored(), refuse).finally(releasePage);
  });
}
