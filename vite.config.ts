import { readdirSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import { defineConfig, type Plugin } from 'vite';

const server = `http://127.0.0.1:${process.env.PORT ?? 8080}`;

/** Compressed bytes of JavaScript that the first screen may load. What it does not need at once comes with `import()`. */
const FIRST_SCREEN_MAX = 150_000;

/** Says how much JavaScript the first screen loads, and fails the build beyond the limit. */
function firstScreen(): Plugin {
  return {
    name: 'first-screen',
    generateBundle(_options, bundle) {
      const entry = Object.values(bundle).find(file => file.type === 'chunk' && file.isEntry && file.name === 'app');
      if (entry?.type !== 'chunk') return;
      const files = new Set([entry.fileName]);
      for (const name of files) {
        const chunk = bundle[name];
        if (chunk?.type === 'chunk') for (const imported of chunk.imports) files.add(imported);
      }
      let bytes = 0;
      for (const name of files) {
        const chunk = bundle[name];
        if (chunk?.type === 'chunk') bytes += gzipSync(chunk.code).length;
      }
      const size = `JavaScript of the first screen: ${(bytes / 1000).toFixed(1)} kB compressed`;
      if (bytes > FIRST_SCREEN_MAX) this.error(`${size}, ${FIRST_SCREEN_MAX / 1000} at most`);
      console.log(size);
    },
  };
}

const legalPages = readdirSync('legal').filter(name => name.endsWith('.html'));

export default defineConfig({
  build: {
    target: 'es2023',
    // Older ones lack `:dir()`, which would be replaced by a list of languages
    cssTarget: ['chrome120', 'firefox121', 'safari17'],
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 900,
    rolldownOptions: {
      input: { app: 'index.html', ...Object.fromEntries(legalPages.map(name => [name.slice(0, -5), `legal/${name}`])) },
    },
  },
  plugins: [firstScreen()],
  server: { port: 5173, proxy: { '/api': server, '/ws': { target: server, ws: true } } },
});
