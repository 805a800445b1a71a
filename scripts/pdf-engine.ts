import { createReadStream, readdirSync, readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { Plugin } from 'vite';

const PACKAGE = 'node_modules/pdfjs-dist';
const TYPES: Record<string, string> = { '.mjs': 'text/javascript', '.js': 'text/javascript' };

/** What drawing a PDF takes, by the name under which it is served. Without WebAssembly the server's policy stays strict. */
function engineFiles(): Map<string, string> {
  const files = new Map([['LICENSE', 'LICENSE']]);
  // The others of this folder fail in browsers that the application itself still runs in
  for (const name of ['pdf', 'pdf.worker', 'pdf.renderer']) files.set(`${name}.min.mjs`, `legacy/build/${name}.min.mjs`);
  for (const folder of ['cmaps', 'standard_fonts', 'wasm'])
    for (const name of readdirSync(`${PACKAGE}/${folder}`))
      if (folder !== 'wasm' || /^LICENSE|_nowasm_fallback\.js$/.test(name)) files.set(`${folder}/${name}`, `${folder}/${name}`);
  return files;
}

/**
 * Serves the PDF engine beside the application, which loads it with its first document. The version stands in the path: browsers
 * keep these files for good, and a part of the engine refuses one of another version.
 */
export function pdfEngine(): Plugin {
  const { version } = JSON.parse(readFileSync(`${PACKAGE}/package.json`, 'utf8')) as { version: string };
  const folder = `moteur-pdf/${version}/`;
  const files = engineFiles();
  return {
    name: 'pdf-engine',
    config: () => ({ define: { 'import.meta.env.PDF_ENGINE': JSON.stringify(`/${folder}`) } }),
    configureServer(server) {
      server.middlewares.use(`/${folder}`, (request, response, next) => {
        const file = files.get(decodeURI(request.url!.replace(/^\/|\?.*/g, '')));
        if (!file) return next();
        response.setHeader('content-type', TYPES[extname(file)] ?? 'application/octet-stream');
        createReadStream(`${PACKAGE}/${file}`).pipe(response);
      });
    },
    generateBundle() {
      for (const [name, file] of files)
        this.emitFile({ type: 'asset', fileName: folder + name, source: readFileSync(`${PACKAGE}/${file}`) });
    },
  };
}
