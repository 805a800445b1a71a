// The devices that use the account.
import type { App } from '../../core/store/store.ts';
import type { LinkedDevice } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { confirmDialog, el, fmtRelative, redraw } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { openLoaded } from '../shell/waiting.ts';
import { errorText } from './operation.ts';
import { closing, entries, entry, openSecurityDialog, openWith } from './security-dialog.ts';

/** Why a request about devices failed; whoever has no access any more reads that alone. */
const reason = ({ accessEnded }: App, key: string, error: unknown) =>
  accessEnded ? t(`${accessEnded}.body`) : t(key, { msg: errorText(error) });

/** Opens the list of the account's devices, to remove others and to link a new one. */
export const openDevicesModal = (ui: Ui): Promise<void> =>
  openWith(
    () => ui.app.listDevices(),
    answer => showDevices(ui, answer),
  );

/**
 * `answer` comes in as a promise, so the dialog opens at once on a "…" placeholder, which the list
 * or an error sentence replaces later.
 */
function showDevices(ui: Ui, answer: Promise<LinkedDevice[]>): void {
  const { app } = ui;
  const failed = (error: unknown) => reason(app, 'settings.deviceFailed', error);
  const list = el('div', {}, el('p', { className: 'soft', text: '…' }));
  // The list as last drawn. `remove` falls back on it when the server sends none.
  let devices: LinkedDevice[] = [];

  const show = (shown: LinkedDevice[]) => {
    devices = shown;
    const row = ({ id, nom, plateforme, lastSeen, push, fcm }: LinkedDevice) => {
      const name = nom || 'Appareil';
      const isHere = id === (app.device?.id ?? '');
      const details = [
        plateforme,
        lastSeen && t('settings.deviceLastSeen', { date: fmtRelative(lastSeen) }),
        t(push || fcm ? 'settings.devicePush' : 'settings.deviceNoPush'),
        isHere && t('settings.deviceCurrent'),
      ];
      // The device in use gets `false` instead of a button, so this list never offers to remove
      // it. Without a known device, the ids are compared with an empty string.
      return entry(id, name, details, !isHere && { label: t('settings.deviceRemove'), click: () => remove(id, name) });
    };
    redraw(list, entries(devices.map(row), t('settings.devicesNone')));
  };
  const remove = async (id: string, nom: string) => {
    const action = t('settings.deviceRemove');
    const message = el(
      'div',
      {},
      el('p', { text: `${t('settings.deviceRemoveConfirm', { nom })} ${t('settings.deviceRemoveReconnect')}` }),
      el('p', { text: t('settings.deviceRemoveKeeps') }),
    );
    // A refusal ends here, before `dialog.run`, so nothing has been sent.
    if (!(await confirmDialog({ title: action, message, confirmLabel: action, danger: true }))) return;
    await dialog.run(async () => {
      const answer = await app.removeDevice(id);
      // The server's own list wins. Without one, the last drawn list loses the removed id: from a,
      // b, c, removing b leaves a and c.
      show(answer?.devices ?? devices.filter(device => device.id !== id));
      dialog.say(t('settings.deviceRemovedReconnect'), 'success');
    }, failed);
  };
  const link = () =>
    openLoaded(import('./pairing.ts'), ({ openPairDeviceModal }) => {
      // Runs once the pairing module is there, so the list stays on screen until then and the two
      // dialogs do not pile up.
      dialog.close();
      openPairDeviceModal(ui);
    });

  // `remove` and `link` name `dialog` before this line assigns it. That holds because they run on
  // a click, and for the same reason the first `run` comes after.
  const dialog = openSecurityDialog(t('settings.devices'), line => [el('p', { text: t('settings.devicesLead') }), list, line], [
    closing(),
    { label: t('settings.pairDevice'), className: 'btn--primary', keepOpen: true, onClick: link },
  ]);
  void dialog.run(async () => {
    try {
      // Caught here rather than left to `failed`, because the sentence has to take the place of
      // the "…", which would otherwise stay as if the list were still loading.
      show(await answer);
    } catch (error) {
      redraw(list, el('p', { className: 'soft', text: reason(app, 'settings.vaultFailed', error) }));
    }
  }, failed);
}
