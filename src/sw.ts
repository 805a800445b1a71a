/**
 * The background worker. It runs apart from the pages, imports nothing and holds no user data. It serves the application from a cache
 * of its own, so that it starts at once and without a network, shows what the server pushes, and hands a tapped notification to a page.
 *
 * The rule of the cache: `VERSION` only ever holds an application page together with all the files that page can load.
 */

/** What the build made; `vite.config.ts` writes it in. */
declare const SHELL: {
  build: string;
  /** Scripts and styles, named after their content: a file of the same name never differs. */
  assets: string[];
  /** What has a lasting name, but for the application page. */
  others: string[];
  /** Changes with the content of the page and the others: the browser tells a new version by a change in this file. */
  revision: string;
};

// The types of a page's world know little of a worker's
interface Lasting extends Event {
  waitUntil(work: Promise<unknown>): void;
}
interface InstallEvent extends Lasting {
  /** Absent in some browsers. */
  addRoutes?(rules: { condition: { urlPattern: string }; source: 'network' | { cacheName: string } }[]): Promise<void>;
}
interface FetchEvent extends Lasting {
  readonly request: Request;
  respondWith(response: Promise<Response>): void;
}
interface PushEvent extends Lasting {
  readonly data: { json(): unknown; text(): string } | null;
}
interface NotificationEvent extends Lasting {
  readonly action: string;
  readonly notification: Notification;
}
interface WindowClient {
  readonly url: string;
  focus(): Promise<unknown>;
  postMessage(message: unknown): void;
}
interface WorkerEvents {
  install: InstallEvent;
  activate: Lasting;
  message: Lasting & MessageEvent;
  fetch: FetchEvent;
  push: PushEvent;
  notificationclick: NotificationEvent;
}
interface Worker {
  readonly clients: {
    claim(): Promise<void>;
    matchAll(options: { type: 'window'; includeUncontrolled: boolean }): Promise<WindowClient[]>;
    openWindow(url: string): Promise<WindowClient | null>;
  };
  readonly registration: ServiceWorkerRegistration;
  skipWaiting(): Promise<void>;
  addEventListener<T extends keyof WorkerEvents>(type: T, listener: (event: WorkerEvents[T]) => void): void;
}
const worker = self as unknown as Worker;

const VERSION = `kelvo-${SHELL.build}`;
/** Survives every build of the application; another engine gets another name, here and in `ui/documents/pdf-workers.ts`. */
const CACHE_MOTEUR = 'kelvo-moteur-pdf-v1';
const PREFIXE_MOTEUR = '/moteur-pdf/';
const ASSETS = '/assets/';
const PAGE = '/index.html';
const isPage = (path: string) => path === '/' || path === PAGE;

// ---- Installation: whole or not at all. A version that fails here leaves the one before it in place

worker.addEventListener('install', event => event.waitUntil(Promise.all([install(), shorten(event)])));

/** Spares the start the detour over this worker where its answer is known; the rules of requests below say the same. */
async function shorten(event: InstallEvent): Promise<void> {
  await event
    .addRoutes?.([
      { condition: { urlPattern: '/api/*' }, source: 'network' },
      { condition: { urlPattern: `${ASSETS}*` }, source: { cacheName: VERSION } },
    ])
    .catch(() => {}); // a browser with other rules takes the detour
}

async function install(): Promise<void> {
  const cache = await caches.open(VERSION);
  const page = await fetch(PAGE, { cache: 'reload' });
  if (!page.ok || !(await isWhole(page))) throw new Error(`page of another build, or none: ${page.status}`);
  const others = SHELL.others.map(async path => {
    const response = await fetch(path, { cache: 'reload' });
    if (response.ok && (await isWhole(response))) await cache.put(path, response);
  });
  await Promise.all([...SHELL.assets.map(path => keepAsset(cache, path)), Promise.allSettled(others)]);
  // Two builds of one number share the cache: the other's activation may have cleared it meanwhile
  const kept = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname));
  if (!SHELL.assets.every(path => kept.has(path))) throw new Error('files of this build have gone');
  await cache.put(PAGE, page);
  if (await isFormerWhite()) void worker.skipWaiting();
}

/** Stores a file that is named after its content, unless this or an earlier version has it. */
async function keepAsset(cache: Cache, path: string): Promise<void> {
  if (isFile(await cache.match(path))) return;
  const held = await caches.match(path);
  const response = isFile(held) ? held! : await fetchAsset(path);
  if (!isFile(response)) throw new Error(`${path}: ${response.status}, ${response.headers.get('content-type')}`);
  await cache.put(path, response);
}

/** Whether this is a script, a style or what else is named after its content: a document in its place is a proxy's notice. */
function isFile(response?: Response): boolean {
  return response?.status === 200 && !isDocument(response);
}

const isDocument = ({ headers }: Response) => /text\/html/i.test(headers.get('content-type') ?? '');

/** Asks the server itself where the browser has kept a notice. */
async function fetchAsset(request: RequestInfo): Promise<Response> {
  const response = await fetch(request);
  return isFile(response) ? response : fetch(request, { cache: 'reload' });
}

/**
 * Whether a document names files of this build, and no others. One that names none is somebody else's: a proxy's notice or its sign-in
 * page. Everything else can be stored as it is.
 */
async function isWhole(response: Response): Promise<boolean> {
  if (!isDocument(response)) return true;
  const named = await filesOf(response);
  return named.length > 0 && named.every(path => SHELL.assets.includes(path));
}

const filesOf = async (page: Response) => (await page.clone().text()).match(/\/assets\/[^"'\s)]+/g) ?? [];

/**
 * Whether the version in place shows nothing but a white page: former ones have kept a proxy's notice as one of their files. Such a
 * page can't ask this version to take over.
 */
async function isFormerWhite(): Promise<boolean> {
  for (const name of await caches.keys()) {
    if (name === VERSION || name === CACHE_MOTEUR) continue;
    const cache = await caches.open(name);
    const page = await cache.match(PAGE);
    for (const path of page ? await filesOf(page) : []) if (!isFile(await cache.match(path))) return true;
  }
  return false;
}

worker.addEventListener('message', event => {
  if (event.data?.type === 'kelvo-skip-waiting') event.waitUntil(worker.skipWaiting());
});

worker.addEventListener('activate', event => event.waitUntil(activate()));

async function activate(): Promise<void> {
  const old = (await caches.keys()).filter(name => name !== VERSION && name !== CACHE_MOTEUR);
  await Promise.all(old.map(name => caches.delete(name)));
  const cache = await caches.open(VERSION);
  for (const request of await cache.keys()) {
    const { pathname } = new URL(request.url);
    if (pathname.startsWith(ASSETS) && !SHELL.assets.includes(pathname)) await cache.delete(request);
  }
  await worker.clients.claim();
}

// ---- Requests

worker.addEventListener('fetch', event => {
  const { request } = event;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== location.origin) return;
  if (pathname.startsWith('/api/') || pathname === '/ws') return;
  const isNavigation = request.mode === 'navigate';
  if (pathname.startsWith(PREFIXE_MOTEUR)) event.respondWith(fromEngine(request));
  else if (pathname.startsWith('/legal/')) event.respondWith(newestFirst(event));
  else if (isNavigation && isPage(pathname)) event.respondWith(cacheFirst(event, PAGE));
  else if (!isNavigation) event.respondWith(cacheFirst(event, request));
});

async function fromEngine(request: Request): Promise<Response> {
  const cache = await caches.open(CACHE_MOTEUR);
  const stored = await cache.match(request, { ignoreSearch: true });
  if (stored) return stored;
  const response = await fetch(request);
  if (isFile(response)) {
    await cache.put(request, response.clone()).catch(() => {}); // a full disk keeps nobody from reading
  }
  return response;
}

/** A line can die without a word, and a version that waits takes over only once nothing is under way in this one. */
const REFRESH_MAX = 10_000;
const inTime = () => AbortSignal.timeout(REFRESH_MAX);

/** Asks the server whether it has something newer, and stores what it answers. */
async function refresh(request: Request, key: RequestInfo, signal?: AbortSignal): Promise<Response> {
  const isLasting = new URL(request.url).pathname.startsWith(ASSETS);
  // A navigation can't be sent again as one
  const target = request.mode === 'navigate' ? request.url : request;
  const response = await (isLasting ? fetchAsset(request) : fetch(target, { cache: 'no-cache', signal }));
  if (isLasting ? isFile(response) : response.status === 200 && (await isWhole(response))) {
    const copy = response.clone();
    await (await caches.open(VERSION)).put(key, copy).catch(() => {}); // a full disk keeps nobody from the answer
  }
  return response;
}

/** Answers from the cache at once; what the server has by now serves the next time. */
async function cacheFirst(event: FetchEvent, key: RequestInfo): Promise<Response> {
  const { request } = event;
  const stored = await (await caches.open(VERSION)).match(key);
  if (stored && new URL(request.url).pathname.startsWith(ASSETS)) return stored;
  const fresh = refresh(request, key, stored && inTime());
  event.waitUntil(fresh.catch(() => {})); // without a network the stored one stays
  return stored ?? fresh;
}

/** Nobody may be shown terms that have been replaced. */
async function newestFirst({ request }: FetchEvent): Promise<Response> {
  const { pathname } = new URL(request.url);
  try {
    return await refresh(request, pathname, inTime());
  } catch (error) {
    const stored = await (await caches.open(VERSION)).match(pathname);
    if (stored) return stored;
    throw error;
  }
}

// ---- Notifications

interface PushPayload {
  title?: string;
  body?: string;
  tag?: string;
  call?: boolean;
  chatId?: string;
  callId?: string;
}

function payloadOf({ data }: PushEvent): PushPayload {
  try {
    return (data?.json() as PushPayload | null) ?? {};
  } catch {
    return { title: 'Kelvo', body: data!.text() };
  }
}

worker.addEventListener('push', event => {
  const { title, body, tag, call, chatId = null, callId = null } = payloadOf(event);
  const options = {
    body: body || 'Nouveau message chiffré',
    icon: '/icon-192.png',
    badge: '/icon-192.png',
    tag: tag || 'kelvo',
    renotify: true,
    requireInteraction: !!call,
    vibrate: call ? [400, 200, 400, 200, 400] : [120],
    actions: call
      ? [
          { action: 'answer', title: 'Répondre' },
          { action: 'decline', title: 'Refuser' },
        ]
      : [],
    data: { chatId, callId, call: !!call, url: '/' },
  };
  event.waitUntil(worker.registration.showNotification(title || 'Kelvo', options));
});

worker.addEventListener('notificationclick', event => {
  const { action, notification } = event;
  notification.close();
  event.waitUntil(handOver({ ...notification.data, intent: ['answer', 'decline'].includes(action) ? action : '' }));
});

/** Brings the application to the front and tells it what was tapped: it alone has the keys to answer a call. */
async function handOver(data: { url?: string }): Promise<void> {
  const open = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true });
  const found = open.find(({ url }) => new URL(url).origin === location.origin && isPage(new URL(url).pathname));
  const page = found ?? (await worker.clients.openWindow(data.url || '/'));
  await found?.focus().catch(() => {}); // refused, the page still does what was chosen
  page?.postMessage({ type: 'kelvo-notification-click', data });
}
