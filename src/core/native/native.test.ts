/*
 * Checks how the client's door to the Android shell behaves with no shell, with one that lacks
 * operations, with one that refuses and with one that answers. The module reads its bridge once,
 * while it loads, so the plain import stands for a browser and `shellWith` loads a separate copy
 * around each fake plugin. The fakes record what crosses the bridge, and a silenced `console.warn`
 * records what is told. Both are compared with what the caller gets back.
 */
import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest';
import type * as Native from './native.ts';
import * as browser from './native.ts';

let warning: Mock;
beforeEach(() => {
  warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Not set back between tests: loaded modules stay cached, and a used number would bring back a
 * copy bound to an earlier plugin.
 */
let loaded = 0;
/** The module as it loads in a shell that knows these operations. */
async function shellWith(plugin: object): Promise<typeof Native> {
  // Has to precede the import, since the module looks for the bridge only while it loads.
  Object.assign(globalThis, { kelvoPont: { plugins: { KelvoNative: plugin } } });
  try {
    const address = new URL('./native.ts', import.meta.url);
    address.search = `shell=${loaded++}`;
    return await import(/* @vite-ignore */ address.href);
  } finally {
    // The loaded copy keeps its own reference to the plugin, so the global can go, also when the
    // import fails.
    Reflect.deleteProperty(globalThis, 'kelvoPont');
  }
}

const MiB = 1024 ** 2;
/** Claims a size that no test should have to hold. */
const blobOf = (size: number) => {
  const blob = new Blob(['octets'], { type: 'image/png' });
  // An own property hides the prototype's getter; reading the blob still yields the six real
  // bytes.
  Object.defineProperty(blob, 'size', { value: size });
  return blob;
};

test('a browser, and a shell that knows no operation yet, give neutral values and are silent', async () => {
  for (const native of [browser, await shellWith({})]) {
    expect(await native.notifierMention({ nom: 'Ana' })).toBe(false);
    expect(await native.mediasRecents()).toBeNull();
    expect(await native.enregistrerDansGalerie(blobOf(6))).toBe(false);
    expect(await native.openInShell(blobOf(6), 'a', 'b')).toBeNull();
    // A file has no neutral value, so this one rejects, and does so before the `try` that would
    // warn.
    await expect(native.mediaRecente('7')).rejects.toThrow('lecture_media_indisponible');
  }
  expect(browser.nativeDisponible()).toBe(false);
  expect((await shellWith({})).nativeDisponible()).toBe(true);
  expect(warning).not.toHaveBeenCalled();
});

test('a refusal of the shell is told in the console; only who lists or reads the phone’s media hears of it', async () => {
  const refuse = vi.fn().mockRejectedValue(new Error('refus'));
  const shell = await shellWith({
    notifierMention: refuse,
    enregistrerMedia: refuse,
    mediasRecents: refuse,
    lireMediaRecent: refuse,
  });
  expect(await shell.notifierMention()).toBe(false);
  expect(await shell.enregistrerDansGalerie(blobOf(6))).toBe(false);
  await expect(shell.mediasRecents()).rejects.toThrow('refus');
  await expect(shell.mediaRecente('7')).rejects.toThrow('refus');
  // One line for each refusal in order of the calls, with the error's message rather than the
  // error, also where it is thrown on.
  expect(warning.mock.calls).toEqual([
    ['[kelvo] notification de mention impossible', 'refus'],
    ['[kelvo] enregistrement natif impossible', 'refus'],
    ['[kelvo] médias récents indisponibles', 'refus'],
    ['[kelvo] lecture du média impossible', 'refus'],
  ]);
});

test('a photo of the phone becomes a file, and one of a conversation goes to the gallery up to 96 MiB', async () => {
  const enregistrerMedia = vi.fn().mockResolvedValue({ ok: true });
  const lireMediaRecent = vi
    .fn()
    .mockResolvedValueOnce({ contenu: btoa('octets'), nom: 'mer.jpg' })
    .mockResolvedValue({});
  const shell = await shellWith({ enregistrerMedia, lireMediaRecent });
  const file = await shell.mediaRecente('7', 'video');
  expect(lireMediaRecent).toHaveBeenCalledWith({ id: '7', categorie: 'video' });
  expect([file.name, file.type, await file.text()]).toEqual(['mer.jpg', 'application/octet-stream', 'octets']);
  await expect(shell.mediaRecente('7')).rejects.toThrow('media_absent');

  // Zero bytes fail the size check, exactly 96 MiB passes because the limit is inclusive, and one
  // byte more is turned away before the bridge.
  const saved = await Promise.all([0, 96 * MiB, 96 * MiB + 1].map(size => shell.enregistrerDansGalerie(blobOf(size))));
  expect(saved).toEqual([false, true, false]);
  expect(enregistrerMedia).toHaveBeenCalledExactlyOnceWith({ base64: btoa('octets'), nom: 'kelvo-media', mime: 'image/png' });
});

test('a document goes to the phone in slices of 1 MiB, an empty one in one, and is withdrawn when a slice is refused', async () => {
  const ouvrirFichierDebut = vi.fn().mockResolvedValue({ token: 'T' });
  const ouvrirFichierBloc = vi.fn().mockResolvedValue({ ok: true });
  const ouvrirFichierFin = vi.fn().mockResolvedValue({});
  // Even a failing withdrawal must not reach the caller, who still gets false.
  const ouvrirFichierAnnuler = vi.fn().mockRejectedValue(new Error('déjà parti'));
  const shell = await shellWith({ ouvrirFichierDebut, ouvrirFichierBloc, ouvrirFichierFin, ouvrirFichierAnnuler });
  const slices = async (size: number) => {
    // Clears the recorded calls but keeps the prepared answers, including the single refusal
    // queued further down.
    ouvrirFichierBloc.mockClear();
    const isTaken = await shell.openInShell(new Blob([new Uint8Array(size)]), 'plan.pdf', 'application/pdf');
    return [isTaken, ...ouvrirFichierBloc.mock.calls.map(([{ index, donnees }]) => [index, atob(donnees).length])];
  };
  expect(await slices(0)).toEqual([true, [0, 0]]);
  expect(await slices(MiB)).toEqual([true, [0, MiB]]);
  // The second slice starts at 1,048,576 and holds the one byte left; at exactly 1 MiB the loop
  // ends before it.
  expect(await slices(MiB + 1)).toEqual([true, [0, MiB], [1, 1]]);
  expect(ouvrirFichierDebut).toHaveBeenLastCalledWith({ nom: 'plan.pdf', mime: 'application/pdf', taille: MiB + 1 });
  expect([ouvrirFichierFin.mock.calls.length, ouvrirFichierAnnuler.mock.calls.length]).toEqual([3, 0]);

  // An answer without `ok` counts as a refusal, so the second slice is never sent.
  ouvrirFichierBloc.mockResolvedValueOnce({});
  expect(await slices(MiB + 1)).toEqual([false, [0, MiB]]);
  expect(ouvrirFichierAnnuler).toHaveBeenCalledExactlyOnceWith({ token: 'T' });
  expect(ouvrirFichierFin).toHaveBeenCalledTimes(3);
  expect(warning).toHaveBeenCalledWith('[kelvo] ouverture du document impossible', 'morceau refusé');

  // Without a token nothing can be sent, so the result is false with no slice after it.
  ouvrirFichierDebut.mockResolvedValueOnce({});
  expect(await slices(MiB)).toEqual([false]);
});
