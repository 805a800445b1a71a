/**
 * Keeps the installed application up to date. The background worker serves one build whole; a newer one waits until a page asks it to
 * take over, and every page then loads itself anew. That waits for whatever a reload would destroy: a call, and what holds the page.
 */
import { doitActiverMiseAJour, MESSAGE_ACTIVATION } from '../../core/shell/coquille.ts';
import { t } from '../../i18n/first.ts';
import { holdPage, onVisible, toast } from '../kit/dom.ts';
import { isChatOnTop } from './navigation.ts';
import type { Ui } from './ui.ts';

const CALL_LOCK = 'kelvo-appel';
/** Each is held by the pages whose body has the class: an update would take away the files that they still have to load. */
const LOCKS = { 'in-call': CALL_LOCK, 'is-busy': 'kelvo-occupe' };
/** Some platforms show the new worker as waiting only after they have told that it is installed. */
const WAITING_DELAY = 1000;
/** The page is free when nothing has held it for so long. */
const FREE_MIN = 400;
const INSTALL_HINT = 6000;
/** Whoever has typed nothing for so long is no longer in the middle of a sentence. */
const TYPING_PAUSE = 5000;
/** A page that is busy, but that nobody has touched for so long, no longer keeps the others from an update. It stays as it is. */
const FORGOTTEN = 3_600_000;
const OPEN_CHAT = 'kelvo-conversation';

let registration: ServiceWorkerRegistration | undefined;
/** A worker controls this page: the next one brings another build. */
let avaitControleur = false;
/** The new worker has taken over while the page could not be loaded anew. */
let rechargementDiffere = false;
/** The person has asked for the new version, and gives up for it whatever else holds the page. */
let isWanted = false;
/** Lets go of the locks that this page holds. */
const ends = new Map<string, () => Promise<unknown>>();

let isForgotten = false;

const isInCall = () => document.body.classList.contains('in-call');
const isHeld = () => isInCall() || (!isWanted && document.body.classList.contains('is-busy'));

/** Hears of new versions and of what holds the page, for the life of the page: another one may have a version take over at any time. */
export function followUpdates(): void {
  if (!('serviceWorker' in navigator)) return;
  avaitControleur = !!navigator.serviceWorker.controller;
  navigator.serviceWorker.addEventListener('controllerchange', onTakeOver);
  new MutationObserver(onFreedom).observe(document.body, { attributeFilter: ['class'] });
  addEventListener('input', holdForTyping, { capture: true });
  for (const touch of ['pointerdown', 'keydown']) addEventListener(touch, onTouch, { capture: true });
  onTouch();
}

/** Registers the worker, and has its new versions take over. */
export async function registerServiceWorker(): Promise<void> {
  if (!('serviceWorker' in navigator) || location.protocol === 'file:') return;
  addEventListener('beforeinstallprompt', event => {
    event.preventDefault();
    toast(t('toast.installHint'), 'info', INSTALL_HINT);
  });
  // An application that is reopened from memory loads no page, and would never hear of an update
  onVisible(visible => visible && lookForUpdate());
  try {
    registration = await navigator.serviceWorker.register('/sw.js');
  } catch (error) {
    console.warn('[kelvo] service worker non enregistré', error);
  }
  if (!registration) return;
  registration.addEventListener('updatefound', followInstallation);
  void followInstallation();
  await activate();
  await lookForUpdate(); // the browser's own look comes seconds later
}

async function lookForUpdate(): Promise<void> {
  await registration?.update().catch(() => {}); // the next return to the page looks again
  await activate();
}

async function followInstallation(): Promise<void> {
  const worker = registration?.installing;
  if (!worker) return;
  await installed(worker);
  setTimeout(activate, registration?.waiting ? 0 : WAITING_DELAY);
}

/** Has the version that waits take over, unless that would disturb someone, here or in another page. What is put off is tried again. */
async function activate(): Promise<void> {
  if (!registration?.waiting || isHeld()) return;
  const { held = [], pending = [] } = await navigator.locks.query();
  const locks = isWanted ? [CALL_LOCK] : Object.values(LOCKS);
  const enAppel = isHeld() || [...held, ...pending].some(({ name }) => locks.includes(name!));
  const { waiting } = registration;
  if (doitActiverMiseAJour({ attente: !!waiting, enAppel })) waiting!.postMessage({ type: MESSAGE_ACTIVATION });
}

function onTakeOver(): void {
  const isFirst = !avaitControleur;
  avaitControleur = true;
  // The first worker of a browser serves the build that the page already is
  if (isFirst && !isWanted) return;
  if (isHeld()) rechargementDiffere = true;
  else reload();
}

/** Follows the body's classes: they tell of calls and of what holds the page. */
async function onFreedom(): Promise<void> {
  const isNeeded = (name: string) => document.body.classList.contains(name) && (name === 'in-call' || !isForgotten);
  for (const [name, lock] of Object.entries(LOCKS)) {
    if (isNeeded(name) && !ends.has(lock)) ends.set(lock, hold(lock));
  }
  // One dialog often leads to the next
  if (!isHeld()) await new Promise(resolve => setTimeout(resolve, FREE_MIN));
  for (const [name, lock] of Object.entries(LOCKS)) {
    if (isNeeded(name)) continue;
    const end = ends.get(lock);
    ends.delete(lock);
    await end?.();
  }
  if (isHeld()) return;
  if (rechargementDiffere) reload();
  else await activate();
}

let touchTimer: ReturnType<typeof setTimeout> | undefined;

function onTouch(): void {
  const mark = (forgotten: boolean) => {
    if (isForgotten === forgotten) return;
    isForgotten = forgotten;
    void onFreedom();
  };
  mark(false);
  clearTimeout(touchTimer);
  touchTimer = setTimeout(mark, FORGOTTEN, true);
}

let typingTimer: ReturnType<typeof setTimeout> | undefined;
let endTyping: (() => void) | null = null;

function holdForTyping(): void {
  endTyping ??= holdPage();
  clearTimeout(typingTimer);
  typingTimer = setTimeout(() => {
    endTyping?.();
    endTyping = null;
  }, TYPING_PAUSE);
}

/** Lets the other pages know, until the returned function is called. */
function hold(lock: string): () => Promise<unknown> {
  let end = () => {};
  const over = new Promise<void>(resolve => {
    end = resolve;
  });
  const released = navigator.locks.request(lock, { mode: 'shared' }, () => over);
  return () => {
    end();
    return released;
  };
}

function reload(): void {
  const ui = globalThis.kelvo?.ui;
  if (ui && isChatOnTop(ui)) sessionStorage.setItem(OPEN_CHAT, ui.chat!.chatId!);
  location.reload();
}

/** Opens the conversation again that an update's reload has closed. */
export function openChatAgain(ui: Ui): void {
  const chatId = sessionStorage.getItem(OPEN_CHAT);
  sessionStorage.removeItem(OPEN_CHAT);
  if (chatId && ui.app.chats.has(chatId)) void ui.openChat(chatId);
}

/** Loads the server's version of the application, as the person has asked; only a call makes that wait. */
export async function loadNewVersion(): Promise<void> {
  isWanted = true;
  await registration?.update().catch(() => {}); // what is there already can be loaded all the same
  await installed(registration?.installing);
  if (registration?.waiting) await activate();
  else if (isHeld()) rechargementDiffere = true;
  else reload();
}

/** Resolves once the worker is installed, or has failed to be: it may have come so far before anyone listens. */
function installed(worker?: ServiceWorker | null): Promise<void> {
  return new Promise(resolve => {
    const look = () => worker?.state !== 'installing' && resolve();
    worker?.addEventListener('statechange', look);
    look();
  });
}
