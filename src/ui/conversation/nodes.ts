// The fixed elements of the conversation, found once.
import { el } from '../kit/dom.ts';

/** The elements of the conversation's frame, found once by their ids. Those that an older page shell may lack can be null. */
const IDS = {
  pane: 'chat-pane',
  empty: 'empty-state',
  chat: 'chat',
  messages: 'messages',
  input: 'composer-input',
  send: 'btn-send',
  emoji: 'btn-emoji',
  attach: 'btn-attach',
  voice: 'btn-voice',
  recorder: 'recorder',
  recorderTime: 'recorder-time',
  replyPreview: 'reply-preview',
  replyName: 'reply-preview-name',
  replyText: 'reply-preview-text',
  replyCancel: 'reply-cancel',
  banner: 'chat-banner',
  pinned: 'pinned-banner',
  left: 'chat-left',
  statutSlot: 'statut-bandeau-slot',
  scrollDown: 'scroll-down',
  scrollDownCount: 'scroll-down-count',
  name: 'chat-name',
  sub: 'chat-sub',
  headAvatar: 'chat-avatar',
  typingLine: 'typing-line',
  dropzone: 'dropzone',
  fileInput: 'file-input',
  imageInput: 'image-input',
  cameraInput: 'camera-input',
  brouillon: 'attach-brouillon',
  back: 'btn-back',
  call: 'btn-call',
  video: 'btn-video',
  info: 'btn-chat-info',
  more: 'btn-chat-more',
  searchBtn: 'btn-search-chat',
  searchBar: 'chat-search',
  searchInput: 'chat-search-input',
  searchCount: 'chat-search-count',
  searchPrev: 'chat-search-prev',
  searchNext: 'chat-search-next',
  searchClose: 'chat-search-close',
} as const;

/**
 * The keys whose elements lose null from their type. Nothing checks this at run time, so a key
 * belongs here only if each page shell has its element. The tray, brouillon, is the exception:
 * findNodes puts one in before the composer where the shell has none.
 */
type Required =
  | 'messages'
  | 'input'
  | 'send'
  | 'emoji'
  | 'attach'
  | 'voice'
  | 'replyCancel'
  | 'chat'
  | 'empty'
  | 'dropzone'
  | 'fileInput'
  | 'imageInput'
  | 'brouillon'
  | 'name'
  | 'sub'
  | 'headAvatar'
  | 'typingLine';
type Field<K> = K extends 'input'
  ? HTMLTextAreaElement
  : K extends 'cameraInput' | 'fileInput' | 'imageInput' | 'searchInput'
    ? HTMLInputElement
    : HTMLElement;
/**
 * The mapping also removes the readonly that the constant assertion puts on the ids. So send is a
 * plain HTMLElement, while back has to be tested for null before use.
 */
export type Nodes = { -readonly [K in keyof typeof IDS]: K extends Required ? Field<K> : Field<K> | null } & {
  composer: HTMLElement | null;
  /** Read out by screen readers; nobody sees it. */
  arrival: HTMLElement;
};

export function findNodes(): Nodes {
  const composer = document.querySelector<HTMLElement>('.composer');
  // An older page shell has no tray
  if (!document.getElementById(IDS.brouillon)) {
    // This has to precede the lookup below, which would otherwise record null for the tray.
    composer?.before(el('div', { id: IDS.brouillon, className: 'attach-brouillon hidden' }));
  }
  // An absent id stays in the result as null, which is what the nullable fields report.
  const found = Object.entries(IDS).map(([key, id]) => [key, document.getElementById(id)]);
  // A live region is announced when its text changes, so it is put into the page empty and filled
  // later. Each call appends another one, so one call per page is enough.
  const arrival = el('div', { className: 'visually-hidden', role: 'status' });
  document.getElementById('chat')?.append(arrival);
  return { ...Object.fromEntries(found), composer, arrival } as Nodes;
}
