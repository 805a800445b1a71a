/*
 * Fills a group with ballots and polls through the app's own calls, then times presses on the
 * options of the newest poll. The page is reloaded after sign-up and before anything is added.
 * Filling, pressing and timing all happen in one script inside the page, so no driver round trips
 * enter the times.
 */
import { openBrowser } from '../support/browser.ts';
import type { TestServer } from '../support/server.ts';
import { Visitor } from '../support/visitor.ts';
import type { Figure } from './figure.ts';
import { middle, watchScreen } from './screens.ts';

const POLLS = 30;
const BALLOTS = 2000;
const PRESSES = 15;

/** How long a press on an option takes to show, in a conversation full of polls and ballots. */
export async function benchPolls(server: TestServer): Promise<Figure[]> {
  const browser = await openBrowser();
  try {
    const visitor = await Visitor.arrive(browser, server);
    const { page } = visitor;
    // Init scripts run again at each navigation, so `shown` is still there after the reload.
    await page.addInitScript(watchScreen);
    await visitor.signUp('Ana');
    await page.reload();
    await visitor.online();
    const times = await page.evaluate(
      async ([polls, ballots, presses]) => {
        const { app, ui } = kelvo;
        const { id: chatId } = app.createGroupChat({ name: 'Classe', memberIds: [] });
        // Starts about 2 h 47 min ago, which keeps all the timestamps in the past. Ballots take
        // the first 2000 ms and the polls follow, so the last poll is the newest message.
        const now = Date.now() - 1e7;
        const common = { chatId, senderId: app.me!.id, text: 'Qui ?', state: 'read' as const };
        const options = ['o1', 'o2', 'o3', 'o4'].map(id => ({ id, texte: id }));
        for (let n = 0; n < ballots; n++) {
          // Ballot 31 goes to poll 1 and option `o4`, since 31 % 30 is 1 and 31 % 4 is 3. Each
          // poll ends up with 66 or 67 ballots.
          const vote = { sondageId: `m_poll${n % polls}`, choix: [`o${1 + (n % 4)}`] };
          const ballot = { kind: 'vote' as const, id: `m_${n}`, ts: now + n, sondageId: vote.sondageId, vote };
          // The last `senderId` overrides the one in `common`, so each ballot has a different
          // voter.
          await app._appendMessage({ ...common, ...ballot, senderId: `kl-${n}` });
        }
        for (let n = 0; n < polls; n++) {
          const sondage = { question: `Qui ${n} ?`, options, multiple: false, anonyme: false, closesAt: null };
          await app._appendMessage({ ...common, kind: 'sondage', id: `m_poll${n}`, ts: now + ballots + n, sondage });
        }
        await ui!.openChat(chatId);
        const last = `[data-msg=m_poll${polls - 1}] .sondage__option`;
        await shown(last);
        const times: number[] = [];
        for (let n = 0; n < presses; n++) {
          await new Promise(resolve => setTimeout(resolve, 300)); // as a person presses
          // Goes round the four options, so a press never repeats the one before. A repeated
          // option could already be marked as pressed and end the wait at once.
          const key = `[data-key=o${1 + (n % 4)}]`;
          const begin = performance.now();
          document.querySelector<HTMLElement>(last + key)!.click();
          times.push((await shown(`${last}${key}[aria-pressed=true]`)) - begin);
        }
        return times;
      },
      [POLLS, BALLOTS, PRESSES] as const,
    );
    return [middle(`a press in a poll, with ${POLLS} polls and ${BALLOTS.toLocaleString('en')} ballots loaded`, times, 100)];
  } finally {
    await browser.close();
  }
}
