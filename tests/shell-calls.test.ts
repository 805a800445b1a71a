/*
 * Plays the Android shell around Bo's page and has Ana's browser call him. The shell answers the
 * operations the web app asks for and records them, while the test raises the events a phone would
 * send. One test goes through three calls in turn: one answered, with screen sharing and
 * picture-in-picture, one declined, and one accepted from a notification before the app was
 * loaded. The record is emptied at the start of the first two, and the state of both sides is
 * awaited after each step.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { type Answers, Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

/**
 * Operations for which an empty answer will do. Those whose answer carries a value are added
 * below.
 */
const OPERATIONS = [
  ...['clearIncomingCallPreload', 'releaseAudioHardware', 'startCallService', 'updateCallNotification', 'stopCallService'],
  ...['playRingtone', 'stopRingtone', 'masquerNotificationAppel', 'marquerAppelTraite', 'enterPip', 'setPipAspectRatio'],
  ...['setCallActive', 'startScreenShare', 'stopScreenShare', 'consumeOuverture', 'getIncomingCallPreloadState'],
];
const phone = (): Answers => ({
  ...Object.fromEntries(OPERATIONS.map(name => [name, () => ({})])),
  demanderNotifications: () => ({ accordee: true }),
  prepareAudioHardware: () => ({ prepare: true }),
  setSpeakerphoneOn: ({ actif }) => ({ actif }),
});

test('in the Android shell a call rings, is answered, shown and ended as the phone does it', async () => {
  const [ana, bo] = [await Visitor.arrive(browser, server), await Visitor.arrive(browser, server, PHONE)];
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  const { page } = bo;
  // A web view can't share its screen by itself
  await page.addInitScript(() => Reflect.deleteProperty(globalThis.MediaDevices?.prototype ?? {}, 'getDisplayMedia'));
  // Kept in a variable, because the test replaces some of the answers before the app is loaded
  // again.
  const answers = phone();
  const shell = await Shell.around(page, answers);
  await ana.page.evaluate(id => kelvo.ui!.openChatWithContact(id), await bo.online());
  // The optional chaining lets the wait go on while a page is loading and has no app yet.
  const isNow = (one: Visitor, state: string) =>
    one.page.waitForFunction(state => globalThis.kelvo?.ui?.calls.state === state, state);
  const ring = async () => {
    // Empties the record in place, so that later counts concern this call alone.
    shell.calls.length = 0;
    await ana.page.click('#btn-call');
    await isNow(bo, 'ringing');
    // The caller's id of the call. The operations on Bo's side are checked against it, so both
    // must use the same one.
    return ana.page.evaluate(() => kelvo.ui!.calls.callId!);
  };
  const last = (operation: string) => shell.asked(operation).at(-1);

  const callId = await ring();
  await expect.poll(() => shell.asked('playRingtone').length).toBe(1);
  await expect.poll(() => last('startCallService')).toMatchObject({ titre: 'Ana', texte: 'Appel entrant', etat: 'ringing' });
  await shell.raise('decrocher');
  await Promise.all([isNow(ana, 'connected'), isNow(bo, 'connected')]);
  await expect.poll(() => last('updateCallNotification')).toMatchObject({ titre: 'Ana', etat: 'connected' });
  // The start of the call in milliseconds: a moment within the last minute, not a duration.
  expect(last('updateCallNotification').depuis).toBeGreaterThan(Date.now() - 60_000);
  expect([last('marquerAppelTraite'), last('clearIncomingCallPreload')]).toEqual([{ callId }, { callId }]);
  expect(shell.asked('stopRingtone').length).toBeGreaterThan(0);

  await page.getByRole('button', { name: 'Plus d’options' }).tap();
  await page.locator('.sheet-item', { hasText: 'Partager l’écran' }).tap();
  await expect.poll(() => shell.asked('startScreenShare')).toEqual([{ largeur: 720, imagesParSeconde: 8, qualite: 55 }]);
  // The picture as bare base64, without the prefix of the data URL.
  const donnees = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 640 });
    canvas.getContext('2d')!.fillRect(0, 0, 320, 640);
    return canvas.toDataURL('image/jpeg').split(',')[1]!;
  });
  // One picture every 125 ms, which makes the eight per second that the app has asked for.
  const frames = setInterval(() => void shell.raise('imageEcran', { donnees, largeur: 320, hauteur: 640 }), 125);
  await ana.page.waitForFunction(() => {
    const { videoWidth, videoHeight } = document.querySelector<HTMLVideoElement>('.call-tile[data-peer] video')!;
    // The frames sent are twice as high as wide, so this shape at Ana's end shows that they have
    // come through. The first operand keeps a video without a picture, 0 by 0, from passing.
    return videoWidth && videoHeight === videoWidth * 2;
  });
  clearInterval(frames);

  await page.evaluate(() => {
    // The page isn't really hidden, so the property is overridden and the event sent by hand; the
    // app then has to ask for picture-in-picture.
    Object.defineProperty(document, 'visibilityState', { value: 'hidden', configurable: true });
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await expect.poll(() => shell.asked('enterPip').length).toBe(1);
  await shell.raiseOnWindow('kelvo:capsule', { actif: true });
  expect(await page.getByRole('button', { name: 'Raccrocher' }).count()).toBe(0); // the pictures alone
  await shell.raiseOnWindow('kelvo:capsule', { actif: false });

  await shell.raise('raccrocher');
  await Promise.all([isNow(ana, 'idle'), isNow(bo, 'idle')]);
  for (const operation of ['stopScreenShare', 'stopCallService', 'releaseAudioHardware']) {
    await expect.poll(() => shell.asked(operation).length).toBeGreaterThan(0);
  }
  expect(last('setCallActive')).toMatchObject({ actif: false });

  const declined = await ring();
  // A refusal that names the earlier call must not end the one ringing now. The same event with
  // the present id does.
  await shell.raise('refuser', { appel: callId });
  expect(await page.evaluate(() => kelvo.ui!.calls.state)).toBe('ringing');
  await shell.raise('refuser', { appel: declined });
  await Promise.all([isNow(ana, 'idle'), isNow(bo, 'idle')]);

  // A push has woken the application, and the person has answered on its notification
  await page.goto('about:blank');
  await ana.page.click('#btn-call');
  // Bo's page is empty, so the call can't ring there and Ana stays at inviting.
  await isNow(ana, 'inviting');
  const waking = await ana.page.evaluate(() => kelvo.ui!.calls.callId!);
  // Both answers have to be in place before the page is loaded, as the app asks for them while
  // starting. They name the waiting call, so it connects without a tap.
  answers.getIncomingCallPreloadState = () => ({
    callId: waking,
    pushTimestamp: Date.now(),
    ageMs: 0,
    actif: true,
    reveil: true,
  });
  answers.consumeOuverture = () => ({ appel: 'x', repondre: true, reponseAppel: waking });
  await page.goto(server.url);
  await Promise.all([isNow(ana, 'connected'), isNow(bo, 'connected')]);
  await ana.page.getByRole('button', { name: 'Raccrocher', exact: true }).click();
  await isNow(bo, 'idle');
  // Complaints ending in "mailbox" are left out; any other one, from either side, fails the test.
  const complaints = [...ana.complaints, ...bo.complaints].filter(text => !text.endsWith('mailbox'));
  expect(complaints).toEqual([]);
});
