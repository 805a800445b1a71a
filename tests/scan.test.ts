/*
 * Shows a drawn contact link to a fake camera and follows a newly signed-up phone from the compose
 * button through the scanner to the form, which must come up with the id filled in.
 */
import { expect, test } from 'vitest';
import { qrSvg } from '../src/ui/account/qr.ts';
import { openBrowser } from './support/browser.ts';
import { Camera } from './support/camera.ts';
import { TestServer } from './support/server.ts';
import { PHONE, Visitor } from './support/visitor.ts';

test('a phone filming the code on a screen is led to the contact', async () => {
  const [server, screens, camera] = [await TestServer.start(), await openBrowser(), await Camera.open()];
  try {
    const screen = await screens.newPage();
    await screen.setContent(qrSvg('https://kelva.test/#add=kl-WXYZ-6789', { size: 220 }));
    await camera.film(screen);
    // The phone arrives in the camera's browser, not the one showing the code, with camera access
    // granted beforehand so that no prompt halts the scan.
    const phone = await Visitor.arrive(camera.browser, server, { ...PHONE, permissions: ['camera'] });
    await phone.signUp('Ana');
    await phone.page.click('#btn-compose');
    await phone.page.click('text=Scanner un QR code');
    await phone.page.waitForSelector('.dialog-form');
    // Only the part after "#add=" lands in the field, not the whole link.
    expect(await phone.page.inputValue('.dialog-form input')).toBe('kl-WXYZ-6789');
    expect(phone.complaints).toEqual([]);
  } finally {
    await Promise.all([server.stop(), screens.close(), camera.close()]);
  }
});
