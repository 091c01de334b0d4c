import { rm } from 'node:fs/promises';
import type { Stage } from '../selftest.ts';

const NAME = 'tarvik-smoke-outside.txt';

/** A file that comes past the page stands in the commit window, as one that git does not know yet. */
export const commitList: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'commit list freshness',
      async ({ sleep, until, all, text, show }, folder, name) => {
        if (!(await tarvik.files.createFile(`${folder}/${name}`)).ok) return { error: `could not create ${name}` };
        await show('Commit');
        const row = () => all('.change .name').find((candidate) => text(candidate) === name);
        const listed = Boolean(await until(row));
        const unversioned = row()?.classList.contains('untracked') ?? false;
        await show('Project');
        await sleep(400);
        return { listed, unversioned };
      },
      folder!,
      NAME,
    );
    await rm(`${folder}/${NAME}`, { force: true });
    if (seen.error !== undefined) problems.push(seen.error);
    problems.unless(seen.listed, 'a file created outside Tarvik is missing from the commit list');
    problems.unless(seen.unversioned, 'an untracked file is not shown as unversioned in the commit list');
    return seen;
  },
};
