import type { GitCheckout } from '../../core/core.ts';
import type { Keyring } from '../../desktop/keyring.ts';
import { GitHubAccounts } from './accounts.ts';
import { BranchPulls } from './branch-pulls.ts';
import { DeviceSignIn } from './device-sign-in.ts';
import { GitHubApi } from './github-api.ts';
import { PullRequests } from './pull-requests.ts';
import { Reviews } from './reviews.ts';

interface Surroundings {
  profile: string;
  keyring: Keyring;
  /** The main checkout of a repository. */
  repositoryOf(git: GitCheckout): Promise<string | null>;
  /** Who is signed in was changed in another window on this profile. */
  changedElsewhere(): void;
}

/** All that Tarvik does on GitHub, as the accounts that are signed in. */
export function gitHub(surroundings: Surroundings) {
  const api = new GitHubApi();
  const accounts = new GitHubAccounts({ api, ...surroundings });
  return {
    accounts,
    signIn: new DeviceSignIn(api, accounts),
    pullRequests: new PullRequests(api, accounts),
    branchPulls: new BranchPulls(api, accounts),
    reviews: new Reviews(api, accounts),
  };
}
