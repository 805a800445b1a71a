import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { Plugin } from 'vite';

const PACKAGE = 'node_modules/pdfjs-dist';
const TYPES: Record<string, string> = { '.mjs': 'text/javascript', '.js': 'text/javascript' };

/**
 * Where the reading worker takes as much as a file asks for. 60 kB can unpack to 4 GB, and a browser that runs out of memory ends the
 * page, not the worker. No honest file comes near: a raw scan of A0 at 300 dpi takes 2^29 bytes, and 2^23 is the number of objects
 * at which other programs end.
 */
const LIMITS = [
  {
    before: 'for(;n<e;)n*=2;',
    check: 'if(n>("Image"===this.dict?.get?.("Subtype")?.name?2**29:2**26)){this.eof=!0;throw new RangeError("stream too long")}',
    after: 'const a=new Uint8Array(n)',
  },
  {
    before: 'const[i,o]=s;',
    check: 'if(i+o>2**23)throw new FormatError("too many objects");',
    after: 'if(!Number.isInteger(i)||!Number.isInteger(o))throw new FormatError(`Invalid XRef range',
  },
  {
    before: 'case"<<":',
    check: 'if((this.dictionaries=(this.dictionaries||0)+1)>2**20)throw new FormatError("too many dictionaries");',
    after: 'const a=new Dict(this.xref);for(',
  },
];
/** The browser's own unpacking goes past the first of them. Without it pages come as fast. */
const NOTICE = '/* Changed for Kelva: what a file can take has limits. */\nself.DecompressionStream=undefined;\n';

function contentsOf(name: string, file: string): Buffer {
  const contents = readFileSync(`${PACKAGE}/${file}`);
  if (name !== 'pdf.worker.min.mjs') return contents;
  let code = contents.toString();
  for (const { before, check, after } of LIMITS) {
    const parts = code.split(before + after);
    if (parts.length !== 2) throw new Error(`${file} is another version than the one that was limited here`);
    code = parts.join(before + check + after);
  }
  return Buffer.from(NOTICE + code);
}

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
  const revision = createHash('sha256')
    .update(JSON.stringify([LIMITS, NOTICE]))
    .digest('hex')
    .slice(0, 8);
  const folder = `moteur-pdf/${version}-${revision}/`;
  const files = engineFiles();
  return {
    name: 'pdf-engine',
    config: () => ({ define: { 'import.meta.env.PDF_ENGINE': JSON.stringify(`/${folder}`) } }),
    configureServer(server) {
      server.middlewares.use(`/${folder}`, (request, response, next) => {
        const name = decodeURI(request.url!.replace(/^\/|\?.*/g, ''));
        const file = files.get(name);
        if (!file) return next();
        response.setHeader('content-type', TYPES[extname(file)] ?? 'application/octet-stream');
        response.end(contentsOf(name, file));
      });
    },
    generateBundle() {
      for (const [name, file] of files) this.emitFile({ type: 'asset', fileName: folder + name, source: contentsOf(name, file) });
    },
  };
}
