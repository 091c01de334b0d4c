import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type ConfigPair, configPairs, configVariables } from '../../shared/git-config.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Repository } from './repository.ts';
import type { GitRun } from './run-git.ts';

/**
 * Where git believes that somebody had the message in an editor, it drops each line that begins as its own remarks do:
 * "#42 fix it" is then gone. Here nobody ever has, so its remarks begin with a sign that nobody types.
 */
const OURS = '\x01';
const REMARKS: ConfigPair[] = [
  ['core.commentChar', OURS],
  ['commit.cleanup', 'strip'],
  // What is meant for an editor only would reach the hooks that check a message.
  ['commit.status', 'false'],
];

/** Where git keeps a message while it waits, in a shell or here. */
const WAITING = ['MERGE_MSG', 'SQUASH_MSG'].concat(
  ['message', 'message-squash', 'message-fixup'].map((name) => `rebase-merge/${name}`),
);

/** Runs what makes commits out of others: merges, rebases and the like, and going on with them. */
export async function replay(
  repository: Repository,
  args: string[],
  { env = {}, ...options }: Partial<Omit<GitRun, 'cwd'>> = {},
): Promise<Outcome<{ output: string }>> {
  await eachWaiting(repository, async (text) => {
    const sign = await signInShells(repository);
    return text.split('\n').some((line) => line.startsWith(sign)) ? withOurSign(repository, text, sign) : text;
  });
  try {
    const variables = configVariables([...configPairs(env), ...REMARKS]);
    return await repository.change(args, { ...options, env: { ...env, ...variables } });
  } finally {
    // Somebody may go on in a shell.
    await eachWaiting(repository, async (text) =>
      text.includes(OURS) ? text.replaceAll(new RegExp(`^${OURS}`, 'gm'), await signInShells(repository)) : text,
    );
  }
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

async function signInShells(repository: Repository): Promise<string> {
  const asked = ['config', '--get-regexp', String.raw`^core\.comment(char|string)$`];
  const last = (await repository.readBytes(asked, { none: /^$/ })).toString('latin1').trimEnd().split('\n').at(-1)!;
  const sign = last.slice(last.indexOf(' ') + 1);
  return sign === '' || sign === 'auto' ? '#' : sign;
}

/**
 * Tells the remarks of git, which may be in any language, from what was written: between messages that are folded into
 * one they stand anywhere, else at the end.
 */
async function withOurSign(repository: Repository, text: string, sign: string): Promise<string> {
  const written = await linesWritten(repository);
  const lines = text.split('\n');
  const isRemark = (line: string) => line.startsWith(sign) && !written.lines.has(line);
  const isAtEnd = (line: string) => line === '' || (isRemark(line) && /^(\s|$)/.test(line.slice(sign.length)));
  const start = written.isFolded ? 0 : Math.max(1, lines.findLastIndex((line) => !isAtEnd(line)) + 1);
  return lines.map((line, at) => (at >= start && isRemark(line) ? OURS + line.slice(sign.length) : line)).join('\n');
}

/** The lines of the messages that the waiting one is made of. */
async function linesWritten(repository: Repository): Promise<{ lines: Set<string>; isFolded: boolean }> {
  const read = (name: string) => readFile(join(repository.gitFolder, name), 'utf8').catch(() => '');
  const isFolded = (await read('rebase-merge/message-squash')) !== '';
  const source = (await read('rebase-merge/done')) || (await read('CHERRY_PICK_HEAD'));
  const commits = source.match(/\b[0-9a-f]{40,64}\b/g) ?? [];
  const log = ['log', '--no-walk', '--no-show-signature', '--format=%B', '--stdin'];
  const input = commits.map((commit) => `${commit}\n`).join('');
  const said = commits.length > 0 ? await repository.readBytes(log, { input, none: /^/ }) : '';
  return { lines: new Set(said.toString('latin1').split('\n')), isFolded };
}
