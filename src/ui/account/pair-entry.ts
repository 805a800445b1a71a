// Taking an account over from another device, on the entry screen: by scanning its code, or by showing one to it.
import { secretAffiche } from '../../core/store/people/appairage.ts';
import type { PairingStep } from '../../core/store/types.ts';
import type { PairingKeys } from '../../core/transport/pairing-keys.ts';
import { t } from '../../i18n/index.ts';
import { $, el, openModal, toast } from '../kit/dom.ts';
import { context } from './context.ts';
import { apresRestauration, pairingFailure, restoreHere, whileBusy } from './operation.ts';
import { digitsField, shownDigits } from './pair-digits.ts';
import { pairLink } from './pair-link.ts';
import { creerSuivi, openSuivi } from './pair-progress.ts';
import { openScanModal } from './scan.ts';

const PLACES: Partial<Record<PairingStep, number>> = { join: 0, attente: 1, confirme: 2, ouverture: 3, restauration: 4 };
/** The last step is seen before the dialog goes. */
const JOINED_SHOWN = 700;
const RECEIVED_SHOWN = 600;

const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time));

const labels = (first: string, second: string) =>
  [first, second, 'etapeConfirmation', 'etapeReception', 'etapeRestauration', 'etapeTermine'].map(step =>
    t(`pairProgress.${step}`),
  );

/** Runs a pairing as the one operation of the screen; its button keeps its label, the dialog tells the rest. */
const pairing = (id: string, operation: () => Promise<unknown>) => {
  const button = $<HTMLButtonElement>(id)!;
  return whileBusy(button, button.dataset.i18n!, operation);
};

export function scanPairing(): void {
  openScanModal(null, { onPair: secret => void appairerDepuisSecret(secret) });
}

/** Takes over the account of the device that shows this secret. Closing the dialog leaves it going on. */
export async function appairerDepuisSecret(secret: string): Promise<void> {
  if (!secret) return;
  $('#onboarding-tabs [data-tab=restore]')!.click();
  const status = $('#pair-status')!;
  const say = (text: string) => {
    status.textContent = text;
    status.classList.toggle('hidden', !text);
  };
  await pairing('#btn-pair-scan', async () => {
    const tracker = openSuivi({ title: t('pairProgress.title'), etapes: labels('etapeConnexion', 'etapeAttente') });
    const withdraw = () => $('.pair-digits', tracker.racine)?.remove();
    const onChiffres = (chiffres: string) => {
      const digits = shownDigits(chiffres);
      tracker.racine.prepend(digits);
      say(digits.textContent);
    };
    const onEtape = (step: PairingStep) => {
      const place = PLACES[step];
      if (place === undefined) return;
      if (step === 'confirme') withdraw();
      const text = t(`onboarding.pairEtape.${step}`);
      tracker.maj(place, text);
      say(text); // for whoever has closed the dialog
    };
    try {
      const { messages } = await context.app.joinPairing(secret, { onEtape, onChiffres, installer: restoreHere });
      tracker.terminer(t('pairProgress.done', { n: messages }));
      await pause(JOINED_SHOWN);
      tracker.fermer();
      await apresRestauration();
    } catch (error) {
      console.warn('[kelvo] appairage impossible', error);
      const text = pairingFailure(error, 'onboarding.pairFailed');
      withdraw();
      tracker.echec(text);
      toast(text, 'error', 12_000);
      say(text);
    }
  });
}

/** Shows a code for the signed-in device to scan. Whoever closes it has given up, unless the account is being installed already. */
export function openShowPairingModal(): Promise<void> {
  return pairing('#btn-pair-show', async () => {
    const shown = await secretAffiche();
    return new Promise<void>(done => showCode(shown, done));
  });
}

function showCode({ secret, keys }: { secret: string; keys: PairingKeys }, done: () => void): void {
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
      const { racine, input } = digitsField(chiffres, () => {
        removeDigits();
        confirm();
      });
      digits = racine;
      withdraw();
      code.after(racine);
      tracker.maj(PLACES.confirme!, t('onboarding.pairWaiting'));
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
        installer: restoreHere,
      });
      tracker.terminer(t('pairProgress.done', { n: messages }));
      toast(t('toast.accountRestored'), 'success');
      await pause(RECEIVED_SHOWN);
      dialog.close();
      await apresRestauration();
    } catch (error) {
      if (hasGivenUp) return;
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
