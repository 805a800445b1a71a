/** Moments: the feed of the recent photos of all conversations, and a photo for several of them at once. */
import {
  MOMENTS_DESTINATAIRES_AFFICHES,
  MOMENTS_DESTINATAIRES_MAX,
  MOMENTS_FENETRE_JOURS,
  MOMENTS_LEGENDE_MAX,
  MOMENTS_MAX,
  type Moment,
  momentsDe,
} from '../../core/extras/moments.ts';
import { compressImage } from '../../core/media/images.ts';
import { readHistory } from '../../core/store/history.ts';
import type { App } from '../../core/store/store.ts';
import type { Chat, Message } from '../../core/store/types.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { addressOf, el, fmtRelative, icon, isDrawable, type ModalHandle, openModal, toast } from '../kit/dom.ts';
import { chatName } from '../shell/list-rows.ts';
import type { Ui } from '../shell/ui.ts';
import { recipients } from './recipients.ts';
import { sendPicture } from './send-picture.ts';

/**
 * In milliseconds, to be compared with message times: a day has 86,400,000 of them, so three days
 * would give 259,200,000.
 */
const WINDOW = MOMENTS_FENETRE_JOURS * 86_400_000;

/** Every conversation of the home lists, the latest first. */
function conversationsDuFil(app: App): Chat[] {
  // Keyed by id, so a conversation found in both lists comes out once.
  const chats = new Map([...app.chatsList(), ...app.archivedChats()].map(chat => [chat.id, chat]));
  // One without a date counts as 0 and goes to the end.
  return [...chats.values()].sort((a, b) => (b.updatedAt || 0) - (a.updatedAt || 0));
}

/** Opens the moments; the feed fills as the messages are read. */
export function ouvrirMoments(ui: Ui): ModalHandle {
  const { app } = ui;
  // A photo may still be on its way when the window closes. The callback given to `publication`
  // looks at this so as not to start a new reading for a feed that is gone.
  let isClosed = false;
  /** Raised with each reading of the feed: an earlier one ends at its next step. */
  let generation = 0;
  // Object URLs of the cards in the present feed. The browser keeps each photo in memory until its
  // URL is revoked, which `release` does for all of them together.
  let urls: string[] = [];
  const count = el('p', { className: 'soft', role: 'status' });
  const feed = el('div', { className: 'moments__feed' });
  const panel = publication(app, () => {
    if (isClosed) return;
    showPanel(false);
    void rafraichirFil();
  });
  const publish = el(
    'button',
    {
      type: 'button',
      className: 'btn btn--primary',
      'aria-expanded': 'false',
      on: { click: () => showPanel(!!panel.element.hidden) },
    },
    icon('camera'),
    t('moments.publish'),
  );

  function showPanel(isShown: boolean): void {
    panel.element.hidden = !isShown;
    publish.ariaExpanded = String(isShown);
    if (isShown) panel.element.scrollIntoView({ block: 'nearest' });
  }

  // Serves a new reading and the closing alike. Raising the generation makes a reading that is
  // waiting somewhere see, on waking, that its number is no longer the current one.
  function release(): void {
    generation += 1;
    for (const url of urls) URL.revokeObjectURL(url);
    urls = [];
  }

  async function rafraichirFil(): Promise<void> {
    release();
    feed.replaceChildren();
    // Taken after `release` has raised the number; taken before, this reading would look outdated
    // from its first page.
    const current = generation;
    // Starts with an empty list for each conversation, which also makes the map a filter: an image
    // from a conversation that is not in it is dropped by the `?.` below.
    const chats = new Map<ChatId, Message[]>(conversationsDuFil(app).map(({ id }) => [id, []]));
    // Fixed once, so that all pages are measured against the same window however long the reading
    // takes.
    const now = Date.now();
    let moments: Moment[] = [];
    try {
      // The pages are handled as they come, and the boolean returned says whether to go on. False
      // stops an outdated reading here.
      await readHistory(null, async page => {
        if (current !== generation) return false;
        for (const message of page) if (message.kind === 'image') chats.get(message.chatId)?.push(message);
        // The moments are worked out anew from all images so far, and only those past the old
        // length get a card. With 3 known and 5 found, the cards of indexes 3 and 4 are added.
        // This needs new pages to add at the end of the order, never in the middle.
        const known = moments.length;
        moments = momentsDe(
          Array.from(chats, ([id, messages]) => ({ id, messages })),
          { maintenant: now },
        );
        // Says nothing while the number is 0: a status line would announce an empty feed before
        // the reading has ended.
        if (moments.length) count.textContent = t('moments.count', { n: moments.length });
        // One after the other, because `addCard` appends when its photo is ready; run together, a
        // small photo could overtake an earlier one.
        for (const moment of moments.slice(known)) await addCard(moment, current);
        // Goes on while there is room and the last message of the page still lies within the
        // window. That message stands for the oldest of the page, so pages have to run from new to
        // old and hold at least one message.
        return moments.length < MOMENTS_MAX && page.at(-1)!.ts >= now - WINDOW;
      });
    } catch (error) {
      // A failed reading is not fatal: the cards already made stay, and the count below is written
      // for them.
      console.warn('[kelva] moments illisibles', error);
    }
    if (current !== generation) return;
    count.textContent = t('moments.count', { n: moments.length });
    if (!moments.length) feed.append(el('p', { className: 'kept__empty', text: t('moments.empty') }));
  }

  async function addCard(moment: Moment, current: number): Promise<void> {
    const file = await app.getAttachmentBlob(moment.message).catch(() => null); // no card without its photo
    // An outdated call must leave before making a URL: `release` has already run, and the URL
    // would land in the list of the next feed.
    if (!file || current !== generation) return;
    const url = addressOf(file);
    // Listed before the wait on the next line, so that a `release` during that wait revokes it
    // too.
    urls.push(url);
    if ((await isDrawable(url)) && current === generation) feed.append(carteMoment(moment, url));
  }

  function carteMoment({ message, chatId, auteurId, ts }: Moment, url: string): HTMLElement {
    const caption = (message.text ?? '').trim();
    const chat = app.chats.get(chatId);
    const author = auteurId === app.me?.id ? app.me.name : app.contacts.get(auteurId)?.name || auteurId;
    // Adds up the people of every reaction, whatever its sign: two under one and one under another
    // give 3.
    const hearts = Object.values(message.reactions ?? {}).reduce((sum, people) => sum + people.length, 0);
    // Drops what is missing: an unknown conversation, or a count of 0 hearts, which would
    // otherwise appear as "0".
    const meta = [author, chat && chatName(chat), fmtRelative(ts), hearts && `♥ ${hearts}`].filter(text => !!text);
    const { width, height } = message.attachment!;
    const image = el('img', { src: url, alt: caption || t('moments.photo'), loading: 'lazy', decoding: 'async' });
    // Keeps the room of the photo free before it has loaded, so the cards below do not jump.
    // Without both sizes the image takes its own.
    if (width && height) image.style.aspectRatio = `${width} / ${height}`;
    const open = () => {
      close();
      ui.openChat(chatId, message.id).catch(() => {}); // the conversation may be gone
    };
    return el(
      'button',
      { type: 'button', className: 'moment', title: t('moments.open'), on: { click: open } },
      image,
      caption && el('span', { className: 'moment__caption', dir: 'auto', text: caption }),
      el(
        'small',
        {},
        meta.map((text, at) => [at > 0 && ' · ', el('bdi', { text })]),
      ),
    );
  }

  const handle = openModal({
    title: t('moments.title'),
    wide: true,
    body: el(
      'div',
      { className: 'moments' },
      el('p', { className: 'soft', text: t('moments.lead') }),
      publish,
      panel.element,
      count,
      feed,
    ),
    onClose: () => {
      if (isClosed) return;
      isClosed = true;
      release();
      panel.release();
    },
  });
  // Taken out before the reading starts, since the cards it makes call `close` when pressed.
  const { close } = handle;
  void rafraichirFil();
  return handle;
}

/** The panel that sends one photo to several conversations. */
function publication(app: App, onSent: () => void): { element: HTMLElement; release: () => void } {
  // Stays null until an image is accepted, and becomes null again once it has reached everyone
  // chosen.
  let photo: File | null = null;
  /** Who has this photo with this caption already: after a failure the others alone are served. */
  let served = new Set<ChatId>();
  // Fixed when the window opens. Only the first ones are offered, which are the most recently
  // updated.
  const chats = conversationsDuFil(app).slice(0, MOMENTS_DESTINATAIRES_AFFICHES);

  const input = el('input', { type: 'file', accept: 'image/*', hidden: true, on: { change: choose } });
  const preview = el('img', { className: 'moments__preview', alt: t('moments.photo'), hidden: true });
  const caption = el('textarea', {
    rows: 2,
    maxLength: MOMENTS_LEGENDE_MAX,
    placeholder: t('moments.caption'),
    'aria-label': t('moments.caption'),
    dir: 'auto',
    on: { input: () => served.clear() },
  });
  const list = recipients(chats, {
    label: t('moments.recipients'),
    max: MOMENTS_DESTINATAIRES_MAX,
    tooMany: () => toast(t('moments.tooMany'), 'error'),
  });
  const send = el('button', {
    type: 'button',
    className: 'btn btn--primary',
    text: t('moments.send'),
    on: { click: publierMoment },
  });
  const element = el(
    'div',
    { className: 'kept__form', hidden: true },
    el(
      'button',
      { type: 'button', className: 'btn', on: { click: () => input.click() } },
      icon('camera'),
      t('moments.choosePhoto'),
    ),
    input,
    preview,
    el('div', { className: 'field' }, caption),
    el('p', { className: 'soft', text: t('moments.recipientsHint') }),
    chats.length ? list.element : el('p', { text: t('moments.noRecipients') }),
    send,
  );
  return { element, release };

  function release(): void {
    // An image without a `src` attribute reads as an empty string, so a second release finds
    // nothing to revoke.
    if (preview.src) URL.revokeObjectURL(preview.src);
    preview.removeAttribute('src');
    preview.hidden = true;
  }

  function choose(): void {
    const file = input.files?.[0];
    // Without this, choosing the same file again would raise no `change` event. The file taken on
    // the line before remains usable.
    input.value = '';
    // A cancelled choice leaves the earlier photo and its preview in place.
    if (!file) return;
    if (!file.type.startsWith('image/')) {
      toast(t('moments.failed'), 'error');
      return;
    }
    release();
    photo = file;
    // A new set, not `clear()`: a sending under way still writes into the old one through `done`,
    // and those deliveries belong to the earlier photo.
    served = new Set();
    preview.src = URL.createObjectURL(file);
    preview.hidden = false;
  }

  async function publierMoment(): Promise<void> {
    if (send.ariaBusy) return;
    const chosen = list.chosen();
    if (!photo || !chosen.length) {
      toast(t(photo ? 'moments.noRecipients' : 'moments.noPhoto'), 'error');
      return;
    }
    send.ariaBusy = 'true';
    send.textContent = t('moments.sending');
    const done = served;
    try {
      const { name } = photo;
      const text = caption.value.trim().slice(0, MOMENTS_LEGENDE_MAX);
      // Done once, ahead of the loop: every recipient gets the same blob, and a picture that
      // cannot be compressed fails before anyone has received it.
      const { blob, width, height } = await compressImage(photo, 1400, 0.8);
      for (const { id } of chats) {
        // Makes a second try safe to repeat: if A and B were served and C failed, the next press
        // skips A and B and sends to C.
        if (!chosen.includes(id) || done.has(id)) continue;
        await sendPicture(app, id, blob, { caption: text, name: name || 'moment.jpg', width, height });
        // Reached only when `sendPicture` has resolved, so the one that failed is not noted as
        // served.
        done.add(id);
      }
      toast(t('moments.sent'), 'success');
      photo = null;
      caption.value = '';
      served = new Set();
      list.clear();
      release();
      onSent();
    } catch (error) {
      // Errors that carry a code are left out of the console; the person sees the same toast for
      // either kind.
      if (!(error as { code?: string }).code) console.warn('[kelva] moment non publié', error);
      toast(t('moments.failed'), 'error');
    } finally {
      // Runs after success and failure alike; otherwise the busy mark would make the check at the
      // top turn away every later press.
      send.ariaBusy = null;
      send.textContent = t('moments.send');
    }
  }
}
