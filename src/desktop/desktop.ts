import { EventEmitter } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { Browser } from './browser.ts';
import type { Channels, Page } from './channels.ts';
import { Host } from './host.ts';
import { servePages } from './pages.ts';
import { Server } from './server.ts';
import { Sockets } from './sockets.ts';
import { BrowserWindow } from './window.ts';

/** What the window layer must know of the program it serves. */
export interface Program {
  name: string;
  version: string;
  /** The built pages; "index.html" among them is the main window's. */
  pages: string;
  /** The classic script that runs before every page's own. */
  script: string;
  /** Each directive of the pages' security policy; `media` is the origin of pictures and videos. */
  policy(media: string): Record<string, string>;
  /** Draw the window in memory where there is no display, instead of leaving it to another browser. */
  unseen: boolean;
}

export interface QuitRequest {
  /** Keeps the program running; whoever holds a quit asks again when it is ready. */
  hold(): void;
}

interface Events {
  /** Comes with every request to quit. */
  quit: [QuitRequest];
  /** The last window was closed. */
  closed: [];
  /** A page was closed, left or reloaded: what was done for it alone has nobody left to look at it. */
  gone: [Page];
}

/** The longest that a page may take to save before it is closed all the same. */
const LEAVE_LIMIT = 5000;

/** Stands where a desktop shell would: windows, pages, dialogs and the life cycle of one program. */
export class Desktop extends EventEmitter<Events> {
  /** May be changed until `start`. */
  readonly folders: { profile: string; data: string; home: string; temporary: string };
  #program: Program;
  #server: Server;
  #sockets: Sockets;
  #browser: Browser | null = null;
  #window: BrowserWindow | null = null;
  #leaving: Promise<unknown> | null = null;
  #ending: Promise<never> | null = null;
  #exitCode = 0;

  constructor(program: Program) {
    super();
    this.#program = program;
    const home = homedir();
    const data =
      process.platform === 'darwin'
        ? join(home, 'Library', 'Application Support')
        : process.env.XDG_CONFIG_HOME || join(home, '.config');
    this.folders = { profile: join(data, program.name), data, home, temporary: tmpdir() };
    this.#server = new Server(`${program.name.toLowerCase()}.localhost`, this.#drawsWindows);
    this.#sockets = new Sockets(this.#server, {
      opened: () => {},
      gone: (page) => this.emit('gone', page),
    });
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => this.quit());
  }

  get version(): string {
    return this.#program.version;
  }

  get channels(): Channels {
    return this.#sockets;
  }

  /** The page of the main window; null while there is none. */
  get page(): Page | null {
    return this.#sockets.main;
  }

  /** The main window when it is one of ours: null without one, and while another browser shows the page. */
  get window(): BrowserWindow | null {
    return this.#window;
  }

  /** Serves the pages. */
  async start(): Promise<void> {
    mkdirSync(this.folders.profile, { recursive: true });
    // The browser keeps what a page stores under its address, port included: the next start needs the same one.
    const file = join(this.folders.profile, 'port');
    const remembered = read(file);
    await this.#server.listen(this.#drawsWindows ? 0 : Number(remembered) || 0);
    if (!this.#drawsWindows && !remembered) writeFileSync(file, String(this.#server.port));
    const media = this.#server.origin('media');
    this.#server.serve(
      'ui',
      servePages({
        folder: this.#program.pages,
        script: this.#program.script,
        policy: () =>
          Object.entries(this.#program.policy(media))
            .map((directive) => directive.join(' '))
            .join('; '),
        root: () => ({ 'data-platform': process.platform }),
      }),
    );
  }

  /** Opens the main window; without a display it prints the address at which any browser can. */
  async open(): Promise<void> {
    if (!this.#drawsWindows) {
      console.log(`Open ${this.#server.invitation('ui', { once: false })}`);
      return;
    }
    this.#browser = new Browser({
      folder: join(this.folders.profile, 'browser'),
      address: this.#server.invitation('ui', { once: true }),
      domain: this.#server.domain,
      port: this.#server.port,
      headless: !hasDisplay(),
      size: { width: 1280, height: 820 },
    });
    const window = await BrowserWindow.open(this.#browser);
    this.#window = window;
    void window.closed.then(() => {
      this.#window = null;
      return this.#ending ?? this.emit('closed');
    });
  }

  /** Asks to quit. The page saves first: nothing that it sends while it closes is sure to arrive. */
  async quit(): Promise<void> {
    this.#leaving ??= Promise.race([this.#sockets.main?.leave(), after(LEAVE_LIMIT)]);
    await this.#leaving;
    let held = false;
    this.emit('quit', { hold: () => (held = true) });
    if (!held) await this.exit(0);
  }

  /** Ends the program now, with everything it started. A failure told while it ends still counts. */
  exit(code: number): Promise<never> {
    this.#exitCode ||= code;
    this.#ending ??= (async () => {
      await this.#browser?.close();
      Host.killAll();
      this.#server.close();
      process.exit(this.#exitCode);
    })();
    return this.#ending;
  }

  /** Whether we open windows of our own; else any browser on this machine can be one. */
  get #drawsWindows(): boolean {
    return hasDisplay() || this.#program.unseen;
  }
}

function hasDisplay(): boolean {
  return process.platform === 'darwin' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function after(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms).unref());
}
