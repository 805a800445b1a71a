import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants, gzip, gzipSync } from 'node:zlib';
import { defineConfig, type Plugin, type Rolldown } from 'vite';
import { pdfEngine } from './scripts/pdf-engine.ts';
import { APP_BUILD } from './src/core/transport/protocol.ts';

const server = `http://127.0.0.1:${process.env.PORT ?? 8080}`;

/** Compressed bytes of JavaScript that the first screen may load. What it does not need at once comes with `import()`. */
const FIRST_SCREEN_MAX = 150_000;

/** A file of the build with all that is loaded before it runs. */
function withImports(file: string, importsOf: (file: string) => readonly string[]): Set<string> {
  const files = new Set([file]);
  for (const one of files) for (const imported of importsOf(one)) files.add(imported);
  return files;
}

/** Says how much JavaScript the first screen loads, and fails the build beyond the limit. */
function firstScreen(): Plugin {
  return {
    name: 'first-screen',
    generateBundle(_options, bundle) {
      const entry = Object.values(bundle).find(file => file.type === 'chunk' && file.isEntry && file.name === 'app');
      if (entry?.type !== 'chunk') return;
      const chunk = (name: string) => bundle[name] as Rolldown.OutputChunk;
      let bytes = 0;
      for (const name of withImports(entry.fileName, file => chunk(file).imports)) bytes += gzipSync(chunk(name).code).length;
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
  const load = `self.fetchFirst=(()=>{
    const here=new Map;
    const bring=name=>{if(!here.has(name)){
      here.set(name,fetch(new URL(name,import.meta.url)).then(async answer=>{if(!answer.ok)throw Error(answer.status);await answer.blob()}));
      here.get(name).catch(()=>here.delete(name))}return here.get(name)};
    return names=>{const arrival=Promise.all(names.map(bring));
      dispatchEvent(new CustomEvent('fetching',{detail:arrival}));
      return arrival.then(()=>import('./'+names[0]))}})();`;
  return {
    name: 'fetch-first',
    renderChunk(code, { fileName, isEntry }, _options, { chunks }) {
      const importsOf = (file: string) => chunks[file]!.imports;
      const here = withImports(fileName, importsOf); // it runs: all that it needs has come
      const names: string[] = [];
      const place = (name: string) => (names.includes(name) ? names.indexOf(name) : names.push(name) - 1);
      const changed = code.replace(/\bimport\(["'`]\.\/([^"'`]+)["'`]\)/g, (_import, name) => {
        const needed = [...withImports(`assets/${name}`, importsOf)].filter(file => !here.has(file));
        return `$import(${needed.map(file => place(basename(file)))})`;
      });
      if (!names.length) return null;
      const $import = `const $names=${JSON.stringify(names)},$import=(...files)=>self.fetchFirst(files.map(file=>$names[file]));`;
      return (isEntry ? load : '') + $import + changed;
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
