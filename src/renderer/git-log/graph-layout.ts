/** Where the lanes of the history run: each row is drawn as a strip of its own, and the strips meet at their edges. */
import type { LogCommit } from '../../shared/git.ts';

type GraphLine = {
  /** "through" passes the row, "in" ends at its dot, "out" leaves the dot towards a parent. */
  kind: 'through' | 'in' | 'out';
  from: number;
  to: number;
  color: number;
};
export type GraphRow = { column: number; color: number; width: number; lines: GraphLine[] };

/** A column on its way down to the commit it waits for; null while it is free. */
type Lane = { hash: string; color: number } | null;

function freeColumn(lanes: readonly Lane[]): number {
  const free = lanes.indexOf(null);
  return free < 0 ? lanes.length : free;
}

/** One row for each commit; the list has children before their parents. */
export function layoutGraph(commits: readonly Pick<LogCommit, 'hash' | 'parents'>[]): GraphRow[] {
  const lanes: Lane[] = [];
  let colors = 0;
  return commits.map(({ hash, parents }) => {
    const waiting = lanes.findIndex((lane) => lane?.hash === hash);
    const column = waiting < 0 ? freeColumn(lanes) : waiting;
    const color = lanes[column]?.color ?? colors++;
    const widthBefore = lanes.length;

    const lines: GraphLine[] = [];
    lanes.forEach((lane, from) => {
      if (!lane) return;
      const ends = lane.hash === hash;
      lines.push({ kind: ends ? 'in' : 'through', from, to: ends ? column : from, color: lane.color });
      if (ends) lanes[from] = null;
    });

    const [first, ...others] = parents;
    if (first !== undefined) {
      lanes[column] = { hash: first, color };
      lines.push({ kind: 'out', from: column, to: column, color });
    }
    for (const parent of others) {
      const joined = lanes.findIndex((lane) => lane?.hash === parent);
      const to = joined < 0 ? freeColumn(lanes) : joined;
      const lane = (lanes[to] ??= { hash: parent, color: colors++ });
      lines.push({ kind: 'out', from: column, to, color: lane.color });
    }
    while (lanes.at(-1) === null) lanes.pop();
    return { column, color, width: Math.max(widthBefore, lanes.length, column + 1), lines };
  });
}

export const ROW = 24;
const COLUMN = 12;
/** Lanes further right are not seen. */
const MAX_COLUMNS = 16;
const LANE_COLORS = 10;

export const laneColor = (color: number) => `var(--lane-${(color % LANE_COLORS) + 1})`;

/** As wide as the widest row, so that all subjects begin together. */
export function stripWidth(rows: readonly GraphRow[]): number {
  const widest = rows.reduce((most, { width }) => Math.max(most, width), 1);
  return Math.min(widest, MAX_COLUMNS) * COLUMN;
}

export const centreOf = (column: number) => column * COLUMN + COLUMN / 2;

/** What is seen of a row's lines, as SVG paths. */
export function strokes({ lines }: GraphRow): { path: string; color: string }[] {
  const seen = lines.filter(({ from, to }) => Math.min(from, to) < MAX_COLUMNS);
  return seen.map((line) => ({ path: pathOf(line), color: laneColor(line.color) }));
}

function pathOf({ kind, from, to }: GraphLine): string {
  const [start, end] = [centreOf(from), centreOf(to)];
  const top = kind === 'out' ? ROW / 2 : 0;
  const bottom = kind === 'in' ? ROW / 2 : ROW;
  if (start === end) return `M${start} ${top}V${bottom}`;
  const bend = top + ROW / 4;
  return `M${start} ${top}C${start} ${bend} ${end} ${bend} ${end} ${bottom}`;
}
