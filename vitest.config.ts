import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { pdfEngine } from './scripts/pdf-engine.ts';
import { launchOptions } from './tests/support/browser.ts';
import { freePort } from './tests/support/server.ts';

process.env.KELVA_TEST_PORT ??= String(await freePort());
const server = `http://127.0.0.1:${process.env.KELVA_TEST_PORT}`;

const shared = {
  /** As patient as `eventually()`. */
  expect: { poll: { timeout: 60_000, interval: 20 } },
  testTimeout: 300_000,
  hookTimeout: 300_000,
};

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [pdfEngine()],
        server: { proxy: { '/api': server, '/ws': { target: server, ws: true } } },
        // A package discovered during the run would be bundled, and the page reloaded under its tests
        optimizeDeps: { exclude: ['qr', '@noble/hashes'] },
        test: {
          ...shared,
          name: 'modules',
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
          ...shared,
          name: 'journeys',
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          include: ['tests/**/*.test.ts', 'server/**/*.test.ts'],
        },
      },
    ],
  },
});
