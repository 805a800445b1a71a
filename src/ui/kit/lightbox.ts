import { t } from '../../i18n/first.ts';
import { $, el } from './element.ts';
import { enlarged } from './enlarged.ts';
import { isCalm } from './first.ts';
import { holdFocus, isOnTop } from './focus.ts';
import { isDrawable } from './picture.ts';

export interface LightboxEntry {
  url: string;
  alt?: string;
  [extra: string]: unknown;
}

/** The click that a touch screen sends after a swipe must not close the viewer. */
const AFTER_SWIPE = 400;
const SWIPE = 45;

const GLIDE = { duration: 200, easing: 'cubic-bezier(0.2, 0.8, 0.3, 1)' };

/** What the enlarged photo looks like where it stands on the page, if it is in sight there. */
function asOnPage(image: HTMLImageElement): Keyframe | null {
  const { offsetWidth: width, offsetHeight: height, src } = image;
  // The same portrait stands in the list, in the conversation's head and on the sheet above them, which comes last
  for (const other of [...document.images].reverse()) {
    const { x, y, width: w, height: h } = other.getBoundingClientRect();
    const isSeen = w && h && x < innerWidth && y < innerHeight && x + w > 0 && y + h > 0;
    if (!isSeen || !width || !height || other.closest('.lightbox') || other.src !== src) continue;
    const scale = Math.max(w / width, h / height);
    const cut = [height - h / scale, width - w / scale].map(length => `${length / 2}px`).join(' ');
    const way = `translate(${x + (w - innerWidth) / 2}px, ${y + (h - innerHeight) / 2}px)`;
    return { transform: `${way} scale(${scale})`, clipPath: `inset(${cut})` };
  }
  return null;
}

/** What is left of the photo when another one takes its place, or none does. It goes from where it is, also while it still grows. */
function glideAway(image: HTMLImageElement, to: Keyframe, place: HTMLElement): void {
  const former = image.cloneNode() as HTMLElement;
  former.removeAttribute('id');
  former.style.animation = 'none'; // it has come in already
  place.prepend(former);
  const { transform, clipPath } = getComputedStyle(image);
  const from = { transform, clipPath: clipPath === 'none' ? 'inset(0px)' : clipPath };
  const { finished } = former.animate([from, to], { ...GLIDE, fill: 'forwards' });
  void finished.then(() => (place.id ? former : place).remove());
}

/** Shows a photo above everything, alone or as one of a gallery. */
export function openLightbox(
  url: string,
  alt = '',
  avatar = false,
  galerie: LightboxEntry[] | null = null,
  options: { sauvegarder?: (entry: LightboxEntry) => unknown } = {},
): void {
  enlarged.close?.();
  const box = $('#lightbox');
  const image = $<HTMLImageElement>('#lightbox-img');
  const previous = $('#lightbox-prev');
  const next = $('#lightbox-next');
  const save = $('#lightbox-save');
  const counter = $('#lightbox-compteur');
  if (!box || !image || !previous || !next || !save || !counter) return;

  const sauvegarder = typeof options?.sauvegarder === 'function' ? options.sauvegarder : null;
  const entries = Array.isArray(galerie) && galerie.length ? galerie.filter(entry => entry?.url) : [{ url, alt }];
  let position = Math.max(
    0,
    entries.findIndex(entry => entry.url === url),
  );
  let touch: Touch | null = null;
  let lastSwipe = Number.NEGATIVE_INFINITY;

  const show = () => {
    const entry = entries[position];
    const several = entries.length > 1;
    image.alt = entry?.alt ?? '';
    box.setAttribute('aria-label', entry?.alt || 'Photo');
    previous.classList.toggle('hidden', !several);
    next.classList.toggle('hidden', !several);
    counter.textContent = several ? t('lightbox.position', { n: position + 1, total: entries.length }) : '';
  };
  const move = (step: number) => {
    if (entries.length < 2) return;
    position = (position + step + entries.length) % entries.length;
    show();
    void draw(entries[position]!, step);
  };
  /** Nobody has seen this one yet: it may be more than the page can draw. */
  const draw = async (entry: LightboxEntry, step: number) => {
    const drawable = await isDrawable(entry.url);
    if (signal.aborted || entries[position] !== entry) return;
    if (!isCalm()) {
      glideAway(image, { transform: `translateX(${-100 * step}vw)` }, box);
      image.animate([{ transform: `translateX(${100 * step}vw)` }, { transform: 'none' }], GLIDE);
    }
    if (drawable) image.src = entry.url;
    else image.removeAttribute('src');
  };

  const listeners = new AbortController();
  const { signal } = listeners;
  const onButton = (button: HTMLElement, act: () => unknown) => {
    button.addEventListener(
      'click',
      event => {
        event.stopPropagation();
        act();
      },
      { signal },
    );
  };

  image.classList.toggle('is-avatar', avatar);
  box.setAttribute('role', 'dialog');
  box.setAttribute('aria-modal', 'true');
  box.classList.remove('hidden');
  save.classList.toggle('hidden', !sauvegarder);
  if (sauvegarder) {
    save.title = t('lightbox.save');
    save.setAttribute('aria-label', save.title);
    onButton(save, () => {
      const entry = entries[position];
      if (entry) sauvegarder(entry);
    });
  }

  const releaseFocus = holdFocus(box);
  const close = () => {
    listeners.abort();
    if (!isCalm()) {
      const ground = el('div', { className: 'lightbox is-leaving', inert: true });
      ground.style.backgroundColor = getComputedStyle(box).backgroundColor;
      box.after(ground);
      glideAway(image, asOnPage(image) ?? { transform: 'translateY(100dvh)' }, ground);
    }
    box.classList.add('hidden');
    image.removeAttribute('src');
    image.alt = '';
    image.classList.remove('is-avatar');
    counter.textContent = '';
    for (const button of [previous, next, save]) button.classList.add('hidden');
    releaseFocus();
    if (enlarged.close === close) enlarged.close = null;
  };
  enlarged.close = close;
  image.src = entries[position]?.url ?? '';
  show();
  const origin = !isCalm() && asOnPage(image);
  if (origin) image.animate([origin, { transform: 'none', clipPath: 'inset(0px)' }], GLIDE);

  onButton(previous, () => move(-1));
  onButton(next, () => move(1));
  box.addEventListener(
    'click',
    event => {
      const onControl = (event.target as Element).closest('.lightbox__nav');
      if (!onControl && event.timeStamp - lastSwipe >= AFTER_SWIPE) close();
    },
    { signal },
  );
  box.addEventListener(
    'touchstart',
    ({ touches }) => {
      // Two fingers enlarge the photo, and one moves what is enlarged
      touch = touches.length === 1 && (visualViewport?.scale ?? 1) === 1 ? touches[0]! : null;
    },
    { passive: true, signal },
  );
  box.addEventListener(
    'touchend',
    event => {
      const end = event.changedTouches[0];
      if (!touch || !end) return;
      const dx = end.clientX - touch.clientX;
      const dy = end.clientY - touch.clientY;
      touch = null;
      if (Math.abs(dx) <= SWIPE || Math.abs(dx) <= Math.abs(dy)) return;
      lastSwipe = event.timeStamp;
      move(dx < 0 ? 1 : -1);
    },
    { signal },
  );
  // The viewer lies above dialogs and conversation, so it hears a key before they do
  window.addEventListener(
    'keydown',
    event => {
      if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || !isOnTop(box)) return;
      if (event.key === 'Escape') close();
      else if (event.key === 'ArrowLeft') move(-1);
      else if (event.key === 'ArrowRight') move(1);
      else return;
      event.preventDefault();
    },
    { capture: true, signal },
  );
}
