import { drawImage } from './image-drawing.ts';

export type Drawing = Parameters<typeof drawImage>;

addEventListener('message', async ({ data }: MessageEvent<Drawing>) => postMessage(await drawImage(...data)));
