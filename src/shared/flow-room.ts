/**
 * Which requests make room for newer ones. The engine, the main process and the page keep a list each: with a rule of its
 * own, one of them would forget a request for which an app still waits.
 */

/** Of those recorded, and as many again of those imported: a colleague's file takes no place of what happened here. */
export const MOST_FLOWS = 3_000;

type Listed = { id: number; paused?: unknown; scripted?: true; client?: { kind: string } | null };

/** Somebody has to let it go, or cut it off: nothing else takes it off a list. A script answers by itself. */
export const isHeld = ({ paused, scripted }: Pick<Listed, 'paused' | 'scripted'>): boolean =>
  paused !== undefined && paused !== null && !scripted;

export const isImported = ({ client }: Pick<Listed, 'client'>): boolean => client?.kind === 'import';

/** The numbers of those that are too many. @param flows the oldest first */
export function surplus(flows: readonly Listed[]): Set<number> {
  const gone = new Set<number>();
  if (flows.length <= MOST_FLOWS) return gone;
  for (const wanted of [true, false]) {
    const alike = flows.filter((flow) => isImported(flow) === wanted);
    let tooMany = alike.length - MOST_FLOWS;
    for (const flow of alike) {
      if (tooMany <= 0) break;
      if (isHeld(flow)) continue;
      gone.add(flow.id);
      tooMany--;
    }
  }
  return gone;
}
