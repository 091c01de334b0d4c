import { existsSync, mkdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchFolder } from '../git/scratch-repository.ts';
import { inPrivateFolder, keepPrivatelyIn } from './private-folder.ts';

test('what is handed over is gone with its job, and what a killed program left a month ago at the next start', async () => {
  const place = join(scratchFolder(), 'private');
  const [old, recent] = ['old', 'recent'].map((name) => join(place, name)) as [string, string];
  for (const left of [old, recent]) mkdirSync(left, { recursive: true });
  const long = Date.now() / 1_000 - 40 * 24 * 60 * 60;
  utimesSync(old, long, long);
  keepPrivatelyIn(place);
  await expect.poll(() => existsSync(old)).toBe(false);
  expect(existsSync(recent)).toBe(true);

  let folder = '';
  const job = inPrivateFolder(async (made) => {
    writeFileSync(join((folder = made), 'list'), '');
    expect([dirname(made), statSync(made).mode & 0o777]).toEqual([place, 0o700]);
    throw new Error('no');
  });
  await expect(job).rejects.toThrow('no');
  expect(existsSync(folder)).toBe(false);
});
