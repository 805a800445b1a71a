/*
 * Draws conversations with photos, sounds, PDFs and disguised files, and checks what stands on the
 * screen. The tests share one screen: `say` adds a message, `db.putFile` stores its bytes under
 * the attachment's id, and `draw` renders the list. Since bytes are read asynchronously, what
 * depends on them is awaited with `eventually`, while checks right after `draw` concern the first
 * rendering. Several tests address `messages` from index 0 and therefore need a list that starts
 * empty.
 */
import { expect, test, vi } from 'vitest';
import { BEN, conversationScreen, ME } from '../../../tests/support/conversation-screen.ts';
import { eventually } from '../../../tests/support/eventually.ts';
import { pdf, textPage } from '../../../tests/support/pdf.ts';
import type { Attachment, Message } from '../../core/store/types.ts';
import { db } from '../../core/transport/db.ts';
import { $, $$, closeTopModal } from '../kit/dom.ts';
import { photoRoom } from './attachments.ts';

const { app, view, messages, say: sayPlain, draw } = conversationScreen();

/**
 * Never set back, so no two tests share an attachment id and with it stored bytes.
 */
let made = 0;
/** A photo of Ben's, or whatever the fields make of it. */
function say(fields: Partial<Message>, file: Partial<Attachment> | null = {}): Message {
  // Leaving `file` out makes a photo, null makes a message without attachment. Given fields are
  // spread last and win over the defaults.
  const id = `att_${++made}`;
  const attachment = file && ({ id, name: 'a.jpg', mime: 'image/jpeg', size: 1, ...file } as Attachment);
  return sayPlain({ kind: 'image', reactions: {}, attachment, ...fields });
}

/** Silence, as a file that a browser plays. */
function sound(seconds = 170): Blob {
  // One byte per sample: 170 seconds at 8000 make 1,360,000 bytes. Samples of eight bits are
  // unsigned, so silence is the middle value 128 and not 0.
  const rate = 8000;
  const long = (value: number) => new Uint8Array(new Uint32Array([value]).buffer);
  const format = [long(16), new Uint8Array([1, 0, 1, 0]), long(rate), long(rate), new Uint8Array([1, 0, 8, 0])];
  const samples = new Uint8Array(rate * seconds).fill(128);
  const parts = ['RIFF', long(36 + samples.length), 'WAVEfmt ', ...format, 'data', long(samples.length), samples];
  return new Blob(parts, { type: 'audio/wav' });
}

// The scale comes from the longer need: 4000 × 3000 shrinks by 0.07 to 280 × 210. Extreme shapes
// and tiny pictures are held at the bounds, 120 to 280 wide and 120 to 340 high, and unknown sizes
// get the room of a 4:3 photo.
test.each([
  [{ width: 4000, height: 3000 }, [280, 210]],
  [{ width: 1, height: 1_000_000 }, [120, 340]],
  [{ width: 1_000_000, height: 1 }, [280, 120]],
  [{ width: 40, height: 40 }, [120, 120]],
  [{ width: null, height: null }, [280, 210]],
])('a photo of %j has the room %j before its bytes come', (size, room) => {
  expect(Object.values(photoRoom(size))).toEqual(room);
});

test('a film plays on while messages come, its own message changes, and it joins a stack', async () => {
  const msg = say({ kind: 'file', senderId: ME }, { name: 'chant.wav', mime: 'audio/wav', groupe: 'g' });
  await db.putFile(msg.attachment!.id, sound(), { name: '', mime: 'audio/wav', size: 1 });
  draw();
  // Until the player has its address the lookup gives null and the attempt throws, so it is tried
  // again.
  const player = await eventually(() =>
    $<HTMLAudioElement>('.attach-audio[src]')!
      .play()
      .then(() => $<HTMLAudioElement>('.attach-audio')!),
  );
  const pause = vi.fn();
  // Taking a playing element out of the document can pause it. The listener notices that even if
  // it plays again by the time of the next check.
  player.addEventListener('pause', pause);
  // A player that is stuck also says it isn't paused, so its time has to move on after the redraw
  // as well.
  const isPlaying = async () => {
    draw();
    const { currentTime } = player;
    expect([$('.attach-audio'), player.paused]).toEqual([player, false]);
    await eventually(() => expect(player.currentTime).toBeGreaterThan(currentTime));
  };
  say({ kind: 'text', text: 'Écoute' }, null);
  await isPlaying();
  Object.assign(msg, { state: 'read', receipts: { [BEN]: 'read' }, reactions: { '👍': [BEN] } });
  await isPlaying();
  // Another object with the same id: the element has to be found again by the id, not by the
  // object.
  messages[0] = { ...msg }; // the store has read it again
  await isPlaying();
  // The text between them would keep the two files apart; without it the PDF follows the sound
  // and, having the same `groupe`, joins it.
  messages.pop();
  say({ kind: 'file', senderId: ME }, { name: 'paroles.pdf', mime: 'application/pdf', groupe: 'g' });
  await isPlaying();
  expect($$('.galerie-fichiers .attach-file').length).toBe(2);
  expect(pause).not.toHaveBeenCalled();
});

test('what calls itself a picture and is none is a file like others, and its address runs nothing', async () => {
  const page = '<svg xmlns="http://www.w3.org/2000/svg"><script>parent.stolen = 1</script></svg>';
  // One comes from each side, so own and received files are both covered, and the two senders keep
  // them from forming a stack.
  for (const mime of ['image/svg+xml', 'text/html']) {
    const { attachment } = say({ senderId: mime === 'text/html' ? ME : BEN }, { name: 'x.jpg', mime });
    await db.putFile(attachment!.id, new Blob([page], { type: mime }), { name: '', mime, size: 1 });
  }
  draw();
  await eventually(() => expect($$('.attach-img').length).toBe(0));
  expect($$('.attach-file__meta > strong').map(name => name.textContent)).toEqual(['x.jpg', 'x.jpg']);
  // The type of the blob behind an object URL decides whether a browser would render it as a page,
  // so the type is read back from the address itself.
  for (const url of view.objectUrls.values()) expect((await (await fetch(url)).blob()).type).toMatch(/octet-stream|wav/);
});

test('a small file with more pixels than a phone has memory for is never seen as a picture', async () => {
  // The stored picture is only 4 × 3. The faked getters make it report 400 million pixels without
  // anything of that size being decoded.
  vi.spyOn(HTMLImageElement.prototype, 'naturalWidth', 'get').mockReturnValue(20_000);
  vi.spyOn(HTMLImageElement.prototype, 'naturalHeight', 'get').mockReturnValue(20_000);
  const picture = await new OffscreenCanvas(4, 3).getContext('2d')!.canvas.convertToBlob();
  await db.putFile(say({}, { mime: 'image/png' }).attachment!.id, picture, { name: '', mime: 'image/png', size: 1 });
  draw();
  // Checked before anything is awaited: the image element exists already but must stay hidden
  // until its size is known.
  expect($('.attach-img')!.checkVisibility({ visibilityProperty: true })).toBe(false);
  await eventually(() => expect([$('.attach-img'), $('.attach-file strong')!.textContent]).toEqual([null, 'a.jpg']));
});

test('photos that come one after the other form an album without being read again', async () => {
  const picture = await new OffscreenCanvas(4, 3).getContext('2d')!.canvas.convertToBlob();
  const shown: Element[] = [];
  for (let n = 0; n < 6; n++) {
    const { attachment } = say({}, { mime: 'image/png' });
    await db.putFile(attachment!.id, picture, { name: '', mime: 'image/png', size: 1 });
    draw();
    // Waits for the image of this round to have its address before the next photo comes.
    const last = await eventually(() => {
      const image = $$('.attach-img[src]')[n]!;
      expect(image).toBeDefined();
      return image;
    });
    shown.push(last);
    expect($$('.attach-img')).toEqual(shown);
    // An image that had been built anew would leave its predecessor outside the document, and this
    // would tell.
    expect(shown.every(image => image.isConnected)).toBe(true);
  }
  // Six photos are more than four tiles, which gives three columns and a count of 6 − 4 = 2.
  expect($('.galerie-groupe')!.dataset).toMatchObject({ colonnes: '3', plus: '2' });
});

/**
 * Minutes count from noon, local time, so midnight lies at 720. A `file` left out becomes a plain
 * photo through the default of `say`.
 */
const photos = (...given: [minutes: number, fields?: Partial<Message>, file?: Partial<Attachment>][]) => {
  const start = new Date(2026, 2, 10, 12).getTime();
  for (const [minutes, fields, file] of given) say({ ts: start + minutes * 60_000, ...fields }, file);
};
/** The sizes of the bubbles, in order. */
const bubbles = () => $$('#messages .msg').map(bubble => $$('.galerie-item', bubble).length || 1);

// With a window of 2 minutes, a gap of exactly 2 still joins and 2.1 does not. A shared `groupe`
// overrides both time and day: minute 800 is past midnight and still joins, while 'h' one minute
// later stands alone. Words on a later photo or an answer break the row, which is why the photo
// after the answer is alone too.
test.each<[string, [number, Partial<Message>?, Partial<Attachment>?][], number[]]>([
  ['within 2 minutes', [[0], [2]], [2]],
  ['further apart', [[0], [2.1]], [1, 1]],
  [
    'of one batch, over midnight',
    [
      [0, {}, { groupe: 'g' }],
      [800, {}, { groupe: 'g' }],
      [801, {}, { groupe: 'h' }],
    ],
    [2, 1],
  ],
  ['the words of the first are the album’s', [[0, { text: 'Ici' }], [1], [1.5, { text: 'Là' }]], [2, 1]],
  ['an answer stands alone', [[0], [1, { replyTo: { id: 'm', text: '', senderId: ME } }], [2]], [1, 1, 1]],
  ['of two people', [[0], [1, { senderId: ME }]], [1, 1]],
])('photos that stand together: %s', (_name, given, sizes) => {
  photos(...given);
  draw();
  expect(bubbles()).toEqual(sizes);
});

test('5,000 photos under one name fill no screen; the list ends at no album’s middle', () => {
  // One batch of 5,000 is cut into albums of 100. At most 500 tiles means five albums on the
  // screen, and each must be whole, so the list may begin only between two of them.
  for (let n = 0; n < 5000; n++) say({ ts: 1_700_000_000_000 }, { groupe: 'g' });
  view._renderMessages(true);
  expect($$('.galerie-item').length).toBeLessThanOrEqual(500);
  expect($$('.msg--album').every(album => $$('.galerie-item', album).length === 100)).toBe(true);
});

test('a like on an album is given once and taken back at once, whoever else likes it', async () => {
  photos([0], [0], [0]);
  // Only the third piece has Ben's like; the chip has to gather people over all pieces.
  messages[2]!.reactions = { '👍': [BEN] };
  // Toggles the own like as a store would, redraws at once and then takes 20 ms, so that the
  // second press falls while some pieces are still without it.
  const react = vi.spyOn(app, 'react').mockImplementation(async (_chatId, id, emoji) => {
    const msg = messages.find(message => message.id === id)!;
    const people = msg.reactions![emoji] ?? [];
    msg.reactions = { [emoji]: people.includes(ME) ? people.filter(person => person !== ME) : [...people, ME] };
    draw();
    await new Promise(resolve => setTimeout(resolve, 20));
  });
  draw();
  // Looked up each time, because a redraw may have replaced the element.
  const chip = () => $('.reaction')!;
  expect([chip().textContent, chip().ariaPressed]).toEqual(['👍 1', 'false']);
  chip().click();
  await eventually(() => expect([chip().textContent, chip().ariaPressed]).toEqual(['👍 2', 'true']));
  chip().click(); // not all pieces have it yet
  // Three calls give the like and three take it back. Had the second press not waited for the
  // first, it would have found the like on fewer pieces and made fewer calls.
  await eventually(() => expect(react).toHaveBeenCalledTimes(6));
  expect([chip().textContent, chip().ariaPressed]).toEqual(['👍 1', 'false']);
});

test('a selection marks photos by a press, keeps the others quiet, and ends with the last mark or the conversation', async () => {
  // The first two photos form an album and the third, nine minutes later, stands alone: marking
  // has to work in both.
  photos([0], [0], [9]);
  say({ kind: 'text', text: 'Salut' }, null);
  draw();
  view._entrerSelectionMedia(messages[0]!);
  draw();
  const open = vi.spyOn(view, '_ouvrirMediaDuFil');
  const marked = () => view._messagesSelectionnes().map(msg => messages.indexOf(msg));
  // One press goes to the mark and the next to the photo itself. Both select, neither opens the
  // viewer, and the text message gets no mark.
  $$('.msg__select')[1]!.click();
  $$('.is-selectable')[2]!.click();
  expect([marked(), $('.media-selection-bar__compte')!.textContent]).toEqual([[0, 1, 2], '3 sélectionné(s)']);
  expect([$$('.is-selected').length, $$('.msg__select').length, open.mock.calls.length]).toEqual([3, 3, 0]);
  // Taking off the last mark ends the selection without any other step.
  for (const mark of $$('.msg__select')) mark.click();
  draw();
  expect([$('.media-selection-bar'), $('.msg__select'), view._selectionMedia]).toEqual([null, null, null]);
  view._entrerSelectionMedia(messages[0]!);
  view.close();
  expect($('.media-selection-bar')).toBeNull();
});

test('what leads to a photo that its album does not show leads to the album; the reader keeps a place beside it', async () => {
  // Nine photos within one minute make one album, and the sixty texts after it push it out of
  // view.
  photos(...Array.from({ length: 9 }, (_, at): [number] => [at / 9]));
  for (let n = 0; n < 60; n++) say({ kind: 'text', text: `Message ${n}` }, null);
  draw();
  view._flashMessage(messages[7]!.id, 'instant');
  const album = $('.msg--album')!;
  // A wide screen shows all nine
  const shown = $('.galerie-plus')!.checkVisibility() ? album : $$('.galerie-item')[7]!;
  expect($('.is-highlight')).toBe(shown);
  const list = $('#messages')!;
  const [top, frame] = [album.getBoundingClientRect(), list.getBoundingClientRect()];
  expect(top.bottom > frame.top && top.top < frame.bottom).toBe(true);
  view._updateScrollDown();
  // A hidden element measures as zero, so a mark at 0 would be a place taken from a tile that
  // isn't shown.
  expect(view._drawing.marks.every(({ top }) => top !== 0)).toBe(true);
});

test('a PDF shows its first page, also after the list was drawn again, and a press opens it', async () => {
  const file = pdf([textPage('Compte rendu')]);
  const msg = say({ kind: 'file' }, { name: 'cr.pdf', mime: 'application/pdf', size: file.size });
  // Holds the same small file and only claims 9 MiB: the stated size alone has to keep it from
  // getting a preview.
  const large = say({ kind: 'file' }, { name: 'atlas.pdf', mime: 'application/pdf', size: 9 * 2 ** 20 });
  for (const { attachment } of [msg, large])
    await db.putFile(attachment!.id, file, { name: '', mime: 'application/pdf', size: 1 });
  draw();
  await eventually(() => expect($('.attach-file__apercu > img')).not.toBeNull());
  const page = $('.attach-file__apercu > img');
  Object.assign(msg, { reactions: { '👍': [BEN] } });
  draw();
  // A single image, still the one from before: the redraw made no second page, and the large file
  // has none.
  expect($$('.attach-file__apercu > img')).toEqual([page]);
  $('.attach-file[data-type="pdf"]')!.click();
  await eventually(() => expect($('.apercu-document h2')?.textContent).toBe('cr.pdf'));
  closeTopModal();
});
