// The passkeys that sign in to the account.
import type { App } from '../../core/store/store.ts';
import type { PasskeyEntry } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { confirmDialog, el, fmtRelative, promptDialog, redraw } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { errorText } from './operation.ts';
import { passkeyMessage } from './passkey-login.ts';
import { closing, entries, entry, openSecurityDialog, openWith } from './security-dialog.ts';

/**
 * Turns what either button throws into words: known passkey errors get their own text, the rest
 * `settings.passkeyFailed`.
 */
const failed = (error: unknown) => passkeyMessage(error, 'settings.passkeyFailed');

/** Opens the list of the account's passkeys, to add and remove some. */
export function openPasskeyModal({ app }: Ui): Promise<void> {
  const isAble = app.passkeyDisponible();
  // Where the browser has no passkeys the list resolves empty, and nothing is asked of the server.
  return openWith(
    async () => (isAble ? app.listPasskeys() : []),
    answer => showPasskeys(app, isAble, answer),
  );
}

/**
 * Takes the promise rather than the list, so the dialog can be built with "…" in it while the
 * answer is still on its way.
 */
function showPasskeys(app: App, isAble: boolean, answer: Promise<PasskeyEntry[]>): void {
  const list = el('div', {}, el('p', { className: 'soft', text: isAble ? '…' : t('settings.passkeyUnsupported') }));
  // The rows last shown, kept for an answer that brings no list of its own.
  let passkeys: PasskeyEntry[] = [];

  const show = (shown: PasskeyEntry[]) => {
    passkeys = shown;
    const row = (passkey: PasskeyEntry) => {
      const name = passkey.label || 'Passkey';
      const created = t('settings.passkeyCreated', { date: fmtRelative(passkey.createdAt) });
      const brings = t(passkey.wrap ? 'settings.passkeyWrap' : 'settings.passkeyNoWrap');
      const click = () => remove(passkey.id, name);
      return entry(passkey.id, name, [created, brings], { label: t('settings.passkeyRemove'), click });
    };
    redraw(list, entries(passkeys.map(row), t('settings.passkeyNone')));
  };
  const remove = async (id: string, label: string) => {
    const action = t('settings.passkeyRemove');
    const message = t('settings.passkeyRemoveConfirm', { label });
    if (!(await confirmDialog({ title: action, message, confirmLabel: action, danger: true }))) return;
    await dialog.run(async () => {
      const answer = await app.removePasskey(id);
      // Without a list in the answer the removed id is filtered out here: of a and b, removing a
      // leaves b.
      show(answer?.passkeys ?? passkeys.filter(passkey => passkey.id !== id));
      dialog.say(t('settings.passkeyRemoved'), 'success');
    }, failed);
  };
  const add = async () => {
    const label = await promptDialog({
      title: t('settings.passkeyAdd'),
      label: t('settings.passkeyLabel'),
      placeholder: t('settings.passkeyLabelPlaceholder'),
    });
    // Only null, a cancelled prompt, stops here. A label of mere spaces goes on as an empty one,
    // and a row whose label is empty reads "Passkey".
    if (label === null) return;
    await dialog.run(async () => {
      dialog.say(t('settings.passkeyWorking'));
      const answer = await app.enrollPasskey({ label: label.trim() });
      show(answer.passkeys ?? passkeys);
      dialog.say(t(answer.wrap ? 'settings.passkeyAddedWrap' : 'settings.passkeyAddedNoWrap'), 'success');
    }, failed);
  };

  // `remove` and `add` use this constant although they stand above it; that holds because they run
  // on a click, after it has been set. Calling either before this line would throw.
  const dialog = openSecurityDialog(
    t('settings.passkey'),
    line => [
      el('p', {
        text: 'Une passkey remplace le code de récupération : l’empreinte du téléphone ou de l’ordinateur tient lieu de secret, et la clé qui ouvre le coffre en est dérivée — le serveur ne la voit jamais.',
      }),
      list,
      line,
    ],
    [
      closing(),
      ...(isAble ? [{ label: t('settings.passkeyAdd'), className: 'btn--primary', keepOpen: true, onClick: add }] : []),
    ],
  );
  // The list already says that passkeys are unsupported, and awaiting the empty answer would
  // overwrite that with the text for no passkeys.
  if (!isAble) return;
  void dialog.run(async () => {
    try {
      show(await answer);
    } catch (error) {
      // Caught inside the run, so that the reason takes the place of the "…", which would
      // otherwise stay.
      redraw(list, el('p', { className: 'soft', text: t('settings.vaultFailed', { msg: errorText(error) }) }));
    }
  }, failed);
}
