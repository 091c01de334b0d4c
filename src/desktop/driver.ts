import type { BrowserWindow } from './window.ts';

/** A window manager may not let a window be as narrow as was asked. */
const RESIZING_LIMIT_MS = 2_000;

/** Acts on a window's page as a person and a test would: runs scripts, presses keys, takes pictures. */
export class PageDriver {
  /** Settles when the page has loaded. */
  readonly loaded: Promise<void>;
  /** Settles with the reason when the page's process went away. */
  readonly gone: Promise<string>;
  /** Of the window, before somebody here made it narrower. */
  #ownWidth: number | null = null;

  constructor(private window: BrowserWindow) {
    this.gone = new Promise((resolve) => {
      window.on('Inspector.targetCrashed', () => resolve('crashed'));
      void window.closed.then(() => resolve('closed'));
    });
    this.loaded = new Promise((resolve) => {
      window.on('Page.loadEventFired', () => resolve());
      // It may have loaded before anybody listened. A window begins with an empty page, which is not meant.
      void this.run<boolean>("document.readyState === 'complete' && location.protocol !== 'about:'").then(
        (done) => done && resolve(),
        () => {},
      );
    });
  }

  /** Runs an expression in the page and answers what it, or its promise, comes to. Rejects with the page's error. */
  async run<T>(expression: string): Promise<T> {
    const { result, exceptionDetails } = await this.window.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(messageOf(exceptionDetails));
    return result.value as T;
  }

  /** Hears the errors that the page logs or does not catch; answers how to stop. */
  onError(listener: (message: string) => void): () => void {
    const stops = [
      this.window.on('Runtime.consoleAPICalled', ({ type, args }) => {
        if (type === 'error') listener(args.map((arg: any) => arg.value ?? arg.description ?? '').join(' '));
      }),
      this.window.on('Runtime.exceptionThrown', ({ exceptionDetails }) => listener(messageOf(exceptionDetails))),
    ];
    // The browser would begin with what it heard before.
    void this.window.send('Runtime.discardConsoleEntries').catch(() => {});
    void this.window.send('Runtime.enable').catch(() => {});
    return () => {
      for (const stop of stops) stop();
      void this.window.send('Runtime.disable').catch(() => {});
    };
  }

  async focus(): Promise<void> {
    await this.window.send('Page.bringToFront');
  }

  /** Types one character, as the keyboard would. */
  async type(character: string): Promise<void> {
    await this.window.send('Input.dispatchKeyEvent', { type: 'char', text: character });
  }

  /** Presses and releases the left button there; the second press of a double click says so with `count` 2. */
  async click(x: number, y: number, count = 1): Promise<void> {
    for (const type of ['mousePressed', 'mouseReleased'])
      await this.window.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: count });
  }

  /** Makes the window so wide; null gives it back the width that it had before the first change. */
  async setWidth(width: number | null): Promise<void> {
    const now = await this.window.width();
    this.#ownWidth ??= now;
    const next = width ?? this.#ownWidth;
    if (width === null) this.#ownWidth = null;
    if (next === now) return;
    const inner = (await this.run<number>('innerWidth')) + next - now;
    await this.window.setWidth(next);
    // The page hears of it later, and lays itself out again in its next frame.
    await this.run(`new Promise((done) => {
      const look = () => (innerWidth === ${inner} ? requestAnimationFrame(() => setTimeout(done)) : setTimeout(look, 20));
      look();
      setTimeout(done, ${RESIZING_LIMIT_MS});
    })`);
  }

  /** Has the page believe that the desktop prefers these colours; null: those that it does prefer. */
  async setScheme(scheme: 'light' | 'dark' | null): Promise<void> {
    const features = scheme ? [{ name: 'prefers-color-scheme', value: scheme }] : [];
    await this.window.send('Emulation.setEmulatedMedia', { features });
  }

  /** What the window shows, as a PNG. */
  async picture(): Promise<Buffer> {
    const { data } = await this.window.send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(data, 'base64');
  }
}

/** The message of an error object, or the text of whatever else was thrown. */
function messageOf({ exception, text }: { exception?: any; text: string }): string {
  const message = exception?.preview?.properties?.find((property: any) => property.name === 'message')?.value;
  return (
    message ??
    exception?.description?.split('\n')[0]?.replace(/^(Uncaught )?\w*Error: /, '') ??
    String(exception?.value ?? text)
  );
}
