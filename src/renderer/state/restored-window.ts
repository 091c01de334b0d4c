import type { TerminalSession } from '../../shared/terminals.ts';
import { allGroups, insertItem, makeGroup } from '../panes/layout-tree.ts';
import { readText } from './storage.ts';
import { readStoredLayout, relabelShells, shellIds, type ByRoot, type StoredLayout } from '../panes/stored-layout.ts';
import { readStoredShells, SHELLS_KEY, type StoredShell } from '../terminals/stored-shells.ts';
import { inside } from '../../shared/paths.ts';

/** What the page before this one left: its arrangement, the shells to start again, and those that still run. */
export type RestoredWindow = {
  layout: StoredLayout;
  /** By tab: the shells of an earlier launch, which ended with it. */
  pending: Map<string, StoredShell>;
  /** A reload ends no shell: its tab finds it running, with the agent that was in it. */
  living: { session: TerminalSession; stored: StoredShell | null }[];
};

export function readRestoredWindow(sessions: TerminalSession[] = []): RestoredWindow {
  const stored = readStoredShells(readText(SHELLS_KEY));
  const living = new Map(sessions.map((session) => [session.id, { session, stored: stored.get(session.id) ?? null }]));
  const isLiving = (id: string) => living.has(id);
  const layout = readStoredLayout((id) => isLiving(id) || stored.has(id));
  const { sections, shells } = relabelShells(layout.sections, stored, isLiving);
  return {
    layout: { ...layout, sections: withTabs(sections, sessions) },
    pending: shells,
    living: [...living.values()],
  };
}

/** No shell runs without a tab: those whose tab was never stored, or stored by another browser, get one. */
function withTabs(sections: ByRoot, sessions: TerminalSession[]): ByRoot {
  const held = new Set([...sections.values()].flatMap(({ tree }) => shellIds(tree)));
  const next = new Map(sections);
  for (const { id, cwd } of sessions.filter((session) => !held.has(session.id))) {
    const holders = [...next.keys()].filter((root) => inside(cwd, root));
    const root = holders.toSorted((one, other) => other.length - one.length)[0] ?? cwd;
    const { tree, at } = next.get(root) ?? { tree: makeGroup(), at: 0 };
    next.set(root, { tree: insertItem(tree, allGroups(tree)[0]!.id, { kind: 'terminal', id }), at });
  }
  return next;
}
