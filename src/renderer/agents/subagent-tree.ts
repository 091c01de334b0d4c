/** The subagents below the agents of a worktree, in the order in which they are shown. */
import type { RunningSubagent } from '../../shared/agent-sessions.ts';
import type { SubagentStep } from './agent-list.ts';

/** A subagent of the agent in a shell. */
type ShellSubagent = RunningSubagent & { terminalId: string };
export type SubagentRow = ShellSubagent & { depth: number };

export const subagentLabel = ({ description, type }: RunningSubagent): string => description || type;

export const subagentStep = (subagent: RunningSubagent): SubagentStep => ({
  description: subagentLabel(subagent),
  name: subagent.name,
  type: subagent.type,
  started: subagent.started,
  ended: null,
});

/** Each behind the one that started it; siblings keep their order. */
export function subagentTree(subagents: readonly ShellSubagent[]): SubagentRow[] {
  const ids = new Set(subagents.map(({ id }) => id));
  const rows = new Map<string, SubagentRow>();
  const place = (subagent: ShellSubagent, depth: number) => {
    if (rows.has(subagent.id)) return;
    rows.set(subagent.id, { ...subagent, depth });
    for (const child of subagents) if (child.parent === subagent.id) place(child, depth + 1);
  };
  const isRoot = ({ id, parent }: ShellSubagent) => parent === null || parent === id || !ids.has(parent);
  for (const root of subagents.filter(isRoot)) place(root, 0);
  // Those that are each other's parents have no root.
  for (const rest of subagents) place(rest, 0);
  return [...rows.values()];
}

export function sameSubagents(one: readonly RunningSubagent[], other: readonly RunningSubagent[]): boolean {
  const look = (subagents: readonly RunningSubagent[]) =>
    JSON.stringify(
      subagents.map(({ id, description, name, parent, ancestors }) => [id, description, name, parent, ancestors]),
    );
  return look(one) === look(other);
}
