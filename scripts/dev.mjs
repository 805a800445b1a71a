// The local server on PORT, and in front of it Vite with hot reload; both end together.
import { spawn } from 'node:child_process';
import { endWithShell, ensurePackages } from './setup.mjs';

endWithShell();
ensurePackages();
const children = [
  ['tsx', ['watch', 'server/main.ts']],
  ['vite', []],
].map(([name, args]) => spawn(`node_modules/.bin/${name}`, args, { stdio: 'inherit' }));
const end = code => {
  for (const child of children) child.kill();
  process.exit(code ?? 0);
};
for (const child of children) child.on('exit', end);
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => end(0));
