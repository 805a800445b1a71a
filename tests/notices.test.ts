/*
 * Checks which notifications the service worker shows for a push, what pressing one does, when
 * permission is asked for, and what signing out removes. The setup opens a DevTools session
 * through which push hands data straight to the worker, with no push service in between. pushed
 * repeats a delivery until the notifications are as expected, and press dispatches the click
 * inside the worker and waits for its work to end. The tests share one visitor, and the last of
 * them kills the server and signs out, so it has to stay last.
 */
import type { BrowserContext, Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { PATIENCE } from './support/browser.ts';
import { browser, server } from './support/stage.ts';
import { Visitor } from './support/visitor.ts';

let ana: Visitor;
let context: BrowserContext;
let push: (data: string) => Promise<unknown>;

beforeAll(async () => {
  ana = await Visitor.arrive(browser, server, { serviceWorkers: 'allow' });
  await ana.signUp('Ana');
  context = ana.page.context();
  // A push is lost on a worker that is still becoming active
  await ana.page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
  const devtools = await context.newCDPSession(ana.page);
  // The listener is in place before the domain is enabled, because the registrations are reported
  // right after that.
  const registered = new Promise<string>(resolve => {
    devtools.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
      // A report may be without this server's worker; the promise then goes on waiting for a later
      // one.
      const [registration] = registrations.filter(({ scopeURL }) => scopeURL.startsWith(server.url));
      if (registration) resolve(registration.registrationId);
    });
  });
  await devtools.send('ServiceWorker.enable');
  const registrationId = await registered;
  push = data => devtools.send('ServiceWorker.deliverPushMessage', { origin: server.url, registrationId, data });
});

const shown = (page: Page) =>
  page.evaluate(async () => {
    const notices = await (await navigator.serviceWorker.ready).getNotifications();
    // Notification objects cannot leave the page, so their fields are copied into plain ones that
    // toEqual can compare.
    return notices.map(notice => {
      const { title, body, tag, data, requireInteraction, actions } = notice as Notification & { actions: { title: string }[] };
      return { title, body, tag, data, requireInteraction, actions: actions.map(action => action.title) };
    });
  });

/** What is shown after a push; one that the browser drops on a busy machine is sent again, in the place of the first. */
const pushed = (data: string, page = ana.page) => expect.poll(() => push(data).then(() => shown(page)), { interval: 500 });

/**
 * Sends the event alone; whether the page is really visible does not change.
 */
const comeToFront = (page: Page) => page.evaluate(() => void document.dispatchEvent(new Event('visibilitychange')));

/** Uses the notification that is shown. What wants a real click has a stand-in: a window that the worker opens is the test's. */
async function press(action: string): Promise<string | null> {
  const worker = context.serviceWorkers()[0]!;
  return worker.evaluate(async action => {
    const scope = self as any;
    // Takes the first notification, so the one that is meant should be the only one shown.
    const [notification] = await scope.registration.getNotifications();
    // Uncontrolled pages count too, or one that was open all along could later pass for the new
    // window.
    const before = new Set((await scope.clients.matchAll({ includeUncontrolled: true })).map(({ id }: any) => id));
    let opened: string | null = null;
    scope.clients.openWindow = async (url: string) => {
      opened = url;
      scope.asked = true;
      // Looks every 5 ms for a client that was not there before, and has no limit of its own. A
      // caller that expects a window must load a page meanwhile, or press never resolves.
      for (;;) {
        const [found] = (await scope.clients.matchAll({ includeUncontrolled: true })).filter(({ id }: any) => !before.has(id));
        if (found) return found;
        await new Promise(resolve => setTimeout(resolve, 5));
      }
    };
    const event = new scope.NotificationEvent('notificationclick', { notification, action });
    const work: Promise<unknown>[] = [];
    // Collects what the handler wants to have waited for, so that press resolves when the worker
    // is done and not as soon as the event is dispatched.
    event.waitUntil = (promise: Promise<unknown>) => work.push(promise);
    scope.dispatchEvent(event);
    await Promise.all(work);
    return opened;
  }, action);
}

test('a push is shown, in the place of the one before it, until the application comes to the front', async () => {
  const notice = (title: string, body: string) => {
    const data = { chatId: null, callId: null, call: false, url: '/' };
    return { title, body, tag: 'kelvo', data, requireInteraction: false, actions: [] as string[] };
  };
  const message = notice('Kelvo', 'Nouveau message chiffré');
  // No data, and JSON without any fields, both give the default message; text that is not JSON
  // becomes the body; an object supplies its own title and body.
  for (const [data, expected] of [
    ['', message],
    ['hello', notice('Kelvo', 'hello')],
    ['null', message],
    ['{"title":"Kelva","body":"Nouvelle demande de contact"}', notice('Kelva', 'Nouvelle demande de contact')],
  ] as const) {
    // The list has one entry each time because all four share the tag kelvo, and a notification
    // replaces the former one of its tag.
    await pushed(data).toEqual([expected]);
  }
  // The call has another tag and stands beside the last message, hence a check for one entry and
  // not for the whole list.
  await pushed('{"body":"Appel entrant","tag":"kelvo-appel","call":true,"callId":"c1"}').toContainEqual({
    ...notice('Kelvo', 'Appel entrant'),
    tag: 'kelvo-appel',
    data: { chatId: null, callId: 'c1', call: true, url: '/' },
    requireInteraction: true,
    actions: ['Répondre', 'Refuser'],
  });
  // Both of them, the message and the call, are gone afterwards.
  await expect.poll(() => comeToFront(ana.page).then(() => shown(ana.page))).toEqual([]);
});

test('"Répondre" reaches the application, not another page that is open; without one it is opened and told', async () => {
  const ring = '{"call":true,"callId":"c2","tag":"kelvo-appel"}';
  const other = await context.newPage();
  other.setDefaultTimeout(PATIENCE);
  await other.goto(`${server.url}/accueil/`);
  await pushed(ring, other).toHaveLength(1);
  // Null means that no window was asked for: the page that was already open got the answer.
  expect(await press('answer')).toBe(null);
  await ana.page.waitForFunction(() => kelvo.app.pendingCallIntent?.action === 'answer' && document.body.matches('.is-busy'));

  // Now neither of the two open pages is the application, so the worker has to open one.
  await ana.page.goto(`${server.url}/legal/cgu.html`);
  await pushed(ring, other).toHaveLength(1);
  // Both have to run at once. press waits for a new client, and this navigation provides it; had
  // it ended earlier, the worker would have found the application open.
  const [opened] = await Promise.all([press('decline'), ana.page.goto(server.url)]);
  expect(opened).toBe('/');
  await ana.page.waitForFunction(() => {
    // The page may still be loading while this is polled, so kelvo can be missing.
    const intent = globalThis.kelvo?.app.pendingCallIntent;
    return intent?.action === 'decline' && intent.callId === 'c2';
  });
});

test('a browser that asks for notices inside a press alone is asked once more at the next press, and not again', async () => {
  const ben = await Visitor.arrive(browser, server);
  // An init script runs before the page's own scripts, but only from the next load on, hence the
  // reload below.
  await ben.page.addInitScript(() => {
    Object.defineProperty(Notification, 'permission', { get: () => 'default' });
    (globalThis as any).questions = [];
    Notification.requestPermission = async () => {
      // The global event is set while a listener runs and undefined otherwise, which tells a
      // question asked inside a click from one asked unprompted.
      (globalThis as any).questions.push(event?.type ?? 'by itself');
      return 'default';
    };
  });
  await ben.page.reload();
  await ben.signUp('Ben');
  const questions = () => ben.page.evaluate(() => (globalThis as any).questions);
  await expect.poll(questions, { timeout: PATIENCE }).toEqual(['by itself']);
  await ben.page.click('.rail [data-nav="contacts"]');
  await ben.page.click('.rail [data-nav="chats"]');
  // Two clicks, but one further question: the second click asks nothing.
  expect(await questions()).toEqual(['by itself', 'click']);
});

test('whoever signs out leaves no notification and no enrolment behind, also without a server', async () => {
  const { page } = ana;
  await ana.online();
  await pushed('').toHaveLength(1);
  await page.evaluate(() => {
    // Leaves its mark in sessionStorage, which outlives a reload of the page, so it can still be
    // read once the sign-up form is back.
    const subscription = { unsubscribe: async () => sessionStorage.setItem('ended', 'yes') };
    Object.assign(PushManager.prototype, { getSubscription: async () => subscription });
  });
  // From here on nothing can be settled with the server, so signing out has to clean up on the
  // device alone.
  await server.kill();
  await page.click('.rail [data-nav=settings]');
  await page.click('[data-key="settings.logout"]');
  await page.click('.modal .btn--danger');
  await page.waitForSelector('#form-create');
  expect(await page.evaluate(() => sessionStorage.getItem('ended'))).toBe('yes');
  expect(await shown(page)).toEqual([]);
});
