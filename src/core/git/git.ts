import type { Outcome } from '../../shared/outcome.ts';
import { BadArgument } from './arguments.ts';
import { listBranches } from './branches.ts';
import { checkout } from './checkout.ts';
import type { GitCore } from './contract.ts';
import { initRepository } from './init.ts';
import { openFolder } from './open-folder.ts';
import type { Repository } from './repository.ts';
import { GitError } from './run-git.ts';
import { NO_REPOSITORY, readStatus } from './status.ts';

/** A question about the open checkout; `nothing` answers it where there is none, or nothing of that name. */
function reads<Arguments extends unknown[], Answer>(
  nothing: Answer,
  operation: (repository: Repository, ...args: Arguments) => Promise<Answer>,
) {
  return async (...args: Arguments): Promise<Answer> => {
    if (!openFolder.repository) return nothing;
    try {
      return await operation(openFolder.repository, ...args);
    } catch (error) {
      if (error instanceof BadArgument) return nothing;
      throw error;
    }
  };
}

type Operation<Arguments extends unknown[], Result> = (
  repository: Repository,
  ...args: Arguments
) => Promise<Outcome<Result>>;

async function refusals<Result>(job: () => Promise<Outcome<Result>>): Promise<Outcome<Result>> {
  try {
    return await job();
  } catch (error) {
    if (error instanceof GitError) return { ok: false, error: error.message } as Outcome<Result>;
    throw error;
  }
}

/** An operation on the open checkout. It keeps the one it started with when another folder is opened meanwhile. */
function acts<Arguments extends unknown[], Result>(operation: Operation<Arguments, Result>) {
  return async (...args: Arguments): Promise<Outcome<Result>> => {
    const { repository } = openFolder;
    if (!repository) return { ok: false, error: 'This folder is not a git repository.' } as Outcome<Result>;
    return refusals(() => operation(repository, ...args));
  };
}

/** One that changes files or the index, and therefore waits for those before it. */
function changes<Arguments extends unknown[], Result>(operation: Operation<Arguments, Result>) {
  return acts<Arguments, Result>((repository, ...args) => repository.inTurn(() => operation(repository, ...args)));
}

export const git = {
  gitOpen: (folder) => openFolder.open(folder),
  gitRoot: () => openFolder.repository?.root ?? null,
  gitInit: initRepository,

  gitStatus: async () => {
    if (openFolder.folder === null) return null;
    const repository = await openFolder.current();
    return repository ? readStatus(repository) : NO_REPOSITORY;
  },
  gitBranches: reads([], listBranches),

  gitCheckout: changes(checkout),
} satisfies Partial<GitCore>;
