import type { Hand } from '../hand.ts';
import { looks } from '../looks.ts';
import { workflow } from '../workflow.ts';

/** What is put back at the end. */
interface Found {
  id: string;
  /** The stage has started it, or has shown its screen itself. */
  started: string | null;
  shownHere: boolean;
  wasOpen: boolean;
}

interface Sights extends Record<string, unknown> {
  error?: string;
  devicesSkipped?: string;
  devicesName?: string;
  devicesMenuHeadings?: string[];
  devicesMenuFirst?: string[];
  devicesFramed?: boolean;
  devicesCardBackground?: string;
  devicesCardBorder?: string;
  devicesMirrorBackground?: string | null;
  devicesPickerShown?: string | null;
  devicesPickerStarts?: number;
}

const CLEAR = 'rgba(0, 0, 0, 0)';

/** What runs leads the device menu, is offered in the column and shows its screen there, on the window's own ground. */
export const deviceScreens = workflow('devices', async (test) => {
  const { evaluate, problems } = test;
  const { found, ...seen } = await evaluate(
    'devices: what is running leads, only that is offered, and a screen has no backdrop',
    visit,
    test.startDevices,
  );
  const steps = seen.devicesName
    ? await looks(test, [
        { stage: 'devices: a screen, as drawn', shot: 'device-dark' },
        { stage: 'devices: a screen, light', shot: 'device-light', theme: 'light' },
        { stage: 'devices: back to the theme it had', theme: 'dark' },
      ])
    : {};
  await evaluate('devices: put back as they were found', putBack, found);
  if (!test.focus.covers('devices')) return {};
  if (seen.devicesSkipped) {
    console.log(`SMOKE: devices stage skipped: ${seen.devicesSkipped}`);
    return seen;
  }
  if (seen.error) {
    problems.push(`devices: ${seen.error}`);
    return seen;
  }

  const { devicesName: name, devicesMenuHeadings: headings = [], devicesMenuFirst: first = [] } = seen;
  problems.unless(
    headings.length === 0 || (headings[0] === 'Running' && first.includes(name!)),
    `the device menu leads with ${headings[0] ?? 'nothing'} (${first.join(', ')}), not ${name} under Running`,
  );
  problems.unless(
    (seen.devicesPickerShown ?? 'Shown') === 'Shown',
    `the device section's list says "${seen.devicesPickerShown}" for ${name}, not Shown`,
  );
  problems.unless(
    !seen.devicesPickerStarts,
    `the device section's list offers ${seen.devicesPickerStarts} thing(s) other than Show, a device that is not running`,
  );
  problems.unless(seen.devicesFramed, `${name}'s screen showed no picture`);
  problems.unless(
    [seen.devicesCardBackground, seen.devicesCardBorder, seen.devicesMirrorBackground].every((each) => each === CLEAR),
    `a device's screen sits on ${seen.devicesCardBackground} / ${seen.devicesMirrorBackground}, not on the window`,
  );
  return { ...seen, ...steps };
});

/** Runs in the page. */
async function visit(hand: Hand, mayStart: boolean): Promise<Sights & { found: Found | null }> {
  const { sleep, until, find, all, text } = hand;
  const screens = (await tarvik.getDevices()).filter(
    ({ physical, providerId }) => !physical && ['android', 'apple'].includes(providerId),
  );
  const toggle = find('[data-device-toggle]');
  const isOpen = () => find('.device-section') !== null;
  const found: Found = { id: '', started: null, shownHere: false, wasOpen: isOpen() };
  let device = screens.find(({ state }) => state === 'online');
  if (!device) {
    const startable = screens.filter((each) => each.startable);
    device = startable.find(({ providerId }) => providerId === 'apple') ?? startable[0];
    if (!device) return { found: null, devicesSkipped: 'no emulator or simulator here' };
    if (!mayStart) return { found: null, devicesSkipped: 'none running, and --devices not given' };
    const started = await tarvik.startDevice(device.id);
    if (!started.ok) return { found: null, error: `${device.name} could not be started: ${started.error}` };
    found.started = device.id;
    const isUp = async () =>
      (await tarvik.getDevices()).some(({ id, state }) => id === device!.id && state === 'online');
    for (let tries = 0; !(await isUp()); tries++) {
      if (tries === 240) return { found, error: `${device.name} did not come up within two minutes` };
      await sleep(500);
    }
  }
  const { id, name } = device;
  found.id = id;

  const menu = find('.device-menu .widget');
  menu?.click();
  await until(() => find('.device-menu .heading'), 20, 100);
  const headings = all('.device-menu .heading');
  const devicesMenuFirst: string[] = [];
  for (let entry = headings[0]?.nextElementSibling; entry?.matches('.entry'); entry = entry.nextElementSibling) {
    devicesMenuFirst.push(text(find('.label', entry)));
  }
  const devicesMenuHeadings = headings.map(text);
  if (menu) find('.device-menu .scrim')?.click();
  await sleep(200);

  if (!isOpen()) toggle?.click();
  await sleep(400);
  const card = () => find(`.card[data-device="${CSS.escape(id)}"]`);
  if (!(await until(card, 20, 250))) {
    found.shownHere = true;
    find(`[data-pick="${CSS.escape(id)}"] button`)?.click();
    if (!(await until(card, 40, 250))) return { found, error: `the device section never showed ${name}` };
  }
  const isFramed = () =>
    all('canvas.screen', card()!).some((canvas) => !canvas.hidden && (canvas as HTMLCanvasElement).width > 0);
  const devicesFramed = (await until(isFramed, 120, 500)) === true;
  const frame = getComputedStyle(card()!);
  const mirror = find('.mirror', card()!);
  const drawn = {
    devicesCardBackground: frame.backgroundColor,
    devicesCardBorder: frame.borderTopColor,
    devicesMirrorBackground: mirror && getComputedStyle(mirror).backgroundColor,
  };

  const add = find('[data-device-add]');
  add?.click();
  const entry = add && (await until(() => find(`.add [data-pick="${CSS.escape(id)}"]`), 20, 100));
  const devicesPickerShown = entry ? text(find('.meta', entry)) : null;
  const devicesPickerStarts = all('.add .entry button').filter((button) => text(button) !== 'Show').length;
  find('.add .scrim')?.click();
  await sleep(200);
  return {
    found,
    devicesName: name,
    devicesStarted: found.started,
    devicesMenuHeadings,
    devicesMenuFirst,
    devicesFramed,
    ...drawn,
    devicesPickerShown,
    devicesPickerStarts,
  };
}

/** Runs in the page. */
async function putBack({ sleep, find }: Hand, found: Found | null): Promise<Record<string, unknown>> {
  if (!found) return {};
  if (found.shownHere || found.started) {
    find(`.card[data-device="${CSS.escape(found.id)}"] [data-device-close]`)?.click();
    await sleep(300);
  }
  if (found.started) await tarvik.stopDevice(found.started);
  if (!found.wasOpen && find('.device-section')) find('[data-device-toggle]')?.click();
  return {};
}
