import type { Stage } from '../selftest.ts';

/** The rail shows and hides the devices. Control and Tab list the recent tabs, and letting go returns to the one before. */
export const switcher: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('switcher and the device button', async (hand) => {
      const { sleep, find, all, text } = hand;
      const button = find('[data-device-toggle]');
      const section = () => find('.device-section');
      const empty = () => text(find('.empty .title', section() ?? document.createElement('div')));
      button?.click();
      await sleep(300);
      for (let waited = 0; waited < 5_000 && empty() === 'Looking for devices'; waited += 100) await sleep(100);
      const devEmpty = section() && (empty() || 'screen');
      button?.click();
      await sleep(300);
      const devices = { devButton: button !== null, devEmpty, devClosed: section() === null };

      const swTabs = all('.tabs .tab').length;
      if (swTabs < 2) return { ...devices, swTabs };
      const front = () => text(find('.tabs .tab.active'));
      const press = (type: string, init: KeyboardEventInit) =>
        window.dispatchEvent(new KeyboardEvent(type, { bubbles: true, cancelable: true, ...init }));
      const control = { key: 'Control', code: 'ControlLeft' };

      const swFirst = front();
      find('.tabs .tab:not(.active) .select')?.click();
      await sleep(300);
      const swSecond = front();
      press('keydown', { ...control, ctrlKey: true });
      press('keydown', { key: 'Tab', code: 'Tab', ctrlKey: true });
      await sleep(200);
      const picked = find('.switcher .row.picked');
      const swRows = all('.switcher .row .name').slice(0, 4).map(text);
      press('keyup', control);
      await sleep(300);
      const swAfter = front();
      const swStillOpen = find('.switcher') !== null;
      return {
        ...devices,
        swTabs,
        swFirst,
        swSecond,
        swAfter,
        swOpen: picked !== null,
        swPicked: picked && text(find('.name', picked)),
        swRows,
        swStillOpen,
        swBack: swSecond !== swFirst && swAfter === swFirst && !swStillOpen,
      };
    });
    problems.unless(
      !(seen.swTabs >= 2) || (seen.swOpen && seen.swBack),
      'Ctrl+Tab did not open the Switcher, or letting go of Ctrl did not go back to the tab before',
    );
    problems.unless(
      seen.devButton &&
        seen.devClosed &&
        ['No device running', 'No device shown', 'screen'].includes(seen.devEmpty ?? ''),
      `the rail's device button was missing, or did not open and close the section (${seen.devEmpty})`,
    );
    return seen;
  },
};
