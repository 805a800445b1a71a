// The sign of the connection’s quality, and its details.
import { locale, t } from '../../i18n/index.ts';
import { el, icon, openModal, setChildren } from '../kit/dom.ts';
import type { CallManager } from './call.ts';
import { qualityBars } from './tiles.ts';
import type { LinkQuality } from './types.ts';

/**
 * Indexed by a record's level, where a lower level is a worse link. Level 0 never gets here,
 * because `_renderQuality` passes over records without a level.
 */
const VERDICT = ['', 'call.qualityPoor', 'call.qualityGood', 'call.qualityExcellent'] as const;
const PATH = new Map([
  ['direct (réseau local)', 'call.pathLocal'],
  ['direct (NAT traversé)', 'call.pathNat'],
] as const);

/**
 * A round trip of 0 is a measurement and reads "0 ms"; null alone becomes the dash.
 */
const roundTrip = (calls: CallManager, { rtt }: LinkQuality) => (rtt === null ? '—' : `${calls._num(rtt)} ms`);
const loss = (calls: CallManager, record: LinkQuality) => `${calls._num(record.loss, 1)} %`;

export function _renderQuality(calls: CallManager): void {
  const { quality: chip } = calls.nodes ?? {};
  if (!chip) return;
  let worst: LinkQuality | null = null;
  // With levels 3, 0 and 2 the record of level 2 wins: 0 counts as not rated yet. On a tie the
  // earlier record stays.
  for (const record of calls.quality.values()) if (record.level && (!worst || record.level < worst.level)) worst = record;
  if (calls.state !== 'connected') worst = null;
  // `_openQualityDetails` reads this record, so the details are about the same link as the chip.
  // Null keeps them shut.
  calls._qualiteAffichee = worst;
  if (!worst) {
    chip.classList.add('hidden');
    return;
  }
  const verdict = t(VERDICT[worst.level] || VERDICT[1]);
  const items = calls._ecranEtroit
    ? [icon('chevron')]
    : [
        `${t('call.roundTrip')} ${roundTrip(calls, worst)}`,
        `${t('call.loss')} ${loss(calls, worst)}`,
        calls._rate(worst.kbps),
      ].map(text => el('span', { className: 'call-quality__item', text }));
  // Writing the whole class name also takes away the `hidden` of an earlier pass and the former
  // level.
  chip.className = `call-quality is-l${worst.level}`;
  chip.title = calls._qualityTitle(worst);
  chip.ariaLabel = `${t('call.quality')} : ${verdict}`;
  setChildren(chip, qualityBars(), el('span', { className: 'call-quality__verdict', text: verdict }), items);
}

export function _openQualityDetails(calls: CallManager): void {
  const record = calls._qualiteAffichee;
  // The record dates from the last rendering, and the call may have left `connected` since.
  if (!record || calls.state !== 'connected') return;
  // A relay goes before whatever the path's text says; a text that the map lacks reads as unknown.
  const path = record.viaRelais ? 'call.pathRelay' : (PATH.get(record.chemin as never) ?? 'call.pathUnknown');
  const rows = [
    [t('call.roundTrip'), roundTrip(calls, record)],
    [t('call.lossWindow'), loss(calls, record)],
    [t('call.receiveRate'), calls._rate(record.kbps)],
    [t('call.path'), t(path)],
  ].map(([label, value]) => el('div', null, el('dt', { text: label }), el('dd', { text: value })));
  openModal({
    title: t('call.quality'),
    inFront: true,
    body: el(
      'div',
      null,
      el('dl', { className: 'call-facts' }, rows),
      record.viaRelais && el('p', { className: 'soft', text: t('call.relayNote') }),
    ),
  });
}

export function _qualityTitle(calls: CallManager, record: LinkQuality): string {
  const path = record.chemin && record.chemin !== 'inconnu' ? ` · chemin : ${record.chemin}` : '';
  return `Aller-retour ${roundTrip(calls, record)} · perte ${loss(calls, record)} · ${calls._rate(record.kbps)}${path}`;
}

/**
 * Formatters are costly to build and the figures are rendered again and again. The key holds the
 * language, so a change of language gets a formatter of its own.
 */
const formats = new Map<string, Intl.NumberFormat>();

export function _num(_calls: CallManager, value: number, digits: number): string {
  const key = `${locale()} ${digits}`;
  let format = formats.get(key);
  if (!format) {
    format = new Intl.NumberFormat(locale(), { minimumFractionDigits: digits, maximumFractionDigits: digits });
    formats.set(key, format);
  }
  return format.format(value);
}

export function _rate(calls: CallManager, kbps: number): string {
  // NaN, infinity, zero and negative rates all read as a dash. From 1000 on the unit changes: 1500
  // is given as 1.5 Mb/s.
  if (!Number.isFinite(kbps) || kbps <= 0) return '—';
  return kbps >= 1000 ? `${calls._num(kbps / 1000, 1)} Mb/s` : `${calls._num(kbps)} kb/s`;
}
