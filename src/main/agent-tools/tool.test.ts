import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchFolder, scratchRepository } from '../../core/git/scratch-repository.ts';
import { nearnessOf } from './tool.ts';

test('of several windows an agent belongs to the one around it, else to its own, else to one with its project', async () => {
  const all = scratchFolder();
  const at = (...names: string[]) => join(all, ...names);
  const project = scratchRepository(at('app'));
  project.commit('First');
  for (const name of ['.claude/worktrees/inner', '../two', '../three'])
    project.git('worktree', 'add', '-q', '--detach', name);
  for (const name of ['site', 'site/src', 'chats/a', 'chats/b']) mkdirSync(at(name), { recursive: true });

  const chatFolder = async () => at('chats');
  const belongsTo = async (
    cwd: string,
    windows: Record<string, { root: string | null; agents?: string[]; started?: true }>,
  ) => {
    const nearness = Object.entries(windows).map(async ([name, { root: rootPath, agents = [], started = false }]) => {
      const hasAgentIn = async (folder: string) => agents.some((agent) => at(agent) === folder);
      const window = { workspace: { rootPath }, chatFolder, hasAgentIn, hasStarted: async () => started };
      return { name, near: await nearnessOf({ cwd: at(cwd), pid: 1 }, window) };
    });
    const [first, second] = (await Promise.all(nearness)).sort((one, other) => other.near - one.near);
    return first!.near > second!.near ? first!.name : 'any';
  };

  const around = { all: { root: all }, app: { root: at('app') }, inner: { root: at('app/.claude/worktrees/inner') } };
  expect(await belongsTo('site/src', around)).toBe('all');
  expect(await belongsTo('app', around)).toBe('app');
  const inner = 'app/.claude/worktrees/inner';
  expect(await belongsTo(inner, around)).toBe('inner');
  expect(await belongsTo(inner, { app: { root: at('app') }, two: { root: at('two'), agents: [inner] } })).toBe('two');

  const apart = {
    app: { root: at('two'), agents: ['chats/a'] },
    site: { root: at('site'), agents: ['app', 'chats/b'] },
  };
  expect(await belongsTo('three', apart)).toBe('app');
  expect(await belongsTo('app', apart)).toBe('site');
  expect(await belongsTo('two', apart)).toBe('app');
  expect(await belongsTo('chats/b', { ...around, ...apart })).toBe('site');
  expect(await belongsTo('chats', apart)).toBe('any');

  const app = { root: at('app'), agents: ['app'] };
  const started = { started: true as const };
  expect(await belongsTo('app', { idle: { root: at('app'), ...started }, app, none: { root: null } })).toBe('app');
  expect(await belongsTo('app', { app, its: { ...app, ...started } })).toBe('its');
});
