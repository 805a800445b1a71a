import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** A port that nobody listens on now. */
export function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const probe = createServer();
    probe.on('error', reject);
    probe.listen(0, '127.0.0.1', () => {
      const address = probe.address();
      probe.close(() => (address && typeof address === 'object' ? resolve(address.port) : reject(new Error('no port'))));
    });
  });
}

/** The real local server in a process of its own, so that a test can kill it as a power cut would. */
export class TestServer {
  readonly port: number;
  readonly data: string;
  private readonly settings: Record<string, string>;
  private process: ChildProcess | null = null;

  private constructor(port: number, settings: Record<string, string>) {
    this.port = port;
    this.settings = settings;
    this.data = mkdtempSync(join(tmpdir(), 'kelva-test-'));
  }

  static async start(settings: Record<string, string> = {}, port?: number): Promise<TestServer> {
    const server = new TestServer(port ?? (await freePort()), settings);
    await server.start();
    return server;
  }

  get url(): string {
    return `http://localhost:${this.port}`;
  }

  /** Starts it (again) on the same port and the same data folder; resolves when it answers. */
  start(): Promise<void> {
    return new Promise((resolve, reject) => {
      const imports = ['tsx', './tests/support/full-disk.ts'].flatMap(module => ['--import', module]);
      const child = spawn(process.execPath, [...imports, 'server/main.ts'], {
        env: { ...process.env, PORT: String(this.port), KELVA_DATA: this.data, ...this.settings },
        stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
      });
      this.process = child;
      const endWithTests = () => child.kill('SIGKILL');
      process.once('exit', endWithTests);
      child.once('exit', () => process.off('exit', endWithTests));
      child.stdout!.on('data', text => {
        if (String(text).includes('Kelva is ready')) resolve();
      });
      child.once('exit', code => reject(new Error(`the server ended with code ${code}`)));
    });
  }

  /** Fills the disk of the running process, or makes room again. */
  fill(isFull: boolean): void {
    this.process?.send(isFull);
  }

  /** Ends the process at once (SIGKILL) and keeps the data. */
  kill(): Promise<void> {
    return new Promise(resolve => {
      const child = this.process;
      this.process = null;
      if (!child || child.exitCode !== null || child.signalCode !== null) return resolve();
      child.once('exit', () => resolve());
      child.kill('SIGKILL');
    });
  }

  /** Ends the process and removes its data. */
  async stop(): Promise<void> {
    await this.kill();
    rmSync(this.data, { recursive: true, force: true });
  }
}
