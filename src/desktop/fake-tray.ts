/** For tests: a message bus of their own, with the panel of a desktop that shows status icons. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type ClientInterface, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { onTestFinished } from 'vitest';
import { BusObject } from './bus-object.ts';

class Watcher extends BusObject {
  registered: string[] = [];

  RegisterStatusNotifierItem(name: string): void {
    this.registered.push(name);
  }
}
Watcher.configureMembers({ methods: { RegisterStatusNotifierItem: { inSignature: 's' } } });

type Remote = ClientInterface & Record<string, (...args: unknown[]) => Promise<any>>;
type Layout = [id: number, properties: Record<string, Variant>, children: Variant<Layout>[]];

export interface TrayEntry {
  id: number;
  /** In parentheses when it is only read. */
  label: string;
  entries: TrayEntry[];
}

/** @param env what the programs get that the bus starts by itself */
export async function startBus(env = process.env): Promise<{ address: string; end(): Promise<void> }> {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address=1'], { env });
  onTestFinished(() => void daemon.kill());
  const [address] = await once(daemon.stdout, 'data');
  const end = async () => {
    daemon.kill();
    await once(daemon, 'exit');
  };
  return { address: String(address).trim(), end };
}

/** The panel; it shows the program that registered first. */
export class FakeTray {
  #watcher = new Watcher('org.kde.StatusNotifierWatcher');

  private constructor(private bus: MessageBus) {}

  static async open(busAddress: string): Promise<FakeTray> {
    const tray = new FakeTray(sessionBus({ busAddress }));
    tray.bus.export('/StatusNotifierWatcher', tray.#watcher);
    await tray.bus.requestName('org.kde.StatusNotifierWatcher', 0);
    return tray;
  }

  get registered(): readonly string[] {
    return this.#watcher.registered;
  }

  close(): void {
    this.bus.disconnect();
  }

  async #remote(path: string, name: string): Promise<Remote> {
    return (await this.bus.getProxyObject(this.registered[0]!, path)).getInterface(name) as Remote;
  }

  menu(): Promise<Remote> {
    return this.#remote('/Menu', 'com.canonical.dbusmenu');
  }

  async facts(): Promise<Record<string, unknown>> {
    const properties = await this.#remote('/StatusNotifierItem', 'org.freedesktop.DBus.Properties');
    const facts: Record<string, Variant> = await properties['GetAll']!('org.kde.StatusNotifierItem');
    return Object.fromEntries(Object.entries(facts).map(([name, { value }]) => [name, value]));
  }

  /** Opens the menu, as a click on the icon does. */
  async entries(): Promise<TrayEntry[]> {
    const menu = await this.menu();
    await menu['AboutToShow']!(0);
    return this.known();
  }

  /** The menu as it is before somebody opens it. */
  async known(): Promise<TrayEntry[]> {
    const menu = await this.menu();
    const [, layout]: [number, Layout] = await menu['GetLayout']!(0, -1, []);
    return entryOf(layout).entries;
  }

  async click({ id }: TrayEntry): Promise<void> {
    await (
      await this.menu()
    )['Event']!(id, 'clicked', new Variant('s', ''), 0);
  }
}

function entryOf([id, { label, type, enabled }, children]: Layout): TrayEntry {
  const text = String(label?.value ?? type?.value ?? '');
  return {
    id,
    label: enabled?.value === false ? `(${text})` : text,
    entries: children.map(({ value }) => entryOf(value)),
  };
}
