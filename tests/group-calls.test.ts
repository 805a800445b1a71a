/*
 * Takes one group call from ringing to its end over five pages of four people, Bo having two. A
 * step presses a button in one page, then waits until call states or playing sounds show the
 * effect in the pages concerned, so the steps depend on their order. At the end the entries that
 * the call left in the group's messages are compared for one who answered and one who declined.
 */
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import type {} from '../src/app.ts';
import { browser, server } from './support/stage.ts';
import { introduce, Visitor } from './support/visitor.ts';

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * The state goes in as an argument, since the inner function runs in the browser and cannot see
 * variables of this process.
 */
const all = (pages: Page[], state: string) =>
  Promise.all(pages.map(page => page.waitForFunction(state => kelvo.ui!.calls.state === state, state)));

/** Everyone on these pages is in the call with all the others, and with nobody else, and their sound is played. */
const hearEachOther = (...pages: Page[]) =>
  Promise.all(
    pages.map(page =>
      page.waitForFunction(others => {
        // With three pages in the call each must have exactly two such tiles, so a leftover tile
        // fails as much as one that is lacking.
        const sounds = [...document.querySelectorAll<HTMLAudioElement>('.call-tile[data-peer] audio')];
        return sounds.length === others && sounds.every(sound => !sound.paused && !sound.muted && sound.currentTime > 0.2);
      }, pages.length - 1),
    ),
  );

test('a group is called: one declines, one answers in one of two pages, one answers late, the caller leaves and they talk on', async () => {
  const names = ['Ana', 'Bo', 'Cléo', 'Dan'];
  const people = await Promise.all(names.map(() => Visitor.arrive(browser, server)));
  const [ana, bo, cleo, dan] = people.map(({ page }) => page) as [Page, Page, Page, Page];
  // Ana's own id is dropped, because she founds the group and names just the others as members.
  const [, ...others] = await Promise.all(people.map((person, index) => person.signUp(names[index]!)));
  await Promise.all(people.slice(1).map(other => introduce(people[0]!, other)));
  const group = await ana.evaluate(memberIds => kelvo.app.createGroupChat({ name: 'Club', memberIds }).id, others);
  await Promise.all([bo, cleo, dan].map(page => page.waitForFunction(id => kelvo.app.chats.has(id), group)));
  // A page of the same context shares Bo's storage, so it comes online without signing up.
  const boToo = await bo.context().newPage();
  await boToo.goto(server.url);
  await boToo.waitForFunction(() => globalThis.kelvo?.app.status === 'online');

  // Nobody's phone stops ringing because the machine is busy
  const endless = async () => {
    const calls = await kelvo.ui!.calls.charger();
    // Must be replaced before the call button is pressed, or a timeout could already be running.
    calls._startTimeout = () => {};
  };
  await Promise.all([ana, bo, boToo, cleo, dan].map(page => page.evaluate(endless)));
  await ana.evaluate(id => kelvo.ui!.openChat(id), group);
  await ana.click('#btn-call');
  await all([bo, boToo, cleo, dan], 'ringing');
  await press(cleo, 'Refuser');
  await all([cleo], 'idle');
  await press(boToo, 'Accepter');
  // Nothing was pressed in this page: the answer in Bo's other page ends its ringing.
  await all([bo], 'idle');
  await hearEachOther(ana, boToo);
  await press(dan, 'Accepter');
  await hearEachOther(ana, boToo, dan);

  await press(ana, 'Raccrocher');
  await all([ana], 'idle');
  await hearEachOther(boToo, dan);
  await press(dan, 'Raccrocher');
  await all([bo, boToo, cleo, dan], 'idle');

  const entries = (page: Page) =>
    page.evaluate(
      id => kelvo.app.messages.get(id)!.flatMap(({ call }) => (call ? [[call.outcome, call.participants]] : [])),
      group,
    );
  // Three are Ana, Bo and Dan; Bo's two pages count once.
  await expect.poll(() => entries(ana)).toEqual([['ended', 3]]);
  await expect.poll(() => entries(cleo)).toEqual([['missed', 0]]);
  const faults = people.flatMap(({ complaints }) => complaints).filter(text => !text.includes('[kelvo'));
  expect(faults).toEqual([]);
});
