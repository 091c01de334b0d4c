import type { editor } from 'monaco-editor';
import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import { actionShortcut } from '../keymap/keymap.svelte.ts';
import { keys } from '../keymap/keys.ts';
import { app } from '../state/app.ts';
import type { DocumentTab } from './documents.ts';

const SHORT = 24;

/** A piece of code as a label has room for it. */
function shorten(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > SHORT ? `${line.slice(0, SHORT)}…` : line;
}

/** What a right-click in a code editor offers, as things stand now. */
export function codeMenuItems(
  code: editor.ICodeEditor | undefined,
  { readOnly = false, tab = null }: { readOnly?: boolean; tab?: DocumentTab | null } = {},
): ContextMenuItem[] {
  const selection = code?.getSelection();
  const selected = (selection && code?.getModel()?.getValueInRange(selection)) ?? '';
  const clipboard = (label: string, key: string): ContextMenuItem => ({
    label,
    shortcut: keys(`mod+${key}`),
    run() {
      code?.focus();
      code?.trigger('contextmenu', `editor.action.clipboard${label}Action`, null);
    },
  });

  const items: ContextMenuItem[] = [];
  if (selected && !readOnly) items.push(clipboard('Cut', 'x'));
  if (selected) items.push(clipboard('Copy', 'c'));
  if (!readOnly) items.push(clipboard('Paste', 'v'));
  // A merge has no column for it.
  if (tab && tab.kind !== 'merge')
    items.push({
      label: annotateLabel(tab.path),
      separatorBefore: true,
      run: () => app.blame.toggleAnnotate(tab.path),
    });
  items.push({
    label: selected ? `Find “${shorten(selected)}” in Files` : 'Find in Files…',
    shortcut: actionShortcut('search.findInPath'),
    separatorBefore: true,
    run: () => app.search.openFindInFiles(selected),
  });
  if (!tab) return items;
  const place = app.diffs.placeOf(tab);
  return [
    ...items,
    {
      label: 'Select in Project',
      shortcut: actionShortcut('window.selectOpenedFile'),
      run: () => app.tree.revealActiveFile(),
    },
    { label: 'Copy Path', separatorBefore: true, run: () => app.folder.copyPath(place, false) },
    { label: 'Copy Relative Path', run: () => app.folder.copyPath(place, true) },
    {
      label: 'Close Tab',
      shortcut: actionShortcut('file.close'),
      separatorBefore: true,
      run: () => app.tabs.closeTab(tab.id),
    },
  ];
}

function annotateLabel(path: string): string {
  if (app.blame.blameBusy) return 'Annotating…';
  return app.blame.isAnnotated(path) ? 'Close Annotations' : 'Annotate with Git Blame';
}
