// The counts on the tabs, the connection line, and the banner of an outdated page.
import { APP_BUILD } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/first.ts';
import { $, $$, el, icon, toast } from '../kit/dom.ts';
import { setPublicOrigin } from './origin.ts';
import type { PublicConfig } from './types.ts';
import type { Ui } from './ui.ts';
import { loadNewVersion } from './update.ts';

/** Redraws the unread and request counts. */
export function renderBadges(ui: Ui): void {
  const unread = ui.app.unreadTotal();
  const totals: Record<string, number> = {
    chats: unread,
    contacts: ui.app.pendingRequests().length + ui.app.pendingJoinRequestsCount(),
  };
  for (const badge of $$('[data-badge]')) {
    const total = totals[badge.dataset.badge!] ?? 0;
    badge.textContent = total > 99 ? '99+' : String(total);
    badge.classList.toggle('hidden', total === 0);
  }
  document.title = unread ? `(${unread}) Kelvo` : 'Kelvo';
  updateAppBadge(unread);
}

function updateAppBadge(count: number): void {
  // Absent in some browsers, refused where the application is not installed: the count also stands in the title
  const done = count ? navigator.setAppBadge?.(count) : navigator.clearAppBadge?.();
  done?.catch(() => {});
}

/** Orders two builds by their numbers: negative when `a` is the older one. */
export function compareBuilds(a: unknown, b: unknown): number {
  const [one, other] = [a, b].map(build =>
    String(build)
      .split('.')
      .map(piece => Number.parseInt(piece, 10) || 0),
  );
  for (let index = 0; index < Math.max(one!.length, other!.length); index++) {
    const difference = (one![index] ?? 0) - (other![index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

const STATUS: Partial<Record<string, { className: string; text: string }>> = {
  online: { className: 'is-online', text: 'conn.online' },
  offline: { className: 'is-offline', text: 'conn.offline' },
};

/** How many people are connected without the server between. */
export function directLinks({ app: { peers } }: Ui): number {
  return Object.values(peers?.states() ?? {}).filter(state => state === 'connected').length;
}

/** Redraws the connection line, and the banner while page and server are of different builds. */
export function renderConn(ui: Ui): void {
  const { status, accessEnded, outboxCount, serverConfig } = ui.app;
  const build = serverConfig?.version;
  const stale = Boolean(build) && build !== APP_BUILD;
  const serverBehind = stale && compareBuilds(build, APP_BUILD) < 0;

  const line = $('#conn-status');
  for (const { className } of Object.values(STATUS) as { className: string }[]) {
    line?.classList.toggle(className, STATUS[status]?.className === className);
  }
  const text = $('#conn-text');
  const state = t(accessEnded ? `${accessEnded}.title` : (STATUS[status]?.text ?? 'conn.connecting'));
  if (text && text.textContent !== state) text.textContent = state; // each writing is read out

  const mode = $('#net-mode');
  if (mode) {
    mode.classList.toggle('is-warning', stale);
    if (serverBehind) {
      mode.textContent = `⚠ serveur v${build} < v${APP_BUILD} — à redémarrer`;
      mode.title = `Le processus du serveur tourne encore en version ${build} alors que cette page est en ${APP_BUILD}. Les fichiers servis sont à jour ; c’est le serveur qui doit être redémarré.`;
    } else if (stale) {
      mode.textContent = `⚠ v${build} ≠ v${APP_BUILD} — rechargez`;
      mode.title = `Le serveur tourne en version ${build}, cette page en version ${APP_BUILD}. Rechargez (Ctrl+Maj+R) pour mettre l’application à jour.`;
    } else {
      mode.textContent = `${directLinks(ui)} P2P${outboxCount ? ` · ${outboxCount} ⏳` : ''}`;
      mode.title = '';
    }
  }
  if (ui._isReplaced) renderVersionBanner(ui, build ?? APP_BUILD, false);
  else renderVersionBanner(ui, stale ? build! : null, serverBehind);
}

/** Shows the banner that loads the page again, also when the server's new build has the same number. */
export function offerReload(ui: Ui): void {
  ui._isReplaced = true;
  renderConn(ui);
}

/** Shows which side is behind; `build` is the server's, or null when both agree. The same banner is not drawn twice. */
function renderVersionBanner(ui: Ui, build: string | null, serverBehind: boolean): void {
  const key = build && `${build}/${serverBehind ? 'serveur' : 'page'}`;
  if (key === ui._bannerKey) return;
  ui._bannerKey = key;
  $('#version-banner')?.remove();
  if (!build) return;
  const isSameNumber = build === APP_BUILD;
  // A reload changes nothing as long as the server's own process is the old one
  const [text, label, className, onClick] = serverBehind
    ? ([
        `Serveur en v${build}, page en v${APP_BUILD} : c’est le serveur qui est en retard. Recharger cette page n’y changera rien — redémarrez son processus.`,
        'Revérifier',
        'btn btn--small',
        () => ui.recheckServerBuild(),
      ] as const)
    : ([
        isSameNumber
          ? t('conn.newVersion')
          : `Cette page tourne en v${APP_BUILD}, le serveur en v${build}. Des correctifs ne sont pas actifs.`,
        isSameNumber ? t('conn.reload') : 'Recharger',
        'btn btn--small btn--primary',
        ({ currentTarget }: Event) => {
          (currentTarget as HTMLButtonElement).disabled = true; // on a slow line the new files take their time
          return loadNewVersion();
        },
      ] as const);
  const banner = el(
    'div',
    { id: 'version-banner', className: 'version-banner', role: 'status', lang: isSameNumber ? undefined : 'fr' },
    icon('refresh'),
    el('p', { text, dataset: isSameNumber ? { i18n: 'conn.newVersion' } : {} }),
    el('button', {
      type: 'button',
      className,
      text: label,
      dataset: isSameNumber ? { i18n: 'conn.reload' } : {},
      on: { click: onClick },
    }),
  );
  document.body.append(banner);
  // The page makes room for it: the heads of list and conversation stay within reach
  new ResizeObserver(() => {
    document.documentElement.style.setProperty('--banner-h', `${banner.offsetHeight}px`);
  }).observe(banner);
}

/** Asks the server for its build again. */
export async function recheckServerBuild(ui: Ui): Promise<void> {
  try {
    const response = await fetch('/api/config', { cache: 'no-store' });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const config: PublicConfig = await response.json();
    if (config.version) ui.app.serverConfig = { ...ui.app.serverConfig, ...config } as typeof ui.app.serverConfig;
    setPublicOrigin(config.publicUrl);
    toast(t('toast.serverChecked', { v: config.version ?? '?' }), config.version === APP_BUILD ? 'success' : 'warning');
  } catch {
    toast(t('toast.serverUnreachable'), 'error');
  }
  ui.renderConn();
}
