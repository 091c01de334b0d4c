import type { TaskRow } from '../../shared/runs.ts';
import { hasWords } from '../search/has-words.ts';

const GROUPS = ['build', 'run', 'test', 'clean', 'other'] as const;

/** The tasks by purpose; purposes without one are left out. */
export function taskGroups(tasks: readonly TaskRow[], query = ''): { title: string; rows: TaskRow[] }[] {
  const found = tasks.filter(({ name, description = '' }) => hasWords(`${name} ${description}`, query));
  return GROUPS.map((group) => ({
    title: group.charAt(0).toUpperCase() + group.slice(1),
    rows: found.filter((task) => task.group === group),
  })).filter(({ rows }) => rows.length > 0);
}
