import { expect, test } from 'vitest';
import { scratchFolder, scratchRepository } from '../git/scratch-repository.ts';
import { IgnoreRules } from './ignored.ts';

test('one git answers level after level what is ignored, but not tracked or let in again', async () => {
  const scratch = scratchRepository();
  scratch.commit('first', { '.gitignore': 'build/\n*.log\n!keep.log\n', 'app/build/a': '', 'app/src/:x.log': '' });
  scratch.write('app/ui/build/b', '');
  scratch.git('add', '--force', 'app/build/a');
  scratch.git('rm', '--quiet', '--cached', '--ignore-unmatch', '--', './app/src/:x.log');
  const rules = new IgnoreRules(scratch.root);
  expect(await rules.ignored(['app', 'keep.log', 'other.log'])).toEqual(new Set(['other.log']));
  const below = ['app/build', 'app/src', 'app/ui/build', 'app/src/:x.log'];
  expect(await rules.ignored(below)).toEqual(new Set(['app/ui/build', 'app/src/:x.log']));
  rules.end();
  expect(await new IgnoreRules(scratchFolder()).ignored(['a.log'])).toBeNull();
});
