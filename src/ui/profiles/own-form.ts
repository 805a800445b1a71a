// The form in which the user changes name, status and picture.
import type { Account } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { el, icon, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { avatarPicker, choisirPhoto } from './avatar.ts';
import { sheetCard } from './sheet.ts';

type Profile = Pick<Account, 'name' | 'bio' | 'avatar'>;
type Part = keyof Profile;

const PARTS: readonly Part[] = ['name', 'bio', 'avatar'];
const NAME_MAX = 40;
const BIO_MAX = 140;

export interface ProfileForm {
  form: HTMLFormElement;
  /** What the fields hold. */
  draft(): Profile;
  /** Gives the fields what the account has: all of them, or those that the user has left as they were. */
  fill(everything: boolean): void;
  /** Gives up what was typed. */
  cancel(): void;
  firstField: HTMLElement;
  choosePhoto(): void;
}

interface Events {
  /** Says that the photo is too small; stands beside the picture. */
  warning: HTMLElement;
  onChange: () => void;
  /** Saved or given up. */
  onEnd: () => void;
}

export const profileNote = () => el('p', { className: 'note sheet-note' }, icon('lock'), el('span', { text: t('profile.note') }));

export function profileForm(ui: Ui, { warning, onChange, onEnd }: Events): ProfileForm {
  const { app } = ui;
  const input = (maxLength: number) =>
    el('input', { type: 'text', dir: 'auto', maxLength, autocomplete: 'off', on: { input: onChange } });
  const pictures = el('div');
  const fields = { name: input(NAME_MAX), bio: input(BIO_MAX), avatar: avatarPicker(pictures, null, () => onChange()) };
  /** What the fields held when they were last filled. */
  const filled: Profile = { name: '', bio: '', avatar: null };

  const isChanged = (part: Part) => fields[part].value !== filled[part];
  const fill = (everything: boolean) => {
    for (const part of PARTS) {
      if (!everything && isChanged(part)) continue;
      fields[part].value = (app.me![part] || null) as string; // null empties a field
      filled[part] = fields[part].value!;
    }
    onChange();
  };

  /** Sends what the user has changed and nothing else: the rest may have been changed on another device. */
  const enregistrer = async () => {
    if (save.ariaBusy) return;
    save.ariaBusy = 'true';
    try {
      const changes: Partial<Profile> = Object.fromEntries(
        PARTS.filter(isChanged).map(part => [part, fields[part].value?.trim() ?? null]),
      );
      if (!changes.name) delete changes.name; // a blank field leaves the name
      if (Object.keys(changes).length) await app.setProfile(changes);
    } catch (error) {
      toast((error as Error).message || 'L’enregistrement a échoué', 'error');
      return;
    } finally {
      save.ariaBusy = null;
    }
    ui.renderAll();
    fill(true);
    onEnd();
    toast(t('settings.saved'), 'success');
  };
  const annulerEdition = () => {
    fill(true);
    onEnd();
  };

  const labelled = (label: string, control: HTMLElement) =>
    el('label', { className: 'field' }, el('span', { className: 'field__label', text: t(label) }), control);
  const save = el('button', { type: 'submit', className: 'btn btn--primary', text: t('modal.save') });
  const submit = (event: Event) => {
    event.preventDefault();
    void enregistrer();
  };
  const form = el(
    'form',
    { className: 'sheet-part', on: { submit } },
    sheetCard(
      t('profile.info'),
      el('div', { className: 'sheet-fields' }, labelled('settings.name', fields.name), labelled('settings.bio', fields.bio)),
    ),
    sheetCard(
      t('profile.appearance'),
      el(
        'div',
        { className: 'sheet-fields' },
        el('div', { className: 'field' }, el('span', { className: 'field__label', text: t('settings.avatar') }), pictures),
        warning,
        el('p', { className: 'soft', text: t('profile.colorHint') }),
      ),
    ),
    profileNote(),
    el(
      'div',
      { className: 'sheet-save' },
      el('button', { type: 'button', className: 'btn btn--ghost', text: t('modal.cancel'), on: { click: annulerEdition } }),
      save,
    ),
  );
  return {
    form,
    draft: () => ({ name: fields.name.value.trim(), bio: fields.bio.value.trim(), avatar: fields.avatar.value }),
    fill,
    cancel: annulerEdition,
    firstField: fields.name,
    choosePhoto: () =>
      choisirPhoto(photo => {
        fields.avatar.value = photo;
      }),
  };
}
