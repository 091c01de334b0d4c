/** Which repository on GitHub a checkout belongs to, by where its remotes are. */
import type { GitCheckout } from '../../core/core.ts';
import type { GitHubRepo, RemoteRepo } from '../../shared/github.ts';

const PATH = String.raw`(?<owner>[^/]+)/(?<name>[^/]+?)(?:\.git)?/?$`;
const FORMS = [
  String.raw`^https?://(?:[^/@]*@)?(?:www\.)?github\.com/`,
  String.raw`^ssh://(?:[^/@]*@)?(?:www\.)?github\.com(?::\d+)?/`,
  // Whoever has several accounts gives the host a name of their own for each.
  String.raw`^(?:[^/@:]*@)?[\w.-]*github[\w.-]*:/?`,
].map((start) => new RegExp(start + PATH, 'i'));

export function gitHubRepoIn(address: string): GitHubRepo | null {
  for (const form of FORMS) {
    const { owner, name } = form.exec(address.trim())?.groups ?? {};
    if (owner && name) return { owner, name };
  }
  return null;
}

/** A fork's own pull requests are those of the repository that it came from. */
export async function gitHubRepoOf(git: GitCheckout): Promise<RemoteRepo | null> {
  const remotes = await git.gitRemoteAddresses().catch(() => []);
  const rank = ([remote]: [string, string]) => ['origin', 'upstream'].indexOf(remote);
  const ordered = remotes.toSorted((one, other) => rank(other) - rank(one));
  const found = ordered.map(([remote, address]) => ({ remote, repo: gitHubRepoIn(address) }));
  const first = found.find(({ repo }) => repo !== null);
  return first?.repo ? { ...first.repo, remote: first.remote } : null;
}
