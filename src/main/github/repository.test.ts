import { expect, test } from 'vitest';
import { gitHubRepoIn } from './repository.ts';

test.each([
  'https://github.com/harbor-dev/harbor',
  'https://ada:secret@www.GitHub.com/harbor-dev/harbor.git/',
  'ssh://git@github.com:22/harbor-dev/harbor.git',
  'git@github.com:harbor-dev/harbor.git',
  'github-work:/harbor-dev/harbor',
])('%s is on GitHub', (address) => {
  expect(gitHubRepoIn(address)).toEqual({ owner: 'harbor-dev', name: 'harbor' });
});

test.each([
  'https://gitlab.com/harbor-dev/harbor.git',
  'https://notgithub.com/harbor-dev/harbor',
  'git@example.com:github/harbor.git',
  'https://github.com/harbor-dev',
  '/srv/github/harbor.git',
])('%s is not', (address) => {
  expect(gitHubRepoIn(address)).toBe(null);
});
