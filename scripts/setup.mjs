// What `npm start` and `npm test` need before they can run: the packages of the lock file and, for tests, a Chromium.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Runs a command in the foreground and gives its exit code. */
export function attempt(command, args, options) {
  const { status, error } = spawnSync(command, args, {
    stdio: 'inherit',
    shell: process.platform === 'win32',
    ...options,
  });
  if (error) console.error(`${command}: ${error.message}`);
  return status ?? 1;
}

/** Runs a command in the foreground; ends this process with its exit code when it fails. */
export function run(command, args, options) {
  const status = attempt(command, args, options);
  if (status !== 0) process.exit(status);
}

/** Runs an installed package's command. */
export function bin(name, args, options) {
  run(join('node_modules', '.bin', name), args, options);
}

/**
 * For a script that keeps a port open: npm runs it in a shell, which may die of a signal without passing it on.
 */
export function endWithShell() {
  const shell = process.ppid;
  const look = () => process.ppid === shell || process.kill(process.pid, 'SIGTERM');
  if (process.env.npm_lifecycle_event) setInterval(look, 500).unref();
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
  if (!complete) run('npm', ['ci', '--include=dev', '--loglevel=error']);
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

/** Finds or installs a Chromium; the tests learn of it through CHROMIUM, or find the one of Playwright by themselves. */
export async function ensureChromium() {
  let found = findChromium();
  if (!found) {
    const { chromium } = await import('playwright');
    if (existsSync(chromium.executablePath())) return;
    const hasApt = process.getuid?.() === 0 && onPath(['apt-get']);
    if (hasApt) {
      console.log('No Chromium found: installing the package "chromium".');
      const options = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
      attempt('apt-get', ['update', '-qq'], options);
      attempt('apt-get', ['install', '-y', '-qq', 'chromium'], options);
      found = onPath(['chromium']);
    }
    if (!found) {
      console.log('No Chromium found: downloading one for the tests.');
      bin('playwright', ['install', ...(hasApt ? ['--with-deps'] : []), 'chromium']);
      return;
    }
  }
  process.env.CHROMIUM = found;
}
