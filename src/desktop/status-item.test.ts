import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type MessageBus, sessionBus, type Variant } from '@jellybrick/dbus-next';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BusObject } from './bus-object.ts';
import { StatusItem, type StatusMenuItem } from './status-item.ts';

/** What a desktop's panel offers to programs with a status icon. */
class Watcher extends BusObject {
  registered: string[] = [];

  RegisterStatusNotifierItem(name: string): void {
    this.registered.push(name);
  }
}
Watcher.configureMembers({ methods: { RegisterStatusNotifierItem: { inSignature: 's' } } });

/** A message bus of this test alone. */
async function startBus(): Promise<string> {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address=1']);
  onTestFinished(() => void daemon.kill());
  const [address] = await once(daemon.stdout, 'data');
  return String(address).trim();
}

async function startPanel(busAddress: string): Promise<{ panel: MessageBus; watcher: Watcher }> {
  const panel = sessionBus({ busAddress });
  const watcher = new Watcher('org.kde.StatusNotifierWatcher');
  panel.export('/StatusNotifierWatcher', watcher);
  await panel.requestName('org.kde.StatusNotifierWatcher', 0);
  return { panel, watcher };
}

type Layout = [id: number, properties: Record<string, Variant>, children: Variant<Layout>[]];
const read = ([, properties, children]: Layout): unknown => {
  const { label, type, enabled } = properties;
  const text = label?.value ?? type?.value ?? 'menu';
  const shown = enabled?.value === false ? `(${text})` : text;
  return children.length ? [shown, ...children.map(({ value }) => read(value))] : shown;
};

test('a panel that comes late finds the icon, asks for its menu and clicks in it', async () => {
  const address = await startBus();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const shown: boolean[] = [];
  const clicked: string[] = [];
  let opened = 0;
  let answer = () => {};
  const asked = new Promise<void>((resolve) => (answer = resolve));
  const menu = async (): Promise<StatusMenuItem[]> => {
    opened++;
    await asked;
    return [
      { label: `Opened ${opened} times` },
      { separator: true },
      { label: 'snake_case', submenu: [{ label: 'Yes', click: () => clicked.push('yes') }] },
    ];
  };
  const icons: [number, number, Buffer][] = [[1, 1, Buffer.from([255, 1, 2, 3])]];
  const item = new StatusItem({ id: 'test', tooltip: 'Agents', icons, menu, shown: (now) => shown.push(now) });
  await item.start();
  onTestFinished(() => item.close());
  expect(shown).toEqual([]);

  const { panel, watcher } = await startPanel(address);
  await expect.poll(() => shown).toEqual([true]);
  const [name] = watcher.registered;
  const icon = (await panel.getProxyObject(name!, '/StatusNotifierItem')).getInterface(
    'org.freedesktop.DBus.Properties',
  );
  item.label = '2';
  const facts = await (icon as any).GetAll('org.kde.StatusNotifierItem');
  expect(facts).toMatchObject({
    Id: { value: 'test' },
    Menu: { value: '/Menu' },
    XAyatanaLabel: { value: '2' },
    ToolTip: { value: ['', [], 'Agents: 2', ''] },
    IconPixmap: { value: [[1, 1, Buffer.from([255, 1, 2, 3])]] },
  });

  const tray: any = (await panel.getProxyObject(name!, '/Menu')).getInterface('com.canonical.dbusmenu');
  // Whoever clicks twice opens one menu.
  const openings = [tray.AboutToShow(0), tray.AboutToShow(0)];
  await tray.GetGroupProperties([], []);
  answer();
  expect(await Promise.all(openings)).toEqual([true, true]);
  const [, layout]: [number, Layout] = await tray.GetLayout(0, -1, []);
  expect(read(layout)).toEqual(['menu', '(Opened 1 times)', 'separator', ['snake__case', 'Yes']]);
  const yes = layout[2][2]!.value[2][0]!.value[0];
  await tray.Event(yes, 'clicked', layout[1]['children-display'], 0);
  expect(clicked).toEqual(['yes']);

  panel.disconnect();
  await expect.poll(() => shown).toEqual([true, false]);
});
