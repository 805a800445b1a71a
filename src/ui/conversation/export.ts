// Writes a conversation down as one page that can be read anywhere.
import { texteOuvert } from '../../core/extras/capsule.ts';
import { messageExpire } from '../../core/extras/status-rule.ts';
import { nativeDisponible } from '../../core/native/native.ts';
import { readHistory } from '../../core/store/history.ts';
import { nomDe } from '../../core/store/people/contacts.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import type { UserId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { downloadBlob, escapeHtml, toast } from '../kit/dom.ts';
import { ouvrirPieceJointe } from '../native/open-attachment.ts';
import type { Ui } from '../shell/ui.ts';

// The page is French whatever the interface speaks: it outlives the setting.
const DATE = new Intl.DateTimeFormat('fr-FR', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
});

/** One odd message must not cost all others. */
function dateText(ts: number): string {
  // A missing or NaN time becomes 0, the start of 1970. A number too large for a Date, such as
  // 1e300, gives an invalid one, on which DATE.format would throw and end the whole export, so it
  // yields an empty text.
  const date = new Date(ts || 0);
  return Number.isNaN(date.getTime()) ? '' : DATE.format(date);
}

/**
 * Goes unescaped into the page's style element, so nothing from a conversation may be put in here.
 * With unicode-bidi: plaintext each name and text takes its direction from its own letters, so
 * right-to-left writing reads properly on a French page.
 */
const STYLE = `
:root { color-scheme: light dark; }
body { max-width: 760px; margin: 24px auto; padding: 0 16px; box-sizing: border-box; font: 15px/1.5 system-ui, sans-serif; overflow-wrap: anywhere; }
h1 { font-size: 20px; }
.meta, .msg header { color: #888; font-size: 12.5px; }
.avertissement { padding: 8px 12px; border-left: 3px solid #e5a43c; background: rgb(229 164 60 / 12%); }
.msg { padding: 8px 0; border-top: 1px solid rgb(136 136 136 / 25%); }
.msg header { display: flex; justify-content: space-between; gap: 16px; }
.msg time { white-space: nowrap; }
.msg p { margin: 0; }
.msg strong, .msg p { unicode-bidi: plaintext; }
.msg.moi strong { color: #07a854; }
.msg.fil p::before { content: "↳ "; color: #888; }
`;

/** The name of the exported file. */
export function nomFichierExport(nom: string | null | undefined, maintenant = Date.now()): string {
  // A whole run of forbidden characters, spaces and dashes becomes one dash, then a dash at either
  // end goes: "Famille / Amis" gives "Famille-Amis", and a name made of signs alone ends up empty.
  const base = (nom ?? '')
    .trim()
    // biome-ignore lint/suspicious/noControlCharactersInRegex: file names cannot hold them
    .replace(/[\\/:*?"<>|\u0000-\u001f\u007f\s-]+/g, '-')
    .replace(/^-|-$/g, '');
  const date = new Date(maintenant);
  const jour = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(part => String(part).padStart(2, '0')).join('-');
  // Spreading the string counts code points, so the cut at 60 cannot split an emoji's surrogate
  // pair. An empty base falls back to "conversation".
  return `kelvo-${[...base].slice(0, 60).join('') || 'conversation'}-${jour}.html`;
}

/**
 * The trim takes away the space after the tag when there is no text: "[photo]", not "[photo] ".
 */
const tagged = (tag: string, text: string | null | undefined) => `[${tag}] ${text ?? ''}`.trim();

/** What a message comes to in one readable line. */
export function texteMessage(message: Message | null | undefined): string {
  if (!message) return '';
  const { kind, attachment, contact, position, echeance, sondage, capsule } = message;
  const text = message.text ?? '';
  // The order of these checks decides. Deletion wins over everything, and a reply in a thread
  // reads as its text whatever its kind, so the switch sees neither.
  if (message.deleted) return '[message supprimé]';
  if (message.threadId) return `[fil] ${text}`;
  switch (kind) {
    case 'image':
      return tagged('photo', text);
    case 'voice': {
      // 12.2 seconds read as 12. A missing duration and one that rounds to 0 both leave the number
      // out.
      const seconds = Math.round(attachment?.duration ?? 0);
      return seconds ? `[vocal ${seconds}s]` : '[vocal]';
    }
    case 'file':
      return tagged('fichier', attachment?.name);
    case 'contact':
      return tagged('contact', contact?.name);
    case 'position':
      return tagged('position', position?.label);
    case 'echeance':
      // An empty title falls back to the text just as a missing one does, which ?? would not do.
      // The poll below follows the same rule.
      return tagged('échéance', echeance?.titre || text);
    case 'sondage':
      return tagged('sondage', sondage?.question || text);
    case 'annonce':
      return tagged('annonce', text);
    case 'call':
      return tagged('appel', text);
    case 'capsule':
      // The capsule alone decides what is written: one whose opening time is still ahead gives an
      // empty line, so its content does not leak into the page.
      return texteOuvert(capsule);
    default:
      return text;
  }
}

interface Exported {
  nom: string;
  html: string;
  /** Messages written. */
  nombre: number;
}

/** A conversation as one page that needs nothing else; the messages stand in the order given. */
export function exporterConversation({
  chat,
  messages,
  nomDe,
  moi,
  maintenant = Date.now(),
}: {
  chat: Pick<Chat, 'name'>;
  messages: readonly Message[];
  /**
   * Inside the function this name hides the imported nomDe, which also wants the app. The caller
   * passes one that is already bound to it.
   */
  nomDe: (id: UserId) => string;
  moi: UserId;
  maintenant?: number;
}): Exported {
  // One moment serves for the expiry check, the date on the page and the file name, so they cannot
  // disagree. The count returned is taken after this filter and may be lower than the number of
  // messages given.
  const kept = messages.filter(message => !message.system && !messageExpire(message, maintenant));
  const articles = kept.map(message => {
    const { senderId, threadId, ts } = message;
    const isOwn = senderId === moi;
    const author = isOwn ? 'Moi' : nomDe(senderId) || senderId;
    // Escaping comes first. The other way round, the line breaks would be escaped too and show as
    // written tags.
    const line = escapeHtml(texteMessage(message)).replaceAll('\n', '<br>');
    return `<article class="msg${isOwn ? ' moi' : ''}${threadId ? ' fil' : ''}"><header><strong>${escapeHtml(author)}</strong><time>${dateText(ts)}</time></header><p>${line}</p></article>`;
  });
  // Escaped once for both places it stands in, the title element and the heading. The file name
  // below starts from the raw name, as entities like &amp;amp; have no place there.
  const title = escapeHtml(chat.name || 'Conversation');
  const html = `<!doctype html>
<html lang="fr">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Kelvo — ${title}</title>
<style>${STYLE}</style>
</head>
<body>
<h1>${title}</h1>
<div class="meta">Conversation exportée de Kelvo le ${dateText(maintenant)}</div>
<p class="avertissement">Ce fichier est <strong>en clair</strong> : toute personne qui le lit voit ces messages. Ne le partagez qu'en confiance.</p>
${articles.join('\n')}
</body>
</html>
`;
  return { nom: nomFichierExport(chat.name, maintenant), html, nombre: kept.length };
}

/** Hands the whole stored conversation over as a page; true when somebody took it. */
export async function exporterConversationChat({ app }: Ui, chatId: string): Promise<boolean> {
  // An unknown conversation ends here without a toast; the failures further down do show one.
  const chat = app.chats.get(chatId);
  if (!chat) return false;
  try {
    const messages: Message[] = [];
    await readHistory(chatId, page => {
      messages.push(...page);
    });
    // The pages are collected newest first, while exporterConversation keeps the order it is
    // given. Reversing once at the end puts the oldest on top.
    messages.reverse();
    // Stands inside the try, so a missing account or a message that cannot be written ends in the
    // failure toast and false, not in a rejected promise.
    const { nom, html, nombre: n } = exporterConversation({ chat, messages, nomDe: id => nomDe(app, id), moi: app.me!.id });
    const file = new File([html], nom, { type: 'text/html' });
    // In the native app the answer tells whether the file was taken, and both the toast and the
    // result follow it. In a browser, true means that the download was started without an error.
    if (nativeDisponible()) {
      const isTaken = await ouvrirPieceJointe(file, { nom, mime: file.type });
      if (isTaken) toast(t('export.envoye', { n }), 'success', 7000);
      else toast(t('export.echec'), 'error', 7000);
      return isTaken;
    }
    downloadBlob(file, nom);
    toast(t('export.telecharge', { n }), 'success', 6000);
    return true;
  } catch (error) {
    console.warn('[kelvo] export impossible', error);
    toast(t('export.echec'), 'error');
    return false;
  }
}
