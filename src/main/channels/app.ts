import type { app, edit, EditCommand, menuBar, settings, update, window } from '../../shared/channels/app.ts';
import { isThemeMode } from '../../shared/theme.ts';
import type { Root } from '../root.ts';
import { whereaboutsOf } from '../folder/repository-of.ts';
import { absolutePath, isOn, textOf } from './arguments.ts';
import { offerApplicationsFolder } from '../updates/applications-folder.ts';
import { thisMac } from '../updates/mac.ts';
import type { Handlers } from './handlers.ts';

export function appHandlers({ desktop, theme, updates }: Root): Handlers<typeof app> {
  return {
    openLink: (url: unknown) => void desktop.openLink(textOf(url) ?? ''),
    about: () => ({
      version: desktop.version,
      shell: desktop.version,
      browser: desktop.browser,
      runtime: process.versions.node,
      updates: updates.enabled,
    }),
    tourAllowed: () => process.env['TARVIK_SMOKE'] !== '1' && process.env['TARVIK_SHOT'] === undefined,
    // The theme holds for this run also when it cannot be written down.
    setTheme: (mode: unknown) => void (isThemeMode(mode) && theme.choose(mode).catch(() => {})),
  };
}

export function settingsHandlers({ settings: shared, foreignMemory }: Root): Handlers<typeof settings> {
  return {
    changed: (changes: unknown) => void shared.change(changes).catch(console.error),
    remembered: (changes: unknown) => void foreignMemory.change(changes).catch(console.error),
  };
}

export function updateHandlers({ desktop, updates }: Root): Handlers<typeof update> {
  return {
    state: () => updates.current,
    check: () => updates.check(),
    async install() {
      if (!(await offerApplicationsFolder({ mac: thisMac, desktop }))) await updates.install();
    },
    restart: () => void updates.restart(),
  };
}

const EDITS: readonly unknown[] = ['cut', 'copy', 'paste', 'selectAll'] satisfies EditCommand[];

export function editHandlers({ desktop }: Root): Handlers<typeof edit> {
  return { fallback: (command) => void (EDITS.includes(command) && desktop.edit(command)) };
}

export function menuBarHandlers({ menuBar: agents }: Pick<Root, 'menuBar'>): Handlers<typeof menuBar> {
  return { publish: (snapshot) => agents.publish(snapshot) };
}

export function windowHandlers({ desktop, sketch, updates }: Root): Handlers<typeof window> {
  return {
    minimize: () => void desktop.window?.minimize(),
    toggleMaximize: () => void desktop.window?.toggleMaximize(),
    close: () => void desktop.close(),
    stay() {
      desktop.stay();
      updates.stay();
    },
    async standsIn(root: unknown, hasTabs: unknown) {
      const folder = absolutePath(root);
      if (folder === null) return;
      // On a full disk the next start finds its tabs by what was written before.
      await desktop.home?.note(whereaboutsOf(folder), isOn(hasTabs)).catch(console.error);
    },
    sketch: (given: unknown) => void sketch.keep(given).catch(console.error),
  };
}
