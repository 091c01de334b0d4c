import { isRecord } from '../../shared/is-record.ts';
import type { WorktreeRemoval } from '../../shared/worktrees.ts';

/** What is asked before worktrees are removed. */
export type RemovalQuestion = {
  message: string;
  detail: string;
  /** The label of the button that removes. */
  confirm: string;
};

const LONGEST_NAME = 200;
const MOST_NAMED = 4;

const line = (value: unknown): string | null =>
  typeof value === 'string' && value.trim() ? value.replace(/\s+/g, ' ').trim().slice(0, LONGEST_NAME) : null;

const count = (value: unknown): number =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : 0;

/** The facts that a page sends, made safe to be worded; null for what are none. */
export function removalOf(value: unknown): WorktreeRemoval | null {
  if (!isRecord(value)) return null;
  const path = line(value.path);
  return {
    branch: line(value.branch),
    ...(path !== null && { path }),
    unmergedCommits: count(value.unmergedCommits),
    changed: count(value.changed),
    ignored: Array.isArray(value.ignored) ? value.ignored.flatMap((name) => line(name) ?? []) : [],
    terminals: count(value.terminals),
    locked: value.locked === true,
    openPull: count(value.openPull) || null,
    agents: count(value.agents),
  };
}

/** What goes with the folder or is cut short by its end, in a few words each. */
function heldWork({ openPull, agents, unmergedCommits, changed, ignored, terminals }: WorktreeRemoval): string[] {
  const some = (number: number, one: string, more: string) => (number === 0 ? [] : [number === 1 ? one : more]);
  const where = 'on no other branch and no remote';
  return [
    ...(openPull === null ? [] : [`pull request #${openPull}, which is not merged`]),
    ...some(agents, 'an agent that is still running', `${agents} agents that are still running`),
    ...some(unmergedCommits, `1 commit that is ${where}`, `${unmergedCommits} commits that are ${where}`),
    ...some(changed, '1 changed file', `${changed} changed files`),
    ...some(
      ignored.length,
      `1 file that git ignores (${named(ignored)})`,
      `${ignored.length} files that git ignores (${named(ignored)})`,
    ),
    ...some(terminals, '1 open terminal', `${terminals} open terminals`),
  ];
}

const listed = (names: string[]): string =>
  names.length < 2 ? names.join('') : `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;

/** The first few, and how many more there are. */
const named = (files: string[]): string =>
  files.length > MOST_NAMED + 1
    ? `${files.slice(0, MOST_NAMED).join(', ')} and ${files.length - MOST_NAMED} more`
    : files.join(', ');

const nameOf = ({ branch, path }: WorktreeRemoval): string => branch ?? (path?.split('/').at(-1) || 'a worktree');

function whatStays({ branch, unmergedCommits }: WorktreeRemoval): string {
  if (branch !== null) {
    return `Its directory will be deleted, and the branch ${branch} is kept, so committed work can be checked out again.`;
  }
  return unmergedCommits > 0
    ? 'Its directory will be deleted, and the commits on no branch go with it.'
    : 'Its directory will be deleted.';
}

export function removeOneText(removal: WorktreeRemoval): RemovalQuestion {
  const held = heldWork(removal);
  const nothingHeld = `Its directory will be deleted.${removal.branch === null ? '' : ' The branch is kept.'}`;
  return {
    message: `Remove the worktree for ${removal.branch ?? 'this worktree'}?`,
    detail: [
      ...(removal.locked ? ['It is locked against removal.'] : []),
      ...(held.length === 0 ? [nothingHeld] : [`It holds ${held.join(', ')}.`, whatStays(removal)]),
    ].join(' '),
    confirm: 'Remove Worktree',
  };
}

export function removeManyText(removals: WorktreeRemoval[]): RemovalQuestion {
  const paragraphs = removals.flatMap((removal) => {
    const held = heldWork(removal);
    const statements = [
      ...(removal.locked ? ['is locked against removal'] : []),
      ...(held.length === 0 ? [] : [`holds ${held.join(', ')}`]),
    ];
    return statements.length === 0 ? [] : [`${nameOf(removal)} ${listed(statements)}.`];
  });
  const all = `${listed(removals.map(nameOf))}. Their directories will be deleted and their branches kept.`;
  return {
    message: `Remove ${removals.length} merged worktrees?`,
    detail: [all, ...paragraphs].join('\n\n'),
    confirm: 'Remove Worktrees',
  };
}
