import type { Stage } from '../selftest.ts';

/** A device is chosen in the toolbar. A machine without devices has nothing to choose, and passes. */
export const devices: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('device picker', async ({ sleep, until, find, all, text, show }) => {
      const widget = await until(() => find('.device-menu .widget'));
      if (!widget) return { present: false, enumerated: (await tarvik.getDevices()).length };
      const labelWas = text(widget);
      widget.click();
      const rows = () => all('.device-menu .entry .row');
      await until(() => rows().length > 0);
      const last = rows().at(-1);
      if (!last) return { error: 'the device menu opened with no devices in it' };
      const [deviceCount, chose] = [rows().length, text(find('.label', last))];
      last.click();
      const named = Boolean(await until(() => text(find('.device-menu .widget-label')) === chose));
      await show('Project');
      await sleep(400);
      return { present: true, deviceCount, labelWas, chose, named };
    });
    if (seen.error) problems.push(seen.error);
    problems.unless(
      seen.present !== false || !seen.enumerated,
      `${seen.enumerated} devices were enumerated but the picker never appeared`,
    );
    problems.unless(
      seen.present !== true || seen.named,
      'choosing a device did not change what the toolbar widget names',
    );
    return seen;
  },
};
