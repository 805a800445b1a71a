/*
 * A message's work picks the reader; its result is posted back, and a rejection reaches the asker
 * as an error event.
 */
import { extraireSelonType } from './apercu-docs.ts';
import { lireEpub } from './epub.ts';
import type { Work } from './reading.ts';

const READERS: Record<Work, (blob: Blob, options: any) => Promise<unknown>> = { apercu: extraireSelonType, epub: lireEpub };

addEventListener('message', ({ data: { work, blob, options } }: MessageEvent<{ work: Work; blob: Blob; options: object }>) =>
  READERS[work](blob, options).then(postMessage, reportError),
);
