/** Agents that carry their work on in another worktree than their shell's. */

import { movedPath } from '../../shared/paths.ts';

/** How long (ms) an agent must stay in a new place before that counts as a move. */
const MOVE_SETTLE_MS = 3_000;

/** From one row to another, both by their folders. */
export type AgentMove = {
  from: string;
  to: string;
  /** The developer chose not to go along. */
  stayed: boolean;
};
/** Moves by shell. */
export type AgentMoves = ReadonlyMap<string, AgentMove>;
export type MoveSighting = { row: string; at: number };

/** Compares where a shell stands with where its agent works: goes on waiting, or says that the agent has moved. */
export function sight(
  shellRow: string | null,
  agentRow: string | null,
  last: MoveSighting | undefined,
  now: number,
): { sighting?: MoveSighting; moved?: string } {
  if (agentRow === null || agentRow === shellRow) return {};
  if (last?.row !== agentRow) return { sighting: { row: agentRow, at: now } };
  return now - last.at >= MOVE_SETTLE_MS ? { moved: agentRow } : { sighting: last };
}

/** `back`: the agent has returned to the row it once left. */
export function noteMove(
  moves: AgentMoves,
  shell: string,
  from: string,
  to: string,
): { moves: AgentMoves; back: boolean } {
  const known = moves.get(shell);
  const origin = known?.from ?? from;
  if (origin !== to) return { moves: new Map(moves).set(shell, { from: origin, to, stayed: false }), back: false };
  return { moves: withoutMove(moves, shell), back: known !== undefined };
}

/** A worktree stands in another folder now. */
export const movedRows = (moves: AgentMoves, from: string, to: string): AgentMoves =>
  new Map(
    [...moves].map(([shell, move]) => {
      return [shell, { ...move, from: movedPath(move.from, from, to), to: movedPath(move.to, from, to) }];
    }),
  );

export const withoutMove = (moves: AgentMoves, shell: string): AgentMoves =>
  keepMoves(moves, new Set([...moves.keys()].filter((other) => other !== shell)));

/** Those of the shells that are still open; the same map when that is all of them. */
export function keepMoves(moves: AgentMoves, open: ReadonlySet<string>): AgentMoves {
  const kept = [...moves].filter(([shell]) => open.has(shell));
  return kept.length === moves.size ? moves : new Map(kept);
}

/** The move to ask about: the first whose new row can be seen. */
export function moveToAsk(moves: AgentMoves, drawn: ReadonlySet<string>): { shell: string; move: AgentMove } | null {
  const found = [...moves].find(([, move]) => !move.stayed && drawn.has(move.to));
  return found ? { shell: found[0], move: found[1] } : null;
}

/** Where an agent of this row has gone. */
export const movedFrom = (moves: AgentMoves, row: string): string | null =>
  [...moves.values()].find((move) => move.from === row)?.to ?? null;
