import type { Browser } from 'playwright';

/**
 * A page that nobody watches: the driver of the other tests is sent a copy of every frame that a page receives, which takes longer
 * than the page itself does when they are long.
 */
export class BarePage {
  private readonly send: (method: string, params?: object) => Promise<any>;

  private constructor(send: BarePage['send']) {
    this.send = send;
  }

  static async open(browser: Browser, url: string): Promise<BarePage> {
    const session = await browser.newBrowserCDPSession();
    const { browserContextId } = await session.send('Target.createBrowserContext');
    const { targetId } = await session.send('Target.createTarget', { url: 'about:blank', browserContextId });
    const { sessionId } = await session.send('Target.attachToTarget', { targetId });
    const answers = new Map<number, (answer: any) => void>();
    session.on('Target.receivedMessageFromTarget', ({ message }) => {
      const { id, ...answer } = JSON.parse(message);
      answers.get(id)?.(answer);
      answers.delete(id);
    });
    let last = 0;
    const page = new BarePage((method, params = {}) => {
      const id = ++last;
      const answer = new Promise(resolve => answers.set(id, resolve));
      const message = JSON.stringify({ id, method, params });
      return session.send('Target.sendMessageToTarget', { sessionId, message }).then(() => answer);
    });
    await page.send('Page.navigate', { url });
    return page;
  }

  private async run(expression: string): Promise<any> {
    const { result } = await this.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    if (result.exceptionDetails) throw new Error(result.exceptionDetails.exception?.description ?? 'error in the page');
    return result.result.value;
  }

  /** Runs a function in the page, as the driver does. */
  evaluate<R, A>(work: (argument: A) => R, argument?: A): Promise<Awaited<R>> {
    return this.run(`(${work})(${JSON.stringify(argument)})`);
  }

  /** Resolves when the function finds something. */
  async until<A>(test: (argument: A) => unknown, argument?: A): Promise<void> {
    const look = () => this.run(`Boolean((${test})(${JSON.stringify(argument)}))`).catch(() => false); // it may be loading
    while (!(await look())) await new Promise(resolve => setTimeout(resolve, 20));
  }
}
