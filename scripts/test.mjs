import { bin, ensureChromium, ensurePackages, run } from './setup.mjs';

ensurePackages();
await ensureChromium();
bin('tsc', ['--noEmit']);
bin('biome', ['check', '--error-on-warnings']);
run('node', ['scripts/house.mjs']);
bin('vite', ['build', '--logLevel', 'warn']);
bin('vitest', ['run', ...process.argv.slice(2)]);
