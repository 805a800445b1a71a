import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { launchOptions } from './tests/support/browser.ts';
import { freePort } from './tests/support/server.ts';

process.env.KELVA_TEST_PORT ??= String(await freePort());
const server = `http://127.0.0.1:${process.env.KELVA_TEST_PORT}`;

export default defineConfig({
  test: {
    projects: [
      {
        server: { proxy: { '/api': server, '/ws': { target: server, ws: true } } },
        // A package discovered during the run would be bundled, and the page reloaded under its tests
        optimizeDeps: { exclude: ['qr'] },
        test: {
          name: 'modules',
          testTimeout: 60_000,
          // More of each would only wait for the processor, and for each other
          maxWorkers: 4,
          sequence: { groupOrder: 0 },
          include: ['src/**/*.test.ts'],
          globalSetup: 'tests/support/run-server.ts',
          setupFiles: 'tests/support/fresh-page.ts',
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions, contextOptions: { reducedMotion: 'reduce' } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: {
          name: 'journeys',
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          include: ['tests/**/*.test.ts', 'server/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
