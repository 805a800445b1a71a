import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants, gzip, gzipSync } from 'node:zlib';
import { defineConfig, type Plugin } from 'vite';
import { pdfEngine } from './scripts/pdf-engine.ts';
import { APP_BUILD } from './src/core/transport/protocol.ts';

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

/**
 * Once a line has failed an `import()`, many browsers refuse that file, and all that need it, until the page is loaded anew. So each is
 * fetched first, with all that it needs: a request that fails leaves no trace, and the import finds the files in the browser's cache.
 * `ui/shell/waiting.ts` hears of what is on its way.
 */
function fetchFirst(): Plugin {
  const load = `const $import=self.fetchFirst??=(()=>{
    const files=new Map([[import.meta.url,[]]]);
    const needs=url=>{if(!files.has(url)){
      files.set(url,fetch(url).then(async answer=>{if(!answer.ok)throw Error(answer.status);
        return Array.from((await answer.text()).matchAll(/(?:from|import)"(\\.[^"]+)"/g),([,name])=>new URL(name,url).href)}));
      files.get(url).catch(()=>files.delete(url))}return files.get(url)};
    const bring=async(url,seen)=>{if(seen.has(url))return;seen.add(url);
      await Promise.all((await needs(url)).map(one=>bring(one,seen)))};
    return file=>{const url=new URL(file,import.meta.url).href,arrival=bring(url,new Set);
      dispatchEvent(new CustomEvent('fetching',{detail:arrival}));
      return arrival.then(()=>import(url))}})();`;
  return {
    name: 'fetch-first',
    renderChunk(code) {
      const changed = code.replace(/\bimport\((["'`]\.\/[^"'`]+["'`])\)/g, '$$import($1)');
      return changed === code ? null : load + changed;
    },
  };
}

/** What the application needs without a network, beside its page and what that loads. */
const PUBLIC_SHELL = ['manifest.webmanifest', 'icon.svg'];

/** Gives the background worker the list of what it keeps: all that the page and the legal documents name, also by `import()`. */
function shellList(): Plugin {
  return {
    name: 'shell-list',
    enforce: 'post',
    generateBundle(_options, bundle) {
      const textOf = (name: string) => {
        const file = bundle[name]!;
        return file.type === 'chunk' ? file.code : String(file.source);
      };
      const pages = ['index.html', ...legalPages.map(name => `legal/${name}`)];
      const reached = new Set(pages);
      for (const name of reached) {
        if (!/\.(html|js|css)$/.test(name)) continue;
        for (const [file] of textOf(name).matchAll(/[\w.-]+\.\w+/g)) if (bundle[`assets/${file}`]) reached.add(`assets/${file}`);
      }
      const revision = createHash('sha256');
      for (const name of pages) revision.update(textOf(name));
      for (const name of PUBLIC_SHELL) revision.update(readFileSync(`public/${name}`));
      const shell = {
        build: APP_BUILD,
        assets: [...reached].filter(name => !pages.includes(name)).map(name => `/${name}`),
        others: [...pages.slice(1), ...PUBLIC_SHELL].map(name => `/${name}`),
        revision: revision.digest('hex').slice(0, 16),
      };
      const worker = bundle['sw.js'];
      if (worker?.type !== 'chunk' || worker.imports.length) this.error('the background worker is one file');
      worker.code = `const SHELL=${JSON.stringify(shell)};${worker.code}`;
    },
  };
}

/** Puts a compressed copy of each kind beside every file: the server sends them, and compresses nothing itself. */
function compressed(): Plugin {
  const brotli = (bytes: Buffer) => promisify(brotliCompress)(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: 10 } });
  return {
    name: 'compressed',
    async writeBundle({ dir = '' }) {
      const found = await readdir(dir, { recursive: true, withFileTypes: true });
      const files = found.filter(file => file.isFile() && !file.name.endsWith('.png'));
      await Promise.all(
        files.map(async ({ parentPath, name }) => {
          const path = join(parentPath, name);
          const bytes = await readFile(path);
          await Promise.all([
            writeFile(`${path}.br`, await brotli(bytes)),
            writeFile(`${path}.gz`, await promisify(gzip)(bytes)),
          ]);
        }),
      );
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
      checks: { pluginTimings: false }, // compressing takes its time
      // Files that name many others, as `kit/dom.ts` does, bring along only those of these that are used
      treeshake: { moduleSideEffects: [{ test: /\/src\/(ui\/kit\/[\w-]+|core\/transport\/seal)\.ts$/, sideEffects: false }] },
      input: {
        app: 'index.html',
        sw: 'src/sw.ts',
        accueil: 'accueil/index.html',
        ...Object.fromEntries(legalPages.map(name => [name.slice(0, -5), `legal/${name}`])),
      },
      output: { entryFileNames: ({ name }) => (name === 'sw' ? 'sw.js' : 'assets/[name]-[hash].js') },
    },
  },
  plugins: [fetchFirst(), firstScreen(), shellList(), pdfEngine(), compressed()],
  server: { port: 5173, proxy: { '/api': server, '/ws': { target: server, ws: true } } },
});
