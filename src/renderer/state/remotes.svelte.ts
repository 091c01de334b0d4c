/** Branches and remotes: switching, fetch, pull and push, and the report in the window's corner on how it went. */
import type { Outcome } from '../../shared/outcome.ts';
import { answered } from '../failure.ts';
import {
  fetchMessage,
  pullMessage,
  pushMessage,
  rejectedPush,
  shortGitError,
  UP_TO_DATE,
} from '../git/git-messages.ts';
import { GitState, type OfferedAction } from './git.svelte.ts';

const REPORT_MS = 2_800;
/** An operation that takes no time is announced this long all the same, so that the announcement can be read. */
const LONG_ENOUGH_TO_SEE = 600;

export type RemoteOutcome = {
  text: string;
  failed: boolean;
  /** All that git said, where that is more than the text. */
  detail?: string;
  action?: OfferedAction;
};

export class RemoteState extends GitState {
  /** The operation that goes on, as the window names it: "Pushing". */
  gitRemoteOp = $state<string | null>(null);
  gitRemoteOutcome = $state.raw<RemoteOutcome | null>(null);
  remoteOutcomeTimer: ReturnType<typeof setTimeout> | null = null;

  /** Both sides have moved: only a forced push sends this branch. */
  readonly pushNeedsForce = $derived(Boolean(this.git?.upstream) && this.git!.ahead > 0 && this.git!.behind > 0);

  // The report

  /** A success goes by itself; a failure stays until it is dismissed or replaced. */
  reportRemote(text: string, failed: boolean, detail = '', action?: OfferedAction): void {
    this.holdRemoteOutcome();
    const more = detail.trim();
    this.gitRemoteOutcome = {
      text,
      failed,
      ...(more && more !== text && { detail: more }),
      ...(action && { action }),
    };
    if (!failed) this.remoteOutcomeTimer = setTimeout(() => this.clearRemoteOutcome(), REPORT_MS);
  }

  /** Keeps a report up that is being read. */
  holdRemoteOutcome(): void {
    if (this.remoteOutcomeTimer !== null) clearTimeout(this.remoteOutcomeTimer);
    this.remoteOutcomeTimer = null;
  }

  clearRemoteOutcome(): void {
    this.holdRemoteOutcome();
    this.gitRemoteOutcome = null;
  }

  reportGitFailure(label: string, error: string, action?: OfferedAction): void {
    this.reportRemote(shortGitError(error, label), true, error, action);
  }

  async runRemoteOutcomeAction(): Promise<void> {
    const action = this.gitRemoteOutcome?.action;
    this.clearRemoteOutcome();
    await action?.run();
  }

  // Remotes

  /** Runs what waits on a network, announced as `running`; `instead` offers a way on for some failures. */
  remoteAction(
    running: string,
    action: () => Promise<Outcome<{ output: string }>>,
    instead?: (error: string) => OfferedAction | undefined,
  ): Promise<{ ok: boolean; output: string }> {
    return this.whileGitBusy(async () => {
      const startedAt = Date.now();
      this.clearRemoteOutcome();
      this.gitRemoteOp = running;
      try {
        const outcome = await answered(action);
        if (outcome.ok) {
          await this.refreshGit();
          return { ok: true, output: outcome.output };
        }
        this.reportRemote(shortGitError(outcome.error, running), true, outcome.error, instead?.(outcome.error));
        return { ok: false, output: '' };
      } finally {
        await heldLongEnoughToSee(startedAt);
        this.gitRemoteOp = null;
      }
    });
  }

  async fetch(): Promise<void> {
    const { ok, output } = await this.remoteAction('Fetching', () => tarvik.git.fetch());
    if (ok) this.reportRemote(fetchMessage(this.git?.behind ?? 0, this.git?.ahead ?? 0), false, output);
  }

  async pull(): Promise<void> {
    const { ok, output } = await this.remoteAction('Pulling', () => tarvik.git.pull());
    if (!ok) return;
    const message = pullMessage(output);
    this.reportRemote(message, false, output);
    if (message !== UP_TO_DATE) void this.refreshLog();
  }

  async push(force = false): Promise<void> {
    const branch = this.git?.branch ?? '';
    const setUpstream = !this.git?.upstream;
    const forceInstead = (error: string) =>
      rejectedPush(error) ? { label: 'Force Push', danger: true, run: () => this.push(true) } : undefined;
    const { ok, output } = await this.remoteAction(
      force ? 'Force pushing' : 'Pushing',
      () => tarvik.git.push(setUpstream, branch, force),
      force ? undefined : forceInstead,
    );
    if (ok) this.reportRemote(pushMessage(output, setUpstream ? branch : null, force), false, output);
  }

  // Branches

  async checkout(ref: string): Promise<void> {
    const from = this.git?.detached ? await tarvik.git.revParse('HEAD') : (this.git?.branch ?? null);
    if (!(await this.gitAction('Checkout', () => tarvik.git.checkout(ref)))) return;
    const landed = this.git?.detached ? ref : (this.git?.branch ?? ref);
    this.flash(`Switched to ${landed}`);
    void this.refreshLog();
    const detail = `${from ?? '?'} → ${landed}`;
    if (from === null) this.history.recordIrreversible('Checkout', 'the previous ref is unknown', detail);
    else this.history.record({ label: 'Checkout', detail, undo: () => this.undoGit(() => tarvik.git.checkout(from)) });
  }

  async createBranch(name: string, checkout: boolean, startPoint?: string): Promise<boolean> {
    const create = () => tarvik.git.createBranch(name, checkout, startPoint);
    if (!(await this.gitAction('Create branch', create))) return false;
    this.flash(`Created ${name}`);
    void this.refreshLog();
    const start = await tarvik.git.revParse(name);
    const undo = async (): Promise<Outcome> => {
      // Commits made there since then, in a terminal perhaps, would be on no branch.
      if ((await tarvik.git.revParse(name)) !== start)
        return { ok: false, error: `${name} has commits of its own by now.` };
      if (checkout) {
        const left = await tarvik.git.checkout('-');
        if (!left.ok) return { ok: false, error: left.error || 'Could not leave the branch.' };
      }
      return this.undoGit(() => tarvik.git.deleteBranch(name, true));
    };
    this.history.record({ label: 'Create branch', detail: name, undo });
    return true;
  }

  /** Takes back the newest operation outside the editor. */
  async undo(): Promise<void> {
    const undone = await this.history.undoLast();
    this.flash(undone.ok ? `Undid ${undone.label.toLowerCase()}` : undone.error);
  }
}

async function heldLongEnoughToSee(since: number): Promise<void> {
  const left = since + LONG_ENOUGH_TO_SEE - Date.now();
  if (left > 0) await new Promise((resolve) => setTimeout(resolve, left));
}
