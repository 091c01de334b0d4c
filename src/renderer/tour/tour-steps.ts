/** What a newcomer is shown, and which of it somebody has seen. */
import type { GlobalActionId } from '../keymap/actions.ts';
import type { CardSide } from './card-place.ts';

export type TourStep = {
  id: string;
  /** The `data-tour` of what is lit; of a project's parts, those of the project on screen. */
  mark: string;
  inProject?: boolean;
  title: string;
  body: string;
  side: CardSide;
  keys?: { label: string; action: GlobalActionId }[];
  /** Only for whoever has an agent that does not reach Tarvik yet. */
  agents?: boolean;
};

export const TOUR_STEPS: readonly TourStep[] = [
  {
    id: 'projects',
    mark: 'project',
    inProject: true,
    title: 'Projects',
    body: 'Keep several projects open. Click one to switch, nothing closes.',
    side: 'right',
    keys: [{ label: 'Workspaces', action: 'window.worktrees' }],
  },
  {
    id: 'worktrees',
    mark: 'worktree',
    inProject: true,
    title: 'Worktrees',
    body: 'Each branch gets its own folder, tabs and shells. Work in one while an agent works in another.',
    side: 'right',
  },
  {
    id: 'new-worktree',
    mark: 'new-worktree',
    inProject: true,
    title: 'New worktree',
    body: 'Start new work on its own branch, in its own folder.',
    side: 'right',
  },
  {
    id: 'search',
    mark: 'search',
    title: 'Search',
    body: 'Find a file by name, or anything inside one.',
    side: 'bottom',
    keys: [
      { label: 'File names', action: 'search.everywhere' },
      { label: 'Inside files', action: 'search.findInPath' },
      { label: 'Commands', action: 'search.findAction' },
    ],
  },
  {
    id: 'branch',
    mark: 'branch',
    title: 'Branches',
    body: 'Switch, pull and push from here.',
    side: 'bottom',
    keys: [
      { label: 'Pull', action: 'vcs.update' },
      { label: 'Push', action: 'vcs.push' },
    ],
  },
  {
    id: 'commit',
    mark: 'tool-commit',
    title: 'Commit',
    body: 'Review every change, stage hunks, then commit.',
    side: 'left',
    keys: [{ label: 'Commit', action: 'vcs.commit' }],
  },
  {
    id: 'git',
    mark: 'tool-git',
    title: 'Git log',
    body: 'Every branch and commit, with the diff beside it.',
    side: 'right',
    keys: [{ label: 'Git log', action: 'window.git' }],
  },
  {
    id: 'devices',
    mark: 'devices',
    title: 'Devices',
    body: 'Simulators, emulators and phones, shown right inside Tarvik.',
    side: 'bottom',
  },
  {
    id: 'run',
    mark: 'run',
    title: 'Run',
    body: 'Build and run on the device you picked.',
    side: 'bottom',
    keys: [{ label: 'Run', action: 'run.run' }],
  },
  {
    id: 'ledgra',
    mark: 'tool-run',
    title: 'Ledgra',
    body: 'Everything the project prints: builds, runs and device logs.',
    side: 'right',
    keys: [{ label: 'Ledgra', action: 'window.run' }],
  },
  {
    id: 'agents',
    mark: 'settings',
    title: 'Connect your agents',
    body: 'Let them run the app, read its log and see the screen.',
    side: 'right',
    agents: true,
  },
];

/** The whole tour of earlier versions. */
const SHOWN_BEFORE = ['projects', 'worktrees', 'new-worktree', 'search', 'run'];

/** @param stored what the storage holds @param hadTour whether an earlier version showed its tour */
export function parseSeen(stored: string | null, hadTour: boolean): Set<string> {
  const seen = new Set(hadTour ? SHOWN_BEFORE : []);
  try {
    const ids: unknown = JSON.parse(stored ?? 'null');
    for (const id of Array.isArray(ids) ? ids : []) if (typeof id === 'string') seen.add(id);
  } catch {
    // Nothing that anybody could read.
  }
  return seen;
}

export const packSeen = (ids: Iterable<string>): string => JSON.stringify([...new Set(ids)].sort());

/** One for each key to press: "Ctrl+Shift+F" are three. Of several shortcuts the first is enough. */
export function keycaps(shortcut: string): string[] {
  const first = shortcut.split(' / ', 1)[0]!.trim();
  if (first.includes('+')) return first.split('+').filter(Boolean);
  const [, signs, rest] = /^([⌃⌥⇧⌘]+)(.*)$/.exec(first) ?? [];
  return signs === undefined ? first.split(' ').filter(Boolean) : [...signs, ...(rest ? [rest] : [])];
}
