// Builds and starts the server; with --built it serves what is there.
import { bin, endWithShell, ensurePackages } from './setup.mjs';

endWithShell();
ensurePackages();
if (!process.argv.includes('--built')) bin('vite', ['build', '--logLevel', 'warn']);
const { register } = await import('tsx/esm/api'); // installed only now
register();
await import('../server/main.ts');
