import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type Browser, type BrowserContext, chromium, type Locator, type Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { packSeen, TOUR_STEPS } from '../../src/renderer/tour/tour-steps.ts';

const TOUR_SEEN = packSeen(TOUR_STEPS.map(({ id }) => id));
/** What a page says that loads or asks for something when its program has ended. */
const NOBODY_ANSWERS =
  /Failed to load resource|Unable to preload CSS|dynamically imported module|The connection has ended|Content Security Policy/;
const MAIN = resolve(import.meta.dirname, '../../out/main/main.js');

export interface ProgramOptions {
  /** Opened at start, as if given to `./start`. */
  folder?: string;
  /** Somebody new, who has not seen the tour of the window. */
  newcomer?: boolean;
  env?: Record<string, string>;
  /** The built main script, when it is not the one of this checkout. */
  main?: string;
  /** Runs before the program does: put files into its profile or its home here. */
  prepare?(places: { profile: string; home: string }): void;
}

/** The real program on a profile and a home of its own, and a browser page that shows it. */
export class TestProgram {
  readonly root = mkdtempSync(join(tmpdir(), 'tarvik-test-'));
  readonly profile = join(this.root, 'profile');
  readonly home = join(this.root, 'home');
  /** What the program printed so far. */
  output = '';
  process!: ChildProcess;
  page!: Page;
  context!: BrowserContext;
  #browser: Browser | null = null;

  constructor(readonly options: ProgramOptions = {}) {}

  async launch(): Promise<this> {
    for (const place of [this.profile, this.home]) mkdirSync(place, { recursive: true });
    // It would lie over whatever a test looks at.
    const seen = { 'tarvik.tour.seen': TOUR_SEEN };
    if (!this.options.newcomer) writeFileSync(join(this.profile, 'settings.json'), JSON.stringify(seen));
    this.options.prepare?.(this);
    this.page = await this.open(await this.start());
    return this;
  }

  /** The address that was printed last; each lets one browser in. */
  get address(): string | undefined {
    return this.output.match(/http:\S+key=\S+/g)?.at(-1);
  }

  /** Starts the program without a display and answers the address that it prints. */
  async start(): Promise<string> {
    const { DISPLAY, WAYLAND_DISPLAY, ...inherited } = process.env;
    const env = {
      ...inherited,
      HOME: this.home,
      // Quick, and the same for everyone: a person's own login shell may do anything.
      SHELL: '/bin/sh',
      TARVIK_USER_DATA: this.profile,
      TARVIK_TELEMETRY_DISABLED: '1',
      GIT_CONFIG_NOSYSTEM: '1',
      ...this.options.env,
    };
    const folder = this.options.folder ? [this.options.folder] : [];
    this.output = '';
    this.process = spawn(process.execPath, ['--enable-source-maps', this.options.main ?? MAIN, ...folder], {
      env,
      cwd: this.root,
    });
    return new Promise((resolve, reject) => {
      const read = (chunk: Buffer) => {
        this.output += chunk;
        if (this.address) resolve(this.address);
      };
      this.process.stdout!.on('data', read);
      this.process.stderr!.on('data', read);
      this.process.on('error', reject);
      this.process.on('exit', (code) => reject(new Error(`The program ended with ${code}:\n${this.output}`)));
    });
  }

  /** Opens an address in the test's browser; what the browser stores is kept until the test ends. */
  async open(address: string): Promise<Page> {
    this.#browser ??= await chromium.launch({
      executablePath: findChromium(),
      args: ['--no-sandbox', '--disable-features=DeferRendererTasksAfterInput'],
    });
    this.context ??= await this.#browser.newContext({ viewport: { width: 1280, height: 820 } });
    this.context.setDefaultTimeout(60_000);
    const page = await this.context.newPage();
    const { process } = this;
    /**
     * Refused by the page's policy, or thrown where nobody catches it: a view that looks right may hide either. But a page
     * that outlives its program, as tests of crashes want it, cannot load the editors that it fetches when it is idle.
     */
    const report = (text: string, place = page.url()) => {
      const hasEnded = process.killed || process.exitCode !== null || process.signalCode !== null;
      if (!hasEnded || !NOBODY_ANSWERS.test(text)) console.error(`${text}\n    at ${place}`);
    };
    page.on('pageerror', (error) => report(`The page threw ${error.stack || error}`));
    page.on('console', (message) => {
      if (message.type() === 'error') report(`The page says: ${message.text()}`, message.location().url);
    });
    await page.goto(address);
    return page;
  }

  /** Asks the program to quit, as a service manager does, and waits for its end. */
  async quit(): Promise<number | null> {
    const { process } = this;
    if (process.exitCode !== null || process.signalCode !== null) return process.exitCode;
    const ended = new Promise<number | null>((resolve) => process.once('exit', resolve));
    process.kill('SIGTERM');
    return ended;
  }

  async end(): Promise<void> {
    await this.#browser?.close();
    if (this.process) {
      const timer = setTimeout(() => this.process.kill('SIGKILL'), 60_000);
      await this.quit();
      clearTimeout(timer);
    }
  }
}

/**
 * Starts the built program and opens its page in a headless browser.
 *
 *     const { page, profile, home } = await startProgram({ folder });
 *
 * Both end with the test. Several tests that share one program start it in `beforeAll` with `new TestProgram().launch()`
 * and end it with `program.end()` in `afterAll`.
 */
export async function startProgram(options: ProgramOptions = {}): Promise<TestProgram> {
  const program = new TestProgram(options);
  onTestFinished(() => program.end());
  return program.launch();
}

/** Answers a question, which takes no click before it can have been read: whoever is not heard presses again. */
export async function answerWith(button: Locator): Promise<void> {
  await button.waitFor();
  const pressed = async () => {
    await button.click({ timeout: 5_000 }).catch(() => {});
    return button.count();
  };
  // Quick presses in one place would be taken for one.
  await expect.poll(pressed, { interval: 1_000 }).toBe(0);
}

export function findChromium(): string {
  const names = ['/usr/bin/chromium', '/usr/bin/chromium-browser', '/usr/bin/google-chrome'];
  return names.find((name) => existsSync(name)) ?? chromium.executablePath();
}
