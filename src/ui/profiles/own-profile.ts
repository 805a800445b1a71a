/*
 * Shows the own account in a sheet with two parts, a view and a form, which exist side by side
 * while `show` hides one of them. The head is painted from the draft in the form and not from the
 * account, so typing is previewed at once. A change of the account arrives as a `profile` event,
 * goes through `follow` into the form, and comes back to `paint` by `onChange`. The `settings`
 * event only refreshes the row of the lock. Both listeners last as long as the sheet is open.
 */
import { lockEnabled } from '../../core/store/people/lock.ts';
import type { Account } from '../../core/store/types.ts';
import { locale, t } from '../../i18n/index.ts';
import {
  button,
  copyAndTell,
  el,
  focusSoon,
  isCalm,
  type ModalHandle,
  openActionSheet,
  openModal,
  setChildren,
} from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openLoaded } from '../shell/waiting.ts';
import { openSettingsModal } from './appearance.ts';
import { createAvatarSlot, isPhotoAvatar, renderAvatarSlot } from './avatar.ts';
import { profileInfoRow } from './info-row.ts';
import { inviteLink, openInviteModal } from './invitations.ts';
import { profileForm, profileNote } from './own-form.ts';
import { idButton, nameButton, sheetActions, sheetCard, sheetTop } from './sheet.ts';

/** Photos with a shorter side look soft in a large portrait. */
const SHARP_FROM = 512;
/** The sheet scrolls up before the keyboard of a phone comes. */
const FOCUS_DELAY = 80;

/** Opens the sheet of the own account, to look at and to change. */
export function openProfileModal(ui: Ui): ModalHandle {
  const { app } = ui;
  let editing = false;
  // Undefined until the first `paint`, so that even an account without a picture (null) counts as
  // a change then.
  let shownPhoto: string | null | undefined;

  const portrait = createAvatarSlot();
  // `form` is created further down; the arrow puts off reading it until the click.
  const camera = button('camera', '', () => form.choosePhoto(), 'sheet-hero__camera');
  nameButton(camera, t('profile.photo'));
  const heading = el('h2', { dir: 'auto' });
  const status = el('p', { className: 'sheet-hero__bio', dir: 'auto' });
  const identity = el('div', { className: 'sheet-hero__identity' });
  const improve = el('button', {
    type: 'button',
    className: 'btn btn--small',
    hidden: true,
    on: { click: () => entrerEdition() },
  });
  const warning = el('p', { className: 'note is-warning', hidden: true });

  /** Redraws the person as the fields describe it. */
  const paint = () => {
    const { id, name: current } = app.me!;
    const { name, bio, avatar } = form.draft();
    // While the name field is blank the account's name stays, which is also what saving a blank
    // field does.
    heading.textContent = name || current;
    status.textContent = bio;
    status.hidden = !bio;
    renderAvatarSlot(portrait, { id, name: name || current, avatar });
    // `paint` runs at each keystroke; the photo is decoded again only when it is another one.
    if (avatar === shownPhoto) return;
    shownPhoto = avatar;
    void verifierQualite();
  };

  /** Says when the photo is too small for a large portrait. */
  const verifierQualite = async () => {
    // Remembers which photo is being measured, since `shownPhoto` may change during the wait.
    const photo = shownPhoto;
    const size = isPhotoAvatar(photo) ? await shorterSide(photo) : 0;
    // Another picture was chosen meanwhile, and its own check will give the result.
    if (photo !== shownPhoto) return;
    // Size 0 stands for no photo or an unreadable one and gives no warning. A photo of 400 × 600
    // has size 400 and counts as small, one of 512 × 600 doesn't.
    const isSmall = size > 0 && size < SHARP_FROM;
    improve.textContent = t('profile.lowResShort', { size });
    // While editing, the warning beside the picture takes the place of this button. The warning
    // needs no such test, as it is hidden along with the form.
    improve.hidden = !isSmall || editing;
    warning.textContent = t('profile.lowRes', { size });
    warning.hidden = !isSmall;
  };

  const show = (isEditing: boolean) => {
    editing = isEditing;
    view.hidden = isEditing;
    form.form.hidden = !isEditing;
    camera.hidden = !isEditing;
    more.hidden = isEditing;
    // Hidden in both modes at first. After editing, `quitterEdition` starts the check that may
    // show it again; on opening, the check begun by `follow` ends after this line.
    improve.hidden = true;
    nameButton(back, t(isEditing ? 'modal.cancel' : 'modal.close'));
  };
  const entrerEdition = () => {
    // The form must be visible first, because a hidden field can't take the focus.
    show(true);
    sheet.body.scrollTo({ top: 0, behavior: isCalm() ? 'instant' : 'smooth' });
    focusSoon(form.firstField, FOCUS_DELAY);
  };
  const quitterEdition = () => {
    show(false);
    void verifierQualite();
    // The control that had the focus is now hidden with the form, so the first button of the view
    // takes it, without moving the page.
    view.querySelector('button')!.focus({ preventScroll: true });
  };
  const form = profileForm(ui, { warning, onChange: paint, onEnd: quitterEdition });

  // One set of entries serves the rows of the view and the menu. Copying the id and the storage
  // window are offered in the menu only.
  const windows = windowsOf(ui);
  const { qr, backup, lock, appearance } = windows;
  const lockState = el('span', { className: 'settings-item__value' });
  const showLock = () => {
    lockState.textContent = t(lockEnabled(app) ? 'settings.enabled' : 'settings.disabled');
  };
  const view = el(
    'div',
    { className: 'sheet-part' },
    sheetActions([
      { icon: 'edit', label: t('profile.edit'), run: entrerEdition },
      { icon: 'qr', label: t('profile.qr'), run: qr.onSelect },
      {
        icon: 'user-plus',
        label: t('profile.invite'),
        run: () => copyAndTell(inviteLink(app.me!.id), 'Lien copié — votre contact n’aura qu’à l’ouvrir'),
      },
      { icon: 'settings', label: t('settings.appearance'), run: appearance.onSelect },
    ]),
    sheetCard(
      t('settings.group.security'),
      profileInfoRow({ icon: 'lock', label: t('info.security'), value: t('chat.secure') }),
      profileInfoRow({ ...lock, value: lockState, onClick: lock.onSelect }),
      profileInfoRow({ ...backup, onClick: backup.onSelect }),
    ),
    profileNote(),
  );
  // The same button gives up the changes while editing and closes the sheet otherwise; `editing`
  // is read at the press.
  const { top, back, more } = sheetTop(
    () => (editing ? form.cancel() : sheet.close()),
    () => openActionSheet({ title: t('profile.title'), items: Object.values(windows) }),
  );

  top.prepend(el('span', { className: 'sheet-grab' }));

  /** The account has changed, perhaps on another device. */
  const follow = () => {
    setChildren(identity, identityLine(app.me!));
    // Keeps the fields that the user has altered and updates the others. Filling ends in
    // `onChange`, so this also repaints the head.
    form.fill(false);
  };
  // Fills the form, the head and the lock row before the sheet is opened, so it never appears
  // empty.
  follow();
  show(false);
  showLock();
  app.addEventListener('profile', follow);
  app.addEventListener('settings', showLock);
  const sheet = openModal({
    title: t('profile.title'),
    headless: true,
    className: 'modal--profile',
    // Needs the very functions that were registered above; without this, a closed sheet would be
    // redrawn at each change of the account.
    onClose: () => {
      app.removeEventListener('profile', follow);
      app.removeEventListener('settings', showLock);
    },
    body: el(
      'div',
      { className: 'sheet' },
      top,
      el(
        'div',
        { className: 'sheet-hero' },
        el('div', { className: 'sheet-hero__portrait' }, portrait, camera),
        heading,
        status,
        identity,
        improve,
      ),
      view,
      form.form,
    ),
  });
  return sheet;
}

/** What the sheet leads to, in the order of its menu. */
const windowsOf = (ui: Ui) => ({
  copyId: { icon: 'copy', label: t('profile.copyId'), onSelect: () => copyAndTell(ui.app.me!.id) },
  qr: { icon: 'qr', label: t('profile.qr'), onSelect: () => openInviteModal(ui) },
  backup: { icon: 'download', label: t('profile.backup'), onSelect: () => ui.exportBackup() },
  lock: {
    icon: 'lock',
    label: t('settings.lock'),
    // The module is loaded only when the entry is chosen, as is that of the storage window below.
    onSelect: () => openLoaded(import('../account/lock.ts'), ({ openLockSettings }) => openLockSettings(ui)),
  },
  appearance: { icon: 'settings', label: t('settings.appearance'), onSelect: () => openSettingsModal(ui) },
  storage: {
    icon: 'file',
    label: t('settings.storage'),
    onSelect: () => openLoaded(import('./storage.ts'), ({ openStorageModal }) => openStorageModal(ui)),
  },
});

/** The id, the public handle and the age of the account. */
function identityLine({ id, handle, createdAt }: Account): HTMLElement[] {
  // Without a creation date this stays falsy, and the fact is filtered out below, like a missing
  // handle.
  const date = createdAt && new Date(createdAt).toLocaleDateString(locale(), { month: 'long', year: 'numeric' });
  const facts = [handle && t('profile.handle', { handle }), date && `· ${t('profile.memberSince', { date })}`].filter(Boolean);
  return [idButton(id, t('profile.copyId')), el('span', { className: 'soft', text: facts.join(' ') })];
}

/** Of a photo, in pixels; 0 when it can't be read. */
async function shorterSide(photo: string): Promise<number> {
  const image = new Image();
  image.src = photo;
  // A photo that can't be decoded keeps a natural size of 0 × 0, so the failure is swallowed here
  // and shows as 0 in the result.
  await image.decode().catch(() => {});
  return Math.min(image.naturalWidth, image.naturalHeight);
}
