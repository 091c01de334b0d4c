import type { Browser } from './browser.ts';

/** The main window: a browser window of ours, driven over the debugging pipe. */
export class BrowserWindow {
  #session = '';
  #target = '';
  readonly closed: Promise<void>;

  private constructor(private browser: Browser) {
    this.closed = new Promise((resolve) => {
      browser.devtools.on('Target.targetDestroyed', ({ targetId }) => targetId === this.#target && resolve());
      void browser.ended.then(resolve);
    });
  }

  /** Resolves once the browser's first window is there and can be driven. */
  static async open(browser: Browser): Promise<BrowserWindow> {
    const window = new BrowserWindow(browser);
    const { devtools } = browser;
    const target = new Promise<string>((resolve, reject) => {
      devtools.on(
        'Target.targetCreated',
        ({ targetInfo }) => targetInfo.type === 'page' && resolve(targetInfo.targetId),
      );
      void browser.ended.then(() => reject(new Error('The browser ended before it opened a window.')));
    });
    await devtools.send('Target.setDiscoverTargets', { discover: true });
    window.#target = await target;
    const attached = await devtools.send('Target.attachToTarget', { targetId: window.#target, flatten: true });
    window.#session = attached.sessionId;
    await window.send('Page.enable');
    return window;
  }

  send<T = any>(method: string, parameters: Record<string, unknown> = {}): Promise<T> {
    return this.browser.devtools.send<T>(method, parameters, this.#session);
  }
  /** Hears an event of this window's page. */
  on(event: string, listener: (parameters: any) => void): () => void {
    return this.browser.devtools.on(event, (parameters, session) => session === this.#session && listener(parameters));
  }
}
