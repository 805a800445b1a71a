import type { Page } from 'playwright';

/** What the stand-in answers, by the operation's name; an operation that is missing here is missing in the shell. */
export type Answers = Record<string, (request: any) => unknown>;

/** A stand-in for the Android shell around a page. It outlives reloads. */
export class Shell {
  private readonly page: Page;
  /** They may change while the page is open. */
  readonly answers: Answers;
  /** Every call in order: the operation and what it was asked for. */
  readonly calls: [operation: string, request: any][] = [];

  private constructor(page: Page, answers: Answers) {
    this.page = page;
    this.answers = answers;
  }

  /** Loads the page anew, inside the shell. */
  static async around(page: Page, answers: Answers): Promise<Shell> {
    const shell = new Shell(page, answers);
    await page.exposeFunction('askShell', (operation: string, request: unknown) => {
      shell.calls.push([operation, request]);
      return answers[operation]!(request);
    });
    await page.addInitScript(operations => {
      const ask = (globalThis as any).askShell;
      const listeners = new EventTarget();
      Object.assign(globalThis, {
        kelvoPont: {
          plugins: {
            KelvoNative: {
              // Asked for at every start, whatever the test is about
              ...Object.fromEntries(['ping', 'stopRingtone', 'activerRetour'].map(name => [name, async () => ({})])),
              ...Object.fromEntries(operations.map(name => [name, (request?: object) => ask(name, request ?? null)])),
            },
          },
          addListener(plugin: string, name: string, action: (detail: unknown) => void) {
            const listener = (event: Event) => action((event as CustomEvent).detail);
            if (plugin === 'KelvoNative') listeners.addEventListener(name, listener);
            return { remove: () => listeners.removeEventListener(name, listener) };
          },
        },
        raiseInShell: (name: string, detail: unknown) => listeners.dispatchEvent(new CustomEvent(name, { detail })),
      });
    }, Object.keys(answers));
    await page.reload();
    return shell;
  }

  /** What the application asked of one operation. */
  asked(operation: string): any[] {
    return this.calls.filter(([name]) => name === operation).map(([, request]) => request);
  }

  /** Raises an event of the plugin, heard by who listens at the bridge. */
  async raise(name: string, detail: object = {}): Promise<void> {
    await this.page.evaluate(([name, detail]) => (globalThis as any).raiseInShell(name, detail), [name, detail] as const);
  }

  /** Raises an event of the window, its fields on the event itself. */
  async raiseOnWindow(name: string, fields: object = {}): Promise<void> {
    await this.page.evaluate(([name, fields]) => window.dispatchEvent(Object.assign(new Event(name), fields)), [
      name,
      fields,
    ] as const);
  }
}
