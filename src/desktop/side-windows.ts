import { execFile } from 'node:child_process';
import type { Browser } from './browser.ts';
import type { Page } from './channels.ts';

interface Size {
  width: number;
  height: number;
}

/** What a window's page has, and what its screen has for it. */
export interface WindowRoom {
  page: Size;
  screen: Size;
}

/** Small windows beside the main one, each with a page of ours. They are windows of the browser that shows that one. */
export class SideWindows {
  constructor(
    /** Ours; null where the pages stand in a browser of the person's own. */
    private browser: () => Browser | null,
    private main: () => Page | null,
  ) {}

  /** @param address of one window alone, by which it is found again */
  async open(address: string, size: Size): Promise<void> {
    const browser = this.browser();
    if (browser) await browser.openAnother(address, size);
    else await this.main()?.ask('openWindow', address, size.width, size.height);
  }

  async show(address: string): Promise<void> {
    const browser = this.browser();
    if (browser) await browser.show(address);
    else await this.main()?.ask('openWindow', address);
  }

  async room(page: Page): Promise<WindowRoom | null> {
    return (await page.ask('windowRoom')) as WindowRoom | null;
  }

  async resize(page: Page, { width, height }: Size): Promise<void> {
    await page.ask('sizeWindow', width, height);
  }

  async close(page: Page): Promise<void> {
    await page.ask('closeWindow');
  }

  /** Keeps it before all others, on every desktop. False: nothing here can do that. */
  async keepOnTop(title: string, on: boolean): Promise<boolean> {
    const id = await this.#idOf(title);
    return id !== null && (await wmctrl('-i', '-r', id, '-b', `${on ? 'add' : 'remove'},above,sticky`)) !== null;
  }

  /** Another Tarvik may have a window of the same title. */
  async #idOf(title: string): Promise<string | null> {
    const pid = this.browser()?.pid;
    const list = pid === undefined ? null : await wmctrl('-u', '-l', '-p');
    const windows = [...(list ?? '').matchAll(/^(0x\w+) +\S+ +(\d+) +\S+ (.*)$/gm)];
    const titled = windows.filter(([, , , text]) => text === title);
    return (titled.find(([, , owner]) => Number(owner) === pid) ?? titled[0])?.[1] ?? null;
  }
}

/** What it says; null when it could not do it. */
const wmctrl = (...args: string[]): Promise<string | null> =>
  new Promise((resolve) =>
    execFile('wmctrl', args, { timeout: 2_000 }, (error, stdout) => resolve(error ? null : stdout)),
  );
