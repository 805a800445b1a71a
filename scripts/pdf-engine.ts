import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { Plugin } from 'vite';

const PACKAGE = 'node_modules/pdfjs-dist';
const TYPES: Record<string, string> = { '.mjs': 'text/javascript', '.js': 'text/javascript' };

interface Limit {
  before: string;
  check: string;
  after: string;
}

/**
 * Where the reading worker takes as much as a file asks for. 60 kB can unpack to 4 GB, and a browser that runs out of memory ends the
 * page, not the worker. No honest file comes near: a raw scan of A0 at 300 dpi takes 2^29 bytes, and 2^23 is the number of objects
 * at which other programs end.
 */
const READING: Limit[] = [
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
  // What a letter or a pattern draws comes in one piece, and the page stands still while it takes it
  {
    before: 'getIR(){',
    check:
      'if(this.length&&(OperatorList.kept=(OperatorList.kept||0)+this.length)>2**16)throw new RangeError("too many operators");',
    after: 'return{fnArray:this.fnArray,',
  },
  { before: 'flush(e=!1,t=null){', check: 'OperatorList.kept=0;', after: 'this.optimizer.flush();' },
];
/**
 * Where the drawing worker takes a surface: one for each group inside another, and for each mask of a page. All that a page has at a
 * time may hold 2^28 pixels, 1 GB.
 */
const DRAWING: Limit[] = [
  {
    before: 'create(t,e){if(t<=0||e<=0)throw new Error("Invalid canvas size");',
    check: 'if((this.taken=(this.taken||0)+t*e)>2**28)throw new RangeError("too many surfaces");',
    after: 'const r=this._createCanvas(t,e);',
  },
  {
    before: 'if(e<=0||r<=0)throw new Error("Invalid canvas size");',
    check: 'this.taken+=e*r-t.width*t.height;',
    after: 't.width=e;t.height=r}',
  },
  {
    before: 'const{canvas:e}=t;if(!e)throw new Error("Canvas is not specified");',
    check: 'this.taken-=e.width*e.height;',
    after: 'e.width=e.height=0;t.canvas=null;',
  },
];
const NOTICE = '/* Changed for Kelva: what a file can take has limits. */\n';
const LIMITED: Record<string, { start: string; limits: Limit[] }> = {
  // The browser's own unpacking goes past the first limit. Without it pages come as fast
  'pdf.worker.min.mjs': { start: `${NOTICE}self.DecompressionStream=undefined;\n`, limits: READING },
  'pdf.renderer.min.mjs': { start: NOTICE, limits: DRAWING },
};

function contentsOf(name: string, file: string): Buffer {
  const contents = readFileSync(`${PACKAGE}/${file}`);
  const limited = LIMITED[name];
  if (!limited) return contents;
  let code = contents.toString();
  for (const { before, check, after } of limited.limits) {
    const parts = code.split(before + after);
    if (parts.length !== 2) throw new Error(`${file} is another version than the one that was limited here`);
    code = parts.join(before + check + after);
  }
  return Buffer.from(limited.start + code);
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
  const revision = createHash('sha256').update(JSON.stringify(LIMITED)).digest('hex').slice(0, 8);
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
