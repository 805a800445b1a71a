import type { AccessEnd } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import { $, type Child, el, openModal } from '../kit/dom.ts';

/** What the server says of a measure against the account; not checked before it comes here. */
interface Sanction {
  reason?: unknown;
  since?: unknown;
  until?: unknown;
}

type Notice = 'suspension' | 'limitation' | AccessEnd;

/** The server repeats a refusal at every attempt. */
const shown = new Set<Notice>();

function show(notice: Notice, lines: Child[][]): void {
  if (shown.has(notice)) return;
  shown.add(notice);
  openModal({
    title: t(`${notice}.title`),
    body: el(
      'div',
      { className: 'sanction' },
      el('p', { text: t(`${notice}.body`) }),
      lines.filter(line => line.length).map(line => el('p', {}, line)),
      el('p', { className: 'soft', text: t(`${notice}.contact`) }),
    ),
    actions: [{ label: t('modal.close') }],
  });
}

function reasonLine(notice: Notice, { reason }: Sanction): Child[] {
  const text = typeof reason === 'string' && reason.trim() ? reason : t(`${notice}.noReason`);
  return [el('strong', { text: `${t(`${notice}.reason`)} : ` }), text];
}

function dateLine(label: string, time: unknown, write: (date: Date) => string): Child[] {
  const ms = Number(time);
  return Number.isFinite(ms) && ms > 0 ? [`${t(label)} ${write(new Date(ms))}`] : [];
}

/** Tells once a page that the account is suspended, why, and since when. */
export function showSuspension(data: Sanction = {}): void {
  show('suspension', [
    reasonLine('suspension', data),
    dateLine('suspension.since', data.since, date => date.toLocaleDateString()),
  ]);
}

/** Tells once a page that the account is limited, until when, and why. */
export function showLimitation(data: Sanction = {}): void {
  show('limitation', [dateLine('limitation.until', data.until, date => date.toLocaleString()), reasonLine('limitation', data)]);
}

/** Tells once a page why this device no longer belongs to the account, and what can be done. */
export function showAccessEnd(reason: AccessEnd): void {
  show(reason, []);
}

/** Takes the place of the entry screen where the browser allows neither encryption nor direct links. */
export function showInsecureContext(): void {
  const code = (text: string) => el('code', { text });
  const card = el(
    'div',
    { className: 'onboarding__card onboarding__card--alone' },
    el(
      'header',
      { className: 'onboarding__name' },
      el('img', { className: 'onboarding__logo', src: '/icon.svg', alt: '', width: 64, height: 64 }),
      el('h1', { text: 'Kelvo' }),
      el('p', { text: 'Messagerie pair-à-pair chiffrée de bout en bout' }),
    ),
    el('h2', { text: 'Origine non sécurisée' }),
    el(
      'p',
      {},
      "Votre navigateur n'autorise le chiffrement et les connexions directes que sur ",
      code('https://'),
      ' ou ',
      code('localhost'),
      '. Ouvrez Kelvo depuis ',
      el('strong', { text: 'http://localhost:…' }),
      ' sur la machine qui héberge le serveur, ou activez HTTPS (',
      code('KELVO_TLS_KEY'),
      ' / ',
      code('KELVO_TLS_CERT'),
      ") pour l'utiliser depuis un autre appareil.",
    ),
    el('p', { className: 'onboarding__small', text: `Adresse actuelle : ${location.origin}` }),
  );
  const screen = $('#onboarding')!;
  screen.replaceChildren(card);
  screen.classList.remove('hidden');
}
