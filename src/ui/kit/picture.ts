/** A few kilobytes can hold more pixels than a phone has memory for: drawn, such a picture would end the page. */
const PIXELS_MAX = 100_000_000;

/** Whether there is room for a picture that has loaded. Its pixels are worked out when it is seen, not before. */
export const isWithinReach = ({ naturalWidth, naturalHeight }: HTMLImageElement, most = PIXELS_MAX): boolean =>
  naturalWidth * naturalHeight <= most;

/** Pictures that are drawn from their own pixels. The others can hold scripts, or more work than a page survives. */
const SHOWABLE = /^(image\/(?!svg)|video\/|audio\/)/i;

/** A new address of a file. Opened by itself, it runs nothing. */
export const addressOf = (file: Blob): string =>
  URL.createObjectURL(SHOWABLE.test(file.type) ? file : file.slice(0, file.size, 'application/octet-stream'));

/** Whether what stands at an address can be drawn here; nothing of it is. */
export function isDrawable(src: string): Promise<boolean> {
  return new Promise(resolve => {
    const image = new Image();
    image.addEventListener('load', () => resolve(isWithinReach(image)));
    image.addEventListener('error', () => resolve(false));
    image.src = src;
  });
}
