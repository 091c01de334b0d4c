import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { dropWorktrees, git } from '../git.ts';
import type { SelfTest, Stage } from '../selftest.ts';

const STAGE = 'worktrees: an agent that moves takes its row with it';
const FROM = 'agent-from';
const TO = 'agent-moved';

/** The row of an agent that moves to another worktree follows it, and the window is asked whether it will too. */
export const agentMoves: Stage = {
  needs: ['folder', 'clean'],
  async run(test) {
    const { CLAUDE_CONFIG_DIR: home, TARVIK_SMOKE_CHAT_AGENT: agent } = process.env;
    if (!home || !agent || !test.focus.covers(STAGE)) return {};
    const folder = test.folder!;
    const add = async (branch: string) => {
      const place = join(`${folder}-worktrees`, branch);
      await git(folder, 'worktree', 'add', '-b', branch, place);
      return (await git(folder, 'worktree', 'list')).includes(place);
    };
    const orders = join(home, 'move');
    let shell: string | undefined;
    try {
      if (!((await add(FROM)) && (await add(TO)))) {
        test.problems.push('git could not add the worktree the agent moves to');
        return {};
      }
      const begun = await begin(test, agent);
      shell = begun.movedShell;
      const { movedFrom: from, movedTarget: to } = begun;
      if (shell === undefined || from === undefined || to === undefined) {
        test.problems.push(begun.error ?? 'the agent never began');
        return {};
      }
      await writeFile(orders, `${from}\n${to}\n`);
      judge(test, to, await follow(test, shell, to));
    } finally {
      await test.evaluate(
        `${STAGE}: clean up`,
        async ({ sleep, leaveWorktree }, shell) => {
          if (shell) tarvik.terminal.kill(shell);
          await sleep(600);
          await leaveWorktree();
          return {};
        },
        shell,
      );
      await rm(orders, { force: true });
      await dropWorktrees(folder, [FROM, TO]);
      await git(folder, 'branch', '-D', FROM, TO);
    }
    return {};
  },
};

/** Starts the agent in a worktree, and waits until its row says so. */
function begin({ evaluate }: SelfTest, agent: string) {
  return evaluate(
    `${STAGE}: start`,
    async ({ sleep, until, find, show, shell, rowFor }, agent, from, to) => {
      if (!(await show('Workspaces'))) return { error: 'no Workspaces button' };
      const listed = async (branch: string) => (await tarvik.worktrees.list()).find((row) => row.branch === branch);
      const opened = await until(async () => {
        const open = find('.open', rowFor(from) ?? undefined);
        if (open instanceof HTMLButtonElement && !open.disabled) open.click();
        await sleep(400);
        return (await listed(from))?.active;
      });
      if (!opened) return { error: 'could not open the worktree the agent starts in' };
      const movedShell = await shell();
      if (!movedShell) return { error: 'no shell opened in the worktree' };
      tarvik.terminal.write(movedShell, `'${agent.replaceAll("'", "'\\''")}'\r`);
      if (!(await until(() => rowFor(from)?.dataset.status === 'agent', 120))) {
        return { movedShell, error: 'the agent never showed on the row it started on' };
      }
      const target = await until(() => listed(to));
      if (!target) return { movedShell, error: 'the worktree the agent moves to has no row' };
      return { movedShell, movedFrom: (await listed(from))!.path, movedTarget: target.path };
    },
    agent,
    FROM,
    TO,
  );
}

/** What the window makes of the move, until its agent quits. */
function follow({ evaluate }: SelfTest, shell: string, target: string) {
  return evaluate(
    `${STAGE}: follow`,
    async (hand, shell, target, from, to) => {
      const { find, all, text, rowFor } = hand;
      const until = <T>(check: () => T | Promise<T>) => hand.until(check, 160, 250);
      const asked = () => find('.row-popover', rowFor(to)?.closest('.item') ?? undefined);
      const movedCarried = Boolean(await until(() => rowFor(to)?.dataset.status === 'agent'));
      const left = {
        movedLeft: rowFor(from)?.dataset.status ?? null,
        movedLeftSays: text(find('.status', rowFor(from) ?? undefined)).replace(/\s+/g, ' '),
      };
      const question = await until(asked);
      const movedHeading = question && text(find('.heading', question));
      if (question) find('.btn.primary', question)?.click();
      const active = async () => (await tarvik.worktrees.list()).find(({ path }) => path === target)?.active;
      const movedFollowed = Boolean(await until(active));
      const movedGitRoot = (await tarvik.git.status())?.root;
      const movedAsked = Boolean(await until(() => !asked()));
      const away = () => all('.tab .select').some(({ title }) => title.includes(`In the ${from} worktree`));
      const movedAwayBefore = away();
      tarvik.terminal.write(shell, '\x03');
      const movedQuitBack = Boolean(await until(away));
      return {
        movedCarried,
        ...left,
        movedHeading,
        movedFollowed,
        movedGitRoot,
        movedAsked,
        movedAwayBefore,
        movedQuitBack,
      };
    },
    shell,
    target,
    FROM,
    TO,
  );
}

function judge({ problems }: SelfTest, target: string, seen: Awaited<ReturnType<typeof follow>>): void {
  const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
  check(seen.movedCarried, 'an agent that moved to another worktree is not shown on its row');
  check(
    seen.movedLeft === 'moved',
    `the row an agent left does not say where it went: ${JSON.stringify(seen.movedLeftSays)}`,
  );
  check(
    seen.movedHeading === 'Agent moved here',
    `the row an agent moved to did not ask: ${JSON.stringify(seen.movedHeading)}`,
  );
  check(seen.movedFollowed, 'Follow Agent did not open the worktree the agent moved to');
  check(
    seen.movedGitRoot === target,
    `after Follow Agent the Git panel reads ${JSON.stringify(seen.movedGitRoot)}, not the agent's worktree`,
  );
  check(seen.movedAsked, 'the question stayed up after it was answered');
  check(
    seen.movedAwayBefore === false,
    "after Follow Agent the agent's tab is still marked as from the worktree it left",
  );
  check(seen.movedQuitBack, 'a shell whose agent quit still counts as in the worktree its agent moved to');
}
