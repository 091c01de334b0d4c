import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Replayed } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inPrivateFolder } from '../files/private-folder.ts';
import { BadArgument, refArgument, textArgument } from './arguments.ts';
import { branchNamed } from './branch-named.ts';
import { operationInProgress } from './operation-in-progress.ts';
import { replay } from './replay.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';

export async function rebase(repository: Repository, ref: string, shown?: string): Promise<Outcome> {
  return replay(repository, ['rebase', await branchNamed(repository, ref)], { shown });
}

/** Moves the commits after `upstream` onto `newBase`. */
export async function rebaseOnto(
  repository: Repository,
  newBase: string,
  upstream: string,
  branch?: string | null,
  shown?: string,
): Promise<Outcome> {
  const moved = branch == null ? [] : [refArgument(branch)];
  const [onto, from] = await Promise.all([newBase, upstream].map((ref) => branchNamed(repository, ref)));
  return replay(repository, ['rebase', '--onto', onto!, from!, ...moved], { shown });
}

/** What git's own list would hold for a rebase onto `base`: every commit since, in its order, without merges. */
export async function rebaseSteps(repository: Repository, base: string): Promise<Replayed> {
  const parts = await repository.readList([
    ...['log', '-z', '--no-show-signature', '--encoding=UTF-8', '--no-color', '--no-patch', '--format=%H%x00%P%x00%s'],
    ...['--topo-order', '--reverse', `${refArgument(base)}..HEAD`, '--'],
  ]);
  const replayed: Replayed = { steps: [], merges: 0 };
  for (let at = 0; at < parts.length; at += 3) {
    const [hash, parents, subject] = parts.slice(at, at + 3) as [string, string, string];
    if (parents.includes(' ')) replayed.merges += 1;
    else replayed.steps.push({ hash, subject });
  }
  return replayed;
}

/**
 * Takes the place of git's own list, if git has begun where that is expected. It is handed to a shell: the paths stay in
 * variables, out of the shell's reading.
 */
const TAKE_LIST = `take() {
  { [ -z "$TARVIK_REBASE_FROM" ] || [ "$(cat "\${1%/*}/orig-head")" = "$TARVIK_REBASE_FROM" ]; } &&
    cp "$TARVIK_REBASE_TODO" "$1"
}
take`;

/**
 * Replays the commits after `base` as the list says, oldest first, in place of the list git would offer.
 * @param from where the branch has to stand: a commit that somebody has added since is not in the list, and would be lost
 */
export async function rebaseInteractive(
  repository: Repository,
  base: string,
  todo: string,
  from?: string,
  shown?: string,
): Promise<Outcome> {
  const onto = refArgument(base);
  const steps = await withoutMerges(repository, parseTodo(textArgument(todo)));
  return inPrivateFolder(async (folder) => {
    const list = join(folder, 'todo');
    await writeFile(list, steps.map(({ line }) => `${line}\n`).join(''));
    const env = { GIT_SEQUENCE_EDITOR: TAKE_LIST, TARVIK_REBASE_TODO: list, TARVIK_REBASE_FROM: from ?? '' };
    const outcome = await replay(
      repository,
      ['rebase', '--interactive', '--no-autosquash', '--no-rebase-merges', onto],
      { env, shown },
    );
    const hasMoved = !outcome.ok && from && !operationInProgress(repository);
    if (!hasMoved || (await revParse(repository, 'HEAD')) === from) return outcome;
    return { ok: false, error: 'The branch has moved since the plan was made.' };
  });
}

/** What follows the hash git only repeats, to whoever asks it in a shell how far the rebase is. */
type Step = { hash: string; line: string };

/** Only steps on commits: git's own list may also hold commands for a shell. */
function parseTodo(todo: string): Step[] {
  const lines = todo.split('\n').filter((line) => line.trim() !== '');
  return lines.map((line) => {
    const [, hash] = /^(?:pick|reword|edit|squash|fixup|drop) ([0-9a-f]{7,64})(?: |$)/.exec(line) ?? [];
    if (!hash) throw new BadArgument(`${JSON.stringify(line)} is no step of a rebase.`);
    return { hash, line };
  });
}

/** git leaves merges out of its own list; picking one would stop the rebase half way. */
async function withoutMerges(repository: Repository, steps: Step[]): Promise<Step[]> {
  const text = await repository.read(['rev-list', '--no-walk', '--merges', '--stdin'], {
    input: steps.map(({ hash }) => `${hash}\n`).join(''),
  });
  const merges = text.split('\n').filter(Boolean);
  return steps.filter(({ hash }) => !merges.some((merge) => merge.startsWith(hash)));
}
