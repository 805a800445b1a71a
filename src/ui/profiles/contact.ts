// The sheet of one person: who it is, how the link is protected, and what the user does with the contact.
import type { App } from '../../core/store/store.ts';
import type { Contact, SecurityEntry } from '../../core/store/types.ts';
import { type ChatId, dmChatId, type UserId } from '../../core/transport/protocol.ts';
import { LIAISON } from '../../core/transport/trust.ts';
import { t } from '../../i18n/index.ts';
import { confirmDialog, copyAndTell, el, fmtRelative, type ModalHandle, openActionSheet, openModal } from '../kit/dom.ts';
import { isThere } from '../shell/presence.ts';
import { openGallery } from '../shell/tools.ts';
import type { Ui } from '../shell/ui.ts';
import { createAvatarSlot, renderAvatarSlot } from './avatar.ts';
import { profileInfoRow } from './info-row.ts';
import { idButton, photoSection, sheetActions, sheetCard, sheetTop } from './sheet.ts';

/** The conversation with someone, whether it exists or not. */
export const dmChatIdFor = (app: App, peerId: UserId): ChatId => dmChatId(app.me!.id, peerId);

/** The first tap is looking at the directory: another one would open a second sheet. */
let isOpening = false;

/** Opens the sheet of someone in the address book. It shows what holds now; whatever changes the contact closes it. */
export async function openContactInfo(ui: Ui, contactId: UserId): Promise<ModalHandle | undefined> {
  const { app } = ui;
  // Both tests run before the first await, so a second tap in the meantime gets undefined at once.
  // So does an id that is not in the address book.
  if (isOpening || !app.contacts.has(contactId)) return undefined;
  isOpening = true;
  try {
    // The lookup is given a conversation made up on the spot from the two members, so no chat has
    // to exist yet. Only the first entry is used; an empty list leaves `security` undefined, and
    // the sheet then goes without its safety card.
    const [security] = await app.securityInfo({ type: 'dm', peerId: contactId, members: [app.me!.id, contactId] });
    // Read again after the wait, since the contact may have been removed or replaced meanwhile. If
    // it is gone, no sheet opens and the caller gets undefined.
    const contact = app.contacts.get(contactId);
    return contact && openSheet(ui, contact, security);
  } finally {
    // Cleared on failure as well; one rejected lookup would otherwise keep every later contact
    // sheet from opening.
    isOpening = false;
  }
}

/**
 * The contact's details are read once and not repainted. Actions that alter them go through
 * `change`, which closes the sheet, so the old values do not stay on screen.
 */
function openSheet(ui: Ui, contact: Contact, security: SecurityEntry | undefined): ModalHandle {
  const { app } = ui;
  const { id, name } = contact;
  const chatId = dmChatIdFor(app, id);
  const photos = app.chats.has(chatId)
    ? photoSection(ui, chatId, { title: t('profile.photosWith', { name: name || id }), none: t('profile.noPhotosContact') })
    : null;
  // Null while the body is being built: the buttons need `close` before `openModal` has returned a
  // handle.
  let sheet: ModalHandle | null = null;
  const close = () => sheet?.close();
  // The sheet closes first, so that it does not lie over what the action opens. The action's
  // result is not waited for.
  const leaveTo = (run: () => unknown) => () => {
    close();
    void run();
  };
  // A rejected `run` skips the redraw, and the sheet is already closed by then.
  const change: Change = async run => {
    close();
    await run();
    ui.renderAll();
  };
  const { top } = sheetTop(close, () => manage(app, contact, change));
  sheet = openModal({
    title: t('info.title'),
    headless: true,
    className: 'modal--profile modal--profile--contact',
    onClose: photos?.release,
    body: el(
      'div',
      { className: 'sheet' },
      top,
      hero(app, contact),
      sheetActions([
        { icon: 'phone', label: t('profile.audio'), run: leaveTo(() => startDmCall(ui, id, false)) },
        { icon: 'video', label: t('profile.video'), run: leaveTo(() => startDmCall(ui, id, true)) },
        { icon: 'chat', label: t('profile.message'), run: leaveTo(() => ui.openChatWithContact(id)) },
        { icon: 'search', label: t('profile.search'), run: leaveTo(() => searchIn(ui, id)) },
        app.chats.has(chatId) && {
          icon: 'image',
          label: t('galerie.menu'),
          run: leaveTo(() => openGallery(ui, chatId)),
        },
      ]),
      photos?.section,
      information(contact, security),
      security && safety(app, id, security, change),
    ),
  });
  return sheet;
}

/** Closes the sheet, which shows what held before, does something with the contact and redraws the rest. */
type Change = (run: () => Promise<unknown>) => Promise<void>;

function hero(app: App, contact: Contact): HTMLElement {
  const { id, name, bio, handle, lastSeen, favorite } = contact;
  const isOnline = isThere(app, id);
  // A missing or zero `lastSeen` reads as plain offline. The time is used only for someone who is
  // not online now.
  const seen = lastSeen ? t('chat.lastSeen', { when: fmtRelative(lastSeen) }) : t('profile.offline');
  const status = isOnline ? t('profile.online') : seen;
  const dot = `sheet-dot${isOnline ? ' is-online' : ''}`;
  const portrait = createAvatarSlot();
  renderAvatarSlot(portrait, contact);
  const star =
    favorite && el('span', { className: 'sheet-hero__star', role: 'img', 'aria-label': t('contacts.favorites'), text: '★' });
  return el(
    'div',
    { className: 'sheet-hero' },
    el('div', { className: 'sheet-hero__portrait' }, portrait, el('span', { className: dot, title: status })),
    el('h2', {}, el('bdi', { text: name || id }), star),
    bio?.trim() && el('p', { className: 'sheet-hero__bio', dir: 'auto', text: bio.trim() }),
    handle && el('p', { className: 'soft', text: t('profile.handle', { handle }) }),
    el('p', { className: 'sheet-hero__status' }, el('span', { className: dot }), status),
    idButton(id, t('profile.copyContactId')),
  );
}

/** Calls someone, in a conversation that may not have begun yet. */
export async function startDmCall({ app, calls }: Ui, contactId: UserId, video: boolean): Promise<void> {
  // The conversation is made sure of and saved before the call, which is given only its id. A
  // failed save rejects here and no call starts.
  const chat = app._ensureDmChat(contactId);
  await app._persistChat(chat);
  await calls.start(chat.id, video);
}

async function searchIn(ui: Ui, id: UserId): Promise<void> {
  await ui.openChatWithContact(id);
  // Opening takes time and the user may have moved on; the search is toggled only if the
  // conversation on screen is still this one.
  if (ui.chat?.chatId === dmChatIdFor(ui.app, id)) ui.chat.toggleSearch();
}

/** What is known of the link between someone's key and identity, as a dictionary key. */
export const keyBinding = (binding?: string): string => BINDINGS[binding ?? ''] ?? 'contacts.keysLegacy';

/**
 * Any other binding, or none, falls back to 'contacts.keysLegacy' in `keyBinding`. A further
 * LIAISON value needs its own entry here to be told apart.
 */
const BINDINGS: Record<string, string> = { [LIAISON.VALIDE]: 'contacts.keysBound', [LIAISON.INVALIDE]: 'contacts.keysInvalid' };

/**
 * Without a security entry the rows still appear, as relayed and with the fallback label for the
 * keys. A last visit that gives no text shows a dash.
 */
function information({ lastSeen }: Contact, security: SecurityEntry | undefined): HTMLElement {
  return sheetCard(
    t('profile.info'),
    profileInfoRow({ icon: 'lock', label: t('info.security'), value: t(security?.direct ? 'info.direct' : 'info.relayed') }),
    profileInfoRow({
      icon: 'check',
      label: t('profile.keys'),
      value: t(keyBinding(security?.binding)),
    }),
    profileInfoRow({ icon: 'eye', label: t('profile.lastSeen'), value: fmtRelative(lastSeen) || '—' }),
  );
}

/** The number to compare, and the user's word on it or on a new key. */
function safety(app: App, id: UserId, { safetyNumber, keyChange, verifiedByUser }: SecurityEntry, change: Change): HTMLElement {
  // Each button of this card goes through `change`, so the sheet closes before the key is accepted
  // or marked.
  const press = (label: string, className: string, run: () => Promise<unknown>) =>
    el('button', { type: 'button', className, text: t(label), on: { click: () => change(run) } });
  const newKey = () =>
    el(
      'div',
      { className: 'sheet-decision note is-warning' },
      el('strong', { text: t('info.keyChangeTitle') }),
      el('p', { text: t('info.keyChangeHint') }),
      press('info.acceptKey', 'btn btn--primary', () => app.acceptKeyChange(id)),
    );
  // `verifiedByUser` serves as both flag and moment. When set, it gives the date and the button
  // sends false to take the mark away; when missing or zero, the button sends true.
  const comparison = () =>
    el(
      'div',
      { className: `sheet-decision${verifiedByUser ? ' is-verified' : ''}` },
      el('strong', {
        text: verifiedByUser
          ? t('info.verifiedOn', { date: new Date(verifiedByUser).toLocaleDateString() })
          : t('info.notVerified'),
      }),
      press(verifiedByUser ? 'info.unmarkVerified' : 'info.markVerified', 'btn', () => app.markKeyVerified(id, !verifiedByUser)),
    );
  // A waiting key change wins over an earlier verification: the mark button is not offered until
  // the new key has been accepted.
  return sheetCard(
    t('info.safetyTitle'),
    el(
      'div',
      { className: 'sheet-safety' },
      el('p', { className: 'sheet-safety__number', dir: 'ltr', text: safetyNumber }),
      el('p', { className: 'soft', text: t('info.safetyHint') }),
      keyChange ? newKey() : comparison(),
    ),
  );
}

function manage(app: App, { id, favorite, blocked }: Contact, change: Change): void {
  // Asks before calling `change`, so giving up leaves the profile sheet open.
  const remove = async () => {
    const title = t('contacts.remove');
    const message = 'Ce contact sera retiré de votre liste.';
    const confirmed = await confirmDialog({ title, message, confirmLabel: t('modal.delete'), danger: true });
    if (confirmed) await change(() => app.removeContact(id));
  };
  openActionSheet({
    title: t('profile.manageContact'),
    items: [
      {
        icon: 'pin',
        label: t(favorite ? 'contacts.unfavorite' : 'contacts.favorite'),
        onSelect: () => change(() => app.toggleFavorite(id)),
      },
      { icon: 'copy', label: t('profile.copyContactId'), onSelect: () => copyAndTell(id) },
      {
        icon: blocked ? 'check' : 'lock',
        label: t(blocked ? 'contacts.unblock' : 'contacts.block'),
        // Sends the wanted state, worked out from the contact as the sheet got it: an unblocked
        // contact sends true. The favorite above is only told to flip.
        onSelect: () => change(() => app.blockContact(id, !blocked)),
      },
      { icon: 'trash', label: t('contacts.remove'), danger: true, onSelect: remove },
    ],
  });
}
