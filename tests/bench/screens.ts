import type { Browser, Page } from 'playwright';
import type {} from '../../src/app.ts';
import { openBrowser } from '../support/browser.ts';
import type { TestServer } from '../support/server.ts';
import { introduce, PHONE, Visitor } from '../support/visitor.ts';
import { type Figure, under } from './figure.ts';

export const CHATS = 200;
export const MESSAGES = 50_000;
export const LONGEST = 10_000;
const TURNS = 7;
const TEXTS = 31;
const PHOTOS = 9;
/** After a start the application looks once through all that it keeps; a person opens other pages a little later. */
export const REST = 1500;

/** What a person waits for in front of the built application, until it stands on the screen. */
export async function benchScreens(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    const [ana, noe] = [await arrive(browser, server, 'Ana'), await arrive(browser, server, 'Noé')];
    await introduce(ana, noe);
    await fill(ana.page);
    await announce(ana.page);
    const starts: number[] = [];
    const weeks: number[] = [];
    const openings: number[] = [];
    const slides: number[] = [];
    for (let turn = 0; turn < TURNS; turn++) {
      await ana.page.reload();
      starts.push(await ana.page.evaluate(() => listed));
      await ana.online();
      openings.push(await openingTime(ana.page));
      await ana.page.waitForTimeout(REST);
      weeks.push(await weekTime(ana.page));
    }
    const desk = ana.page.viewportSize()!;
    await ana.page.setViewportSize(PHONE.viewport);
    await ana.page.emulateMedia({ reducedMotion: 'no-preference' });
    for (let turn = 0; turn < TURNS; turn++) {
      await ana.page.reload();
      await ana.online();
      slides.push(await openingTime(ana.page));
    }
    await ana.page.setViewportSize(desk);
    await ana.page.emulateMedia({ reducedMotion: 'reduce' });
    await ana.page.waitForTimeout(REST);
    return [
      middle(`second start, ${CHATS} conversations and ${MESSAGES.toLocaleString('en')} messages`, starts, 1000),
      middle(`"Ma semaine" complete after a click, with all of them`, weeks, 100),
      middle(`a conversation of ${LONGEST.toLocaleString('en')} messages opened by a click`, openings, 200),
      middle('the same on a phone, until it begins to slide in', slides, 200),
      middle('a text from the key press to the screen of the other', await textTimes(ana, noe), 100),
      middle('a photo of 300 kB, likewise', await photoTimes(ana, noe)),
    ];
  } finally {
    await browser.close();
  }
}

/** The middle one of several times, with the shortest and the longest. */
export function middle(label: string, times: number[], goal?: number): Figure {
  const sorted = times.toSorted((one, other) => one - other);
  const time = sorted[times.length >> 1]!;
  const value = `${time.toFixed()} ms (${sorted[0]!.toFixed()} to ${sorted.at(-1)!.toFixed()})`;
  return goal ? under(label, time, goal, value) : { label, value };
}

declare global {
  /** Resolves with the time of the first frame in which something fits the selector and holds the text. */
  var shown: (selector: string, text?: string) => Promise<number>;
  /** When the page showed its whole list, counted from its start. */
  var listed: Promise<number>;
  /** When the last key was pressed, by the clock that all pages share. */
  var pressed: number;
}

/** Runs in a page, which has the function `shown` from then on. */
export function watchScreen(): void {
  globalThis.shown = (selector, text = '') =>
    new Promise(resolve => {
      const look = () => {
        if (![...document.querySelectorAll(selector)].some(element => element.textContent!.includes(text))) return;
        changes.disconnect();
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now()))); // the frame is drawn in between
      };
      const changes = new MutationObserver(look);
      changes.observe(document, { childList: true, subtree: true, attributeFilter: ['aria-pressed'] });
      look();
    });
}

export async function arrive(browser: Browser, server: TestServer, name: string): Promise<Visitor> {
  const visitor = await Visitor.arrive(browser, server, { serviceWorkers: 'allow' });
  await visitor.page.addInitScript(watchScreen);
  await visitor.page.addInitScript(count => {
    addEventListener('keydown', ({ timeStamp }) => (globalThis.pressed = performance.timeOrigin + timeStamp), true);
    globalThis.listed = shown(`#list-body .row:nth-of-type(${count})`);
  }, CHATS);
  await visitor.signUp(name);
  await visitor.page.waitForFunction(() => navigator.serviceWorker.controller); // every later start goes through it
  await visitor.page.reload();
  return visitor;
}

/** Gives the device its conversations; the longest is the newest. Photos stand in that one, or `everywhere`. */
export async function fill(page: Page, everywhere = false): Promise<void> {
  await page.evaluate(
    async ([count, total, longest, everywhere]) => {
      const request = indexedDB.open('kelvo');
      await new Promise(resolve => request.addEventListener('success', resolve));
      const canvas = new OffscreenCanvas(1600, 1200);
      canvas.getContext('2d')!.fillRect(0, 0, 800, 600);
      const photo = await canvas.convertToBlob();
      const writing = request.result.transaction(['contacts', 'chats', 'messages', 'files'], 'readwrite');
      const me = kelvo.app.me!.id;
      const now = Date.now();
      for (let n = 0; n < count; n++) {
        const peerId = `kl-BENC-${2222 + Number(n.toString(8))}`; // no id holds a 0 or a 1
        const [id, name] = [`dm_${[me, peerId].sort().join('__')}`, `Contact ${n}`];
        const length = n ? Math.floor((total - longest) / (count - 1)) : longest;
        const message = (at: number) => {
          const sent = { chatId: id, senderId: at % 3 ? peerId : me, ts: now - (length - at) * 60_000 - n, state: 'read' };
          // Every tenth is a photo, and half of these stand in albums
          const place = n && !everywhere ? 0 : (at + n) % 40;
          if ([5, 15, 24, 25].includes(place)) {
            const groupe = place > 20 ? `grp_${(at / 40) | 0}` : null;
            const file = {
              id: `att_${at}`,
              name: `${at}.png`,
              mime: 'image/png',
              size: photo.size,
              width: 1600,
              height: 1200,
              groupe,
            };
            return { id: `m_${n}_${at}`, kind: 'image', text: '', attachment: file, ...sent, senderId: me };
          }
          return { id: `m_${n}_${at}`, kind: 'text', text: `Message ${at}, ${'et la suite '.repeat(at % 9)}`, ...sent };
        };
        for (let at = 1; at <= length; at++) {
          const written = message(at);
          writing.objectStore('messages').put(written);
          if ('attachment' in written) writing.objectStore('files').put({ ...written.attachment, at: now, blob: photo });
        }
        const lastMessage = message(length);
        const chat = { id, type: 'dm', peerId, name, members: [me, peerId], unread: 0, updatedAt: lastMessage.ts, lastMessage };
        writing.objectStore('chats').put(chat);
        writing.objectStore('contacts').put({ id: peerId, name, avatar: null, bio: '', added: true });
      }
      await new Promise(resolve => writing.addEventListener('complete', resolve));
      request.result.close();
    },
    [CHATS, MESSAGES, LONGEST, everywhere] as const,
  );
}

/** Gives some of the conversations a past and a future: the timetable of eight classes, and what is due in each. */
async function announce(page: Page): Promise<void> {
  await page.evaluate(
    async ([classes, longAgo]) => {
      const { app } = kelvo;
      for (let n = 0; n < classes; n++) {
        const peerId = `kl-BENC-${2222 + Number((20 * n).toString(8))}`;
        const chatId = `dm_${[app.me!.id, peerId].sort().join('__')}`;
        const common = { chatId, senderId: peerId, text: 'Cours', state: 'read' as const };
        const entrees = Array.from({ length: 30 }, (_, at) => {
          const hour = String(8 + ((at / 5) | 0)).padStart(2, '0');
          return { jour: at % 5, debut: `${hour}:00`, fin: `${hour}:50`, matiere: `Matière ${at}`, lieu: 'B2' };
        });
        const planning = { titre: 'Semestre', entrees };
        await app._appendMessage({ ...common, id: `m_p${n}`, ts: Date.now() - longAgo, kind: 'planning', planning });
        for (let at = 0; at < 50; at++) {
          const echeance = { titre: `Contrôle ${at}`, quand: Date.now() + (at - 40) * 864e5, details: '', rappel: true };
          await app._appendMessage({ ...common, id: `m_e${n}_${at}`, ts: Date.now() - longAgo + at, kind: 'echeance', echeance });
        }
      }
    },
    [8, 90 * 86_400_000] as const,
  );
}

/** From the click on "Calendrier" until the seven days are there: for the first time since the start. */
function weekTime(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const { ui } = kelvo;
    const row = '[data-key="discover.calendar"]';
    ui!.setNav('discover');
    await shown(row);
    const begin = performance.now();
    document.querySelector<HTMLElement>(row)!.click();
    const time = (await shown('.agenda__event')) - begin;
    return time;
  });
}

/** From the click on its row until its newest message is seen: for the first time since the start. */
function openingTime(page: Page): Promise<number> {
  return page.evaluate(async longest => {
    const row = [...document.querySelectorAll<HTMLElement>('.row')].find(({ textContent }) => textContent!.includes('Contact 0'));
    const begin = performance.now();
    row!.click();
    return (await shown('#messages .msg', `Message ${longest}`)) - begin;
  }, LONGEST);
}

/** From the key that sends a text until the other person sees it. */
async function textTimes(from: Visitor, to: Visitor): Promise<number[]> {
  const ids = [await from.online(), await to.online()];
  await from.page.evaluate(id => kelvo.ui!.openChatWithContact(id), ids[1]!);
  await to.page.evaluate(id => kelvo.ui!.openChatWithContact(id), ids[0]!);
  const times: number[] = [];
  for (let n = 0; n < TEXTS; n++) {
    const text = `À ${n} heures`;
    const arrival = to.page.evaluate(async text => performance.timeOrigin + (await shown('#messages .msg', text)), text);
    await from.page.locator('#composer-input').pressSequentially(text);
    await from.page.keyboard.press('Enter');
    times.push((await arrival) - (await from.page.evaluate(() => pressed)));
  }
  return times;
}

/** The same for a photo, which has been chosen and prepared before. */
async function photoTimes({ page }: Visitor, to: Visitor): Promise<number[]> {
  const times: number[] = [];
  for (let n = 0; n < PHOTOS; n++) {
    await page.evaluate(async () => {
      const canvas = new OffscreenCanvas(760, 570);
      const context = canvas.getContext('2d')!;
      const noise = context.createImageData(canvas.width, canvas.height);
      for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : 256 * Math.random();
      context.putImageData(noise, 0, 0);
      const photo = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.8 });
      kelvo.ui!.chat!.piecesJointes.ajouter([new File([photo], 'photo.jpg', { type: photo.type })]);
    });
    await page.waitForTimeout(1000);
    const arrival = to.page.evaluate(async n => {
      const isShown = () =>
        [...document.querySelectorAll<HTMLImageElement>('.attach-img')].filter(({ complete, src }) => src && complete);
      while (isShown().length <= n) await new Promise(resolve => requestAnimationFrame(resolve));
      return performance.timeOrigin + performance.now();
    }, n);
    await page.locator('#composer-input').press('Enter');
    times.push((await arrival) - (await page.evaluate(() => pressed)));
  }
  return times;
}
