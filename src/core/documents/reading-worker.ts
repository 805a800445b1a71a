import { extraireSelonType } from './apercu-docs.ts';
import type { Work } from './reading.ts';

type Reader = (blob: Blob, options: any) => Promise<unknown>;

const READERS: Partial<Record<Work, Reader>> = { apercu: extraireSelonType };

addEventListener('message', ({ data: { work, blob, options } }: MessageEvent<{ work: Work; blob: Blob; options: object }>) =>
  READERS[work]!(blob, options).then(postMessage, reportError),
);
