/*
 * Builds the media section from messages put straight into an App and checks what it lists, in
 * which order, and what a press does. Reading an attachment is mocked, first as absent and then as
 * present, so the same button is seen to refuse and later to save.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../tests/support/eventually.ts';
import { App } from '../../core/store/store.ts';
import type { Message } from '../../core/store/types.ts';
import { $$, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { buildMediaSection } from './group.ts';

afterEach(() => {
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

const app = new App();
/**
 * The number n goes into the id and the file name, so the order on screen can be read from the
 * titles.
 */
const message = (kind: string, n: number, more: Partial<Message> = {}) =>
  ({
    id: `${kind}${n}`,
    chatId: 'c',
    kind,
    attachment: { id: `a${n}`, name: `${kind}-${n}.bin`, size: 2048 },
    ...more,
  }) as Message;
const build = (messages: Message[]) => {
  app.messages.set('c', messages);
  return buildMediaSection({ app } as Ui, 'c');
};

test('the newest 24 of 30 images are shown, and a file that is not on the device is not offered as one', async () => {
  document.body.append(el('div', { id: 'toasts' }));
  const images = Array.from({ length: 30 }, (_, n) => message('image', n));
  // Null stands for an attachment that is not on the device.
  const get = vi.spyOn(app, 'getAttachmentBlob').mockResolvedValue(null);
  const section = build([...images, message('file', 1), message('file', 2, { deleted: true })]);
  document.body.append(section);
  expect($$('h3', section).map(({ textContent }) => textContent)).toEqual(['Images (30)', 'Fichiers (1)']);
  const buttons = $$<HTMLButtonElement>('button', section);
  // Indices 29 down to 6 are expected: the newest comes first and the six oldest are left out. The
  // deleted second file does not appear, nor does it count in the heading.
  expect(buttons.map(({ title }) => title.split(' · ')[0])).toEqual([
    ...Array.from({ length: 24 }, (_, n) => `image-${29 - n}.bin`),
    'file-1.bin',
  ]);
  buttons[0]!.click();
  buttons.at(-1)!.click();
  await eventually(() =>
    expect($$('.toast').map(({ textContent }) => textContent)).toEqual([
      'Image indisponible sur cet appareil',
      'Fichier indisponible sur cet appareil',
    ]),
  );

  const saved: string[] = [];
  // Catches the click on the download link, so nothing is really saved and its file name is kept.
  // Buttons are not affected, as only the anchor prototype is replaced.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(this.download);
  });
  get.mockResolvedValue(new Blob(['here']));
  buttons.at(-1)!.click();
  await eventually(() => expect(saved).toEqual(['file-1.bin']));
});

test('a conversation without media says so; one with voice notes alone says nothing', () => {
  expect(build([]).textContent).toBe('Aucun média dans cette conversation.');
  // A voice note counts as media, so the empty notice is absent, but neither group draws it.
  expect(build([message('voice', 1)]).textContent).toBe('');
});
