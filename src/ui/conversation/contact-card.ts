// The card of a person whom somebody has shared.
import type { Contact, Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { avatar, card, el, icon, toast } from '../kit/dom.ts';
import type { ChatView } from './chat.ts';
import { idKelvo } from './constants.ts';

/**
 * Builds the card for a contact carried by a message and runs what its buttons do. The contact's
 * flags in the store are reduced to one relation, which picks the main button's label, look and
 * action from a table; an added contact gets a call button too. Both buttons go through one
 * wrapper that holds back further clicks during an action and shows its errors as a toast. The
 * relation is read once, when the card is built.
 */
interface Step {
  label: string;
  isPrimary?: true;
  run: (view: ChatView, id: string) => unknown;
}

/** The way on from what the user and the person are to each other. */
const STEPS = {
  added: { label: 'chat.contactWrite', isPrimary: true, run: ({ ui }, id) => ui.openChatWithContact(id) },
  received: { label: 'chat.contactAccept', isPrimary: true, run: ({ app }, id) => app.acceptContact(id) }, // the store tells of it
  sent: { label: 'chat.contactCancel', run: cancel },
  stranger: { label: 'chat.contactAdd', isPrimary: true, run: request },
} satisfies Record<string, Step>;

/**
 * The order decides when several flags are set: added wins over a received request, and that over
 * a sent one. An id the store does not know counts as a stranger.
 */
function relationOf(contact: Contact | undefined): keyof typeof STEPS {
  if (contact?.added) return 'added';
  if (contact?.incomingRequest) return 'received';
  return contact?.outgoingRequest ? 'sent' : 'stranger';
}

async function call({ app, ui }: ChatView, id: string): Promise<void> {
  const chat = app._ensureDmChat(id);
  // Each step waits for the one before, so a failed save opens no chat and starts no call; the
  // error ends up in the toast of act.
  await app._persistChat(chat);
  await ui.openChat(chat.id);
  await ui.calls.start(chat.id);
}

/** The other one may have accepted meanwhile: then nothing was withdrawn. */
async function cancel({ app }: ChatView, id: string): Promise<void> {
  await app.cancelContactRequest(id);
  // Looked up again after the wait, since the flags may have changed; a request still marked as
  // sent gets no toast either.
  if (relationOf(app.contacts.get(id)) === 'stranger') toast(t('chat.contactCancelled'));
}

/** The store tells of a refusal by itself. */
async function request({ app }: ChatView, id: string): Promise<void> {
  const contact = await app.requestContact(id, '');
  if (contact && !contact.added) toast(t('chat.contactRequested'), 'success');
}

/** A person whom somebody has shared, with what can be done next. */
export function _contactContent(view: ChatView, { contact }: Message): HTMLElement {
  // An id that cannot be normalized is shown as it came, and a missing one becomes empty text.
  const id = idKelvo(contact?.id) ?? contact?.id ?? '';
  const name = contact?.name || id;
  const relation = relationOf(view.app.contacts.get(id));
  const { label, isPrimary, run }: Step = STEPS[relation];
  // Shared by both buttons of this card: while a call is being started, the main button does
  // nothing either.
  let isUnderWay = false;
  const act = async (run: Step['run']) => {
    if (isUnderWay) return;
    isUnderWay = true;
    try {
      await run(view, id);
    } catch (error) {
      toast((error as Error).message, 'error');
    } finally {
      // Released after a failure too, so the user can try again.
      isUnderWay = false;
    }
  };
  const element = card(
    'contact-card',
    t('chat.contactShared'),
    avatar({ id, name }, 'avatar--contact'),
    el(
      'div',
      { className: 'contact-card__body' },
      el('strong', { className: 'contact-card__name', dir: 'auto', text: name }),
      el('small', { className: 'contact-card__id', text: id }),
      contact?.bio && el('p', { className: 'contact-card__bio', dir: 'auto', text: contact.bio }),
    ),
    el(
      'div',
      { className: 'contact-card__actions' },
      el('button', {
        type: 'button',
        className: `btn btn--small${isPrimary ? ' btn--primary' : ''}`,
        dataset: { key: relation },
        text: t(label),
        on: { click: () => act(run) },
      }),
      relation === 'added' &&
        el(
          'button',
          {
            type: 'button',
            className: 'btn btn--small contact-card__appel',
            title: t('chat.contactCall'),
            'aria-label': t('chat.contactCall'),
            dataset: { key: 'call' },
            on: { click: () => act(call) },
          },
          icon('phone'),
        ),
    ),
  );
  element.dataset.contact = id;
  return element;
}
