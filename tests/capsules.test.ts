/*
 * Follows time capsules from sealing to opening between two visitors. Both pages run on a clock
 * that the tests move, so that days pass in an instant. The first test looks for the sealed words
 * wherever a page could give them away, then lets the time come. The second goes on in the same
 * conversation and counts on the capsule that the first has left there.
 */
import type { Page } from 'playwright';
import { beforeAll, expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

const DAY = 86_400_000;
const WORDS = 'Je savais que tu y arriverais';

/**
 * Undefined until `beforeAll` has run, hence the exclamation marks in the tests.
 */
let [ana, bo]: Visitor[] = [];
let chatId: string;

const openChat = ({ page }: Visitor) => page.evaluate(id => kelvo.ui!.openChat(id), chatId);
/**
 * Works only while a single capsule is on the page, as Playwright refuses to click when several
 * elements match.
 */
const action = async ({ page }: Visitor, name: string) => {
  await page.locator('.capsule-card').click({ button: 'right' });
  await page.getByText(name, { exact: true }).click();
};

beforeAll(async () => {
  [ana, bo] = (await Promise.all([Visitor.arrive(browser, server), Visitor.arrive(browser, server, PHONE)])) as [
    Visitor,
    Visitor,
  ];
  // Installed before the sign-up, so that timers set from then on follow the clock that the tests
  // move.
  for (const { page } of [ana, bo]) await page.clock.install();
  await Promise.all([ana.signUp('Ana'), bo.signUp('Bo')]);
  await introduce(ana, bo);
  chatId = await ana.page.evaluate(id => kelvo.app._ensureDmChat(id).id, await bo.online());
});

/** All that a page shows, and says to those who do not see it. */
const shown = ({ page }: Visitor) => page.evaluate(() => document.documentElement.outerHTML);

test('what is sealed stands nowhere before its time, opens by itself on both sides, and stays open', async () => {
  const [{ page }, { page: phone }] = [ana!, bo!];
  const notices: string[][] = [];
  await phone.exposeFunction('noted', (...words: string[]) => void notices.push(words));
  await phone.evaluate(() => {
    const { ui } = kelvo;
    const { notify } = ui!;
    // Notes the title and the text of every notice, then passes the call on unchanged. The wrapper
    // lasts until the page is reloaded.
    ui!.notify = (...details: Parameters<typeof notify>) => {
      (globalThis as any).noted(details[0], details[1]);
      return notify.apply(ui, details);
    };
  });
  await openChat(ana!);
  await page.click('#btn-attach');
  await page.getByRole('menuitem', { name: 'Capsule temporelle' }).click();
  await page.keyboard.type(WORDS);
  await page.click('text=Dans 7 jours');
  // The second click must not seal a second capsule: one notice and one card are expected below.
  await page.getByRole('button', { name: 'Sceller la capsule' }).dblclick();
  await page.locator('.capsule-card').waitFor();
  await expect.poll(() => notices).toEqual([['Ana', expect.any(String)]]);

  await openChat(bo!);
  // A few moments have passed since the sealing, so the seven days are no longer full and are
  // rounded down.
  await phone.getByText('S’ouvre dans 6 j 23 h').waitFor();
  expect(await phone.locator('.capsule-card').count()).toBe(1);
  // Pinning, bookmarking and answering each show a message in another place, where the sealed
  // words could slip out.
  await action(bo!, 'Épingler dans la conversation');
  await action(bo!, 'Enregistrer dans les signets');
  await action(bo!, 'Répondre');
  await phone.keyboard.type('Hâte !');
  await phone.click('#btn-send');
  // Once the answer has arrived, Ana's page too has all that could quote the capsule.
  await page.getByText('Hâte').first().waitFor();
  for (const visitor of [ana!, bo!]) {
    expect(await visitor.page.evaluate(words => kelvo.app.search(words), WORDS)).toEqual([]);
    expect(await shown(visitor)).not.toContain(WORDS);
  }
  expect(notices.flat().join(' ')).not.toContain(WORDS);

  // Both clocks move before either page is looked at. Nobody touches the capsule: it has to open
  // by itself.
  for (const visitor of [ana!, bo!]) await visitor.page.clock.fastForward(7 * DAY);
  for (const visitor of [ana!, bo!]) await visitor.page.locator('.capsule-card', { hasText: WORDS }).waitFor();
  await phone.locator('#pinned-banner', { hasText: WORDS }).waitFor();
  await reopenAfter(phone, 400);
  await openChat(bo!);
  await phone.locator('.capsule-card', { hasText: WORDS }).waitFor();
});

/**
 * Moves the date without running the timers in between, then starts the page anew. The days count
 * from the test's own clock, not from the page's: after seven days forward, 400 means 393 more.
 */
async function reopenAfter(page: Page, days: number): Promise<void> {
  await page.clock.setSystemTime(Date.now() + days * DAY);
  await page.reload();
  await page.waitForFunction(() => globalThis.kelvo?.app.me);
}

test('where messages disappear, nothing is sealed beyond their life', async () => {
  const { page } = ana!;
  // The messages now live for 24 hours, so a capsule of one day is refused and one of an hour is
  // accepted.
  await page.evaluate(id => kelvo.app.reglerEphemere(id, 86_400_000), chatId);
  await page.click('#btn-attach');
  await page.getByRole('menuitem', { name: 'Capsule temporelle' }).click();
  await page.keyboard.type('Bonne année');
  await page.click('text=Dans 1 jour');
  await page.getByRole('button', { name: 'Sceller la capsule' }).click();
  await page.getByText('Ici, les messages disparaissent après 24 heures').waitFor();
  // The refusal leaves the form open with its text, so another time is all it needs.
  await page.click('text=Dans 1 heure');
  await page.getByRole('button', { name: 'Sceller la capsule' }).click();
  // The capsule of the first test and the one of an hour; the refused one has left nothing.
  await expect.poll(() => page.locator('.capsule-card').count()).toBe(2);
});
