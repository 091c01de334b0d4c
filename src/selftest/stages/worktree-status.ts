import type { Stage } from '../selftest.ts';

const BRANCH = 'agent-worktree';

/** A worktree's row says how the repository, a fresh worktree and one with an agent in it are. */
export const worktreeStatus: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate(
      'worktrees: statuses, shells and the agent mark',
      async ({ sleep, until, find, text, show, type, rows, rowFor, leaveWorktree }, branch) => {
        if (!(await show('Workspaces'))) return { error: 'no Workspaces button' };
        if (!(await until(() => rows().length, 30))) return { error: 'the Worktrees dock listed no worktrees' };
        const main = rows().find((row) => row.dataset.main === 'true');
        if (!main) return { error: 'no row identifies itself as the repository' };
        const statusMain = main.dataset.status ?? '';
        const shellsBefore = (await tarvik.terminal.list()).length;

        const make = await until(() => find('.side-slot .new-worktree.live'));
        if (!make) return { error: 'the panel does not offer New worktree' };
        make.click();
        const field = await until(() => find('.dialog.create .field'), 30);
        if (!field) return { error: 'no branch field appeared' };
        type(field, branch);
        await sleep(200);
        const confirm = find('.dialog.create .primary');
        if (!confirm) return { error: 'the create form has no confirm button' };
        confirm.click();
        if (!(await until(() => rowFor(branch), 60))) return { error: 'the worktree never appeared' };

        const listed = async () => (await tarvik.worktrees.list()).find((row) => row.branch === branch);
        const summary = await until(async () => (await listed())?.summary, 40);
        const statusClean = summary && summary.changed === 0 && summary.conflicted === 0;
        const newest = async () => (await tarvik.terminal.list()).slice(shellsBefore).at(-1);
        const shell = await until(newest, 40);
        if (!shell) return { error: 'starting the agent opened no shell' };
        const agentState = await until(() => rowFor(branch)?.dataset.status === 'agent' && 'agent', 80);
        const statusAgent = text(find('.status', rowFor(branch) ?? undefined)).replace(/\s+/g, ' ') || null;
        const agentMarked = Boolean(await until(() => find('.agent-mark.claude', rowFor(branch) ?? undefined), 40));
        const worktree = await listed();

        tarvik.terminal.kill(shell.id);
        await sleep(600);
        await leaveWorktree();
        if (worktree) await tarvik.worktrees.remove(worktree.path, true);
        const cleanedUp = Boolean(await until(async () => !(await listed()), 40));
        return {
          statusMain,
          statusClean,
          statusAgent,
          agentState,
          agentMarked,
          shellCwd: shell.cwd,
          worktreePath: worktree?.path ?? null,
          shellsCounted: worktree?.terminals ?? 0,
          cleanedUp,
        };
      },
      BRANCH,
    );
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    check(seen.statusMain, "the repository's row carries no status");
    check(seen.statusMain !== 'idle', 'the repository reports a clean tree over the fixture conflict');
    check(
      seen.statusClean,
      `a fresh worktree is not clean, or git could not be asked: ${JSON.stringify(seen.statusClean)}`,
    );
    check(
      seen.agentState === 'agent',
      `a worktree with an agent in it does not say so: ${JSON.stringify(seen.agentState)}`,
    );
    check(seen.agentMarked, 'the row says an agent is running but does not say which');
    check(
      seen.shellCwd === seen.worktreePath,
      `the agent's shell stands in ${seen.shellCwd}, not in ${seen.worktreePath}`,
    );
    check(Number(seen.shellsCounted) >= 1, 'a worktree with a shell open in it counted none');
    check(seen.cleanedUp, 'the agent worktree could not be discarded afterwards');
    return seen;
  },
};
