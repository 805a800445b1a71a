/*
 * Puts two people on phones into calls that are disturbed: by a refusal in the middle of an offer,
 * a lost connection, a late permission, a camera that goes away or a dialog that was open. Both
 * sign up once and stay on the same two pages, with their chat open, through all tests. A test
 * therefore has to hang up and wait for `idle` before it ends, because the next one starts a call
 * from there. Buttons are pressed as a person would, while `isNow` and `received` read the state
 * and the media behind them.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let ana: Page;
let bo: Page;
let toAna: string;
let toBo: string;
beforeAll(async () => {
  const people = await Promise.all([Visitor.arrive(browser, server, PHONE), Visitor.arrive(browser, server, PHONE)]);
  await Promise.all(people.map((person, index) => person.signUp(['Ana', 'Bo'][index]!)));
  await introduce(...(people as [Visitor, Visitor]));
  const both = await Promise.all(people.map(async person => ({ id: await person.online(), page: person.page })));
  // Ana is the one who gives way when two offers cross
  const [first, second] = both.toSorted((one, other) => (one.id > other.id ? -1 : 1));
  // The larger id comes first: of "k2" and "k7", "k7" becomes `ana`, even if that visitor signed
  // up as Bo. From here on the two names stand for the roles, not for what was typed on the entry
  // screen.
  [ana, toAna, bo, toBo] = [first!.page, first!.id, second!.page, second!.id];
  await ana.evaluate(id => kelvo.ui!.openChatWithContact(id), toBo);
  await bo.evaluate(id => kelvo.ui!.openChatWithContact(id), toAna);
});

/**
 * Takes pictures only if SHOTS names a folder; otherwise it returns without touching the page.
 */
const shot = async (name: string) => {
  if (process.env.SHOTS) await bo.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
};
/**
 * `tap` works only in a context with touch, which `PHONE` provides. The exact name keeps a longer
 * label that contains it from matching too.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).tap();
/**
 * The function runs in the browser and cannot see variables of the test, so the state is passed in
 * as an argument.
 */
const isNow = (page: Page, state: string) => page.waitForFunction(state => kelvo.ui!.calls.state === state, state);

test('who was refused while reading a large offer is still reached by calls, and by what is written during a break', async () => {
  await ana.click('#btn-call');
  await isNow(bo, 'ringing');
  await ana.evaluate(() => {
    const own = RTCPeerConnection.prototype;
    const { setRemoteDescription } = own;
    // Stands in for a single call: it puts the original back, notes in `reads` that Ana has begun
    // to take in a description, and goes on as usual. The refusal further down can thus wait until
    // she has started.
    own.setRemoteDescription = function (...given: unknown[]) {
      own.setRemoteDescription = setRemoteDescription;
      (globalThis as any).reads = true;
      return setRemoteDescription.apply(this, given as any);
    };
  });
  await bo.evaluate(async to => {
    const { app, ui } = kelvo;
    const callId = ui!.calls.callId!;
    const pc = new RTCPeerConnection();
    // Each transceiver adds a section to the description, so 90 of them make an offer that takes
    // longer to read. It is sent under the id of the call that is already ringing.
    for (let line = 0; line < 90; line++) pc.addTransceiver('audio');
    const { sdp } = await pc.createOffer();
    await app.sendCall(to, { action: 'offer', callId, sdp });
  }, toAna);
  await ana.waitForFunction(() => (globalThis as any).reads);
  await bo.evaluate(() => {
    const { app, ui } = kelvo;
    return app.net!.api('/api/call/decline', { method: 'POST', body: { callId: ui!.calls.callId }, token: app.token });
  });
  await Promise.all([isNow(ana, 'idle'), isNow(bo, 'idle')]);

  await ana.context().setOffline(true);
  // Going offline is not relied on to end a socket that is already open, so it is dropped by hand.
  await ana.evaluate(() => kelvo.app.net!._dropSocket(kelvo.app.net!.ws));
  await bo.evaluate(() => {
    // `send` now reports failure without sending anything, so what Bo writes has to reach Ana
    // another way. Nothing in these tests puts the old one back.
    kelvo.app.peers!.send = () => false;
  });
  await bo.click('#btn-call');
  await press(bo, 'Annuler');
  await isNow(bo, 'idle');
  await bo.fill('#composer-input', 'Tu es là ?');
  await bo.keyboard.press('Enter');
  // Ana may return only after the message counts as sent; otherwise it could reach her without
  // having been written during the break.
  await bo.waitForFunction(() => kelvo.app.messagesOf(kelvo.ui!.chat!.chatId!).at(-1)?.state === 'sent');
  await ana.context().setOffline(false);
  await ana.locator('#messages .bubble__texte', { hasText: 'Tu es là ?' }).waitFor();

  // After a refused call and one that was cancelled in her absence, a new one must still ring.
  await bo.click('#btn-call');
  await isNow(ana, 'ringing');
  await press(bo, 'Annuler');
  await Promise.all([isNow(ana, 'idle'), isNow(bo, 'idle')]);
});

/** Holds back what the page captures from now on, as a person does who has not allowed it yet; answers how to allow it. */
async function holdDevices(page: Page): Promise<() => Promise<void>> {
  // The function set on `mediaDevices` hides the one of the prototype, which it calls once `allow`
  // has resolved the promise. The promise stays resolved, so later captures on this page pass
  // without a wait.
  await page.evaluate(() => {
    const { mediaDevices } = navigator;
    const isAllowed = new Promise<void>(allow => Object.assign(globalThis, { allow }));
    mediaDevices.getUserMedia = async wanted => {
      await isAllowed;
      return MediaDevices.prototype.getUserMedia.call(mediaDevices, wanted);
    };
  });
  return () => page.evaluate(() => (globalThis as any).allow());
}

/** What has come from the other one: packets of sound, more than silence, pictures. */
const received = (page: Page) =>
  page.evaluate(async () => {
    const [link] = (kelvo.ui!.calls as any).peers.values();
    const streams = [...(await link.pc.getStats()).values()].filter(({ type }) => type === 'inbound-rtp');
    const [audio, video] = ['audio', 'video'].map(kind => streams.find(one => one.kind === kind));
    // A missing stream gives `undefined`, and a comparison with that is false, so polling can
    // begin before anything arrives. The numbers add up from the start of the stream: 51 packets
    // with an energy of 0 mean `packets` true and `sound` false, that is, silence so far.
    return { packets: audio?.packetsReceived > 50, sound: audio?.totalAudioEnergy > 0.001, pictures: video?.framesDecoded > 5 };
  });

test('who presses "Micro" and "Caméra" right after answering is neither heard nor seen, until each is pressed again', async () => {
  // The devices have to be held before the call, so that both buttons are pressed while nothing
  // has been captured yet.
  const allow = await holdDevices(bo);
  await ana.click('#btn-video');
  await press(bo, 'Accepter');
  await press(bo, 'Micro');
  await press(bo, 'Caméra');
  await allow();
  await Promise.all([isNow(ana, 'connected'), isNow(bo, 'connected')]);
  const tile = ana.locator('.call-tile[data-peer]');
  await expect.poll(() => received(ana)).toMatchObject({ packets: true, pictures: true });
  // Asked only after more than 50 packets have come, so the silence is not just a stream that has
  // yet to begin. Pictures arrive as well, which is why the class of the tile has to tell that the
  // camera is off.
  expect(await received(ana)).toMatchObject({ sound: false });
  await tile.and(ana.locator('.is-audio-only')).waitFor();
  await press(bo, 'Micro');
  await expect.poll(() => received(ana)).toMatchObject({ sound: true });
  // The microphone alone came back; the camera waits for its own press.
  expect(await tile.getAttribute('class')).toContain('is-audio-only');
  await press(bo, 'Caméra');
  await tile.and(ana.locator(':not(.is-audio-only)')).waitFor();
  await press(bo, 'Raccrocher');
  await isNow(ana, 'idle');
});

test('a camera that is unplugged gives way to the avatar, and one press brings another one', async () => {
  await ana.click('#btn-video');
  await press(bo, 'Accepter');
  const tile = ana.locator('.call-tile[data-peer]');
  // A locator searches anew at each use, so this one serves before the camera goes away and after
  // another has come.
  const picture = tile.and(ana.locator(':not(.is-audio-only)'));
  await picture.waitFor();
  await bo.evaluate(() => {
    // As the browser tells of it
    const [camera] = (kelvo.ui!.calls as any).localStream.getVideoTracks();
    // A track stopped by code fires no `ended`, unlike one whose device disappears, so the event
    // is sent separately.
    camera.stop();
    camera.dispatchEvent(new Event('ended'));
  });
  await tile.and(ana.locator('.is-audio-only')).waitFor();
  await press(bo, 'Caméra');
  await picture.waitFor();
  await press(bo, 'Raccrocher');
  await isNow(ana, 'idle');
});

test('a dialog that was open is back after the call, with what had been typed, and not in front of its buttons', async () => {
  await bo.evaluate(() => kelvo.ui!.openAddContact(''));
  const note = bo.getByRole('dialog').getByRole('textbox').last();
  await note.fill('Bonjour, nous étions');
  await ana.click('#btn-call');
  await shot('ringing');
  await press(bo, 'Accepter');
  await Promise.all([isNow(ana, 'connected'), isNow(bo, 'connected')]);
  await shot('answered');
  expect(await note.isVisible()).toBe(false);
  await press(bo, 'Plus d’options');
  await shot('options');
  await bo.locator('.sheet-item', { hasText: 'Périphériques' }).tap();
  await bo.getByRole('dialog', { name: 'Options de l’appel' }).waitFor();
  await bo.keyboard.press('Escape');
  await press(bo, 'Raccrocher');
  await isNow(ana, 'idle');
  await shot('over');
  // The keys go to whatever has the focus. The words end up in the note only if the dialog has
  // taken the focus back, with the caret behind the text from before the call.
  await bo.keyboard.type(' ensemble');
  expect(await note.inputValue()).toBe('Bonjour, nous étions ensemble');

  // Only what belongs to the fullscreen element can be seen and touched. `tap` waits until the
  // button can really be hit, so the ringing call has to make itself reachable.
  await bo.evaluate(() => document.getElementById('messages')!.requestFullscreen()); // as a film is watched
  await ana.click('#btn-call');
  await press(bo, 'Refuser');
  await isNow(ana, 'idle');
});
