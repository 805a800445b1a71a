/*
 * Plays two days around a clock change in half-hour steps and checks that every reminder rings
 * once, at the right local time. Ana announces dates and a timetable in a group; Bo's page hands
 * reminders to a simulated phone, which keeps them by id and rings those that are due. At each
 * step the phone's time moves first, then the clocks of both pages.
 */
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { Shell } from './support/shell.ts';
import { browser, server } from './support/stage.ts';
import { introduce, PHONE, Visitor } from './support/visitor.ts';

/** More often than anything rings. */
const STEP = 30 * 60_000;
const PARIS = { timezoneId: 'Europe/Paris' };
/**
 * Gives texts such as "sam. 16:00", which serve both as the keys of the planned events and in the
 * list of what rang.
 */
const clock = new Intl.DateTimeFormat('fr-FR', {
  ...{ timeZone: 'Europe/Paris', weekday: 'short', hour: '2-digit', minute: '2-digit' },
});

test.each([
  ['forward', '2026-03-28T12:00+01:00', '2026-03-29', '2026-03-30', '+02:00'],
  ['back', '2026-10-24T12:00+02:00', '2026-10-25', '2026-10-26', '+01:00'],
])('in the two days in which the clocks go %s, everything rings once, at its time', async (_, start, sunday, monday, zone) => {
  const ana = await Visitor.arrive(browser, server, PARIS);
  const bo = await Visitor.arrive(browser, server, { ...PARIS, ...PHONE });
  for (const { page } of [ana, bo]) {
    // The reload makes the application start under the installed clock.
    await page.clock.install({ time: start });
    await page.reload();
  }
  await ana.signUp('Ana');
  const boId = await bo.signUp('Bo');
  await introduce(ana, bo);
  const groupId = await ana.page.evaluate(id => {
    const group = kelvo.app.createGroupChat({ name: 'Classe', memberIds: [id] }).id;
    void kelvo.ui!.openChat(group);
    return group;
  }, boId);
  // The offset is the one after the change, which is right because every announced time is later
  // than Sunday's change.
  const announce = (titre: string, when: string) =>
    ana.page.evaluate(([id, echeance]) => kelvo.app.sendEcheance(id, echeance), [
      groupId,
      { titre, quand: Date.parse(when + zone), details: '', rappel: true },
    ] as const);

  /** What the phone holds, and what it has rung for. */
  const held = new Map<string, { titre: string; quand: number }>();
  const rung: string[] = [];
  let now = Date.parse(start);
  const shell = await Shell.around(bo.page, {
    planifierRappel: ({ id, titre, quand }) => {
      // The page's clock is set a moment after the phone's: what it hands over until then has rung
      if (quand > now) held.set(id, { titre: titre.replace(/\s/g, ' '), quand });
      return { ok: true };
    },
    // Answers whether the reminder was still held, so one that has rung can no longer be
    // cancelled.
    annulerRappel: ({ id }) => ({ ok: held.delete(id) }),
  });
  await bo.online();
  await announce('Examen', `${sunday}T15:00`);
  await announce('Rapport', `${monday}T10:00`);
  // Day 6 is Sunday and day 0 is Monday. A lesson at 08:00 is expected to ring at 07:30.
  const entrees = [6, 0].map(jour => ({ jour, debut: '08:00', fin: '09:00', matiere: jour ? 'Yoga' : 'Droit', lieu: '' }));
  await ana.page.evaluate(([id, entrees]) => kelvo.app.envoyerPlanning(id, { titre: 'Semestre', entrees }), [
    groupId,
    entrees,
  ] as const);
  const { page } = bo;
  await page.evaluate(() => kelvo.ui!.setNav('discover'));
  await page.tap('text="Fiches"');
  await page.tap('text=Nouvelle fiche');
  await page.getByLabel('Question').fill('Capitale ?');
  await page.getByLabel('Réponse').fill('Oslo');
  await page.tap('.fiche-form .btn');
  await page.getByText('Fiche enregistrée').waitFor();
  await page.reload();
  // Two dates, two lessons and one reminder for the cards.
  await expect.poll(() => held.size).toBe(5);

  const cards = () => ana.page.locator('#messages .echeance small').allTextContents();
  // None of the keys lies between two and three on Sunday, the hour that is skipped in spring and
  // comes twice in autumn.
  const happens: Record<string, () => unknown> = {
    'sam. 16:00': () => page.reload(),
    'sam. 23:30': async () => expect(await cards()).toEqual([expect.stringMatching(/^demain/), expect.stringMatching(/^lun/)]),
    'dim. 00:30': () => expect.poll(cards).toEqual([expect.stringMatching(/^aujourd'hui/), expect.stringMatching(/^demain/)]),
    'dim. 05:00': () => page.reload(),
    'dim. 10:00': async () => {
      // An hour before 10:40 has already passed at 10:00, so this one is expected to ring within
      // minutes.
      await announce('Oral', `${sunday}T10:40`);
      await expect.poll(() => [...held.values()].map(({ titre }) => titre)).toContain('Échéance : Oral');
    },
  };
  // From Saturday noon to Monday noon there are 47 hours in spring and 49 in autumn, so 94 or 98
  // steps.
  while (now < Date.parse(`${monday}T12:00${zone}`)) {
    now += STEP;
    // Notes the planned time, not the time of the step, so a reminder planned for the wrong minute
    // is noticed.
    for (const [id, { titre, quand }] of held) if (quand <= now && held.delete(id)) rung.push(`${clock.format(quand)} ${titre}`);
    // Taken before the clocks move, so that the wait at the end of the step sees only new calls to
    // the phone.
    const { length } = shell.calls;
    for (const { page } of [ana, bo]) await page.clock.fastForward(STEP);
    await happens[clock.format(now)]?.();
    await ana.page.evaluate(id => kelvo.app.sendText(id, 'Et toi ?'), groupId);
    // The cards come last
    await expect.poll(() => shell.calls.length > length && shell.calls.at(-1)![1].id).toContain('fiches');
  }
  // Leaves the day open, since it stands for both Saturday and Sunday evening.
  const cardsDue = expect.stringMatching(/18:00 Réviser : 1 fiche/);
  expect(rung).toEqual([
    cardsDue,
    'dim. 07:30 Cours : Yoga',
    expect.stringMatching(/^dim. 10:0\d Échéance : Oral$/),
    'dim. 14:00 Échéance : Examen',
    cardsDue,
    'lun. 07:30 Cours : Droit',
    'lun. 09:00 Échéance : Rapport',
  ]);

  expect(held.size).toBe(3); // next week's lessons, and the cards of the evening
  // Not awaited, because the logout still needs the confirmation that is tapped next.
  await page.evaluate(() => void kelvo.ui!.logout());
  await page.locator('.modal .btn--danger').tap();
  await page.waitForSelector('#onboarding:not(.hidden)');
  // Logging out has to cancel everything that the phone still holds.
  expect([...held]).toEqual([]);
  expect([...ana.complaints, ...bo.complaints]).toEqual([]);
});
