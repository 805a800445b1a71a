// The whole history as a file, and back.
import { t } from '../../i18n/index.ts';
import { downloadBlob, el, field as labelled, toast } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { chosenPassword } from './key-backup.ts';
import { errorText } from './operation.ts';
import { cancelling, openSecurityDialog, passwordField } from './security-dialog.ts';

/**
 * Given to the toasts that end an export and a restoration: both outlive or replace a dialog that
 * closes.
 */
const TOLD = 6000;
/** Long enough to read what was restored. */
const CLOSES_AFTER = 1200;

/** Opens the dialog that saves everything in a file under a password. */
export function openHistoryExportModal({ app }: Ui): void {
  const { input, field } = passwordField('Mot de passe', {
    placeholder: 'Au moins 8 caractères',
    autocomplete: 'new-password',
  });
  const withFiles = el('input', { type: 'checkbox', checked: true });
  const save = () => {
    // A password that is too short is reported on the dialog's own line and comes back as null, so
    // the export never starts.
    const password = chosenPassword(input, text => dialog.say(text, 'danger'));
    if (password === null) return;
    // Read once before the work starts: ticking the box while the archive is being built changes
    // neither the archive nor the message about it.
    const includeFiles = withFiles.checked;
    return dialog.run(
      async () => {
        dialog.say('Chiffrement en cours…');
        const archive = await app.exportHistory(password, { includeFiles });
        const file = new Blob([JSON.stringify(archive)], { type: 'application/json' });
        // Needs a signed-in account, since `me` is taken as present. The day is the first ten
        // characters of the ISO time, thus in UTC: 2026-03-01T23:30:00.000Z gives 2026-03-01, even
        // where the local date is already the 2nd.
        downloadBlob(file, `kelvo-historique-${app.me!.id}-${new Date().toISOString().slice(0, 10)}.json`);
        // False when attachments were left out. That, 0 or a missing count leads to the ordinary
        // message, while 3 leads to the one that says three were skipped.
        const skipped = includeFiles && archive.skippedFiles;
        const text = skipped
          ? `Archive exportée (${skipped} pièce(s) jointe(s) trop volumineuse(s) ignorée(s))`
          : t('toast.backupDownloaded');
        toast(text, 'success', TOLD);
        dialog.close();
      },
      error => `Export impossible : ${errorText(error)}`,
    );
  };
  // Assigned after `save`, which reads it only once a button is clicked.
  const dialog = openSecurityDialog(
    'Exporter l’historique chiffré',
    line => [
      el('p', {
        text: 'L’archive contient votre identité, vos contacts, toutes vos conversations et vos pièces jointes — le tout chiffré par ce mot de passe. Elle permet de retrouver Kelvo à l’identique sur un autre appareil.',
      }),
      field,
      el(
        'label',
        { className: 'choice' },
        withFiles,
        el('span', {}, 'Inclure les pièces jointes', el('small', { className: 'soft', text: 'Dans la limite de 25 Mo' })),
      ),
      line,
    ],
    [cancelling(), { label: 'Exporter', className: 'btn--primary', keepOpen: true, onClick: save }],
  );
  input.focus();
}

/** Opens the dialog that brings back, from such a file or a key backup, what is missing here. */
export function openHistoryImportModal(ui: Ui): void {
  const { app } = ui;
  const archive = el('input', { type: 'file', accept: 'application/json,.json' });
  const { input, field } = passwordField('Mot de passe de l’archive', { autocomplete: 'current-password' });
  const restore = () => {
    // Undefined as long as no file is chosen. The dialog then says so and stays open, and the
    // archive is not read.
    const file = archive.files?.[0];
    if (!file) {
      dialog.say('Choisissez une archive.', 'danger');
      return;
    }
    return dialog.run(async () => {
      dialog.say('Déchiffrement…');
      // Counted before the restoration, because a key backup does not say how many contacts it
      // brought. With 12 before and 15 after, the message says 3.
      const known = app.contacts.size;
      // A file that is not JSON throws inside `run`, and so ends in `refusal` like a failure of
      // the restoration itself. The password goes as typed, without the length check made on
      // export.
      const restored = await app.restoreBackup(JSON.parse(await file.text()), input.value);
      // A key backup answers with the account, and brings contacts alone
      const counts = 'messages' in restored ? restored : { contacts: app.contacts.size - known };
      // Counts that the answer lacks read as 0, so a key backup shows 0 messages, 0 conversations
      // and 0 files.
      const { messages = 0, chats = 0, contacts = 0, files = 0 } = counts as Partial<Record<string, number>>;
      const parts = `${messages} message(s), ${chats} conversation(s), ${contacts} contact(s), ${files} fichier(s)`;
      // The person may have closed the dialog meanwhile. The toast and the redrawing follow either
      // way, since the data has been restored.
      if (dialog.isOpen()) dialog.say(`Restauré : ${parts}.`, 'success');
      toast(`Historique restauré — ${parts}`, 'success', TOLD);
      ui.renderAll();
      // Leaves the result on the dialog's line for 1.2 seconds before closing.
      await new Promise(resolve => setTimeout(resolve, CLOSES_AFTER));
      dialog.close();
    }, refusal);
  };
  const dialog = openSecurityDialog(
    'Restaurer un historique',
    line => [
      labelled('Archive (.json)', archive),
      field,
      line,
      el('p', {
        className: 'note',
        text: 'Les conversations déjà présentes sont conservées : la restauration ajoute les messages manquants.',
      }),
    ],
    [cancelling(), { label: 'Restaurer', className: 'btn--primary', keepOpen: true, onClick: restore }],
  );
}

/**
 * Recognises one error by its exact French text, curly apostrophe included. If that text is
 * reworded where it is thrown, the person gets the general sentence instead.
 */
function refusal(error: unknown): string {
  const text = errorText(error);
  return text === 'format d’archive inconnu' ? 'Ce fichier n’est pas une archive Kelvo.' : `Restauration impossible : ${text}`;
}
