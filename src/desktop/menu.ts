import type { Shortcut } from '../shared/wire.ts';

/** What a menu item can leave to the browser, with the keys that everybody knows for it. */
const ROLES = {
  undo: [],
  redo: [],
  // Its usual key belongs to shells and editors: a hand that slips must not take the page away.
  reload: [],
  toggleDevTools: ['CmdOrCtrl+Shift+I'],
  resetZoom: ['CmdOrCtrl+0'],
  zoomIn: ['CmdOrCtrl+=', 'CmdOrCtrl++'],
  zoomOut: ['CmdOrCtrl+-'],
  toggleFullScreen: ['F11'],
} satisfies Record<string, string[]>;

export type MenuItem =
  | { role: keyof typeof ROLES }
  | { separator: true }
  /**
   * `keys` as "CmdOrCtrl+Shift+A"; they act only while the page has no use for them. An item that edits leaves its
   * keys to text fields, where the browser does the same at once.
   */
  | { label: string; keys?: string; edits?: true; click(): void };

export interface Menu {
  label: string;
  items: MenuItem[];
}

export interface MenuShortcut extends Shortcut {
  click?: () => void;
}

/** The keys of the menus in one list, each with what it does unless the browser does it. */
export function shortcutsOf(menus: Menu[]): MenuShortcut[] {
  return menus
    .flatMap(({ items }) => items)
    .flatMap((item): MenuShortcut[] => {
      if ('role' in item) return ROLES[item.role].map((keys) => ({ keys, native: true }));
      if (!('keys' in item) || !item.keys) return [];
      return [{ keys: item.keys, native: false, edits: item.edits, click: item.click }];
    });
}
