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
  keepOnTop(title: string, on: boolean): Promise<boolean> {
    if (!this.browser()) return Promise.resolve(false);
    const state = `${on ? 'add' : 'remove'},above,sticky`;
    return new Promise((resolve) =>
      execFile('wmctrl', ['-F', '-r', title, '-b', state], { timeout: 2_000 }, (error) => resolve(!error)),
    );
  }
}
