import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { checkoutFolder, worktreeRecord } from '../git/checkout-folder.ts';

/**
 * Prefixes given so far, by the folder of git's record for a linked worktree and by the checkout's own for any other.
 * They are never given back: consoles live under them.
 */
const prefixes = new Map<string, string>();
/** The same by the path that was asked for: a task may still run in a folder that is gone. */
const asked = new Map<string, string>();

/**
 * What stands before the ids of a checkout's tasks and consoles, unlike any other checkout's. It does not follow the
 * branch. The first project needs none.
 */
export function taskPrefix(path: string): string {
  if (!existsSync(path) && asked.has(path)) return asked.get(path)!;
  const checkout = checkoutFolder(path) ?? path;
  const record = worktreeRecord(checkout);
  const prefix = prefixes.get(record ?? checkout) ?? (record ? worktreePrefix(record) : projectPrefix(checkout));
  prefixes.set(record ?? checkout, prefix);
  asked.set(path, prefix);
  return prefix;
}

function projectPrefix(checkout: string): string {
  return firstFree(['', ...numbered('project', basename(checkout))]);
}

/** git's own name for the record; with the repository's behind it when another repository has taken that name. */
function worktreePrefix(record: string): string {
  // <repository>/.git/worktrees/<name>
  const repository = basename(dirname(dirname(dirname(record))));
  const name = basename(record);
  return firstFree([...numbered('worktree', name).slice(0, 1), ...numbered('worktree', `${name}-${repository}`)]);
}

/** As many as there are prefixes, and one: of these one is free. */
function numbered(kind: string, name: string): string[] {
  const plain = name.replaceAll(':', '-');
  return Array.from({ length: prefixes.size + 1 }, (_, at) => `${kind}:${plain}${at ? `-${at + 1}` : ''}:`);
}

function firstFree(candidates: string[]): string {
  const taken = new Set(prefixes.values());
  return candidates.find((candidate) => !taken.has(candidate))!;
}
