/**
 * The program's item among the status icons of the desktop, over the session's message bus: a StatusNotifierItem with
 * its menu. Where no desktop shows such items there is none.
 */
import type { EventEmitter } from 'node:events';
import { type ClientInterface, type MessageBus, NameFlag, sessionBus } from '@jellybrick/dbus-next';
import { addressOfBus } from './session-bus.ts';
import { StatusIcon } from './status-icon.ts';
import { StatusMenu } from './status-menu.ts';

export type StatusMenuItem =
  | { separator: true }
  | {
      label: string;
      /** Without anything to do an item is only read. */
      click?(): void;
      /** As a PNG. */
      icon?: Buffer;
      submenu?: StatusMenuItem[];
    };

export interface StatusItemOptions {
  /** One word that no other program's item has. */
  id: string;
  tooltip: string;
  /** In the sizes that the desktop may choose from: width, height, and the pixels as ARGB. */
  icons: [width: number, height: number, pixels: Buffer][];
  /** Asked whenever the menu opens. */
  menu(): Promise<StatusMenuItem[]>;
  /** The item has come into sight, or nobody shows it any more. */
  shown(shown: boolean): void;
}

const WATCHER = 'org.kde.StatusNotifierWatcher';

export class StatusItem {
  #icon: StatusIcon;
  #menu: StatusMenu;
  #bus: MessageBus | null = null;
  #shown = false;

  constructor(private options: StatusItemOptions) {
    this.#icon = new StatusIcon(options);
    this.#menu = new StatusMenu(options.menu);
  }

  /** A few letters beside the icon, where the desktop has room for them, and in its tooltip. */
  set label(text: string) {
    try {
      this.#icon.relabel(text);
    } catch {
      // The session has ended, and its bus with it.
      this.#show(false);
    }
  }

  /** The menu is another than when it was last asked for. */
  menuChanged(): void {
    if (this.#shown) this.#menu.changed();
  }

  /** Shows the item now, or as soon as the desktop has a place for it. */
  async start(): Promise<void> {
    const busAddress = addressOfBus();
    if (process.platform !== 'linux' || !busAddress) return;
    const bus = sessionBus({ busAddress });
    this.#bus = bus;
    // A bus that ends takes the item with it, not the program.
    (bus as EventEmitter).on('error', () => this.#show(false));
    try {
      const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
      bus.export('/StatusNotifierItem', this.#icon);
      bus.export('/Menu', this.#menu);
      await bus.requestName(name, NameFlag.DO_NOT_QUEUE);

      const daemon = await bus.getProxyObject('org.freedesktop.DBus', '/org/freedesktop/DBus');
      const names = daemon.getInterface('org.freedesktop.DBus');
      names.on('NameOwnerChanged', (changed: unknown, _: unknown, owner: unknown) => {
        if (changed === WATCHER) void this.#register(name, owner !== '');
      });
      await this.#register(name, await (names as Names).NameHasOwner(WATCHER));
    } catch (error) {
      console.warn('The desktop shows no status icon:', error);
    }
  }

  close(): void {
    this.#menu.close();
    this.#bus?.disconnect();
    this.#bus = null;
    this.#show(false);
  }

  async #register(name: string, watched: boolean): Promise<void> {
    if (!watched || !this.#bus) return this.#show(false);
    try {
      const watcher = await this.#bus.getProxyObject(WATCHER, '/StatusNotifierWatcher');
      await (watcher.getInterface(WATCHER) as Watcher).RegisterStatusNotifierItem(name);
      this.#show(true);
    } catch {
      // It went again, or refuses.
      this.#show(false);
    }
  }

  #show(shown: boolean): void {
    if (shown === this.#shown) return;
    this.#shown = shown;
    this.options.shown(shown);
  }
}

type Names = ClientInterface & { NameHasOwner(name: string): Promise<boolean> };
type Watcher = ClientInterface & { RegisterStatusNotifierItem(name: string): Promise<void> };
