import { randomUUID } from 'node:crypto';
import type { Page } from '../../desktop/channels.ts';
import type { Desktop } from '../../desktop/desktop.ts';
import type { WindowRoom } from '../../desktop/side-windows.ts';

const SIZE = { width: 380, height: 780 };
const LEAST_PICTURE = 120;
/** Sizes that differ less (px) are the same: a window keeps to whole ones. */
const SAME = 2;
/** A page that is loaded anew is away for a moment; one that never comes was not let through. */
const RELOAD_MS = 1_500;
const OPEN_MS = 15_000;

interface Size {
  width: number;
  height: number;
}

interface MirrorWindow {
  id: string;
  name: string;
  address: string;
  /** Runs out while it has no page. */
  timer: NodeJS.Timeout | undefined;
  /** As it was last made to fit. */
  fitted: Size | null;
}

interface Told {
  /** It goes back into the main window. */
  docked(deviceId: string): void;
  closed(deviceId: string): void;
}

/** The windows that show one device's screen alone, so that it can be shared in a call without the code beside it. */
export class MirrorWindows {
  /** By device. */
  #windows = new Map<string, MirrorWindow>();

  constructor(
    private desktop: Pick<Desktop, 'sides' | 'addressOf'>,
    private told: Told,
  ) {}

  open(deviceId: string, name: string): void {
    const existing = this.#windows.get(deviceId);
    if (existing) return void this.desktop.sides.show(existing.address).catch(() => {});
    const window = this.#register(randomUUID(), deviceId, name);
    // Where no window opens, the screen would be nowhere.
    window.timer = setTimeout(() => {
      this.told.docked(deviceId);
      this.#forget(deviceId, window);
    }, OPEN_MS);
    void this.desktop.sides.open(window.address, SIZE).catch((error) => console.error('A window did not open:', error));
  }

  #register(id: string, deviceId: string, name: string): MirrorWindow {
    const address = this.desktop.addressOf('mirror.html', { window: id, device: deviceId, name });
    const window: MirrorWindow = { id, name, address, timer: undefined, fitted: null };
    this.#windows.set(deviceId, window);
    return window;
  }

  /** A page has begun to talk: is it one of ours? It may have been loaded anew so slowly that it was given up. */
  arrived(page: Page): void {
    const [id, deviceId, name] = ['window', 'device', 'name'].map((part) => page.query.get(part));
    if (id && deviceId && !this.#windows.has(deviceId)) this.#register(id, deviceId, name || 'Device');
    clearTimeout(this.#of(page)?.window.timer);
  }

  left(page: Page): void {
    const found = this.#of(page);
    if (found) found.window.timer = setTimeout(() => this.#forget(found.deviceId, found.window), RELOAD_MS);
  }

  #of(page: Page): { deviceId: string; window: MirrorWindow } | null {
    const id = page.query.get('window');
    const found = [...this.#windows].find(([, window]) => window.id === id);
    return found ? { deviceId: found[0], window: found[1] } : null;
  }

  async dock(page: Page): Promise<void> {
    const found = this.#of(page);
    if (!found) return;
    this.told.docked(found.deviceId);
    await this.close(page);
  }

  async close(page: Page): Promise<void> {
    const found = this.#of(page);
    if (!found) return;
    this.#forget(found.deviceId, found.window);
    await page.ask('closeWindow');
  }

  async setOnTop(page: Page, on: boolean): Promise<boolean> {
    const found = this.#of(page);
    return found !== null && (await this.desktop.sides.keepOnTop(titleOf(found.window.name), on)) && on;
  }

  async fit(page: Page, picture: Size, around: Size): Promise<void> {
    const window = this.#of(page)?.window;
    const room = window && (await this.desktop.sides.room(page));
    if (!room || !(picture.width > 0) || !(picture.height > 0)) return;
    const size = fittedSize(picture, around, room, window.fitted);
    window.fitted = size;
    const isOff = Math.abs(size.width - room.page.width) > SAME || Math.abs(size.height - room.page.height) > SAME;
    if (isOff) await this.desktop.sides.resize(page, size);
  }

  #forget(deviceId: string, window: MirrorWindow): void {
    clearTimeout(window.timer);
    if (this.#windows.get(deviceId) !== window) return;
    this.#windows.delete(deviceId);
    this.told.closed(deviceId);
  }
}

/** By this, programs for calls list the window. */
const titleOf = (name: string) => `${name}, Tarvik`;

/**
 * A window without bars beside the picture: as high as it is, and as wide as follows from that; after somebody has
 * changed only its width, the other way round.
 */
export function fittedSize(picture: Size, around: Size, { page, screen }: WindowRoom, before: Size | null): Size {
  const extra = { width: Math.max(0, Math.round(around.width)), height: Math.max(0, Math.round(around.height)) };
  const ratio = picture.width / picture.height;
  const isWidened =
    before !== null && Math.abs(page.height - before.height) <= SAME && Math.abs(page.width - before.width) > SAME;
  const wanted = isWidened ? (page.width - extra.width) / ratio + extra.height : page.height;
  const height = Math.max(LEAST_PICTURE, Math.round(Math.min(wanted, screen.height) - extra.height));
  return {
    width: Math.min(screen.width, Math.round(height * ratio) + extra.width),
    height: height + extra.height,
  };
}
