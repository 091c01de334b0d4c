import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { dropWorktrees, git, gitDone } from '../git.ts';
import type { Hand } from '../hand.ts';
import { workflow } from '../workflow.ts';

const STAGES = {
  worktree: 'git: a worktree of its own, with a remote',
  push: 'git: stash, commit, amend and push',
  pull: 'git: fetch and pull what was pushed from elsewhere',
};
const BRANCH = 'smoke-git';
const FILE = 'smoke-git.txt';
const SUBJECT = 'smoke: a file from the worktree';
const ELSEWHERE = 'smoke: pushed from elsewhere';

/** A new branch goes through a day with a remote: stashed, committed, amended, pushed, and pulled from somebody else. */
export const gitWorkflow = workflow('git workflow', async ({ evaluate, problems, focus, folder }) => {
  const scratch = await mkdtemp(join(tmpdir(), 'tarvik-smoke-git-'));
  const remote = join(scratch, 'remote.git');
  const isForeign = await gitDone(folder!, 'remote', 'get-url', 'origin');
  try {
    if (!isForeign) {
      await git(scratch, 'init', '-q', '--bare', remote);
      await git(folder!, 'remote', 'add', 'origin', remote);
    }
    const opened = await evaluate(STAGES.worktree, openWorktree, BRANCH);
    if (!focus.covers(STAGES.worktree)) return {};
    if (isForeign) {
      problems.note('the fixture has a remote of its own, so the git stages were skipped');
      return {};
    }
    if (opened.error !== undefined) {
      problems.push(`git workflow: ${opened.error}`);
      return opened;
    }
    const root = opened.gitWorktree;
    await writeFile(join(root, FILE), 'made in the worktree\n');
    const gitMainUntouched = !(await git(folder!, 'status', '--porcelain', '--', FILE)).includes(FILE);
    const pushed = await evaluate(STAGES.push, commitAndPush, BRANCH, FILE, SUBJECT);
    const [head, arrived] = await Promise.all([
      git(root, 'rev-parse', 'HEAD'),
      git(scratch, '--git-dir', remote, 'rev-parse', BRANCH),
    ]);
    const gitRemoteHasIt = head !== '' && head === arrived;
    const gitElsewherePushed = gitRemoteHasIt && (await pushFromElsewhere(scratch, remote));
    const pulled = await evaluate(STAGES.pull, fetchAndPull, BRANCH);
    const seen = { ...opened, gitMainUntouched, ...pushed, gitRemoteHasIt, gitElsewherePushed, ...pulled };
    if (!focus.covers(STAGES.push)) return seen;

    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    const { gitSubjects: subjects = [], gitOutgoing: outgoing } = pushed;
    check(pushed.gitListed, 'a new file in a worktree was not listed in the Commit panel');
    check(gitMainUntouched, "a file made in a worktree showed up in the repository's own checkout");
    check(
      pushed.gitStashed && pushed.gitStashHid && pushed.gitPopped && pushed.gitStashBack,
      'stashing the change and popping it back did not take it away and bring it back',
    );
    check(
      pushed.gitStashes?.some((message) => message.includes('smoke stash')),
      'the stash was not listed by the message it was made with',
    );
    check(
      pushed.gitCommitted && pushed.gitAmended && subjects[0] === `${SUBJECT}, amended` && subjects[1] !== SUBJECT,
      `committing and amending left the log as ${subjects.join(' / ')}`,
    );
    check(outgoing?.includes('Push'), `an unpushed commit was shown as "${outgoing}"`);
    check(
      pushed.gitPushed && gitRemoteHasIt && pushed.gitUpstream === `origin/${BRANCH}`,
      `pushing the worktree's branch did not reach the remote: ${pushed.gitPushError}`,
    );
    check(pushed.gitOutgoingGone, 'the Commit panel still says the pushed commit is not pushed');
    check(gitElsewherePushed || !gitRemoteHasIt, 'the stage could not push from its second clone');
    const { gitFetched, gitPulled, gitTop, gitBehind, gitBehindAfter } = pulled;
    check(
      !gitElsewherePushed ||
        (gitFetched && gitBehind === 1 && gitPulled && gitTop === ELSEWHERE && gitBehindAfter === 0),
      `fetching and pulling ended at "${gitTop}", behind ${gitBehind} then ${gitBehindAfter}`,
    );
    return seen;
  } finally {
    if (!isForeign) await git(folder!, 'remote', 'remove', 'origin');
    await dropWorktrees(folder!, [BRANCH]);
    await git(folder!, 'branch', '-D', BRANCH);
    await rm(scratch, { recursive: true, force: true });
  }
});

async function openWorktree(hand: Hand, branch: string) {
  if (!(await hand.show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
  if (!(await hand.leaveWorktree())) return { error: 'the window could not go back to the repository' };
  const made = await tarvik.worktrees.create({ branch, create: true, setup: false });
  if (!made.ok) return { error: `git did not make the worktree: ${made.error}` };
  const row = await hand.settle(() => hand.rowFor(branch));
  if (!row) return { error: 'the new worktree was never listed' };
  hand.find('.open', row)?.click();
  const followed = await hand.until(async () => {
    const status = await tarvik.git.status();
    return status?.branch === branch && status;
  });
  return followed ? { gitWorktree: followed.root } : { error: 'git did not follow the window into the worktree' };
}

async function commitAndPush({ show, settle, find, changeRow }: Hand, branch: string, file: string, subject: string) {
  const { git } = tarvik;
  if (!(await show('Commit'))) return { error: 'no Commit button on the stripe' };
  const row = () => changeRow(file);
  const outgoing = () => find('.side-slot .outgoing');
  const gitListed = Boolean(await settle(row));
  const gitStashed = (await git.stash('smoke stash')).ok;
  const gitStashHid = Boolean(await settle(() => !row()));
  const gitStashes = (await git.stashList()).map(({ message }) => message);
  const gitPopped = (await git.stashPop()).ok;
  const gitStashBack = Boolean(await settle(row));

  const gitStaged = (await git.stage([file])).ok;
  const gitCommitted = (await git.commit(subject)).ok;
  const gitAmended = (await git.commit(`${subject}, amended`, true)).ok;
  const gitSubjects = (await git.log(2)).map(({ subject }) => subject);
  const gitOutgoing = (await settle(outgoing))?.innerText.trim() ?? null;
  const pushed = await git.push(true, branch, false);
  const status = await git.status();
  return {
    ...{ gitListed, gitStashed, gitStashHid, gitStashes, gitPopped, gitStashBack },
    ...{ gitStaged, gitCommitted, gitAmended, gitSubjects, gitOutgoing },
    gitPushed: pushed.ok,
    gitPushError: pushed.ok ? null : pushed.error,
    gitUpstream: status?.upstream ?? null,
    gitAhead: status?.ahead ?? null,
    gitOutgoingGone: Boolean(await settle(() => !outgoing())),
  };
}

/** Answers whether a colleague's clone could push a commit of its own. */
async function pushFromElsewhere(scratch: string, remote: string): Promise<boolean> {
  const clone = join(scratch, 'other');
  if (!(await gitDone(scratch, 'clone', '-q', '--branch', BRANCH, remote, clone))) return false;
  await writeFile(join(clone, 'from-elsewhere.txt'), 'pushed from another clone\n');
  const committer = ['-c', 'user.name=Elsewhere', '-c', 'user.email=elsewhere@example.com'];
  return (
    (await gitDone(clone, 'add', 'from-elsewhere.txt')) &&
    (await gitDone(clone, ...committer, 'commit', '-q', '-m', ELSEWHERE)) &&
    gitDone(clone, 'push', '-q', 'origin', BRANCH)
  );
}

async function fetchAndPull({ leaveWorktree }: Hand, branch: string) {
  const { git, worktrees } = tarvik;
  const behind = async () => (await git.status())?.behind ?? null;
  const gitFetched = (await git.fetch()).ok;
  const gitBehind = await behind();
  const gitPulled = (await git.pull()).ok;
  const gitTop = (await git.log(1))[0]?.subject ?? null;
  const gitBehindAfter = await behind();
  await leaveWorktree();
  const left = (await worktrees.list()).find((worktree) => worktree.branch === branch);
  if (left) await worktrees.remove(left.path, true);
  return { gitFetched, gitBehind, gitPulled, gitTop, gitBehindAfter };
}
