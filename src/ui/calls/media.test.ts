/*
 * Runs calls between simulated phones of two people and checks what becomes of microphone and
 * camera when access is refused, comes late or changes during the call. Each phone gets the real
 * media methods of CallManager, while getUserMedia is intercepted so that a test can refuse a
 * request or hold it back. Other tests feed signals straight into a phone to check which word
 * about a person's devices holds. The phones, the page and the mocks are set up and cleared around
 * each test, so none may rely on what an earlier one left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Phone } from '../../../tests/support/phones.ts';
import { $$, el } from '../kit/dom.ts';
import { CallManager } from './call.ts';
import { pause } from './clock.ts';

const EVERYBODY = ['ana', 'ben'];
/**
 * Methods copied from CallManager onto each phone, where they take precedence over whatever Phone
 * has under the same name.
 */
const REAL = ['_openMedia', '_preparerMediaPourDecrochage', '_startMicWatch'] as const;

let ana: Phone;
let ben: Phone;
beforeEach(() => {
  document.body.replaceChildren(el('div', { id: 'call-root' }), el('div', { id: 'toasts' }));
  // Emptied before new phones are made, because the cleanup ends the call of everyone in this
  // list.
  Phone.all = [];
  [ana, ben] = EVERYBODY.map(id => Phone.of(id, EVERYBODY)) as [Phone, Phone];
  for (const phone of [ana, ben]) for (const name of REAL) (phone as any)[name] = CallManager.prototype[name];
});
afterEach(() => {
  // The phones end their calls while the mocks of the test still stand; the mocks are taken away
  // afterwards.
  for (const phone of Phone.all) phone._teardown('local');
  vi.restoreAllMocks();
});

const toasts = () => $$('.toast').map(({ textContent }) => textContent);
const { mediaDevices } = navigator;
const refuse = (name: string, constraint?: string) => Object.assign(new DOMException('no', name), { constraint });

/** Lets each request be answered as a person or a device would. */
function devices(answer: (wanted: MediaStreamConstraints, open: () => Promise<MediaStream>) => Promise<MediaStream>) {
  // Bound before the spy is set, so that open() reaches the former function. Looked up later, it
  // would be the spy, calling itself without end.
  const getUserMedia = mediaDevices.getUserMedia.bind(mediaDevices);
  return vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation(wanted => answer(wanted!, () => getUserMedia(wanted)));
}

test('a refused camera leaves a call with sound, a refused microphone one to listen to, both leave none', async () => {
  // A refusal is not worth another try, so exactly two requests are made: one for the microphone
  // and one for the camera.
  const asked = devices((wanted, open) => (wanted.video ? Promise.reject(refuse('NotAllowedError')) : open()));
  await ana.callFriend(ben, true);
  expect([ana.state, ana.video, ana.muted, asked.mock.calls.length]).toEqual(['inviting', false, false, 2]);
  expect(toasts().at(-1)).toMatch(/^Caméra inaccessible : autorisation refusée — .* caméra — l’appel continue en audio\.$/);
  await ana.hangup();

  // Without this, the next devices() would wrap the present spy, and the camera would still be
  // refused.
  asked.mockRestore();
  const without = devices((wanted, open) => (wanted.audio ? Promise.reject(refuse('NotFoundError')) : open()));
  await ana.callFriend(ben, true);
  expect([ana.state, ana.video, ana.muted]).toEqual(['inviting', true, true]);
  // There is no audio track to unmute, so the press changes nothing.
  ana.toggleMute();
  expect(ana.muted).toBe(true);
  await ana.hangup();

  without.mockImplementation(() => Promise.reject(refuse('NotReadableError')));
  ana.said.length = 0;
  await ana.callFriend(ben, true);
  // Nothing was said to anyone: the call is given up before an invitation goes out.
  expect([ana.state, ana.said]).toEqual(['idle', []]);
  expect(toasts().at(-1)).toBe('Aucun périphérique audio ou vidéo n’a pu être ouvert : l’appel est annulé.');
});

test('a camera that cannot do what is wished is taken as it is', async () => {
  const wishes: unknown[] = [];
  devices((wanted, open) => {
    if (!wanted.video) return open();
    wishes.push(wanted.video);
    // Both wishes with a size fail and only the bare true is granted, which makes three attempts
    // with true as the last.
    return wanted.video === true ? open() : Promise.reject(refuse('OverconstrainedError', 'width'));
  });
  await ana.callFriend(ben, true);
  expect([wishes.length, wishes.at(-1), ana.localStream!.getVideoTracks().length]).toEqual([3, true, 1]);
});

test('what a person allows after the call has ended is closed again', async () => {
  const opened: MediaStream[] = [];
  let allow = () => {};
  const allowed = new Promise<void>(resolve => {
    allow = resolve;
  });
  const asked = devices(async (_, open) => {
    await allowed;
    opened.push(await open());
    return opened.at(-1)!;
  });
  void ben.hear({ action: 'invite', callId: 'x', from: 'ana', video: true });
  await expect.poll(() => ben.state).toBe('ringing');
  void ben.accept();
  // The request has to be under way before the caller leaves; otherwise the late permission would
  // not be tested.
  await expect.poll(() => asked.mock.calls.length).toBe(1);
  await ben.hear({ action: 'leave', callId: 'x', from: 'ana' });
  expect(ben.state).toBe('idle');
  allow();
  // One stream with one track: the microphone was closed again, and the camera of this video call
  // was never asked for.
  await expect.poll(() => opened.map(stream => stream.getTracks().map(({ readyState }) => readyState))).toEqual([['ended']]);
  expect([ben.localStream, ben.state]).toEqual([null, 'idle']);
});

test('a camera that is switched on while the screen is shared takes its place only afterwards', async () => {
  await ana.callFriend(ben);
  await ana.toggleScreenShare();
  const sent = vi.spyOn(ana, '_replaceVideoTrack');
  await ana.toggleCamera();
  // The camera counts as on, yet no track was swapped, since the others still receive the screen.
  expect([ana.video, ana.screenSharing, sent.mock.calls.length]).toEqual([true, true, 0]);
  const screen = ana.screenStream!;
  await ana.toggleScreenShare();
  // The end of the sharing puts the camera in the place of the screen, with a single swap.
  expect(sent.mock.calls).toEqual([[ana.localStream!.getVideoTracks()[0]]]);
  expect([ana.screenStream, screen.getTracks()[0]!.readyState]).toEqual([null, 'ended']);
});

test('another camera that does not open gives the former one back as it was', async () => {
  await ana.callFriend(ben, true);
  // Switched off beforehand, to show that the former camera comes back dark and not suddenly
  // visible.
  await ana.toggleCamera();
  devices((wanted, open) => {
    const { deviceId } = wanted.video as MediaTrackConstraints;
    // Only a request for one exact device fails, so the way back to the former camera stays open.
    return (deviceId as ConstrainDOMStringParameters)?.exact ? Promise.reject(refuse('NotReadableError')) : open();
  });
  expect(await ana._switchCameraTo('gone')).toBe(false);
  const [camera] = ana.localStream!.getVideoTracks();
  expect([ana.video, ana.cameraOff, camera!.readyState, camera!.enabled]).toEqual([true, true, 'live', false]);
  expect(toasts().at(-1)).toMatch(/^Caméra inaccessible : le caméra est déjà utilisé .* — l’image précédente est conservée\.$/);
});

test('a camera that opens after one has hung up shows nothing, though the others are still being told', async () => {
  await ana.callFriend(ben);
  await expect.poll(() => ben.state).toBe('ringing');
  await ben.accept();
  await expect.poll(() => ana.state).toBe('connected');
  let allow = () => {};
  devices(async (_, open) => {
    await new Promise<void>(resolve => {
      allow = resolve;
    });
    return open();
  });
  // Not awaited, as it hangs until allow() is called. It must have reached getUserMedia by then,
  // or the empty allow would run and the test would wait forever.
  const opened = ana.toggleCamera();
  // A message that never arrives keeps the hang-up unfinished, so the state still reads connected.
  // The camera must therefore be turned away by something other than the state.
  ana.carry = () => new Promise(() => {});
  void ana.hangup();
  allow();
  await opened;
  expect([ana.state, ana.localStream!.getVideoTracks()]).toEqual(['connected', []]);
});

test('whoever turns the camera on and off without end is announced a few times, and shown as it is', () => {
  const beep = vi.spyOn(ana, '_bip').mockImplementation(() => {});
  const say = (cameraOff: boolean) =>
    CallManager.prototype._onRemoteMedia.call(ana, 'ben', {
      ...{ action: 'media', callId: 'c', from: 'ben', muted: false, screen: false, speaking: false },
      cameraOff,
    });
  // That makes 200 words. The first has none before it to differ from, the other 199 are changes,
  // and yet only five beeps sound.
  for (let times = 0; times < 100; times++) for (const isOff of [true, false]) say(isOff);
  expect(beep.mock.calls.length).toBe(5);
  // Past the limit a change is no longer announced, but it is still stored.
  say(true);
  expect(ana.remoteMedia.get('ben')!.cameraOff).toBe(true);
});

test('what somebody says last of his microphone and camera holds, though an earlier word arrives after it', async () => {
  ana._onRemoteMedia = CallManager.prototype._onRemoteMedia;
  ben._broadcastMedia = CallManager.prototype._broadcastMedia;
  await ana.callFriend(ben);
  await expect.poll(() => ben.state).toBe('ringing');
  await ben.accept();
  await expect.poll(() => ana.state).toBe('connected');
  const words: object[] = [];
  ben.carry = async (_, signal) => {
    // Puts the newest word first, so that the loop below delivers them in reverse order.
    words.unshift({ ...signal, from: 'ben' });
    return 'failed';
  };
  ben.toggleMute();
  // Lets the clock move on. With equal stamps the older word would not count as overtaken and
  // would win.
  await pause(2);
  ben.toggleMute();
  for (const word of words) await ana.hear(word);
  // Muting and unmuting ends at false; the late word with muted true has to be dropped.
  expect([words.length, ana.remoteMedia.get('ben')!.muted]).toEqual([2, false]);
});

test('the microphone and camera of a person are those of the device in the call, whatever another one says', async () => {
  ana._onRemoteMedia = CallManager.prototype._onRemoteMedia;
  const laptop = Phone.of('ben', EVERYBODY, 'ben-laptop');
  laptop._broadcastMedia = ben._broadcastMedia = CallManager.prototype._broadcastMedia;
  // The two devices of ben are kept from telling each other about the call, so the laptop goes on
  // as if it belonged to it.
  laptop.app.notifyMyDevices = ben.app.notifyMyDevices = async () => 'queued';
  await ana.callFriend(ben);
  await expect.poll(() => [ben.state, laptop.state]).toEqual(['ringing', 'ringing']);
  await ben.accept();
  await expect.poll(() => ana.state).toBe('connected');
  ben.toggleMute();
  await expect.poll(() => ana.remoteMedia.get('ben')?.muted).toBe(true);
  laptop._broadcastMedia(['ana']); // it has answered, too, and has not heard yet that it came second
  await expect.poll(() => laptop.said).toContain('media to ana');
  await ana.hear({}); // all that was said before has been heard
  // The laptop is not muted and spoke later, so its word would show false here if it counted.
  expect(ana.remoteMedia.get('ben')!.muted).toBe(true);
});

test.each([
  ['the devices of a call', () => ana._openCallOptions()],
  ['its microphones', () => ana._openDeviceMenu('audioinput')],
])('%s are not shown once the call is folded away or over while they are being listed', async (_, open) => {
  const dialogs = () => $$('.modal').length;
  await ana.callFriend(ben);
  let list = () => {};
  vi.spyOn(mediaDevices, 'enumerateDevices').mockImplementation(
    () =>
      new Promise(resolve => {
        list = () => resolve([]);
      }),
  );
  const opened = async (meanwhile: () => unknown) => {
    const opening = open();
    await meanwhile();
    list();
    // Opening may last as long as the dialog is shown, so either its end or a visible dialog is
    // enough to go on.
    await Promise.race([opening, expect.poll(dialogs).toBe(1)]);
    return dialogs();
  };
  expect(await opened(() => ana._basculerReduction())).toBe(0);
  // Unfolds the call again, so that the next case depends on the hang-up alone.
  ana._basculerReduction();
  expect(await opened(() => ana.hangup())).toBe(0);
  await ana.callFriend(ben);
  // The counter-check: undisturbed, the dialog does appear, so the zeros above mean something.
  expect(await opened(() => {})).toBe(1);
});
