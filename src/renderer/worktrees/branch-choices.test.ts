import { expect, test } from 'vitest';
import type { ChatModel } from '../../shared/chats.ts';
import type { BranchInfo } from '../../shared/git.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { ago } from '../components/ago.ts';
import { baseChoices, branchCandidates, effortChoices, matching, modelChoices, whereLine } from './branch-choices.ts';

const branch = (name: string, more: Partial<BranchInfo> = {}): BranchInfo => ({
  name,
  remote: name.startsWith('origin/'),
  current: false,
  ahead: 0,
  behind: 0,
  ...more,
});
const branches = ['main', 'fix/b', 'fix/a', 'origin/HEAD', 'origin/fix/a', 'origin/main', 'origin/new/c'].map((name) =>
  branch(name),
);

test('the branches that a worktree could take', () => {
  const REMOTE_C = 'refs/remotes/origin/new/c';
  const found = branchCandidates(branches, [{ branch: 'main' } as WorktreeRow]);
  expect(found).toEqual([
    { branch: 'fix/a', label: 'fix/a', remote: false, ref: 'refs/heads/fix/a' },
    { branch: 'fix/b', label: 'fix/b', remote: false, ref: 'refs/heads/fix/b' },
    { branch: 'new/c', label: 'origin/new/c', remote: true, ref: REMOTE_C, startPoint: REMOTE_C },
  ]);
  expect(matching(found, ' FIX/b ').map(({ label }) => label)).toEqual(['fix/b']);
  expect(branchCandidates([branch('main', { unborn: true })], [])).toEqual([]);
});

test('where a new branch may start', () => {
  const shown = (current: string | null) =>
    baseChoices(branches, current, 'main').map(({ label, hint }) => (hint ? `${label} (${hint})` : label));
  const remote = ['origin/fix/a', 'origin/main', 'origin/new/c'];
  expect(shown('fix/b')).toEqual(['fix/b (current)', 'main (project)', 'fix/a', ...remote]);
  expect(shown(null)).toEqual(['HEAD (current)', 'main (project)', 'fix/a', 'fix/b', ...remote]);
  const twice = baseChoices([...branches, branch('origin/main', { remote: false })], 'main', null);
  expect(twice.filter(({ label }) => label === 'origin/main').map(({ hint }) => hint)).toEqual([undefined, 'remote']);
});

test("an agent's models and how hard each can think", () => {
  const model = { engine: 'codex', value: 'big', label: 'Big', description: '', efforts: ['high', 'odd'] } as ChatModel;
  expect(modelChoices('claude', [model]).map(({ label }) => label)).toEqual(['Default', 'Opus', 'Sonnet', 'Haiku']);
  expect(modelChoices('codex', [model])).toEqual([
    { value: '', label: 'Default' },
    { value: 'big', label: 'Big' },
  ]);
  expect(effortChoices('codex', 'big', [model]).map(({ label }) => label)).toEqual(['Default', 'High']);
  expect(effortChoices('claude', 'opus', [model]).at(-2)).toEqual({ value: 'xhigh', label: 'Extra' });
  expect(effortChoices('', '', [])).toEqual([]);
});

test('long folders and times are cut short', () => {
  expect(whereLine('/home/ada/harbor-worktrees')).toBe('~/harbor-worktrees');
  expect(whereLine('/srv/projects/of/many/years/harbor-worktrees')).toBe('/…/harbor-worktrees');
  const [second, day] = [1000, 86_400_000];
  const since = (ms: number) => ago(0, ms);
  expect([44, 45, 3570, 84_600].map((seconds) => since(seconds * second))).toEqual(['now', '1m', '1h', '1d']);
  expect([since(-5), since(29 * day)]).toEqual(['now', '29d']);
  expect(since(31 * day)).toMatch(/1/);
});
