import { type Browser, type BrowserContextOptions, chromium, type LaunchOptions, type Page } from 'playwright';
import { createServer, type ViteDevServer } from 'vite';
import { findChromium } from '../../scripts/setup.mjs';

/** How every test starts Chromium: nothing fetched in the background, a fake camera and microphone, local addresses in ICE. */
export const launchOptions: LaunchOptions = {
  executablePath: findChromium() ?? undefined,
  args: [
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-quic',
    '--disable-sync',
    '--disable-features=WebRtcHideLocalIpsWithMdns',
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--autoplay-policy=no-user-gesture-required',
  ],
};

/** How long a test waits for a state of a page, on however busy a machine. */
export const PATIENCE = 60_000;

export function openBrowser(): Promise<Browser> {
  return chromium.launch(launchOptions);
}

declare global {
  /** In a lab page: imports a module of the source tree. (A plain `import()` here would be rewritten by the test runner.) */
  var load: <M = any>(path: string) => Promise<M>;
}

/**
 * Pages that can load any module of `src/` on their own (`await load('/src/core/...')` inside `page.evaluate`),
 * in front of a real server: for journeys below the screens. Each page has a browser context, and so a storage, of its own.
 */
export class Lab {
  private readonly vite: ViteDevServer;
  private readonly browser: Browser;
  readonly url: string;

  private constructor(vite: ViteDevServer, browser: Browser, url: string) {
    this.vite = vite;
    this.browser = browser;
    this.url = url;
  }

  static async open(server: { port: number }): Promise<Lab> {
    const target = `http://127.0.0.1:${server.port}`;
    const vite = await createServer({
      configFile: false,
      logLevel: 'silent',
      optimizeDeps: { noDiscovery: true },
      server: { port: 0, hmr: false, watch: null, proxy: { '/api': target, '/ws': { target, ws: true } } },
    });
    await vite.listen();
    return new Lab(vite, await openBrowser(), vite.resolvedUrls?.local[0] ?? '');
  }

  async page(options: BrowserContextOptions = {}): Promise<Page> {
    const context = await this.browser.newContext(options);
    context.setDefaultTimeout(PATIENCE);
    const page = await context.newPage();
    await page.goto(`${this.url}tests/support/blank.html`);
    return page;
  }

  async close(): Promise<void> {
    await this.browser.close();
    await this.vite.close();
  }
}
