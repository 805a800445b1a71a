/** A position that was sent: its card in the conversation, and the large view. */
import {
  coordonneesTexte,
  lienCarte,
  lienGoogleMaps,
  minutesRestantes,
  precisionTexte,
  restantLive,
} from '../../core/media/position.ts';
import type { Message } from '../../core/store/types.ts';
import { t } from '../../i18n/index.ts';
import type { ChatView } from '../conversation/chat.ts';
import { card, copyText, el, icon, openModal, toast } from '../kit/dom.ts';
import { carteOsm } from './map.ts';

const MINUTE = 60_000;
/** A share whose device has been silent for so long is no longer live. */
const STALE = 120_000;

export interface ActionRow {
  icon?: string;
  label: string;
  hint?: string;
  run?: () => unknown;
  danger?: boolean;
  /** The dialog stays open. */
  garder?: boolean;
}

/** When the clock changes the card of a running share: at the next minute, at last at its end. */
export function positionChange({ live }: Message): number | null {
  const minutes = minutesRestantes(live);
  return live && minutes ? live.until - (minutes - 1) * MINUTE : null;
}

const isRunning = ({ live }: Message) => restantLive(live) > 0;
const isOwn = ({ app }: ChatView, { senderId }: Message) => senderId === app.me?.id;

/** How much longer it runs, while it does. */
function liveWords({ live }: Message): string {
  if (!live || !restantLive(live)) return '';
  const isStale = live.maj > 0 && Date.now() - live.maj > STALE;
  return isStale ? t('chat.positionLiveStale') : t('chat.positionLiveLeft', { n: minutesRestantes(live) });
}

const mapPoint = ({ position }: Message) => ({
  lat: position?.lat ?? Number.NaN,
  lon: position?.lon ?? Number.NaN,
  precision: position?.precision ?? null,
});

/** The width of a large map in this window. */
export const mapWidth = () => Math.min(320, Math.max(240, innerWidth - 80));
export const MAP_HEIGHT = 220;

export function _positionContent(view: ChatView, msg: Message): HTMLElement {
  const { position, live } = msg;
  const running = isRunning(msg);
  const details = [precisionTexte(position?.precision), liveWords(msg)].filter(Boolean).join(' · ');
  const element = card(
    'position-card',
    t('chat.positionShared'),
    carteOsm({ ...mapPoint(msg), actif: running }),
    el(
      'div',
      { className: 'position-card__body' },
      el(
        'button',
        { type: 'button', className: 'position-card__name', dataset: { key: 'open' } },
        el('strong', { dir: 'auto', text: position?.label || t('chat.positionMine') }),
      ),
      live &&
        el('span', {
          className: `position-card__live${running ? ' is-running' : ''}`,
          text: t(running ? 'chat.positionLive' : 'chat.positionLiveEnded'),
        }),
      el('small', { className: 'position-card__place', text: coordonneesTexte(position) }),
      details && el('small', { className: 'position-card__details', text: details }),
    ),
    running &&
      isOwn(view, msg) &&
      el('button', {
        type: 'button',
        className: 'btn btn--small position-card__stop',
        dataset: { key: 'stop' },
        text: t('chat.positionStop'),
        on: {
          click: (event: Event) => {
            event.stopPropagation();
            void view._arreterLive(msg);
          },
        },
      }),
  );
  // The first line is the button; the rest of the card takes its press for it
  element.addEventListener('click', () => view._ouvrirPosition(msg));
  return element;
}

/** Shows a position as it is now; later refreshes do not change it. */
export function _ouvrirPosition(view: ChatView, msg: Message): void {
  const { position, live } = msg;
  const running = isRunning(msg);
  const coordinates = coordonneesTexte(position);
  const rows: (ActionRow | false)[] = [
    {
      icon: 'globe',
      label: t('chat.positionOpenMap'),
      hint: t('chat.positionOpenHint'),
      run: () => _ouvrirLien(lienCarte(position)),
    },
    {
      icon: 'globe',
      label: t('chat.positionOpenGoogle'),
      hint: t('chat.positionOpenHint'),
      run: () => _ouvrirLien(lienGoogleMaps(position)),
    },
    { icon: 'copy', label: t('chat.positionCopy'), hint: coordinates, run: () => _copierPosition(coordinates) },
    running &&
      isOwn(view, msg) && {
        icon: 'close',
        label: t('chat.positionStop'),
        hint: t('chat.positionStopHint'),
        danger: true,
        run: () => view._arreterLive(msg),
      },
  ];
  const content = el(
    'div',
    { className: 'position-view' },
    carteOsm({ ...mapPoint(msg), largeur: mapWidth(), hauteur: MAP_HEIGHT, actif: running, commandes: true }),
    placeWords(position?.label || t('chat.positionMine'), position, [
      liveWords(msg) || (live ? t('chat.positionLiveEnded') : ''),
    ]),
  );
  const { close, body } = openModal({ title: t('chat.positionTitle'), body: content });
  body.append(_listeActions(rows, close));
}

/** What is written under a large map. */
export const placeWords = (title: string, position: unknown, notes: string[]) =>
  el(
    'div',
    { className: 'position-view__words' },
    el('strong', { dir: 'auto', text: title }),
    [coordonneesTexte(position), precisionTexte((position as { precision?: unknown } | null)?.precision), ...notes]
      .filter(Boolean)
      .map(text => el('span', { text })),
  );

/** Rows like those of an action sheet, under something else. */
export function _listeActions(rows: readonly (ActionRow | false)[], fermer: () => void): HTMLElement {
  const row = ({ icon: name, label, hint, run, danger, garder }: ActionRow) =>
    el(
      'button',
      {
        type: 'button',
        className: `sheet-item${danger ? ' is-danger' : ''}`,
        on: {
          click: async () => {
            if (!garder) fermer();
            await run?.();
          },
        },
      },
      name && el('span', { className: 'sheet-item__icon is-green' }, icon(name)),
      el('span', { className: 'sheet-item__label' }, label, hint && el('small', { text: hint })),
    );
  return el('div', { className: 'sheet-list' }, rows.filter(row => !!row).map(row));
}

function _ouvrirLien(url: string): void {
  if (url) open(url, '_blank', 'noopener,noreferrer');
}

async function _copierPosition(coordinates: string): Promise<void> {
  if (!coordinates) return; // its sender has taken the place back
  if (await copyText(coordinates)) toast(t('chat.positionCopied'), 'success');
  else toast(coordinates);
}
