/*
 * Changes one visitor's profile photo several times and checks what the other's chat list shows
 * for him. Ordinary pictures must appear as a photo, while one that is too slow to draw or too
 * large must give way to his letters. Ordinary and excessive pictures alternate, so a refusal must
 * not stick to the contact, yet it must hold after a reload.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { eventually } from './support/eventually.ts';
import { square } from './support/square.ts';
import { browser, server } from './support/stage.ts';
import { introduce, Visitor } from './support/visitor.ts';

const png = (side: number) => `data:image/png;base64,${square(side).toString('base64')}`;

/** A drawing that calculates for as long as somebody looks at it. */
const noise =
  '<feTurbulence baseFrequency="0.9" numOctaves="1000"/>' + '<feMorphology operator="dilate" radius="90"/>'.repeat(200);
/**
 * Two hundred filters are chained after the noise, so all of them have to be computed over the
 * picture before anything can be painted.
 */
const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="900" height="900"><filter id="f">${noise}</filter><rect width="900" height="900" filter="url(#f)"/></svg>`;
const SLOW = `data:image/svg+xml;base64,${Buffer.from(drawing).toString('base64')}`;

test('a friend who changes his photo for one that no page survives is shown by his letters', async () => {
  const [ana, ben] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server)];
  await ana.signUp('Ana');
  const id = await ben.signUp('Ben');
  await introduce(ana, ben);
  await ben.page.evaluate(id => kelvo.app.sendText(kelvo.app._ensureDmChat(id).id, 'Salut'), await ana.online());

  const face = '#list-body .row__avatar .avatar';
  const looks = () =>
    ana.page.evaluate(face => {
      const avatar = document.querySelector(face);
      const image = avatar?.querySelector('img');
      // Without an image the avatar's text is the answer, 'BE' for Ben; an image not loaded or
      // still hidden counts as waiting.
      if (!image) return avatar?.textContent;
      return image.complete && getComputedStyle(image).visibility === 'visible' ? 'photo' : 'waiting';
    }, face);
  const becomes = async (photo: string, look: string) => {
    await ben.page.evaluate(avatar => kelvo.app.setProfile({ avatar }), photo);
    // Waits until the new photo has reached Ana, because the look left by the previous one could
    // otherwise pass the check too early.
    await ana.page.waitForFunction(([id, photo]) => kelvo.app.contacts.get(id!)?.avatar === photo, [id, photo]);
    await eventually(async () => expect(await looks()).toBe(look));
  };
  await becomes(png(64), 'photo');
  await becomes(SLOW, 'BE');
  await becomes(png(64), 'photo');
  // A side of 22,000 makes 484 million pixels, nearly 2 GB once decoded at four bytes each,
  // however small the file.
  await becomes(png(22_000), 'BE');
  await ana.page.reload();
  await ana.online();
  await eventually(async () => expect(await looks()).toBe('BE'));
  // And it goes on drawing
  await ana.page.evaluate(() => new Promise(requestAnimationFrame));
});
