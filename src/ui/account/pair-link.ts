import { t } from '../../i18n/index.ts';
import { copyText, el, toast } from '../kit/dom.ts';
import { publicOrigin } from '../shell/origin.ts';
import { qrSvg } from './qr.ts';

/**
 * What one device shows for the other to take: the code to scan, and the link for a device without a camera. The secret stands in
 * the link's fragment, which no browser sends to a server.
 */
export function pairLink(secret: string, label: string, canBeShared = false): HTMLElement {
  const link = `${publicOrigin()}/#pair=${secret}`;
  const copy = async () => {
    if (await copyText(link)) toast(t('settings.pairCopied'), 'success');
    else toast(t('settings.pairCopyFailed'), 'error');
  };
  // Cancelled or refused, it leaves the link as it was
  const share = () =>
    navigator.share({ title: t('settings.pairDevice'), text: t('settings.pairNoCamera'), url: link }).catch(() => {});
  const button = (key: string, click: () => unknown) =>
    el('button', { type: 'button', className: 'btn btn--small', text: t(key), on: { click } });
  return el(
    'div',
    { className: 'pair-link' },
    el('div', { className: 'pair-link__code', html: qrSvg(link, { size: 220, margin: 3, label }) }),
    el('p', { className: 'pair-link__text', text: link }),
    el(
      'div',
      { className: 'pair-link__buttons' },
      button('settings.pairCopyLink', copy),
      canBeShared && 'share' in navigator && button('settings.pairShare', share),
    ),
  );
}
