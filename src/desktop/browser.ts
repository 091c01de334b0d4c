import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { accessSync, constants, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir, uptime } from 'node:os';
import { basename, delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { ThemeMode } from '../shared/theme.ts';
import { Devtools } from './devtools.ts';

interface BrowserOptions {
  /** Where the browser keeps its own state; a second program on the same folder gets another one beside it. */
  folder: string;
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
  readonly ended: Promise<void>;
  #child: ChildProcess;

  constructor(options: BrowserOptions) {
    const program = findBrowser();
    const { folder, release } = claim(placeFor(program, options.folder));
    const args = [
      `--app=${options.address}`,
      `--user-data-dir=${folder}`,
      `--host-resolver-rules=MAP *.${options.domain} 127.0.0.1:${options.port}`,
      `--window-size=${options.size.width},${options.size.height}`,
      '--remote-debugging-pipe',
      // Without it the browser warns of some of these across the page.
      '--test-type',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-sync',
      '--disable-component-update',
      '--password-store=basic',
      // After a key the browser would hold back all messages until the next frame, and what was typed would show late.
      '--disable-features=DeferRendererTasksAfterInput,Translate',
      // Whoever lost power is asked nothing: the page finds its way back by itself.
      '--hide-crash-restore-bubble',
      // Output of tasks and terminals keeps arriving while nobody looks.
      '--disable-background-timer-throttling',
      '--disable-renderer-backgrounding',
      '--disable-backgrounding-occluded-windows',
    ];
    if (options.headless) args.push('--headless=new');
    // The browser refuses its sandbox to root.
    if (process.getuid?.() === 0) args.push('--no-sandbox');
    // A session of its own: an interrupt typed in our terminal must not end the browser before the page has saved.
    this.#child = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      detached: true,
      env: { ...process.env, ...GROUND[options.theme] },
    });
    const [, , , output, input] = this.#child.stdio;
    this.devtools = new Devtools(output as Writable, input as Readable);
    this.ended = new Promise((resolve) => {
      const end = () => {
        release();
        this.devtools.end();
        resolve();
      };
      this.#child.on('exit', end);
      this.#child.on('error', end);
    });
  }

  get pid(): number {
    return this.#child.pid ?? 0;
  }

  /** Ends the browser so that it writes down what pages stored; only a browser that does not answer is killed. */
  async close(): Promise<void> {
    this.devtools.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), 5000);
    await this.ended;
    clearTimeout(timer);
  }
}

function findBrowser(): string {
  const candidates =
    process.platform === 'darwin'
      ? MAC_BROWSERS
      : PROGRAMS.flatMap((name) => (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name)));
  for (const path of candidates) {
    try {
      accessSync(path, constants.X_OK);
      return path;
    } catch {
      continue;
    }
  }
  throw new Error('Chromium or Google Chrome is needed to open a window, and none was found.');
}

/** Ubuntu's browser is shut out of the hidden folders of a home; it has one of its own for what it keeps. */
function placeFor(program: string, folder: string): string {
  if (!program.startsWith('/snap/')) return folder;
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 16);
  return join(homedir(), 'snap', basename(program), 'common', name);
}

/** Takes the first browser folder that no living program uses: two browsers would become one, and share its end. */
function claim(folder: string): { folder: string; release: () => void } {
  for (let number = 1; ; number++) {
    const mine = number === 1 ? folder : `${folder}-${number}`;
    mkdirSync(mine, { recursive: true });
    const lock = join(mine, 'owner');
    for (let attempt = 0; attempt < 2; attempt++) {
      try {
        writeFileSync(lock, String(process.pid), { flag: 'wx' });
        return { folder: mine, release: () => rmSync(lock, { force: true }) };
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
        if (isHeld(lock)) break;
        rmSync(lock, { force: true });
      }
    }
  }
}

/** Whether the program that wrote its number there still runs. */
function isHeld(lock: string): boolean {
  try {
    // After a loss of power another program may bear that number.
    const isOfThisStart = statSync(lock).mtimeMs > Date.now() - uptime() * 1000;
    return isOfThisStart && process.kill(Number(readFileSync(lock, 'utf8')), 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
