// Taking an account over from another device, on the entry screen: by scanning its code, or by showing one to it.
import { newShownSecret } from '../../core/store/people/appairage.ts';
import type { PairingStep } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { $, el, openModal, toast } from '../kit/dom.ts';
import { context } from './context.ts';
import { apresRestauration, pairingFailure, restoreHere, whileBusy } from './operation.ts';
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
    const onEtape = (step: PairingStep) => {
      const place = PLACES[step];
      if (place === undefined) return;
      const text = t(`onboarding.pairEtape.${step}`);
      tracker.maj(place, text);
      say(text); // for whoever has closed the dialog
    };
    try {
      const { messages } = await context.app.joinPairing(secret, { onEtape, installer: restoreHere });
      tracker.terminer(t('pairProgress.done', { n: messages }));
      await pause(JOINED_SHOWN);
      tracker.fermer();
      await apresRestauration();
    } catch (error) {
      console.warn('[kelvo] appairage impossible', error);
      const text = pairingFailure(error, 'onboarding.pairFailed');
      tracker.echec(text);
      toast(text, 'error', 12_000);
      say(text);
    }
  });
}

/** Shows a code for the signed-in device to scan. Whoever closes it has given up, unless the account is being installed already. */
export function openShowPairingModal(): Promise<void> {
  return pairing('#btn-pair-show', async () => {
    const shown = await newShownSecret();
    return new Promise<void>(done => showCode(shown, done));
  });
}

function showCode({ secret, ticket }: { secret: string; ticket: string }, done: () => void): void {
  const code = pairLink(secret, t('onboarding.pairShowLabel'));
  const tracker = creerSuivi({ etapes: labels('showQr', 'showScan') });
  let isOpen = true;
  let hasGivenUp = false;
  let isInstalling = false;

  const dialog = openModal({
    title: t('onboarding.pairShowTitle'),
    body: el('div', { className: 'pairing' }, el('p', { text: t('onboarding.pairShowLead') }), code, tracker.racine),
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
  const onEtape = (step: PairingStep) => {
    if (hasGivenUp) return;
    if (step === 'confirme') withdraw();
    isInstalling = step === 'restauration';
    if (step === 'attente') tracker.maj(1, t('onboarding.pairShowWaiting'));
    else tracker.maj(PLACES[step]!, t(`onboarding.pairEtape.${step}`));
  };
  const receive = async () => {
    try {
      const { messages } = await context.app.receivePairing(secret, {
        ticket,
        doitArreter: () => hasGivenUp,
        onEtape,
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
      const text = pairingFailure(error, 'onboarding.pairFailed');
      tracker.echec(text);
      if (!isOpen) toast(text, 'error', 12_000);
    }
    done();
  };
  void receive();
}
