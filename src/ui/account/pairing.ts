// Linking another device to the account of this one. Nothing is prepared or sent before the person has agreed here.
import { annulerAppairage } from '../../core/store/people/appairage.ts';
import type { App } from '../../core/store/store.ts';
import type { PairingSession, PairingState } from '../../core/store/types.ts';
import type { ApiError } from '../../core/transport/net.ts';
import { t } from '../../i18n/index.ts';
import { $, el, type ModalHandle, openModal } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { pairingFailure } from './operation.ts';
import { type DigitsField, digitsField, shownDigits } from './pair-digits.ts';
import { pairLink } from './pair-link.ts';
import { creerSuivi } from './pair-progress.ts';
import { openScanModal } from './scan.ts';

const POLL = 2000;
/** How often one consent sends the archive again by itself: where a line never carries it, the person has to know. */
const RESUMED_MAX = 3;
const DONE_SHOWN = 900;

const steps = (first: 'scanRecu' | 'qrLu') =>
  [first, 'autorisation', 'preparation', 'envoi', 'etapeTermine'].map(step => t(`pairProgress.${step}`));

const failed = (error: unknown) => pairingFailure(error, 'settings.pairFailed');

/** By the function itself, since a page that is being closed loads nothing any more. */
const cancel = (app: App, { code }: PairingSession) => annulerAppairage(app, code).catch(() => {}); // else it expires by itself

/**
 * Asks where a pairing stands, and at once when the server says that it has moved; until the returned function is called. A page that is
 * closed or loaded anew leaves it as a closed dialog does, or the other device would wait for minutes.
 */
function watch(app: App, { code }: PairingSession, onState: (state: PairingState) => void, leave: () => unknown): () => void {
  let isOver = false;
  const look = async () => {
    const answer = await app.pairState(code).catch(() => null); // the next look tells
    if (answer && !isOver) onState(answer);
  };
  app.addEventListener('pair-join', look);
  addEventListener('pagehide', leave);
  const timer = setInterval(look, POLL);
  return () => {
    isOver = true;
    clearInterval(timer);
    removeEventListener('pagehide', leave);
    app.removeEventListener('pair-join', look);
  };
}

const isShared = (error: unknown) => (error as { code?: string }).code === 'code_partage';

/** Why a pairing is over that nobody here has ended; empty while it goes on. */
function whyOver({ etat, partage, ancienne, abandon }: PairingState, hasArrived: boolean): string {
  if (partage) return t('pairProgress.codePartage');
  if (ancienne) return t('pairProgress.versionAncienne');
  if (abandon) return t('settings.pairAbandoned');
  if (hasArrived) return etat === 'inconnu' ? t('settings.pairUnconfirmed') : '';
  return ['refuse', 'inconnu'].includes(etat) ? t('settings.pairExpired') : '';
}

/** Tells the server of the consent, then seals the account for the new device and hands it over. Ends early once `isOver`. */
async function send(
  app: App,
  { code, secret }: PairingSession,
  { authorizing, preparing }: { authorizing: string; preparing: string },
  say: (step: number, key: string) => void,
  isOver: () => boolean,
): Promise<void> {
  say(1, authorizing);
  await app.authorizePairing(code);
  if (isOver()) return;
  say(2, preparing);
  const blob = await app.sealPairingArchive(secret, {
    onEtape: step => {
      if (!isOver()) say(2, `settings.pairEtape.${step}`);
    },
  });
  if (isOver()) return;
  say(3, 'settings.pairSending');
  try {
    await app.depositPairing(code, blob);
  } catch (error) {
    // Only the answer may have got lost
    const answer = await app.pairState(code).catch(() => null);
    if (answer?.etat !== 'depose') throw error;
  }
}

/** Shows a code for the new device to scan, and asks before it gets anything. */
export function openPairDeviceModal(ui: Ui): ModalHandle {
  const { app } = ui;
  let session: PairingSession | null = null;
  let state: 'open' | 'asked' | 'sending' | 'sent' | 'refused' | 'over' = 'open';
  let isClosed = false;
  let hasAgreed = false;
  let hasArrived = false;
  let resumes = 0;
  let unwatch = () => {};
  let digits: DigitsField;

  const line = el('p', { className: 'pairing__line', role: 'status', text: t('settings.pairStarting') });
  const tracker = creerSuivi({ etapes: steps('scanRecu'), depart: 1 });
  const lead = el('p', { text: t('settings.pairLead') });
  const offer = el('div', { className: 'pairing__offer hidden' });
  const reverse = el('button', {
    type: 'button',
    className: 'btn btn--block',
    text: t('settings.pairReverseScan'),
    on: {
      click: () => {
        dialog.close();
        openScanModal(ui, { onPair: secret => openPairInverseModal(ui, secret) });
      },
    },
  });
  const answer = (key: string, className: string, click: () => unknown) =>
    el('button', { type: 'button', className: `btn ${className}`, text: t(key), on: { click } });
  const consent = el(
    'div',
    { className: 'pairing__consent', role: 'group', tabIndex: -1, 'aria-label': t('settings.pairJoined') },
    el('p', { text: t('settings.pairAsk') }),
    el(
      'div',
      { className: 'pairing__answers' },
      answer('settings.pairRefuse', '', () => refuse()),
      answer('settings.pairAuthorize', 'btn--primary', () => {
        if (!digits.check()) return;
        resumes = RESUMED_MAX;
        hasAgreed = true;
        void transfer();
      }),
    ),
  );

  const show = (element: HTMLElement, isShown: boolean) => {
    // With the focus gone from the dialog no key would reach it any more
    if (!isShown && element.contains(document.activeElement)) dialog.modal.focus({ preventScroll: true });
    element.classList.toggle('hidden', !isShown);
  };
  /** The tracker has a line of its own. */
  const say = (text: string, look = '') => {
    show(tracker.racine, false);
    show(line, true);
    line.dataset.look = look;
    if (line.textContent !== text) line.textContent = text;
  };
  const follow = (update: () => void) => {
    show(line, false);
    show(tracker.racine, true);
    update();
  };

  const end = () => {
    state = 'over';
    unwatch();
    show(consent, false);
  };
  /** Handed over: from now on the other device gets it, even if nobody watches here. */
  const sent = (text = 'settings.pairSending') => {
    state = 'sent';
    show(consent, false);
    follow(() => tracker.maj(3, t(text)));
  };
  const finish = () => {
    end();
    follow(() => tracker.terminer(t('settings.pairDone')));
  };
  const refuse = () => {
    void cancel(app, session!);
    // After a consent that seemed to fail the archive may have arrived: the server has to say that it has not
    if (hasAgreed) {
      state = 'refused';
      show(consent, false);
    } else refused();
  };
  const refused = () => {
    end();
    say(t('settings.pairRefused'), 'danger');
  };
  const withdraw = () => {
    for (const done of [lead, offer, reverse]) show(done, false);
  };
  const ask = (chiffres: string) => {
    if (state !== 'open') return;
    state = 'asked';
    withdraw();
    say(t('settings.pairJoined'));
    digits = digitsField(chiffres);
    consent.lastChild!.before(digits.racine);
    show(consent, true);
    digits.input.focus();
  };

  const transfer = async () => {
    if (state !== 'asked') return;
    state = 'sending';
    show(consent, false);
    const isOver = () => state !== 'sending';
    const texts = { authorizing: 'settings.pairAuthorizing', preparing: 'settings.pairPreparing' };
    try {
      await send(app, session!, texts, (step, key) => follow(() => tracker.maj(step, t(key))), isOver);
      if (!isOver()) sent();
    } catch (error) {
      if (isOver()) return;
      if (isShared(error)) return onState({ etat: 'refuse', partage: true });
      state = 'asked';
      // Without an answer nobody knows whether it arrived; any other refusal would come again
      if (!(error as ApiError).offline) resumes = 0;
      follow(() => tracker.echec(failed(error)));
      show(consent, true);
    }
  };

  const onState = (answer: PairingState) => {
    const { etat, recu, partage, ancienne, abandon, arrive, chiffres } = answer;
    hasArrived ||= !!arrive;
    const why = whyOver(answer, hasArrived);
    if (recu) finish();
    else if (arrive) sent('settings.pairArrived');
    else if (state === 'refused' && !partage && !abandon && etat !== 'inconnu') {
      if (etat === 'refuse') refused();
      else void cancel(app, session!); // which it has not heard
    }
    // A transfer says itself why it fails
    else if (why && (partage || abandon || state !== 'sending')) {
      end();
      say(why, partage || ancienne || abandon ? 'danger' : '');
      if (ancienne) void cancel(app, session!);
      if (partage || ancienne) return withdraw();
      offer.classList.add('is-expired');
      line.scrollIntoView({ block: 'center' }); // on a low screen the code hides it
    } else if (etat === 'rejoint' && chiffres) ask(chiffres);
    // Only the answer got lost
    else if (etat === 'depose' && state === 'asked') sent();
    else if (etat === 'autorise' && state === 'asked' && resumes-- > 0) void transfer();
  };

  const leave = () => {
    if (isClosed) return;
    isClosed = true;
    const abandoned = state !== 'over' && state !== 'sent';
    end();
    if (session && abandoned) void cancel(app, session);
  };
  const dialog = openModal({
    title: t('settings.pairDevice'),
    body: el('div', { className: 'pairing' }, lead, offer, reverse, line, consent, tracker.racine),
    actions: [{ label: t('modal.close'), className: 'btn--ghost' }],
    onClose: leave,
  });
  show(consent, false);
  show(tracker.racine, false);

  const open = async () => {
    try {
      session = await app.startPairing();
    } catch (error) {
      say(failed(error), 'danger');
      return;
    }
    if (isClosed) return cancel(app, session);
    const note = el('p', { className: 'pairing__note', text: t('settings.pairNoCamera') });
    offer.append(pairLink(session.secret, t('settings.pairQrLabel'), true), note);
    show(offer, true);
    say(t('settings.pairWaiting'));
    unwatch = watch(app, session, onState, leave);
  };
  void open();
  return dialog;
}

/**
 * Sends the account to a new device whose code this one has scanned, once the person agrees and has typed there the digits that are shown
 * here: others may have scanned that code too, and handed it an account of their own.
 */
export function openPairInverseModal(ui: Ui, secret: string): ModalHandle {
  const { app } = ui;
  const tracker = creerSuivi({ etapes: steps('qrLu'), depart: 1 });
  const question = el('p', { text: t('settings.pairReverseAsk') });
  let session: PairingSession | null = null;
  let state: 'open' | 'agreed' | 'sending' | 'sent' | 'over' = 'open';
  let digits: HTMLElement | null = null;
  let isTyped = false;
  let hasArrived = false;
  let unwatch = () => {};

  const end = () => {
    state = 'over';
    digits?.remove();
    unwatch();
  };
  const allow = (isAllowed: boolean) => {
    if (authorize.disabled !== isAllowed) return;
    if (!isAllowed) dialog.modal.focus({ preventScroll: true }); // a disabled button loses it, and the dialog its keys
    authorize.disabled = !isAllowed;
  };
  const onState = (answer: PairingState) => {
    const { etat, chiffres, recu, partage, abandon, arrive } = answer;
    hasArrived ||= !!arrive;
    const why = whyOver(answer, hasArrived);
    if (recu) {
      end();
      tracker.terminer(t('settings.pairReverseDone'));
      setTimeout(dialog.close, DONE_SHOWN);
    } else if (arrive) {
      state = 'sent';
      tracker.maj(3, t('settings.pairArrived'));
      close.textContent = t('modal.close'); // there is nothing left to cancel here
    } else if (why && (partage || abandon || state !== 'sending')) {
      end();
      allow(false);
      tracker.echec(why);
    } else if (chiffres) {
      isTyped = etat !== 'attente';
      if (!digits) {
        digits = shownDigits(chiffres);
        tracker.maj(1, t('settings.pairReverseReady'));
        allow(true);
      }
      if (state === 'agreed' && isTyped) void transfer();
    }
  };
  const agree = () => {
    if (state !== 'open') return;
    state = 'agreed';
    allow(false);
    if (isTyped) return void transfer();
    question.replaceWith(digits!);
    tracker.maj(1, t('pairProgress.waiting'));
  };
  const transfer = async () => {
    state = 'sending';
    digits!.remove();
    const key = 'settings.pairReverseAuthorizing';
    const say = (step: number, text: string) => tracker.maj(step, t(text));
    const isOver = () => state !== 'sending';
    try {
      await send(app, session!, { authorizing: key, preparing: key }, say, isOver);
      if (!isOver()) state = 'sent';
    } catch (error) {
      if (isOver()) return;
      state = 'open';
      tracker.echec(failed(error));
      allow(true);
    }
  };
  const leave = () => {
    const abandoned = state !== 'over' && !hasArrived;
    end();
    if (session && abandoned) void cancel(app, session);
  };
  const dialog = openModal({
    title: t('settings.pairReverseTitle'),
    body: el('div', { className: 'pairing' }, question, tracker.racine),
    actions: [
      { label: t('modal.cancel'), className: 'btn--ghost' },
      { label: t('settings.pairAuthorize'), className: 'btn--primary', keepOpen: true, onClick: agree },
    ],
    onClose: leave,
  });
  const authorize = $<HTMLButtonElement>('.btn--primary', dialog.modal)!;
  const close = $('.btn--ghost', dialog.modal)!;
  authorize.disabled = true;

  const open = async () => {
    tracker.maj(1, t('settings.pairReverseStarting'));
    try {
      session = await app.startPairingWithSecret(secret);
    } catch (error) {
      tracker.echec(failed(error));
      return;
    }
    if (state === 'over') return cancel(app, session);
    // What was handed over arrives without this page
    unwatch = watch(app, session, onState, () => state !== 'sent' && leave());
  };
  void open();
  return dialog;
}
