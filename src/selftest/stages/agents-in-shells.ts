import { dropWorktrees, git } from '../git.ts';
import { workflow } from '../workflow.ts';

const STAGE = "agents: Claude Code and Codex told apart in a worktree's shells";
const BRANCH = 'smoke-agents';

/** Two agents in one worktree are told apart, in their tabs and on its row, and forgotten when their shells end. */
export const agentsInShells = workflow('agents in shells', async ({ evaluate, problems, focus, folder }) => {
  const programs = process.env['TARVIK_SMOKE_AGENT_BIN'];
  if (!programs) {
    if (focus.covers(STAGE)) problems.note('no stand-in agents, so the agents stage was skipped');
    return {};
  }
  const seen = await evaluate(
    STAGE,
    async ({ until, settle, find, all, show, shell, rowFor, leaveWorktree }, programs, branch) => {
      if (!(await show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
      if (!(await leaveWorktree())) return { error: 'the window could not go back to the repository' };
      const made = await tarvik.worktrees.create({ branch, create: true, setup: false });
      if (!made.ok) return { error: `git did not make the worktree: ${made.error}` };
      const row = () => rowFor(branch);
      const listed = async () => (await tarvik.worktrees.list()).find((worktree) => worktree.branch === branch);
      const found = await settle(row);
      if (!found) return { error: 'the new worktree was never listed' };
      find('.open', found)?.click();
      if (!(await until(async () => (await listed())?.active))) {
        return { error: 'clicking the worktree did not move the window there' };
      }

      const mark = () => find('.agent-mark', row() ?? undefined);
      const runs = (id: string, agent: string) =>
        until(async () => (await tarvik.terminal.activity()).some((now) => now.id === id && now.agent === agent), 80);
      const start = (id: string, agent: string) => {
        tarvik.terminal.write(id, `'${`${programs}/${agent}`.replaceAll("'", "'\\''")}'\r`);
        return runs(id, agent);
      };
      const claude = await shell();
      if (!claude) return { error: 'no shell opened in the worktree' };
      const agentsClaude = Boolean(await start(claude, 'claude'));
      const agentsClaudeMark = Boolean(await until(() => mark()?.classList.contains('claude'), 80));
      const agentsStatus = row()?.dataset.status ?? '';
      const codex = await shell();
      if (!codex) return { error: 'no second shell opened in the worktree' };
      const agentsCodex = Boolean(await start(codex, 'codex'));
      const both = () => /Claude Code.*Codex|Codex.*Claude Code/.test(mark()?.title ?? '') && mark()!.title;
      const agentsBoth = await until(both, 80);
      const agentsTabMarks = all('[data-pane-group] .agent-mark').map(
        ({ classList }) => ['codex', 'claude'].find((agent) => classList.contains(agent)) ?? '',
      );

      for (const id of [claude, codex]) tarvik.terminal.kill(id);
      const agentsCleared = Boolean(await until(() => !mark(), 80));
      await leaveWorktree();
      const left = await listed();
      if (left) await tarvik.worktrees.remove(left.path, true);
      await settle(() => !row());
      return {
        agentsClaude,
        agentsClaudeMark,
        agentsStatus,
        agentsCodex,
        agentsBoth,
        agentsTabMarks,
        agentsCleared,
      };
    },
    programs,
    BRANCH,
  );
  // Also when the page did not get that far.
  await dropWorktrees(folder!, [BRANCH]);
  await git(folder!, 'branch', '-D', BRANCH);
  if (!focus.covers(STAGE)) return {};
  if (seen.error !== undefined) {
    problems.push(`agents in shells: ${seen.error}`);
    return seen;
  }
  const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
  const marks = seen.agentsTabMarks as string[];
  check(
    seen.agentsClaude && seen.agentsClaudeMark,
    'a shell running claude was not marked as Claude Code, in the shell or on its row',
  );
  check(seen.agentsStatus === 'agent', `a worktree with an agent in it says "${seen.agentsStatus}"`);
  check(seen.agentsCodex, 'a shell running codex was not told apart as Codex');
  check(seen.agentsBoth, 'a worktree with both agents does not name both');
  check(
    marks.includes('claude') && marks.includes('codex'),
    `the shells' tabs were marked ${marks.join(', ') || 'with nothing'}`,
  );
  check(seen.agentsCleared, 'the agent mark stayed on the row after both shells ended');
  return seen;
});
