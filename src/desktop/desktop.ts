import { randomInt } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { closeSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isatty } from 'node:tty';
import type { ThemeMode } from '../shared/theme.ts';
import type { Ends } from '../shared/wire.ts';
import { Browser, findBrowser, placeFor } from './browser.ts';
import { CannotStart } from './cannot-start.ts';
import type { Channels, Page } from './channels.ts';
import { type Clipboard, PageClipboard, WaylandClipboard, XClipboard } from './clipboard.ts';
import { Dialogs } from './dialogs.ts';
import { findDisplay } from './display.ts';
import { findProgram } from './find-program.ts';
import { Ground } from './ground.ts';
import { Host } from './host.ts';
import { takeLock, whileLocked } from './lock.ts';
import { type Menu, type MenuShortcut, shortcutsOf } from './menu.ts';
import { servePages, tellsOfNobody } from './pages.ts';
import { portIn, prepareProfile } from './profile.ts';
import { type Answer, Server } from './server.ts';
import { Sockets } from './sockets.ts';
import type { StatusItem, StatusItemOptions } from './status-item.ts';
import { SideWindows } from './side-windows.ts';
import * as system from './system.ts';
import { BrowserWindow } from './window.ts';
import { type Whereabouts, WindowHome } from './window-home.ts';

/** What the window layer must know of the program it serves. */
interface Program {
  name: string;
  version: string;
  /** The built pages; "index.html" among them is the main window's. */
  pages: string;
  /** The classic script that runs before every page's own, also the dialogs'. */
  script: string;
  /** Each directive of the pages' security policy; `media` is the origin of pictures and videos. */
  policy(media: string): Record<string, string>;
  /** The colour behind the pages in each theme, seen before they have painted. */
  ground: { dark: string; light: string };
  /** The colour of what lies on it. */
  sections: { dark: string; light: string };
  /** Draw the window in memory where there is no display, instead of leaving it to another browser. */
  unseen: boolean;
}

interface QuitRequest {
  /** Keeps the program running; whoever holds a quit asks again when it is ready. */
  hold(): void;
}

interface Events {
  /** Comes with every request to quit. */
  quit: [QuitRequest];
  /** The last window was closed. */
  closed: [];
  /** A page has begun to listen; what is pushed now is the first it hears. */
  opened: [Page];
  /** A page was closed, left or reloaded: what was done for it alone has nobody left to look at it. */
  gone: [Page];
  /** Dark colours have come into or out of use. */
  dark: [boolean];
}

const SIZE = { width: 1280, height: 820 };
/** How far apart (ms) two signals are that count as one request, and how long the first of two is remembered. */
const SAME_SIGNAL = 500;
const INSISTS = 60_000;
/** A browser that is lost twice within this time (ms) would be so for ever. */
const CRASH_PAUSE = 10_000;
/** How long (ms) a browser may take to end whose window was closed while it opened. */
const ENDING = 1_000;
/** How long a page tries to come back (see bridge/wire.ts). */
const RETURN_LIMIT = 12_000;
/**
 * A browser shows nothing of a page before it has words or a picture. That suits a page that is loaded again, for the old
 * one stays in view meanwhile; a new window would stay empty.
 */
const PICTURE = '<svg width="1" height="1"><rect width="1" height="1" fill="transparent" /></svg>';
/** The lock of a program that ends, and how long (ms) the next one waits for it: longer than all may take to end. */
const END_LOCK = 'ending';
const END_PATIENCE = 30_000;
/** What a link may open outside the program. */
const OPENABLE = ['http:', 'https:', 'mailto:'];

/** Stands where a desktop shell would: windows, pages, dialogs and the life cycle of one program. */
export class Desktop extends EventEmitter<Events> {
  readonly version: string;
  /** May be changed until `start`. */
  readonly folders: { profile: string; data: string; home: string };
  readonly clipboard: Clipboard;
  /** What the main window is to open; null: what it had last. */
  wanted: Whereabouts | null = null;
  /** The sections that the main window shows until its page can draw them: anybody on this machine may read this. */
  sketch = '';
  readonly dialogs: Dialogs;
  /** The main window, where it is ours: an own browser window, not a page in a browser of the person's. */
  window: BrowserWindow | null = null;
  /** Where the page keeps its tabs, once that is known. */
  home: WindowHome | null = null;
  readonly sides = new SideWindows(
    () => this.#browser,
    () => this.#sockets.main,
  );
  #program: Program;
  #server: Server;
  #sockets: Sockets;
  #browser: Browser | null = null;
  /** The window that nobody has opened yet. */
  #launched: Promise<BrowserWindow> | null = null;
  /** Settles once the browser of our window has what lets its page in. */
  #admitted: Promise<unknown> = Promise.resolve();
  /** Settles once the program has said what its page begins with. */
  #open = () => {};
  #opened = new Promise<void>((resolve) => (this.#open = resolve));
  /** No page has been there yet. */
  #isNew = true;
  #statusItem: StatusItem | null = null;
  #shortcuts: MenuShortcut[] = [];
  #ground: Ground;
  /** Whether we open windows of our own; else any browser on this machine can be one. */
  #drawsWindows: boolean;
  #headless: boolean;
  #root: Record<string, string>;
  #facts: Record<string, string> = {};
  #leaving: Promise<boolean> | null = null;
  /** Lets a program that starts meanwhile go on beside this one. */
  #releaseNext: (() => void) | null = null;
  /** When a signal last asked to quit; 0 once the person has decided to stay. */
  #signalled = -Infinity;
  /** The request to quit that was answered with a question. */
  #refused: { closes: boolean } | null = null;
  /** When the window was last lost with its browser. */
  #lost = -Infinity;
  #ending: Promise<void> | null = null;
  #exitCode = 0;
  /** Those of input, output and errors that are a terminal. */
  #terminals = [0, 1, 2].filter(isatty);

  constructor(program: Program) {
    super();
    this.#program = program;
    this.#ground = new Ground(program.ground, program.sections);
    this.version = program.version;
    const home = homedir();
    const data =
      process.platform === 'darwin'
        ? join(home, 'Library', 'Application Support')
        : process.env.XDG_CONFIG_HOME || join(home, '.config');
    this.folders = { profile: join(data, program.name), data, home };
    const display = findDisplay();
    this.#drawsWindows = display.usable || program.unseen;
    this.#headless = !display.usable;
    if (display.silent && !program.unseen) console.error(`The display ${display.silent} cannot be reached.`);
    this.#root = { 'data-platform': process.platform };
    this.#server = new Server(program.name);
    this.#sockets = new Sockets(this.#server, {
      opened: (page) => {
        this.#isNew = false;
        if (this.#root['data-frame']) void page.ask('frame', this.#root['data-frame']);
        // The menu is the main window's: what it does is done there.
        if (page.path === '/') {
          page.post(
            'shortcuts',
            this.#shortcuts.map(({ keys, native, edits }) => ({ keys, native, edits })),
          );
          this.dialogs.prepare(page);
        }
        this.emit('opened', page);
      },
      gone: (page) => {
        void this.#letBackIn();
        this.emit('gone', page);
      },
      chosen: (index) => this.#shortcuts[index]?.click?.(),
      link: (address) => void this.openLink(address),
      dark: (dark) => this.#change(() => (this.#ground.systemIsDark = dark)),
    });
    this.dialogs = new Dialogs(
      this.#server,
      () => this.#sockets.main,
      () => this.dark,
      once(this, 'opened'),
      () => Promise.race([once(this, 'opened'), sleep(RETURN_LIMIT, null, { ref: false })]),
    );
    const hasX = process.platform === 'linux' && process.env.DISPLAY && !display.silent && findProgram('xclip');
    const page = new PageClipboard(() => this.#sockets.main);
    if (!hasX) this.clipboard = page;
    else if (!process.env.WAYLAND_DISPLAY) this.clipboard = new XClipboard();
    else this.clipboard = new WaylandClipboard(page, () => this.#sockets.main !== null);
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => {
        const since = performance.now() - this.#signalled;
        // A terminal and the program in between pass on the same interrupt: that is nobody's second request.
        if (since < SAME_SIGNAL) return;
        this.#signalled = performance.now();
        void this.quit({ insists: since < INSISTS });
      });
    }
    // A terminal that closes takes our output with it: that is a reason to quit, not to fall over.
    for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  }

  get channels(): Channels {
    return this.#sockets;
  }

  /** The page of the main window; null while there is none. */
  get page(): Page | null {
    return this.#sockets.main;
  }

  /** Whether its window is ours, unless that cannot be opened; else it is a page in a browser of the person's. */
  get drawsWindows(): boolean {
    return this.#drawsWindows;
  }

  /** The version of the browser that shows the page. */
  get browser(): string {
    return this.#sockets.main?.browser ?? '';
  }

  /** Whether dark colours are in use: as chosen, or as the system has it. */
  get dark(): boolean {
    return this.#ground.dark;
  }

  get theme(): ThemeMode {
    return this.#ground.theme;
  }

  set theme(mode: ThemeMode) {
    this.#change(() => (this.#ground.theme = mode));
  }

  set title(text: string) {
    void this.#sockets.main?.ask('title', text);
  }

  /** Sets a data attribute of the root element, for every page that is loaded until it changes; null removes it. */
  setFact(name: string, value: string | null): void {
    if (value === null) delete this.#facts[`data-${name}`];
    else this.#facts[`data-${name}`] = value;
  }

  /** The address of one of our pages; known once `start` has settled. */
  addressOf(page: string, query: Record<string, string>): string {
    return `${this.#server.origin('ui')}/${page}?${new URLSearchParams(query)}`;
  }

  /** Where our pages come from; known once `start` has settled. */
  get port(): number {
    return this.#server.port;
  }

  /** Where pages find what `serveMedia` answers; known once `start` has settled. */
  get mediaOrigin(): string {
    return this.#server.origin('media');
  }

  /** Answers requests to the media origin, of which pages can load but not read. */
  serveMedia(answer: Answer): void {
    this.#server.serve('media', answer);
  }

  /** The program's menus. Outside macOS nobody sees them: they are known by their keys. */
  set menus(menus: Menu[]) {
    this.#shortcuts = shortcutsOf(menus);
  }

  /** Until then what pages ask waits, but on channels that are free of it; the window can open meanwhile. */
  holdUntil(ready: Promise<unknown>, isFree: (channel: unknown) => boolean): void {
    this.#sockets.holdUntil(ready, isFree);
  }

  /** Serves the pages. */
  async start(): Promise<void> {
    prepareProfile(this.folders.profile);
    // Whoever closes the window and opens it again at once finds all that stood there, not a second window's.
    await whileLocked(join(this.folders.profile, END_LOCK), async () => {}, END_PATIENCE).catch(() => {});
    // Whoever looks in from another machine has led a port of that one here.
    const file = join(this.folders.profile, 'port');
    const remembered = portIn(file);
    // Below the ports that systems give to any connection: there it is still free at the next start.
    const port = this.#drawsWindows ? 0 : (remembered ?? randomInt(20_000, 32_768));
    await this.#server.listen(port, { mapped: this.#drawsWindows });
    this.#root['data-window'] = this.#drawsWindows ? 'own' : 'foreign';
    if (!this.#drawsWindows && !remembered) writeFileSync(file, String(this.#server.port));
    const { pages: folder, script } = this.#program;
    const [ui, media, dialogs] = ['ui', 'media', 'dialogs'].map((host) => this.#server.origin(host));
    const policy = (extra: Record<string, string>) =>
      Object.entries({ ...this.#program.policy(media!), ...extra })
        .map((directive) => directive.join(' '))
        .join('; ');
    const main = policy({ 'frame-src': dialogs!, 'frame-ancestors': "'none'" });
    const ground = () => this.#ground.sheet;
    const doorstep = { isOpen: tellsOfNobody, admitted: () => Promise.all([this.#admitted, this.#opened]) };
    this.#server.serve(
      'ui',
      servePages({
        folder,
        script,
        policy: main,
        facts: () => this.#attributes,
        ground,
        sketch: () => (this.#isNew ? PICTURE : '') + this.sketch,
      }),
      // Any other browser comes with a key.
      this.#drawsWindows ? doorstep : undefined,
    );
    // Only the main window's page may show the dialogs.
    const framed = policy({ 'frame-ancestors': ui! });
    const root = { 'data-platform': process.platform, 'data-window': 'dialogs' };
    this.#server.serve('dialogs', servePages({ folder, script, policy: framed, facts: () => root }));
  }

  /**
   * Begins to open a window of our own, which takes longer than all else: call it early, and the program gets ready
   * meanwhile. Its page is loaded too, but none of its scripts runs before `open`.
   */
  launch(): void {
    if (!this.#drawsWindows) return;
    this.#launched = this.#launch();
    // Whoever opens it hears of it.
    this.#launched.catch(() => {});
  }

  /** Opens the main window; where that cannot be, it prints the address at which any browser can. */
  async open(): Promise<void> {
    this.#open();
    if (this.#drawsWindows) {
      try {
        return await this.#openWindow();
      } catch (error) {
        // A test wants this very window.
        if (this.#program.unseen || this.#ending) throw error;
        console.error(error instanceof CannotStart ? error.message : error);
        await this.#leaveToOthers();
      }
    }
    this.#invite('Open');
  }

  /** From now on all is as without a display, also the port and what is made of it. */
  async #leaveToOthers(): Promise<void> {
    this.#drawsWindows = false;
    this.#browser = null;
    this.#leaveHome();
    this.#server.close();
    await this.start();
  }

  /** Each address lets one browser in: whoever finds an old one, in a history or over a shoulder, is too late. */
  #invite(how: string): void {
    console.log(`${how} ${this.#server.invitation('ui', () => this.#invite('Another browser can open'))}`);
  }

  /**
   * Finds the folder in which the page of this program has its tabs; one after a crash is the same.
   * @param place the first of those from which to choose
   */
  settle(place: string): WindowHome {
    return (this.home ??= new WindowHome(place, this.wanted));
  }

  async #launch(): Promise<BrowserWindow> {
    const program = findBrowser();
    const browser = new Browser({
      name: this.#program.name,
      program,
      folder: this.settle(placeFor(program, join(this.folders.profile, 'browser'))).folder,
      address: `${this.#server.origin('ui')}/`,
      domain: this.#server.domain,
      port: this.#server.port,
      headless: this.#headless,
      size: SIZE,
      theme: this.theme,
    });
    this.#browser = browser;
    this.#admitted = browser.admit(this.#server.pass);
    const window = new BrowserWindow(browser, { leave: (ends) => this.#leave(ends) });
    try {
      await window.open();
      this.window = window;
      await Promise.all([window.setGround(this.#ground.colour), window.allowClipboard(this.#server.origin('ui'))]);
    } catch (cause) {
      const ended = browser.ended.then(() => false);
      // Whoever closes it before it is all there wants none.
      if (!(await Promise.race([window.closed, ended, sleep(ENDING, false)]))) {
        this.window = null;
        await browser.close();
        const { program, complaint } = browser;
        throw new CannotStart([`${program} did not open a window.`, complaint].join('\n').trim(), { cause });
      }
    }
    void window.closed.then((intended) => {
      this.window = null;
      if (this.#ending) return;
      // A test wants to know of a crash, a person wants to go on: the shells and tasks live elsewhere.
      if (intended || this.#program.unseen) this.emit('closed');
      else this.#reopen();
    });
    return window;
  }

  /** Lets the page save. Whoever closes the window may open it again before that is done. */
  async #leave(ends: Ends): Promise<boolean> {
    if (ends === 'window') this.#holdNextStart();
    const left = (await this.#sockets.main?.leave(ends)) ?? true;
    if (!left && !this.#leaving) this.#letNextStart();
    return left;
  }

  async #openWindow(): Promise<void> {
    const launched = this.#launched ?? this.#launch();
    this.#launched = null;
    const window = await launched;
    await window.takeInput();
    if (!this.#program.unseen) window.revive();
    // One that is lost by now comes back by itself.
    if (!(await window.hasFrame().catch(() => true))) {
      this.#root['data-frame'] = 'none';
      await this.#sockets.main?.ask('frame', 'none');
    }
  }

  /**
   * A browser that lost its network process has dropped the page's connection, and with it what lets the page in.
   * What it is told before there is a new one it never answers.
   */
  async #letBackIn(): Promise<void> {
    for (
      const until = performance.now() + RETURN_LIMIT;
      !this.page && this.window && performance.now() < until;
      await sleep(100)
    ) {
      void this.#browser?.admit(this.#server.pass);
    }
  }

  #reopen(): void {
    const since = performance.now() - this.#lost;
    this.#lost = performance.now();
    if (since < CRASH_PAUSE) {
      console.error('The browser that shows the window ended by accident again.');
      this.emit('closed');
      return;
    }
    console.error('The browser that shows the window ended by accident. The window opens again.');
    this.#openWindow().catch((error) => {
      if (this.#ending) return;
      console.error('It did not open:', error);
      this.emit('closed');
    });
  }

  /** Closes the main window; a program that was asked to quit, and had to ask back, does so. */
  async close(): Promise<void> {
    if (this.#refused) await this.quit(this.#refused);
    else await this.window?.close();
  }

  /** Opens a web or mail address outside the program; anything else stays closed. Answers whether it was opened. */
  async openLink(address: string): Promise<boolean> {
    if (!URL.canParse(address)) return false;
    const url = new URL(address);
    if (!OPENABLE.includes(url.protocol)) return false;
    if (this.#drawsWindows) return system.open(url.href);
    // There is no display to open it on, but there is the browser that shows the page.
    return (await this.#sockets.main?.ask('openLink', url.href)) === true;
  }

  /** Opens a file with the program that the person chose for its kind. */
  openFile(path: string): void {
    void system.open(path);
  }

  /** Shows a file in the file manager. */
  reveal(path: string): void {
    void system.reveal(path);
  }

  /** Moves a file or folder to the Trash; fails with the reason when it stays. */
  trash(path: string): Promise<void> {
    return system.trash(path);
  }

  /** Performs "cut", "copy", "paste" or "selectAll" on whatever has the focus in the main window. */
  edit(command: 'cut' | 'copy' | 'paste' | 'selectAll'): void {
    if (this.window) void this.window.edit(command).catch(() => {});
    else void this.#sockets.main?.ask('edit', command);
  }

  /** Whether the program is about to end. */
  get quitting(): boolean {
    return this.#leaving !== null;
  }

  /**
   * Puts the program among the status icons of the desktop, where there are any; the page can tell by its root
   * element's data. Answers the item, whose label may change.
   */
  async showStatusItem(options: Omit<StatusItemOptions, 'shown'>): Promise<StatusItem> {
    const { StatusItem } = await import('./status-item.ts');
    this.#statusItem = new StatusItem({
      ...options,
      shown: (shown) => {
        if (shown) this.#root['data-status-item'] = 'shown';
        else delete this.#root['data-status-item'];
        void this.#sockets.main?.ask('statusItem', shown);
      },
    });
    await this.#statusItem.start();
    return this.#statusItem;
  }

  /**
   * Asks to quit. The page saves first: nothing that it sends while it closes is sure to arrive. When it cannot, it
   * asks the person what to do, and the program stays; only whoever insists is not kept waiting.
   * @param request closes: the person chose it in a menu, and is asked too before anything that runs is ended
   */
  async quit({ insists = false, closes = false } = {}): Promise<void> {
    if (insists) this.#leaving = Promise.resolve(true);
    this.#holdNextStart();
    const leaving = (this.#leaving ??=
      this.#sockets.main?.leave(closes ? 'window' : 'program') ?? Promise.resolve(true));
    if (!(await leaving)) {
      // Somebody may have insisted meanwhile.
      if (this.#leaving !== leaving) return;
      this.#leaving = null;
      this.#refused = { closes };
      this.#letNextStart();
      console.log('Not everything could be saved: the window asks what to do. Another request within a minute quits.');
      return;
    }
    let held = false;
    this.emit('quit', { hold: () => (held = true) });
    if (!held) await this.exit(0);
  }

  /** What the page stores as it leaves is for whoever starts next. */
  #holdNextStart(): void {
    try {
      this.#releaseNext ??= takeLock(join(this.folders.profile, END_LOCK));
    } catch {
      // A full disk, or a profile that was removed, does not keep anybody here.
    }
  }

  #letNextStart(): void {
    this.#releaseNext?.();
    this.#releaseNext = null;
  }

  /** The person has answered the question of the last request: the next one is a first one again. */
  stay(): void {
    this.#signalled = -Infinity;
    this.#refused = null;
  }

  /** Ends the program now, with everything it started. A failure told while it ends still counts. */
  async exit(code: number): Promise<never> {
    this.#exitCode ||= code;
    await this.end();
    this.#terminals.forEach(letGoOfClosed);
    process.exit(this.#exitCode);
  }

  /** Closes the window and ends every program of ours. */
  end(): Promise<void> {
    this.#ending ??= (async () => {
      this.#statusItem?.close();
      await this.#browser?.close();
      this.#leaveHome();
      await Host.endAll();
      this.clipboard.close?.();
      // A page in a browser of the person's stays. What it is still loading would come from whoever has the port next.
      const page = this.#drawsWindows ? null : this.#sockets.main;
      if (page) await Promise.race([page.ask('loadNothing'), sleep(ENDING, null, { ref: false })]);
      this.#server.close();
    })();
    return this.#ending;
  }

  /** Of the root element of the main window's page. */
  get #attributes(): Record<string, string> {
    // Which colours the system prefers the page knows before we do.
    const theme: Record<string, string> = this.theme === 'system' ? {} : { 'data-theme': this.theme };
    return { ...this.#root, ...theme, ...this.#facts };
  }

  #leaveHome(): void {
    this.home?.release();
    this.home = null;
  }

  #change(change: () => void): void {
    const before = this.dark;
    change();
    if (this.dark === before) return;
    void this.window?.setGround(this.#ground.colour).catch(() => {});
    void this.#sockets.main?.ask('background', this.#ground.colour);
    this.emit('dark', this.dark);
  }
}

/** Node.js puts a terminal in order when it ends, and falls over one that was closed. */
function letGoOfClosed(terminal: number): void {
  if (!isatty(terminal)) closeSync(terminal);
}
