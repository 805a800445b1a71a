// The local server on PORT, and in front of it Vite with hot reload; both end together.
import { spawn } from 'node:child_process';
import { ensurePackages } from './setup.mjs';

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
process.on('SIGINT', () => end(0));
