/**
 * What the person chose for Tarvik as a whole, or has seen of it, by the name under which the page stores it. A page's
 * storage belongs to one browser and one address: these are the same in every window. A new setting joins here.
 */
export const SETTINGS = [
  'tarvik.theme',
  'tarvik.skin',
  'tarvik.skin.border',
  'tarvik.skin.title',
  'tarvik.autosave',
  'tarvik.keymap',
  'tarvik.emulatorsOutside',
  'tarvik.markdownFileMode',
  'tarvik.noteMode',
  'tarvik.tour.seen',
  'tarvik.tour.shown',
];

export type StoredSettings = Record<string, string>;
/** What has changed; null for what is as it was at first. */
export type SettingChanges = Record<string, string | null>;
