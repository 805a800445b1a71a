/*
 * Starts a Chromium whose fake camera plays a video file, and rewrites that file with a screenshot
 * of another page as a single grey frame. Opening writes a blank picture first, so the file exists
 * before a page can ask for the camera. Closing ends the browser before it deletes the folder the
 * browser reads from.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright';
import { launchOptions } from './browser.ts';

const WIDTH = 1280;
const HEIGHT = 720;

/** A browser whose camera films what another page shows. */
export class Camera {
  readonly browser: Browser;
  private readonly folder: string;

  private constructor(browser: Browser, folder: string) {
    this.browser = browser;
    this.folder = folder;
  }

  static async open(): Promise<Camera> {
    const folder = mkdtempSync(join(tmpdir(), 'kelva-camera-'));
    const film = `--use-file-for-fake-video-capture=${join(folder, 'film.y4m')}`;
    const camera = new Camera(await chromium.launch({ ...launchOptions, args: [...launchOptions.args!, film] }), folder);
    camera.write(Buffer.alloc(WIDTH * HEIGHT, 128));
    return camera;
  }

  /** Points the camera at a page; whoever opens it from now on sees the page as it is now. */
  async film(page: Page): Promise<void> {
    const picture = (await page.screenshot()).toString('base64');
    const light = await page.evaluate(
      async ([picture, width, height]) => {
        const image = new Image();
        image.src = `data:image/png;base64,${picture}`;
        await image.decode();
        const context = new OffscreenCanvas(width, height).getContext('2d')!;
        // Fits the whole page into the frame without distortion: a 640×1440 picture gets min(2,
        // 0.5) = 0.5 and becomes 320×720 at the top left.
        const scale = Math.min(width / image.width, height / image.height);
        context.drawImage(image, 0, 0, image.width * scale, image.height * scale);
        const { data } = context.getImageData(0, 0, width, height);
        // Pixels take four bytes, red first; the green one, at offset 1, stands in for brightness.
        const light = new Uint8Array(width * height).map((_, at) => data[4 * at + 1]!);
        // One character per byte, which `latin1` turns back into the same bytes outside the page.
        return Array.from(light, byte => String.fromCharCode(byte)).join('');
      },
      [picture, WIDTH, HEIGHT] as const,
    );
    this.write(Buffer.from(light, 'latin1'));
  }

  /** One picture in grey, as YUV 4:2:0. */
  private write(light: Buffer): void {
    const head = `YUV4MPEG2 W${WIDTH} H${HEIGHT} F10:1 Ip A1:1 C420jpeg\nFRAME\n`;
    // The colour planes together take half as many bytes as the light, 460,800 for 921,600; 128
    // means no colour.
    writeFileSync(join(this.folder, 'film.y4m'), Buffer.concat([Buffer.from(head), light, Buffer.alloc(light.length / 2, 128)]));
  }

  async close(): Promise<void> {
    await this.browser.close();
    rmSync(this.folder, { recursive: true });
  }
}
