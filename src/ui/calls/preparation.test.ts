/*
 * Runs both early-preparation entry points against a fake shell plugin, whose answer the test
 * flips through one shared object. With no call expected, each must return null and hold no
 * stream. With one expected, it must give a live but disabled audio track, which ends after thirty
 * seconds without a call.
 */
import { afterEach, expect, test, vi } from 'vitest';

// The modules look for the shell when they load
const expected = { actif: false, callId: 'c1' };
const plugin = { getIncomingCallPreloadState: async () => expected };
Object.assign(globalThis, { kelvoPont: { plugins: { KelvoNative: plugin } } });
const { Phone } = await import('../../../tests/support/phones.ts');
afterEach(() => vi.useRealTimers());

test.each(['prechargerAppelEntrant', 'prechaufferMaterielAppelEntrant'] as const)(
  '%s opens the microphone for an announced call alone, unheard, and closes it when nobody calls',
  async prepare => {
    // Only the timeouts are faked, so awaited promises still settle by themselves.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const ana = Phone.real('ana', ['ana', 'ben']);
    ana._prepareIce = async () => [];
    expected.actif = false;
    expect(await ana[prepare]()).toBeNull();
    expect(ana._fluxAudioPrecharge).toBeNull();

    expected.actif = true;
    const [track] = (await ana[prepare]())!.getTracks();
    expect([track!.kind, track!.enabled, track!.readyState]).toEqual(['audio', false, 'live']);
    vi.advanceTimersByTime(30_000);
    expect([track!.readyState, ana._fluxAudioPrecharge]).toEqual(['ended', null]);
  },
);
