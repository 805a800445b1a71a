/*
 * Describes the settings page as a list of titled groups, whose rows are functions called at every
 * drawing with the current `Ui`. Values and translated texts are thus read anew each time, and a
 * function that returns null leaves its row out, for instance where the platform or the server
 * lacks the feature. Many panels are imported only when their row is pressed. The storage row is
 * the exception to fresh values: it shows the text of the last reading and starts another, which
 * asks for a redraw if the text has changed.
 */
import { nativeDisponible } from '../../core/native/native.ts';
import { t } from '../../i18n/index.ts';
import { ligneVersionLegale, openLegal } from '../account/legal.ts';
import { copyAndTell, fmtBytes, toast } from '../kit/dom.ts';
import { pushSupported } from '../native/push.ts';
import { directLinks } from '../shell/badges.ts';
import { showOwnCode } from '../shell/compose.ts';
import { copyMyId, logout, wipeAll } from '../shell/own-account.ts';
import { openOwnSheet } from '../shell/sheets.ts';
import { grilleAccents } from '../shell/themes.ts';
import { openBookmarks, openCalendar, openCards, openQuickReplies } from '../shell/tools.ts';
import type { Ui } from '../shell/ui.ts';
import { openLoaded } from '../shell/waiting.ts';
import { askPermission, deleteAccount, downloadAndroidApp, permissionLabel, revokeOtherDevices } from './account.ts';
import { openSettingsModal } from './appearance.ts';
import { choiceRow, row, segmentedControl, toggle } from './controls.ts';

/** Draws a row from the settings as they stand; null where it is not offered. */
type Row = (ui: Ui) => HTMLElement | null;

/**
 * `choices('settings.textSize', ['small'])` gives the value `small` with the text found under
 * `settings.textSize.small`, so a value added to a list needs a text under that key. Call it
 * inside a row function, as the rows here do: the labels are translated at the moment of the call
 * and would otherwise keep the language in force when the module was loaded.
 */
const choices = <V extends string>(prefix: string, values: readonly V[]) =>
  values.map(value => ({ value, label: t(`${prefix}.${value}`) }));

/** The page from top to bottom. */
export const SECTIONS: readonly { title: string; rows: readonly Row[] }[] = [
  {
    title: 'profile.title',
    rows: [
      ui => row({ icon: 'edit', label: 'profile.editTitle' }, () => openOwnSheet(ui)),
      ui => row({ icon: 'qr', label: 'discover.qr' }, () => showOwnCode(ui)),
    ],
  },
  {
    title: 'settings.appearance',
    rows: [
      ui =>
        row({ icon: 'sun', label: 'settings.theme', value: t(`settings.theme.${ui.app.settings.theme}`) }, () =>
          openSettingsModal(ui),
        ),
      ui =>
        choiceRow(
          { icon: 'file', label: 'settings.textSize' },
          segmentedControl(ui, 'textScale', choices('settings.textSize', ['small', 'normal', 'large', 'xlarge'])),
        ),
      ui =>
        choiceRow(
          { icon: 'image', label: 'settings.chatBg' },
          segmentedControl(
            ui,
            'chatBackground',
            choices('settings.chatBg', ['none', 'dots', 'grid', 'waves', 'sable', 'foret', 'nuit']),
          ),
        ),
      ui => choiceRow({ icon: 'emoji', label: 'settings.accent' }, grilleAccents(ui)),
      ui => row({ icon: 'book', label: 'signets.menu' }, () => openBookmarks(ui)),
      ui => row({ icon: 'calendar', label: 'calendrier.menu' }, () => openCalendar(ui)),
      ui => row({ icon: 'send', label: 'modeles.menu' }, () => openQuickReplies(ui)),
      ui => row({ icon: 'archive', label: 'fiches.menu' }, () => openCards(ui)),
      ui => toggle(ui, 'compact', { icon: 'settings', label: 'settings.compact', hint: t('settings.compactHint') }),
      ui =>
        toggle(ui, 'statutsAccueil', { icon: 'eye', label: 'settings.statutsAccueil', hint: t('settings.statutsAccueilHint') }),
      ui => toggle(ui, 'albumsMedia', { icon: 'image', label: 'settings.albums', hint: t('settings.albumsHint') }),
      ui =>
        choiceRow(
          { icon: 'image', label: 'settings.albumsFenetre', hint: t('settings.albumsFenetreHint') },
          segmentedControl(
            ui,
            'albumsFenetre',
            ([1, 2, 5, 10] as const).map(value => ({ value, label: `${value} min` })),
          ),
        ),
      ui => toggle(ui, 'albumsEntete', { icon: 'image', label: 'settings.albumsEntete', hint: t('settings.albumsEnteteHint') }),
      ui =>
        row({ icon: 'key', label: 'settings.shortcuts' }, () =>
          openLoaded(import('../shell/raccourcis.ts'), ({ ouvrirRaccourcis }) => ouvrirRaccourcis(ui)),
        ),
    ],
  },
  {
    title: 'settings.group.chat',
    rows: [
      ui => toggle(ui, 'sendOnEnter', { icon: 'send', label: 'settings.sendOnEnter' }),
      ui =>
        row({ icon: 'chat', label: 'settings.language', value: ui.app.settings.language === 'fr' ? 'Français' : 'English' }, () =>
          ui.toggleLanguage(),
        ),
    ],
  },
  {
    title: 'settings.notifications',
    rows: [
      ui => toggle(ui, 'notifications', { icon: 'bell', label: 'settings.notificationsOn' }),
      permission,
      push,
      ui => toggle(ui, 'sounds', { icon: 'speaker', label: 'settings.sounds' }),
      ui =>
        row({ icon: 'bell', label: 'settings.reachability', hint: t('settings.reachabilityHint') }, () =>
          openLoaded(import('../native/reachability.ts'), ({ openReachability }) => openReachability(ui)),
        ),
    ],
  },
  {
    title: 'settings.group.privacy',
    rows: [
      ui => toggle(ui, 'readReceipts', { icon: 'checks', label: 'settings.receipts', hint: t('settings.receiptsHint') }),
      ui => toggle(ui, 'typingIndicators', { icon: 'edit', label: 'settings.typing' }),
    ],
  },
  {
    title: 'settings.group.security',
    rows: [
      ui =>
        row(
          {
            icon: 'lock',
            label: 'settings.lock',
            value: t(ui.app.settings.appLockHash ? 'settings.enabled' : 'settings.disabled'),
          },
          () => openLoaded(import('../account/lock.ts'), ({ openLockSettings }) => openLockSettings(ui)),
        ),
    ],
  },
  {
    title: 'settings.group.calls',
    rows: [
      incomingCallScreen,
      () =>
        row({ icon: 'mic', label: 'settings.mediaTest', hint: t('settings.mediaTestHint') }, () =>
          openLoaded(import('../calls/media-test.ts'), ({ openMediaTest }) => openMediaTest()),
        ),
      ui =>
        row({ icon: 'phone', label: 'settings.callDiag', hint: t('settings.callDiagHint') }, () =>
          openLoaded(import('../native/diagnostics.ts'), ({ openCallDiagnostics }) => openCallDiagnostics(ui)),
        ),
      ui =>
        row({ icon: 'info', label: 'settings.logViewer', hint: t('settings.logViewerHint') }, () =>
          openLoaded(import('../native/diagnostics.ts'), ({ openLogViewer }) => openLogViewer(ui)),
        ),
    ],
  },
  {
    title: 'settings.group.data',
    rows: [
      ui =>
        choiceRow(
          { icon: 'download', label: 'settings.dataSaver', hint: t('settings.dataSaverHint') },
          segmentedControl(ui, 'dataSaver', choices('settings.dataSaver', ['auto', 'on', 'off'])),
        ),
      dataSaverState,
      dataUsage,
      storage,
      ui =>
        row({ icon: 'download', label: 'settings.exportHistory', hint: t('settings.exportHistoryHint') }, () =>
          openLoaded(import('../account/history.ts'), ({ openHistoryExportModal }) => openHistoryExportModal(ui)),
        ),
      ui =>
        row({ icon: 'refresh', label: 'settings.importHistory', hint: t('settings.importHistoryHint') }, () =>
          openLoaded(import('../account/history.ts'), ({ openHistoryImportModal }) => openHistoryImportModal(ui)),
        ),
      ui => row({ icon: 'lock', label: 'settings.exportKeys', hint: t('settings.exportKeysHint') }, () => ui.exportBackup()),
      ui =>
        row({ icon: 'lock', label: 'settings.vault', hint: t('settings.vaultHint') }, () =>
          openLoaded(import('../account/vault.ts'), ({ openVaultModal }) => openVaultModal(ui)),
        ),
      ui =>
        row({ icon: 'key', label: 'settings.passkey', hint: t('settings.passkeyHint') }, () =>
          openLoaded(import('../account/passkeys.ts'), ({ openPasskeyModal }) => openPasskeyModal(ui)),
        ),
      ui =>
        row({ icon: 'phone', label: 'settings.devices', hint: t('settings.devicesHint') }, () =>
          openLoaded(import('../account/devices.ts'), ({ openDevicesModal }) => openDevicesModal(ui)),
        ),
    ],
  },
  {
    title: 'settings.group.legal',
    rows: [
      acceptedTerms,
      () => row({ icon: 'file', label: 'legal.cgu' }, () => openLegal('cgu')),
      () => row({ icon: 'lock', label: 'legal.confidentialite' }, () => openLegal('confidentialite')),
      () => row({ icon: 'info', label: 'legal.mentions' }, () => openLegal('mentions')),
    ],
  },
  {
    title: 'settings.group.account',
    rows: [
      ui =>
        row({ icon: 'lock', label: 'settings.revokeOtherDevices', hint: t('settings.revokeOtherDevicesHint') }, () =>
          revokeOtherDevices(ui),
        ),
      ui =>
        row({ icon: 'trash', label: 'settings.deleteAccount', hint: t('settings.deleteAccountHint'), danger: true }, () =>
          deleteAccount(ui),
        ),
    ],
  },
  {
    title: 'settings.group.status',
    rows: [
      ({ app }) => row({ icon: 'chat', label: 'settings.relay', value: app.status }),
      ui => row({ icon: 'contacts', label: 'settings.p2p', value: String(directLinks(ui)) }),
      ({ app }) => row({ icon: 'refresh', label: 'settings.mailbox', value: String(app.outboxCount) }),
      publicAddress,
    ],
  },
  {
    title: 'settings.account',
    rows: [
      ui => row({ icon: 'contacts', label: 'settings.myId', hint: ui.app.me!.id.toUpperCase() }, () => copyMyId(ui)),
      ui => row({ icon: 'logout', label: 'settings.logout', danger: true }, () => logout(ui)),
      ui => row({ icon: 'trash', label: 'settings.wipe', danger: true }, () => wipeAll(ui)),
    ],
  },
  { title: 'settings.group.app', rows: [androidApp] },
];

/** Only where the browser and the server can both do it. */
function push(ui: Ui): HTMLElement | null {
  // The server's configuration may not be there yet; the row is then left out and can appear at a
  // later drawing.
  if (!pushSupported() || !ui.app.serverConfig?.push) return null;
  // The new state goes to `ui.setPush`, given as the handler of this switch.
  return toggle(ui, 'push', { icon: 'bell', label: 'settings.push', hint: t('settings.pushHint') }, next => ui.setPush(next));
}

/** A browser has neither a call notification of its own nor a locked screen. */
function incomingCallScreen(ui: Ui): HTMLElement | null {
  // Null drops this row alone. The group keeps its title, since its other rows are drawn
  // everywhere.
  if (!nativeDisponible()) return null;
  return choiceRow(
    { icon: 'phone', label: 'settings.incomingCallScreen', hint: t('settings.incomingCallScreenHint') },
    segmentedControl(ui, 'incomingCallScreen', [
      { value: 'banniere', label: t('settings.incomingCallScreen.banner') },
      { value: 'plein-ecran', label: t('settings.incomingCallScreen.full') },
    ]),
  );
}

/** The switch alone would stay on while the platform refuses every notification. */
function permission(): HTMLElement | null {
  // Must come before `Notification` is read, since naming a global that does not exist throws.
  if (!('Notification' in window)) return null;
  const { permission } = Notification;
  // Once the user has refused, a browser no longer shows its question when a page asks, so the
  // hint has to explain the state instead.
  const hint = permission === 'denied' ? t('settings.notifDeniedHint') : undefined;
  const content = { icon: 'bell', label: 'settings.notifPermission', value: permissionLabel(permission), hint };
  // With the permission granted there is nothing left to ask, and the row gets no action. Both
  // `default` and `denied` keep it.
  return row(content, permission === 'granted' ? undefined : askPermission);
}

/**
 * Tells whether saving is in force at this moment, which the choice `auto` above does not say by
 * itself. It has no action of its own.
 */
function dataSaverState({ app }: Ui): HTMLElement {
  const { actif, raisons } = app.etatEconomie();
  return row({
    icon: 'info',
    label: 'settings.dataSaverState',
    value: t(actif ? 'settings.dataSaverActive' : 'settings.dataSaverInactive'),
    hint: raisons.map(reason => t(`settings.dataSaver.reason.${reason}`)).join(' · '),
  });
}

/**
 * The total is read from `app.net` at each drawing. While there is no `net`, the row shows the
 * size of 0 bytes.
 */
function dataUsage({ app }: Ui): HTMLElement {
  const content = {
    icon: 'download',
    label: 'settings.dataUsage',
    hint: t('settings.dataUsageHint'),
    value: fmtBytes(app.net?.dataUsage().total ?? 0),
  };
  // A press sets the counter back at once, without a question first; the toast is the
  // confirmation.
  return row(content, () => {
    app.net?.resetUsage();
    toast(t('settings.dataUsageReset'));
  });
}

/** What the device keeps, as last read: a redraw does not wait for it. */
let kept = '…';

/**
 * A row function has to return its element at once, so this one draws the text already in `kept`
 * and lets the new reading run on beside it. Until a first reading succeeds, that text is "…".
 */
function storage(ui: Ui): HTMLElement {
  // Not awaited on purpose. `readKept` turns a rejected reading into null, so it does not surface
  // as an unhandled rejection.
  void readKept(ui);
  return row({ icon: 'file', label: 'settings.storage', hint: t('settings.storageHint'), value: kept }, () =>
    openLoaded(import('./storage.ts'), ({ openStorageModal }) => openStorageModal(ui)),
  );
}

/**
 * Takes part in a loop: a drawing calls `storage`, which calls this, which may ask for a drawing.
 * The loop ends because the next reading normally yields the text already kept, and then nothing
 * more is drawn.
 */
async function readKept(ui: Ui): Promise<void> {
  const info = await ui.app.storageInfo().catch(() => null); // the row goes on showing what it shows
  // 3 files give the formatted size, a dot and "3 fichier(s)", with a no-break space that holds
  // the number and its word on one line. Without `info` the result is null.
  const read = info && `${fmtBytes(info.fileBytes)} · ${info.files}\u00a0fichier(s)`;
  // The comparison is what ends the loop. Without it each reading would cause a drawing, and each
  // drawing a reading.
  if (!read || read === kept) return;
  // Set before the redraw, which has to find the new text here.
  kept = read;
  ui.renderList();
}

/**
 * Shows which version of the terms was accepted and when. It has no action; the rows below it open
 * the texts themselves.
 */
function acceptedTerms({ app }: Ui): HTMLElement {
  // The empty object lets both names be read as undefined while no acceptance is stored.
  const { version, acceptedAt } = app.terms ?? {};
  return row({
    icon: 'checks',
    label: 'legal.acceptedVersion',
    value: version || '—',
    hint: acceptedAt ? new Date(acceptedAt).toLocaleDateString('fr-FR') : ligneVersionLegale(),
  });
}

/**
 * The public configuration goes before the server's. `||` also passes over an empty string, so the
 * result is either a filled-in address or an empty string, which `publicAddress` takes as none.
 */
const publicUrl = ({ app }: Ui) => String(app.publicConfig?.publicUrl || app.serverConfig?.publicUrl || '');

/** The address to give to a friend, never a local one. */
function publicAddress(ui: Ui): HTMLElement {
  const url = publicUrl(ui);
  const content = { icon: 'globe', label: 'settings.publicUrl' };
  // With nothing to copy, the row gets no action, and the hint explains the state.
  if (!url) return row({ ...content, value: t('settings.publicUrlNone'), hint: t('settings.publicUrlHint') });
  // The scheme is cut only from what is shown, in upper or lower case. What is copied keeps it,
  // and is read again at the press, so that a configuration that has changed since the drawing
  // counts.
  return row({ ...content, value: url.replace(/^https?:\/\//i, '') }, () => copyAndTell(publicUrl(ui)));
}

/** Only a package that the server really has is offered. */
function androidApp({ app }: Ui): HTMLElement | null {
  const android = app.serverConfig?.android;
  // Compared with `true` itself: no configuration, no entry for the platform, or another value in
  // its place all leave the row out. As it is the only row of its group, the group's title then
  // goes too.
  if (android?.disponible !== true) return null;
  const { taille, version } = android;
  // The size comes in bytes: 15728640 / 1024² is 15, shown as "15.0 Mo", and with version 1.2 the
  // row reads "15.0 Mo · v1.2". A size of 0 or an empty version drops out together with its
  // separator.
  const value = [taille && `${(taille / 1024 ** 2).toFixed(1)} Mo`, version && `v${version}`].filter(Boolean).join(' · ');
  return row({ icon: 'download', label: 'settings.androidApp', hint: t('settings.androidAppHint'), value }, downloadAndroidApp);
}
