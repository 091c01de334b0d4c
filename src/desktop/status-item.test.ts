import { expect, onTestFinished, test, vi } from 'vitest';
import { FakeTray, startBus, type TrayEntry } from './fake-tray.ts';
import { StatusItem, type StatusMenuItem } from './status-item.ts';

const read = ({ label, entries }: TrayEntry): unknown => (entries.length ? [label, ...entries.map(read)] : label);

test('a panel that comes late finds the icon, asks for its menu and clicks in it', async () => {
  const { address, end } = await startBus();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const shown: boolean[] = [];
  const clicked: string[] = [];
  let opened = 0;
  let answer = () => {};
  const asked = new Promise<void>((resolve) => (answer = resolve));
  const menu = async (): Promise<StatusMenuItem[]> => {
    const times = ++opened;
    await asked;
    return [
      { label: `Opened ${times}` },
      { separator: true },
      { label: 'snake_case', submenu: [{ label: 'Yes', click: () => clicked.push('yes') }] },
    ];
  };
  const icons: [number, number, Buffer][] = [[1, 1, Buffer.from([255, 1, 2, 3])]];
  const item = new StatusItem({ id: 'test', tooltip: 'Agents', icons, menu, shown: (now) => shown.push(now) });
  await item.start();
  onTestFinished(() => item.close());
  expect(shown).toEqual([]);

  const tray = await FakeTray.open(address);
  await expect.poll(() => shown).toEqual([true]);
  item.label = '2';
  expect(await tray.facts()).toMatchObject({
    Id: 'test',
    Menu: '/Menu',
    XAyatanaLabel: '2',
    ToolTip: ['', [], 'Agents: 2', ''],
    IconPixmap: [[1, 1, Buffer.from([255, 1, 2, 3])]],
  });

  // Whoever clicks twice opens one menu.
  const remote = await tray.menu();
  const openings = [0, 0].map((root) => remote['AboutToShow']!(root));
  await remote['GetGroupProperties']!([], []);
  answer();
  expect(await Promise.all(openings)).toEqual([true, true]);
  expect(opened).toBe(1);

  const entries = await tray.entries();
  expect(entries.map(read)).toEqual(['(Opened 2)', 'separator', ['snake__case', 'Yes']]);
  await tray.click(entries[2]!.entries[0]!);
  expect(clicked).toEqual(['yes']);
  tray.close();
  await expect.poll(() => shown).toEqual([true, false]);

  // A session that ends takes the icon with it, and nothing else.
  await end();
  await expect.poll(() => (item.label = String(Math.random()))).toBeTruthy();
});

test('a panel knows of a new row before anybody opens the menu', async () => {
  const { address } = await startBus();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  onTestFinished(() => void vi.unstubAllEnvs());
  const tray = await FakeTray.open(address);
  onTestFinished(() => tray.close());
  const rows: StatusMenuItem[] = [{ label: 'one' }];
  const item = new StatusItem({ id: 'test', tooltip: 'Agents', icons: [], menu: async () => rows, shown: () => {} });
  await item.start();
  onTestFinished(() => item.close());
  const menu = await tray.menu();
  const labels = async () => (await tray.known()).map(read);
  expect(await labels()).toEqual(['(one)']);
  const told = new Promise((resolve) => menu.once('LayoutUpdated', resolve));
  rows.push({ label: 'two' });
  item.menuChanged();
  await told;
  expect(await labels()).toEqual(['(one)', '(two)']);
});
