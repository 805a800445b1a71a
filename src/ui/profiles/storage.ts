/*
 * Shows what the device stores and lets the user delete attachments that no message cites. The
 * dialog opens at once with placeholders, then is redrawn when the summary arrives and again when
 * a dry run has counted the orphans. Pressing the button runs the real purge, reports it in a
 * toast and goes through the same refresh. Each redraw builds the whole screen anew from the
 * figures known so far and hands it to the body that the dialog already holds.
 */
import type { App } from '../../core/store/store.ts';
import type { PurgeResult, StorageSummary } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { el, fmtBytes, icon, type ModalHandle, openModal, takeOver, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';

/** A file is kept before the message that cites it. */
const PURGE = { minAgeMs: 60_000 };

/** Opens what the device keeps, and frees the attachments that no message cites; resolves when all figures stand. */
export async function openStorageModal({ app }: Ui): Promise<ModalHandle> {
  const free = async (event: Event) => {
    const pressed = event.currentTarget as HTMLButtonElement;
    // A second click during a purge ends here. The button is marked busy rather than disabled, so
    // it keeps the focus meanwhile.
    if (pressed.ariaBusy) return;
    pressed.ariaBusy = 'true';
    // `purge` catches its own failures, so the busy mark is removed and the figures are read again
    // even when nothing could be deleted.
    await purge(app);
    pressed.ariaBusy = null;
    await refresh();
    if (pressed.disabled) handle.modal.focus({ preventScroll: true }); // it had the focus, and Escape is heard in the dialog
  };
  const body = drawn(free);
  // Kept between refreshes: after a purge the previous count stays on screen until the new one is
  // there, instead of falling back to the placeholder.
  let orphans: PurgeResult | null = null;
  const refresh = async () => {
    try {
      const info = await app.storageInfo();
      // What can be freed takes a reading of every message: the other figures do not wait for it
      if (!orphans) takeOver(body, drawn(free, info));
      // The same age limit as in the real purge, so that the offer and the deletion follow one
      // rule.
      orphans = await app.purgeOrphanFiles({ ...PURGE, dryRun: true });
      takeOver(body, drawn(free, info, orphans));
    } catch (error) {
      // What was drawn last stays on screen, and the dialog still opens, because the error goes no
      // further.
      console.warn('[kelvo] stockage illisible', error);
    }
  };
  const handle = openModal({ title: t('settings.storageTitle'), wide: true, body, actions: [{ label: t('modal.close') }] });
  await refresh();
  return handle;
}

async function purge(app: App): Promise<void> {
  try {
    // Counted afresh by the purge itself, so the toast tells what was deleted and not what the dry
    // run had promised.
    const { supprimes, octets } = await app.purgeOrphanFiles(PURGE);
    if (supprimes) toast(`${supprimes} pièce(s) jointe(s) supprimée(s) · ${fmtBytes(octets)} libérés`, 'success');
    else toast('Aucune pièce jointe à supprimer');
  } catch (error) {
    console.warn('[kelvo] pièces jointes non libérées', error);
    toast('Suppression impossible', 'error');
  }
}

const UNKNOWN = '…';
/** Keeps the room of a second line. */
const BLANK = '\u00a0';
/**
 * Zero is a known figure and is formatted; only a missing one gives the placeholder.
 */
const size = (bytes?: number) => (bytes === undefined ? UNKNOWN : fmtBytes(bytes));

/** The whole screen, as far as its figures are known. */
function drawn(free: (event: Event) => unknown, info?: StorageSummary, orphans?: PurgeResult): HTMLElement {
  const { usage, quota, messages = UNKNOWN, chats = UNKNOWN, files = UNKNOWN, fileBytes, fileLimitBytes } = info ?? {};
  const { supprimes = 0, octets } = orphans ?? {};
  // Three cases: counted and none found, not counted yet, and some found. With 2 files of 2048
  // bytes in all, the value reads "2 fichier(s) · 2.0 Ko".
  let reclaimable: [value: string, hint: string] = ['rien', 'aucune pièce jointe orpheline'];
  if (!orphans) reclaimable = [UNKNOWN, BLANK];
  else if (supprimes) reclaimable = [`${supprimes} fichier(s) · ${size(octets)}`, 'inaccessible(s) : aucun message ne les cite'];
  return el(
    'div',
    { className: 'storage' },
    el(
      'p',
      { className: 'storage__summary' },
      el('strong', { text: size(fileBytes) }),
      ` de pièces jointes conservées, sur ${size(fileLimitBytes).replace(' ', '\u00a0')} autorisés`,
    ),
    el(
      'div',
      { className: 'settings-card' },
      line('Pièces jointes', `${files} fichier(s)`, `${size(fileBytes)} au total`),
      line('Messages', String(messages)),
      line('Conversations', String(chats)),
      line('Espace utilisé par le navigateur', size(usage), quota === 0 ? '' : `sur ${size(quota)} disponibles`),
      line('Récupérable maintenant', ...reclaimable),
    ),
    el('p', {
      className: 'soft',
      text: 'Kelva ne supprime jamais une pièce jointe encore affichée dans une conversation : seules celles qu’aucun message ne cite sont concernées — messages supprimés, ou historique remplacé par une restauration.',
    }),
    el(
      'button',
      {
        type: 'button',
        className: `btn btn--block${supprimes ? ' btn--primary' : ''}`,
        disabled: !supprimes,
        on: { click: free },
      },
      icon('refresh'),
      el('span', { role: 'status', text: supprimes ? `Libérer ${size(octets)}` : orphans ? 'Rien à libérer' : UNKNOWN }),
    ),
  );
}

/**
 * An empty hint adds no `small` element, so such a row has one line.
 */
const line = (label: string, value: string, hint = '') =>
  el(
    'div',
    { className: 'settings-item' },
    el(
      'span',
      { className: 'settings-item__body' },
      el('span', { className: 'settings-item__label', text: label }),
      hint && el('small', { text: hint }),
    ),
    el('span', { className: 'settings-item__value', text: value }),
  );
