import { newApp } from '../state/testing.ts';
import { expect, test, vi } from 'vitest';
import type { GitHubState, PullRequestLists } from '../../shared/github.ts';

const ada = { id: 7, login: 'ada', name: null, avatarUrl: '', emails: [], scopes: [] };
const state: GitHubState = { accounts: [ada], locked: [], project: null, deviceFlow: true, persistent: true };
const lists = (scope: 'repo' | 'all'): PullRequestLists => ({
  login: 'ada',
  repo: { owner: 'harbor-dev', name: 'harbor', remote: 'origin' },
  scope,
  reviewRequested: [],
  reviewed: [],
  authored: [],
  teamsHidden: false,
  fetchedAt: Date.now(),
  error: null,
});

test('the lists are as old as they may be, and those asked for last', async () => {
  vi.useFakeTimers();
  const pullRequests = vi.fn(async (scope: 'repo' | 'all') => lists(scope));
  const { github, docks } = newApp({ github: { state: async () => state, pullRequests } });
  const fetchesAfter = async (seconds: number) => {
    pullRequests.mockClear();
    await vi.advanceTimersByTimeAsync(seconds * 1_000);
    github.tick();
    await vi.advanceTimersByTimeAsync(0);
    return pullRequests.mock.calls.length;
  };
  expect(await fetchesAfter(600)).toBe(0);
  await github.refresh();
  expect([await fetchesAfter(299), await fetchesAfter(1)]).toEqual([0, 1]);
  docks.reveal('pulls');
  expect([await fetchesAfter(59), await fetchesAfter(1)]).toEqual([0, 1]);

  let answerLate = () => {};
  pullRequests.mockImplementationOnce(async (scope) => {
    await new Promise<void>((resolve) => (answerLate = resolve));
    return lists(scope);
  });
  github.setPullScope('all');
  github.setPullScope('repo');
  await vi.advanceTimersByTimeAsync(0);
  answerLate();
  await vi.advanceTimersByTimeAsync(0);
  expect(github.pulls?.scope).toBe('repo');
  vi.useRealTimers();
});

test('a sign-in that was cancelled leaves no trace when its answer comes', async () => {
  let complete = (_: object) => {};
  const { github } = newApp({
    github: {
      state: async () => state,
      beginSignIn: async () => ({ userCode: 'ABCD-1234', verificationUri: '', expiresAt: 0 }),
      completeSignIn: () => new Promise((resolve) => (complete = resolve)),
    },
  });
  const signingIn = github.signIn();
  await vi.waitFor(() => expect(github.deviceCode).not.toBe(null));
  github.cancelSignIn();
  complete({ ok: false, error: 'The code expired. Start again.' });
  await signingIn;
  expect([github.error, github.deviceCode]).toEqual([null, null]);
});
