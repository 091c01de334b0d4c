import { expect, test } from 'vitest';
import type { AgentProject } from '../../shared/agent-worktrees.ts';
import type { Confirm } from './ask-developer.ts';
import { worktreeTools } from './worktree-tools.ts';

test('whoever looks at another project is told which one an agent means', async () => {
  const project = (name: string, current: boolean): AgentProject => {
    const rest = { branch: null, open: false, changed: null, ahead: 0, behind: 0, agents: [] };
    const worktrees = ['main', 'two'].map((one) => ({
      name: one,
      path: `/${name}/${one}`,
      main: one === 'main',
      ...rest,
    }));
    return { name, path: `/${name}/main`, current, worktrees };
  };
  const asked: unknown[] = [];
  const confirm: Confirm = async ({ quotes }) => asked.push(quotes?.map(({ name, text }) => name ?? text)) < 0;
  const projects = [project('shop', true), project('site', false)];
  const questions = { worktrees: async () => projects, moveWorktree: async () => ({ ok: true }) };
  const tools = worktreeTools({ questions, confirm });
  for (const cwd of ['/shop/main', '/site/main']) {
    const caller = { cwd, gone: new AbortController().signal };
    await tools.open_worktree({ worktree: 'two', reason: 'Why' }, caller);
    await tools.new_worktree({ branch: 'next', reason: 'Why', prompt: 'Go on' }, caller);
  }
  const [open, add] = [['Why'], ['Why', 'next', 'Go on']];
  expect(asked).toEqual([open, add, ['Why', 'site'], ['Why', 'site', 'next', 'Go on']]);
});
