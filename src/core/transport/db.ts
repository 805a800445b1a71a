export const STORES = {
  KV: 'kv',
  CONTACTS: 'contacts',
  CHATS: 'chats',
  MESSAGES: 'messages',
  OUTBOX: 'outbox',
  FILES: 'files',
  DEPOTS: 'depots',
} as const; // indexes: chats updatedAt; messages chat, chatTs, ts; outbox createdAt
export interface StoredFile {
  id: string;
  blob: Blob;
  name: string;
  mime: string;
  size: number;
  at: number;
}
