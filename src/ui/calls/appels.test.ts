/*
 * Checks the small object that stands for calls before the call manager is loaded, using the real
 * manager with some of its methods replaced. The tests follow one life: answers of an idle page,
 * the handover of what was noted early, signals passing one by one through a queue, and a load
 * that fails and is tried again. Every test gets a fresh app and facade, and signals enter through
 * `app.onCallSignal`, the hook that the facade installs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { App } from '../../core/store/store.ts';
import { $$, el } from '../kit/dom.ts';
import type { Ui } from '../shell/ui.ts';
import { GestionnaireAppels } from './appels.ts';
import { CallManager } from './call.ts';

/**
 * The second type lets the tests read members that the proxy forwards or that only the manager
 * has.
 */
let app: App;
let calls: GestionnaireAppels & Record<string, any>;
beforeEach(() => {
  document.body.replaceChildren(el('div', { id: 'call-root' }), el('div', { id: 'toasts' }));
  vi.spyOn(CallManager.prototype, '_cablerNoticeAppel').mockReturnValue();
  app = new App();
  calls = new GestionnaireAppels({ app } as Ui);
});
// One test uses fake timers and several replace methods of the shared prototype; left in place,
// they would reach into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// `toggleMute` is undefined because neither the facade nor its defaults know it. `then` is unknown
// in the same way, so awaiting the facade gives back the facade itself.
test('a page without a call answers for it and loads nothing', async () => {
  const { state, active, callId, _accepting, _grilleComplete, toggleMute } = calls;
  expect([state, active, callId, _accepting, _grilleComplete, toggleMute]).toEqual([
    'idle',
    false,
    null,
    false,
    false,
    undefined,
  ]);
  expect([calls.peers.size, calls.log]).toEqual([0, []]);
  calls.preparerReseauAppelEntrant();
  expect([await calls, calls.charge, calls._chargement]).toEqual([calls, false, null]);
});

// The first valid time wins, so `boot` stays 5 and 9 is dropped. 0, -3 and NaN are no times: the
// first of them is replaced by the current one. `members`, written early, stays on the facade,
// whereas `muted`, written after loading, lands on the manager.
test('what was noted and written before the manager is there counts afterwards', async () => {
  for (const at of [5, 9]) calls.marquerLatence('boot', at);
  const now = Date.now();
  for (const at of [0, -3, Number.NaN]) calls.marquerLatence('connect', at);
  calls.members = ['mine'];
  const manager = await calls.charger();
  expect(manager._latence).toEqual({ boot: 5, connect: calls._latence.connect });
  expect(manager._latence.connect).toBeGreaterThanOrEqual(now);
  expect([calls.members, manager.members]).toEqual([['mine'], []]);
  calls.muted = true;
  expect([manager.muted, calls.impl, await calls.charger()]).toEqual([true, manager, manager]);
});

// The waits of 30, 10 and 0 ms would finish as 3, 2, 1 if the signals ran side by side; 1, 2, 3
// proves the queue. The error of the second reaches its own sender only.
test('signals wait for the manager and for each other; one that fails is told and holds nobody up', async () => {
  const handled: unknown[] = [];
  vi.spyOn(CallManager.prototype, 'onSignal').mockImplementation(async (signal: any) => {
    await new Promise(resolve => setTimeout(resolve, signal.takes));
    handled.push(signal.n);
    if (signal.n === 2) throw new Error('trouble');
  });
  const hear = (n: number, takes: number) => app.onCallSignal!({ from: 'a', n, takes }).catch(error => error.message);
  expect(await Promise.all([hear(1, 30), hear(2, 10), hear(3, 0)])).toEqual([undefined, 'trouble', undefined]);
  expect(handled).toEqual([1, 2, 3]);
});

test('a signal that is never done with holds up the next one for a few seconds only', async () => {
  await calls.charger();
  vi.useFakeTimers();
  const heard = vi.spyOn(CallManager.prototype, 'onSignal').mockReturnValueOnce(new Promise(() => {}));
  const signals = Promise.all([1, 2].map(n => app.onCallSignal!({ from: 'a', n })));
  // Ten seconds cover the five for which the first signal may hold the queue; the second then gets
  // its turn.
  await vi.advanceTimersByTimeAsync(10_000);
  await signals;
  expect(heard).toHaveBeenCalledTimes(2);
});

test('a manager that cannot be loaded is told once, and tried again at the next need', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(CallManager.prototype, 'start').mockResolvedValue();
  const heard = vi.spyOn(CallManager.prototype, 'onSignal').mockResolvedValue();
  // Makes the load fail. Two needs in a row then give null twice but a single toast, and the
  // signal named `lost` is not delivered later on.
  const wiring = vi.mocked(CallManager.prototype._cablerNoticeAppel).mockImplementation(() => {
    throw new Error('incomplete page');
  });
  expect([await calls.start('dm'), await app.onCallSignal!({ from: 'lost' })]).toEqual([null, null]);
  expect($$('.toast').map(({ textContent }) => textContent)).toEqual(['Module d’appel indisponible — vérifiez la connexion.']);
  wiring.mockReturnValue();
  await app.onCallSignal!({ from: 'heard' });
  expect(heard.mock.calls).toEqual([[{ from: 'heard' }]]);
  expect(calls.charge).toBe(true);
});
