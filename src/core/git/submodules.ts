import type { Repository } from './repository.ts';

/**
 * Whether submodules go along when the checkout moves. Somebody has to have set that, and they stay where they are
 * while any of them holds what is not committed, or stands at another commit: git would write over the one, and leave
 * the other on no branch.
 */
export async function submodulesFollow(repository: Repository): Promise<boolean> {
  const setting = await repository.read(['config', '--type=bool', '--get', 'submodule.recurse'], { none: /^/ });
  if (setting.trim() !== 'true') return false;
  const entries = await repository.readList(['status', '--porcelain=v2', '--ignore-submodules=none', '-z']);
  return !entries.some((entry) => /^[12u] .. S(?!\.\.\.)/.test(entry));
}

/** Brings those that are here to the commits that the checkout names, and tells what git said. They have been fetched. */
export async function moveSubmodules(repository: Repository): Promise<string> {
  const places = await repository.readList(['submodule', '--quiet', 'foreach', String.raw`printf '%s\0' "$sm_path"`]);
  if (places.length === 0) return '';
  const outcome = await repository.change([
    'submodule',
    'update',
    '--recursive',
    '--checkout',
    '--no-fetch',
    '--',
    ...places,
  ]);
  return outcome.ok ? outcome.output : outcome.error;
}
