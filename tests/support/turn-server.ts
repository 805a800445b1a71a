/*
 * Runs a TURN relay as a child process on a free loopback port. `start` draws random credentials,
 * makes a temporary folder, spawns the relay and polls its port, and hands out an instance only
 * once a connection succeeds. That instance keeps a closure over the process and the folder, which
 * `stop` calls to end both.
 */
import { spawn, spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { freePort } from './server.ts';

/** Whether this machine has the relay of the package "coturn". */
export const hasTurnServer = (): boolean => !spawnSync('turnserver', ['--version']).error;

/**
 * A refused connection makes `once` reject, which becomes false here; the pause then paces the
 * caller's loop, so success on the third try costs about 200 ms.
 */
async function answers(port: number): Promise<boolean> {
  const line = connect(port, '127.0.0.1');
  const isOpen = await once(line, 'connect').then(Boolean, () => false);
  line.destroy();
  if (!isOpen) await setTimeout(100);
  return isOpen;
}

/** A relay for calls on this machine; `ice` is what the application's server is told of it. */
export class TurnServer {
  readonly ice: string;
  private readonly stopProcess: () => void;

  private constructor(ice: string, stopProcess: () => void) {
    this.ice = ice;
    this.stopProcess = stopProcess;
  }

  static async start(): Promise<TurnServer> {
    const port = await freePort();
    const [username, credential] = [randomBytes(6).toString('hex'), randomBytes(12).toString('hex')];
    const folder = mkdtempSync(join(tmpdir(), 'kelva-turn-'));
    const child = spawn(
      'turnserver',
      [
        ['-n', '--no-cli', '--no-tls', '--no-dtls', '--allow-loopback-peers', '--lt-cred-mech', '--realm=kelva'],
        ['--listening-ip=127.0.0.1', '--relay-ip=127.0.0.1', `--listening-port=${port}`, `--user=${username}:${credential}`],
        [`--userdb=${join(folder, 'users')}`, `--pidfile=${join(folder, 'pid')}`, '--log-file=stdout'],
      ].flat(),
      { stdio: 'ignore' },
    );
    const end = () => child.kill('SIGKILL');
    // Without this, a test run that exits before `stop` would leave the relay running.
    process.once('exit', end);
    // The exit code stays null while the relay runs; a number ends the polling with an error.
    while (!(await answers(port))) if (child.exitCode !== null) throw new Error(`the relay ended with code ${child.exitCode}`);
    const ice = JSON.stringify([{ urls: `turn:127.0.0.1:${port}?transport=udp`, username, credential }]);
    return new TurnServer(ice, () => {
      // Taken off first, so that relays started in turn don't pile up listeners.
      process.off('exit', end);
      end();
      rmSync(folder, { recursive: true, force: true });
    });
  }

  stop(): void {
    this.stopProcess();
  }
}
