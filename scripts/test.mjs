import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { attempt, bin, ensureChromium, ensurePackages, run } from './setup.mjs';

ensurePackages();
await ensureChromium();
bin('tsc', ['--noEmit']);
bin('biome', ['check', '--error-on-warnings']);
run('node', ['scripts/house.mjs']);
bin('vite', ['build', '--logLevel', 'warn']);

const options = process.argv.slice(2);
if (!process.env.CI) {
  bin('vitest', ['run', ...options]);
} else {
  // One flaky test costs everybody's work there: a file that fails runs once more, whole, as its tests build on each
  // other. Both runs are printed. Elsewhere a flaky test is to be seen and mended.
  const folder = mkdtempSync(join(tmpdir(), 'kelva-report-'));
  const report = join(folder, 'failed.json');
  const status = attempt(
    join('node_modules', '.bin', 'vitest'),
    ['run', '--reporter=default', '--reporter=./scripts/failed-files.mjs', ...options],
    { env: { ...process.env, KELVA_FAILED_FILES: report } },
  );
  let failed = null;
  try {
    failed = JSON.parse(readFileSync(report, 'utf8'));
  } catch {
    // it ended before it could tell
  }
  rmSync(folder, { recursive: true, force: true });
  if (status !== 0 && !failed?.length) process.exit(status);
  if (status !== 0) {
    console.log(`Once more: ${failed.join(', ')}`);
    bin('vitest', ['run', ...failed]);
  }
}
