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
  const report = join(folder, 'report.json');
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  const status = attempt(join('node_modules', '.bin', 'vitest'), ['run', ...reporters, ...options]);
  let failed = [];
  try {
    const { testResults } = JSON.parse(readFileSync(report, 'utf8'));
    failed = testResults.filter(file => file.status === 'failed').map(file => file.name);
  } catch {
    // it ended before it could tell
  }
  rmSync(folder, { recursive: true, force: true });
  if (status !== 0 && !failed.length) process.exit(status);
  if (failed.length) {
    console.log(`Once more: ${failed.join(', ')}`);
    bin('vitest', ['run', ...failed]);
  }
}
