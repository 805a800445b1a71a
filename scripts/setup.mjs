// What `npm start` and `npm test` need before they can run: the packages of the lock file and, for tests, a Chromium.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Runs a command in the foreground; ends this process with its exit code when it fails. */
export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, {
    stdio: 'inherit',
    shell: process.platform === 'win32',
    ...options,
  });
  if (error) console.error(`${command}: ${error.message}`);
  if (status !== 0) process.exit(status ?? 1);
}

/** Runs an installed package's command. */
export function bin(name, args, options) {
  run(join('node_modules', '.bin', name), args, options);
}

function packagesOf(file) {
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).packages : {};
}

/** Installs the packages of the lock file unless exactly these are there. */
export function ensurePackages() {
  const wanted = packagesOf('package-lock.json');
  const present = packagesOf(join('node_modules', '.package-lock.json'));
  const complete = Object.entries(wanted).every(
    ([path, entry]) => path === '' || entry.optional || entry.peer || present[path]?.version === entry.version,
  );
  if (!complete) run('npm', ['ci', '--loglevel=error']);
}

function onPath(names) {
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of names) {
      const file = join(folder, name);
      try {
        accessSync(file, constants.X_OK);
        return file;
      } catch {
        // not here: look in the next folder
      }
    }
  }
  return null;
}

/** The Chromium that tests run in: the setting CHROMIUM, else one on PATH, else null. */
export function findChromium() {
  return process.env.CHROMIUM || onPath(['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']);
}

/** Finds or installs a Chromium; the tests learn of it through CHROMIUM. */
export async function ensureChromium() {
  let found = findChromium();
  if (!found) {
    const { chromium } = await import('playwright');
    if (existsSync(chromium.executablePath())) return;
    if (onPath(['apt-get']) && process.getuid?.() === 0) {
      console.log('No Chromium found: installing the package "chromium".');
      run('apt-get', ['update', '-qq']);
      run('apt-get', ['install', '-y', '-qq', 'chromium'], { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } });
      found = onPath(['chromium']);
    } else {
      console.log('No Chromium found: downloading one for the tests.');
      bin('playwright', ['install', 'chromium']);
      return;
    }
  }
  if (found) process.env.CHROMIUM = found;
}
