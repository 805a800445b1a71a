// Taking an account over from another device, on the entry screen: by scanning its code, or by showing one to it.
import { secretAffiche } from '../../core/store/people/appairage.ts';
import type { AccountFace, PairingStep } from '../../core/store/types.ts';
import { newPairingKeys, type PairingKeys } from '../../core/transport/pairing-keys.ts';
import { t } from '../../i18n/index.ts';
import { $, avatar, confirmDialog, el, openModal, toast } from '../kit/dom.ts';
import { context } from './context.ts';
import { apresRestauration, LINKING, pairingFailure, pause, restoreHere, whileBusy } from './operation.ts';
import { digitsField, shownDigits } from './pair-digits.ts';
import { pairLink } from './pair-link.ts';
import { creerSuivi, openSuivi } from './pair-progress.ts';
import { openScanModal } from './scan.ts';

const PLACES: Partial<Record<PairingStep, number>> = { join: 0, attente: 1, confirme: 2, ouverture: 3, restauration: 4 };
/** The last step is seen before the dialog goes. */
const JOINED_SHOWN = 700;
const RECEIVED_SHOWN = 600;
/** The page that a reload has ended lets go of its lock within it. */
const RELEASED_WITHIN = 1000;
/** No pairing that nobody looks after lasts longer. */
const RESUMED_WITHIN = 10 * 60_000;

/**
 * By what this tab is being linked. A page that is loaded anew goes on with it as the same device: with new keys it would pass for a
 * second one that has read the code.
 */
interface Linking {
  secret: string;
  keys: PairingKeys;
  isShownHere: boolean;
  /** The digits that the person has typed here. */
  chiffres?: string;
  /** Until then it goes on by itself. */
  until: number;
}

const noted = (): Linking | null => JSON.parse(sessionStorage.getItem(LINKING) ?? 'null');
const note = (linking: Linking) => sessionStorage.setItem(LINKING, JSON.stringify(linking));
const forget = () => sessionStorage.removeItem(LINKING);

const labels = (first: string, second: string) =>
  [first, second, 'etapeConfirmation', 'etapeReception', 'etapeRestauration', 'etapeTermine'].map(step =>
    t(`pairProgress.${step}`),
  );

const showRestoreTab = () => $('#onboarding-tabs [data-tab=restore]')!.click();

/** Any link can have been sent by a stranger, and the digits say only that the two devices have met: the person says whose account it is. */
const reconnaitre = (account: AccountFace): Promise<boolean> =>
  confirmDialog({
    title: t('onboarding.ownAccountTitle'),
    message: el(
      'div',
      {},
      el(
        'div',
        { className: 'pair-account' },
        avatar(account, 'avatar--lg'),
        el(
          'span',
          {},
          el('strong', { dir: 'auto', text: account.name }),
          el('small', { className: 'soft', text: account.id.toUpperCase() }),
        ),
      ),
      el('p', { text: t('onboarding.ownAccountText') }),
    ),
    confirmLabel: t('onboarding.ownAccountConfirm'),
  });

/** Runs a pairing as the one operation of the screen; its button keeps its label, the dialog tells the rest. */
const pairing = (id: string, operation: () => Promise<unknown>) => {
  const button = $<HTMLButtonElement>(id)!;
  return whileBusy(button, button.dataset.i18n!, operation);
};

/** Takes the account over by the link with which the page was opened, or goes on with what a reload has cut off. */
export async function continuerAppairage(secret: string): Promise<void> {
  if (secret) return appairerDepuisSecret(secret);
  const linking = noted();
  if (!linking || linking.until < Date.now()) return;
  if (!linking.isShownHere) return appairerDepuisSecret(linking.secret);
  showRestoreTab();
  await openShowPairingModal(linking);
}

export function scanPairing(): void {
  openScanModal(null, { onPair: secret => void appairerDepuisSecret(secret) });
}

/** Takes over the account of the device that shows this secret. Closing the dialog leaves it going on. */
export async function appairerDepuisSecret(secret: string): Promise<void> {
  if (!secret) return;
  showRestoreTab();
  const status = $('#pair-status')!;
  const say = (text: string) => {
    status.textContent = text;
    status.classList.toggle('hidden', !text);
  };
  const takeOver = async () => {
    const before = noted();
    const keys = before?.secret === secret ? before.keys : await newPairingKeys();
    const linking = { secret, keys, isShownHere: false, until: Date.now() + RESUMED_WITHIN };
    note(linking);
    const tracker = openSuivi({
      title: t('pairProgress.title'),
      etapes: labels('etapeConnexion', 'etapeAttente'),
      onClose: () => {
        if (!noted()) return;
        note({ ...linking, until: 0 }); // whoever then loads the page anew wants the screen back
        status.scrollIntoView({ block: 'center' }); // where it goes on telling
      },
    });
    const withdraw = () => $('.pair-digits', tracker.racine)?.remove();
    const onChiffres = (chiffres: string) => {
      const digits = shownDigits(chiffres);
      tracker.racine.prepend(digits);
      say(digits.textContent);
    };
    const onEtape = (step: PairingStep) => {
      const place = PLACES[step];
      if (place === undefined) return;
      if (place >= PLACES.confirme!) withdraw(); // a page that was loaded anew may begin later
      const text = t(`onboarding.pairEtape.${step}`);
      tracker.maj(place, text);
      say(text); // for whoever has closed the dialog
    };
    try {
      const { messages } = await context.app.joinPairing(secret, {
        keys,
        onEtape,
        onChiffres,
        reconnaitre,
        installer: restoreHere,
      });
      forget();
      tracker.terminer(t('pairProgress.done', { n: messages }));
      await pause(JOINED_SHOWN);
      tracker.fermer();
      await apresRestauration();
    } catch (error) {
      note({ ...linking, until: 0 }); // whoever tries the same code again is still the same device
      console.warn('[kelvo] appairage impossible', error);
      const text = pairingFailure(error, 'onboarding.pairFailed');
      withdraw();
      tracker.echec(text);
      toast(text, 'error', 12_000);
      say(text);
    }
  };
  // The server would take another tab for a second device that has read the code
  const signal = AbortSignal.timeout(RELEASED_WITHIN);
  await navigator.locks
    .request(LINKING, { signal }, () => pairing('#btn-pair-scan', takeOver))
    .catch(() => {
      say(t('onboarding.pairElsewhere'));
      status.scrollIntoView({ block: 'center' });
    });
}

/** Shows a code for the signed-in device to scan. Whoever closes it has given up, unless the account is being installed already. */
export function openShowPairingModal(before?: Linking): Promise<void> {
  return pairing('#btn-pair-show', async () => {
    const shown: Linking = before ?? { ...(await secretAffiche()), isShownHere: true, until: Date.now() + RESUMED_WITHIN };
    note(shown);
    return new Promise<void>(done => showCode(shown, done));
  });
}

function showCode(linking: Linking, done: () => void): void {
  const { secret, keys } = linking;
  const code = el(
    'div',
    { className: 'pairing__offer' },
    el('p', { text: t('onboarding.pairShowLead') }),
    pairLink(secret, t('onboarding.pairShowLabel')),
  );
  const tracker = creerSuivi({ etapes: labels('showQr', 'showScan') });
  let isOpen = true;
  let hasGivenUp = false;
  let isInstalling = false;

  const dialog = openModal({
    title: t('onboarding.pairShowTitle'),
    body: el('div', { className: 'pairing' }, code, tracker.racine),
    actions: [{ label: t('modal.close'), className: 'btn--ghost' }],
    onClose: () => {
      isOpen = false;
      if (isInstalling) return;
      forget();
      hasGivenUp = true;
      done();
    },
  });

  /** The code has served, and hides where the pairing stands. */
  const withdraw = () => {
    if (code.classList.contains('hidden')) return;
    dialog.modal.focus({ preventScroll: true }); // what is hidden loses it, and the dialog its keys
    code.classList.add('hidden');
  };
  let digits: HTMLElement | null = null;
  const removeDigits = () => {
    if (digits?.contains(document.activeElement)) dialog.modal.focus({ preventScroll: true });
    digits?.remove();
  };
  /** Another device has scanned the code: the person says whether it is the right one. */
  const onChiffres = (chiffres: string) =>
    new Promise<void>(confirm => {
      withdraw();
      if (chiffres === linking.chiffres) return confirm(); // the other device may show them no more
      const { racine, input } = digitsField(chiffres, () => {
        note({ ...linking, chiffres });
        removeDigits();
        confirm();
      });
      digits = racine;
      code.after(racine);
      tracker.maj(PLACES.confirme!, t('pairProgress.codeApresAccord'));
      input.focus();
    });
  const onEtape = (step: PairingStep) => {
    if (hasGivenUp) return;
    isInstalling = step === 'restauration';
    if (step === 'attente') tracker.maj(1, t('onboarding.pairShowWaiting'));
    else tracker.maj(PLACES[step]!, t(`onboarding.pairEtape.${step}`));
  };
  const receive = async () => {
    try {
      const { messages } = await context.app.receivePairing(secret, {
        keys,
        doitArreter: () => hasGivenUp,
        onEtape,
        onChiffres,
        reconnaitre,
        installer: restoreHere,
      });
      forget();
      tracker.terminer(t('pairProgress.done', { n: messages }));
      toast(t('toast.accountRestored'), 'success');
      await pause(RECEIVED_SHOWN);
      dialog.close();
      await apresRestauration();
    } catch (error) {
      if (hasGivenUp) return;
      forget();
      console.warn('[kelvo] appairage impossible', error);
      isInstalling = false;
      withdraw();
      removeDigits();
      const text = pairingFailure(error, 'onboarding.pairFailed');
      tracker.echec(text);
      if (!isOpen) toast(text, 'error', 12_000);
    }
    done();
  };
  void receive();
}
