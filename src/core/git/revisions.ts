import { refArgument } from './arguments.ts';
import { NO_REVISION, type Repository } from './repository.ts';

/** The full hash; null for what does not exist, like the HEAD of a repository without commits. */
export async function revParse(repository: Repository, ref: string): Promise<string | null> {
  const hash = await repository.read(['rev-parse', '--quiet', '--verify', '--end-of-options', refArgument(ref)], {
    none: /^/,
  });
  return hash.trim() || null;
}

/** The newest commit that both have, or null. */
export async function mergeBase(repository: Repository, a: string, b: string): Promise<string | null> {
  const hash = await repository.read(['merge-base', refArgument(a), refArgument(b)], { none: /^$|not a valid/i });
  return hash.trim() || null;
}

export const subjects = (repository: Repository, range: string) => said(repository, range, '%s');

export async function messages(repository: Repository, range: string): Promise<string[]> {
  return (await said(repository, range, '%B')).map((message) => message.trim());
}

function said(repository: Repository, range: string, format: string): Promise<string[]> {
  const log = ['log', '-z', '--no-show-signature', '--encoding=UTF-8', `--format=${format}`, refArgument(range), '--'];
  return repository.readList(log, { none: NO_REVISION });
}

/** The whole message of the last commit; none before the first. */
export async function lastCommitMessage(repository: Repository): Promise<string> {
  const message = await repository.read(
    ['log', '--max-count=1', '--no-show-signature', '--encoding=UTF-8', '--format=%B', 'HEAD', '--'],
    { none: NO_REVISION },
  );
  return message.trimEnd();
}
