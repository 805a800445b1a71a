/*
 * Installs what is missing, builds, then runs the benchmarks; extra arguments reach vitest.
 */
import { bin, ensureChromium, ensurePackages } from './setup.mjs';

ensurePackages();
await ensureChromium();
bin('vite', ['build', '--logLevel', 'warn']);
bin('vitest', ['run', '--config', 'bench.config.ts', ...process.argv.slice(2)]);
