import type { TerminalSession } from '../../shared/terminals.ts';
import { readText } from './storage.ts';
import { readStoredLayout, relabelShells, type StoredLayout } from './stored-layout.ts';
import { readStoredShells, SHELLS_KEY, type StoredShell } from './stored-shells.ts';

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
  return { layout: { ...layout, sections }, pending: shells, living: [...living.values()] };
}
