import type { MenuBarAnswer, MenuBarSnapshot } from '../menu-bar.ts';
import type { MemoryChanges, SettingChanges } from '../settings.ts';
import type { Sketch } from '../sketch.ts';
import type { ThemeMode } from '../theme.ts';
import type { About, UpdateCheck, UpdateState } from '../updates.ts';
import { event, message, request } from './kinds.ts';

export const app = {
  openLink: message<(url: string) => void>('shell:openLink'),
  about: request<() => About>('app:about'),
  tourAllowed: request<() => boolean>('app:tourAllowed'),
  setTheme: message<(mode: ThemeMode) => void>('app:theme'),
};

/** How the choices of one window reach the next (see bridge/settings.ts). */
export const settings = {
  changed: message<(changes: SettingChanges) => void>('settings:changed'),
  /** What a browser of the person's own would store by itself (see bridge/foreign-storage.ts). */
  remembered: message<(changes: MemoryChanges) => void>('settings:remembered'),
};

export const update = {
  state: request<() => UpdateState>('update:state'),
  check: request<() => UpdateCheck>('update:check'),
  install: request<() => void>('update:install'),
  restart: message<() => void>('update:restart'),
  onState: event<(state: UpdateState) => void>('update:state'),
};

export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll';

export const edit = {
  onCommand: event<(command: EditCommand) => void>('edit:command'),
  /** Hands back a command that no terminal or console took. */
  fallback: message<(command: EditCommand) => void>('edit:fallback'),
};

export const menuBar = {
  publish: message<(snapshot: MenuBarSnapshot) => void>('menubar:publish'),
  onRefresh: event<() => void>('menubar:refresh'),
  onReveal: event<(terminalId: string) => void>('menubar:reveal'),
  onAnswer: event<(answer: MenuBarAnswer) => void>('menubar:answer'),
};

export const window = {
  minimize: message<() => void>('window:minimize'),
  toggleMaximize: message<() => void>('window:toggleMaximize'),
  close: message<() => void>('window:close'),
  /** The person was asked whether to quit, and stays. */
  stay: message<() => void>('window:stay'),
  /** In which folder it stands, and whether that has more tabs than the one that comes by itself. */
  standsIn: message<(root: string, hasTabs: boolean) => void>('window:standsIn'),
  sketch: message<(sketch: Sketch) => void>('window:sketch'),
};
