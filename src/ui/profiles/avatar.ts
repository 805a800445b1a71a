// What stands for a person or a group: a photo, or initials on a colour. Choosing it and showing it large.
import { t } from '../../i18n/index.ts';
import { type AvatarEntity, avatar, clear, el, estPhoto, icon, isDrawable, openLightbox, setChildren } from '../kit/dom.ts';
import { cropAvatar } from './cropping.ts';

export { compresserAvatarGroupe } from './image-avatar.ts';
export { openPhotoGallery, type PhotoTile, photoTile } from './photos.ts';
export { cropAvatar };

const AVATAR_COLORS = ['#07c160', '#1e90ff', '#e64340', '#f0a020', '#8e44ad', '#16a085', '#d35400', '#2980b9'];

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : null);

export const isPhotoAvatar = (value: unknown): value is string => estPhoto(trimmed(value));

/** Lets the user choose a photo and cut it; `onPick` gets the avatar, if there is one in the end. */
export function choisirPhoto(onPick: (dataUrl: string) => unknown): void {
  const input = el('input', {
    type: 'file',
    accept: 'image/*',
    on: {
      change: async () => {
        const file = input.files?.[0];
        if (!file) return;
        const dataUrl = await cropAvatar(file);
        if (dataUrl) onPick(dataUrl);
        input.value = '';
      },
    },
  });
  input.click();
}

/** Why a group's photo was refused. */
export function messageErreurAvatarGroupe(err: unknown): string {
  const code = (err as { code?: string } | null)?.code;
  if (code === 'droit_insuffisant' || code === 'groupe_non_confirme') return t(`group.err.${code}`);
  return t(code === 'avatar_invalide' ? 'avatar.badImage' : 'group.err.inconnue');
}

export interface AvatarPicker {
  value: string | null;
}

/** A photo or one of eight colours. Saves nothing: `onChange` hears of every choice. */
export function avatarPicker(
  container: HTMLElement,
  initial: string | null = null,
  onChange: (value: string | null) => unknown = () => {},
): AvatarPicker {
  let current = initial;
  const choose = (value: string | null) => {
    current = value;
    onChange(value);
    draw();
  };
  const swatch = (color: string) =>
    el(
      'button',
      {
        type: 'button',
        className: 'avatar-picker__swatch',
        style: { backgroundColor: color },
        title: color,
        'aria-label': color,
        'aria-pressed': String(color === current),
        on: { click: () => choose(color) },
      },
      color === current && icon('check'),
    );
  const draw = () => {
    const focused = [...container.querySelectorAll('button')].indexOf(document.activeElement as HTMLButtonElement);
    clear(container).append(
      el(
        'div',
        { className: 'avatar-picker' },
        el(
          'button',
          { type: 'button', className: 'btn', title: t('profile.photo'), on: { click: () => choisirPhoto(choose) } },
          isPhotoAvatar(current) ? el('img', { className: 'avatar-picker__photo', alt: '', src: current }) : icon('image'),
          'Photo',
        ),
        el(
          'div',
          { className: 'avatar-picker__swatches', role: 'group', 'aria-label': t('profile.colorHint') },
          AVATAR_COLORS.map(swatch),
        ),
      ),
    );
    container.querySelectorAll('button')[focused]?.focus();
  };
  draw();
  return {
    get value() {
      return current;
    },
    set value(value) {
      choose(value);
    },
  };
}

/** The button that `renderAvatarSlot` fills with a large portrait. */
export const createAvatarSlot = () => el('button', { type: 'button', className: 'avatar-slot', disabled: true });

/** Shows someone's portrait; a photo opens in full when it is pressed. */
export function renderAvatarSlot(slot: HTMLButtonElement, entity: AvatarEntity): void {
  const value = trimmed(entity.avatar);
  const photo = isPhotoAvatar(value) ? value : null;
  slot.disabled = !photo;
  slot.classList.toggle('has-photo', !!photo);
  slot.onclick =
    photo === null ? null : async () => (await isDrawable(photo)) && openLightbox(photo, t('profile.avatarAlt'), true);
  for (const name of ['title', 'aria-label']) {
    if (photo) slot.setAttribute(name, t('profile.viewPhoto'));
    else slot.removeAttribute(name);
  }
  setChildren(
    slot,
    avatar({ ...entity, avatar: value }, 'avatar--profile'),
    photo && el('span', { className: 'avatar-slot__zoom' }, icon('search')),
  );
}
