/*
 * Plays out how a new device receives an account, with the code shown either by the signed-in
 * device or by the new one. One side shows a link, the other reads it and shows digits, and a
 * person carries these back to the side that showed the link; the account is handed over after
 * that. The helpers act the parts of the people, and the tests then disturb the exchange with a
 * second reader, reloads, cut requests or a change of mind. Server and browsers are shared, but
 * each test signs up accounts of its own.
 */
import type { Browser, Page, Route } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { pairingCode } from '../src/core/transport/crypto.ts';
import { newPairingKeys } from '../src/core/transport/pairing-keys.ts';
import { openBrowser } from './support/browser.ts';
import { Camera } from './support/camera.ts';
import { eventually } from './support/eventually.ts';
import { TestServer } from './support/server.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

let server: TestServer;
let browser: Browser;
let camera: Camera;
beforeAll(async () => {
  // None of the three needs another one, so they start together.
  [server, browser, camera] = await Promise.all([TestServer.start(), openBrowser(), Camera.open()]);
});
afterAll(async () => {
  // The browsers go first, so that no page is still asking a server that has stopped.
  await Promise.all([browser?.close(), camera?.close()]);
  await server?.stop();
});

/**
 * The path lets a device start right on a pairing link, as if the person had opened it.
 */
const arrive = (path?: string) => Visitor.arrive(browser, server, {}, path);

/** Opens the dialog that shows a code, and resolves with the link under it. */
async function showCode(page: Page): Promise<string> {
  // Used on the phone as well as on wide screens, so it takes whichever settings entry is visible.
  await page.click('[data-nav=settings]:visible');
  await page.click('[data-key="settings.devices"]');
  await page.click('text=Lier un appareil');
  return page.innerText('.pair-link__text');
}

/** What a person does with the digits that one screen shows and the other asks for. */
async function carryDigits(from: Page, to: Page): Promise<void> {
  // The device that has read the code shows the digits, and the one that showed the code asks for
  // them. That holds in both directions of pairing, so callers only swap the arguments.
  await to.fill('input.pair-digits__code', await from.innerText('strong.pair-digits__code'));
}

/**
 * For the case where the signed-in device shows the code: it takes the digits and then needs an
 * explicit press.
 */
async function authorize(laptop: Page, desk: Page): Promise<void> {
  await carryDigits(desk, laptop);
  await laptop.click('text=Autoriser');
}

/** Reads on a signed-in device the link that a new one shows. */
async function scan(laptop: Page, link: string): Promise<void> {
  // The way to the scanner leads through the dialog that shows a code, so that is opened first.
  // The link is typed in, which needs no camera.
  await showCode(laptop);
  await laptop.click('text=Scanner le QR de l’appareil à lier');
  await laptop.fill('.scan__link input', link);
  await laptop.keyboard.press('Enter');
}

const write = (from: Visitor, to: string, text: string) =>
  from.page.evaluate(async ([to, text]) => void (await kelvo.app.sendText(kelvo.app._ensureDmChat(to!).id, text!)), [to, text]);

/** What the list shows of each conversation. */
const conversations = ({ page }: Visitor) =>
  page.evaluate(() => kelvo.app.chatsList().map(({ name, lastMessage }) => `${name}: ${lastMessage?.text}`));

test('a phone films the laptop’s code and has the account; then it films another laptop’s and hands it on', async () => {
  const [laptop, noe, lea] = await Promise.all([arrive(), arrive(), arrive()]);
  const id = await laptop.signUp('Ana');
  await Promise.all([noe.signUp('Noé'), lea.signUp('Léa')]);
  for (const friend of [noe, lea]) {
    await introduce(laptop, friend);
    await write(friend, id, 'Bonjour !');
  }
  const greetings = ['Léa: Bonjour !', 'Noé: Bonjour !'];
  await eventually(async () => expect((await conversations(laptop)).toSorted()).toEqual(greetings));
  // Still in the mailbox, and yet gone for good
  await laptop.page.evaluate(id => kelvo.app.deleteChat(kelvo.app._ensureDmChat(id).id), await lea.online());
  // Too large to come along: fetched from the server
  await laptop.page.evaluate(
    async id => {
      const file = new File([new Uint8Array(4_000_000)], 'cours.pdf', { type: 'application/pdf' });
      await kelvo.app.sendAttachment(kelvo.app._ensureDmChat(id).id, file, { forcerDepot: true });
    },
    await noe.online(),
  );

  // Keeps the address and the body of each pairing request the laptop sends, to see later what the
  // server could have read.
  const sent: string[] = [];
  laptop.page.on('request', request => {
    if (request.url().includes('/api/pair/')) sent.push(request.url() + request.postData());
  });
  // The phone lives in the browser that belongs to the camera, so what camera.film points at is
  // what it sees.
  const phone = await Visitor.arrive(camera.browser, server, { ...PHONE, permissions: ['camera'] });
  // Its clock is five minutes ahead
  await phone.page.clock.install({ time: Date.now() + 300_000 });
  await phone.page.click('[data-tab=restore]');
  const link = await showCode(laptop.page);
  expect(await laptop.flaws()).toEqual([]);
  await camera.film(laptop.page);
  await phone.page.click('#btn-pair-scan');
  await laptop.page.waitForSelector('.pairing__consent');
  expect(await laptop.flaws()).toEqual([]);
  // The phone has joined by now, but nobody has entered the digits yet, so neither consent nor
  // archive may have left the laptop.
  expect(sent.join()).not.toMatch(/authorize|deposit/);
  expect(await phone.flaws()).toEqual([]);
  await authorize(laptop.page, phone.page);
  expect(await phone.takeAccount()).toBe(id);
  await laptop.page.waitForSelector('text=Appareil lié');
  // This part stands behind the # of the link, which a browser does not send when it loads a page.
  const secret = link.split('#pair=')[1]!;
  // Without this, an empty list would let the loop below pass without checking anything.
  expect(sent.length).toBeGreaterThan(3);
  for (const body of sent) expect(body).not.toMatch(new RegExp(`${secret}|Bonjour|Ana|identity`));
  expect(await conversations(phone)).toEqual(await conversations(laptop));
  // Noé's conversation alone: the deleted one with Léa must not come back out of the mailbox.
  expect(await conversations(phone)).toHaveLength(1);
  await phone.page.waitForFunction(async () => {
    const [chat] = kelvo.app.chatsList();
    const file = (await kelvo.app.openChat(chat!.id)).find(({ attachment }) => attachment)!;
    // The full size shows that the file itself could be fetched, not just the message that
    // mentions it.
    return (await kelvo.app.getAttachmentBlob(file))?.size === 4_000_000;
  });

  // Now the roles are turned round: the new device shows the code, and the phone, itself linked a
  // moment ago, reads it.
  const desk = await arrive();
  await desk.page.click('[data-tab=restore]');
  await desk.page.click('#btn-pair-show');
  await desk.page.waitForSelector('.pair-link svg');
  expect(await desk.flaws()).toEqual([]);
  await camera.film(desk.page);
  await showCode(phone.page);
  await phone.page.click('text=Scanner le QR de l’appareil à lier');
  await phone.page.click('.modal .btn--primary:enabled');
  expect(await phone.flaws()).toEqual([]);
  // The phone has read the code, so the digits go from it to the desk, with no press on
  // "Autoriser" in this direction.
  await carryDigits(phone.page, desk.page);
  expect(await desk.takeAccount()).toBe(id);
  await write(noe, id, 'Et à vous trois');
  // One message has to reach all three devices, the one linked through another linked device
  // included.
  for (const device of [laptop, phone, desk]) {
    await eventually(async () => expect(await conversations(device)).toEqual(['Noé: Et à vous trois']));
    expect(device.complaints).toEqual([]);
  }
});

/** Somebody who has photographed a code joins where that is possible and asks for the archive until the server ends it: what he hears. */
async function photograph(link: string): Promise<string> {
  // The server gets a code derived from the secret in the link, and not the secret itself.
  const code = await pairingCode(link.split('#pair=')[1]);
  const { publicKey } = await newPairingKeys();
  const ask = async (step: string) => {
    const headers = { 'content-type': 'application/json' };
    // Ticket and key stay the same for all requests, so this reader counts as one device
    // throughout.
    const body = JSON.stringify({ code, ticket: 'photographe', key: publicKey });
    return (await fetch(`${server.url}/api/pair/${step}`, { method: 'POST', headers, body })).text();
  };
  let heard = await ask('join');
  // Goes on until an answer says that the pairing was refused or the archive deposited. All
  // answers are joined, so a caller can search everything that was heard and not just the last
  // reply.
  while (!/"(refuse|depose)"/.test(heard)) heard += await ask('wait');
  return heard;
}

test('who photographs the old device’s code and joins first gets nothing, and both people read why', async () => {
  const laptop = await arrive();
  await laptop.signUp('Ana');
  const link = await showCode(laptop.page);
  // Not awaited yet: it resolves only when the pairing has ended, which the steps below bring
  // about.
  const thief = photograph(link);
  // The first reader must have joined before the desk arrives, or the roles would be swapped.
  await laptop.page.waitForSelector('.pairing__consent:not(.hidden)');
  // arrive takes a path, so the link is cut down to its path and the fragment with the secret.
  const desk = await arrive(new URL(link).pathname + new URL(link).hash);
  await laptop.page.waitForSelector('.pairing__line:has-text("Deux appareils ont lu ce code")');
  // With two readers nobody can tell which is the right one, so consent is no longer offered at
  // all.
  expect(await laptop.page.isVisible('text=Autoriser')).toBe(false);
  await desk.page.waitForSelector('.suivi__line:has-text("Deux appareils ont lu ce code")');
  expect(await thief).not.toContain('blob');
});

test('who photographs the new device’s code and asks before it does gets nothing, and both people read why', async () => {
  const [laptop, desk] = await Promise.all([arrive(), arrive()]);
  await laptop.signUp('Ana');
  await desk.page.click('[data-tab=restore]');
  await desk.page.click('#btn-pair-show');
  const link = await desk.page.innerText('.pair-link__text');
  // Whoever has the time cuts the line of the device that shows the code
  await desk.page.route('**/api/pair/wait', route => route.abort());
  const thief = photograph(link);
  await scan(laptop.page, link);
  await laptop.page.waitForSelector('.suivi__line:has-text("Deux appareils ont lu ce code")');
  // The signed-in device has to stop before its owner can hand anything over.
  expect(await laptop.page.isEnabled('.modal .btn--primary')).toBe(false);
  expect(await thief).not.toContain('blob');
  // With its line back, the desk learns for itself why nothing came.
  await desk.page.unroute('**/api/pair/wait');
  await desk.page.waitForSelector('.suivi__line:has-text("Deux appareils ont lu ce code")');
});

test('who joins first while the right device has no line gets nothing, whatever is pressed', async () => {
  const laptop = await arrive();
  await laptop.signUp('Ana');
  const link = await showCode(laptop.page);
  const thief = photograph(link);
  await laptop.page.waitForSelector('.pairing__consent:not(.hidden)');
  // Pressed although no second device shows any digits. Consent without the right digits must not
  // send anything, whoever has joined.
  await laptop.page.click('text=Autoriser');
  await laptop.page.waitForSelector('.pair-digits__wrong:has-text("quelqu’un d’autre")');
  // Refusing ends the pairing, and with it the loop in photograph.
  await laptop.page.click('text=Refuser');
  expect(await thief).not.toContain('blob');
});

test('who photographs a new device’s code and scans it first cannot hand it an account of his', async () => {
  const [thief, desk] = await Promise.all([arrive(), arrive()]);
  await thief.signUp('Ève');
  await desk.page.click('[data-tab=restore]');
  await desk.page.click('#btn-pair-show');
  await scan(thief.page, await desk.page.innerText('.pair-link__text'));
  // The stranger agrees on his side, so the digits on the desk are all that still stands between
  // it and his account.
  await thief.page.click('.modal .btn--primary:enabled');
  // Two of six digits, then a pause in which the stranger's page asks for the state once more. An
  // unfinished entry must be left alone and not be judged yet; the field keeps the focus for the
  // other four.
  await desk.page.fill('input.pair-digits__code', '12');
  await thief.page.waitForResponse('**/api/pair/state');
  await desk.page.keyboard.type('3456');
  await desk.page.waitForSelector('.pair-digits__wrong:has-text("quelqu’un d’autre")');
  // Another round goes by, so an account that was handed over in spite of the wrong digits would
  // have had time to show.
  await thief.page.waitForResponse('**/api/pair/state');
  // The global kelvo is there only once a device has an account.
  expect(await desk.page.evaluate(() => typeof kelvo)).toBe('undefined');
});

test('whoever opens a stranger’s pairing link is told whose account it is, and does not get into it unasked', async () => {
  const thief = await arrive();
  const id = await thief.signUp('Ève');
  const link = await showCode(thief.page);
  const victim = await arrive(new URL(link).pathname + new URL(link).hash);
  // The digits are right here, so nothing but the question about the account can still stop the
  // person.
  await authorize(thief.page, victim.page);
  await victim.page.waitForSelector('.modal:has-text("Est-ce bien votre compte")');
  // The name and the id in capitals stand in separate elements or lines, hence any white space
  // between them.
  expect(await victim.page.innerText('.pair-account')).toMatch(new RegExp(`Ève\\s+${id.toUpperCase()}`));
  expect(await victim.flaws()).toEqual([]);
  // The archive has arrived but was not accepted yet, and the sender's screen must not call the
  // device linked.
  await thief.page.waitForSelector('.suivi__line:has-text("pas encore lié")');
  // Escape counts as a no to the question whose account it is.
  await victim.page.keyboard.press('Escape');
  await victim.page.waitForSelector('.suivi__line:has-text("appairage annulé")');
  await thief.page.waitForSelector('.pairing__line:has-text("Appareil non lié")');
  // The sign-up form after a reload shows that nothing of the offered account was stored.
  await victim.page.reload();
  await victim.page.waitForSelector('#form-create:visible');
});

test('a stranger who passes his account off as the victim’s own leaves nothing of it on the device', async () => {
  const [ana, thief] = await Promise.all([arrive(), arrive()]);
  const id = await ana.signUp('Ana');
  await thief.signUp('Ève');
  const link = await showCode(thief.page);
  const victim = await arrive(new URL(link).pathname + new URL(link).hash);
  await thief.page.waitForSelector('.pairing__consent:not(.hidden)');
  // Changes id and name in the sender's memory alone, so that the question will show Ana's
  // account. His keys remain his own, and that is what gives him away.
  await thief.page.evaluate(id => void Object.assign(kelvo.app.me!, { id, name: 'Ana' }), id);
  await authorize(thief.page, victim.page);
  // The person agrees, so the check of the keys is the last thing left, and it has to fail.
  await victim.page.click('text=C’est mon compte');
  await victim.page.waitForSelector('#pair-status:has-text("n’en a pas les clés")');
  await victim.page.reload();
  await victim.page.waitForSelector('#form-create:visible');
});

/** A laptop that is signed in and shows its code, and a new device that has opened the link: the question stands on the laptop. */
async function askedByLink(desk?: Visitor): Promise<{ laptop: Visitor; desk: Visitor; id: string; link: string }> {
  const laptop = await arrive();
  const id = await laptop.signUp('Ana');
  const link = await showCode(laptop.page);
  if (desk) await desk.page.goto(link); // only the fragment has changed
  // A device that is passed in stays in its browser with all it has stored; otherwise a new one
  // starts on the link.
  const joined = desk ?? (await arrive(new URL(link).pathname + new URL(link).hash));
  await laptop.page.waitForSelector('.pairing__consent:not(.hidden)');
  // Once read, the secret must be gone from the address bar, and so from what is copied or kept of
  // it.
  expect(new URL(joined.page.url()).hash).toBe('');
  return { laptop, desk: joined, id, link };
}

// Each row gives the way the pairing ends, what the laptop then says, and what the new device
// says. Null stands where the laptop's dialog or page is gone and has nothing left to show.
test.each<[string, (laptop: Page) => Promise<unknown>, string | null, string]>([
  ['refused', page => page.click('text=Refuser'), 'rien n’a été envoyé', 'cancelled on the other device'],
  ['abandoned', page => page.keyboard.press('Escape'), null, 'cancelled on the other device'],
  ['left with its page', page => page.reload(), null, 'cancelled on the other device'],
  ['forgotten by the server', () => server.kill().then(() => server.start()), 'Ce code a expiré', 'unknown or has expired'],
])('a pairing that is %s gives nothing away, and both people read why, each in his language', async (_, end, here, there) => {
  const reader = await arrive();
  // The new device reads English while the laptop stays French, so each text has to be worded on
  // its own side.
  await reader.page.click('#onboarding-lang [data-lang=en]');
  const { laptop, desk } = await askedByLink(reader);
  await end(laptop.page);
  if (here) await laptop.page.waitForSelector(`.pairing__line:has-text("${here}")`);
  await desk.page.waitForSelector(`.suivi__line:has-text("${there}")`);
  await desk.page.keyboard.press('Escape');
  // The reason has to outlive the dialog, so that a person who closes it quickly can still read
  // it.
  expect(await desk.page.innerText('#pair-status')).toContain(there);
  // The button is enabled again, so a new attempt can begin without a reload.
  await desk.page.waitForSelector('#btn-pair-scan:enabled');
  expect(await desk.page.evaluate(() => typeof kelvo)).toBe('undefined');
});

test('a new device that is loaded anew after it has read the code, or opens the link in a second tab, is still one device', async () => {
  const shown = 'strong.pair-digits__code';
  const { laptop, desk, id, link } = await askedByLink();
  // The digits are kept for comparison: the same ones later mean that the device went on with its
  // pairing, while others would mean that it had joined a second time.
  const digits = await desk.page.innerText(shown);
  await desk.page.reload();
  expect(await desk.page.innerText(shown)).toBe(digits);
  const tab = await desk.page.context().newPage();
  // A second tab of the same browser must not join as another device, which would end the pairing
  // for both; it points to the first tab instead.
  await tab.goto(link);
  await tab.waitForSelector('#pair-status:has-text("Un autre onglet")');
  // Also where the person has given the dialog up, and then opens the link again
  await desk.page.keyboard.press('Escape');
  await desk.page.reload();
  await desk.page.click('[data-tab=restore]');
  // A dialog that was given up does not open by itself again; only the link brings it back.
  expect(await desk.page.isVisible(shown)).toBe(false);
  // ... or it has failed for the new device alone
  await desk.page.route('**/api/pair/wait', route => route.fulfill({ json: { etat: 'inconnu' } }), { times: 1 });
  // The next wait is answered as unknown, and only that one, so the failure is the desk's alone
  // and the laptop still has its question open.
  await desk.page.goto(link);
  await desk.page.waitForSelector('.suivi__line:has-text("inconnu ou expiré")');
  await desk.page.goto(link);
  expect(await desk.page.innerText(shown)).toBe(digits);
  // After all these detours the laptop's question is still the first one, and the old digits still
  // fit.
  await authorize(laptop.page, desk.page);
  expect(await desk.takeAccount()).toBe(id);
});

test('a new device that is loaded anew goes on showing its code, and asks once for the digits', async () => {
  const [laptop, phone] = await Promise.all([arrive(), arrive()]);
  const id = await laptop.signUp('Ana');
  await phone.page.click('[data-tab=restore]');
  await phone.page.click('#btn-pair-show');
  const link = await phone.page.innerText('.pair-link__text');
  await phone.page.reload();
  // The same link again: a new code would make the one already read worthless.
  expect(await phone.page.innerText('.pair-link__text')).toBe(link);
  await scan(laptop.page, link);
  await laptop.page.click('.modal .btn--primary:enabled');
  await phone.page.waitForSelector('input.pair-digits__code');
  await phone.page.reload();
  // The digits are typed while join cannot get through, so they are known to the device but not
  // yet acted upon. The reload then has to go on with them, without asking a second time.
  await phone.page.route('**/api/pair/join', route => route.abort());
  await carryDigits(laptop.page, phone.page);
  await phone.page.unroute('**/api/pair/join');
  await phone.page.reload(); // it has been told the digits already
  expect(await phone.takeAccount()).toBe(id);
});

test('a deposit goes on when the network is back, is sent once, and waits for the person where it was refused', async () => {
  const { laptop, desk, id } = await askedByLink();
  const { page } = laptop;
  // The three attempts differ in what the sender can know: refused outright, lost on the way, and
  // arrived without an answer.
  let deposits = 0;
  await page.route('**/api/pair/deposit', async route => {
    deposits += 1;
    // A clear refusal. Repeating it unasked would be no use, so the page has to wait for the
    // person.
    if (deposits === 1) return route.fulfill({ status: 507, json: { error: 'plus de place' } });
    // Here the page cannot know what became of the archive, so it has to try again by itself.
    if (deposits === 2) return route.abort('connectionreset');
    await route.fetch(); // it arrives, but nobody here hears of it
    await route.abort('connectionreset');
  });
  await page.evaluate(() => {
    // Set on the old device after the new one has opened its page, so that only the handed-over
    // account can bring English there.
    kelvo.app.settings.language = 'en';
  });
  await authorize(page, desk.page);
  await page.waitForSelector('.suivi__line:has-text("plus de place")');
  // Three rounds of asking for the state give an unprompted second deposit the time to show up.
  for (const _ of [1, 2, 3]) await page.waitForResponse('**/api/pair/state');
  expect(deposits).toBe(1);
  await page.click('text=Autoriser');
  expect(await desk.takeAccount()).toBe(id);
  await page.waitForSelector('text=Appareil lié');
  // One refused, one lost and one that arrived. After the third the page learns from the state
  // that the archive is there, and sends no fourth.
  expect(deposits).toBe(3);
  // Up to now it spoke French
  expect(await desk.page.textContent('#empty-new-chat')).toBe('New chat');
});

test('who refuses after an archive whose fate nobody knew reads that it has arrived', async () => {
  const { laptop, desk, id } = await askedByLink();
  const { page } = laptop;
  await page.route('**/api/pair/deposit', async route => {
    // A route added later comes before the earlier one, so from here on all pairing requests of
    // this page fail. It is set before the archive leaves, so no answer about its arrival can slip
    // through.
    await page.route('**/api/pair/*', other => other.abort('connectionreset'));
    // Goes to the server past the routes, so the archive arrives although the page sees a broken
    // line.
    await route.fetch();
    await route.abort('connectionreset');
  });
  await authorize(page, desk.page);
  await page.waitForSelector('.suivi__line:has-text("injoignable")');
  await page.click('text=Refuser');
  expect(await desk.takeAccount()).toBe(id);
  // The laptop cannot know yet, so it must not claim that nothing was sent.
  expect(await page.isVisible('text=rien n’a été envoyé')).toBe(false);
  // Back on the line, it finds out that the archive was taken, and says so although "Refuser" was
  // pressed.
  await page.unroute('**/api/pair/*');
  await page.waitForSelector('text=Appareil lié');
});

test('who closes the code has the screen back and gets no account, whatever the other device then does', async () => {
  const [laptop, desk] = await Promise.all([arrive(), arrive()]);
  await laptop.signUp('Ana');
  await desk.page.click('[data-tab=restore]');
  await desk.page.click('#btn-pair-show');
  const link = await desk.page.innerText('.pair-link__text');
  await scan(laptop.page, link);
  await laptop.page.click('.modal .btn--primary:enabled');
  let consent!: Route;
  // The request is neither passed on nor ended, so the consent stays in the air until the test
  // lets it go.
  await laptop.page.route('**/api/pair/authorize', route => {
    consent = route;
  });
  // Listened for before the digits are entered, because these set the request off.
  const consenting = laptop.page.waitForRequest('**/api/pair/authorize');
  await carryDigits(laptop.page, desk.page);
  await consenting;
  // Tells whether the desk's open request has been answered, which must not be needed for closing
  // the dialog.
  let isAnswered = false;
  const answer = desk.page.waitForResponse('**/api/pair/wait').then(() => {
    isAnswered = true;
  });
  await desk.page.keyboard.press('Escape');
  await desk.page.waitForSelector('#btn-pair-show:enabled');
  expect(isAnswered).toBe(false); // the server holds it for 25 s
  // The consent reaches the server only now, after the desk has given up, and must have no effect
  // on it any more.
  await consent.continue();
  await answer;
  // The laptop has to hear that the device was not linked, in spite of its consent.
  await laptop.page.waitForSelector('.suivi__line:has-text("Appareil non lié")');
  expect(await desk.page.evaluate(() => typeof kelvo)).toBe('undefined');
});

test('another account’s records give way only with consent', async () => {
  const desk = await arrive();
  await desk.signUp('Léo');
  await desk.page.evaluate(async () => {
    // Gives Léo a conversation that stays on the device after he signs out, so there is something
    // to lose.
    await kelvo.app.createGroupChat({ name: 'Les voisins', memberIds: [] });
    await kelvo.app.logout();
  });
  await desk.page.reload();
  // The refusal comes first, since after a consent Léo's records would be gone and there would be
  // no second question.
  for (const agrees of [false, true]) {
    // The same desk each time, with a new laptop and account, so its stored records carry over
    // from one round to the next.
    const { laptop, id } = await askedByLink(desk);
    await authorize(laptop.page, desk.page);
    // Pressed twice: on a phone the next question has its red button in the same place
    await desk.page.locator('text=C’est mon compte').evaluate(async (button: HTMLElement) => {
      button.click();
      await new Promise(resolve => setTimeout(resolve, 200));
      // Strikes 200 ms after the first press. This must not count as consent, or the round that
      // refuses would find no question left to cancel.
      document.querySelector<HTMLElement>('.modal .btn--danger')?.click();
    });
    // The real answer: the red button agrees, and the plain one of the same dialog declines.
    await desk.page.click(agrees ? '.modal .btn--danger' : '.modal:has(.btn--danger) .btn--ghost');
    if (agrees) expect(await desk.online()).toBe(id);
    else await desk.page.waitForSelector('.suivi__line:has-text("appairage annulé")');
  }
  // The group of Léo's is gone, and the new account brought no conversations of its own.
  expect(await conversations(desk)).toEqual([]);
});
