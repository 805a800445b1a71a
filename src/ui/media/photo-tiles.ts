import type { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { saveFile } from '../conversation/viewer.ts';
import { addressOf, el, isWithinReach, type LightboxEntry, openLightbox, toast } from '../kit/dom.ts';

export interface PhotoTiles {
  /** Shows the photo of a message in an element, which then opens the viewer on it and on all the others. */
  add: (element: HTMLElement, msg: Message, name: string) => void;
  /** Lets go of every photo; what is still being read comes too late. */
  release: () => void;
}

/** The photos of a window that shows many of them. */
export function photoTiles(app: App): PhotoTiles {
  /** Raised with each release. */
  let generation = 0;
  let urls: string[] = [];
  let photos: LightboxEntry[] = [];

  /** Resolves with whether the photo can be seen. */
  async function load(element: HTMLElement, msg: Message, photo: LightboxEntry): Promise<boolean> {
    const current = generation;
    const file = await app.getAttachmentBlob(msg).catch(() => null); // it keeps its sign
    if (!file || current !== generation) return false;
    const url = addressOf(file);
    urls.push(url);
    photo.url = url; // the viewer leads to it before it has come into sight here
    const image = el('img', { alt: photo.alt, loading: 'lazy', decoding: 'async' });
    element.append(image);
    return new Promise(resolve => {
      const leaveOut = () => {
        photo.url = '';
        resolve(false);
      };
      image.addEventListener('error', leaveOut);
      image.addEventListener('load', () => {
        if (current !== generation || !isWithinReach(image)) return leaveOut();
        image.classList.add('is-ready');
        resolve(true);
      });
      image.src = url;
    });
  }

  async function sauvegarder({ message }: LightboxEntry): Promise<void> {
    try {
      if (await saveFile(app, message as Message)) toast(t('selection.saved', { n: 1 }), 'success');
      else toast(t('chat.fileMissing'), 'error');
    } catch (error) {
      console.warn('[kelvo] enregistrement impossible', error);
      toast(t('selection.saveFailed'), 'error');
    }
  }

  return {
    add(element, message, alt) {
      const photo: LightboxEntry = { url: '', alt, message };
      photos.push(photo);
      const loading = load(element, message, photo);
      element.addEventListener('click', async () => {
        if (!(await loading) || !element.isConnected) return;
        const shown = photos.filter(({ url }) => url);
        openLightbox(photo.url, alt, false, shown, { sauvegarder });
      });
    },
    release() {
      generation += 1;
      for (const url of urls) URL.revokeObjectURL(url);
      urls = [];
      photos = [];
    },
  };
}
