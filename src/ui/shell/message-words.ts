// What a message comes to in a few words.
import type { LastMessage, Message } from '../../core/store/types.ts';
import type { Kind } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';

/** What a file is called by its kind of message. */
export const FILE_LABELS: { [K in Kind]?: string } = { image: 'chat.photo', file: 'chat.file', voice: 'chat.voice' };

/**
 * A missing message and every kind but `call` count as not missed.
 */
export function isMissedCall(message: Pick<Message, 'kind' | 'call' | 'text'> | LastMessage | null | undefined): boolean {
  if (message?.kind !== 'call') return false;
  // A recorded outcome settles it without a look at the text: anything but `ended` is missed.
  if (message.call?.outcome) return message.call.outcome !== 'ended';
  // Calls without an outcome are judged by their wording, in French or English and in any case; «
  // Appel manqué » matches through `manqu`.
  return /manqu|missed|not answered|sans r[ée]ponse/i.test(message.text);
}

/** A capsule is shown from its opening time on, whatever else its message holds. */
function capsuleText(capsule: LastMessage['capsule'] | null): string {
  // At exactly `openAt` the capsule is already open. A missing capsule, or an open one without
  // text, gives the preview words too.
  return (capsule && capsule.openAt <= Date.now() && capsule.texte) || t('capsule.preview');
}

/**
 * Without a name the separator goes as well, leaving just the words.
 */
const sharedContact = (contact?: LastMessage['contact']) => [t('chat.contactShared'), contact?.name].filter(Boolean).join(' · ');

/** The excerpt of a message found by a search. */
export function extraitMessage(message: Message | null | undefined): string {
  if (!message) return '';
  const { kind, text, attachment, contact } = message;
  // Comes before every look at the content, so nothing a deleted message still holds is shown.
  if (message.deleted) return t('chat.deleted');
  // Has to precede the text check, which would show the message's `text` before the opening time.
  if (kind === 'capsule') return capsuleText(message.capsule);
  // A caption wins over the kind: a photo with the text « Regarde » gives « Regarde », one without
  // gives the word for a photo.
  if (text) return text;
  if (kind === 'image') return t('chat.photo');
  if (kind === 'voice') return t('chat.voice');
  if (kind === 'file') return attachment?.name || t('chat.file');
  if (kind === 'contact') return sharedContact(contact);
  return kind === 'position' ? t('chat.positionShared') : '';
}

/**
 * The icon is an empty string for contacts, positions and kinds without an entry in `CONTENT`.
 */
type Content = [icon: string, text: string];

/** Other kinds show their text. */
const CONTENT: { [K in Kind]?: (last: LastMessage) => Content } = {
  image: () => ['image', t('chat.photo')],
  voice: () => ['mic', t('chat.voice')],
  file: ({ attachment }) => ['file', attachment?.name || t('chat.file')],
  contact: ({ text, contact }) => ['', text || sharedContact(contact)],
  position: ({ text }) => ['', text || t('chat.positionShared')],
  call: ({ text }) => ['phone', text],
  planning: ({ text }) => ['calendar', text || t('planning.title')],
  // At exactly `expiresAt` the status has already expired, and a missing one is treated the same
  // way.
  statut: ({ statut }) => ['bell', statut && statut.expiresAt > Date.now() ? statut.texte : t('statut.expiredNotice')],
  devoir: ({ text }) => ['flag', text || t('devoirs.title')],
  'devoir-rendu': ({ attachment }) => ['file', attachment?.name || t('devoirs.renduFait')],
  'paquet-fiches': ({ text }) => ['archive', text || t('paquets.menu')],
  tache: ({ text }) => ['checks', text || t('taches.menu')],
  'tache-maj': ({ etatTache }) => ['checks', t(`taches.etat.${etatTache ?? 'a-faire'}`)],
  reunion: ({ text }) => ['clock', text || t('reunions.title')],
  'reunion-decision': ({ text }) => ['chat', text || t('reunions.decisions')],
  presence: () => ['check', t('reunions.emargement')],
  capsule: ({ capsule }) => ['lock', capsuleText(capsule ?? null)],
};

/** The icon and the words of a conversation's last message. */
export const contentOf = (last: LastMessage): Content => CONTENT[last.kind]?.(last) ?? ['', last.text];
