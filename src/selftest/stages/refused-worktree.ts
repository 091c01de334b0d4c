import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Hand } from '../hand.ts';
import { workflow } from '../workflow.ts';

const STAGE = 'worktrees: a refused one leaves nothing behind';

/** A worktree whose folder is taken: the dialog has mended its name, and the window says why there is none. */
export const refusedWorktree = workflow('refused worktree', async ({ evaluate, problems, focus }) => {
  const { root } = await evaluate('worktrees: where a refused one would go', async () => ({
    root: (await tarvik.worktrees.config()).root,
  }));
  if (!focus.covers(STAGE)) return {};
  const taken = join(root, 'smoke-refused');
  await mkdir(taken, { recursive: true });
  const seen = await evaluate(STAGE, askForTaken).finally(() => rm(taken, { recursive: true, force: true }));
  if (seen.error !== undefined) {
    problems.push(`refused worktree: ${seen.error}`);
    return seen;
  }
  const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
  check(
    seen.refusedProblem.includes('no spaces') && seen.refusedDisabled && seen.refusedFixed === 'smoke-refused',
    `a branch name with spaces was answered "${seen.refusedProblem}" and became "${seen.refusedFixed}"`,
  );
  check(seen.refusedFields.every(Boolean), 'the New worktree dialog does not ask for a model, an effort and a task');
  check(seen.refusedGone && !seen.refusedSpinning, 'a refused worktree left its loading row behind');
  check(seen.refusedSaid, 'nothing said why a worktree could not be made');
  return seen;
});

async function askForTaken(hand: Hand) {
  const { sleep, until, find, text, type } = hand;
  if (!(await hand.show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
  if (!(await hand.leaveWorktree())) return { error: 'the window could not go back to the repository' };
  const button = await until(() => find('.workspace.current [data-tour="new-worktree"]'));
  if (!button) return { error: 'the project has no New worktree row' };
  button.click();
  const field = (await until(() => find('#worktree-name'), 20, 100)) as HTMLInputElement | null;
  if (!field) return { error: 'the New worktree dialog never opened' };
  type(field, 'smoke refused');
  await sleep(200);
  const refusedProblem = text(find('[data-branch-problem]'));
  const primary = () => find('.dialog.create .btn.primary') as HTMLButtonElement | null;
  const refusedDisabled = primary()?.disabled === true;
  find('[data-branch-problem] .inline')?.click();
  await sleep(200);
  const refusedFixed = field.value;
  const refusedFields = ['model', 'effort', 'task'].map((name) => find(`#worktree-${name}`) !== null);
  primary()?.click();
  const isPending = () => find('.side-slot .pending') !== null;
  const gone = await until(() => !isPending() && !find('.dialog.create'), 40, 100);
  await sleep(500);
  const said = document.body.innerText;
  return {
    refusedProblem,
    refusedDisabled,
    refusedFixed,
    refusedFields,
    refusedGone: Boolean(gone) && !isPending(),
    refusedSpinning: find('.side-slot .item .spinner') !== null,
    refusedSaid: said.includes('already exists') || said.includes('Could not create worktree'),
  };
}
