import type { Repository } from './repository.ts';

/** A branch's commit and its upstream's, as "<hash>...<hash>". */
export type Pair = `${string}...${string}`;
type Distance = { ahead: number; behind: number };

/** Old branches that track a busy one can take git seconds; the list of names does not wait for them. */
const PATIENCE = 500;

const known = new WeakMap<Repository, Map<Pair, Distance>>();
const counting = new WeakMap<Repository, Promise<void>>();

/**
 * How far branches and their upstreams have moved apart, by ref. Each pair of commits is counted once; a count that
 * takes too long is left out now, and there the next time.
 */
export async function distances(repository: Repository, pairs: Map<string, Pair>): Promise<Map<string, Distance>> {
  const before = known.get(repository);
  const counts = new Map<Pair, Distance>();
  for (const pair of pairs.values()) {
    const distance = before?.get(pair);
    if (distance) counts.set(pair, distance);
  }
  known.set(repository, counts);

  const missing = [...pairs].filter(([, pair]) => !counts.has(pair));
  if (missing.length > 0) {
    if (!counting.has(repository)) {
      const job = count(repository, missing).finally(() => counting.delete(repository));
      counting.set(repository, job);
    }
    await Promise.race([counting.get(repository), new Promise((resolve) => setTimeout(resolve, PATIENCE).unref())]);
  }
  const latest = known.get(repository)!;
  return new Map([...pairs].flatMap(([ref, pair]) => (latest.has(pair) ? [[ref, latest.get(pair)!]] : [])));
}

async function count(repository: Repository, missing: [ref: string, pair: Pair][]): Promise<void> {
  const format = '--format=%(refname)%00%(objectname)%00%(upstream:track,nobracket)';
  const text = await repository.read(['for-each-ref', format, ...missing.map(([ref]) => ref)]).catch(() => '');
  const pairs = new Map(missing);
  for (const line of text.split('\n')) {
    const [ref, hash, track] = line.split('\0') as [string, string?, string?];
    const pair = pairs.get(ref);
    // A commit may have been made since the pairs were read.
    if (!track || !pair?.startsWith(hash!)) continue;
    known.get(repository)!.set(pair, {
      ahead: Number(/ahead (\d+)/.exec(track)?.[1] ?? 0),
      behind: Number(/behind (\d+)/.exec(track)?.[1] ?? 0),
    });
  }
}
