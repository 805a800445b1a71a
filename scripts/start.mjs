import { bin, ensurePackages } from './setup.mjs';

ensurePackages();
bin('vite', ['build', '--logLevel', 'warn']);
bin('tsx', ['server/main.ts']);
