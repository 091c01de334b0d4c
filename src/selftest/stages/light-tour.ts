import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Hand } from '../hand.ts';
import { workflow } from '../workflow.ts';

/** One file for each kind of sign that a tab can bear. */
const FILES = ['Tour.kt', 'Tour.java', 'tour.yaml', 'tour.sh'];

/** Each stop with the name of its picture. */
const STOPS = [
  ['switched on in Settings', 'light-settings'],
  ['settings, keymap', 'light-settings-keymap'],
  ['settings, tools', 'light-settings-tools'],
  ['the window, commit and git open', 'light-window'],
  ['tabs of several languages', 'light-tabs'],
  ['the same tabs in dark', 'dark-tabs'],
  ['back to light', null],
  ['the branch menu', 'light-branch-menu'],
  ['the device menu', 'light-device-menu'],
  ['the variant menu', 'light-variant-menu'],
  ['the proxy panel', 'light-proxy'],
  ['a worktree menu', 'light-row-menu'],
  ['find action', 'light-palette'],
  ['a worktree named from a description', 'light-describe'],
  ['back to dark', 'dark-window'],
  ['in dark, a worktree named from a description', 'dark-describe'],
  ['in dark, the worktree dialog put away', null],
] as const;

type Stop = (typeof STOPS)[number][0];

/** Shows the window in light colours, place by place; and the signs of files have to change with the theme. */
export const lightTour = workflow('light tour', async (test) => {
  const { evaluate, problems, folder } = test;
  if (!test.shots) return {};
  const files = FILES.map((name) => join(folder!, name));
  const seen: Sights = {};
  try {
    await Promise.all(files.map((file) => writeFile(file, '\n')));
    for (const [stop, picture] of STOPS) {
      Object.assign(seen, await evaluate(`light: ${stop}`, visit, stop, FILES));
      if (picture) await test.shot(picture);
    }
  } finally {
    await Promise.all(files.map((file) => rm(file, { force: true })));
  }

  const { inLight = [], inDark = [], ...themes } = seen;
  const lightTabIcons = inLight.filter(Boolean).length;
  const tabIconsDiffer = inDark.filter((icon, index) => icon && icon !== inLight[index]).length;
  problems.unless(themes.lightOn && themes.lightBackToDark, 'the theme did not switch to light and back from Settings');
  problems.unless(
    lightTabIcons === FILES.length && tabIconsDiffer === FILES.length,
    `tab icons did not follow the theme: ${lightTabIcons} tabs with icons, ${tabIconsDiffer} changed in dark`,
  );
  return { ...themes, lightTabIcons, tabIconsDiffer };
});

interface Sights {
  [field: string]: unknown;
  lightOn?: boolean;
  lightBackToDark?: boolean;
  /** The signs of the files' tabs. */
  inLight?: (string | null)[];
  inDark?: (string | null)[];
}

/** Runs in the page. */
async function visit(hand: Hand, stop: Stop, files: string[]): Promise<Sights> {
  const { sleep, find, all, text, press, show } = hand;
  const until = <T>(check: () => T) => hand.until(check, 20, 100);
  const named = (selector: string, label: string) => all(selector).find((element) => text(element) === label);
  const settings = async (page: string) => {
    await hand.settings(page);
    return {};
  };
  const pick = async (label: string, theme: string) => {
    await hand.pickTheme(label);
    const switched = await until(() => document.documentElement.dataset.theme === theme);
    await sleep(500);
    return switched !== null;
  };
  const describe = async () => {
    await show('Workspaces');
    find('.side-slot .new-worktree.live')?.click();
    (await until(() => find('.dialog.create .mode[data-mode="describe"]')))?.click();
    const field = await until(() => find('#worktree-description'));
    if (field) hand.type(field, 'Retry the login when it times out, and say so after the third try');
    await sleep(1_200);
    return {};
  };
  const closeDescribe = async () => {
    named('.dialog.create .actions button', 'Cancel')?.click();
    await sleep(300);
    return {};
  };
  const close = async () => {
    for (const target of [window, document]) press({ code: 'Escape', key: 'Escape' }, target);
    await sleep(200);
    for (const scrim of all('.scrim')) scrim.click();
    await sleep(250);
  };
  const open = async (widget: string) => {
    await close();
    find(widget)?.click();
    await sleep(500);
    return {};
  };
  const icons = () =>
    files.map((file) => {
      const tab = all('[data-pane-group] .tab').find((candidate) => text(candidate).includes(file));
      return (tab && find('img', tab)?.getAttribute('src')) ?? null;
    });

  const stops: Record<Stop, () => Promise<Sights>> = {
    'switched on in Settings': async () => ({ lightOn: await pick('Light', 'light') }),
    'settings, keymap': () => settings('Keymap'),
    'settings, tools': () => settings('Tools'),
    'the window, commit and git open': async () => {
      await hand.leaveSettings();
      for (const title of ['Commit', 'Git']) await show(title);
      await sleep(500);
      return {};
    },
    'tabs of several languages': async () => {
      await show('Project');
      for (const file of files) {
        (await hand.until(() => named('.tree-root .row .name', file)))?.click();
        await sleep(300);
      }
      await sleep(400);
      return { inLight: icons() };
    },
    'the same tabs in dark': async () => {
      await pick('Dark', 'dark');
      await hand.leaveSettings();
      return { inDark: icons() };
    },
    'back to light': async () => {
      await pick('Light', 'light');
      await hand.leaveSettings();
      return {};
    },
    'the branch menu': () => open('.branch-widget .widget'),
    'the device menu': () => open('.device-menu .widget'),
    'the variant menu': () => open('.variant-menu .widget'),
    'the proxy panel': async () => {
      await close();
      await show('Proxy (Beta)');
      await sleep(600);
      return {};
    },
    'a worktree menu': async () => {
      await close();
      await show('Workspaces');
      const row = find('.side-slot .worktree');
      if (row) await hand.menuLabels(row);
      await sleep(300);
      return {};
    },
    'find action': async () => {
      hand.closeMenu();
      await sleep(200);
      press({ code: 'KeyA', key: 'a', primary: true, shift: true });
      await until(() => find('.dialog input'));
      await sleep(400);
      return {};
    },
    'a worktree named from a description': async () => {
      await close();
      return describe();
    },
    'back to dark': async () => {
      await closeDescribe();
      await close();
      const lightBackToDark = await pick('Dark', 'dark');
      await hand.leaveSettings();
      return { lightBackToDark };
    },
    'in dark, a worktree named from a description': describe,
    'in dark, the worktree dialog put away': closeDescribe,
  };
  return stops[stop]();
}
