/** The list that Claude Code draws under its input row while subagents work for it. */
import type { RunningSubagent } from '../../shared/agent-sessions.ts';

export type AgentList = {
  /** The main agent first, as the list always has it. */
  rows: AgentListRow[];
  /** Entries that are scrolled out of sight. */
  above: number;
  below: number;
};
export type AgentListRow = EntryParts & {
  text: string;
  /** The pointer stands on it. */
  selected: boolean;
  /** The terminal shows its work. */
  viewed: boolean;
  depth: number;
};
type EntryParts = {
  type: string;
  name: string;
  /** How many agents below it are not drawn. */
  folded: number;
  seconds: number | null;
  /** The smallest unit of its clock. */
  precision: number;
};
/** An agent as the list may name it. */
export type SubagentStep = RunningSubagent['ancestors'][number];
export type ViewedPlace = {
  row: AgentListRow;
  /** The rows it is drawn under, outermost first. */
  over: AgentListRow[];
  /** How many of its siblings above it have its name, and how many its time. */
  sameName: number;
  sameClock: number;
};

const MAIN = 'main';
/** What is shown has a full circle, which is another sign on macOS. */
const ROW = /^\s*(❯\s*)?[\s│├└─]*([⏺●◯])\s+(\S.*)$/u;
const BELOW = /^\s*↓ (\d+) more\s*$/u;
const ABOVE = /\s+↑ (\d+) more\s*$/u;
const STATS = /\s{2,}\d+(?:ms|[smhd])\b.*$/u;
const FOLDED = /\(\+(\d+)\)\s*$/u;
const CLOCK = /\s{2,}((?:\d+(?:ms|[dhms])\s*)+)(?:·|$)/u;
const UNITS: Record<string, number> = { ms: 0.001, s: 1, m: 60, h: 3_600, d: 86_400 };
const CLOCK_SLACK_S = 4;
/** So much of a name that was cut still tells it. */
const TELLING_LENGTH = 8;

export function agentList(lines: readonly string[]): AgentList | null {
  let at = lines.findLastIndex((line) => line.trim() !== '');
  const hidden = BELOW.exec(lines[at] ?? '');
  if (hidden) at--;
  let above = 0;
  const found: (AgentListRow & { column: number })[] = [];
  for (; at >= 0; at--) {
    const line = lines[at]!;
    const [, pointer, circle, entry] = ROW.exec(line) ?? [];
    if (!circle || !entry) break;
    const note = ABOVE.exec(entry);
    if (note) above = Number(note[1]);
    const text = entry.replace(ABOVE, '').trim();
    const facts = { text, ...partsOf(text), selected: Boolean(pointer), viewed: circle !== '◯' };
    found.unshift({ ...facts, depth: 0, column: line.indexOf(circle) });
    if (text === MAIN) break;
  }
  const [main] = found;
  if (found.length < 2 || main?.text !== MAIN) return null;
  const rows = found.map(({ column, ...row }) => ({
    ...row,
    depth: Math.max(0, Math.round((column - main.column) / 2)),
  }));
  return { rows, above, below: Number(hidden?.[1] ?? 0) };
}

export function partsOf(text: string): EntryParts {
  const bare = text.replace(STATS, '').trim();
  const [head = '', ...rest] = bare.split(/\s{2,}/u);
  const clock = [...(CLOCK.exec(text)?.[1] ?? '').matchAll(/(\d+)(ms|[dhms])/gu)].map(
    ([, count, unit]) => [Number(count), UNITS[unit!]!] as const,
  );
  return {
    type: head.replace(FOLDED, '').trim(),
    name: rest.length ? bare.slice(head.length).trim() : bare,
    folded: Number(FOLDED.exec(head)?.[1] ?? 0),
    seconds: clock.length ? clock.reduce((sum, [count, unit]) => sum + count * unit, 0) : null,
    precision: Math.max(1, Math.min(...clock.map(([, unit]) => unit))),
  };
}

/** By what a row is known to be this agent's, if it is. */
export function rowMatch(row: AgentListRow, step: SubagentStep, now: number): 'name' | 'time' | null {
  if (row.text === MAIN) return null;
  if ((step.name && step.name === row.type) || nameIs(row.name, step.description)) return 'name';
  if (row.type !== (step.name || step.type) || row.seconds === null || step.started === null) return null;
  const elapsed = ((step.ended ?? now) - step.started) / 1000;
  return Math.abs(row.seconds - elapsed) <= slackOf(row) ? 'time' : null;
}

const slackOf = ({ precision }: AgentListRow) => Math.max(CLOCK_SLACK_S, precision);

/** Whether a drawn name, which may be cut, stands for a description. */
export function nameIs(drawn: string, description: string): boolean {
  const whole = description.trim();
  if (!drawn || !whole) return false;
  if (drawn === whole) return true;
  const cut = drawn.indexOf('…');
  const start = drawn.slice(0, Math.max(0, cut)).trimEnd();
  return start.length >= TELLING_LENGTH && whole.startsWith(start);
}

/**
 * Whether the rows above a row are its agent's ancestors: all of them, or only the nearest, when the outer ones have
 * finished and are gone.
 */
export function drawnUnder(
  rows: readonly AgentListRow[],
  ancestors: readonly SubagentStep[],
  now: number,
): 'whole' | 'part' | null {
  const gone = ancestors.length - rows.length;
  if (gone < 0 || !rows.every((row, at) => rowMatch(row, ancestors[gone + at]!, now))) return null;
  return gone ? 'part' : 'whole';
}

/** Which subagent the terminal shows; null while it shows the main one. */
export function viewedPlace(list: AgentList | null): ViewedPlace | null {
  const at = list?.rows.findIndex(({ viewed }) => viewed) ?? -1;
  if (!list || at < 1) return null;
  const row = list.rows[at]!;
  const before = list.rows.slice(1, at);
  const over: AgentListRow[] = [];
  let { depth } = row;
  for (const other of before.toReversed()) {
    if (other.depth >= depth) continue;
    over.unshift(other);
    depth = other.depth;
  }
  const siblings = before.filter((other) => other.depth === row.depth && other.type === row.type);
  const sameTime = ({ seconds }: AgentListRow) =>
    seconds !== null && row.seconds !== null && Math.abs(seconds - row.seconds) <= slackOf(row);
  return {
    row,
    over,
    sameName: siblings.filter(({ name }) => name === row.name).length,
    sameClock: siblings.filter(sameTime).length,
  };
}

/** Whether two lists look the same but for what ticks. */
export function sameList(one: AgentList | null, other: AgentList | null): boolean {
  if (!one || !other) return one === other;
  const look = ({ rows, above, below }: AgentList) =>
    JSON.stringify([above, below, rows.map(({ type, selected, viewed, depth }) => [type, selected, viewed, depth])]);
  return look(one) === look(other);
}
