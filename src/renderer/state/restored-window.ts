import { isChatId } from '../../shared/chats.ts';
import type { TerminalSession } from '../../shared/terminals.ts';
import { nameOf } from '../files/paths.ts';
import { allGroups, findGroup, insertItem, makeGroup } from '../panes/layout-tree.ts';
import { isRecord, readJson, readText } from './storage.ts';
import {
  FOCUSED_KEY,
  readStoredLayout,
  relabelShells,
  shellIds,
  type ByRoot,
  type StoredLayout,
} from '../panes/stored-layout.ts';
import { readStoredShells, SHELLS_KEY, type StoredShell } from '../terminals/stored-shells.ts';
import { inside } from '../../shared/paths.ts';

/** What the page before this one left: its arrangement, the shells to start again, and those that still run. */
export type RestoredWindow = {
  layout: StoredLayout;
  /** The pane of a root that one was in; it may have gone. */
  focused: (root: string) => string;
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
  const panes = readJson(FOCUSED_KEY);
  const focused = (root: string) => (isRecord(panes) ? String(panes[root]) : '');
  return {
    layout: { ...layout, sections: withTabs(sections, sessions, focused) },
    focused,
    pending: shells,
    living: [...living.values()],
  };
}

/**
 * No shell runs without a tab: those whose tab was never stored, or stored by another browser, get one. When a browser
 * has crashed it is the shell that was opened last, in the pane that one was in. That of a chat, whose folder is called
 * by the chat's id, is shown there.
 */
function withTabs(sections: ByRoot, sessions: TerminalSession[], focused: RestoredWindow['focused']): ByRoot {
  const held = new Set([...sections.values()].flatMap(({ tree }) => shellIds(tree)));
  const next = new Map(sections);
  for (const { id, cwd } of sessions.filter((session) => !held.has(session.id) && !isChatId(nameOf(session.cwd)))) {
    const holders = [...next.keys()].filter((root) => inside(cwd, root));
    const root = holders.toSorted((one, other) => other.length - one.length)[0] ?? cwd;
    const { tree, at } = next.get(root) ?? { tree: makeGroup(), at: 0 };
    const pane = findGroup(tree, focused(root)) ?? allGroups(tree)[0]!;
    next.set(root, { tree: insertItem(tree, pane.id, { kind: 'terminal', id }), at });
  }
  return next;
}
