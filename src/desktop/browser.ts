import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { basename, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import type { ThemeMode } from '../shared/theme.ts';
import { Devtools } from './devtools.ts';
import { CannotStart } from './cannot-start.ts';
import { findProgram } from './find-program.ts';

export interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface BrowserOptions {
  /** That of the program which it is for. */
  name: string;
  /** The browser's own, as `findBrowser` has found it. */
  program: string;
  /** Where the browser keeps its own state. */
  folder: string;
  /** Everybody on this machine can read it. */
  address: string;
  /** "*.tarvik.localhost", led to the server's port. */
  domain: string;
  port: number;
  headless: boolean;
  size: { width: number; height: number };
  theme: ThemeMode;
}

const MAC_BROWSERS = ['Google Chrome', 'Chromium'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** What the empty window looks like until the page has come: a dark one must not flash up in white. */
const GROUND = { system: {}, light: { GTK_THEME: 'Adwaita' }, dark: { GTK_THEME: 'Adwaita:dark' } };

/** The browser that draws our windows. */
export class Browser {
  readonly devtools: Devtools;
  /** False: it ended by accident. */
  readonly ended: Promise<boolean>;
  /** Whether its window filled the screen when it was last closed; the browser forgets that of one without tabs. */
  readonly wasMaximized: boolean;
  readonly program: string;
  /** The last line that it wrote of what went wrong. */
  complaint = '';
  #child: ChildProcess;
  #folder: string;
  /** What starts another window of this browser, and no other browser. */
  #same: string[];

  constructor(options: BrowserOptions) {
    const { program } = options;
    this.program = program;
    const { folder } = options;
    this.#folder = folder;
    forgetOldName(folder);
    const { place, maximized } = lastPlace(folder, options.address);
    this.wasMaximized = maximized;
    // By the class the desktop groups and names windows.
    this.#same = [`--user-data-dir=${folder}`, `--class=${options.name}`, '--test-type'];
    if (options.headless) this.#same.push('--headless=new');
    // The browser refuses its sandbox to root.
    if (process.getuid?.() === 0) this.#same.push('--no-sandbox');
    const args = [
      `--app=${options.address}`,
      // Without "test-type" the browser warns of some of these across the page.
      ...this.#same,
      `--host-resolver-rules=MAP *.${options.domain} 127.0.0.1:${options.port}`,
      ...(place.length ? place : [`--window-size=${options.size.width},${options.size.height}`]),
      '--remote-debugging-pipe',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-sync',
      '--disable-component-update',
      '--password-store=basic',
      // After a key the browser would hold back all messages until the next frame, and what was typed would show late.
      '--disable-features=DeferRendererTasksAfterInput,Translate,BackgroundResourceFetch',
      // What pages store is written down within a second or two, not a minute: a crash takes what is not.
      '--enable-aggressive-domstorage-flushing',
      // Whoever lost power is asked nothing: the page finds its way back by itself.
      '--hide-crash-restore-bubble',
      // Output of tasks and terminals keeps arriving while nobody looks.
      '--disable-background-timer-throttling',
      '--disable-renderer-backgrounding',
      '--disable-backgrounding-occluded-windows',
    ];
    // A session of its own: an interrupt typed in our terminal must not end the browser before the page has saved.
    this.#child = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      detached: true,
      env: { ...process.env, ...GROUND[options.theme] },
    });
    const [, , errors, output, input] = this.#child.stdio;
    // As long as it lives: it would stand still once the pipe is full.
    createInterface({ input: errors as Readable }).on('line', (line) => {
      if (line.trim()) this.complaint = line.trim();
    });
    this.devtools = new Devtools(output as Writable, input as Readable);
    this.ended = new Promise((resolve) => {
      const end = (code: unknown) => {
        this.devtools.end();
        resolve(code === 0);
      };
      this.#child.on('exit', end);
      this.#child.on('error', end);
    });
  }

  get pid(): number {
    return this.#child.pid ?? 0;
  }

  /**
   * Opens another window without tabs. Only a second start can: it hands the address to the browser that runs and ends.
   * Settles once the window is there and has its size.
   */
  async openAnother(address: string, { width, height }: { width: number; height: number }): Promise<void> {
    const there = new Promise<string>((resolve) => {
      const hear = ({ targetInfo }: any) => {
        if (targetInfo.url !== address) return;
        for (const stop of listening) stop();
        resolve(targetInfo.targetId);
      };
      const events = ['Target.targetCreated', 'Target.targetInfoChanged'];
      const listening = events.map((event) => this.devtools.on(event, hear));
    });
    spawn(this.program, [`--app=${address}`, ...this.#same], { stdio: 'ignore', detached: true }).on('error', () => {});
    const targetId = await there;
    const { windowId } = await this.devtools.send('Browser.getWindowForTarget', { targetId });
    await this.devtools.send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
  }

  /** Where a window that fills the screen goes back to, also the next one if this one does so until it is closed. */
  keepPlace(place: Bounds): void {
    try {
      writeFileSync(smallerPlace(this.#folder), JSON.stringify(place));
    } catch {
      // Then it has the usual size.
    }
  }

  keptPlace(): Bounds | null {
    return keptPlace(this.#folder);
  }

  /** Gives it a cookie: its pages are let in with it. */
  async admit(pass: Record<string, unknown>): Promise<void> {
    await this.devtools.send('Storage.setCookies', { cookies: [pass] }).catch(() => {});
  }

  /** Brings the window that shows this address to the front. */
  async show(address: string): Promise<void> {
    const { targetInfos } = await this.devtools.send('Target.getTargets');
    const target = targetInfos.find(({ url }: { url: string }) => url === address);
    if (target) await this.devtools.send('Target.activateTarget', { targetId: target.targetId });
  }

  /** Ends the browser so that it writes down what pages stored; only a browser that does not answer is killed. */
  async close(): Promise<void> {
    this.devtools.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), 5000);
    await this.ended;
    clearTimeout(timer);
  }
}

export function findBrowser(): string {
  const program = findProgram(...(process.platform === 'darwin' ? MAC_BROWSERS : PROGRAMS));
  if (program) return program;
  throw new CannotStart('Chromium or Google Chrome is needed to open a window, and none was found.');
}

/** Ubuntu's browser is shut out of the hidden folders of a home; it has one of its own for what it keeps. */
export function placeFor(program: string, folder: string): string {
  if (!program.startsWith('/snap/')) return folder;
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 16);
  return join(homedir(), 'snap', basename(program), 'common', name);
}

/**
 * A browser that crashed leaves a note with the machine's name. Where that has changed since, the next one takes the
 * folder for in use on another machine, and does not open.
 */
function forgetOldName(folder: string): void {
  const note = join(folder, 'SingletonLock');
  try {
    const [, name, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(note))!;
    if (name === hostname()) return;
    const running = spawnSync('ps', ['-o', 'args=', '-p', pid!], { encoding: 'utf8' }).stdout;
    if (!running?.includes(folder)) rmSync(note);
  } catch {
    // There is none.
  }
}

const smallerPlace = (folder: string) => join(folder, 'smaller-place.json');

/** The last place of the window that begins at an address. By itself the browser looks there only for windows with tabs. */
function lastPlace(folder: string, address: string): { place: string[]; maximized: boolean } {
  try {
    const { browser } = JSON.parse(readFileSync(join(folder, 'Default', 'Preferences'), 'utf8'));
    // It stands under the address, with a level for each point in it.
    const { host, pathname } = new URL(address);
    const found = `${host}_${pathname}`.split('.').reduce((level, name) => level[name], browser.app_window_placement);
    const { left, top, right, bottom, work_area_left: from, work_area_right: to } = found;
    const maximized = found.maximized === true;
    if (![left, top, right, bottom].every(Number.isInteger)) return { place: [], maximized };
    // The browser takes the whole screen for the size to which a window goes back that its title bar has maximized.
    if (maximized && right - left >= to - from) {
      const kept = keptPlace(folder);
      return { place: kept ? placeAt(kept) : [], maximized };
    }
    return { place: placeAt({ left, top, width: right - left, height: bottom - top }), maximized };
  } catch {
    return { place: [], maximized: false };
  }
}

function keptPlace(folder: string): Bounds | null {
  try {
    return JSON.parse(readFileSync(smallerPlace(folder), 'utf8'));
  } catch {
    return null;
  }
}

const placeAt = ({ left, top, width, height }: Bounds) => [
  `--window-position=${left},${top}`,
  `--window-size=${width},${height}`,
];
