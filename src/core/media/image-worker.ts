/*
 * Draws pictures off the page's thread; a failure reaches the page as the worker's error event.
 */
import { drawImage } from './image-drawing.ts';

export type Drawing = Parameters<typeof drawImage>;

addEventListener('message', ({ data }: MessageEvent<Drawing>) => drawImage(...data).then(postMessage, reportError));
