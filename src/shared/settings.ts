import type { Place } from './keeper.ts';

/**
 * All that the page stores, by name. A page's storage belongs to one browser and one address, so what is the person's
 * own choice goes to the main process too, which gives it to every window. A name in neither list cannot be stored.
 */

/** What the person chose for Tarvik as a whole, or has seen of it: the same in every window. */
export const SETTINGS = [
  'tarvik.theme',
  'tarvik.skin',
  'tarvik.skin.border',
  'tarvik.skin.title',
  'tarvik.offerTerminalSkin',
  'tarvik.autosave',
  'tarvik.keymap',
  'tarvik.emulatorsOutside',
  'tarvik.markdownFileMode',
  'tarvik.noteMode',
  'tarvik.proxy.shown',
  'tarvik.daemons.stopOnQuit',
  'tarvik.usage.show',
  'tarvik.usage.detail',
  'tarvik.github.autoRefresh',
  'tarvik.github.pullScope',
  'tarvik.diff.inline',
  'tarvik.commit.grouped',
  'tarvik.log.all',
  'tarvik.tour.seen',
  'tarvik.tour.shown',
] as const;

/** What is open in a window, and what was last done there. */
type WindowsOwn =
  | 'tarvik.settings.agreed'
  | 'tarvik.layout'
  | 'tarvik.focused-panes'
  | 'tarvik.root.last'
  | 'tarvik.workspaces'
  | 'tarvik.device'
  | 'tarvik.devices.shown'
  | 'tarvik.variant'
  | 'tarvik.variant.last'
  | 'tarvik.variantUses'
  | 'tarvik.run.device'
  | 'tarvik.run.variant'
  | 'tarvik.editor.places'
  | 'tarvik.shells.restore'
  | 'tarvik.terminalCommands'
  | 'tarvik.agents.models'
  | 'tarvik.agents.moves'
  | 'tarvik.agents.resume'
  | 'tarvik.chats'
  | 'tarvik.chats.agent'
  | 'tarvik.chats.front'
  | 'tarvik.chats.last'
  | 'tarvik.chats.open'
  | 'tarvik.chats.prefs'
  | 'tarvik.ledgra.filters'
  | 'tarvik.ledgra.following'
  | 'tarvik.ledgra.tools'
  | 'tarvik.proxy.devices'
  | 'tarvik.proxy.requests'
  | 'tarvik.worktrees.awake'
  | 'tarvik.worktrees.mark'
  | 'tarvik.worktrees.mergedAnswered'
  | 'tarvik.worktrees.noAgent'
  | 'tarvik.worktrees.order'
  | 'tarvik.worktrees.seen'
  // The former names of two settings of the proxy.
  | 'tarvik.glimmet.shown'
  | 'tarvik.glimmet.devices';

export type StoredName = (typeof SETTINGS)[number] | WindowsOwn | Place;

export type StoredSettings = Record<string, string>;
/** What a page in a browser of the person's own has stored, and what only a reload is to outlive. */
export type PageMemory = { local: StoredSettings; session: StoredSettings };
/** What has changed; null for what is as it was at first. */
export type SettingChanges = Record<string, string | null>;
export type MemoryChanges = { [Kind in keyof PageMemory]?: SettingChanges };
