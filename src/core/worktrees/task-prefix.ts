import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { checkoutFolder, worktreeRecord } from '../git/checkout-folder.ts';

/** Names given so far, by the folder of git's record. They are never given back: consoles live under them. */
const names = new Map<string, string>();
const prefixes = new Map<string, string>();

/**
 * What stands before the ids of a linked worktree's tasks and consoles; nothing for any other folder. It follows
 * neither the branch nor the folder's end while a task still runs there.
 */
export function taskPrefix(path: string): string {
  const checkout = checkoutFolder(path);
  const record = checkout && worktreeRecord(checkout);
  if (!record) return existsSync(path) ? '' : (prefixes.get(path) ?? '');
  const prefix = `worktree:${nameOf(record)}:`;
  prefixes.set(path, prefix);
  return prefix;
}

/** git's own name for the record; with the repository's behind it when another repository has taken that name. */
function nameOf(record: string): string {
  const known = names.get(record);
  if (known) return known;
  const taken = new Set(names.values());
  // <repository>/.git/worktrees/<name>
  const repository = basename(dirname(dirname(dirname(record))));
  const candidates = [basename(record), `${basename(record)}-${repository}`].map((name) => name.replaceAll(':', '-'));
  let name = candidates.find((candidate) => !taken.has(candidate));
  for (let count = 2; !name; count++) {
    const numbered = `${candidates[1]}-${count}`;
    if (!taken.has(numbered)) name = numbered;
  }
  names.set(record, name);
  return name;
}
