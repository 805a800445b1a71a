/*
 * Builds the form that puts a file into a group's library, and names the document types for the
 * library list too. The chosen file is held in a variable of the open call, because the hidden
 * input is emptied before each choice. On submission, build checks the file and gathers the
 * fields, send hands both to the app while a progress bar follows, and a failure is put into words
 * by its code or its message.
 */
import {
  type ChatId,
  LIB_FICHIER_MAX,
  LIB_MATIERE_MAX,
  LIB_NOM_MAX,
  LIB_TAGS_MAX,
  LIB_TYPES,
} from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { el, field, fmtBytes, type ModalHandle, openForm, SOON, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

const ACCEPTED = '.pdf,.doc,.docx,.ppt,.pptx,.xls,.xlsx,.odt,.odp,.zip';
/**
 * Looked up by an error's code, whereas FULL is compared with its message.
 */
const REFUSALS: Record<string, string> = { fichier_trop_gros: 'library.tooBig', type_invalide: 'library.badType' };
/** In places, or in what a list of documents may weigh. */
const FULL = ['bibliotheque_pleine', 'manifeste_trop_gros'];

/**
 * A type that LIB_TYPES does not know is labelled as "autre", so no translation key is built from
 * an unknown value.
 */
export const libelleType = (type: string): string => t(`library.type.${LIB_TYPES.find(known => known === type) ?? 'autre'}`);

/** Lets the user add a document to a group's library; null when the conversation is no group. Closing it ends no upload. */
export function openAddResourceModal(
  ui: Ui,
  chatId: ChatId,
  { onAjoute = null }: { onAjoute?: (() => unknown) | null } = {},
): ModalHandle | null {
  const { app } = ui;
  if (!app.chats.get(chatId)?.groupId) {
    toast(t('library.notGroup'), 'error');
    return null;
  }
  let file: File | null = null;

  const picker = el('input', {
    type: 'file',
    hidden: true,
    accept: ACCEPTED,
    on: { change: ({ target }: { target: HTMLInputElement }) => choose(target.files?.[0] ?? null) },
  });
  const chosen = el('span', { className: 'document-form__name', dir: 'auto', role: 'status', text: t('library.noFile') });
  const text = (key: string, maxLength?: number, placeholder = key) =>
    el('input', { type: 'text', dir: 'auto', maxLength, placeholder: t(placeholder) });
  const name = text('library.name', LIB_NOM_MAX);
  const subject = text('library.subject', LIB_MATIERE_MAX, 'library.subjectPlaceholder');
  const tags = text('library.tags');
  const type = el(
    'select',
    {},
    LIB_TYPES.map(value => el('option', { value, text: libelleType(value) })),
  );
  const bar = el('progress', { max: 100, value: 0, 'aria-label': t('library.addTitle') });
  const status = el('p', { className: 'soft', role: 'status' });
  const progress = el('div', { className: 'document-form__progress', hidden: true }, bar, status);

  const choose = (picked: File | null) => {
    file = picked;
    chosen.textContent = file ? `${file.name} · ${fmtBytes(file.size)}` : t('library.noFile');
    // An empty name alone is filled in, so a title already typed survives another choice. Just the
    // last ending goes: partiel.2025.pdf becomes partiel.2025. The cut is needed because maxLength
    // does not limit a value set by script.
    if (file && !name.value) name.value = file.name.replace(/\.[^.]*$/, '').slice(0, LIB_NOM_MAX);
  };
  const pick = () => {
    picker.value = ''; // or the same file, saved anew meanwhile, would be no choice
    picker.click();
  };
  const show = (ratio: number) => {
    const p = Math.round(ratio * 100);
    bar.value = p;
    status.textContent = t('library.uploading', { p });
  };

  return openForm({
    title: t('library.addTitle'),
    body: el(
      'div',
      { className: 'dialog-form' },
      el(
        'div',
        { className: 'document-form__file' },
        picker,
        el('button', { type: 'button', className: 'btn', text: t('library.chooseFile'), on: { click: pick } }),
        chosen,
      ),
      field(t('library.name'), name),
      field(t('library.subject'), subject),
      field(t('library.type'), type),
      field(t('library.tags'), tags),
      progress,
    ),
    submit: t('library.add'),
    build: () => {
      if (!file) toast(t('library.noFile'), 'warning');
      else if (file.size > LIB_FICHIER_MAX) toast(t('library.tooBig'), 'error');
      else {
        // Trimmed first, so that tags made of spaces are dropped too and take none of the
        // LIB_TAGS_MAX places: " proba,, L2 ," gives proba and L2.
        const words = tags.value.split(',').map(tag => tag.trim());
        return {
          file,
          meta: {
            name: name.value.trim() || file.name,
            subject: subject.value.trim(),
            type: type.value,
            tags: words.filter(Boolean).slice(0, LIB_TAGS_MAX),
          },
        };
      }
      // Both refusals have shown their own toast by now; null sends nothing.
      return null;
    },
    send: async ({ file, meta }) => {
      // Back to zero, since a failed attempt may have left the bar further on.
      show(0);
      // What is there at once would only make the dialog jump
      const timer = setTimeout(() => progress.toggleAttribute('hidden', false), SOON);
      try {
        await app.ajouterRessource(chatId, file, meta, { onProgress: show });
      } catch (error) {
        // The form can be sent again, so the bar of the failed attempt goes; the error travels on
        // to be worded by `failed`.
        progress.hidden = true;
        throw error;
      } finally {
        // An upload that ends before the delay is over must not make the bar appear afterwards.
        clearTimeout(timer);
      }
    },
    onSent: () => onAjoute?.(),
    texts: {
      sent: t('library.added'),
      failed: ({ message, code = '' }: Error & { code?: string }) => {
        // Used when the code is not in REFUSALS: a full library has its own wording, and another
        // message is shown as it came.
        const raison = FULL.includes(message) ? t('library.full') : message || '?';
        return Object.hasOwn(REFUSALS, code) ? t(REFUSALS[code]!) : t('library.addFailed', { raison });
      },
    },
  });
}
