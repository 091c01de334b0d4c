import { execFile } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Ends } from '../shared/wire.ts';
import type { Bounds, Browser } from './browser.ts';

type Command = 'cut' | 'copy' | 'paste' | 'selectAll';

interface Keeper {
  /** Lets the page save; settles in a few seconds at most. False: the page would lose something and wants to stay. */
  leave(ends: Ends): Promise<boolean>;
}

/** How long a page must have lived to be started again after a crash. */
const CRASH_PAUSE = 10_000;
/** So long (ms) after its last change of size, a window says whether it is maximized. */
const SETTLED = 300;
/** How long (ms) a busy window manager may take to look at a new window. */
const MANAGER_LIMIT = 30_000;

/** The main window: the first one of a browser of ours, driven over the debugging pipe. */
export class BrowserWindow {
  #session = '';
  #target = '';
  /** What the browser was about to do when the page said that it is not ready. */
  #interrupted: 'reload' | 'stay' | null = null;
  #saved = false;
  /** Whether a window manager is there to grow and shrink windows. */
  #managed = true;
  /** Settles when the window was closed, in whatever way; false when it was lost with its browser. */
  readonly closed: Promise<boolean>;

  constructor(
    private browser: Browser,
    private keeper: Keeper,
  ) {
    const { devtools } = browser;
    this.closed = new Promise((resolve) => {
      devtools.on('Target.targetDestroyed', ({ targetId }) => targetId === this.#target && resolve(true));
      void browser.ended.then((intended) => this.#target && resolve(intended));
    });
    const here = (listener: (event: any) => void) => (event: any, session?: string) =>
      session === this.#session && (event.frameId === undefined || event.frameId === this.#target) && listener(event);
    devtools.on(
      'Page.frameStartedNavigating',
      here(({ navigationType }) => (this.#interrupted = navigationType.startsWith('reload') ? 'reload' : 'stay')),
    );
    devtools.on(
      'Page.frameRequestedNavigation',
      here(({ reason }) => (this.#interrupted = reason === 'reload' ? 'reload' : 'stay')),
    );
    devtools.on(
      'Page.frameNavigated',
      here(({ frame }) => {
        if (frame.id !== this.#target) return;
        this.#interrupted = null;
        this.#saved = false;
      }),
    );
    devtools.on(
      'Page.javascriptDialogOpening',
      here(({ type }) => void (type === 'beforeunload' && this.#holdBack())),
    );
    // A browser lets no page hold it back that nobody has touched yet, though work may go on there.
    devtools.on(
      'Page.domContentEventFired',
      here(() => void this.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})),
    );
    // The page opens its links through us; whatever slips through would be a browser window without a program.
    devtools.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'page' && targetInfo.openerId) {
        void devtools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
      }
    });
  }

  /** Resolves once the window is there and can be driven; it begins to show its page. */
  async open(): Promise<void> {
    const { browser } = this;
    const { devtools } = browser;
    const target = new Promise<string>((resolve) => {
      devtools.on(
        'Target.targetCreated',
        ({ targetInfo }) => targetInfo.type === 'page' && resolve(targetInfo.targetId),
      );
      void browser.ended.then(() => resolve(''));
    });
    await devtools.send('Target.setDiscoverTargets', { discover: true });
    this.#target = await target;
    const attached = await devtools.send('Target.attachToTarget', { targetId: this.#target, flatten: true });
    this.#session = attached.sessionId;
    // Until the page is there the browser would get the keys alone, and "Ctrl+W" closes its window.
    await this.send('Input.setIgnoreInputEvents', { ignore: true });
    const navigated = new Promise<void>((resolve) => this.on('Page.frameNavigated', () => resolve()));
    await this.send('Page.enable');
    // A browser shows an empty document first, which looks as complete as any.
    const { frameTree } = await this.send('Page.getFrameTree');
    if (!frameTree.frame.url.startsWith('http')) await Promise.race([navigated, this.closed]);
    await this.#followPlace();
    if (browser.wasMaximized) await this.#become('maximized');
  }

  /** Once the window fills the screen, nobody else knows where it was. */
  async #followPlace(): Promise<void> {
    let smaller: Bounds | null = null;
    const look = async () => {
      const { windowState, ...place } = await this.#bounds();
      if (windowState === 'normal') smaller = place;
      else if (windowState === 'maximized' && smaller) this.browser.keepPlace(smaller);
    };
    let settled: NodeJS.Timeout | undefined;
    this.on('Page.frameResized', () => {
      clearTimeout(settled);
      settled = setTimeout(() => void look().catch(() => {}), SETTLED);
    });
    await look();
  }

  /** The colour, as "#090a0b", of whatever the page has not painted yet. */
  async setGround(colour: string): Promise<void> {
    const [r, g, b] = colour.match(/\w\w/g)!.map((part) => parseInt(part, 16));
    await this.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } });
  }

  /** One command of the browser's debugging protocol, for this window's page. */
  send<T = any>(method: string, parameters: Record<string, unknown> = {}): Promise<T> {
    return this.browser.devtools.send<T>(method, parameters, this.#session);
  }

  /** Hears an event of this window's page. */
  on(event: string, listener: (parameters: any) => void): () => void {
    return this.browser.devtools.on(event, (parameters, session) => session === this.#session && listener(parameters));
  }

  /** Starts the page again whenever it crashes, unless it did so a moment ago: it would do it for ever. */
  revive(): void {
    let last = -Infinity;
    this.on('Inspector.targetCrashed', () => {
      console.error('The page of the main window crashed.');
      if (performance.now() - last > CRASH_PAUSE) void this.send('Page.reload').catch(() => {});
      last = performance.now();
    });
  }

  /** Brings the window to the front, also from where it was minimized to. */
  async show(): Promise<void> {
    if ((await this.#bounds()).windowState === 'minimized') await this.#become('normal');
    await this.send('Page.bringToFront');
  }

  minimize(): Promise<void> {
    return this.#become('minimized');
  }

  async toggleMaximize(): Promise<void> {
    if (this.#managed) return this.#become((await this.#bounds()).windowState === 'normal' ? 'maximized' : 'normal');
    const { left, top, width, height } = await this.#bounds();
    const { result } = await this.send('Runtime.evaluate', {
      expression: '({ left: 0, top: 0, width: screen.width, height: screen.height })',
      returnByValue: true,
    });
    const screen: Bounds = result.value;
    // The browser makes a window that would fill the screen a pixel smaller.
    const isGrown = width >= screen.width - 1 && height >= screen.height - 1;
    if (!isGrown) this.browser.keepPlace({ left, top, width, height });
    await this.#place((isGrown && this.browser.keptPlace()) || screen);
  }

  async width(): Promise<number> {
    return (await this.#bounds()).width;
  }

  setWidth(width: number): Promise<void> {
    return this.#place({ width });
  }

  async close(): Promise<void> {
    if (!(await this.keeper.leave('window'))) return;
    this.#saved = true;
    await this.send('Page.close').catch(() => {});
  }

  async reload(): Promise<void> {
    if (!(await this.keeper.leave('page'))) return;
    this.#saved = true;
    await this.send('Page.reload').catch(() => {});
  }

  /** Performs an edit on whatever has the focus, as its key would. */
  async edit(command: Command): Promise<void> {
    await this.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
    await this.send('Input.dispatchKeyEvent', { type: 'keyUp' });
  }

  /** Lets the page read the clipboard without a question of the browser. */
  async allowClipboard(origin: string): Promise<void> {
    for (const name of ['clipboard-read', 'clipboard-write']) {
      await this.browser.devtools.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' });
    }
  }

  /** Whether anything outside the page draws a title bar with the window's buttons. */
  async hasFrame(): Promise<boolean> {
    if (process.platform !== 'linux' || !process.env.DISPLAY) return true;
    for (const until = performance.now() + MANAGER_LIMIT; performance.now() < until; await sleep(100)) {
      const drawn = await this.send('Runtime.evaluate', { expression: 'outerHeight > innerHeight' });
      if (drawn.result.value) return true;
      const list = await xprop('-root', '_NET_SUPPORTING_WM_CHECK', '_NET_CLIENT_LIST');
      if (list === null) return true;
      this.#managed = list.includes('0x');
      if (!this.#managed) return false;
      for (const id of list.match(/0x[0-9a-f]+/g) ?? []) {
        const facts = (await xprop('-id', id, '_NET_WM_PID', '_NET_FRAME_EXTENTS')) ?? '';
        if (Number(/PID.* = (\d+)/.exec(facts)?.[1]) !== this.browser.pid) continue;
        return /EXTENTS.* = .*[1-9]/.test(facts);
      }
    }
    return false;
  }

  /** From now on the page gets keys and clicks. */
  async takeInput(): Promise<void> {
    const parsed =
      "document.readyState === 'loading' && new Promise((done) => addEventListener('DOMContentLoaded', done))";
    await this.send('Runtime.evaluate', { expression: parsed, awaitPromise: true }).catch(() => {});
    await this.send('Input.setIgnoreInputEvents', { ignore: false }).catch(() => {});
    // A page that came while input was held back has no keyboard, though its window is in front.
    if (await isInFront(this.browser.pid)) await this.send('Page.bringToFront').catch(() => {});
  }

  /** The page has work that is not safe yet: it saves first, then the browser may go on. */
  async #holdBack(): Promise<void> {
    const next = this.#interrupted;
    this.#interrupted = null;
    await this.send('Page.handleJavaScriptDialog', { accept: this.#saved }).catch(() => {});
    if (this.#saved || next === 'stay') return;
    await (next === 'reload' ? this.reload() : this.close());
  }

  async #bounds(): Promise<Bounds & { windowState: string }> {
    return (await this.browser.devtools.send('Browser.getWindowForTarget', { targetId: this.#target })).bounds;
  }

  #become(windowState: string): Promise<void> {
    return this.#place({ windowState });
  }

  async #place(bounds: Partial<Bounds> | { windowState: string }): Promise<void> {
    const { devtools } = this.browser;
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId: this.#target });
    await devtools.send('Browser.setWindowBounds', { windowId, bounds });
  }
}

/** Whether the process has the window in front; also where nobody can tell. */
async function isInFront(pid: number): Promise<boolean> {
  if (process.platform !== 'linux' || !process.env.DISPLAY) return true;
  const id = /0x[1-9a-f][0-9a-f]*/.exec((await xprop('-root', '_NET_ACTIVE_WINDOW')) ?? '')?.[0];
  const owner = id && /= (\d+)/.exec((await xprop('-id', id, '_NET_WM_PID')) ?? '')?.[1];
  return !owner || Number(owner) === pid;
}

/** What the X server says; null when nobody can ask it. */
function xprop(...args: string[]): Promise<string | null> {
  return new Promise((resolve) =>
    execFile('xprop', args, { timeout: 2000 }, (error, output) => resolve(error ? null : output)),
  );
}
