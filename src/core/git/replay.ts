import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type ConfigPair, configPairs, configVariables } from '../../shared/git-config.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { needBranch } from './current-branch.ts';
import { gitAtWork } from './git-at-work.ts';
import type { Repository } from './repository.ts';
import type { GitRun } from './run-git.ts';

/**
 * Where git believes that somebody had the message in an editor, it drops each line that begins as its own remarks do:
 * "#42 fix it" is then gone. Here nobody ever has, so its remarks begin with a sign that nobody types.
 */
const OURS = '\x01';
const remarks = (cleanup: string): ConfigPair[] => [
  ['core.commentChar', OURS],
  // Whoever has git cut a message off below a line finds that line there in a shell, too.
  ['commit.cleanup', cleanup === 'scissors' ? cleanup : 'strip'],
  // What is meant for an editor only would reach the hooks that check a message.
  ['commit.status', 'false'],
];
const LOOK_AGAIN_MS = 500;
const CUT = '------------------------ >8 ------------------------';

/** Where git keeps a message while it waits, in a shell or here. */
const WAITING = ['MERGE_MSG', 'SQUASH_MSG'].concat(
  ['message', 'message-squash', 'message-fixup'].map((name) => `rebase-merge/${name}`),
);

/**
 * Runs what makes commits out of others: merges, rebases and the like, and going on with them.
 * @param shown the branch that somebody had before them; refused where another one is checked out
 */
export async function replay(
  repository: Repository,
  args: string[],
  { env = {}, shown, ...options }: Partial<Omit<GitRun, 'cwd'>> & { shown?: string | undefined } = {},
): Promise<Outcome<{ output: string }>> {
  const { sign, cleanup } = await settingsInShells(repository);
  await writeFile(markOf(repository), sign);
  await eachWaiting(repository, (text) => withOurSign(repository, text, sign));
  try {
    const variables = configVariables([...configPairs(env), ...remarks(cleanup)]);
    await needBranch(repository, shown);
    return await repository.change(args, { ...options, env: { ...env, ...variables } });
  } finally {
    await putSignBack(repository, sign);
  }
}

/** Says that remarks may begin with our sign, and with which they should. */
const markOf = ({ gitFolder }: Repository) => join(gitFolder, 'tarvik-comment-sign');

/** Somebody may go on in a shell. */
async function putSignBack(repository: Repository, sign: string): Promise<void> {
  await eachWaiting(repository, async (text) => text.replaceAll(new RegExp(`^${OURS}`, 'gm'), () => sign));
  await rm(markOf(repository), { force: true });
}

/** Git may have gone on here after Tarvik had ended, and still do: what it leaves is put in order once it has ended. */
export async function tidyReplay(repository: Repository): Promise<void> {
  const wasTidied = () =>
    repository.turns.next(async () => {
      const sign = await readFile(markOf(repository), 'latin1').catch(() => null);
      if (sign !== null && (await gitAtWork(repository))) return false;
      if (sign !== null) await putSignBack(repository, sign);
      return true;
    });
  while (existsSync(markOf(repository)) && !(await wasTidied())) await sleep(LOOK_AGAIN_MS, null, { ref: false });
}

/** Byte by byte: not every message is UTF-8. */
async function eachWaiting({ gitFolder }: Repository, change: (text: string) => Promise<string>): Promise<void> {
  for (const name of WAITING) {
    const path = join(gitFolder, name);
    const text = await readFile(path, 'latin1').catch(() => '');
    const changed = await change(text);
    if (changed !== text) await writeFile(path, changed, 'latin1');
  }
}

async function settingsInShells(repository: Repository): Promise<{ sign: string; cleanup: string }> {
  const asked = ['config', '--get-regexp', String.raw`^(core\.comment(char|string)|commit\.cleanup)$`];
  const lines = (await repository.readBytes(asked, { none: /^$/ })).toString('latin1').split('\n');
  const last = (key: RegExp) => lines.findLast((line) => key.test(line))?.replace(/^\S+ /, '') ?? '';
  const sign = last(/^core/);
  return { sign: sign === '' || sign === 'auto' ? '#' : sign, cleanup: last(/^commit/) };
}

/** Tells the remarks of git from what was written, and begins them with our sign. */
async function withOurSign(repository: Repository, text: string, sign: string): Promise<string> {
  const lines = text.split('\n');
  if (!lines.some((line) => line.startsWith(sign))) return text;
  const written = await linesFolded(repository);
  const start = written ? 0 : startOfRemarks(lines, sign);
  const isRemark = (line: string, at: number) => at >= start && line.startsWith(sign) && !written?.has(line);
  return lines.map((line, at) => (isRemark(line, at) ? OURS + line.slice(sign.length) : line)).join('\n');
}

/** A message ends with the files that clashed. */
function startOfRemarks(lines: string[], sign: string): number {
  const cut = lines.indexOf(`${sign} ${CUT}`);
  if (cut >= 0) return cut;
  const clash = lines.lastIndexOf(`${sign} Conflicts:`);
  const isLast = lines.slice(clash + 1).every((line) => line === '' || line.startsWith(`${sign}\t`));
  return clash >= 0 && isLast ? clash : lines.length;
}

/**
 * The lines of the messages that are folded into one; null: none are. Between them stand remarks in any language.
 */
async function linesFolded(repository: Repository): Promise<Set<string> | null> {
  const read = (name: string) => readFile(join(repository.gitFolder, 'rebase-merge', name), 'utf8').catch(() => '');
  if ((await read('message-squash')) === '') return null;
  const commits = (await read('done')).match(/\b[0-9a-f]{40,64}\b/g) ?? [];
  const log = ['log', '--no-walk', '--no-show-signature', '--format=%B', '--stdin'];
  const said = await repository.readBytes(log, { input: commits.map((commit) => `${commit}\n`).join('') });
  return new Set(said.toString('latin1').split('\n'));
}
